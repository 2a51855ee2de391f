/*
 * Filters trigger contacts and passes on those that count. `ShatterHit` discards the holder's own
 * hands, then tests layer or tag and finally speed, before it tells `enc`. `ChoppedUpController`
 * builds a layer mask from names at the start and later calls back for items of the listed types.
 * `ItemCollisionTrigger` offers its contacts as events, which `ClearAllListeners` empties
 * together.
 */
#include "game/props/shatter_hit.h"

#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"

#include <algorithm>

using namespace engine;

void ShatterHit::onStart() {
    // Looks on the prop itself only where no reference was set, so an assigned one wins.
    if (!enc) enc = object().get<ExtensionsBehaviourTree>();
    if (!velocityTracker) velocityTracker = object().get<Hestan::VelocityTracker>();
    if (grabbale) grabbale->OnGrabFinalEvent.add(*this, &ShatterHit::AfterGrab);
}

// The holding hand has copies of the prop's colliders, which must not count as hits.
void ShatterHit::AfterGrab(Hestan::Grabber* grabber) {
    auto* hand = grabber ? dynamic_cast<Hestan::HandPhysics*>(grabber->handPhysics.get()) : nullptr;
    if (!hand || !hitTrigger || !hand->GrabbableColRoot()) return;
    for (Collider* copy : hand->GrabbableColRoot()->allInChildren<Collider>(true)) copy->ignore(*hitTrigger);
}

// Checks every hand that holds the prop, by its physics hand where there is one and otherwise by
// the grabber's own object.
bool ShatterHit::isOfHolder(const SceneObject& part) const {
    if (!grabbale) return false;
    auto& hands = grabbale->HeldByGrabbers();
    return std::any_of(hands.begin(), hands.end(), [&](auto& hand) {
        return hand && part.isBelow(hand->handPhysics ? hand->handPhysics->object() : hand->object());
    });
}

void ShatterHit::onTriggerEnter(Collider& other) {
    if (!IsEnableHit || isOfHolder(other.object())) return;
    const SceneObject& struck = other.object();
    // Either a layer in the mask or a listed tag is enough.
    bool counts =
        (struck.layerBit() & hitLayerMask) || std::find(hitTags.begin(), hitTags.end(), struck.tag()) != hitTags.end();
    // With a threshold of 2, a speed of 1.5 is ignored and 2 counts. A threshold of 0 or a lacking
    // tracker turns the speed test off.
    if (!counts || (speedThreshold > 0 && velocityTracker && velocityTracker->GetSpeedValue() < speedThreshold)) return;
    if (enc) enc->OnHitOtherProp();
}

void ItemCollisionTrigger::ClearAllListeners() {
    auto clear = [](auto&... events) { (events.removeAll(), ...); };
    clear(triggerEnter, triggerExit, triggerStay, colliderEnter, colliderExit, colliderStay);
}

void ChoppedUpController::onStart() {
    // Without names, `layerValue` keeps the value it already has.
    if (detectionLayers.empty()) return;
    layerValue = 0;
    for (const std::string& name : detectionLayers)
        if (int layer = Layers::number(name); layer >= 0) layerValue |= int(1u << layer);
}

void ChoppedUpController::onTriggerEnter(Collider& other) {
    if (!(other.object().layerBit() & uint32_t(layerValue))) return;
    auto* item = other.object().get<PropItem>();
    if (!item) return;
    // Calls back once per matching entry, so a type listed twice counts double. The number is
    // taken before the first call, so a listener may change the list.
    for (auto count = std::count(detectionTypes.begin(), detectionTypes.end(), item->propType); count > 0; --count)
        onChoppedUpCallBack();
}

DESCRIBE(ShatterHit, Component) {
    FIELDS(enc, grabbale, hitTrigger, hitLayerMask, velocityTracker, hitTags, speedThreshold, IsEnableHit);
    METHODS(AfterGrab);
}
DESCRIBE(ItemCollisionTrigger, Component) {
    FIELDS(triggerCollider);
    EVENTS(triggerEnter, triggerExit, triggerStay, colliderEnter, colliderExit, colliderStay);
    method<&Self::onTriggerEnter>("OnTriggerEnter");
    method<&Self::onTriggerExit>("OnTriggerExit");
    method<&Self::onContactBegin>("OnContactBegin");
    method<&Self::onContactEnd>("OnContactEnd");
    METHODS(ClearAllListeners);
}
DESCRIBE(ChoppedUpController, Component) {
    FIELDS(detectionLayers, detectionTypes);
    field<&Self::layerValue>("layerValue").isStored = false;
    EVENTS(onChoppedUpCallBack);
    METHODS(InitCallBack, RemoveCallBack);
}
