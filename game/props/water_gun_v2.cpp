/*
 * Turns trigger values into a running or stopped water jet and, while it runs, casts a ray along
 * it at most every second frame to wet what it meets. Trigger values and the forced mode both end
 * in `pull`, which moves the trigger and starts or stops the jet when the firing state changes.
 * `onFrame` then leads to `updateJet`, which acts on what `wetTargets` found: script callbacks,
 * controller vibration and the force of the particles. A second component handles collisions of
 * the drops themselves and dispatches events for the cotton bud and for hands.
 */
#include "game/props/water_gun_v2.h"

#include "engine/core/log.h"
#include "engine/physics/physics.h"
#include "engine/scene/lists.h"
#include "game/base/call_if_set.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/props/section_hit.h"
#include "game/render/decal_projector_helper.h"
#include "game/scripts/observer.h"

#include <algorithm>

using namespace engine;
using Hestan::ControllerHand;

static constexpr int framesPerUpdate = 2;
static constexpr float reach = 10;     // metres
static constexpr float barrel = 0.05f; // metres; the jet starts inside the gun, because the nozzle may be in a wall

void WaterGunV2::onStart() {
    if (triggerTransform) initialTriggerPosition = triggerTransform->localPosition();
    if (waterShotParticle) {
        // Saved before anything changes it: `updateJet` sets the force to 0 after a hit on a hand,
        // and this value is what it and `ForceStopFire` restore.
        originColliderForce = waterShotParticle->colliderForce;
        waterShotParticle->stop();
    }
    propItem = object().get<PropItem>();
    if (!propItem) logError("WaterGunV2 requires a PropItem component to function properly.");
}

void WaterGunV2::OnGrab(Hestan::Grabber* grabber) {
    GrabbableEvents::OnGrab(grabber);
    shotHandFrameDecay = 0;
}

void WaterGunV2::OnRelease() {
    GrabbableEvents::OnRelease();
    pull(0);
    ForceStopFire();
}

void WaterGunV2::PullTrigger(float value) {
    if (isFromPrimaryHand()) pull(value); // the other hand only steadies the gun
}

void WaterGunV2::pull(float value) {
    if (triggerTransform) {
        Vector3 place = initialTriggerPosition;
        // The enum value serves as the index of the axis. The offset is added to the rest
        // position, not to the current one, so repeated calls don't add up: a value of 0.5 at a
        // sensitivity of 0.05 is 0.025 m from rest each time.
        place[int(triggerMoveType)] += value * triggerSensitivity;
        triggerTransform->setLocalPosition(place);
    }
    bool fires = value > triggerValueThreshold && isActive();
    // With `forceUse` this runs in every frame, so only a change of state may get through to
    // `fire` or `ForceStopFire`.
    if (fires == isFiring) return;
    if (fires) fire();
    else ForceStopFire();
}

void WaterGunV2::fire() {
    isFiring = true;
    if (waterShotParticle) {
        // `ForceStopFire` deactivates this object, so it has to be active again before it can
        // play.
        waterShotParticle->object().setActive(true);
        waterShotParticle->play();
    }
    noise.play(object());
}

void WaterGunV2::ForceStopFire() {
    if (waterShotParticle) {
        // The jet may stop while a hit on a hand still holds the force at 0.
        waterShotParticle->colliderForce = originColliderForce;
        waterShotParticle->stop(true, true);
        waterShotParticle->object().setActive(false);
    }
    isFiring = false;
    noise.end();
}

void WaterGunV2::onFrame() {
    if (forceUse) pull(1);
    if (!isFiring) return;
    noise.play(object());
    // The counter comes last in the condition, so frames in which no time passes aren't counted.
    if (!propItem || world().clock.frameTime <= 0 || ++framesSinceUpdate < framesPerUpdate) return;
    framesSinceUpdate = 0;
    updateJet();
}

void WaterGunV2::updateJet() {
    if (!waterPointTransform) return;
    Found found = wetTargets();
    // The callbacks run scripts, which may destroy a prop or the gun itself. That is why both are
    // checked again before each use.
    for (auto& prop : found.props)
        if (prop) callIfSet(prop->luaOnWaterGunHit, prop->luaObject);
    if (found.body && isAlive() && propItem) callIfSet(propItem->luaOnWaterGunHitNpc, propItem->luaObject);
    if (found.ground && isAlive() && propItem)
        callIfSet(propItem->luaOnWaterGunHitGround, propItem->luaObject, found.groundPoint);
    // A callback may also have stopped the jet. The lines below would then change the force that
    // `ForceStopFire` has just restored.
    if (!isAlive() || !isFiring) return;
    if (Hestan::Grabber* by = primaryHand(); by && by->HandSide != ControllerHand::None && input)
        input->VibrateController(vibrationIntensity, vibrationIntensity, 0.1f, by->HandSide);
    // The count includes this update: the force is 0 now and in the next two updates, then returns
    // in the third one without a hit on a hand.
    if (found.hand) shotHandFrameDecay = 3;
    if (waterShotParticle) waterShotParticle->colliderForce = shotHandFrameDecay > 0 ? 0 : originColliderForce;
    if (shotHandFrameDecay > 0) --shotHandFrameDecay;
}

// Returns the hand that a part belongs to. Items held by a hand are not part of it.
static SceneObject* handOf(SceneObject& part) {
    for (SceneObject* at = &part; at; at = at->parent()) {
        // The tag is tested before the item check, so a tagged object counts as a hand even if it
        // can be grabbed itself.
        if (at->tag() == "Hand") return at;
        if (at->get<Hestan::Grabbable>() || at->get<Hestan::GrabbableReference>()) break;
    }
    return nullptr;
}

// Wets everything along the jet. Water passes through people and movable objects, but not through walls.
WaterGunV2::Found WaterGunV2::wetTargets() {
    Found found;
    Vector3 ahead = waterPointTransform->forward();
    // Starting 0.05 m behind the nozzle, the ray is 10.05 m long and so still reaches 10 m ahead
    // of it. Stopping at the first wall is right only if the hits come nearest first.
    for (const Hit& hit :
         marks::hitsAlong(waterPointTransform->position() - ahead * barrel, ahead, reach + barrel, waterDetectLayer)) {
        if (!hit.collider || hit.object()->isBelow(object())) continue;
        SceneObject& struck = *hit.object();
        found.hand |= handOf(struck) != nullptr;
        // Decals are handled before the test for walls, so they neither stop the water nor count
        // as body or ground.
        if (auto* mark = struck.get<DecalProjectorHelper>()) {
            mark->onHitByWaterGun();
            continue;
        }
        Ref<PropItem> prop = propOf(*hit.collider);
        bool isGround = struck.name().find("Ground") != std::string::npos;
        if (hit.collider->isTrigger() && !prop && !isGround) continue; // an area, not a solid object
        // Solid and without a physics body, so it doesn't move. Solid ground is such a wall too:
        // its point is recorded first, then the jet ends there.
        bool isWall = !hit.collider->isTrigger() && !hit.body();
        if (isGround) found.ground = true, found.groundPoint = hit.point;
        else if (prop || !isWall) found.body = true;
        // Each prop that is hit counts as body unless it is ground, but only the listed types are
        // notified, and once even if several of their colliders are hit.
        if (prop && std::find(detectionTypes.begin(), detectionTypes.end(), prop->propType) != detectionTypes.end())
            addOnce(found.props, prop);
        if (isWall) break;
    }
    return found;
}

void WatergunCollider::onStart() {
    if (auto* jet = object().get<ParticleEffect>())
        jet->onHit.add(*this, [this](Ref<SceneObject> other) { OnParticleCollision(other); });
}

void WatergunCollider::OnParticleCollision(SceneObject* other) {
    if (!other) return;
    // Unlike hands, the cotton bud isn't remembered, so each collision dispatches the event again,
    // even within one frame.
    if (other->name() == "cotton_bud_collider") return Observer::Instance().Dispatch(97001, {});
    SceneObject* hand = handOf(*other);
    if (!hand || std::find(wetHands.begin(), wetHands.end(), hand) != wetHands.end()) return;
    wetHands.emplace_back(hand);
    if (auto* grabber = hand->inChildren<Hestan::Grabber>()) Observer::Instance().Dispatch(97002, {grabber});
}

DESCRIBE_ENUM(WaterGunV2::TriggerMoveType, X, Y, Z);
DESCRIBE(WaterGunV2, Hestan::GrabbableEvents) {
    FIELDS(waterShotParticle, triggerTransform, triggerMoveType, triggerSensitivity, triggerValueThreshold,
           detectionTypes, waterPointTransform, waterDetectLayer, vibrationIntensity, forceUse);
    METHODS(PullTrigger, ForceStopFire);
}
DESCRIBE(WatergunCollider, Component) { method<&Self::OnParticleCollision>("OnParticleCollision"); }
