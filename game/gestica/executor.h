#pragma once

#include "engine/physics/physics.h"
#include "game/gestica/config.h"

#include <optional>

namespace Gestica {

class FirstPersonAnimationController;

// A request to play an animation once.
class FirstPersonAnimationRequest : public engine::Counted {
public:
    FirstPersonAnimationType Type = FirstPersonAnimationType::None;
    std::string Name;
    float Intensity = 1, Duration = 0.5f, RestoreDelay = 0; // durations in seconds
    engine::Keep<FirstPersonAnimationConfig> Config;
    engine::Value CustomData;
    engine::Event<> OnCompleteEvent;
    // These settings override those of the config.
    std::optional<PunchAnimationSettings> PunchSettings;
    std::optional<StabAnimationSettings> StabSettings;
    std::optional<HammerAnimationSettings> HammerSettings;
    std::optional<Gestica::AnimationClipSettings> AnimationClipSettings;

    void OnComplete() { OnCompleteEvent.raise(); }
};
using Request = engine::Keep<FirstPersonAnimationRequest>;

// Plays one kind of animation on one hand.
class IFirstPersonAnimationExecutor : public engine::Counted {
public:
    virtual bool IsPlaying() const = 0;
    virtual bool IsPaused() const = 0;
    virtual float Progress() const = 0; // 0 to 1
    virtual FirstPersonAnimationType AnimationType() const = 0;
    virtual void Execute(Request request) = 0;
    virtual void Update() = 0;
    virtual void Stop() = 0;
    virtual void Pause() = 0;
    virtual void Resume() = 0;
    virtual void Reset() = 0;
    virtual void SetRestoreDelaySingleUse(float delay) = 0;
    virtual void PreviewAtProgress(Request request, float progress) = 0;
    virtual bool ShouldStopOnHit() const = 0;

    HandSide HandSideValue = HandSide::Right;
};

struct LocalPose {
    Vector3 position{0};
    engine::Quaternion rotation{1, 0, 0, 0};
    Vector3 scale{1};

    static LocalPose of(const engine::SceneObject& object) {
        return {object.localPosition(), object.localRotation(), object.localScale()};
    }

    void applyTo(engine::SceneObject& object) const {
        object.setLocalPose(position, rotation);
        object.setLocalScale(scale);
    }
};

// Base of all executors: timing, aiming, sounds, the hand's finger pose, and its return to the rest pose.
class FirstPersonAnimationExecutorBase : public IFirstPersonAnimationExecutor {
public:
    explicit FirstPersonAnimationExecutorBase(FirstPersonAnimationController& controller) : controller(controller) {}

    bool IsPlaying() const override { return (isPlaying && !isPaused) || isRestoring; }
    bool IsPaused() const override { return isPaused; }
    float Progress() const override { return currentProgress; }
    engine::SceneObject* ActiveHand() const;

    void Execute(Request request) override;
    virtual void InitialUpdate(); // continues a return to the rest pose, but plays nothing
    void Update() override;
    void Stop() override; // puts the hand into its rest pose immediately, even while it is returning
    void Pause() override;
    void Resume() override;
    void Reset() override;
    void SetRestoreDelaySingleUse(float delay) override { restoreDelay = delay; }
    void PreviewAtProgress(Request request, float progress) override;
    bool ShouldStopOnHit() const override;

    virtual void SetProgress(float progress);
    virtual void SetShouldCacheInitialState(bool shouldCache) { shouldCacheInitialState = shouldCache; }
    virtual void SetShouldRestoreToInitial(bool shouldRestore) { shouldRestoreToInitial = shouldRestore; }
    virtual void ForceComplete();
    virtual void StartRestoreToInitial();
    void RestoreToInitialAsync(float delay);
    virtual std::vector<HandSide> MovedHands() const; // the hands that return to their rest pose at the end

protected:
    // --- implemented by each kind of animation
    virtual void OnAnimationStart() = 0;
    virtual void OnAnimationUpdate(float normalizedTime) = 0; // 0 to 1, after easing
    virtual void OnAnimationComplete() {}
    virtual void OnAnimationStop() {}

    virtual void CompleteAnimation();
    virtual void UpdateRestoreToInitial();
    virtual void CompleteRestoreToInitial();
    virtual void OnRestoreToInitialComplete() {}
    virtual void CacheInitialState();
    virtual void CacheRaycastResult();
    virtual void RestoreInitialState();
    virtual void PlayStartSound();
    virtual void PlayEndSound();

    // --- aiming at the point that was found at the start
    Vector3 GetRaycastAdjustedTargetPosition(const Vector3& fallback) const;
    // The direction in the space of the hand's parent.
    Vector3 GetRaycastAdjustedTargetDirection(const Vector3& defaultDirection) const;
    virtual float GetRaycastAdjustedTargetDistance(float maxDistance) const;
    Vector3 GetRaycastAdjustedTargetMovement(const Vector3& defaultDirection, float maxDistance) const;
    // --- aiming at the target's current position; directions are in the hand's local space
    Vector3 GetTargetDirection(const Vector3& defaultDirection) const;
    virtual float GetTargetDistance(float maxDistance) const;
    Vector3 GetTargetMovement(const Vector3& defaultDirection, float maxDistance) const;

    double now() const;
    const LocalPose& initialHand() const;
    const LocalPose& initialArms() const;
    const FirstPersonAnimationConfig* config() const { return currentRequest ? currentRequest->Config.get() : nullptr; }
    HandSide activeSide() const {
        return config() && config()->Hand == HandSide::Left ? HandSide::Left : HandSide::Right;
    }
    bool isWaitingToRestore() const { return restoreAt >= 0; }

    engine::Ref<FirstPersonAnimationController> controller;
    Request currentRequest;
    bool isPlaying = false, isPaused = false;
    bool isEnding = false; // true while the end is reported; a listener may stop this or start another animation
    double lastUpdateTime = 0;
    float elapsedTime = 0, currentProgress = 0, restoreDelay = 0;
    bool isRestoring = false;
    double restoreStartTime = 0;
    double restoreAt = -1; // time at which a delayed return begins; -1: none
    LocalPose restoreFromHands[2], restoreFromArms;
    bool shouldCacheInitialState = true, shouldRestoreToInitial = true;
    bool isRaycastCached = false, hasHitObstacle = false;
    Vector3 cachedTargetPosition{0};
    float lastPreviewProgress = 0;

private:
    float easedProgress() const;
    void clearPoseOverride();
};

}
