/*
 * Keeps the set of collider pairs between the current patient's head and the props that may pass
 * through it. The pairs are rebuilt whenever the patient or the props change; Reset forgets the
 * head but keeps the props for the next patient.
 */
#include "game/patient/game_data_controller.h"

#include "engine/scene/lists.h"

using namespace engine;

void GameDataController::SetNpc(SceneObject* npc) {
    if (npc == patient) return;
    Reset();
    patient = npc;
    // The ragdoll is expected as the second child of the object that holds the patient.
    SceneObject* ragdoll = npc && npc->parent() ? npc->parent()->childAt(1) : nullptr;
    SceneObject* bone = ragdoll ? ragdoll->descendant("Bip001 Head") : nullptr;
    if (!bone) return;
    for (Collider* collider : bone->all<Collider>()) head.emplace_back(collider);
    passing = {head, props};
}

void GameDataController::Reset() {
    patient = nullptr;
    head.clear();
    passing.end();
}

void GameDataController::IgnoreHeadCollisionQueue(const Colliders& colliders) {
    std::erase(props, nullptr);
    for (auto& collider : colliders)
        if (collider) addOnce(props, collider);
    passing = {head, props};
}

void GameDataController::IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore) {
    if (shouldIgnore && !head.empty()) return IgnoreHeadCollisionQueue(colliders);
    // Without a head the request isn't stored; IgnoreHeadCollisionQueue does store it.
    if (shouldIgnore) return;
    // Taken before `passing` is rebuilt without these props, so that a prop inside the head stays
    // covered throughout.
    if (IgnoredCollisions inside(head, colliders); !inside.areApart()) leaving.push_back(std::move(inside));
    for (auto& collider : colliders) std::erase(props, collider);
    passing = {head, props};
}

void GameDataController::onFrame() {
    std::erase_if(leaving, [](const IgnoredCollisions& inside) { return inside.areApart(); });
}

DESCRIBE(GameDataController, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance);
    METHODS(SetNpc, GetNpc, Reset, IgnoreHeadCollisionQueue, IgnoreHeadCollision);
}
