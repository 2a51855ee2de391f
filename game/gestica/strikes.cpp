#include "game/gestica/strikes.h"

#include "game/gestica/controller.h"

#include <cmath>

using namespace engine;

namespace Gestica {

// The request's settings count before the config's.
template <class Settings>
static Settings settingsOf(const std::optional<Settings>& own, const FirstPersonAnimationConfig* config) {
    if (own) return *own;
    auto* with = dynamic_cast<const ConfigWith<Settings>*>(config);
    return with ? with->Settings : Settings{};
}

void StrikeExecutor::startAt(const Vector3& offset) {
    m_StartPosition = initialHand().position + offset;
    if (SceneObject* hand = ActiveHand()) hand->setLocalPosition(m_StartPosition);
}
void StrikeExecutor::logStart(std::string_view pattern) const {
    if (config() && config()->ShowRaycastDebug)
        logInfo(pattern, m_CachedTargetDirection, m_CachedTargetDistance, config()->UseRaycast);
}
Vector3 StrikeExecutor::animatedOffset(float t) const {
    auto& record = config()->PositionAnimation;
    bool aims = m_Controller->Target && config()->EnableTarget;
    return record.GetComponentValues(t, aims ? config()->TargetOffset + m_CachedTargetDirection * m_CachedTargetDistance
                                             : record.EndValue);
}
bool StrikeExecutor::turnByConfig(float t) {
    if (!config() || !config()->RotationAnimation.Enabled) return false;
    auto& record = config()->RotationAnimation;
    Quaternion turned = euler(record.GetComponentValues(t, Vector3(0)) * intensity());
    ActiveHand()->setLocalRotation(record.UseRelativeValues ? initialHand().rotation * turned : turned);
    return true;
}
float StrikeExecutor::GetTargetDistance(float maxDistance) const {
    SceneObject* target = m_Controller->Target;
    return ActiveHand() && target ? std::min(distance(m_StartPosition, target->position()), maxDistance) : maxDistance;
}

// --- punch

void PunchAnimationExecutor::OnAnimationStart() {
    m_CurrentSettings = settingsOf(m_CurrentRequest->PunchSettings, config());
    startAt(m_CurrentSettings.InitialPositionOffset);
    m_CachedTargetDirection = GetRaycastAdjustedTargetDirection(m_CurrentSettings.PunchDirection);
    m_CachedTargetDistance = GetRaycastAdjustedTargetDistance(m_CurrentSettings.MaxPunchDistance);
    m_CurrentStage = 0;
    logStart("[PunchExecutor] 出拳动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}
Vector3 PunchAnimationExecutor::offsetAt(float t, float strength) const {
    if (config() && config()->PositionAnimation.Enabled) return animatedOffset(t) * strength;
    return m_CachedTargetDirection * (std::sin(t * pi) * m_CachedTargetDistance * strength);
}
Vector3 PunchAnimationExecutor::trajectoryAt(float t) const {
    auto& points = m_CurrentSettings.TrajectoryPoints;
    float at = clamp01(t) * float(points.size() - 1);
    size_t i = std::min(size_t(at), points.size() - 1), next = std::min(i + 1, points.size() - 1);
    return m_StartPosition + lerp(points[i], points[next], at - float(i));
}
void PunchAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    const PunchAnimationSettings& s = m_CurrentSettings;
    if (s.EnableMultiStage && s.StageCount > 1) { // each further thrust is weaker
        float stages = float(s.StageCount) * t, stage = std::floor(stages);
        if (int(stage) < s.StageCount) m_CurrentStage = int(stage);
        hand->setLocalPosition(m_StartPosition + offsetAt(stages - stage, intensity() * (1 - 0.2f * stage)));
    } else if (s.UseCustomTrajectory && !s.TrajectoryPoints.empty()) {
        hand->setLocalPosition(trajectoryAt(t));
    } else {
        hand->setLocalPosition(m_StartPosition + offsetAt(t, intensity()));
    }
    turnByConfig(t);
    if (SceneObject* arms = m_Controller->ArmsRoot)
        arms->setLocalPosition(initialArms().position - forward * (s.RecoilIntensity * std::sin(t * pi) * intensity()));
    if (s.EnableCollisionDetection) push(*hand);
}
void PunchAnimationExecutor::push(SceneObject& hand) const {
    const PunchAnimationSettings& s = m_CurrentSettings;
    Hit hit = physics().sphereCast(hand.position(), s.CollisionRadius, hand.forward(), s.CollisionDistance,
                                   uint32_t(s.CollisionLayers));
    if (!hit) return;
    logInfo("出拳击中: {0} at {1}", hit.object()->name(), hit.point);
    if (Body* body = hit.object()->get<Body>())
        body->addForceAt(hand.forward() * (s.MaxPunchDistance * intensity() * 10), hit.point, ForceMode::Impulse);
}

// --- stab

void StabAnimationExecutor::OnAnimationStart() {
    m_CurrentSettings = settingsOf(m_CurrentRequest->StabSettings, config());
    startAt(m_CurrentSettings.InitialPositionOffset);
    Vector3 direction = m_CurrentSettings.StabDirection;
    if (lengthSquared(direction) <= 1e-4f) direction = forward;
    m_CachedTargetDirection = GetRaycastAdjustedTargetDirection(direction);
    m_CachedTargetDistance = GetRaycastAdjustedTargetDistance(std::max(m_CurrentSettings.MaxStabDistance, 1e-4f));
    logStart("[StabExecutor] 刺击动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}
float StabAnimationExecutor::reachAt(float t) const {
    constexpr float out = 0.3f;
    float duration = m_CurrentRequest->Duration, hold = m_CurrentSettings.HoldTime;
    float held = std::min(1.0f, out + (duration > 1e-4f && hold > 0 ? clamp01(hold / duration) : 0));
    if (t < out)
        return std::pow(std::max(t, 0.0f) / out, std::max(1 / std::max(m_CurrentSettings.StabInSpeed, 0.001f), 0.001f));
    if (t < held || held >= 1) return 1;
    return 1 - std::pow(clamp01((t - held) / (1 - held)), std::max(m_CurrentSettings.StabOutSpeed, 0.001f));
}
void StabAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    bool animated = config() && config()->PositionAnimation.Enabled;
    Vector3 offset = animated ? animatedOffset(t) : m_CachedTargetDirection * (m_CachedTargetDistance * reachAt(t));
    hand->setLocalPosition(m_StartPosition + offset * intensity());
    turnByConfig(t);
}

// --- hammer

void HammerAnimationExecutor::OnAnimationStart() {
    m_CurrentSettings = settingsOf(m_CurrentRequest->HammerSettings, config());
    startAt(m_CurrentSettings.InitialPositionOffset);
    SceneObject *hand = ActiveHand(), *target = m_Controller->Target;
    m_CachedTargetDirection = forward;
    m_CachedTargetDistance = m_CurrentSettings.DownwardDistance;
    if (hand) hand->setLocalRotation(initialHand().rotation);
    if (hand && target) {
        Vector3 way = GetRaycastAdjustedTargetPosition(target->position()) - hand->position();
        Vector3 direction =
            hand->localRotation() * hand->directionToLocal(normalized(way)); // as the position counts it
        if (lengthSquared(direction) >= 0.01f) m_CachedTargetDirection = direction;
        m_CachedTargetDistance = std::min(length(way), m_CurrentSettings.DownwardDistance);
    }
    logStart("[HammerExecutor] 锤击动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}
float HammerAnimationExecutor::arcAt(float t) const {
    float lift = clamp01(m_CurrentSettings.LiftPhaseRatio), smash = clamp01(m_CurrentSettings.SmashPhaseRatio);
    float recover = clamp01(m_CurrentSettings.RecoverPhaseRatio), sum = std::max(lift + smash + recover, 1e-4f);
    lift /= sum, smash /= sum, recover /= sum;
    if (t < lift) return 0.3f * (t / lift) * (t / lift);
    if (t < lift + smash) return 0.3f + 0.7f * std::sqrt((t - lift) / std::max(smash, 1e-4f));
    return 1 - 0.2f * (t - lift - smash) / std::max(recover, 1e-4f);
}
void HammerAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    const HammerAnimationSettings& s = m_CurrentSettings;
    float arc = arcAt(t);
    bool animated = config() && config()->PositionAnimation.Enabled;
    Vector3 offset = animated ? animatedOffset(t) : m_CachedTargetDirection * (arc * m_CachedTargetDistance);
    offset.y += std::sin((animated ? t : arc) * pi) * s.ArcHeight;
    offset *= intensity();
    if (!turnByConfig(t))
        hand->setLocalRotation(initialHand().rotation *
                               euler(lerp(s.HammerRotationStart, s.HammerRotationEnd, arc) * intensity()));
    if (config())
        offset += (hand->localRotation() * config()->StartOffset) * config()->PositionAnimation.GetCurveValues(t);
    if (!config() || config()->PositionAnimation.UseRelativeValues) offset += m_StartPosition;
    hand->setLocalPosition(offset);
}

}
