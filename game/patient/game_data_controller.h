#pragma once

#include "engine/physics/collider.h"
#include "game/base/mono_singleton.h"

// Knows the patient that is treated now, and keeps props from bumping into its head.
class GameDataController : public Varnholt::Framework::MonoSingleton<GameDataController> {
public:
    using Colliders = std::vector<engine::Ref<engine::Collider>>;

    void SetNpc(engine::SceneObject* npc);
    engine::SceneObject* GetNpc() { return patient; }
    void Reset();
    void IgnoreHeadCollisionQueue(const Colliders& colliders); // as soon as there is a head
    void IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore);

    void onFrame() override;

private:
    engine::Ref<engine::SceneObject> patient;
    Colliders head, waiting, passing; // the last ones go through the head now
};
