/*
 * Runs one hand animation from its request to the return to the rest pose. Execute stores the
 * request, the rest pose and the aiming point; Update then advances the time and hands the eased
 * progress to the derived class. At the end, CompleteAnimation reports to listeners and may start
 * a return, at once or after a delay, which later calls of Update carry out. Rest poses and the
 * clock belong to the controller, so executors for the same hand share them. The hand is chosen by
 * the current request's config, so the request must be set before any step that touches a hand.
 */
#include "game/gestica/executor.h"

#include "engine/audio/audio.h"
#include "game/gestica/controller.h"
#include "game/grab/grabbable.h"
#include "game/hands/hand_controller.h"

using namespace engine;

namespace Gestica {

double FirstPersonAnimationExecutorBase::now() const { return controller->now(); }
SceneObject* FirstPersonAnimationExecutorBase::ActiveHand() const { return controller->HandOf(activeSide()); }
const LocalPose& FirstPersonAnimationExecutorBase::initialHand() const { return controller->RestOf(activeSide()); }
const LocalPose& FirstPersonAnimationExecutorBase::initialArms() const { return controller->RestOfArms(); }
std::vector<HandSide> FirstPersonAnimationExecutorBase::MovedHands() const { return {activeSide()}; }

// Without a curve the progress is used unchanged, which makes the motion linear.
float FirstPersonAnimationExecutorBase::easedProgress() const {
    return config() && !config()->AnimationCurve.keys.empty() ? config()->AnimationCurve.evaluate(currentProgress)
                                                              : currentProgress;
}

void FirstPersonAnimationExecutorBase::Execute(Request request) {
    // Must come before the new request is stored, because the old config tells which hands to put
    // back and whose finger pose to clear.
    if (isRestoring || isWaitingToRestore())
        CompleteRestoreToInitial(); // finishes the return of the previous animation
    currentRequest = request;
    isPlaying = true;
    isPaused = isEnding = false;
    lastUpdateTime = now();
    elapsedTime = currentProgress = 0;
    // The rest pose is recorded before OnAnimationStart, which may already move the hand.
    CacheInitialState();
    CacheRaycastResult();
    auto* hand = controller->HandControllerOf(activeSide());
    if (hand && config() && config()->HandPoseOverride) hand->SetHandPoseOverride(config()->HandPoseOverride);
    OnAnimationStart();
    PlayStartSound();
    if (config()) config()->OnAnimationStart.raise();
}

void FirstPersonAnimationExecutorBase::InitialUpdate() {
    if (isRestoring && shouldRestoreToInitial) UpdateRestoreToInitial();
}

void FirstPersonAnimationExecutorBase::Update() {
    // Checked before isPaused, since a delayed return sets that flag and would otherwise never
    // begin.
    if (isWaitingToRestore()) {
        if (now() < restoreAt) return;
        restoreAt = -1;
        return StartRestoreToInitial();
    }
    if (isRestoring && shouldRestoreToInitial) return UpdateRestoreToInitial();
    if (!isPlaying || isPaused) return;
    // Keeps the request alive and allows a check below whether a listener has replaced it.
    Request played = currentRequest;
    if (currentProgress < 1) {
        elapsedTime += float(now() - lastUpdateTime);
        lastUpdateTime = now();
        // A duration of zero or less finishes in the first update. With 0.5 s, an elapsed time of
        // 0.2 s gives 0.4.
        currentProgress = played->Duration > 0 ? clamp01(elapsedTime / played->Duration) : 1;
        OnAnimationUpdate(easedProgress());
        if (config()) config()->OnAnimationProgress.raise();
    }
    // A listener may have stopped or paused it.
    if (currentProgress < 1 || !isPlaying || isPaused || currentRequest != played) return;
    if (config() && config()->Loop) {
        // A loop starts again from zero and drops the excess time: with a duration of 0.5 s,
        // reaching 0.52 s loses 0.02 s. The end sound and the completion events are not triggered
        // between rounds.
        lastUpdateTime = now();
        elapsedTime = currentProgress = 0;
    } else if (!config() || !config()->DontStop) {
        // With DontStop this is skipped: the executor stays in the playing state at progress 1,
        // and the hand holds its end pose until it is stopped or returned.
        CompleteAnimation();
    }
}

void FirstPersonAnimationExecutorBase::ForceComplete() {
    // IsPlaying is also true during a return, which must not be completed a second time. A paused
    // animation is ignored.
    if (IsPlaying() && !isRestoring) CompleteAnimation();
}

void FirstPersonAnimationExecutorBase::CompleteAnimation() {
    Request played = currentRequest;
    isPlaying = false;
    // Lets Stop work from within the end listeners although isPlaying is already false.
    isEnding = true;
    currentProgress = 1;
    OnAnimationComplete();
    PlayEndSound();
    if (config()) config()->OnAnimationEnd.raise();
    if (played) played->OnComplete();
    // Stop and Execute clear the flag. If a listener called either, the hand now belongs to that
    // outcome and must not be sent back from here.
    if (!std::exchange(isEnding, false)) return;
    if (!config() || !shouldRestoreToInitial || !config()->RestoreToInitialPositionOnComplete) return;
    // The delay applies to one return only; RestoreToInitialAsync sets it back to 0.
    if (restoreDelay > 0) RestoreToInitialAsync(restoreDelay);
    else StartRestoreToInitial();
}

void FirstPersonAnimationExecutorBase::Pause() {
    if (isPlaying) isPaused = true;
}

void FirstPersonAnimationExecutorBase::Resume() {
    if (!isPlaying) return;
    isPaused = false;
    // Restarts the time measurement, so the pause does not count as played time.
    lastUpdateTime = now();
}

void FirstPersonAnimationExecutorBase::Stop() {
    // Makes the next preview record the pose and call OnAnimationStart again.
    lastPreviewProgress = 0;
    // A running or delayed return jumps straight to the rest pose, without a call to
    // OnAnimationStop.
    if (isRestoring || isWaitingToRestore()) return CompleteRestoreToInitial();
    if (!isPlaying && !isEnding) return;
    isPlaying = isPaused = isEnding = isRaycastCached = hasHitObstacle = false;
    OnAnimationStop();
    // If restoring is switched off, the hand and its finger pose stay as they are.
    if (shouldRestoreToInitial) {
        RestoreInitialState();
        clearPoseOverride();
    }
    logInfo("Animation Stopped");
}

// Unlike Stop, this acts in any state and does not call OnAnimationStop.
void FirstPersonAnimationExecutorBase::Reset() {
    isPlaying = isPaused = isRestoring = isRaycastCached = hasHitObstacle = false;
    restoreAt = -1;
    currentProgress = 0;
    if (!shouldRestoreToInitial) return;
    RestoreInitialState();
    clearPoseOverride();
}

void FirstPersonAnimationExecutorBase::SetProgress(float progress) {
    currentProgress = clamp01(progress);
    if (currentRequest) OnAnimationUpdate(easedProgress());
}

void FirstPersonAnimationExecutorBase::PreviewAtProgress(Request request, float progress) {
    // Compared before the request is replaced, because config() reads the current request.
    bool isAnother = config() != request->Config;
    currentRequest = request;
    // A last progress of 0 counts as not started. Previews at 0, 0.3 and 0.6 therefore call
    // OnAnimationStart for the first two, but not for the third.
    if (isAnother || lastPreviewProgress == 0) {
        CacheInitialState();
        OnAnimationStart();
    }
    lastPreviewProgress = currentProgress = progress;
    OnAnimationUpdate(easedProgress());
}

bool FirstPersonAnimationExecutorBase::ShouldStopOnHit() const { return config() && config()->StopOnHit; }

// --- returning to the rest pose

void FirstPersonAnimationExecutorBase::CacheInitialState() {
    // Only the first animation after the flag was set asks for a refresh. Later ones keep the
    // stored pose, so the rest pose does not drift when an animation starts from a displaced hand.
    for (HandSide side : MovedHands()) controller->RememberRest(side, shouldCacheInitialState);
    shouldCacheInitialState = false;
}

void FirstPersonAnimationExecutorBase::RestoreInitialState() {
    for (HandSide side : MovedHands()) controller->PutToRest(side);
}

void FirstPersonAnimationExecutorBase::clearPoseOverride() {
    if (!config()) return;
    for (HandSide side : MovedHands())
        if (auto* hand = controller->HandControllerOf(side)) hand->SetHandPoseOverride(nullptr);
}

void FirstPersonAnimationExecutorBase::RestoreToInitialAsync(float delay) {
    isPaused = true; // keeps this executor active until the hand returns
    restoreAt = now() + delay;
    restoreDelay = 0;
}

void FirstPersonAnimationExecutorBase::StartRestoreToInitial() {
    // A second call would otherwise restart the return from halfway.
    if (isRestoring) return;
    logInfo("Starting Restore to Initial Position Animation");
    restoreAt = -1;
    isPlaying = false; // a held animation ends when its hand returns
    isRestoring = true;
    restoreStartTime = now();
    // The return begins wherever the hands are now, so it can also start from a held pose.
    for (HandSide side : MovedHands())
        if (SceneObject* hand = controller->HandOf(side)) restoreFromHands[int(side)] = LocalPose::of(*hand);
    if (controller->ArmsRoot) restoreFromArms = LocalPose::of(*controller->ArmsRoot);
}

// Blends local poses, so the object keeps following its parent while it returns.
static void moveBack(SceneObject& object, const LocalPose& from, const LocalPose& to, float eased) {
    LocalPose{lerp(from.position, to.position, eased), lerp(from.rotation, to.rotation, eased),
              lerp(from.scale, to.scale, eased)}
        .applyTo(object);
}

void FirstPersonAnimationExecutorBase::UpdateRestoreToInitial() {
    float duration = config() ? config()->RestoreDuration : 0.2f;
    // With a duration of 0.2 s, 0.05 s gives t = 0.25; a duration of zero completes the return in
    // this update.
    float t = duration > 0 ? clamp01(float(now() - restoreStartTime) / duration) : 1;
    float eased = config() && !config()->RestoreCurve.keys.empty() ? config()->RestoreCurve.evaluate(t) : t;
    for (HandSide side : MovedHands())
        if (SceneObject* hand = controller->HandOf(side))
            moveBack(*hand, restoreFromHands[int(side)], controller->RestOf(side), eased);
    if (controller->ArmsRoot) moveBack(*controller->ArmsRoot, restoreFromArms, initialArms(), eased);
    // Tests the time, not the eased value, because a bouncing curve can pass 1 long before its
    // end.
    if (t >= 1) CompleteRestoreToInitial();
}

void FirstPersonAnimationExecutorBase::CompleteRestoreToInitial() {
    isRestoring = isPaused = false;
    restoreAt = -1;
    // Sets the exact rest pose, since the curve need not end at 1.
    RestoreInitialState();
    OnRestoreToInitialComplete();
    clearPoseOverride();
}

// --- aiming

void FirstPersonAnimationExecutorBase::CacheRaycastResult() {
    // Cleared first, so that without a config the aiming methods use their fallbacks instead of
    // the previous point.
    isRaycastCached = hasHitObstacle = false;
    if (!config()) return;
    SceneObject* camera = controller->FirstPersonCamera ? &controller->FirstPersonCamera->object() : nullptr;
    SceneObject* target = controller->Target;
    // The offset is given relative to the view and is turned into world space here.
    Vector3 offset = camera ? camera->rotation() * config()->CameraSpaceTargetOffset : Vector3(0);
    Vector3 point = target ? target->position() : Vector3(0);
    if (config()->UseRaycast && camera && target) {
        Vector3 toTarget = point - camera->position();
        // The ray ends at the target, so nothing behind it counts as an obstacle: a target 3 m
        // away with a limit of 5 m gives a 3 m ray.
        Hit hit = physics().ray(camera->position(), normalized(toTarget),
                                std::min(length(toTarget), config()->RaycastMaxDistance),
                                uint32_t(config()->RaycastLayerMask));
        hasHitObstacle = bool(hit);
        if (hit) point = hit.point;
        if (config()->ShowRaycastDebug && hit)
            logInfo("[RaycastCache] 检测到障碍物 '{0}' 在距离 {1:F2}m，使用碰撞点作为目标位置", hit.object()->name(),
                    hit.distance);
        else if (config()->ShowRaycastDebug) logInfo("[RaycastCache] 没有检测到障碍物，使用原始目标位置");
    }
    // The offset is added after the ray, so it shifts a hit point as well as the target's own
    // position.
    cachedTargetPosition = point + offset;
    isRaycastCached = true;
}

Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetPosition(const Vector3& fallback) const {
    return isRaycastCached ? cachedTargetPosition : fallback;
}

Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetDirection(const Vector3& defaultDirection) const {
    SceneObject* hand = ActiveHand();
    if (!isRaycastCached || !controller->Target || !hand) return normalized(defaultDirection);
    // The world direction is first taken into the hand's space, then turned by the hand's local
    // rotation into its parent's space, where local positions are measured.
    return hand->localRotation() * hand->directionToLocal(normalized(cachedTargetPosition - hand->position()));
}

float FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetDistance(float maxDistance) const {
    SceneObject* hand = ActiveHand();
    if (!isRaycastCached || !controller->Target || !hand) return maxDistance;
    // A point 1.5 m away with a limit of 0.8 gives 0.8, so the hand does not reach beyond its
    // range.
    return std::min(distance(hand->position(), cachedTargetPosition), maxDistance);
}

Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetMovement(const Vector3& defaultDirection,
                                                                           float maxDistance) const {
    return GetRaycastAdjustedTargetDirection(defaultDirection) * GetRaycastAdjustedTargetDistance(maxDistance);
}

Vector3 FirstPersonAnimationExecutorBase::GetTargetDirection(const Vector3& defaultDirection) const {
    SceneObject *hand = ActiveHand(), *target = controller->Target;
    return hand && target ? hand->directionToLocal(normalized(target->position() - hand->position()))
                          : normalized(defaultDirection);
}

float FirstPersonAnimationExecutorBase::GetTargetDistance(float maxDistance) const {
    SceneObject *hand = ActiveHand(), *target = controller->Target;
    return hand && target ? std::min(distance(hand->position(), target->position()), maxDistance) : maxDistance;
}

Vector3 FirstPersonAnimationExecutorBase::GetTargetMovement(const Vector3& defaultDirection, float maxDistance) const {
    return GetTargetDirection(defaultDirection) * GetTargetDistance(maxDistance);
}

static void playSound(FirstPersonAnimationController& controller, AudioClip* clip, float volume) {
    Camera* camera = controller.FirstPersonCamera;
    // Plays at the camera, or at the world origin if there is none.
    if (clip) controller.world().part<Audio>().playAt(*clip, camera ? camera->object().position() : Vector3(0), volume);
}

void FirstPersonAnimationExecutorBase::PlayStartSound() {
    if (config()) playSound(*controller, config()->StartSound, config()->SoundVolume);
}
void FirstPersonAnimationExecutorBase::PlayEndSound() {
    if (config()) playSound(*controller, config()->EndSound, config()->SoundVolume);
}

}
