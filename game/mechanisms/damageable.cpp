/*
 * Takes hit points from an object and runs its death and return. Damage passes through the long
 * form of `DealDamage`, which calls `DestroyThis` once no health is left; that shows the broken
 * state, schedules destruction or respawn, and drops the item. `destroyed` blocks further damage
 * until `respawn` clears it. Events and activated objects can run code that destroys this
 * component, so `isAlive` is asked again after them. `DamageCollider` turns contacts into such
 * damage.
 */
#include "game/mechanisms/damageable.h"

#include "game/base/vr_utils.h"
#include "game/grab/grabber.h"
#include "game/mechanisms/bullet_hole.h"

using namespace engine;

namespace Hestan {

// `respawn` goes back to what is recorded here: the health that the object started with, and
// whether its body was kinematic.
void Damageable::onStart() {
    startingHealth = Health;
    rigid = object().get<Body>();
    initialWasKinematic = rigid && rigid->isKinematic();
}

void Damageable::DealDamage(float damageAmount) {
    Vector3 position = object().position();
    DealDamage(damageAmount, &position, nullptr, true, nullptr, nullptr);
}

void Damageable::DealDamage(float damageAmount, const Vector3*, const Vector3*, bool, SceneObject*, SceneObject*) {
    if (destroyed) return;
    Health -= damageAmount;
    onDamaged.raise(damageAmount);
    // A listener of `onDamaged` may already have destroyed the object, so both states are checked
    // again. With a health of 100, the fourth hit of 25 leaves 0 and ends it.
    if (isAlive() && !destroyed && Health <= 0) DestroyThis();
}

void Damageable::showBroken(bool broken) {
    auto all = [&](auto objects, bool active) { // takes a copy, because activated objects may change the lists
        for (auto& o : objects)
            if (o) o->setActive(active);
    };
    all(ActivateGameObjectsOnDeath, broken);
    if (!isAlive()) return;
    all(DeactivateGameObjectsOnDeath, !broken);
    if (!isAlive()) return;
    for (auto& collider : DeactivateCollidersOnDeath)
        if (collider) collider->setEnabled(!broken);
}

void Damageable::DestroyThis() {
    if (destroyed) return;
    Health = 0;
    // This is set before other code gets to run, so that damage dealt by a listener or an
    // activated piece returns early and doesn't start a second death.
    destroyed = true;
    showBroken(true);
    if (!isAlive()) return;
    if (SpawnOnDeath) {
        spawned = SpawnOnDeath->instantiate(world());
        spawned->setPose(object().pose());
    }
    // The body is held still until the object is destroyed or respawns.
    if (rigid) rigid->setKinematic(true);
    onDestroyed.raise();
    if (!isAlive()) return;
    if (DestroyOnDeath) object().destroyAfter(DestroyDelay);
    else if (Respawn) callAfter(RespawnTime, [this] { respawn(); }); // unlike a routine, runs even while deactivated
    auto* item = object().get<Grabbable>();
    if (DropOnDeath && item && item->BeingHeld) {
        item->DropItem(false, true, false);
        if (isAlive() && rigid) rigid->setKinematic(true); // the drop has restored the body's previous state
    }
    if (isAlive() && RemoveBulletHolesOnDeath) removeDecals();
}

void Damageable::removeDecals() {
    for (auto* hole : object().allInChildren<BulletHole>(true)) hole->object().destroy();
    auto clean = [](SceneObject& hit) { // removes the decals of hits
        // The loop runs over a copy, because destroying a child may change the list of children.
        for (SceneObject* child : std::vector(hit.children()))
            if (child->name() == "Decal") child->destroy();
    };
    clean(object());
    // `BulletHole` attaches a decal to the object of the collider that was hit, which can be a
    // part below this one, so the parts with colliders are searched as well.
    for (auto* part : object().allInChildren<Collider>(true)) clean(part->object());
}

void Damageable::respawn() {
    // The flag and the health are reset before anything is shown or raised, so that listeners
    // already find an object that can be damaged again.
    destroyed = false;
    Health = startingHealth;
    showBroken(false);
    if (!isAlive()) return;
    auto* item = object().get<Grabbable>();
    bool isFixed = item && (item->isInZone() || item->attachToGrabbable); // otherwise the item would fall out
    if (rigid) rigid->setKinematic(initialWasKinematic || isFixed);
    onRespawn.raise();
    if (isAlive() && OnRespawn) guarded("a respawn listener", OnRespawn);
    // The pieces stay for three more seconds after the object is back.
    if (isAlive() && spawned) spawned->destroyAfter(3);
}

// --- damage from collisions

void DamageCollider::onStart() {
    if (!ColliderRigidbody) ColliderRigidbody = object().get<Body>();
    thisDamageable = object().get<Damageable>();
}

void DamageCollider::onContactBegin(const Contact& contact) {
    if (!isActive()) return;
    OnCollisionEvent(contact);
    // The first check may have dealt damage that destroyed this object.
    if (isAlive()) OnCollisionCheck(contact);
}

void DamageCollider::hurt(Damageable& victim, float amount, const Contact& collision) {
    // A contact can come without points; the victim then gets null for position and normal.
    // Otherwise the pointers lead into the contact, so they must not be kept after the call.
    const ContactPoint* first = collision.points.empty() ? nullptr : &collision.points[0];
    victim.DealDamage(amount, first ? &first->position : nullptr, first ? &first->normal : nullptr, true, &object(),
                      collision.object);
}

void DamageCollider::OnCollisionEvent(const Contact& collision) {
    // The impulse grows with mass as well as speed: stopping 1 kg that moves at 2 metres a second
    // takes 2 newton seconds, well above the default `MinForce` of 0.1.
    LastDamageForce = length(collision.impulse);
    LastRelativeVelocity = length(collision.relativeVelocity);
    if (LastDamageForce < MinForce) return;
    auto* other = collision.object ? collision.object->get<Damageable>() : nullptr;
    // An object with hit points takes the damage itself. This one is only hurt here when it hits
    // something without any.
    if (other) hurt(*other, Damage, collision);
    else if (TakeCollisionDamage && thisDamageable) hurt(*thisDamageable, CollisionDamage, collision);
}

// This check has its own threshold, `Crushingforce`, and doesn't depend on `MinForce`. The tag is
// read from the object of the collider that was touched.
void DamageCollider::OnCollisionCheck(const Contact& collision) {
    if (!collision.collider || collision.collider->object().tag() != ColliderTag) return;
    CrushingDamageForce = length(collision.impulse);
    CrushingRelativeVelocity = length(collision.relativeVelocity);
    if (CrushingDamageForce >= Crushingforce && TakeCollisionDamage && thisDamageable)
        hurt(*thisDamageable, CollisionDamage, collision);
}

void PlaySoundOnGrab::OnGrab(Grabber* grabber) {
    if (SoundToPlay) VRUtils::Instance().PlaySpatialClipAt(SoundToPlay, object().position(), 1);
    thisGrabber = grabber;
}

}

using namespace Hestan;
DESCRIBE(Hestan::Damageable, Component) {
    FIELDS(Health, SpawnOnDeath, ActivateGameObjectsOnDeath, DeactivateGameObjectsOnDeath, DeactivateCollidersOnDeath,
           DestroyOnDeath, DropOnDeath, DestroyDelay, Respawn, RespawnTime, RemoveBulletHolesOnDeath);
    EVENTS(onDamaged, onDestroyed, onRespawn);
    field<&Self::destroyed>("destroyed").isStored = false;
    // `DealDamage` is overloaded, so the argument list picks the form that takes just the amount.
    method<Args<float>::of(&Self::DealDamage)>("DealDamage");
    METHODS(DestroyThis);
}
DESCRIBE(Hestan::DamageCollider, Component) {
    FIELDS(Damage, ColliderRigidbody, MinForce, TakeCollisionDamage, ColliderTag, Crushingforce, CollisionDamage);
}
DESCRIBE(Hestan::DestroyObjectWithDelay, Component) { field<&Self::DestroySeconds>("DestroySeconds"); }
DESCRIBE(Hestan::PlaySoundOnGrab, Hestan::GrabbableEvents) { field<&Self::SoundToPlay>("SoundToPlay"); }
