#pragma once

#include "engine/scene/object.h"

namespace Gestica {

// Shakes the object that it sits on, a camera, less and less.
class CameraShakeSystem : public engine::Component {
public:
    float m_Intensity = 1, m_Frequency = 10, m_Damping = 1;
    float m_MaxDistance = 0.1f; // metres

    virtual void StartShake(float intensity, float duration, float frequency = -1); // 0 or less: the present frequency
    virtual void StopShake();
    virtual void UpdateShake();
    virtual void AddImpulse(const engine::Vector3& direction, float intensity);
    virtual float GetCurrentIntensity() const;

    void onStart() override;
    void onFrame() override {
        if (m_IsShaking) UpdateShake();
    }

private:
    bool m_IsShaking = false;
    float m_ShakeTimer = 0, m_ShakeDuration = 0;
    engine::Vector3 m_InitialPosition{0}, m_NoiseOffset{0};
};

struct CameraShakeConfig {
    float Intensity = 1, Duration = 0.2f, Frequency = 10, Damping = 1, MaxDistance = 0.05f;
};

}
