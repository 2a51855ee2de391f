/*
 * Displaces an object with noise around a rest position and puts it back when the time is up.
 * StartShake stores the rest position, UpdateShake sets a new offset from it each frame, and
 * StopShake restores it.
 */
#include "game/gestica/camera_shake.h"

#include "engine/scene/world.h"
#include "game/gestica/curves.h"

#include <cmath>

using namespace engine;

namespace Gestica {

void CameraShakeSystem::onStart() {
    for (int i = 0; i < 3; ++i) noiseOffset[i] = chance().range(0.0f, 100.0f);
}

void CameraShakeSystem::StartShake(float intensity, float duration, float frequency) {
    // During a shake the object is displaced, so a restart must keep the old rest position.
    if (!isShaking) initialPosition = object().localPosition();
    m_Intensity = intensity;
    shakeDuration = duration;
    if (frequency > 0) m_Frequency = frequency;
    shakeTimer = 0;
    isShaking = true;
}

void CameraShakeSystem::StopShake() {
    // Without the test, disabling an idle object would move it to an outdated position.
    if (std::exchange(isShaking, false)) object().setLocalPosition(initialPosition);
}

void CameraShakeSystem::UpdateShake() {
    // Head tracking may have moved the camera since the last frame.
    if (object().localPosition() != shakenPosition) initialPosition = object().localPosition();
    // Otherwise the view would stay displaced for as long as the game is paused.
    if (world().clock.frameTime <= 0) return object().setLocalPosition(initialPosition);
    shakeTimer += world().clock.frameTime;
    if (shakeTimer >= shakeDuration) return StopShake();
    // With a duration of 0.2 and m_Damping 1, the factor at 0.05 is 0.75; m_Damping 2 makes it
    // 0.5625. The return above also keeps a duration of 0 from dividing.
    float damping = std::pow(1 - shakeTimer / shakeDuration, m_Damping);
    Vector3 offset = AnimationUtils::PerlinShake(shakeTimer, m_Frequency, m_Intensity * damping, noiseOffset);
    shakenPosition = initialPosition + clampLength(offset, m_MaxDistance);
    object().setLocalPosition(shakenPosition);
}

void CameraShakeSystem::AddImpulse(const Vector3&, float intensity) {
    if (!isShaking) StartShake(intensity, 0.2f);
}
float CameraShakeSystem::GetCurrentIntensity() const {
    return isShaking ? m_Intensity * (1 - shakeTimer / shakeDuration) : 0;
}

}

DESCRIBE(Gestica::CameraShakeSystem, Component) {
    FIELDS(m_Intensity, m_Frequency, m_Damping, m_MaxDistance);
    method<&Self::StartShake>("StartShake").defaults(-1.0f);
    METHODS(StopShake, AddImpulse, GetCurrentIntensity);
}
