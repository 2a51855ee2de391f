#include "game/patient/game_data_controller.h"

#include "engine/scene/lists.h"

using namespace engine;

void GameDataController::SetNpc(SceneObject* npc) {
    if (npc == patient) return;
    Reset();
    patient = npc;
    SceneObject* ragdoll = npc && npc->parent() ? npc->parent()->childAt(1) : nullptr;
    SceneObject* bone = ragdoll ? ragdoll->descendant("Bip001 Head") : nullptr;
    if (!bone) return;
    for (Collider* collider : bone->all<Collider>()) head.emplace_back(collider);
}

void GameDataController::Reset() {
    Colliders held = std::exchange(ignored, {});
    IgnoreHeadCollision(held, false);
    IgnoreHeadCollisionQueue(held); // they also pass through the next patient's head
    patient = nullptr;
    head.clear();
}

void GameDataController::IgnoreHeadCollisionQueue(const Colliders& colliders) {
    for (auto& collider : colliders)
        if (collider) addOnce(waiting, collider);
}

void GameDataController::IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore) {
    for (auto& collider : colliders) {
        if (!collider) continue;
        std::erase(ignored, collider);
        if (!shouldIgnore) std::erase(waiting, collider); // otherwise it would be ignored later, permanently
        else if (!head.empty()) ignored.push_back(collider);
        for (auto& part : head)
            if (part) part->ignore(*collider, shouldIgnore);
    }
}

void GameDataController::onFrame() {
    for (Colliders* known : {&waiting, &ignored}) std::erase_if(*known, [](auto& collider) { return !collider; });
    if (patient && !head.empty()) IgnoreHeadCollision(std::exchange(waiting, {}), true);
}

DESCRIBE(GameDataController, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance);
    METHODS(SetNpc, GetNpc, Reset, IgnoreHeadCollisionQueue, IgnoreHeadCollision);
}
