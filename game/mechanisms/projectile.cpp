/*
 * Handles what happens when a projectile meets something, the mark it leaves, and the launcher
 * that fires it. A contact goes through `OnCollisionEvent`, which filters it, shows the effect,
 * deals damage and then destroys the projectile unless it sticks. A projectile marked as a raycast
 * bullet instead casts a ray once time runs at full speed. Both ways meet in `DoHitFX`, which
 * creates the mark and pushes the body that was hit.
 */
#include "game/mechanisms/projectile.h"

#include "engine/audio/source.h"
#include "game/base/vr_utils.h"
#include "game/mechanisms/damageable.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void Projectile::onContactBegin(const Contact& contact) {
    if (isEnabled()) OnCollisionEvent(contact); // on an arrow it only tells the damage
}
void Projectile::OnCollisionEvent(const Contact& collision) {
    Ref<Collider> hit = collision.collider;
    if (!hit || hit->isTrigger() || collision.points.empty()) return;
    auto* rigid = object().get<Body>();
    // Only speed along the projectile's own z axis counts, forwards or backwards: at 3 m/s
    // sideways and 0.01 along z, the default 0.02 rejects the hit.
    if (rigid && MinForceHit != 0 && std::abs(object().directionToLocal(rigid->velocity()).z) < MinForceHit) return;
    Vector3 point = collision.points[0].position, normal = collision.points[0].normal;
    // The effect, the damage or an event handler may destroy this projectile, so `self` is tested
    // before its members are used again.
    Ref<Projectile> self(this);
    DoHitFX(point, fromTo(forward, normal), hit);
    if (auto* victim = hit ? hit->object().get<Damageable>() : nullptr) {
        victim->DealDamage(Damage, &point, &normal, true, &object(), &hit->object());
        if (self) onDealtDamageEvent.raise();
    }
    if (self && !StickToObject) object().destroy();
}
void Projectile::DoHitFX(const Vector3& position, const Quaternion& rotation, Collider* col) {
    if (HitFXPrefab) {
        Pose place{position, rotation};
        if (auto* hole = HitFXPrefab->instantiate(world(), nullptr, &place).get<BulletHole>()) hole->TryAttachTo(col);
    }
    // `VelocityChange` ignores mass, so light and heavy bodies get the same push.
    if (Body* pushed = col ? col->body() : nullptr)
        pushed->addForceAt(object().forward() * AddRigidForce, position, ForceMode::VelocityChange);
}

void Projectile::MarkAsRaycastBullet() {
    _checkRaycast = true;
    start(CheckForRaycast());
}
Routine Projectile::CheckForRaycast() {
    // In slow motion the projectile keeps flying, and the test is repeated at the end of each
    // frame.
    for (; _checkRaycast; co_await frameEnd())
        if (world().clock.scale >= 1) DoRayCastProjectile();
}
void Projectile::DoRayCastProjectile() {
    if (Hit hit = physics().ray(object().position(), object().forward(), 25, ValidLayers, Triggers::Ignore))
        DoHitFX(hit.point, fromTo(forward, hit.normal), hit.collider);
    // Ends the loop in `CheckForRaycast`. The projectile is used up whether or not the ray hit
    // something.
    _checkRaycast = false;
    object().destroy();
}

// --- its mark

void BulletHole::onStart() {
    object().setLocalScale(Vector3(chance().range(0.75f, 1.5f)));
    if (BulletHoleDecal && RandomYRotation) {
        Vector3 turned = BulletHoleDecal->localEulerAngles();
        // The random turn is about z, despite the name of the field.
        BulletHoleDecal->setLocalEulerAngles({turned.x, turned.y, chance().range(0.0f, 90.0f)});
    }
    // At half speed the sound plays at half pitch.
    if (auto* sound = object().get<AudioSource>()) sound->pitch = world().clock.scale;
    callAfter(DestroyTime, [this] { DestroySelf(); });
}
void BulletHole::DestroySelf() {
    object().setParent(nullptr);
    object().destroy();
}
// What is stretched would stretch the mark, too.
void BulletHole::TryAttachTo(Collider* col) {
    if (!BulletHoleDecal || !col) return;
    Vector3 scale = col->object().localScale();
    // A scale of (1, 1, 2) is uneven. Such an object doesn't become the parent: if static, the
    // mark stays for `DestroyTime`; if not, it goes after 0.1 s, because it couldn't move along.
    bool isEven = scale.x == scale.y && scale.x == scale.z;
    if (isEven) BulletHoleDecal->setParent(&col->object());
    // Once attached, the decal is no longer below this object and needs its own timer.
    BulletHoleDecal->destroyAfter(isEven || col->object().isStatic ? DestroyTime : 0.1f);
}

// --- and what fires it

SceneObject* ProjectileLauncher::ShootProjectile(float projectileForce) {
    if (!MuzzleTransform || !ProjectileObject) return nullptr;
    Pose muzzle = MuzzleTransform->pose();
    SceneObject& shot = ProjectileObject->instantiate(world(), nullptr, &muzzle);
    // The body may be on a child. A force of 15 adds 15 m/s whatever the mass.
    if (Body* body = shot.inChildren<Body>()) body->addForce(MuzzleTransform->forward() * projectileForce, ForceMode::VelocityChange);
    if (LaunchSound) VRUtils::Instance().PlaySpatialClipAt(LaunchSound, shot.position(), 1);
    if (LaunchParticles) LaunchParticles->play();
    return &shot;
}

}

using namespace Hestan;
DESCRIBE(Hestan::Projectile, Component) {
    field<&Self::HitFXPrefab>("HitFXPrefab");
    field<&Self::Damage>("Damage");
    field<&Self::AddRigidForce>("AddRigidForce");
    field<&Self::ValidLayers>("ValidLayers");
    field<&Self::StickToObject>("StickToObject");
    field<&Self::MinForceHit>("MinForceHit");
    event<&Self::onDealtDamageEvent>("onDealtDamageEvent");
}
DESCRIBE(Hestan::BulletHole, Component) {
    field<&Self::BulletHoleDecal>("BulletHoleDecal");
    field<&Self::RandomYRotation>("RandomYRotation");
    field<&Self::DestroyTime>("DestroyTime");
}
DESCRIBE(Hestan::ProjectileLauncher, Component) {
    field<&Self::ProjectileObject>("ProjectileObject");
    field<&Self::ProjectileForce>("ProjectileForce");
    field<&Self::LaunchSound>("LaunchSound");
    field<&Self::LaunchParticles>("LaunchParticles");
    field<&Self::MuzzleTransform>("MuzzleTransform");
    // Both overloads share one name and differ in their arguments; without one, `ProjectileForce`
    // is used.
    method<Args<>::of(&Self::ShootProjectile)>("ShootProjectile");
    method<Args<float>::of(&Self::ShootProjectile)>("ShootProjectile");
    method<&Self::SetForce>("SetForce");
}
