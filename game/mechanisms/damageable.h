#pragma once

#include "engine/audio/clip.h"
#include "engine/scene/template.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// Hit points. Without any left a thing breaks: it leaves the hand, shows its pieces, and is gone or comes back.
class Damageable : public engine::Component {
public:
    float Health = 100;
    engine::Keep<engine::Template> SpawnOnDeath; // its pieces, or a puff of dust
    std::vector<engine::Ref<engine::SceneObject>> ActivateGameObjectsOnDeath, DeactivateGameObjectsOnDeath;
    std::vector<engine::Ref<engine::Collider>> DeactivateCollidersOnDeath;
    bool DestroyOnDeath = true, DropOnDeath = true;
    float DestroyDelay = 0; // seconds
    bool Respawn = false;   // unless it is destroyed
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
    void removeMarks();
    void comeBack();
    float _startingHealth = 100;
    engine::Ref<engine::SceneObject> Show; // what was spawned at its death
    engine::Ref<engine::Body> rigid;
    bool initialWasKinematic = false;
};

// Hurts what it hits hard enough, and maybe itself.
class DamageCollider : public engine::Component {
public:
    float Damage = 25;
    engine::Ref<engine::Body> ColliderRigidbody;
    float MinForce = 0.1f;                               // newton seconds
    float LastRelativeVelocity = 0, LastDamageForce = 0; // metres a second, newton seconds
    bool TakeCollisionDamage = false;
    std::string ColliderTag = "Untagged"; // of things that crush it
    float Crushingforce = 1;              // newton seconds
    float CrushingRelativeVelocity = 0, CrushingDamageForce = 0;
    float CollisionDamage = 5; // to itself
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

// Sounds when its thing is taken.
class PlaySoundOnGrab : public GrabbableEvents {
public:
    engine::Keep<engine::AudioClip> SoundToPlay;
    void OnGrab(Grabber* grabber) override;
};

}
