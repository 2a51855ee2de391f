#include "game/gestica/executor.h"

#include "engine/audio/audio.h"
#include "game/gestica/controller.h"
#include "game/grab/grabbable.h"
#include "game/hands/hand_controller.h"

using namespace engine;

namespace Gestica {

double FirstPersonAnimationExecutorBase::now() const { return m_Controller->now(); }
SceneObject* FirstPersonAnimationExecutorBase::ActiveHand() const { return m_Controller->HandOf(activeSide()); }
const LocalPose& FirstPersonAnimationExecutorBase::initialHand() const { return m_Controller->RestOf(activeSide()); }
const LocalPose& FirstPersonAnimationExecutorBase::initialArms() const { return m_Controller->RestOfArms(); }
std::vector<HandSide> FirstPersonAnimationExecutorBase::MovedHands() const { return {activeSide()}; }
float FirstPersonAnimationExecutorBase::easedProgress() const {
    return config() && !config()->AnimationCurve.keys.empty() ? config()->AnimationCurve.evaluate(m_Progress)
                                                              : m_Progress;
}

void FirstPersonAnimationExecutorBase::Execute(Request request) {
    if (m_IsRestoringToInitial || isWaitingToRestore()) CompleteRestoreToInitial(); // the old return is no part of this
    m_CurrentRequest = request;
    m_IsPlaying = true;
    m_IsPaused = false;
    m_LastUpdateTime = now();
    m_ElapsedTime = m_Progress = 0;
    CacheInitialState();
    CacheRaycastResult();
    auto* hand = m_Controller->HandControllerOf(activeSide());
    if (hand && config() && config()->HandPoseOverride) hand->SetHandPoseOverride(config()->HandPoseOverride);
    OnAnimationStart();
    PlayStartSound();
    if (config()) config()->OnAnimationStart.raise();
}

void FirstPersonAnimationExecutorBase::InitialUpdate() {
    if (m_IsRestoringToInitial && m_ShouldRestoreToInitial) UpdateRestoreToInitial();
}

void FirstPersonAnimationExecutorBase::Update() {
    if (isWaitingToRestore()) {
        if (now() < m_RestoreAt) return;
        m_RestoreAt = -1;
        return StartRestoreToInitial();
    }
    if (m_IsRestoringToInitial && m_ShouldRestoreToInitial) return UpdateRestoreToInitial();
    if (!m_IsPlaying || m_IsPaused) return;
    Request played = m_CurrentRequest;
    if (m_Progress < 1) {
        m_ElapsedTime += float(now() - m_LastUpdateTime);
        m_LastUpdateTime = now();
        m_Progress = played->Duration > 0 ? clamp01(m_ElapsedTime / played->Duration) : 1;
        OnAnimationUpdate(easedProgress());
        if (config()) config()->OnAnimationProgress.raise();
    }
    if (m_Progress < 1 || !m_IsPlaying || m_CurrentRequest != played) return; // a listener may have stopped it
    if (config() && config()->Loop) {
        m_LastUpdateTime = now();
        m_ElapsedTime = m_Progress = 0;
    } else if (!config() || !config()->DontStop) {
        CompleteAnimation();
    }
}

void FirstPersonAnimationExecutorBase::ForceComplete() {
    if (IsPlaying() && !m_IsRestoringToInitial) CompleteAnimation();
}
void FirstPersonAnimationExecutorBase::CompleteAnimation() {
    Request played = m_CurrentRequest;
    m_IsPlaying = false;
    m_Progress = 1;
    OnAnimationComplete();
    PlayEndSound();
    if (config()) config()->OnAnimationEnd.raise();
    if (played) played->OnComplete();
    if (m_IsPlaying || m_CurrentRequest != played) return; // the callback has begun the next one
    if (!config() || !m_ShouldRestoreToInitial || !config()->RestoreToInitialPositionOnComplete) return;
    if (m_restoreDelay > 0) RestoreToInitialAsync(m_restoreDelay);
    else StartRestoreToInitial();
}

void FirstPersonAnimationExecutorBase::Pause() {
    if (m_IsPlaying) m_IsPaused = true;
}
void FirstPersonAnimationExecutorBase::Resume() {
    if (!m_IsPlaying) return;
    m_IsPaused = false;
    m_LastUpdateTime = now();
}
void FirstPersonAnimationExecutorBase::Stop() {
    m_LastPreviewProgress = 0;
    if (m_IsRestoringToInitial || isWaitingToRestore()) return CompleteRestoreToInitial();
    if (!m_IsPlaying) return;
    m_IsPlaying = m_IsPaused = m_RaycastCacheValid = m_RaycastHitObstacle = false;
    OnAnimationStop();
    if (m_ShouldRestoreToInitial) {
        RestoreInitialState();
        clearPoseOverride();
    }
    logInfo("Animation Stopped");
}
void FirstPersonAnimationExecutorBase::Reset() {
    m_IsPlaying = m_IsPaused = m_IsRestoringToInitial = m_RaycastCacheValid = m_RaycastHitObstacle = false;
    m_RestoreAt = -1;
    m_Progress = 0;
    if (!m_ShouldRestoreToInitial) return;
    RestoreInitialState();
    clearPoseOverride();
}
void FirstPersonAnimationExecutorBase::SetProgress(float progress) {
    m_Progress = clamp01(progress);
    if (m_CurrentRequest) OnAnimationUpdate(easedProgress());
}
void FirstPersonAnimationExecutorBase::PreviewAtProgress(Request request, float progress) {
    bool isAnother = config() != request->Config;
    m_CurrentRequest = request;
    if (isAnother || m_LastPreviewProgress == 0) {
        CacheInitialState();
        OnAnimationStart();
    }
    m_LastPreviewProgress = m_Progress = progress;
    OnAnimationUpdate(easedProgress());
}
bool FirstPersonAnimationExecutorBase::ShouldStopOnHit() const { return config() && config()->StopOnHit; }

// --- there and back

void FirstPersonAnimationExecutorBase::CacheInitialState() {
    for (HandSide side : MovedHands()) m_Controller->RememberRest(side, m_ShouldCacheInitialState);
    m_ShouldCacheInitialState = false;
}
void FirstPersonAnimationExecutorBase::RestoreInitialState() {
    for (HandSide side : MovedHands()) m_Controller->PutToRest(side);
}
void FirstPersonAnimationExecutorBase::clearPoseOverride() {
    if (!config()) return;
    for (HandSide side : MovedHands())
        if (auto* hand = m_Controller->HandControllerOf(side)) hand->SetHandPoseOverride(nullptr);
}
void FirstPersonAnimationExecutorBase::RestoreToInitialAsync(float delay) {
    m_IsPaused = true; // keeps the hand busy
    m_RestoreAt = now() + delay;
    m_restoreDelay = 0;
}
void FirstPersonAnimationExecutorBase::StartRestoreToInitial() {
    if (m_IsRestoringToInitial) return;
    logInfo("Starting Restore to Initial Position Animation");
    m_RestoreAt = -1;
    m_IsRestoringToInitial = true;
    m_RestoreStartTime = now();
    for (HandSide side : MovedHands())
        if (SceneObject* hand = m_Controller->HandOf(side)) m_RestoreFromHands[int(side)] = LocalPose::of(*hand);
    if (m_Controller->ArmsRoot) m_RestoreFromArms = LocalPose::of(*m_Controller->ArmsRoot);
}

static void moveBack(SceneObject& object, const LocalPose& from, const LocalPose& to, float eased) {
    LocalPose{lerp(from.position, to.position, eased), lerp(from.rotation, to.rotation, eased),
              lerp(from.scale, to.scale, eased)}
        .applyTo(object);
}
void FirstPersonAnimationExecutorBase::UpdateRestoreToInitial() {
    float duration = config() ? config()->RestoreDuration : 0.2f;
    float t = duration > 0 ? clamp01(float(now() - m_RestoreStartTime) / duration) : 1;
    float eased = config() && !config()->RestoreCurve.keys.empty() ? config()->RestoreCurve.evaluate(t) : t;
    for (HandSide side : MovedHands())
        if (SceneObject* hand = m_Controller->HandOf(side))
            moveBack(*hand, m_RestoreFromHands[int(side)], m_Controller->RestOf(side), eased);
    if (m_Controller->ArmsRoot) moveBack(*m_Controller->ArmsRoot, m_RestoreFromArms, initialArms(), eased);
    if (t >= 1) CompleteRestoreToInitial();
}
void FirstPersonAnimationExecutorBase::CompleteRestoreToInitial() {
    m_IsRestoringToInitial = m_IsPaused = false;
    m_RestoreAt = -1;
    RestoreInitialState();
    OnRestoreToInitialComplete();
    clearPoseOverride();
}

// --- the aim

void FirstPersonAnimationExecutorBase::CacheRaycastResult() {
    m_RaycastCacheValid = m_RaycastHitObstacle = false;
    if (!config()) return;
    SceneObject* camera = m_Controller->FirstPersonCamera ? &m_Controller->FirstPersonCamera->object() : nullptr;
    SceneObject* target = m_Controller->Target;
    Vector3 offset = camera ? camera->rotation() * config()->CameraSpaceTargetOffset : Vector3(0);
    Vector3 point = target ? target->position() : Vector3(0);
    if (config()->UseRaycast && camera && target) {
        Vector3 way = point - camera->position();
        Hit hit =
            physics().ray(camera->position(), normalized(way), std::min(length(way), config()->RaycastMaxDistance),
                          uint32_t(config()->RaycastLayerMask));
        m_RaycastHitObstacle = bool(hit);
        if (hit) point = hit.point;
        if (config()->ShowRaycastDebug && hit)
            logInfo("[RaycastCache] 检测到障碍物 '{0}' 在距离 {1:F2}m，使用碰撞点作为目标位置", hit.object()->name(),
                    hit.distance);
        else if (config()->ShowRaycastDebug) logInfo("[RaycastCache] 没有检测到障碍物，使用原始目标位置");
    }
    m_CachedRaycastTargetPosition = point + offset;
    m_RaycastCacheValid = true;
}
Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetPosition(const Vector3& fallback) const {
    return m_RaycastCacheValid ? m_CachedRaycastTargetPosition : fallback;
}
Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetDirection(const Vector3& defaultDirection) const {
    SceneObject* hand = ActiveHand();
    if (!m_RaycastCacheValid || !m_Controller->Target || !hand) return normalized(defaultDirection);
    return hand->localRotation() * hand->directionToLocal(normalized(m_CachedRaycastTargetPosition - hand->position()));
}
float FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetDistance(float maxDistance) const {
    SceneObject* hand = ActiveHand();
    if (!m_RaycastCacheValid || !m_Controller->Target || !hand) return maxDistance;
    return std::min(distance(hand->position(), m_CachedRaycastTargetPosition), maxDistance);
}
Vector3 FirstPersonAnimationExecutorBase::GetRaycastAdjustedTargetMovement(const Vector3& defaultDirection,
                                                                           float maxDistance) const {
    return GetRaycastAdjustedTargetDirection(defaultDirection) * GetRaycastAdjustedTargetDistance(maxDistance);
}
Vector3 FirstPersonAnimationExecutorBase::GetTargetDirection(const Vector3& defaultDirection) const {
    SceneObject *hand = ActiveHand(), *target = m_Controller->Target;
    return hand && target ? hand->directionToLocal(normalized(target->position() - hand->position()))
                          : normalized(defaultDirection);
}
float FirstPersonAnimationExecutorBase::GetTargetDistance(float maxDistance) const {
    SceneObject *hand = ActiveHand(), *target = m_Controller->Target;
    return hand && target ? std::min(distance(hand->position(), target->position()), maxDistance) : maxDistance;
}
Vector3 FirstPersonAnimationExecutorBase::GetTargetMovement(const Vector3& defaultDirection, float maxDistance) const {
    return GetTargetDirection(defaultDirection) * GetTargetDistance(maxDistance);
}

static void playSound(FirstPersonAnimationController& controller, AudioClip* clip, float volume) {
    Camera* camera = controller.FirstPersonCamera;
    if (clip) controller.world().part<Audio>().playAt(*clip, camera ? camera->object().position() : Vector3(0), volume);
}
void FirstPersonAnimationExecutorBase::PlayStartSound() {
    if (config()) playSound(*m_Controller, config()->StartSound, config()->SoundVolume);
}
void FirstPersonAnimationExecutorBase::PlayEndSound() {
    if (config()) playSound(*m_Controller, config()->EndSound, config()->SoundVolume);
}

}
