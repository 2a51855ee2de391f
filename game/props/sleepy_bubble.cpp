/*
 * Reports touches of the bubble to the prop or finger that made them, pushes the patient after the
 * bubble has burst, and tears off a strand of snivel that is stretched too far. The push follows a
 * curve over time, counted from `onStart`. The strand checks its tail in every frame and keeps its
 * bone colliders off while the tail is held.
 */
#include "game/props/sleepy_bubble.h"

#include "game/grab/prop_item.h"
#include "game/hands/interaction_finger.h"

using namespace engine;

void SleepyBubble::onTriggerEnter(Collider& other) {
    // The prop's script can destroy the other object or this bubble, so both are checked before
    // the finger is looked up.
    Ref<Collider> touching(other);
    if (auto* prop = other.object().inParents<PropItem>(); prop && prop->BrokenAble)
        prop->RunLuaHitSleepyBubble(&object());
    if (!touching || !isAlive()) return; // a script has made the bubble burst
    if (auto* finger = touching->object().inParents<Hestan::InteractionFinger>())
        finger->RunLuaOnHitSleepyBubble(&object());
}

void SleepyBubbleBroken::onStart() { forceStartTime = world().clock.time; }
void SleepyBubbleBroken::onStep() {
    if (!isApplyingForce || !headRigid) return;
    double passed = world().clock.time - forceStartTime;
    if (passed >= riseTime + fallTime) {
        isApplyingForce = false;
        return;
    }
    // The strength rises to 1 along a sine, then falls to 0 along a cosine. With the defaults the
    // peak would be 30000 * 0.3 = 9000, so the cap holds it at 5000: 2000 for the head and 1000
    // for each other body.
    double quarter = double(pi) / 2;
    float strength = float(passed < riseTime ? std::sin(quarter * passed / riseTime)
                                             : std::cos(quarter * (passed - riseTime) / fallTime));
    float force = std::min(strength * breakForce * forceMultiplier, maxForcePerFrame);
    headRigid->addForceAt(dir * (0.4f * force), pos);
    for (const Rigid& body : {leftShoulderRigid, rightShoulderRigid, torsoRigid})
        if (body) body->addForce(dir * (0.2f * force));
}

void SnivelControll::onCreate() {
    auto own = object().allInChildren<Collider>(true);
    for (size_t i = 0; i < own.size(); ++i)
        for (size_t k = i + 1; k < own.size(); ++k) own[i]->ignore(*own[k]);
}

void SnivelControll::IgnoreCollisionWithHead(Transform* headObject) {
    if (!headObject || !SelfCollider) return;
    for (Collider* part : headObject->allInChildren<Collider>(true)) SelfCollider->ignore(*part);
}

void SnivelControll::switchBones(bool on) {
    // Set even without a `BoneRoot`, so that `onFrame` switches once per change and not in every
    // frame.
    isHold = !on;
    if (!BoneRoot) return;
    for (Collider* bone : BoneRoot->allInChildren<Collider>(true)) bone->setEnabled(on);
}

void SnivelControll::onDisable() {
    if (isHold) switchBones(true);
}

void SnivelControll::onFrame() {
    // Comes before the `IsAttach` test, so that a strand torn off while held gets its colliders
    // back on release.
    if (!TailGrabbable || !TailGrabbable->BeingHeld) {
        if (isHold) switchBones(true);
        return;
    }
    if (!IsAttach) return;
    if (!isHold) switchBones(false);
    if (!StartTransform || !EndTransform || distance(StartTransform->position(), EndTransform->position()) <= MaxLength)
        return;
    IsAttach = false;
    if (enc) enc->tell("on_pull_down");
}

DESCRIBE(SleepyBubble, Component) { FIELDS(breakForce, bHitForce); }
DESCRIBE(SleepyBubbleBroken, Component) {
    FIELDS(breakForce, headRigid, pos, dir, riseTime, fallTime, forceMultiplier, maxForcePerFrame, leftShoulderRigid,
           rightShoulderRigid, torsoRigid);
}
DESCRIBE(SnivelControll, Component) {
    FIELDS(HeadGrabbable, TailGrabbable, MaxLength, StartTransform, EndTransform, BoneRoot, enc, IsAttach,
           SelfCollider);
    field<&Self::isHold>("isHold").isStored = false;
    METHODS(IgnoreCollisionWithHead);
}
