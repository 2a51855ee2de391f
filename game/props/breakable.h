#pragma once

#include "engine/core/pieces.h"
#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

// A thing that breaks when it has taken enough. It is cut in the first frames of its life, so that the blow itself
// costs little.
class Breakable : public engine::Component {
public:
    int pieces = 8;
    float pieceLifeTime = 5;   // seconds
    float spread = 0.6f;       // metres a second away from the blow
    bool damageEnabled = true; // false: blows do nothing
    float maxDamage = 100, currentDamage = 0;
    engine::Event<> OnDemolished;

    bool ApplyDamage(float damage, const engine::Vector3& point, float radius); // true: that broke it
    void Demolish(const engine::Vector3& point);
    bool IsBroken() const { return isBroken; }
    void onStart() override { start(cutAhead()); }

private:
    engine::Routine cutAhead(); // a piece in each frame
    void cut();                 // what is left
    engine::Piece cutAll();
    engine::Piece prepare(const engine::Ref<engine::Renderer>& renderer, const engine::Keep<engine::Mesh>& mesh,
                          int count);
    void letGo();
    std::vector<engine::Ref<engine::SceneObject>> shards; // hidden until then
    bool isBroken = false;
    engine::Pace pace;
    engine::Piece cutting;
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
