#pragma once

#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

// A thing that breaks when it has taken enough. It is cut when it is loaded, so that the blow itself costs little.
class Breakable : public engine::Component {
public:
    int pieces = 8;
    float pieceLifeTime = 5; // seconds
    float spread = 0.6f;     // metres a second away from the blow
    bool damageEnabled = true; // false: blows do nothing
    float maxDamage = 100, currentDamage = 0;
    engine::Event<> OnDemolished;

    bool ApplyDamage(float damage, const engine::Vector3& point, float radius); // true: that broke it
    void Demolish(const engine::Vector3& point);
    bool IsBroken() const { return isBroken; }
    void onStart() override { cut(); }

private:
    void cut();
    void prepare(engine::Renderer& renderer, engine::Mesh& mesh, int count);
    void letGo();
    std::vector<engine::Ref<engine::SceneObject>> shards; // hidden until then
    bool isCut = false, isBroken = false;
};

// Breaks what it touches.
class DamageHelper : public engine::Component {
public:
    float damageValue = 100, damageRadius = 0.03f; // metres
    void tryShatterOther(engine::SceneObject* other, bool callPropDetach);
    void onTriggerEnter(engine::Collider& other) override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void shatter(engine::SceneObject& other, const engine::Vector3& point, bool callPropDetach);
};
