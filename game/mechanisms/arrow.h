#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/mechanisms/projectile.h"

namespace Hestan {

// Flies with its tip ahead, and sticks in what it hits.
class Arrow : public engine::Component {
public:
    bool Flying = false;
    float ZVel = 0; // metres a second ahead, in the last physics step
    engine::Ref<engine::Collider> ShaftCollider;
    float flightTime = 0;                     // seconds
    float destroyTime = 10;                   // seconds after the shot; not where it sticks as a part of something
    engine::Ref<Projectile> ProjectileObject; // knows the damage
    float arrowDamage = 0;

    void ShootArrow(const engine::Vector3& shotForce); // metres a second
    Grabbable* item() const { return grab; }

    void onCreate() override { takeParts(); }
    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;

private:
    void takeParts();
    void lookAhead();
    float reach() const;
    bool isOfShooter(const engine::SceneObject& thing) const;
    void strike(engine::Collider& hit, const engine::Vector3& point, const engine::Vector3& normal);
    void goBackTo(const engine::Vector3& point);
    void tryStickArrow(engine::SceneObject& target, engine::Body* struck);
    void stop(bool kinematic);
    engine::Routine ReEnableCollider();
    engine::Routine QueueDestroy();

    engine::Ref<engine::Body> rb;
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::AudioSource> impactSound;
    engine::Keep<engine::RunningRoutine> queueDestroy;
    engine::Pose before;       // at the beginning of this step
    engine::Vector3 flight{0}; // its velocity then
    bool isStuck = false;
};

}
