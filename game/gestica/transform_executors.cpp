/*
 * Plays animations that move the hand as a whole, either by sampling a clip or by blending
 * position, rotation and scale towards the values of a config. Both executors record the hand's
 * pose when they start and build on it later. The clip executor keeps its own time from the clock
 * and ignores the progress passed to it, while the transform executor depends on that progress
 * alone. Its target data can be refreshed during play without changing the recorded start.
 */
#include "game/gestica/transform_executors.h"

#include "game/gestica/controller.h"

#include <cmath>

using namespace engine;

namespace Gestica {

// --- clips

AnimationClipSettings AnimationClipAnimationExecutor::GetDefaultAnimationClipSettings() {
    // Without a relative pose, the clip's sampled values go to the hand unchanged.
    AnimationClipSettings settings;
    settings.UseRelativePose = false;
    return settings;
}

void AnimationClipAnimationExecutor::Resume() {
    FirstPersonAnimationExecutorBase::Resume();
    if (!isWaitingToRestore()) isPaused = false;
    // Leaves the pause out of the clip's time. Otherwise the first update after a pause of 5
    // seconds would jump ahead by 5 seconds times the speed.
    lastSampleTime = now();
}

void AnimationClipAnimationExecutor::OnAnimationStart() {
    auto* with = dynamic_cast<const FirstPersonAnimationClipAnimationConfig*>(config());
    // The request's settings come first, then those of a clip config, then the defaults.
    settings = currentRequest->AnimationClipSettings ? *currentRequest->AnimationClipSettings
               : with                                ? with->Settings
                                                     : GetDefaultAnimationClipSettings();
    // Cleared before the checks below, so an early return leaves the updates without effect.
    isClipPlaying = false;
    targetTransform = ActiveHand();
    const Clip* clip = settings.AnimationClip;
    if (!clip) return logWarning("AnimationClip is null, cannot play animation");
    if (!targetTransform) return logWarning("ActiveHand is null, cannot play AnimationClip");
    // Relative playback adds the clip to this pose, and finish() can return the hand to it.
    initialPose = LocalPose::of(*targetTransform);
    clipTime = settings.StartFromBeginning ? settings.StartTimeOffset : 0;
    lastSampleTime = now();
    isClipPlaying = true;
    float speed = settings.PlaybackSpeed;
    // The duration is worked out only for the log: a clip of 2 seconds at speed 0.5 takes 4. Speed
    // 0 is shown as 0 to avoid a division by zero.
    logInfo("开始手动采样播放AnimationClip: {0}, 持续时间: {1}秒", clip->name, speed != 0 ? clip->length / speed : 0);
    logInfo("初始位置: {0}, 初始旋转: {1}", initialPose.position, eulerAngles(initialPose.rotation));
}

void AnimationClipAnimationExecutor::OnAnimationUpdate(float) {
    if (!isClipPlaying || !targetTransform || !settings.AnimationClip) return;
    Clip& clip = *settings.AnimationClip;
    // Adds up the time since the last sample, so a change of speed affects only what follows. A
    // step of 0.02 seconds at speed 1.5 moves the clip on by 0.03.
    clipTime += float(now() - lastSampleTime) * settings.PlaybackSpeed;
    lastSampleTime = now();
    // The remainder keeps the overshoot: 2.1 in a clip of 2 seconds continues at 0.1. The length
    // must be above 0, because fmod by zero gives NaN.
    if (clipTime >= clip.length && config() && config()->Loop && clip.length > 0) {
        clipTime = std::fmod(clipTime, clip.length);
    } else if (clipTime >= clip.length) {
        clipTime = clip.length;
        // Cleared before the event, so a handler that starts this executor again does not have its
        // new playback switched off.
        isClipPlaying = false;
        return settings.OnClipComplete.raise();
    }
    if (settings.UseRelativePose) ApplyRelativePose();
    else clip.sample(*targetTransform, clipTime);
}

void AnimationClipAnimationExecutor::ApplyRelativePose() {
    if (!targetTransform || !settings.AnimationClip) return;
    SceneObject& hand = *targetTransform;
    hand.setLocalPose(Vector3(0), noRotation); // otherwise values that the clip does not animate would add up
    settings.AnimationClip->sample(hand, clipTime);
    // A sample equal to the configured offsets leaves the hand at its initial pose. On one axis,
    // initial 1, sample 0.3 and offset 0.1 give 1.2.
    hand.setLocalPose(hand.localPosition() + initialPose.position - settings.InitialPositionOffset,
                      initialPose.rotation * inverse(euler(settings.InitialRotationOffset)) * hand.localRotation());
}

void AnimationClipAnimationExecutor::finish(bool restores) {
    // Only relative playback is undone here; in the other mode the hand stays as the clip left it.
    if (restores && settings.UseRelativePose && targetTransform && settings.AnimationClip)
        targetTransform->setLocalPose(initialPose.position, initialPose.rotation);
    isClipPlaying = false;
}

// --- transforms

Vector3 GenericTransformAnimationExecutor::CalculateTargetPosition(const Vector3& start) const {
    // The end value is returned as written, and OnAnimationUpdate decides whether it is relative.
    // A disabled animation keeps the start value, as it does for rotation and scale.
    return playedConfig && playedConfig->PositionAnimation.Enabled ? playedConfig->PositionAnimation.EndValue : start;
}

Quaternion GenericTransformAnimationExecutor::CalculateTargetRotation(const Quaternion& start) const {
    return playedConfig && playedConfig->RotationAnimation.Enabled ? euler(playedConfig->RotationAnimation.EndValue)
                                                                   : start;
}

Vector3 GenericTransformAnimationExecutor::CalculateTargetScale(const Vector3& start) const {
    return playedConfig && playedConfig->ScaleAnimation.Enabled ? playedConfig->ScaleAnimation.EndValue : start;
}

LocalPose GenericTransformAnimationExecutor::endOf(const LocalPose& start) const {
    return {CalculateTargetPosition(start.position), CalculateTargetRotation(start.rotation),
            CalculateTargetScale(start.scale)};
}

void GenericTransformAnimationExecutor::findEndState() {
    // Derived from the recorded start poses, which must therefore be taken first.
    endHand = endOf(startHand);
    endArms = endOf(startArms);
}

// Needs a playedConfig, which both callers check. An end value of (0, 0, 2) gives direction (0, 0,
// 1) and distance 2; one that is almost zero gives forward and 1.
void GenericTransformAnimationExecutor::findTarget() {
    Vector3 direction = forward;
    float maxDistance = 1;
    if (playedConfig->PositionAnimation.Enabled && lengthSquared(playedConfig->PositionAnimation.EndValue) > 1e-4f) {
        direction = normalized(playedConfig->PositionAnimation.EndValue);
        maxDistance = length(playedConfig->PositionAnimation.EndValue);
    }
    targetDirection = GetRaycastAdjustedTargetDirection(direction);
    targetDistance = GetRaycastAdjustedTargetDistance(maxDistance);
    if (playedConfig->ShowRaycastDebug)
        logInfo("[GenericTransformExecutor] Transform动画开始: 方向={0}, 距离={1}, 使用射线检测={2}", targetDirection,
                targetDistance, playedConfig->UseRaycast);
}

void GenericTransformAnimationExecutor::OnAnimationStart() {
    // Kept in a member because the status, refresh and forced-progress methods use it outside the
    // start call.
    playedConfig = currentRequest->Config;
    if (!playedConfig) return logError("[GenericTransformAnimationExecutor] 动画配置为空");
    if (SceneObject* hand = ActiveHand()) startHand = LocalPose::of(*hand);
    if (controller->ArmsRoot) startArms = LocalPose::of(*controller->ArmsRoot);
    findTarget();
    findEndState();
    logInfo("[GenericTransformAnimationExecutor] 开始播放Transform动画: {0}", playedConfig->name);
}

void GenericTransformAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!playedConfig || !hand) return;
    // Rotation comes before position, because StartOffset below is turned by the rotation set
    // here.
    if (auto& record = playedConfig->RotationAnimation; record.Enabled) {
        Quaternion end = record.UseRelativeValues ? startHand.rotation * endHand.rotation : endHand.rotation;
        hand->setLocalRotation(lerp(startHand.rotation, end, record.Curve.evaluate(t)));
    }
    if (auto& record = playedConfig->ScaleAnimation; record.Enabled) {
        // A relative scale multiplies: start 2 and end 1.5 lead to 3, and a curve value of 0.5
        // gives 2.5.
        Vector3 end = record.UseRelativeValues ? startHand.scale * endHand.scale : endHand.scale;
        hand->setLocalScale(lerp(startHand.scale, end, record.Curve.evaluate(t)));
    }
    if (auto& record = playedConfig->PositionAnimation; record.Enabled) {
        // Without both a target and EnableTarget, no aimed offset is passed on.
        bool aims = controller->Target && playedConfig->EnableTarget;
        Vector3 place = record.GetComponentValues(t, aims ? targetDirection * targetDistance : Vector3(0));
        if (record.UseRelativeValues) place += startHand.position;
        hand->setLocalPosition(place + (hand->localRotation() * playedConfig->StartOffset) * record.GetCurveValues(t));
    }
}

void GenericTransformAnimationExecutor::OnAnimationComplete() {
    if (playedConfig) logInfo("[GenericTransformAnimationExecutor] Transform动画完成: {0}", playedConfig->name);
}
void GenericTransformAnimationExecutor::OnAnimationStop() {
    if (playedConfig) logInfo("[GenericTransformAnimationExecutor] Transform动画停止: {0}", playedConfig->name);
}

std::string GenericTransformAnimationExecutor::GetAnimationStatusInfo() const {
    if (!IsPlaying() || !playedConfig) return "未播放动画";
    auto on = [](const Vector3AnimationData& record) { return record.Enabled ? "启用" : "禁用"; };
    return format("动画: {0}\n进度: {1:P1}\n目标状态: {2}\n位置动画: {3}\n旋转动画: {4}\n缩放动画: {5}",
                  playedConfig->name, currentProgress, controller->Target ? "有目标" : "无目标",
                  on(playedConfig->PositionAnimation), on(playedConfig->RotationAnimation),
                  on(playedConfig->ScaleAnimation));
}

std::string GenericTransformAnimationExecutor::GetTargetInfo() const {
    if (!controller->Target) return "无目标";
    // The config is still null if nothing has been played; the ray is then reported as not in use.
    bool casts = playedConfig && playedConfig->UseRaycast;
    return format("目标方向: {0}\n目标距离: {1:F2}\n目标位置: {2}\n射线检测: {3}", targetDirection, targetDistance,
                  controller->Target->position(),
                  !casts           ? "未启用"
                  : hasHitObstacle ? "检测到障碍物"
                                   : "无障碍物");
}

void GenericTransformAnimationExecutor::RefreshTargetInfo() {
    if (!playedConfig) return;
    findTarget();
    // The end state is found again from the poses at the start, not the current ones, so the
    // motion continues without starting over.
    if (IsPlaying()) findEndState();
}

void GenericTransformAnimationExecutor::ForceApplyAnimationAt(float progress) {
    // Needs an earlier start that recorded a config and poses, but not a running animation.
    // Progress is limited to 0 to 1 and passes through the config's curve, because
    // OnAnimationUpdate uses its t as given.
    if (playedConfig) OnAnimationUpdate(playedConfig->AnimationCurve.evaluate(clamp01(progress)));
}

// The hand and the arms are handled separately, so if one is missing the other still gets its
// pose.
void GenericTransformAnimationExecutor::apply(const LocalPose& hand, const LocalPose& arms) {
    if (SceneObject* moved = ActiveHand()) hand.applyTo(*moved);
    if (controller->ArmsRoot) arms.applyTo(*controller->ArmsRoot);
}

}
