#include "game/gestica/transform_executors.h"

#include "game/gestica/controller.h"

#include <cmath>

using namespace engine;

namespace Gestica {

// --- clips

AnimationClipSettings AnimationClipAnimationExecutor::GetDefaultAnimationClipSettings() {
    AnimationClipSettings settings;
    settings.UseRelativePose = false;
    return settings;
}
void AnimationClipAnimationExecutor::Resume() {
    FirstPersonAnimationExecutorBase::Resume();
    if (!isWaitingToRestore()) m_IsPaused = false;
    m_LastSample = now();
}

void AnimationClipAnimationExecutor::OnAnimationStart() {
    auto* with = dynamic_cast<const FirstPersonAnimationClipAnimationConfig*>(config());
    m_CurrentSettings = m_CurrentRequest->AnimationClipSettings ? *m_CurrentRequest->AnimationClipSettings
                        : with                                  ? with->Settings
                                                                : GetDefaultAnimationClipSettings();
    m_IsClipPlaying = false;
    m_TargetTransform = ActiveHand();
    const Clip* clip = m_CurrentSettings.AnimationClip;
    if (!clip) return logWarning("AnimationClip is null, cannot play animation");
    if (!m_TargetTransform) return logWarning("ActiveHand is null, cannot play AnimationClip");
    m_Initial = LocalPose::of(*m_TargetTransform);
    m_CurrentClipTime = m_CurrentSettings.StartFromBeginning ? m_CurrentSettings.StartTimeOffset : 0;
    m_LastSample = now();
    m_IsClipPlaying = true;
    float speed = m_CurrentSettings.PlaybackSpeed;
    logInfo("开始手动采样播放AnimationClip: {0}, 持续时间: {1}秒", clip->name, speed != 0 ? clip->length / speed : 0);
    logInfo("初始位置: {0}, 初始旋转: {1}", m_Initial.position, eulerAngles(m_Initial.rotation));
}

void AnimationClipAnimationExecutor::OnAnimationUpdate(float) {
    if (!m_IsClipPlaying || !m_TargetTransform || !m_CurrentSettings.AnimationClip) return;
    Clip& clip = *m_CurrentSettings.AnimationClip;
    m_CurrentClipTime += float(now() - m_LastSample) * m_CurrentSettings.PlaybackSpeed;
    m_LastSample = now();
    if (m_CurrentClipTime >= clip.length && config() && config()->Loop && clip.length > 0) {
        m_CurrentClipTime = std::fmod(m_CurrentClipTime, clip.length);
    } else if (m_CurrentClipTime >= clip.length) {
        m_CurrentClipTime = clip.length;
        m_IsClipPlaying = false;
        return m_CurrentSettings.OnClipComplete.raise();
    }
    if (m_CurrentSettings.UseRelativePose) ApplyRelativePose();
    else clip.sample(*m_TargetTransform, m_CurrentClipTime);
}
void AnimationClipAnimationExecutor::ApplyRelativePose() {
    if (!m_TargetTransform || !m_CurrentSettings.AnimationClip) return;
    SceneObject& hand = *m_TargetTransform;
    hand.setLocalPose(Vector3(0), noRotation); // what the clip leaves alone must not add up
    m_CurrentSettings.AnimationClip->sample(hand, m_CurrentClipTime);
    hand.setLocalPose(hand.localPosition() + m_Initial.position - m_CurrentSettings.InitialPositionOffset,
                      m_Initial.rotation * inverse(euler(m_CurrentSettings.InitialRotationOffset)) *
                          hand.localRotation());
}
void AnimationClipAnimationExecutor::finish(bool restores) {
    if (restores && m_CurrentSettings.UseRelativePose && m_TargetTransform && m_CurrentSettings.AnimationClip)
        m_TargetTransform->setLocalPose(m_Initial.position, m_Initial.rotation);
    m_IsClipPlaying = false;
}

// --- transforms

Vector3 GenericTransformAnimationExecutor::CalculateTargetPosition(const Vector3& start) const {
    return m_Config && m_Config->PositionAnimation.Enabled ? m_Config->PositionAnimation.EndValue : start;
}
Quaternion GenericTransformAnimationExecutor::CalculateTargetRotation(const Quaternion& start) const {
    return m_Config && m_Config->RotationAnimation.Enabled ? euler(m_Config->RotationAnimation.EndValue) : start;
}
Vector3 GenericTransformAnimationExecutor::CalculateTargetScale(const Vector3& start) const {
    return m_Config && m_Config->ScaleAnimation.Enabled ? m_Config->ScaleAnimation.EndValue : start;
}
LocalPose GenericTransformAnimationExecutor::endOf(const LocalPose& start) const {
    return {CalculateTargetPosition(start.position), CalculateTargetRotation(start.rotation),
            CalculateTargetScale(start.scale)};
}
void GenericTransformAnimationExecutor::findEndState() {
    m_TargetWeapon = endOf(m_StartWeapon);
    m_TargetArms = endOf(m_StartArms);
}
void GenericTransformAnimationExecutor::findTarget() {
    Vector3 direction = forward;
    float most = 1;
    if (m_Config->PositionAnimation.Enabled && lengthSquared(m_Config->PositionAnimation.EndValue) > 1e-4f) {
        direction = normalized(m_Config->PositionAnimation.EndValue);
        most = length(m_Config->PositionAnimation.EndValue);
    }
    m_CachedTargetDirection = GetRaycastAdjustedTargetDirection(direction);
    m_CachedTargetDistance = GetRaycastAdjustedTargetDistance(most);
    if (m_Config->ShowRaycastDebug)
        logInfo("[GenericTransformExecutor] Transform动画开始: 方向={0}, 距离={1}, 使用射线检测={2}",
                m_CachedTargetDirection, m_CachedTargetDistance, m_Config->UseRaycast);
}

void GenericTransformAnimationExecutor::OnAnimationStart() {
    m_Config = m_CurrentRequest->Config;
    if (!m_Config) return logError("[GenericTransformAnimationExecutor] 动画配置为空");
    if (SceneObject* hand = ActiveHand()) m_StartWeapon = LocalPose::of(*hand);
    if (m_Controller->ArmsRoot) m_StartArms = LocalPose::of(*m_Controller->ArmsRoot);
    findTarget();
    findEndState();
    logInfo("[GenericTransformAnimationExecutor] 开始播放Transform动画: {0}", m_Config->name);
}
void GenericTransformAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!m_Config || !hand) return;
    if (auto& record = m_Config->RotationAnimation; record.Enabled) {
        Quaternion end =
            record.UseRelativeValues ? m_StartWeapon.rotation * m_TargetWeapon.rotation : m_TargetWeapon.rotation;
        hand->setLocalRotation(lerp(m_StartWeapon.rotation, end, record.Curve.evaluate(t)));
    }
    if (auto& record = m_Config->ScaleAnimation; record.Enabled) {
        Vector3 end = record.UseRelativeValues ? m_StartWeapon.scale * m_TargetWeapon.scale : m_TargetWeapon.scale;
        hand->setLocalScale(lerp(m_StartWeapon.scale, end, record.Curve.evaluate(t)));
    }
    if (auto& record = m_Config->PositionAnimation; record.Enabled) {
        bool aims = m_Controller->Target && m_Config->EnableTarget;
        Vector3 place =
            record.GetComponentValues(t, aims ? m_CachedTargetDirection * m_CachedTargetDistance : Vector3(0));
        if (record.UseRelativeValues) place += m_StartWeapon.position;
        hand->setLocalPosition(place + (hand->localRotation() * m_Config->StartOffset) * record.GetCurveValues(t));
    }
}
void GenericTransformAnimationExecutor::OnAnimationComplete() {
    if (m_Config) logInfo("[GenericTransformAnimationExecutor] Transform动画完成: {0}", m_Config->name);
}
void GenericTransformAnimationExecutor::OnAnimationStop() {
    if (m_Config) logInfo("[GenericTransformAnimationExecutor] Transform动画停止: {0}", m_Config->name);
}

std::string GenericTransformAnimationExecutor::GetAnimationStatusInfo() const {
    if (!IsPlaying() || !m_Config) return "未播放动画";
    auto on = [](const Vector3AnimationData& record) { return record.Enabled ? "启用" : "禁用"; };
    return format("动画: {0}\n进度: {1:P1}\n目标状态: {2}\n位置动画: {3}\n旋转动画: {4}\n缩放动画: {5}", m_Config->name,
                  m_Progress, m_Controller->Target ? "有目标" : "无目标", on(m_Config->PositionAnimation),
                  on(m_Config->RotationAnimation), on(m_Config->ScaleAnimation));
}
std::string GenericTransformAnimationExecutor::GetTargetInfo() const {
    if (!m_Controller->Target) return "无目标";
    bool casts = m_Config && m_Config->UseRaycast;
    return format("目标方向: {0}\n目标距离: {1:F2}\n目标位置: {2}\n射线检测: {3}", m_CachedTargetDirection,
                  m_CachedTargetDistance, m_Controller->Target->position(),
                  !casts                 ? "未启用"
                  : m_RaycastHitObstacle ? "检测到障碍物"
                                         : "无障碍物");
}
void GenericTransformAnimationExecutor::RefreshTargetInfo() {
    if (!m_Config) return;
    findTarget();
    if (IsPlaying()) findEndState();
}
void GenericTransformAnimationExecutor::ForceApplyAnimationAt(float progress) {
    if (m_Config) OnAnimationUpdate(m_Config->AnimationCurve.evaluate(clamp01(progress)));
}
void GenericTransformAnimationExecutor::apply(const LocalPose& hand, const LocalPose& arms) {
    if (SceneObject* moved = ActiveHand()) hand.applyTo(*moved);
    if (m_Controller->ArmsRoot) arms.applyTo(*m_Controller->ArmsRoot);
}

}
