#include "engine/ragdoll/ragdoll.h"

#include <algorithm>

namespace engine {

void RagdollBehaviour::onCreate() {
    if (!controller) controller = object().inParents<RagdollController>();
}

void RagdollBehaviour::MuscleHit(const engine::MuscleHit& hit, bool noUnPin) {
    if (!controller || hit.muscleIndex < 0 || size_t(hit.muscleIndex) >= controller->muscles.size()) return;
    auto& muscles = controller->muscles;
    Muscle& struck = *muscles[size_t(hit.muscleIndex)];
    if (!noUnPin)
        for (auto& muscle : muscles) {
            if (muscle->customTarget && muscle->index != struck.index)
                continue; // a held muscle stays in the hand when another one is hit
            bool near = muscle->parent == struck.index || struck.parent == muscle->index;
            float lossFactor = muscle->index == struck.index ? 1 : near ? spread : spread * spread;
            muscle->pinWeightMultiplier = clamp01(muscle->pinWeightMultiplier - hit.unPin * lossFactor);
        }
    if (struck.body) struck.body->addForceAt(hit.force * struck.impulseMultiplier, hit.position, ForceMode::Impulse);
}

void RagdollBehaviour::onStep() {
    if (!controller) return;
    bool alive = controller->state == RagdollController::State::Alive;
    float gain = world().clock.step / std::max(controller->recoverTime, 0.01f);
    for (auto& muscle : controller->muscles)
        if (alive || muscle->customTarget)
            muscle->pinWeightMultiplier = std::min(1.0f, muscle->pinWeightMultiplier + gain);
}

Muscle* MuscleRelay::muscle() const {
    return controller && muscleIndex >= 0 && size_t(muscleIndex) < controller->muscles.size()
               ? controller->muscles[size_t(muscleIndex)].get()
               : nullptr;
}

void MuscleRelay::onContactBegin(const Contact& contact) {
    float strength = length(contact.impulse);
    if (!controller || strength <= hitThreshold || controller->mode() != RagdollController::Mode::Active) return;
    if (contact.body)
        for (auto& muscle : controller->muscles)
            if (muscle->body == contact.body) return; // contacts within the ragdoll don't count
    // The contact has already pushed the body, so this only reduces the pin weight.
    MuscleHit hit{muscleIndex, (strength - hitThreshold) * 0.1f * collisionUnPinScale, Vector3(0),
                  contact.points.empty() ? object().position() : contact.points[0].position};
    for (auto& behaviour : controller->behaviours)
        if (behaviour) behaviour->MuscleHit(hit, false);
}

}
