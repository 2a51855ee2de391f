#pragma once

#include "engine/animation/animator.h"

enum class AniEventType { OnEnter, OnUpdate, OnExit };

// Sets a parameter of the animator: the one of this name, of whichever kind it is.
struct AnimationStateEvent {
    AniEventType eventType = AniEventType::OnEnter;
    std::string paramName;
    int paramIntValue = 0;
    float paramFloatValue = 0;
    bool paramBoolValue = false, paramTriggerValue = false; // a trigger is always set
    float time = 0;                                         // in lengths of the state

    void apply(engine::Animator& animator) const;
};
struct AnimationStateEnterEvent : AnimationStateEvent {};
struct AnimationStateUpdateEvent : AnimationStateEvent {
    AnimationStateUpdateEvent() { eventType = AniEventType::OnUpdate; }
};
struct AnimationStateExitEvent : AnimationStateEvent {
    AnimationStateExitEvent() { eventType = AniEventType::OnExit; }
};

// On a state of an animator: sets parameters when it is entered, on its way and when it is left.
class AnimationStateBehaviour : public engine::StateBehaviour {
public:
    using Animator = engine::Animator;
    using StateInfo = engine::StateInfo;

    engine::Event<> OnEnterEvent;
    engine::Event<float> OnUpdateEvent; // how far the state is, in its lengths
    engine::Event<> OnExitEvent;
    std::vector<AnimationStateEnterEvent> onEnterEvents;
    std::vector<AnimationStateUpdateEvent> onUpdateEvents; // each once, when its time has come
    std::vector<AnimationStateExitEvent> onExitEvents;
    float lastTime = 0;

    // The key takes a listener off again.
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

// On a state that sits down: who leaves it faces where the seat does.
class SitDownStateBehaviour : public engine::StateBehaviour {
public:
    engine::Vector3 finalForward{0};
    float rotationSpeed = 360;
    bool isComplete = false;
    engine::Quaternion targetRotation{1, 0, 0, 0};

    void onEnter(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
    void onExit(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
};
