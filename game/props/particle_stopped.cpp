/*
 * Waits for the particle effect on its own object to end, then deactivates that object; without an
 * effect, nothing happens.
 */
#include "game/props/particle_stopped.h"

#include "engine/graphics/particles.h"

using namespace engine;

void ParticleStopped::onStart() {
    if (auto* effect = object().get<ParticleEffect>())
        effect->onStopped.add(*this, &ParticleStopped::OnParticleSystemStopped);
}
DESCRIBE(ParticleStopped, Component) { method<&Self::OnParticleSystemStopped>("OnParticleSystemStopped"); }
