/*
 * Computes the less simple easing curves, the shake offsets and the damped rotation for hand
 * animations, and describes the helper types to the engine. The functions keep no state between
 * calls: a caller passes in the time or progress, and for damping also the velocity.
 */
#include "game/gestica/curves.h"

#include "engine/animation/easing.h"
#include "engine/scene/world.h"

#include <cmath>

using namespace engine;

namespace Gestica {

// The wave overshoots before it settles: t = 0.2 gives 0.25 * 1 + 1 = 1.25. At t = 1 the formula
// would leave about 1.001, so the end is returned exactly.
float AnimationUtils::ElasticOut(float t) {
    return t == 0 || t == 1 ? t : std::pow(2.0f, -10 * t) * std::sin((t - 0.1f) * 2 * pi / 0.4f) + 1;
}
float AnimationUtils::BounceOut(float t) { return eased(Ease::OutBounce, t); }
// The formula gives about 0.001 at t = 0, so zero is returned exactly to start without a jump.
float AnimationUtils::ExpoIn(float t) { return t == 0 ? 0 : std::pow(2.0f, 10 * (t - 1)); }
float AnimationUtils::ExpoOut(float t) { return t == 1 ? 1 : 1 - std::pow(2.0f, -10 * t); }

Vector3 AnimationUtils::ArcLerp(const Vector3& start, const Vector3& end, const Vector3& center, float t) {
    // Both directions point towards the centre, which is why the result is subtracted from it.
    Vector3 direction = normalized(lerp(normalized(center - start), normalized(center - end), t));
    return center - direction * lerp(distance(start, center), distance(end, center), t);
}

Vector3 AnimationUtils::RandomShake(float intensity) {
    auto part = [&] { return chance().range(-intensity, intensity); };
    float x = part(), y = part(), z = part();
    return {x, y, z};
}

// The offset gives each axis its own place in the noise; equal offsets would move the axes
// together. A noise value of 0.75 at intensity 2 gives 0.25 * 2 * 2 = 1.
Vector3 AnimationUtils::PerlinShake(float time, float frequency, float intensity, const Vector3& offset) {
    Vector3 shake;
    for (int i = 0; i < 3; ++i) shake[i] = (perlin(time * frequency + offset[i], 0) - 0.5f) * 2 * intensity;
    return shake;
}

float AnimationMath::DeltaAngle(float from, float to) { return deltaAngle(from, to); }

Quaternion AnimationMath::SmoothDampRotation(const Quaternion& current, const Quaternion& target, Vector3& velocity,
                                             float smoothTime) {
    float degrees = 0, speed = length(velocity);
    Vector3 axis(0);
    toAngleAxis(target * inverse(current), degrees, axis);
    // Takes the shorter way round: 270 degrees become -90.
    if (degrees > 180) degrees -= 360;
    float turned = smoothDamp(0, degrees, speed, smoothTime, World::current().clock.delta());
    velocity = axis * speed;
    return angleAxis(turned, axis) * current;
}

}

DESCRIBE(Gestica::AnimationCurvePresets, Record) { PROPERTIES(Linear, EaseInOut, Punch, Stab, Hammer, Bounce); }

DESCRIBE(Gestica::AnimationUtils, Record) {
    METHODS(SmoothStep, SmootherStep, ElasticOut, BounceOut, ExpoIn, ExpoOut, ArcLerp, RandomShake, PerlinShake);
}

DESCRIBE(Gestica::AnimationMath, Record) { METHODS(DegToRad, RadToDeg, DeltaAngle); }
