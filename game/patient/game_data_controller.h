#pragma once

#include "engine/physics/collider.h"
#include "engine/physics/ignored_collisions.h"
#include "game/base/mono_singleton.h"

// Provides the patient under treatment, and lets props pass through the patient's head.
class GameDataController : public Varnholt::Framework::MonoSingleton<GameDataController> {
public:
    using Colliders = std::vector<engine::Ref<engine::Collider>>;

    void SetNpc(engine::SceneObject* npc);
    engine::SceneObject* GetNpc() { return patient; }
    void Reset();
    void IgnoreHeadCollisionQueue(const Colliders& colliders); // the colliders also pass through later patients' heads
    // Colliders that are still inside the head collide with it again once they are out; otherwise they would get stuck.
    void IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore);
    void onFrame() override;

private:
    engine::Ref<engine::SceneObject> patient;
    Colliders head, props; // colliders of the patient's head, and of the props that pass through it
    engine::IgnoredCollisions passing;
    std::vector<engine::IgnoredCollisions> leaving; // released props that are still inside the head
};
