/*
 * Moves the first-person hand for a punch, a stab and a hammer blow. When an animation starts, the
 * executor copies its settings, puts the hand at a start position and fixes a direction and a
 * distance. Each update then computes the hand's pose from these values and the progress t,
 * without adding to the pose of the frame before. An enabled position or rotation animation in the
 * config can take the place of the built-in motion.
 */
#include "game/gestica/strikes.h"

#include "game/gestica/controller.h"

#include <cmath>

using namespace engine;

namespace Gestica {

// The request's settings take precedence over the config's.
template <class Settings>
static Settings settingsOf(const std::optional<Settings>& own, const FirstPersonAnimationConfig* config) {
    // The config's settings count only if it is of the matching type. The cast gives null for
    // another type or a null config, and the defaults apply.
    if (own) return *own;
    auto* with = dynamic_cast<const ConfigWith<Settings>*>(config);
    return with ? with->Settings : Settings{};
}

// Measures from the rest position, not from where the hand is now, so repeated strikes do not add
// up their offsets.
void StrikeExecutor::startAt(const Vector3& offset) {
    startPosition = initialHand().position + offset;
    if (SceneObject* hand = ActiveHand()) hand->setLocalPosition(startPosition);
}

void StrikeExecutor::logStart(std::string_view pattern) const {
    if (config() && config()->ShowRaycastDebug) logInfo(pattern, targetDirection, targetDistance, config()->UseRaycast);
}

// Dereferences config() unchecked, so callers first test that it exists and that PositionAnimation
// is enabled.
Vector3 StrikeExecutor::animatedOffset(float t) const {
    auto& record = config()->PositionAnimation;
    bool aims = controller->Target && config()->EnableTarget;
    return record.GetComponentValues(t, aims ? config()->TargetOffset + targetDirection * targetDistance
                                             : record.EndValue);
}

// Needs an active hand, which the update methods check before they call this. The hammer uses the
// result to decide whether to apply its own swing.
bool StrikeExecutor::rotateByConfig(float t) {
    if (!config() || !config()->RotationAnimation.Enabled) return false;
    auto& record = config()->RotationAnimation;
    // Intensity scales the angles before they become a quaternion, so 0.5 halves each angle.
    Quaternion turned = euler(record.GetComponentValues(t, Vector3(0)) * intensity());
    ActiveHand()->setLocalRotation(record.UseRelativeValues ? initialHand().rotation * turned : turned);
    return true;
}

float StrikeExecutor::GetTargetDistance(float maxDistance) const {
    SceneObject* target = controller->Target;
    return ActiveHand() && target ? std::min(distance(startPosition, target->position()), maxDistance) : maxDistance;
}

// --- punch

void PunchAnimationExecutor::OnAnimationStart() {
    settings = settingsOf(currentRequest->PunchSettings, config());
    startAt(settings.InitialPositionOffset);
    targetDirection = GetRaycastAdjustedTargetDirection(settings.PunchDirection);
    targetDistance = GetRaycastAdjustedTargetDistance(settings.MaxPunchDistance);
    logStart("[PunchExecutor] 出拳动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}

// The sine is 0 at t = 0, 1 at t = 0.5 and 0 again at t = 1, so the built-in punch ends where it
// began. With distance 0.6 and strength 1, the hand is 0.6 away at the midpoint.
Vector3 PunchAnimationExecutor::offsetAt(float t, float strength) const {
    if (config() && config()->PositionAnimation.Enabled) return animatedOffset(t) * strength;
    return targetDirection * (std::sin(t * pi) * targetDistance * strength);
}

// Needs at least one point, because size() - 1 would wrap around for an empty list. With 5 points
// and t = 0.6, at is 2.4, so the result lies 40% of the way from point 2 to point 3. At t = 1 both
// indices stay on the last point.
Vector3 PunchAnimationExecutor::trajectoryAt(float t) const {
    auto& points = settings.TrajectoryPoints;
    float at = clamp01(t) * float(points.size() - 1);
    size_t i = std::min(size_t(at), points.size() - 1), next = std::min(i + 1, points.size() - 1);
    return startPosition + lerp(points[i], points[next], at - float(i));
}

void PunchAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    const PunchAnimationSettings& s = settings;
    if (s.EnableMultiStage && s.StageCount > 1) { // each stage is weaker than the one before
        // With 3 stages and t = 0.5, stages is 1.5: the second stage is half done and has 0.8 of
        // the intensity.
        float stages = float(s.StageCount) * t, stage = std::floor(stages);
        hand->setLocalPosition(startPosition + offsetAt(stages - stage, intensity() * (1 - 0.2f * stage)));
    } else if (s.UseCustomTrajectory && !s.TrajectoryPoints.empty()) {
        // The points are used as offsets from the start position; neither intensity nor the
        // config's position animation changes them.
        hand->setLocalPosition(trajectoryAt(t));
    } else {
        hand->setLocalPosition(startPosition + offsetAt(t, intensity()));
    }
    rotateByConfig(t);
    // The recoil is taken from the arms' initial position and follows the same half sine wave, so
    // the arms are back in place at t = 1.
    if (SceneObject* arms = controller->ArmsRoot)
        arms->setLocalPosition(initialArms().position - forward * (s.RecoilIntensity * std::sin(t * pi) * intensity()));
    // Comes after the move, so the cast begins at the hand's new position.
    if (s.EnableCollisionDetection) push(*hand);
}

void PunchAnimationExecutor::push(SceneObject& hand) const {
    const PunchAnimationSettings& s = settings;
    Hit hit = physics().sphereCast(hand.position(), s.CollisionRadius, hand.forward(), s.CollisionDistance,
                                   uint32_t(s.CollisionLayers));
    if (!hit) return;
    logInfo("出拳击中: {0} at {1}", hit.object()->name(), hit.point);
    // An object without a Body is logged but not pushed. With MaxPunchDistance 0.5 and intensity
    // 1, the impulse is 5.
    if (Body* body = hit.object()->get<Body>())
        body->addForceAt(hand.forward() * (s.MaxPunchDistance * intensity() * 10), hit.point, ForceMode::Impulse);
}

// --- stab

void StabAnimationExecutor::OnAnimationStart() {
    settings = settingsOf(currentRequest->StabSettings, config());
    startAt(settings.InitialPositionOffset);
    Vector3 direction = settings.StabDirection;
    // A direction shorter than about 0.01 is too small to aim with.
    if (lengthSquared(direction) <= 1e-4f) direction = forward;
    targetDirection = GetRaycastAdjustedTargetDirection(direction);
    targetDistance = GetRaycastAdjustedTargetDistance(std::max(settings.MaxStabDistance, 1e-4f));
    logStart("[StabExecutor] 刺击动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}

// Gives the share of the distance at progress t: out until 0.3, then held, then back. With
// Duration 1 and HoldTime 0.2, the hold ends at 0.5. If the hold fills the remaining 0.7 or more,
// the hand stays out to the end.
float StabAnimationExecutor::reachAt(float t) const {
    constexpr float out = 0.3f;
    float duration = currentRequest->Duration, hold = settings.HoldTime;
    float held = std::min(1.0f, out + (duration > 1e-4f && hold > 0 ? clamp01(hold / duration) : 0));
    // StabInSpeed 2 gives exponent 0.5, so a quarter of the way through this phase the hand has
    // already covered half the distance.
    if (t < out) return std::pow(std::max(t, 0.0f) / out, std::max(1 / std::max(settings.StabInSpeed, 0.001f), 0.001f));
    // The test of held also keeps the next line from dividing by zero.
    if (t < held || held >= 1) return 1;
    return 1 - std::pow(clamp01((t - held) / (1 - held)), std::max(settings.StabOutSpeed, 0.001f));
}

void StabAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    bool animated = config() && config()->PositionAnimation.Enabled;
    Vector3 offset = animated ? animatedOffset(t) : targetDirection * (targetDistance * reachAt(t));
    hand->setLocalPosition(startPosition + offset * intensity());
    rotateByConfig(t);
}

// --- hammer

void HammerAnimationExecutor::OnAnimationStart() {
    settings = settingsOf(currentRequest->HammerSettings, config());
    startAt(settings.InitialPositionOffset);
    SceneObject *hand = ActiveHand(), *target = controller->Target;
    // Without a target the blow goes forward over the full DownwardDistance.
    targetDirection = forward;
    targetDistance = settings.DownwardDistance;
    if (hand) hand->setLocalRotation(initialHand().rotation);
    if (hand && target) {
        Vector3 toTarget = GetRaycastAdjustedTargetPosition(target->position()) - hand->position();
        // In the space of the hand's parent, like the hand's position.
        Vector3 direction = hand->localRotation() * hand->directionToLocal(normalized(toTarget));
        if (lengthSquared(direction) >= 0.01f) targetDirection = direction;
        // A target nearer than DownwardDistance shortens the blow.
        targetDistance = std::min(length(toTarget), settings.DownwardDistance);
    }
    logStart("[HammerExecutor] 锤击动画开始: 方向={0}, 距离={1}, 使用射线检测={2}");
}

float HammerAnimationExecutor::arcAt(float t) const {
    // The ratios are clamped and then divided by their sum, so only their proportions matter. With
    // 0.4, 0.2 and 0.4, the arc is 0.3 at t = 0.4, 0.65 at t = 0.45 and 1 at t = 0.6, and it ends
    // at 0.8.
    float lift = clamp01(settings.LiftPhaseRatio), smash = clamp01(settings.SmashPhaseRatio);
    float recover = clamp01(settings.RecoverPhaseRatio), sum = std::max(lift + smash + recover, 1e-4f);
    lift /= sum, smash /= sum, recover /= sum;
    if (t < lift) return 0.3f * (t / lift) * (t / lift);
    if (t < lift + smash) return 0.3f + 0.7f * std::sqrt((t - lift) / std::max(smash, 1e-4f));
    return 1 - 0.2f * (t - lift - smash) / std::max(recover, 1e-4f);
}

void HammerAnimationExecutor::OnAnimationUpdate(float t) {
    SceneObject* hand = ActiveHand();
    if (!hand) return;
    const HammerAnimationSettings& s = settings;
    float arc = arcAt(t);
    bool animated = config() && config()->PositionAnimation.Enabled;
    Vector3 offset = animated ? animatedOffset(t) : targetDirection * (arc * targetDistance);
    // The extra height follows t when the config moves the hand, and otherwise the arc, so it is
    // zero when the built-in blow is at full reach.
    offset.y += std::sin((animated ? t : arc) * pi) * s.ArcHeight;
    offset *= intensity();
    // The rotation must be set before StartOffset is added, because that offset is turned by the
    // hand's current rotation.
    if (!rotateByConfig(t))
        hand->setLocalRotation(initialHand().rotation *
                               euler(lerp(s.HammerRotationStart, s.HammerRotationEnd, arc) * intensity()));
    if (config())
        offset += (hand->localRotation() * config()->StartOffset) * config()->PositionAnimation.GetCurveValues(t);
    // With a config whose values are not relative, the offset itself is the local position.
    if (!config() || config()->PositionAnimation.UseRelativeValues) offset += startPosition;
    hand->setLocalPosition(offset);
}

}
