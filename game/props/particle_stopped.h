#pragma once

#include "engine/scene/component.h"

// Deactivates its object when its particle effect has ended.
class ParticleStopped : public engine::Component {
public:
    void onStart() override;
    void OnParticleSystemStopped() { object().setActive(false); }
};
