/*
 * Declares two executors that pose the first-person hand over time: one from an animation clip,
 * one from start and end poses worked out from a config. Both inherit the base constructors and
 * are driven through the `OnAnimation...` hooks. The clip executor sends completion and stop
 * through one `finish`, while the generic one stores start and end poses for hand and arms and
 * writes either pair through `apply`.
 */
#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// Plays an animation clip on the hand, either relative to the hand's pose or with the clip's own poses.
class AnimationClipAnimationExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::AnimationClip; }
    void Resume() override;
    static AnimationClipSettings GetDefaultAnimationClipSettings();
    void ApplyRelativePose();

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;
    // Completion leaves the choice of restoring to the settings, whereas `OnAnimationStop` passes
    // true regardless of them.
    void OnAnimationComplete() override { finish(settings.RestoreToInitialPosition); }
    void OnAnimationStop() override { finish(true); }

private:
    void finish(bool restores);
    AnimationClipSettings settings;
    engine::Ref<engine::SceneObject> targetTransform;
    LocalPose initialPose;
    double lastSampleTime = 0;
    float clipTime = 0;
    bool isClipPlaying = false;
};

// Moves, rotates and scales the hand according to the config. Plays all types that have no executor of their own.
class GenericTransformAnimationExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;
    // Returns a constant, and `SetAnimationType` ignores its argument, so this doesn't tell which
    // type is being played.
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Custom1; }
    void SetAnimationType(FirstPersonAnimationType) {}

    std::string GetAnimationStatusInfo() const;
    std::string GetTargetInfo() const;
    void RefreshTargetInfo();
    void ForceApplyAnimationAt(float progress);
    // Like `JumpToEndState`, writes the poses held in the fields below and doesn't compute them
    // again.
    void ResetToStartState() { apply(startHand, startArms); }
    void JumpToEndState() { apply(endHand, endArms); }
    Vector3 CalculateTargetPosition(const Vector3& start) const;
    engine::Quaternion CalculateTargetRotation(const engine::Quaternion& start) const;
    Vector3 CalculateTargetScale(const Vector3& start) const;

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;
    void OnAnimationComplete() override;
    void OnAnimationStop() override;

private:
    void findTarget();
    void findEndState();
    LocalPose endOf(const LocalPose& start) const;
    void apply(const LocalPose& hand, const LocalPose& arms);

    LocalPose startHand, startArms, endHand, endArms;
    Vector3 targetDirection{0};
    float targetDistance = 0;
    engine::Keep<FirstPersonAnimationConfig> playedConfig;
};

}
