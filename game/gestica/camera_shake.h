#pragma once

#include "engine/scene/object.h"

namespace Gestica {

// Shakes its object, usually a camera, with decreasing intensity.
class CameraShakeSystem : public engine::Component {
public:
    float m_Intensity = 1, m_Frequency = 10, m_Damping = 1;
    float m_MaxDistance = 0.1f; // metres

    // A frequency of 0 or less keeps the current one.
    virtual void StartShake(float intensity, float duration, float frequency = -1);
    virtual void StopShake();
    virtual void UpdateShake();
    virtual void AddImpulse(const engine::Vector3& direction, float intensity);
    virtual float GetCurrentIntensity() const;

    void onStart() override;
    void onBeforeRender() override { // after head tracking
        if (isShaking) UpdateShake();
    }
    void onDisable() override { StopShake(); } // otherwise the camera would stay displaced

private:
    bool isShaking = false;
    float shakeTimer = 0, shakeDuration = 0;
    engine::Vector3 initialPosition{0}, shakenPosition{0}, noiseOffset{0};
};

// Settings for a shake. `CameraShakeSystem` doesn't read them.
struct CameraShakeConfig {
    float Intensity = 1, Duration = 0.2f, Frequency = 10, Damping = 1, MaxDistance = 0.05f;
};

}
