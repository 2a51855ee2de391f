#include "game/patient/animation_state_behaviour.h"

using namespace engine;

void AnimationStateEvent::apply(Animator& animator) const {
    if (animator.hasParameter(paramName, ParameterKind::Int)) animator.setInteger(paramName, paramIntValue);
    else if (animator.hasParameter(paramName, ParameterKind::Float)) animator.setFloat(paramName, paramFloatValue);
    else if (animator.hasParameter(paramName, ParameterKind::Bool)) animator.setBool(paramName, paramBoolValue);
    else if (animator.hasParameter(paramName, ParameterKind::Trigger)) animator.setTrigger(paramName);
}

void AnimationStateBehaviour::onEnter(Animator& animator, const StateInfo& state, int) {
    OnEnterEvent.raise();
    for (auto& event : onEnterEvents) event.apply(animator);
    lastTime = state.normalizedTime;
}

void AnimationStateBehaviour::onUpdate(Animator& animator, const StateInfo& state, int) {
    OnUpdateEvent.raise(state.normalizedTime);
    for (auto& event : onUpdateEvents)
        if (lastTime < event.time && state.normalizedTime >= event.time) event.apply(animator);
    lastTime = state.normalizedTime;
}

void AnimationStateBehaviour::onExit(Animator& animator, const StateInfo&, int) {
    OnExitEvent.raise();
    for (auto& event : onExitEvents) event.apply(animator);
    lastTime = 1;
}

void SitDownStateBehaviour::onEnter(Animator&, const StateInfo&, int) { targetRotation = lookRotation(finalForward); }

void SitDownStateBehaviour::onExit(Animator& animator, const StateInfo&, int) {
    animator.object().setRotation(targetRotation);
}

DESCRIBE_ENUM(AniEventType, OnEnter, OnUpdate, OnExit);
DESCRIBE(AnimationStateEvent, Record) {
    FIELDS(eventType, paramName, paramIntValue, paramFloatValue, paramBoolValue, paramTriggerValue, time);
}
DESCRIBE(AnimationStateEnterEvent, AnimationStateEvent) {}
DESCRIBE(AnimationStateUpdateEvent, AnimationStateEvent) {}
DESCRIBE(AnimationStateExitEvent, AnimationStateEvent) {}
DESCRIBE(AnimationStateBehaviour, StateBehaviour) { FIELDS(onEnterEvents, onUpdateEvents, onExitEvents); }
DESCRIBE(SitDownStateBehaviour, StateBehaviour) { FIELDS(finalForward, rotationSpeed); }
