#pragma once

#include "engine/graphics/camera.h"
#include "game/gestica/executor.h"
#include "game/hands/hand_physics.h"

#include <deque>

namespace Hestan {
class HandController;
}

namespace Gestica {

// Plays hand animations by the names of their configs. Each hand plays one at a time, the others are queued.
class FirstPersonAnimationController : public Hestan::HandAnimations {
public:
    using Transform = engine::SceneObject;
    using Executor = engine::Keep<IFirstPersonAnimationExecutor>;
    using Type = FirstPersonAnimationType;

    float GlobalAnimationIntensity = 1;
    bool EnableProceduralAnimation = true;      // false: all animations pause
    engine::Ref<Transform> RightHand, LeftHand; // the physical hands follow these
    engine::Ref<Transform> ArmsRoot, Target;
    engine::Keep<Hestan::HandPose> LeftWidePose, RightWidePose; // unused, kept for existing content
    bool visualizeDebug = false;                                // unused, kept for existing content
    engine::Ref<Hestan::HandController> RightHandController, LeftHandController;
    engine::Ref<engine::Camera> FirstPersonCamera;

    void PlayAnimation(const std::string& animationName, float intensity = 1, float duration = -1,
                       std::function<void()> onComplete = nullptr, float restoreDelay = 0);
    float GetAnimationDuration(const std::string& animationName) const;
    FirstPersonAnimationConfig* GetAnimationConfigByName(const std::string& animationName) const;
    void ExecuteAnimation(Request request);
    virtual void ExecuteAnimation(Type type, Request request, HandSide handSide);
    void RestoreToInitial(const std::string& animationName); // returns the hand from a stab that holds its end pose
    void SetRestoreDelaySingleUse(float delay, HandSide handSide);
    void PausePlay(HandSide handSide);
    void ResumePlay(HandSide handSide);

    void StopAllAnimations();
    bool StopCurrentAnimation(IFirstPersonAnimationExecutor* executor, bool forceComplete = false);
    bool StopCurrentSubAnimation(class CompositeAnimationExecutor* executor, bool forceComplete = false);
    bool StopSingleAnimation(IFirstPersonAnimationExecutor* executor, bool forceComplete = false);
    void OnHitCollider(HandSide handSide);
    void OnHitCollider(bool isRight) override { OnHitCollider(isRight ? HandSide::Right : HandSide::Left); }

    Type GetCurrentAnimationType(HandSide handSide) const;
    float GetCurrentAnimationProgress(HandSide handSide) const;
    bool IsAnyAnimationPlaying(HandSide handSide) const;
    bool IsCompositeAnimationPlaying(HandSide handSide) const;
    FirstPersonAnimationState CurrentState(HandSide handSide) const { return of(handSide).state; }
    FirstPersonAnimationConfig* CurrentConfig(HandSide handSide) const { return of(handSide).config; }

    void ResetToInitialState();
    void PreviewAnimationAtProgress(const std::string& animationName, float progress, float intensity = 1);
    void StopPreview() { ResetToInitialState(); }

    IFirstPersonAnimationExecutor* GetExecutor(Type type, HandSide handSide) const;
    void AddCustomExecutor(Type type, Executor executor);
    bool HasExecutor(Type type, HandSide handSide) const { return GetExecutor(type, handSide); }
    bool RemoveExecutor(Type type, HandSide handSide);
    virtual Executor CreateExecutorByType(Type type, HandSide handSide);

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override { StopAllAnimations(); }

    // --- for the executors
    double now() const { return world().clock.time - idleTime; } // excludes time with procedural animation off
    Transform* HandOf(HandSide side) const { return side == HandSide::Left ? LeftHand : RightHand; }
    Hestan::HandController* HandControllerOf(HandSide side) const {
        return side == HandSide::Left ? LeftHandController : RightHandController;
    }
    // Stores the hand's current pose as its rest pose, to which all executors return it. A stored pose is replaced only
    // with `refresh`, and only if no animation is moving the hand.
    void RememberRest(HandSide side, bool refresh);
    const LocalPose& RestOf(HandSide side) const { return of(side).rest; }
    const LocalPose& RestOfArms() const { return armsAtRest; }
    void PutToRest(HandSide side);

private:
    DESCRIBED;
    struct Hand {
        FirstPersonAnimationState state = FirstPersonAnimationState::Idle;
        std::map<Type, Executor> executors;
        std::deque<Request> queue;
        Executor current, previous;
        engine::Keep<FirstPersonAnimationConfig> config;
        LocalPose atStart, rest;
        engine::Ref<Transform> restOwner; // the object that `rest` was read from
        bool isDisplaced = false;
    };
    Hand& of(HandSide side) { return hands[side != HandSide::Left]; }
    const Hand& of(HandSide side) const { return hands[side != HandSide::Left]; }
    void updateCurrent(Hand& hand);
    bool isMoved(HandSide side) const;

    Hand hands[2];
    LocalPose armsAtStart, armsAtRest;
    double idleTime = 0;
};

}
