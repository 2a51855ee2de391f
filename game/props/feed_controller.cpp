/*
 * Turns grab events, skewer joints and the distance to the mouth into the open, close and chew
 * callbacks. The grab and joint handlers mainly keep flags, which BGrabing combines; onFrame then
 * measures the distance while the food is held. FlyToMouthAndEat is a second way to the chewing
 * callback, without a hand, and isFlying keeps the two apart. Both set isEaten, which blocks
 * further bites until Recover or OnReputOnCabinet clears it.
 */
#include "game/props/feed_controller.h"

#include "engine/animation/tween.h"
#include "engine/core/log.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/game_data_controller.h"
#include "game/props/on_body.h"

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;

void FeedController::onCreate() {
    for (Collider* collider : object().allInChildren<Collider>(true)) colliders.emplace_back(collider);
    grabbable = object().get<Grabbable>();
    if (grabbable) {
        grabbable->OnGrabBeforeEvent.add(*this, &FeedController::BeforeGrab);
        grabbable->OnGrabEvent.add(*this, &FeedController::OnGrab);
        grabbable->OnReleaseEvent.add(*this, &FeedController::OnRelease);
    }
    propItem = object().get<PropItem>();
    if (propItem) propItem->OnFixJoint2GrabbableAction.add(*this, &FeedController::OnFixJoint2Grabbable);
}

void FeedController::InitCallBack(Callback<void()> onMouthOpened, Callback<void()> onMouthClosed,
                                  Callback<void(bool)> onChewingStarted) {
    OnMouthOpened = std::move(onMouthOpened);
    OnMouthClosed = std::move(onMouthClosed);
    OnChewingStarted = std::move(onChewingStarted);
}

// --- in a hand, or on a skewer

bool FeedController::BGrabing() const {
    return grabing || (bFixJoint && fixJointGrabbable && fixJointGrabbable->BeingHeld);
}

void FeedController::BeforeGrab(Grabber* grabber) {
    if (grabber) object().setPosition(grabber->object().position());
}

// A direct grab clears bFixJoint but keeps joint, so that OnRelease can tell whether the food is
// still on a skewer. The collision exceptions for head and hand that start here last until
// OnRelease.
void FeedController::OnGrab(Grabber* grabber) {
    grabing = true, bFixJoint = false;
    GameDataController::Instance().IgnoreHeadCollisionQueue(colliders);
    if (grabber && grabber->handPhysics) handAndFood = passThrough(grabber->handPhysics->object(), object());
}

void FeedController::OnRelease() {
    grabing = false;
    bFixJoint = bool(joint); // the food is still on its skewer
    // Has to follow the update of bFixJoint: if a hand still holds the skewer, BGrabing is true
    // and the mouth stays open. During a flight it must stay open too.
    if (!BGrabing() && !isFlying) closeMouth();
    GameDataController::Instance().IgnoreHeadCollision(colliders, false);
    handAndFood.end();
}

void FeedController::OnFixJoint2Grabbable(SceneObject* tool) {
    // Has to come before the new values are set, because it clears bFixJoint and needs the old
    // joint and jointKey to remove the listener.
    BreakFixjoint(); // detaches the food from its previous skewer
    bFixJoint = true;
    fixJointGrabbable = tool ? tool->get<Grabbable>() : nullptr;
    joint = object().get<FixJoint>();
    if (joint) jointKey = joint->OnBreakEvent.add(*this, [this] { BreakFixjoint(); });
}

void FeedController::BreakFixjoint() {
    bFixJoint = false;
    if (Ref<FixJoint> broken = std::exchange(joint, nullptr)) broken->OnBreakEvent.removeKey(jointKey);
}

// --- the mouth

bool FeedController::findMouth() {
    npc = GameDataController::Instance().GetNpc();
    auto* bridge = npc ? npc->get<ExtensionsBehaviourTree>() : nullptr;
    mouthCenter = bridge && !bridge->NpcIsFrozen() ? bridge->mouthCenter : nullptr;
    return bool(mouthCenter);
}

void FeedController::closeMouth() {
    if (isNearMouth && !isEaten) {
        isNearMouth = false;
        OnMouthClosed();
    }
}

void FeedController::onFrame() {
    if (world().clock.frameTime <= 0) return; // the hand also moves while the game is paused
    if (BGrabing()) watchMouth();
    else if (!isFlying) closeMouth(); // each frame, because nothing reports the release of a skewer
}

void FeedController::watchMouth() {
    if (isEaten || !findMouth()) return;
    // Two thresholds keep the mouth from flickering: with the defaults it opens at 0.2 m and
    // closes beyond 0.3 m, so food at 0.25 m leaves it as it is.
    float away = distance(object().position(), mouthCenter->position());
    if (!isNearMouth && away <= openMouthDistance) {
        isNearMouth = true;
        OnMouthOpened();
        // The callback may destroy this component or, by disabling it, close the mouth; the rest
        // of the step must not run then.
        if (!isAlive() || !isNearMouth) return;
    }
    if (isNearMouth && away > closeMouthDistance) {
        isNearMouth = false;
        OnMouthClosed();
        if (!isAlive() || !isNearMouth) return;
    }
    if (isEaten || isFlying || chewDistance == 0 || away > chewDistance) return;
    isEaten = true;
    isNearMouth = false; // the next bite opens the mouth again
    OnChewingStarted(SetActiveChewing);
}

void FeedController::FlyToMouthAndEat() {
    if (isFlying || isEaten) return;
    if (!findMouth()) return logWarning("无法飞到嘴边：NPC 或嘴巴位置未设置");
    // Set before the joint breaks and the hands let go, because OnRelease would otherwise close
    // the mouth.
    isFlying = true;
    // The target is fixed here; the flight doesn't follow a head that moves in the meantime.
    Vector3 mouth = mouthCenter->position();
    if (joint) joint->BreakJoint();
    if (!isAlive()) return;
    leaveHands(grabbable);
    if (!isAlive()) return;
    if (auto* body = object().get<Body>()) body->setKinematic(true), body->setUsesGravity(false);
    for (auto& collider : colliders)
        if (collider) collider->setEnabled(false);
    if (grabbable) grabbable->setEnabled(false);
    auto flight = tweens::position(object(), mouth, flyDuration);
    flight->ease = flyEaseType;
    flight->onComplete.add(*this, [this] {
        isEaten = true, isNearMouth = false;
        OnChewingStarted(SetActiveChewing);
        if (!isAlive()) return;
        isFlying = false;
        if (!SetActiveChewing) object().setActive(false);
    });
}

// Undoes the flight's changes to the body, colliders and grabbable. The body becomes dynamic with
// gravity, whatever it was before, and an object hidden after the flight is not activated here.
void FeedController::Recover() {
    isEaten = false;
    if (auto* body = object().get<Body>()) body->setKinematic(false), body->setUsesGravity(true);
    for (auto& collider : colliders)
        if (collider) collider->setEnabled(true);
    if (grabbable) grabbable->setEnabled(true);
}

// Enables only the triggers and doesn't touch the body; solid colliders turned off by a flight
// stay off until Recover.
void FeedController::OnReputOnCabinet() {
    isEaten = false;
    for (auto& collider : colliders)
        if (collider && collider->isTrigger()) collider->setEnabled(true);
    if (grabbable) grabbable->setEnabled(true);
}

DESCRIBE(FeedController, Component) {
    FIELDS(npc, mouthCenter, openMouthDistance, closeMouthDistance, chewDistance, trueDistance);
    EVENTS(OnMouthOpened, OnMouthClosed, OnChewingStarted);
    FIELDS(SetActiveChewing, flyDuration, flyEaseType);
    PROPERTIES(BGrabing);
    METHODS(InitCallBack, RemoveAllInityCallBack, FlyToMouthAndEat, Recover, OnReputOnCabinet, BreakFixjoint);
}
