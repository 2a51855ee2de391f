#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// Plays a recorded clip on the hand, from where it is or as it was recorded.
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
    void OnAnimationComplete() override { finish(m_CurrentSettings.RestoreToInitialPosition); }
    void OnAnimationStop() override { finish(true); }

private:
    void finish(bool restores);
    AnimationClipSettings m_CurrentSettings;
    engine::Ref<engine::SceneObject> m_TargetTransform;
    LocalPose m_Initial;
    double m_LastSample = 0;
    float m_CurrentClipTime = 0;
    bool m_IsClipPlaying = false;
};

// Moves, turns and scales the hand as the config's three records say. Plays every kind that has no executor of its own.
class GenericTransformAnimationExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Custom1; }
    void SetAnimationType(FirstPersonAnimationType) {}

    std::string GetAnimationStatusInfo() const;
    std::string GetTargetInfo() const;
    void RefreshTargetInfo();
    void ForceApplyAnimationAt(float progress);
    void ResetToStartState() { apply(m_StartWeapon, m_StartArms); }
    void JumpToEndState() { apply(m_TargetWeapon, m_TargetArms); }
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

    LocalPose m_StartWeapon, m_StartArms, m_TargetWeapon, m_TargetArms;
    Vector3 m_CachedTargetDirection{0};
    float m_CachedTargetDistance = 0;
    engine::Keep<FirstPersonAnimationConfig> m_Config;
};

}
