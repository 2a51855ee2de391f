/*
 * Launches projectiles and handles their hits. A contact passes the speed check, then creates the
 * effect and the push, then deals damage, and finally destroys the projectile unless it sticks. A
 * projectile fired in slow motion can instead end as a ray: once time runs normally again, it hits
 * what lies ahead and disappears. Effects and damage can run other code, so the projectile checks
 * between these stages whether it still exists.
 */
#include "game/weapons/projectile.h"

#include "game/base/vr_utils.h"
#include "game/mechanisms/bullet_hole.h"
#include "game/mechanisms/damageable.h"

using namespace engine;

namespace Hestan {

Damageable* damageableOf(Collider& hit) {
    auto* own = hit.object().get<Damageable>();
    // The collider's own `Damageable` takes precedence, so a part of a body can take damage
    // separately from the whole.
    return own || !hit.body() ? own : hit.body()->object().get<Damageable>();
}

void showHit(Template* effect, const Vector3& position, const Quaternion& rotation, Collider* hit) {
    if (!effect) return;
    Pose pose{position, rotation};
    if (auto* hole = effect->instantiate(World::current(), nullptr, &pose).get<BulletHole>()) hole->TryAttachTo(hit);
}

void Projectile::onStep() {
    if (rigid) velocityBeforeStep = rigid->velocity();
}

void Projectile::OnCollisionEvent(const Contact& collision) {
    if (isBeingDestroyed() || !collision.collider || collision.collider->isTrigger() || collision.points.empty())
        return;
    // Only motion along the projectile's own z axis counts, in either direction, so one that
    // merely slides sideways over a surface does nothing. Without a body there is no speed to
    // compare, and each contact counts.
    bool isTooSlow =
        rigid && MinForceHit != 0 && std::abs(object().directionToLocal(velocityBeforeStep).z) < MinForceHit;
    if (isTooSlow) return;
    // Held as a reference, because the effect or the push may lead to the collider's destruction
    // before the damage is dealt.
    Ref<Collider> hit = collision.collider;
    Vector3 point = collision.points[0].position, normal = collision.points[0].normal;
    DoHitFX(point, fromTo(forward, normal), hit);
    if (!isAlive()) return;
    if (auto* victim = hit ? damageableOf(*hit) : nullptr) {
        victim->DealDamage(Damage, &point, &normal, true, &object(), &hit->object());
        if (isAlive()) onDealtDamageEvent.raise();
    }
    if (isAlive() && !StickToObject) object().destroy();
}

void Projectile::DoHitFX(const Vector3& position, const Quaternion& rotation, Collider* col) {
    showHit(HitFXPrefab, position, rotation, col);
    if (Body* struck = col ? col->body() : nullptr)
        struck->addForceAt(object().forward() * AddRigidForce, position, ForceMode::VelocityChange);
}

void Projectile::MarkAsRaycastBullet() {
    // Repeated calls start only one routine, since the flag stays set until the ray is cast.
    if (!std::exchange(isRaycastBullet, true)) start(hitAfterSlowMotion());
}
Routine Projectile::hitAfterSlowMotion() {
    // A projectile that hits something during slow motion is being destroyed by then, which ends
    // the loop without a ray.
    for (; isRaycastBullet && !isBeingDestroyed(); co_await frameEnd())
        if (world().clock.scale >= 1) DoRayCastProjectile();
}

void Projectile::DoRayCastProjectile() {
    // Disable the projectile's colliders, so that the ray doesn't hit the projectile itself.
    for (Collider* own : object().allInChildren<Collider>()) own->setEnabled(false);
    Hit hit = physics().ray(object().position(), object().forward(), 25, ValidLayers, Triggers::Ignore);
    if (hit) DoHitFX(hit.point, fromTo(forward, hit.normal), hit.collider);
    isRaycastBullet = false;
    // The projectile ends here even if the ray found nothing within 25 m.
    object().destroy();
}

SceneObject* ProjectileLauncher::ShootProjectile(float projectileForce) {
    if (!MuzzleTransform || !ProjectileObject) return nullptr;
    Pose muzzle = MuzzleTransform->pose();
    SceneObject& shot = ProjectileObject->instantiate(world(), nullptr, &muzzle);
    // The body may sit on a child of the template, so it is searched for below the new object too.
    if (auto* body = shot.inChildren<Body>())
        body->addForce(MuzzleTransform->forward() * projectileForce, ForceMode::VelocityChange);
    VRUtils::Instance().PlaySpatialClipAt(LaunchSound, shot.position(), 1);
    if (LaunchParticles) LaunchParticles->play();
    return &shot;
}

}

using namespace Hestan;
DESCRIBE(Hestan::Projectile, Component) {
    FIELDS(HitFXPrefab, Damage, AddRigidForce, ValidLayers, StickToObject, MinForceHit);
    EVENTS(onDealtDamageEvent);
}
DESCRIBE(Hestan::ProjectileLauncher, Component) {
    FIELDS(ProjectileObject, ProjectileForce, LaunchSound, LaunchParticles, MuzzleTransform);
    // Both overloads share one name, so content can connect an event without a value or one that
    // supplies the force.
    method<Args<>::of(&Self::ShootProjectile)>("ShootProjectile");
    method<Args<float>::of(&Self::ShootProjectile)>("ShootProjectile");
    METHODS(SetForce, GetInitialProjectileForce);
}
