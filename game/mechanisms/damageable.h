#pragma once

#include "engine/audio/clip.h"
#include "engine/scene/template.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// Hit points of an object. Without any left, the object is dropped, shows its pieces, and is destroyed or respawns.
class Damageable : public engine::Component {
public:
    float Health = 100;
    engine::Keep<engine::Template> SpawnOnDeath; // for example the object's pieces, or a puff of dust
    std::vector<engine::Ref<engine::SceneObject>> ActivateGameObjectsOnDeath, DeactivateGameObjectsOnDeath;
    std::vector<engine::Ref<engine::Collider>> DeactivateCollidersOnDeath;
    bool DestroyOnDeath = true, DropOnDeath = true;
    float DestroyDelay = 0; // seconds
    bool Respawn = false;   // ignored with `DestroyOnDeath`
    float RespawnTime = 10; // seconds
    bool RemoveBulletHolesOnDeath = true;
    FloatEvent onDamaged;
    engine::Event<> onDestroyed, onRespawn;
    std::function<void()> OnRespawn;
    bool destroyed = false;

    virtual void DealDamage(float damageAmount);
    virtual void DealDamage(float damageAmount, const engine::Vector3* hitPosition, const engine::Vector3* hitNormal,
                            bool reactToHit, engine::SceneObject* sender, engine::SceneObject* receiver);
    virtual void DestroyThis();

    void onStart() override;

private:
    DESCRIBED;
    void showBroken(bool broken);
    void removeDecals();
    void respawn();
    float startingHealth = 100;
    engine::Ref<engine::SceneObject> spawned; // the instance of `SpawnOnDeath`
    engine::Ref<engine::Body> rigid;
    bool initialWasKinematic = false;
};

// Damages objects that it hits hard enough, and optionally itself.
class DamageCollider : public engine::Component {
public:
    float Damage = 25;
    engine::Ref<engine::Body> ColliderRigidbody;
    float MinForce = 0.1f;          // newton seconds
    float LastRelativeVelocity = 0; // metres per second
    float LastDamageForce = 0;      // newton seconds
    bool TakeCollisionDamage = false;
    std::string ColliderTag = "Untagged"; // tag of the objects that can crush this one
    float Crushingforce = 1;              // newton seconds
    float CrushingRelativeVelocity = 0, CrushingDamageForce = 0;
    float CollisionDamage = 5; // damage that this object takes from its own collisions
    engine::Ref<Damageable> thisDamageable;

    virtual void OnCollisionEvent(const engine::Contact& collision);
    virtual void OnCollisionCheck(const engine::Contact& collision);

    void onStart() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void hurt(Damageable& victim, float amount, const engine::Contact& collision);
};

class DestroyObjectWithDelay : public engine::Component {
public:
    float DestroySeconds = 0;
    void onStart() override { object().destroyAfter(DestroySeconds); }
};

// Plays a sound when the item is grabbed.
class PlaySoundOnGrab : public GrabbableEvents {
public:
    engine::Keep<engine::AudioClip> SoundToPlay;
    void OnGrab(Grabber* grabber) override;
};

}
