/*
 * Supplies ready-made curves and small math helpers for hand animations. Everything is static and
 * stateless; the curve presets build a new curve on each call, and the easing functions expect a
 * progress from 0 to 1.
 */
#pragma once

#include "engine/core/maths.h"

namespace Gestica {

// Curves for hand animations.
struct AnimationCurvePresets {
    static engine::Curve Linear() { return engine::Curve::linear(0, 0, 1, 1); }
    static engine::Curve EaseInOut() { return engine::Curve::easeInOut(0, 0, 1, 1); }
    // Reaches full extension at 30% of the time and spends the rest returning to 0.
    static engine::Curve Punch() { return {{{0, 0, 0, 2}, {0.3f, 1, 0, 0}, {1, 0, -2, 0}}}; }
    // Holds full extension from 25% to 60% of the time before returning to 0.
    static engine::Curve Stab() { return {{{0, 0, 0, 3}, {0.25f, 1, 0, 0}, {0.6f, 1, 0, 0}, {1, 0, -3, 0}}}; }
    // Rises slowly to 0.3, strikes at 70% and ends at 0.8, so the curve itself does not bring the
    // hand back.
    static engine::Curve Hammer() { return {{{0, 0, 0, 0.5f}, {0.4f, 0.3f, 0, 0}, {0.7f, 1, 3, 0}, {1, 0.8f, 0, 0}}}; }
    // Exceeds 1 on the way, so users must accept values up to at least 1.2.
    static engine::Curve Bounce() { return {{{0, 0}, {0.6f, 1.2f}, {0.8f, 0.9f}, {1, 1}}}; }
};

struct AnimationUtils {
    // Does not clamp: 0.25 gives about 0.156, but 2 gives -4.
    static float SmoothStep(float t) { return t * t * (3 - 2 * t); }
    static float SmootherStep(float t) { return t * t * t * (t * (6 * t - 15) + 10); }
    static float ElasticOut(float t);
    static float BounceOut(float t);
    static float ExpoIn(float t);
    static float ExpoOut(float t);
    // Interpolates along an arc around the centre. The distance to the centre changes linearly.
    static engine::Vector3 ArcLerp(const engine::Vector3& start, const engine::Vector3& end,
                                   const engine::Vector3& arcCenter, float t);
    static engine::Vector3 RandomShake(float intensity);
    static engine::Vector3 PerlinShake(float time, float frequency, float intensity, const engine::Vector3& offset);
};

struct AnimationMath {
    static float DegToRad(float degrees) { return degrees * engine::toRadians; }
    static float RadToDeg(float radians) { return radians * engine::toDegrees; }
    static float DeltaAngle(float from, float to);
    static engine::Quaternion SmoothDampRotation(const engine::Quaternion& current, const engine::Quaternion& target,
                                                 engine::Vector3& velocity, float smoothTime);
};

}
