#pragma once

#include "engine/audio/clip.h"
#include "engine/graphics/particles.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"

namespace Hestan {

class Damageable;

// Who is hurt by a hit: what the collider is, or else the thing that it is a part of.
Damageable* damageableOf(engine::Collider& hit);
// A puff at a place, and a mark on what was hit there.
void showHit(engine::Template* effect, const engine::Vector3& position, const engine::Quaternion& rotation,
             engine::Collider* hit);

// Something that flies, and hurts, pushes and marks what it meets.
class Projectile : public engine::Component {
public:
    engine::Keep<engine::Template> HitFXPrefab;
    float Damage = 25;
    float AddRigidForce = 5; // metres a second that it gives to what it hits
    uint32_t ValidLayers = engine::defaultLayers;
    bool StickToObject = false; // it outlives its first hit
    float MinForceHit = 0.02f;  // metres a second ahead, below which it only brushes past; 0: any touch counts
    engine::Event<> onDealtDamageEvent;

    virtual void OnCollisionEvent(const engine::Contact& collision);
    virtual void DoHitFX(const engine::Vector3& position, const engine::Quaternion& rotation, engine::Collider* col);
    virtual void MarkAsRaycastBullet(); // as soon as time runs on, it hits at once what it was flying at
    virtual void DoRayCastProjectile();

    void onStart() override { rigid = object().get<engine::Body>(); }
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override { OnCollisionEvent(contact); }

private:
    engine::Routine hitWhenTimeRunsOn();
    bool _checkRaycast = false;
    engine::Ref<engine::Body> rigid;
    engine::Vector3 speed{0}; // ahead of the present step: a hit has taken it already
};

class ProjectileLauncher : public engine::Component {
public:
    engine::Keep<engine::Template> ProjectileObject;
    float ProjectileForce = 15; // metres a second
    engine::Keep<engine::AudioClip> LaunchSound;
    engine::Ref<engine::ParticleEffect> LaunchParticles;
    engine::Ref<engine::SceneObject> MuzzleTransform;

    engine::SceneObject* ShootProjectile() { return ShootProjectile(ProjectileForce); }
    engine::SceneObject* ShootProjectile(float projectileForce);
    void SetForce(float force) { ProjectileForce = force; }
    float GetInitialProjectileForce() const { return _initialProjectileForce; }

    void onStart() override { _initialProjectileForce = ProjectileForce; }

private:
    float _initialProjectileForce = 15;
};

}
