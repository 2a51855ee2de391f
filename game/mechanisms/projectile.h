#pragma once

#include "engine/audio/clip.h"
#include "engine/graphics/particles.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"

namespace Hestan {

// What flies and hurts: it leaves a mark, pushes, and is gone.
class Projectile : public engine::Component {
public:
    engine::Keep<engine::Template> HitFXPrefab;
    float Damage = 25;
    float AddRigidForce = 5;                    // metres a second
    uint32_t ValidLayers = engine::defaultLayers; // that a shot in slow motion finds
    bool StickToObject = false;                 // it outlives its first hit
    float MinForceHit = 0.02f;                  // metres a second ahead; slower ones touch without a mark. 0: none does
    engine::Event<> onDealtDamageEvent;

    virtual void OnCollisionEvent(const engine::Contact& collision);
    virtual void DoHitFX(const engine::Vector3& position, const engine::Quaternion& rotation, engine::Collider* col);
    virtual void MarkAsRaycastBullet(); // it hits at once when time runs on
    virtual void DoRayCastProjectile();
    void onContactBegin(const engine::Contact& contact) override;

private:
    engine::Routine CheckForRaycast();
    bool _checkRaycast = false;
};

// The mark of a hit, which sticks to what was hit for a while.
class BulletHole : public engine::Component {
public:
    engine::Ref<engine::SceneObject> BulletHoleDecal;
    bool RandomYRotation = true;
    float DestroyTime = 10; // seconds
    void TryAttachTo(engine::Collider* col);
    void DestroySelf();
    void onStart() override;
};

class ProjectileLauncher : public engine::Component {
public:
    engine::Keep<engine::Template> ProjectileObject;
    float ProjectileForce = 15; // metres a second
    engine::Keep<engine::AudioClip> LaunchSound;
    engine::Ref<engine::ParticleEffect> LaunchParticles;
    engine::Ref<engine::SceneObject> MuzzleTransform;
    engine::SceneObject* ShootProjectile(float projectileForce);
    void ShootProjectile() { ShootProjectile(ProjectileForce); }
    void SetForce(float force) { ProjectileForce = force; }
    float GetInitialProjectileForce() const { return _initialProjectileForce; }
    void onStart() override { _initialProjectileForce = ProjectileForce; }

private:
    float _initialProjectileForce = 15;
};

}
