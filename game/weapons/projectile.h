#pragma once

#include "engine/audio/clip.h"
#include "engine/graphics/particles.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"

namespace Hestan {

class Damageable;

// Returns the `Damageable` on the collider's object, otherwise the one on its body, or null.
Damageable* damageableOf(engine::Collider& hit);
// Creates the effect at the position, and attaches its decal to the collider that was hit.
void showHit(engine::Template* effect, const engine::Vector3& position, const engine::Quaternion& rotation,
             engine::Collider* hit);

// A flying object that damages, pushes and marks what it hits.
class Projectile : public engine::Component {
public:
    engine::Keep<engine::Template> HitFXPrefab;
    float Damage = 25;
    float AddRigidForce = 5; // metres per second that the hit object gains
    uint32_t ValidLayers = engine::defaultLayers;
    bool StickToObject = false; // true: the projectile isn't destroyed by its first hit
    float MinForceHit = 0.02f;  // metres per second forwards; a slower contact is ignored; 0 accepts all contacts
    engine::Event<> onDealtDamageEvent;

    virtual void OnCollisionEvent(const engine::Contact& collision);
    virtual void DoHitFX(const engine::Vector3& position, const engine::Quaternion& rotation, engine::Collider* col);
    virtual void MarkAsRaycastBullet(); // calls `DoRayCastProjectile` when slow motion ends
    // Hits the object ahead at once: pushes and marks it, but deals no damage.
    virtual void DoRayCastProjectile();

    void onStart() override { rigid = object().get<engine::Body>(); }
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override {
        if (isEnabled()) OnCollisionEvent(contact); // the disabled one of an arrow only provides its damage
    }

private:
    engine::Routine hitAfterSlowMotion();
    bool isRaycastBullet = false;
    engine::Ref<engine::Body> rigid;
    engine::Vector3 velocityBeforeStep{0}; // velocity before the current step, because a hit changes it
};

class ProjectileLauncher : public engine::Component {
public:
    engine::Keep<engine::Template> ProjectileObject;
    float ProjectileForce = 15; // metres per second
    engine::Keep<engine::AudioClip> LaunchSound;
    engine::Ref<engine::ParticleEffect> LaunchParticles;
    engine::Ref<engine::SceneObject> MuzzleTransform;

    engine::SceneObject* ShootProjectile() { return ShootProjectile(ProjectileForce); }
    engine::SceneObject* ShootProjectile(float projectileForce);
    void SetForce(float force) { ProjectileForce = force; }
    float GetInitialProjectileForce() const { return initialProjectileForce; }

    void onStart() override { initialProjectileForce = ProjectileForce; }

private:
    float initialProjectileForce = 15;
};

}
