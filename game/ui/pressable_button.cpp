#include "game/ui/pressable_button.h"

#include "game/props/movers.h"
#include "game/sound/audio_manager.h"

#include <algorithm>

using namespace engine;
using Hestan::InteractionFinger;

// Scripts may lock one that nobody has seen yet.
void PressableButton::know() {
    if (_rb && _cj) return;
    _rb = object().getOrAdd<Body>();
    _cj = object().getOrAdd<ConfigurableJoint>();
    SceneObject* owner = object().parent();
    if (owner && !haptics) haptics = owner->get<Hestan::GrabbableHaptics>();
    if (owner && !animator) animator = owner->get<Animator>();
}
void PressableButton::onCreate() {
    know();
    if (enableRecover) _rb->setKinematic(true);
    if (auto* relay = object().inChildren<TriggerEvent>()) {
        relay->onTriggerEnterCallback.add(*this, &PressableButton::touch);
        relay->onTriggerExitCallback.add(*this, &PressableButton::leave);
    }
    for (Collider* collider : object().allInChildren<Collider>(true))
        if (!pressCollider && !collider->isTrigger()) pressCollider = collider;
}
void PressableButton::onStart() { restPose(); }
const Pose& PressableButton::restPose() {
    if (!_init) _init = Pose{object().localPosition(), object().localRotation()};
    return *_init;
}
void PressableButton::onDisable() { _touchingFingers.clear(); } // they say no good-bye

void PressableButton::ResetButton(int number, float mass, float depth, Body* connectedRb, const JointLimit& limit,
                                  const JointDrive& drive) {
    know();
    index = number;
    _pressDepth = depth;
    _rb->setMass(mass);
    _cj->setConnectedBody(connectedRb);
    _cj->setMotions(JointMotion::Locked, JointMotion::Locked);
    _cj->yMotion = JointMotion::Limited;
    _cj->linearLimit = limit;
    _cj->yDrive = drive;
    if (isToGoIn) pushIn();
}

// --- fingers

InteractionFinger* PressableButton::finger() {
    std::erase_if(_touchingFingers, [](auto& f) { return !f || !f->isActive(); });
    return _touchingFingers.empty() ? nullptr : _touchingFingers.front().get();
}
void PressableButton::touch(Collider* collider) {
    auto* tip = collider ? collider->object().get<InteractionFinger>() : nullptr;
    if (!tip || std::find(_touchingFingers.begin(), _touchingFingers.end(), tip) != _touchingFingers.end()) return;
    bool isFirst = !finger();
    _touchingFingers.push_back(tip);
    if (!isFirst || !enableRecover || _state != PressableButtonState::Normal) return;
    _rb->setKinematic(false);
    _recoverInitCool = recoverInitInterval;
}
void PressableButton::leave(Collider* collider) {
    auto* tip = collider ? collider->object().get<InteractionFinger>() : nullptr;
    if (tip && std::erase(_touchingFingers, tip) && !finger()) _recoverInitCool = recoverInitInterval;
}

// --- each frame

void PressableButton::rest() {
    if (!enableRecover || _state != PressableButtonState::Normal) return;
    _rb->setKinematic(true);
    object().setLocalPose(restPose().position, restPose().rotation);
}
void PressableButton::onFrame() {
    if (_recoverInitCool > 0) {
        _recoverInitCool -= world().clock.frameTime;
        if (_recoverInitCool <= 0) rest();
    }
    float depth = object().localPosition().y - restPose().position.y;
    _currentPercent = _pressDepth > 0 ? clamp01((invert ? -depth : depth) / _pressDepth) : 0;
    if (_currentPercent < pressPercent) {
        pressed = false;
        return;
    }
    InteractionFinger* tip = finger();
    if (pressed || (enableRecover && !tip)) return;
    pressed = true;
    if (tip && haptics)
        haptics->DoHaptics(tip->IsRightHand ? Hestan::ControllerHand::Right : Hestan::ControllerHand::Left);
    AfterPress(index, value);
}

// --- its owner

// Scripts may ask for it when they enter a scene, before its owner has set it up.
void PressableButton::pushIn() {
    isToGoIn = _pressDepth <= 0;
    if (!isToGoIn) object().setLocalPosition(restPose().position + Vector3(0, invert ? -_pressDepth : _pressDepth, 0));
}
void PressableButton::SetRigidbodyToKinematic() {
    know();
    _rb->setKinematic(true);
}
void PressableButton::SetButtonState(PressableButtonState state) {
    know();
    PressableButtonState before = std::exchange(_state, state);
    bool isLocked = state != PressableButtonState::Normal;
    _rb->setKinematic(isLocked || (enableRecover && _recoverInitCool <= 0));
    if (!isLocked) isToGoIn = false;
    if (isLocked && forceFixPositionAfterPress) pushIn();
    else if (!isLocked && enableRecover && _recoverInitCool <= 0)
        object().setLocalPose(restPose().position, restPose().rotation);
    if (std::exchange(playOnFirstPress, true) && isLocked)
        AudioManager::Instance().Play(state == PressableButtonState::Fail ? "event:/gameplay/cabinet_locked"
                                                                          : "event:/gameplay/cabinet_button",
                                      &object(), AudioManager::PlayMode::Single);
    if (!animator) return;
    animator->setInteger("state", int(state));
    animator->setInteger("old_state", int(before));
}
void PressableButton::SimulatePress() {
    if (setKinematicAfterPress) SetRigidbodyToKinematic();
    pushIn();
}
void PressableButton::TriggerPressByUI(int) {
    know();
    if (setKinematicAfterPress) SetButtonState(PressableButtonState::Success);
    else _rb->setKinematic(false);
    pressed = true;
    AfterPress(index, value);
}

DESCRIBE_ENUM(PressableButtonState, Normal, Success, Fail);
DESCRIBE(PressableButton, Component) {
    field<&Self::index>("index");
    field<&Self::value>("value");
    field<&Self::pressPercent>("pressPercent");
    field<&Self::invert>("invert");
    field<&Self::enableRecover>("enableRecover");
    field<&Self::recoverInitInterval>("recoverInitInterval");
    field<&Self::playOnFirstPress>("playOnFirstPress");
    field<&Self::setKinematicAfterPress>("setKinematicAfterPress");
    field<&Self::isReputationButton>("isReputationButton");
    field<&Self::forceFixPositionAfterPress>("forceFixPositionAfterPress");
    field<&Self::haptics>("haptics");
    field<&Self::animator>("animator");
    field<&Self::pressCollider>("pressCollider");
    event<&Self::AfterPress>("AfterPress");
    property<&Self::isPressed>("isPressed");
    method<&Self::SetButtonState>("SetButtonState");
    method<&Self::SimulatePress>("SimulatePress");
    method<&Self::CanPress>("CanPress");
    method<&Self::TriggerPressByUI>("TriggerPressByUI");
    method<&Self::SetRigidbodyToKinematic>("SetRigidbodyToKinematic");
}
