#pragma once

#include "engine/core/stepped_task.h"
#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

// An object that breaks into pieces after enough damage. The pieces are prepared in its first frames, so that breaking
// is fast.
class Breakable : public engine::Component {
public:
    int pieces = 8;
    float pieceLifeTime = 5;   // seconds
    float spread = 0.6f;       // speed of the pieces away from the blow, metres per second
    bool damageEnabled = true; // false: blows do no damage
    float maxDamage = 100, currentDamage = 0;
    engine::Event<> OnDemolished;

    bool ApplyDamage(float damage, const engine::Vector3& point, float radius); // returns true if the object breaks
    void Demolish(const engine::Vector3& point);
    bool IsBroken() const { return isBroken; }
    void onStart() override { start(cutAhead()); }

private:
    engine::Routine cutAhead(); // prepares one piece in each frame
    void cut();                 // prepares all remaining pieces at once
    engine::SteppedTask cutAll();
    engine::SteppedTask prepare(const engine::Ref<engine::Renderer>& renderer, const engine::Keep<engine::Mesh>& mesh,
                                int count);
    void detachAll();
    std::vector<engine::Ref<engine::SceneObject>> shards; // the prepared pieces, inactive until the object breaks
    bool isBroken = false;
    engine::Pace pace;
    engine::SteppedTask cutting;
};

// Damages breakable objects that it touches.
class DamageHelper : public engine::Component {
public:
    float damageValue = 100;
    float damageRadius = 0.03f; // metres
    void tryShatterOther(engine::SceneObject* other, bool callPropDetach);
    void onTriggerEnter(engine::Collider& other) override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void shatter(engine::SceneObject& other, const engine::Vector3& point, bool callPropDetach);
};
