/*
 * Measures how far a button has moved from its rest pose along local y and reports each press
 * once. The owner must call `ResetButton` first, because the depth counts as 0 while `travel` is
 * 0. With `enableRecover`, a touching finger releases the body, and a timer makes it kinematic
 * again and puts it back. `SetButtonState` locks or unlocks the button, and pointers and scripts
 * can press it without a finger.
 */
#include "game/ui/pressable_button.h"

#include "game/props/trigger_event.h"
#include "game/sound/audio_manager.h"
#include "game/ui/physics_gadget.h"

#include <algorithm>

using namespace engine;
using Hestan::InteractionFinger;

// Called before each use of the parts, because scripts may lock a button that was never active.
void PressableButton::findParts() {
    // Makes repeated calls cheap. References that are already set for haptics, animator and
    // collider are kept.
    if (body && joint) return;
    body = object().getOrAdd<Body>();
    joint = object().getOrAdd<ConfigurableJoint>();
    SceneObject* owner = object().parent();
    if (owner && !haptics) haptics = owner->get<Hestan::GrabbableHaptics>();
    if (owner && !animator) animator = owner->get<Animator>();
    for (Collider* collider : object().allInChildren<Collider>(true))
        if (!pressCollider && !collider->isTrigger()) pressCollider = collider;
}

void PressableButton::onCreate() {
    findParts();
    if (enableRecover) body->setKinematic(true);
    // The trigger may sit on a child, so its events are relayed from there to `touch` and `leave`.
    if (auto* relay = object().inChildren<TriggerEvent>()) {
        relay->onTriggerEnterCallback.add(*this, &PressableButton::touch);
        relay->onTriggerExitCallback.add(*this, &PressableButton::leave);
    }
}

void PressableButton::onStart() { restPose(); }

const Pose& PressableButton::restPose() {
    // Taken at the first call and never changed afterwards. Code that moves the button must call
    // this first, or the moved pose would become the rest pose.
    if (!initialPose) initialPose = Pose{object().localPosition(), object().localRotation()};
    return *initialPose;
}

void PressableButton::onDisable() { touchingFingers.clear(); } // a disabled button isn't notified when fingers leave

void PressableButton::ResetButton(int number, float mass, float depth, Body* connectedRb, const JointLimit& limit,
                                  const JointDrive& drive) {
    findParts();
    index = number;
    travel = depth;
    body->setMass(mass);
    joint->setConnectedBody(connectedRb);
    // Everything is locked first and y is freed next. In the reverse order y would be locked
    // again.
    joint->setMotions(JointMotion::Locked, JointMotion::Locked);
    joint->yMotion = JointMotion::Limited;
    joint->linearLimit = limit;
    joint->yDrive = drive;
    // Carries out a push that was requested before the travel was known.
    if (isPushPending) pushIn();
}

// --- fingers

InteractionFinger* PressableButton::finger() {
    // Fingers that were destroyed or deactivated may never report that they left, so they are
    // dropped here. The result is the finger that has touched longest.
    std::erase_if(touchingFingers, [](auto& f) { return !f || !f->isActive(); });
    return touchingFingers.empty() ? nullptr : touchingFingers.front().get();
}

void PressableButton::touch(Collider* collider) {
    auto* tip = collider ? collider->object().get<InteractionFinger>() : nullptr;
    if (!tip || std::find(touchingFingers.begin(), touchingFingers.end(), tip) != touchingFingers.end()) return;
    // Asked before the new finger is added, since afterwards the list is never empty.
    bool isFirst = !finger();
    touchingFingers.push_back(tip);
    if (!isFirst || !enableRecover || currentState != PressableButtonState::Normal) return;
    // A kinematic body wouldn't yield to the finger.
    body->setKinematic(false);
    recoverTimer = recoverInitInterval;
}

void PressableButton::leave(Collider* collider) {
    auto* tip = collider ? collider->object().get<InteractionFinger>() : nullptr;
    // The timer restarts only if this finger was in the list and no other one is left.
    if (tip && std::erase(touchingFingers, tip) && !finger()) recoverTimer = recoverInitInterval;
}

// --- each frame

void PressableButton::returnToRest() {
    // A locked button keeps its place, even if the timer runs out after it was locked.
    if (!enableRecover || currentState != PressableButtonState::Normal) return;
    body->setKinematic(true);
    object().setLocalPose(restPose().position, restPose().rotation);
}

void PressableButton::onFrame() {
    // The flag is cleared in the same step, so the joint restarts once each time the button is
    // shown again.
    if (std::exchange(wasHidden, false) && joint)
        restartJoint(*joint, {0, object().localPosition().y - restPose().position.y, 0});
    if (recoverTimer > 0) {
        recoverTimer -= world().clock.frameTime;
        if (recoverTimer <= 0) returnToRest();
    }
    float depth = object().localPosition().y - restPose().position.y;
    // With `invert`, a travel of 0.004 and an offset of -0.003 the fraction is 0.75, which is
    // below the default `pressPercent` of 0.8. Once pressed at 0.8, the button is released below
    // 0.4. A travel of 0 gives 0 and avoids a division by zero.
    pressedFraction = travel > 0 ? clamp01((invert ? -depth : depth) / travel) : 0;
    // A finger that trembles at the threshold presses once.
    if (pressedFraction < (pressed ? pressPercent / 2 : pressPercent)) {
        pressed = false;
        return;
    }
    InteractionFinger* tip = finger();
    // With `enableRecover` the depth alone isn't enough; a finger must touch the button too.
    if (pressed || (enableRecover && !tip)) return;
    // Set before the callbacks, so that they already see the button as pressed.
    pressed = true;
    if (tip && haptics)
        haptics->DoHaptics(tip->IsRightHand ? Hestan::ControllerHand::Right : Hestan::ControllerHand::Left);
    AfterPress(index, value);
}

// --- calls by the owner

// Scripts may call this when they enter a scene, before the owner has set up the button. `ResetButton` then calls it
// again.
void PressableButton::pushIn() {
    // Stays pending while the travel is 0, and `ResetButton` tries again.
    isPushPending = travel <= 0;
    if (!isPushPending) object().setLocalPosition(restPose().position + Vector3(0, invert ? -travel : travel, 0));
}

void PressableButton::SetRigidbodyToKinematic() {
    findParts();
    body->setKinematic(true);
}

void PressableButton::SetButtonState(PressableButtonState state) {
    findParts();
    PressableButtonState before = std::exchange(currentState, state);
    bool isLocked = state != PressableButtonState::Normal;
    // An unlocked button with `enableRecover` stays movable while its timer runs, because a finger
    // may still be pushing it.
    body->setKinematic(isLocked || (enableRecover && recoverTimer <= 0));
    // Otherwise a later `ResetButton` would push in a button that is no longer locked.
    if (!isLocked) isPushPending = false;
    if (isLocked && forceFixPositionAfterPress) pushIn();
    else if (!isLocked && enableRecover && recoverTimer <= 0)
        object().setLocalPose(restPose().position, restPose().rotation);
    // The first call sets the flag to true whatever its state, so with `playOnFirstPress` false
    // one change is silent and later locks are heard. Unlocking makes no sound.
    if (std::exchange(playOnFirstPress, true) && isLocked)
        AudioManager::Instance().Play(state == PressableButtonState::Fail ? "event:/gameplay/cabinet_locked"
                                                                          : "event:/gameplay/cabinet_button",
                                      &object(), AudioManager::PlayMode::Single);
    if (!animator) return;
    animator->setInteger("state", int(state));
    // Lets the animator tell from which state the button came.
    animator->setInteger("old_state", int(before));
}

void PressableButton::SimulatePress() {
    // Made kinematic before the move, so that the joint's spring doesn't push the button back out.
    // The state stays as it is.
    if (setKinematicAfterPress) SetRigidbodyToKinematic();
    pushIn();
}

void PressableButton::TriggerPressByUI(int) {
    findParts();
    if (setKinematicAfterPress) SetButtonState(PressableButtonState::Success);
    else body->setKinematic(false);
    // Keeps `onFrame` from reporting the same press again if the button was pushed in. If it
    // wasn't, the next frame clears this flag.
    pressed = true;
    AfterPress(index, value);
}

DESCRIBE_ENUM(PressableButtonState, Normal, Success, Fail);
DESCRIBE(PressableButton, Component) {
    FIELDS(index, value, pressPercent, invert, enableRecover, recoverInitInterval, playOnFirstPress,
           setKinematicAfterPress, isReputationButton, forceFixPositionAfterPress, haptics, animator, pressCollider);
    EVENTS(AfterPress);
    PROPERTIES(isPressed);
    METHODS(ResetButton, SetButtonState, SimulatePress, CanPress, TriggerPressByUI, SetRigidbodyToKinematic);
}
