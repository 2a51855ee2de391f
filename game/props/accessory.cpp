/*
 * Lets an accessory be put on a patient and pulled off again, while a ring marks the point that is
 * free. The detect point finds or loads its ring at the start. The accessory reacts to snap zone
 * and grab events: `OnPutOn` checks the place, attaches the body, and only then hides the ring and
 * tells listeners. `OnPullOff` reverses the attachment, and `freePoint` brings the ring back.
 */
#include "game/props/accessory.h"

#include "engine/scene/template.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/patient/whole_patient.h"
#include "game/scripts/asset_load_extension.h"

using namespace engine;
using Hestan::Grabber;
using Hestan::SnapZone;

// --- the detect point

void AccessoryDetectPoint::onStart() {
    // Must be read before the first `EnableRaycastHit(false)`, which restores this layer.
    originalLayer = object().layer();
    if (!RingOnValidPickup || (rh = object().get<NearRingHelper>())) return;
    Keep<Loading> loading = AssetLoadExtension::LoadGameObjectAsync("Assets/Res/prefabs/help/nearringhelper.prefab");
    // A load that has already finished makes the ring at once. Otherwise `rh` stays empty until
    // `onDone`, which the point's ring methods allow for.
    if (loading->isDone()) return makeRing(*loading);
    loading->onDone.add(*this, std::function<void(Loading*)>([this](Loading* done) { makeRing(*done); }));
}

void AccessoryDetectPoint::makeRing(Loading& loaded) {
    auto* ring = static_cast<Template*>(loaded.result());
    if (!ring) return logError("Failed to load NearRingHelper template: " + loaded.failure);
    SceneObject& made = ring->instantiate(world(), &object());
    made.setName("Near Ring Helper");
    made.isHidden = true; // so that a copy of the patient makes its own
    made.setLocalPose(RingHelperOffset, euler(RingHelperRot));
    rh = made.get<NearRingHelper>();
}

void AccessoryDetectPoint::EnableRaycastHit(bool open) { object().setLayer(open ? layers::grabbable : originalLayer); }

// --- the accessory

void AccessoryController::onCreate() {
    item = object().get<Hestan::Grabbable>();
    grabbableEvents = object().get<Hestan::GrabbableRelayEvents>();
}

void AccessoryController::onStart() {
    if (grabbableEvents) grabbableEvents->onSnapZoneGetIn.add(*this, &AccessoryController::OnPutOn);
    if (!item) return;
    item->OnGrabEvent.add(*this, &AccessoryController::OnGrab);
    item->OnReleaseEvent.add(*this, &AccessoryController::OnRelease);
    item->OnPullOffEvent.add(*this, &AccessoryController::OnPullOff);
}

void AccessoryController::OnPutOn(SnapZone* snapZone) {
    Ref<SnapZone> zone(snapZone);
    if (!zone || !item) return;
    zone->ReleaseAll();
    // Releasing the zone's grabbers may have destroyed this accessory or the zone, so both are
    // checked again.
    if (!isAlive() || !zone) return;
    SceneObject& place = zone->object();
    auto* other = place.inChildren<AccessoryController>(true);
    if (other && other != this) return; // the point is occupied
    // An accessory that isn't attached must not stay a child of the point; otherwise the point would count as occupied.
    auto refuse = [&] { object().setParent(nullptr); };

    auto* point = place.inParents<AccessoryDetectPoint>();
    std::string bone = point ? point->_attachObjectName : "";
    SceneObject* found = bone.empty() ? nullptr : OnBody::boneOf(patientRoot(place), bone);
    // A zone without a detect point gives an empty bone name and so no bone. Past this check
    // `point` is therefore not null.
    if (!found) return refuse(), logError("Attach object '{0}' not found in RagdollRoot.", bone);
    auto* bridge = behaviourTreeOf(place);
    if (!bridge || !bridge->luaObject) return refuse(), logWarning("未找到NPC实体，无法执行挂载操作");

    // The last step that can refuse; the point, the ring and the listeners are touched only after
    // it succeeds.
    if (!body.putOn(*item, place, bone)) return refuse();
    item->UpdateOriginalParent(found);
    detectPoint = point;
    point->ShowRingHelper(false);
    Hestan::InputBridge::Instance().VibrateController(0.3f, 0.3f, 0.25f, handSide);
    item->RemoteGrabbable = false;
    // Raised last, so listeners find the ring hidden and `detectPoint` set.
    OnAttachToNpc.raise(bridge->luaObject, detectPoint.get());
}

void AccessoryController::OnPullOff(Hestan::Grabbable*) {
    body.comeOff(*item);
    handAndPatient.end();
    freePoint();
}

void AccessoryController::freePoint() {
    // The exchange makes a second call do nothing, so `onDestroy` can call this whether or not the
    // accessory is worn.
    if (auto place = std::exchange(detectPoint, nullptr)) place->ShowRingHelper(true);
}

void AccessoryController::OnGrab(Grabber* grabber) {
    if (!grabber) return;
    handSide = grabber->HandSide;
    auto* hand = grabber->object().parent() ? grabber->object().parent()->get<Hestan::HandBody>() : nullptr;
    // Applies only while the accessory is worn. Release and pull-off both end it, so the hand
    // collides with the patient again.
    if (hand && body && item->attachToGrabbable) handAndPatient = passThrough(hand->object(), body.npc);
}

void AccessoryController::OnRelease() { handAndPatient.end(); }

DESCRIBE(AccessoryDetectPoint, Component) {
    FIELDS(_attachObjectName, RingOnValidPickup, RingHelperOffset, RingHelperRot, rh);
    // `Args<>` selects the overload that reads the value and `Args<bool>` the one that sets it, as
    // both share a name.
    property<Args<>::of(&Self::ShowRingHelper), Args<bool>::of(&Self::ShowRingHelper)>("ShowRingHelper");
    property<Args<>::of(&Self::UseUpdate), Args<bool>::of(&Self::UseUpdate)>("UseUpdate");
    METHODS(ShowCanvas, SetText, EnableRaycastHit);
}
DESCRIBE(AccessoryController, Component) {
    EVENTS(OnAttachToNpc);
    METHODS(OnPutOn, OnGrab, OnRelease);
}
