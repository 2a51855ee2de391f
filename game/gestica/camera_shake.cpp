#include "game/gestica/camera_shake.h"

#include "engine/scene/world.h"
#include "game/gestica/curves.h"

#include <cmath>

using namespace engine;

namespace Gestica {

void CameraShakeSystem::onStart() {
    m_InitialPosition = object().localPosition();
    for (int i = 0; i < 3; ++i) m_NoiseOffset[i] = chance().range(0.0f, 100.0f);
}
void CameraShakeSystem::StartShake(float intensity, float duration, float frequency) {
    m_Intensity = intensity;
    m_ShakeDuration = duration;
    if (frequency > 0) m_Frequency = frequency;
    m_ShakeTimer = 0;
    m_IsShaking = true;
}
void CameraShakeSystem::StopShake() {
    if (std::exchange(m_IsShaking, false)) object().setLocalPosition(m_InitialPosition);
}
void CameraShakeSystem::UpdateShake() {
    m_ShakeTimer += world().clock.frameTime;
    if (m_ShakeTimer >= m_ShakeDuration) return StopShake();
    float damping = std::pow(1 - m_ShakeTimer / m_ShakeDuration, m_Damping);
    Vector3 offset = AnimationUtils::PerlinShake(m_ShakeTimer, m_Frequency, m_Intensity * damping, m_NoiseOffset);
    object().setLocalPosition(m_InitialPosition + clampLength(offset, m_MaxDistance));
}
void CameraShakeSystem::AddImpulse(const Vector3&, float intensity) {
    if (!m_IsShaking) StartShake(intensity, 0.2f);
}
float CameraShakeSystem::GetCurrentIntensity() const {
    return m_IsShaking ? m_Intensity * (1 - m_ShakeTimer / m_ShakeDuration) : 0;
}

}

DESCRIBE(Gestica::CameraShakeSystem, Component) {
    field<&Self::m_Intensity>("m_Intensity");
    field<&Self::m_Frequency>("m_Frequency");
    field<&Self::m_Damping>("m_Damping");
    field<&Self::m_MaxDistance>("m_MaxDistance");
    method<&Self::StartShake>("StartShake").defaults(-1.0f);
    method<&Self::StopShake>("StopShake");
    method<&Self::AddImpulse>("AddImpulse");
    method<&Self::GetCurrentIntensity>("GetCurrentIntensity");
}
