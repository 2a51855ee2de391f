#pragma once

#include "engine/physics/physics.h"
#include "game/gestica/config.h"

#include <optional>

namespace Gestica {

class FirstPersonAnimationController;

// One play of an animation.
class FirstPersonAnimationRequest : public engine::Counted {
public:
    FirstPersonAnimationType Type = FirstPersonAnimationType::None;
    std::string Name;
    float Intensity = 1, Duration = 0.5f, RestoreDelay = 0; // seconds
    engine::Keep<FirstPersonAnimationConfig> Config;
    engine::Value CustomData;
    engine::Event<> OnCompleteEvent;
    // In place of the config's own.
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

// What all kinds share: the clock, the aim, sounds and hand pose, and the way back to where the hand was.
class FirstPersonAnimationExecutorBase : public IFirstPersonAnimationExecutor {
public:
    explicit FirstPersonAnimationExecutorBase(FirstPersonAnimationController& controller) : m_Controller(controller) {}

    bool IsPlaying() const override { return (m_IsPlaying && !m_IsPaused) || m_IsRestoringToInitial; }
    bool IsPaused() const override { return m_IsPaused; }
    float Progress() const override { return m_Progress; }
    engine::SceneObject* ActiveHand() const;

    void Execute(Request request) override;
    virtual void InitialUpdate(); // goes on with a return, and with nothing else
    void Update() override;
    void Stop() override; // the hand is back at once, also from a running return
    void Pause() override;
    void Resume() override;
    void Reset() override;
    void SetRestoreDelaySingleUse(float delay) override { m_restoreDelay = delay; }
    void PreviewAtProgress(Request request, float progress) override;
    bool ShouldStopOnHit() const override;

    virtual void SetProgress(float progress);
    virtual void SetShouldCacheInitialState(bool shouldCache) { m_ShouldCacheInitialState = shouldCache; }
    virtual void SetShouldRestoreToInitial(bool shouldRestore) { m_ShouldRestoreToInitial = shouldRestore; }
    virtual void ForceComplete();
    virtual void StartRestoreToInitial();
    void RestoreToInitialAsync(float delay);

protected:
    // --- what a kind does
    virtual void OnAnimationStart() = 0;
    virtual void OnAnimationUpdate(float normalizedTime) = 0; // eased
    virtual void OnAnimationComplete() {}
    virtual void OnAnimationStop() {}
    virtual std::vector<HandSide> MovedHands() const; // these return at the end

    virtual void CompleteAnimation();
    virtual void UpdateRestoreToInitial();
    virtual void CompleteRestoreToInitial();
    virtual void OnRestoreToInitialComplete() {}
    virtual void CacheInitialState();
    virtual void CacheRaycastResult();
    virtual void RestoreInitialState();
    virtual void PlayStartSound();
    virtual void PlayEndSound();

    // --- the aim; what was found at the start counts
    Vector3 GetRaycastAdjustedTargetPosition(const Vector3& fallback) const;
    Vector3
    GetRaycastAdjustedTargetDirection(const Vector3& defaultDirection) const; // in the axes of the hand's parent
    virtual float GetRaycastAdjustedTargetDistance(float maxDistance) const;
    Vector3 GetRaycastAdjustedTargetMovement(const Vector3& defaultDirection, float maxDistance) const;
    // Where the target is now, in the hand's own axes.
    Vector3 GetTargetDirection(const Vector3& defaultDirection) const;
    virtual float GetTargetDistance(float maxDistance) const;
    Vector3 GetTargetMovement(const Vector3& defaultDirection, float maxDistance) const;

    double now() const;
    const LocalPose& initialHand() const;
    const LocalPose& initialArms() const;
    const FirstPersonAnimationConfig* config() const {
        return m_CurrentRequest ? m_CurrentRequest->Config.get() : nullptr;
    }
    HandSide activeSide() const {
        return config() && config()->Hand == HandSide::Left ? HandSide::Left : HandSide::Right;
    }
    bool isWaitingToRestore() const { return m_RestoreAt >= 0; }

    engine::Ref<FirstPersonAnimationController> m_Controller;
    Request m_CurrentRequest;
    bool m_IsPlaying = false, m_IsPaused = false;
    double m_LastUpdateTime = 0;
    float m_ElapsedTime = 0, m_Progress = 0, m_restoreDelay = 0;
    bool m_IsRestoringToInitial = false;
    double m_RestoreStartTime = 0, m_RestoreAt = -1; // when a delayed return begins
    LocalPose m_RestoreFromHands[2], m_RestoreFromArms;
    bool m_ShouldCacheInitialState = true, m_ShouldRestoreToInitial = true;
    bool m_RaycastCacheValid = false, m_RaycastHitObstacle = false;
    Vector3 m_CachedRaycastTargetPosition{0};
    float m_LastPreviewProgress = 0;

private:
    float easedProgress() const;
    void clearPoseOverride();
};

}
