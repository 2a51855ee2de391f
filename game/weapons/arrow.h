#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "game/grab/grabbable.h"
#include "game/weapons/projectile.h"

namespace Hestan {

// An arrow that flies with its tip ahead and sticks in what it hits.
class Arrow : public engine::Component {
public:
    bool Flying = false;
    float ZVel = 0; // metres per second towards the tip, in the last physics step
    engine::Ref<engine::Collider> ShaftCollider;
    float flightTime = 0;                     // seconds
    float destroyTime = 10;                   // seconds after the shot; a held or attached arrow is kept
    engine::Ref<Projectile> ProjectileObject; // provides the damage
    float arrowDamage = 0;

    void ShootArrow(const engine::Vector3& shotForce); // metres per second
    Grabbable* item() const { return grab; }

    void onCreate() override { findParts(); }
    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactStay(const engine::Contact& contact) override;

private:
    void findParts();
    void lookAhead();
    void ignorePassed(const engine::Vector3& from, const engine::Vector3& to);
    float tipDistance() const;
    bool passes(const engine::SceneObject& target) const;
    void strike(engine::Collider& hit, const engine::Vector3& point, const engine::Vector3& normal);
    void moveTipTo(const engine::Vector3& point);
    void tryStickArrow(engine::SceneObject& target, engine::Body* struck);
    void stop(bool kinematic);
    engine::Routine ReEnableCollider();
    engine::Routine QueueDestroy();

    engine::Ref<engine::Body> rb;
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::AudioSource> impactSound;
    engine::Keep<engine::RunningRoutine> queueDestroy;
    engine::Pose stepStartPose; // pose and velocity at the beginning of the current physics step
    engine::Vector3 stepStartVelocity{0};
    bool isStuck = false;
};

}
