#include "game/patient/game_data_controller.h"

#include <algorithm>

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
    patient = nullptr;
    head.clear();
}

void GameDataController::IgnoreHeadCollisionQueue(const Colliders& colliders) {
    for (auto& collider : colliders)
        if (collider && std::find(waiting.begin(), waiting.end(), collider) == waiting.end()) waiting.push_back(collider);
}
void GameDataController::IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore) {
    for (auto& collider : colliders) {
        if (!collider) continue;
        if (!shouldIgnore) std::erase(waiting, collider); // else it would be ignored later, for good
        for (auto& part : head)
            if (part) part->ignore(*collider, shouldIgnore);
    }
}
void GameDataController::onFrame() {
    std::erase_if(waiting, [](auto& collider) { return !collider; });
    if (patient && !head.empty()) IgnoreHeadCollision(std::exchange(waiting, {}), true);
}

DESCRIBE(GameDataController, Varnholt::Framework::ServiceBase) {
    property<&Self::Instance>("Instance");
    method<&Self::SetNpc>("SetNpc");
    method<&Self::GetNpc>("GetNpc");
    method<&Self::Reset>("Reset");
    method<&Self::IgnoreHeadCollisionQueue>("IgnoreHeadCollisionQueue");
    method<&Self::IgnoreHeadCollision>("IgnoreHeadCollision");
}
