/*
 * Keeps an item at a stored pose relative to two targets, one for position and one for rotation,
 * and lets a hand or an automatic pull slide it along one free axis. `SetTarget` copies the
 * targets' poses to hidden anchors and stores the item's reference relative to them. `StepJoint`
 * first follows the anchors, then turns the spring and the auto-pull into a step, which `slide`
 * adds to `localPullOffset` and checks against the limits; the new offset shows in the pose at the
 * next follow. Sliding out too far can end in `BreakJoint`, which clears the targets and informs
 * listeners.
 */
#include "game/grab/fix_joint.h"

#include "engine/reflect/join.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

#include <cmath>

using namespace engine;

void FixJoint::onStart() {
    pullPushDistance = 0;
    RefreshConstraint();
    fixJointCfgOverride = object().get<FixJointCfgOverride>();
    auto* own = fixJointCfgOverride.get();
    // These values are the baseline that `ResetContraint` returns to. An override component takes
    // precedence over the joint's own fields.
    oldLockPositionX = own ? own->lockPositionX : lockPositionX;
    oldLockPositionY = own ? own->lockPositionY : lockPositionY;
    oldLockPositionZ = own ? own->lockPositionZ : lockPositionZ;
    entity();
}

ScriptedEntity* FixJoint::entity() {
    // Searches again as long as nothing was found, so the component may be added after `onStart`.
    if (!scriptedEntity) scriptedEntity = object().get<ScriptedEntity>();
    return scriptedEntity;
}

// A hidden item is pinned to its previous targets again once it is shown; otherwise it would float in mid-air.
void FixJoint::onEnable() {
    // Restored as a pair, and not if a target was set in the meantime. The saved pair is emptied
    // either way.
    auto [position, rotation] = std::exchange(savedTargets, {});
    if (position && rotation && !targetPosition && !targetRotation)
        targetPosition = position, targetRotation = rotation;
}

void FixJoint::onDisable() {
    // Disabling just the component saves nothing, so enabling it again doesn't bring these targets
    // back.
    if (!object().isActive()) savedTargets = {targetPosition, targetRotation};
    targetPosition = targetRotation = nullptr;
}
void FixJoint::onDestroy() {
    // The anchors are objects of their own in the world and the ragdoll holds a callback to this
    // joint, so both need explicit cleanup.
    destroyAnchors();
    if (subscribedRagdoll) subscribedRagdoll->BeforeUpdate.remove(*this, &FixJoint::StepJoint);
}

void FixJoint::RegisterRagdollUpdateEvent(LimbBody* ragdoll) {
    // `stepAfterFrame` must be false before this call, or it does nothing. The first ragdoll stays
    // subscribed; later ones are ignored, so the joint isn't stepped twice.
    if (stepAfterFrame || subscribedRagdoll || !ragdoll) return;
    subscribedRagdoll = ragdoll;
    ragdoll->BeforeUpdate.add(*this, &FixJoint::StepJoint);
}

// --- targets

void FixJoint::updateAnchors() {
    auto make = [this](Ref<SceneObject>& anchor, const char* name) {
        if (anchor) return;
        anchor = world().create(name);
        anchor->isHidden = true;
    };
    make(positionAnchor, "FixedJointTargetPosition");
    make(rotationAnchor, "FixedJointTargetRotation");
    // A missing target leaves its anchor where it is. Copying the pose without the scale keeps the
    // reference offsets in metres even on a scaled target.
    if (targetPosition) positionAnchor->setPose(targetPosition->pose());
    if (targetRotation) rotationAnchor->setPose(targetRotation->pose());
}

void FixJoint::destroyAnchors() {
    for (auto* anchor : {&positionAnchor, &rotationAnchor})
        if (*anchor) std::exchange(*anchor, nullptr)->destroy();
}

// Without `offset`, the references come from the item's current pose and change only where a reset
// flag is set. With it, both are replaced whatever the flags say.
void FixJoint::SetTarget(SceneObject* tp, bool resetTp, SceneObject* tr, bool resetTr, SceneObject* offset) {
    targetPosition = tp;
    targetRotation = tr;
    // Forgets targets saved while the item was hidden, so that `onEnable` can't pin it back to
    // them.
    savedTargets = {};
    hasBroken = false;
    if (resetTp || !tp) localPullOffset = Vector3(0); // discards the slide relative to the previous target
    // The references below are relative to the anchors, so these must have the new targets' poses
    // first.
    updateAnchors();
    if (!offset) return SetReference(resetTp, resetTr);
    referencePosition = positionAnchor->toLocal(offset->position());
    // Rotation in the anchor's space: with the anchor at 30° and `offset` at 50° about the same
    // axis this stores 20°, and `followTarget` gets 50° back by adding it to the anchor's 30°.
    referenceRotation = inverse(rotationAnchor->rotation()) * offset->rotation();
}

void FixJoint::SetReference(bool resetPosition, bool resetRotation) {
    if (!positionAnchor || !rotationAnchor) updateAnchors();
    if (resetPosition && targetPosition) referencePosition = positionAnchor->toLocal(object().position());
    if (resetRotation && targetRotation) referenceRotation = inverse(rotationAnchor->rotation()) * object().rotation();
}

// Returns the item to its plain reference pose: unlike `followTarget`, it leaves out the slide and
// `referencePositionSelfOffset`.
void FixJoint::ForceUpdateTransform() {
    if (!targetPosition || !targetRotation) return;
    if (!positionAnchor || !rotationAnchor) updateAnchors();
    object().setPose(positionAnchor->toWorld(referencePosition), rotationAnchor->rotation() * referenceRotation);
}

// --- the free axis

void FixJoint::RefreshConstraint() {
    // Sliding needs exactly one unlocked axis. With just y unlocked and `bMoveForward` false,
    // `moveForward` becomes (0, -1, 0); with none or several unlocked it is zero and `IsFixed` is
    // true.
    int freeAxes = !lockPositionX + !lockPositionY + !lockPositionZ;
    moveForward = freeAxes == 1
                      ? Vector3(!lockPositionX, !lockPositionY, !lockPositionZ) * (bMoveForward ? 1.0f : -1.0f)
                      : Vector3(0);
}

void FixJoint::SetContraint(bool x, bool y, bool z) {
    auto* own = fixJointCfgOverride.get();
    lockPositionX = own ? own->lockPositionX : x;
    lockPositionY = own ? own->lockPositionY : y;
    lockPositionZ = own ? own->lockPositionZ : z;
    RefreshConstraint();
}

void FixJoint::ResetContraint() {
    lockPositionX = oldLockPositionX;
    lockPositionY = oldLockPositionY;
    lockPositionZ = oldLockPositionZ;
    RefreshConstraint();
}

void FixJoint::SetMaxPushPullDepth(float push, float pull) {
    auto* own = fixJointCfgOverride.get();
    maxPositionOffset =
        own && own->bUseDepth ? Vector2(own->puncturePushDepth, own->puncturePullDepth) : Vector2(push, pull);
}

void FixJoint::SetBMoveForward(bool forward) {
    // The sign of `moveForward` follows at the next `RefreshConstraint`, which `SetContraint` also
    // runs.
    bMoveForward = fixJointCfgOverride ? fixJointCfgOverride->bMoveForward : forward;
}
void FixJoint::SetSingleDirection(bool single) {
    bSingleDirection = fixJointCfgOverride ? fixJointCfgOverride->bSingleDirection : single;
}
Vector3 FixJoint::withoutLocked(Vector3 v) const {
    return {lockPositionX ? 0 : v.x, lockPositionY ? 0 : v.y, lockPositionZ ? 0 : v.z};
}

// --- each frame

bool FixJoint::followTarget() {
    // A target with a non-finite pose leaves the item where it is, rather than spreading into its
    // pose.
    if (!targetPosition || !targetRotation || !isFinite(targetPosition->position()) ||
        !isFinite(targetRotation->rotation()))
        return false;
    updateAnchors();
    Quaternion rotation = normalized(rotationAnchor->rotation() * referenceRotation);
    // The slide is in the item's local space. After a quarter turn about y, an offset of (0, 0,
    // 0.01) moves the item 1 cm along the world's x axis.
    object().setPose(positionAnchor->toWorld(referencePosition) +
                         rotation * (localPullOffset + referencePositionSelfOffset),
                     rotation);
    return true;
}

void FixJoint::StepJoint() {
    if (!followTarget()) return;
    Vector3 step{0};
    if (IsFixed()) {
        if (!transFixJoint) return;
        // Computed with the other joint's spring controller, stiffness and locks, so the step is
        // already in that joint's local space.
        transFixJoint->ApplySpring(step, grabber);
        transFixJoint->transSpring = step;
        // Marks the value as pending. The other joint, if it can slide, adds it in its own
        // `StepJoint` and sets the flag, so one pull isn't counted on several frames.
        transFixJoint->bUseTransSpringValue = false;
        return;
    }
    ApplySpring(step, grabber);
    ApplyAutoPull(step);
    if (!bUseTransSpringValue) {
        step += transSpring;
        bUseTransSpringValue = true;
    }
    // Without a step the limits aren't checked, so an item at rest doesn't break the joint.
    if (length(step) > 0) slide(step);
}

void FixJoint::ApplySpring(Vector3& step, Hestan::Grabber* by) {
    if (!springController || !by) return;
    // Measured from where the grab began, not from the item, so the item keeps sliding for as long
    // as the hand is held away from that point.
    Vector3 offset = by->object().position() - springController->position();
    if (length(offset) <= 0.0001f) return;
    float time = world().clock.frameTime;
    constexpr float tunedStep = 1 / 72.0f; // seconds; stiffness and damper are tuned for this step
    // Replaces the velocity instead of adding to it. An offset of 0.1 m with stiffness 10 and no
    // previous velocity gives 1 / 72, about 0.014 m/s, which `time` then turns into a distance.
    velocity = (object().directionToLocal(offset) * springStiffness - velocity * damper) * tunedStep;
    step = withoutLocked(step + velocity * time);
    if (!bSingleDirection) return;
    float along = dot(moveForward, step);
    // Undoes the sign of `moveForward`, so `positive` means along the positive local axis. With z
    // free and `bMoveForward` false, a step of +0.01 in z gives `along` = -0.01, which still
    // counts as positive.
    bool positive = bMoveForward ? along > 0 : along < 0, negative = bMoveForward ? along < 0 : along > 0;
    bool inward = punctureType == PunctureType::TinyItem || punctureType == PunctureType::Npc;
    if ((inward && positive) || (punctureType == PunctureType::Item && negative)) step = Vector3(0);
}

void FixJoint::ApplyAutoPull(Vector3& step) {
    if (!isAutoPulling || !autoPullEnabled || IsFixed()) return;
    // Scaled by the frame time: at 0.01 m/s, a frame of 0.02 s moves the item 0.2 mm.
    step += withoutLocked(GetAutoPullDirection() * (autoPullSpeed * world().clock.frameTime));
}

void FixJoint::limitPull(float maximum) {
    float size = length(localPullOffset);
    // Shortens the offset but keeps its direction: 0.03 m with a maximum of 0.02 is scaled by 2/3.
    // With a maximum of zero or more, the divisor can't be zero.
    if (size > maximum) localPullOffset *= maximum / size;
}

void FixJoint::slide(const Vector3& step) {
    localPullOffset += step;
    float pushed = PushDistance(), maximum = maxPositionOffset.x, minimum = maxPositionOffset.y;
    bool outward = punctureType == PunctureType::Item || punctureType == PunctureType::Swab;
    // `pushed` is signed along `moveForward`. `Item` and `Swab` are inside while it is negative,
    // the other types while it is zero or more. A `TinyItem` with a minimum of -0.02 therefore
    // breaks the joint at -0.021 if `bDistanceBreak` is set, but not at -0.01.
    bool allowed = outward ? pushed < 0 : pushed >= 0;
    if (!allowed) {
        bool past = outward ? pushed > maximum : pushed < minimum;
        if (bDistanceBreak && past && punctureType != PunctureType::None) BreakJoint();
        return;
    }
    // Reports the depth before it is limited. The callback may destroy the joint, hence the
    // `isAlive` check that follows.
    onTinyItemPullPush(length(localPullOffset));
    if (!isAlive() || punctureType == PunctureType::None) return;
    limitPull(punctureType == PunctureType::Item ? std::abs(minimum) : maximum);
}

// --- grabbing, releasing and breaking

void FixJoint::setPunctured(bool value) {
    punctured = value;
    (value ? LastPuncturedTime : LastPuncturedDropTime) = world().clock.time;
}

void FixJoint::OnPunctureGrab(Hestan::Grabber* by, Hestan::Grabbable* held) {
    if (!by) return;
    grabber = by;
    if (springController) {
        // Detached, so that it stays at this pose while the hand moves away; `ApplySpring`
        // measures the pull from it.
        springController->setParent(nullptr);
        springController->setPose(by->object().pose());
    }
    setPunctured(true);
    velocity = Vector3(0);
    // The name must match exactly, so renaming the object silences this message.
    // `OnPunctureRelease` sends its counterpart for items of all names.
    if (!held || held->object().name() != "earwax_2(Clone)") return;
    if (auto* scripted = held->object().get<ScriptedEntity>()) scripted->tell("pull_out_start");
}

void FixJoint::OnPunctureRelease() {
    pullPushDistance = 0;
    ResetContraint();
    // Without a grabber the spring adds nothing, while an auto-pull that is running goes on.
    grabber = nullptr;
    setPunctured(false);
    if (auto* scripted = entity()) scripted->tell("pull_out_end");
}

void FixJoint::notifyPullOutEnd() {
    if (auto* scripted = entity()) scripted->tell("pull_out_end");
    // The script may have destroyed the joint in response to the message.
    if (!isAlive()) return;
    if (auto* prop = object().get<PropItem>(); prop && prop->luaPullOutEnd) prop->luaPullOutEnd->call(prop->luaObject);
}

void FixJoint::BreakJoint() {
    // The joint is unpinned before listeners are told, so that they find it broken and can already
    // pin it to a new target.
    destroyAnchors();
    transFixJoint = nullptr;
    targetPosition = targetRotation = nullptr;
    savedTargets = {};
    bCanBreak = false;
    hasBroken = true;
    localPullOffset = Vector3(0);
    // Remembered before the event, to detect below whether a listener has attached the item
    // elsewhere.
    Ref<Hestan::Grabbable> item = object().get<Hestan::Grabbable>(), from = item ? item->attachToGrabbable : nullptr;
    bool cameOut = isAutoPulling && autoPullEnabled;
    // Must come before the flags are cleared. The zone state is taken now, so that the routine can
    // tell a zone entered later from one the item was already in.
    if (cameOut && isActive()) start(addPullOffForce(GetAutoPullDirection(), item && item->isInZone()));
    isAutoPulling = autoPullEnabled = false;
    OnBreakEvent.raise();
    if (isAlive()) notifyPullOutEnd();
    // Detach the item; otherwise it would float in mid-air. A listener may already have moved it elsewhere.
    if (isAlive() && cameOut && item && from && item->attachToGrabbable == from && !targetPosition)
        item->DetachFromGrabbable(true);
}

// Raises the event and informs the scripts one frame later, but doesn't itself unpin the item. An
// exception caught here skips `notifyPullOutEnd`.
Routine FixJoint::DelayedBreakCallback() {
    co_await nextFrame();
    try {
        OnBreakEvent.raiseUnguarded();
        notifyPullOutEnd();
    } catch (const std::exception& error) {
        logError("[FixJoint-一体机] 回调执行异常: {0}", error.what());
    }
}

Routine FixJoint::addPullOffForce(Vector3 direction, bool wasInZone) {
    // Gives the listeners of the break a frame to pin, hold or store the item; in those cases it
    // gets no push.
    co_await nextFrame();
    auto* item = object().get<Hestan::Grabbable>();
    bool isElsewhere = item && (item->BeingHeld || item->attachToGrabbable || (item->isInZone() && !wasInZone));
    if (targetPosition || isElsewhere) co_return;
    if (Body* body = object().get<Body>()) {
        body->setUsesGravity(true);
        // A kinematic body doesn't react to forces, so this has to precede the impulse. The
        // direction is local and gets normalized, which leaves the strength to `autoPullForceMul`.
        body->setKinematic(false);
        body->addForce(normalized(object().rotation() * direction) * autoPullForceMul, ForceMode::Impulse);
    }
    object().setParent(nullptr);
}

DESCRIBE(FixJointCfgOverride, Component) {
    FIELDS(lockPositionX, lockPositionY, lockPositionZ, bMoveForward, bSingleDirection, bUseDepth, puncturePushDepth,
           puncturePullDepth, fixjointOffSet);
}
static void addBreakEvent(FixJoint& joint, Keep<Function> e) { join(joint.OnBreakEvent, e); }
static void removeBreakEvent(FixJoint& joint, Keep<Function> e) { leave(joint.OnBreakEvent, e); }
// Starts the routine on the joint, so that callers of the reflected `DelayedBreakCallback` needn't
// run it themselves.
static void notifyBreakInNextFrame(FixJoint& joint) { joint.start(joint.DelayedBreakCallback()); }
DESCRIBE(FixJoint, Component) {
    FIELDS(targetPosition, referencePosition, targetRotation, referenceRotation, springController, springStiffness,
           damper, velocity, moveForward, bDistanceBreak, positionResponseFactor, maxPositionOffset, bMoveForward,
           punctureType, pullPushDistance, LastPuncturedTime, LastPuncturedDropTime, transFixJoint,
           referencePositionSelfOffset, bSingleDirection);
    EVENTS(OnBreakEvent);
    FIELDS(lockPositionX, lockPositionY, lockPositionZ, localPullOffset);
    EVENTS(onTinyItemPullPush);
    FIELDS(bCanBreak, nextFrameForceFollow, puncture, stepAfterFrame, grabber, autoPullSpeed, autoPullEnabled,
           autoPullForceMul, isAutoPulling);
    // Writing goes through the setter, which also records the time of the grab or drop.
    property<&Self::isPunctured, &Self::setPunctured>("isPunctured");
    PROPERTIES(PushDistance);
    method<&Self::SetTarget>("SetTarget").defaults(nullptr);
    METHODS(SetReference, SetMaxPushPullDepth, SetBMoveForward, SetSingleDirection, SetContraint, ResetContraint,
            RefreshConstraint);
    method<&Self::OnPunctureGrab>("OnPunctureGrab").defaults(nullptr);
    METHODS(OnPunctureRelease, BreakJoint);
    extension<addBreakEvent>("AddBreakEvent");
    extension<removeBreakEvent>("RemoveBreakEvent");
    extension<notifyBreakInNextFrame>("DelayedBreakCallback");
    METHODS(RegisterRagdollUpdateEvent, StartAutoPull, StopAutoPull, ToggleAutoPull, GetAutoPullDirection, IsFixed,
            ForceUpdateTransform, MoveForce, ResetPositionOffset, SetSpringController);
}
