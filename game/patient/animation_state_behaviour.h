#pragma once

#include "engine/animation/animator.h"

enum class AniEventType { OnEnter, OnUpdate, OnExit };

// Sets the animator's parameter `paramName`. The parameter's type selects the value.
struct AnimationStateEvent {
    AniEventType eventType = AniEventType::OnEnter;
    std::string paramName;
    int paramIntValue = 0;
    float paramFloatValue = 0;
    bool paramBoolValue = false;
    bool paramTriggerValue = false; // unused, because a trigger is always set
    float time = 0;                 // normalized: 0 is the start of the state, 1 its end

    void apply(engine::Animator& animator) const;
};
struct AnimationStateEnterEvent : AnimationStateEvent {};
struct AnimationStateUpdateEvent : AnimationStateEvent {
    AnimationStateUpdateEvent() { eventType = AniEventType::OnUpdate; }
};

struct AnimationStateExitEvent : AnimationStateEvent {
    AnimationStateExitEvent() { eventType = AniEventType::OnExit; }
};

// Sets parameters of the animator when one of its states is entered, while it plays, and when it is left.
class AnimationStateBehaviour : public engine::StateBehaviour {
public:
    using Animator = engine::Animator;
    using StateInfo = engine::StateInfo;

    engine::Event<> OnEnterEvent;
    engine::Event<float> OnUpdateEvent; // raised with the normalized time
    engine::Event<> OnExitEvent;
    std::vector<AnimationStateEnterEvent> onEnterEvents;
    std::vector<AnimationStateUpdateEvent> onUpdateEvents; // each is applied once, when its time is reached
    std::vector<AnimationStateExitEvent> onExitEvents;
    float lastTime = 0;

    // The returned key removes the listener.
    engine::ListenerKey RegisterOnEnter(std::function<void()> callback) {
        return OnEnterEvent.add(std::move(callback));
    }
    engine::ListenerKey RegisterOnUpdate(std::function<void(float)> callback) {
        return OnUpdateEvent.add(std::move(callback));
    }
    engine::ListenerKey RegisterOnExit(std::function<void()> callback) { return OnExitEvent.add(std::move(callback)); }
    void UnregisterOnEnter(const engine::ListenerKey& key) { OnEnterEvent.removeKey(key); }
    void UnregisterOnUpdate(const engine::ListenerKey& key) { OnUpdateEvent.removeKey(key); }
    void UnregisterOnExit(const engine::ListenerKey& key) { OnExitEvent.removeKey(key); }
    static bool HasParameterOfType(Animator& animator, const std::string& name, engine::ParameterKind kind) {
        return animator.hasParameter(name, kind);
    }

    void onEnter(Animator& animator, const StateInfo& state, int layer) override;
    void onUpdate(Animator& animator, const StateInfo& state, int layer) override;
    void onExit(Animator& animator, const StateInfo& state, int layer) override;
};

// For the state in which a figure sits down: at the end of the state, the figure faces the seat's direction.
class SitDownStateBehaviour : public engine::StateBehaviour {
public:
    engine::Vector3 finalForward{0};
    float rotationSpeed = 360; // unused, kept for existing content
    engine::Quaternion targetRotation{1, 0, 0, 0};

    void onEnter(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
    void onExit(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
};
