#pragma once

#include "engine/physics/collider.h"
#include "game/base/mono_singleton.h"

// Provides the patient under treatment, and lets props pass through the patient's head.
class GameDataController : public Varnholt::Framework::MonoSingleton<GameDataController> {
public:
    using Colliders = std::vector<engine::Ref<engine::Collider>>;

    void SetNpc(engine::SceneObject* npc);
    engine::SceneObject* GetNpc() { return patient; }
    void Reset();
    void IgnoreHeadCollisionQueue(const Colliders& colliders); // takes effect once there is a patient
    void IgnoreHeadCollision(const Colliders& colliders, bool shouldIgnore);

    void onFrame() override;

private:
    engine::Ref<engine::SceneObject> patient;
    Colliders head, waiting, ignored; // colliders of the head, those to ignore later, and those ignored now
};
