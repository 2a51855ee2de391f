/*
 * Fires a held weapon and manages its rounds, chamber, slide and effects. The trigger value
 * arrives in `OnTrigger`, which calls `Shoot` when the pull is deep enough. A shot is a ray or a
 * projectile; then come recoil, loading of the next round, the event and the animation.
 * `BulletInChamber` is the round ready to fire, and `EmptyBulletInChamber` a spent casing that
 * waits for charging. Ammunition comes from a counter, from `Bullet` objects below the weapon, or
 * without limit. Events and damage may destroy the weapon, so `isAlive` is checked before it is
 * used further.
 */
#include "game/weapons/raycast_weapon.h"

#include "game/base/vr_utils.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/mechanisms/damageable.h"
#include "game/weapons/ammunition.h"
#include "game/weapons/magazine_slide.h"
#include "game/weapons/projectile.h"
#include "game/weapons/weapon_slide.h"

using namespace engine;

namespace Hestan {

void RaycastWeapon::onStart() {
    weaponRigid = object().get<Body>();
    showFlash(false);
    ws = object().inChildren<WeaponSlide>();
    updateChamberedBullet();
}

void RaycastWeapon::onDisable() { stopShot(); }

// --- trigger and buttons

void RaycastWeapon::OnTrigger(float triggerValue) {
    if (!isFromPrimaryHand()) return; // the other hand only steadies the weapon
    float pull = clamp01(triggerValue);
    if (TriggerTransform) TriggerTransform->setLocalEulerAngles({pull * 15, 0, 0});
    // Two thresholds keep a trembling finger from firing twice. After a shot at 0.8, a
    // semi-automatic weapon ignores 0.6 and another 0.8, until the pull has dropped to 0.5 or
    // less.
    if (pull <= 0.5f) {
        readyToShoot = true;
        playedEmptySound = false;
    }
    if (pull >= 0.75f && readyToShoot) {
        // An automatic weapon stays ready and tries to shoot at every call; `canShoot` then sets
        // the pace.
        readyToShoot = FiringMethod == FiringType::Automatic;
        Shoot();
        if (!isAlive()) return;
    }
    CheckReloadInput();
    if (isAlive()) updateChamberedBullet();
}

bool RaycastWeapon::isPressed(const std::vector<GrabbedControllerBinding>& controls) const {
    Grabber* hand = primaryHand();
    return hand && input && std::any_of(controls.begin(), controls.end(), [&](auto binding) {
               return input->GetGrabbedControllerBinding(binding, hand->HandSide);
           });
}

void RaycastWeapon::CheckReloadInput() {
    if (isPressed(ReleaseSlideInput)) UnlockSlide();
    if (isAlive() && isPressed(EjectInput)) EjectMagazine();
    if (isAlive() && ReloadMethod == ReloadType::InternalAmmo && isPressed(ReloadInput)) Reload();
}

void RaycastWeapon::UnlockSlide() {
    if (ws) ws->UnlockBack();
}
void RaycastWeapon::EjectMagazine() {
    // The socket is looked up at each call, so it may be added or replaced at runtime.
    if (auto* socket = object().inChildren<MagazineSlide>()) socket->EjectMagazine();
}

// Vibrates the controller, so that the player feels what the weapon did.
void RaycastWeapon::vibrate(float amplitude, float duration) {
    // Without a primary hand, the hand in `thisGrabber` feels the pulse instead.
    Grabber* hand = primaryHand() ? primaryHand() : thisGrabber.get();
    if (hand && input) input->VibrateController(0.1f, amplitude, duration, hand->HandSide);
}

// --- a shot

void RaycastWeapon::Shoot() {
    if (!canShoot()) return;
    VRUtils::Instance().PlaySpatialClipAt(GunShotSound, object().position(), GunShotVolume);
    vibrate(0.2f, 0.1f);
    // In slow motion a projectile makes the flight visible. Without a prefab, the weapon falls
    // back to the ray there.
    bool usesProjectile =
        AlwaysFireProjectile || (FireProjectileInSlowMo && ProjectilePrefab && world().clock.scale < 1);
    usesProjectile ? fireProjectile() : fireRay();
    if (!isAlive()) return;
    ApplyRecoil();
    // The next round is loaded before the event and the animation, so that listeners find the new
    // chamber state, and the animation knows whether the slide has to stay back.
    loadNext();
    lastShotTime = world().clock.time;
    onShootEvent.raise();
    if (!isAlive() || !isActive()) return;
    // An animation of the previous shot that still runs is ended first, otherwise two routines
    // would move the slide at once.
    stopShot();
    shotRoutine = start(AutoChamberRounds ? animateSlideAndEject() : doMuzzleFlash());
}

bool RaycastWeapon::canShoot() {
    // Both rates are the shortest time between shots, not shots per second: a value of 0.2 allows
    // at most five shots a second.
    float interval = world().clock.scale < 1 ? SlowMoRateOfFire : FiringRate;
    double now = world().clock.time;
    if (now - std::max(lastShotTime, lastClickTime) < interval) return false; // an empty weapon clicks at the same rate
    if (!BulletInChamber && MustChamberRounds) {
        // One pull clicks only once, because the flag is cleared only when `OnTrigger` sees the
        // trigger released.
        if (!std::exchange(playedEmptySound, true)) clickEmpty();
        return false;
    }
    if (!ws || !ws->LockedBack) return true;
    clickEmpty();
    return false;
}

void RaycastWeapon::clickEmpty() {
    // An automatic weapon calls this repeatedly while the trigger is held, so the click has to
    // count for the interval. A semi-automatic one needs a new pull anyway.
    if (FiringMethod == FiringType::Automatic) lastClickTime = world().clock.time;
    VRUtils::Instance().PlaySpatialClipAt(EmptySound, object().position(), EmptySoundVolume, 0.5f);
    vibrate(0.05f, 0.03f);
}

void RaycastWeapon::fireProjectile() {
    if (!ProjectilePrefab || !MuzzlePointTransform) return;
    Pose muzzle = MuzzlePointTransform->pose();
    SceneObject& shot = ProjectilePrefab->instantiate(world(), nullptr, &muzzle);
    // The projectile appears at the muzzle, where it could otherwise collide with the weapon
    // itself.
    if (grab) grab->IgnoreCollisions(&shot, true);
    if (auto* body = shot.inChildren<Body>())
        body->addForce(MuzzlePointTransform->forward() * ShotForce, ForceMode::VelocityChange);
    // A projectile that exists only because of slow motion turns into a ray when time runs
    // normally again. With `AlwaysFireProjectile` it flies on as a body.
    if (auto* projectile = shot.get<Projectile>(); projectile && !AlwaysFireProjectile)
        projectile->MarkAsRaycastBullet();
    // Removes a projectile that never hits anything.
    shot.destroyAfter(20);
}

void RaycastWeapon::fireRay() {
    if (!MuzzlePointTransform) return;
    Hit hit = physics().ray(MuzzlePointTransform->position(), MuzzlePointTransform->forward(), MaxRange, ValidLayers,
                            Triggers::Ignore);
    if (hit) OnRaycastHit(hit);
}

void RaycastWeapon::OnRaycastHit(const Hit& hit) {
    ApplyParticleFX(hit.point, fromTo(forward, hit.normal), hit.collider);
    // The push comes before the damage, because the damage may destroy the struck object.
    if (Body* struck = hit.body(); struck && MuzzlePointTransform)
        struck->addForceAt(MuzzlePointTransform->forward() * BulletImpactForce, hit.point);
    if (Damageable* victim = hit.collider ? damageableOf(*hit.collider) : nullptr) {
        victim->DealDamage(Damage, &hit.point, &hit.normal, true, &object(), hit.object());
        if (isAlive()) onDealtDamageEvent.raise(Damage);
    }
    if (isAlive()) onRaycastHitEvent.raise(hit);
}

void RaycastWeapon::ApplyParticleFX(const Vector3& position, const Quaternion& rotation, Collider* attachTo) {
    showHit(HitFXPrefab, position, rotation, attachTo);
}

void RaycastWeapon::ApplyRecoil() {
    // The limit applies to the squared length, so recoil vectors shorter than 0.00001 count as
    // none.
    if (!weaponRigid || !MuzzlePointTransform || lengthSquared(RecoilForce) < 1e-10f) return;
    if (grab) grab->RequestSpringTime(RecoilDuration);
    // The recoil is given in the muzzle's space and acts at the muzzle, not at the centre of mass,
    // so it can turn the weapon as well as push it.
    weaponRigid->addForceAt(MuzzlePointTransform->directionToWorld(RecoilForce), MuzzlePointTransform->position(),
                            ForceMode::VelocityChange);
}

// --- rounds

// Returns the `Bullet`s at or below the weapon that weren't fired yet.
static std::vector<Bullet*> roundsOf(const SceneObject& weapon) {
    auto rounds = weapon.allInChildren<Bullet>();
    // A destroyed round can still be found below the weapon for a while. Without this filter it
    // would be counted, and could be loaded a second time.
    std::erase_if(rounds, [](Bullet* round) {
        return !round->isActive() || round->isBeingDestroyed() || round->object().isBeingDestroyed();
    });
    return rounds;
}

int RaycastWeapon::GetBulletCount() {
    if (ReloadMethod == ReloadType::InfiniteAmmo) return 9999;
    if (ReloadMethod == ReloadType::InternalAmmo) return int(InternalAmmo);
    return int(roundsOf(object()).size());
}

void RaycastWeapon::RemoveBullet() {
    if (ReloadMethod == ReloadType::InfiniteAmmo) return;
    if (ReloadMethod == ReloadType::InternalAmmo) --InternalAmmo;
    else if (auto rounds = roundsOf(object()); !rounds.empty()) rounds[0]->object().destroy();
    updateChamberedBullet();
}

void RaycastWeapon::chamberRound() {
    // Counts before it removes: with one round left, the chamber is filled and the count drops to
    // 0, and the next call leaves the chamber empty.
    BulletInChamber = GetBulletCount() > 0;
    if (BulletInChamber) RemoveBullet();
}

void RaycastWeapon::loadNext() {
    BulletInChamber = false;
    if (AutoChamberRounds) chamberRound();
    else EmptyBulletInChamber = true;
    if (BulletInChamber) return;
    // Reached only with an empty chamber. The flag also tells the running animation to leave the
    // slide at the back.
    slideForcedBack = ForceSlideBackOnLastShot;
    if (slideForcedBack && ws) ws->LockBack();
}

void RaycastWeapon::OnWeaponCharged(bool allowCasingEject) {
    // The old content has to leave before `chamberRound` overwrites the state. Charging with a
    // live round in the chamber therefore uses that round up: it is ejected as a casing and the
    // next one takes its place.
    if (allowCasingEject && (BulletInChamber || EmptyBulletInChamber)) {
        ejectCasing();
        if (!BulletInChamber) EmptyBulletInChamber = false;
    }
    chamberRound();
    slideForcedBack = false;
    vibrate(0.1f, 0.05f);
    onWeaponChargedEvent.raise();
    if (isAlive()) updateChamberedBullet();
}

void RaycastWeapon::OnAttachedAmmo() {
    updateChamberedBullet();
    vibrate(0.15f, 0.08f);
    onAttachedAmmoEvent.raise();
}

void RaycastWeapon::OnDetachedAmmo() {
    updateChamberedBullet();
    onDetachedAmmoEvent.raise();
}
void RaycastWeapon::updateChamberedBullet() {
    bool isVisible = BulletInChamber || EmptyBulletInChamber;
    // This runs at every trigger update, so the object is switched only when its visibility really
    // changes.
    if (ChamberedBullet && ChamberedBullet->isActiveSelf() != isVisible) ChamberedBullet->setActive(isVisible);
}

void RaycastWeapon::ejectCasing() {
    if (!BulletCasingPrefab || !EjectPointTransform) return;
    Pose port = EjectPointTransform->pose();
    SceneObject& casing = BulletCasingPrefab->instantiate(world(), nullptr, &port);
    // The casing appears inside or close to the weapon and would otherwise bounce off it.
    if (grab) grab->IgnoreCollisions(&casing, true);
    if (auto* body = casing.inChildren<Body>())
        body->addForce(body->object().right() * BulletCasingForce, ForceMode::VelocityChange);
    casing.destroyAfter(5);
}

// --- muzzle flash and slide

void RaycastWeapon::showFlash(bool shown) {
    if (MuzzleFlashObject) MuzzleFlashObject->setActive(shown);
}

void RaycastWeapon::randomizeMuzzleFlashScaleRotation() {
    if (!MuzzleFlashObject) return;
    MuzzleFlashObject->setLocalScale(Vector3(chance().range(0.75f, 1.5f)));
    MuzzleFlashObject->setLocalEulerAngles({0, 0, chance().range(0.0f, 90.0f)});
}

void RaycastWeapon::stopShot() {
    if (!shotRoutine) return;
    // If the weapon is still active, the slide stays where it is, and the next animation continues
    // from there.
    if (slideZ != 0 && !isActive() && !slideForcedBack) placeSlide(0); // deactivated in the middle of a shot
    std::exchange(shotRoutine, nullptr)->stop();
    showFlash(false);
}

// With a `WeaponSlide`, the position stops 0.001 before the rear stop: if `MinLocalZ` is -0.03, a
// target of -0.03 becomes -0.029.
void RaycastWeapon::placeSlide(float z) {
    slideZ = z;
    if (!SlideTransform) return;
    // A shot doesn't move the slide to its rear stop, where it would eject the round and load another.
    if (ws && &ws->object() == SlideTransform) ws->place({0, 0, std::max(z, ws->MinLocalZ + 0.001f)});
    else SlideTransform->setLocalPosition({0, 0, z});
}

// Returns true once the slide is within `minSlideDistance` of the target, so the callers place it
// exactly afterwards. At a `slideSpeed` of 1, a frame of 0.01 s moves it by 0.01.
bool RaycastWeapon::moveSlide(float to) {
    placeSlide(moveTowards(slideZ, to, world().clock.frameTime * slideSpeed));
    return std::abs(slideZ - to) <= minSlideDistance;
}

Routine RaycastWeapon::doMuzzleFlash() {
    showFlash(true);
    co_await seconds(0.05f);
    // The flash changes its size and angle halfway through its 0.1 s, so that it seems to flicker.
    randomizeMuzzleFlashScaleRotation();
    co_await seconds(0.05f);
    showFlash(false);
}

Routine RaycastWeapon::animateSlideAndEject() {
    showFlash(true);
    // Starts at the slide's actual position, because a previous shot may have been stopped halfway
    // or a hand may have moved the slide.
    slideZ = SlideTransform ? SlideTransform->localPosition().z : 0;
    bool isBack = !SlideTransform || moveSlide(SlideDistance);
    randomizeMuzzleFlashScaleRotation();
    co_await frameEnd();
    showFlash(false); // after two frames at most; a longer flash would look frozen
    if (!isBack) {
        moveSlide(SlideDistance);
        co_await frameEnd();
    }
    // The slide gets at most two moves backwards and is then put at the end, so even a slow
    // `slideSpeed` doesn't delay the casing.
    placeSlide(SlideDistance);
    ejectCasing();
    co_await frameEnd();
    // After the last round the slide stays back, until `OnWeaponCharged` clears the flag.
    if (slideForcedBack || !SlideTransform) co_return;
    while (!moveSlide(0)) co_await frameEnd();
    placeSlide(0);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::FiringType, Semi, Automatic);
DESCRIBE_ENUM(Hestan::ReloadType, InfiniteAmmo, ManualClip, InternalAmmo);
DESCRIBE(Hestan::RaycastWeapon, Hestan::GrabbableEvents) {
    // The two chamber states are among the fields, so content can provide a weapon that is already
    // loaded; `onStart` then shows the round.
    FIELDS(MaxRange, Damage, FiringMethod, ReloadMethod, FiringRate, BulletImpactForce, InternalAmmo, MaxInternalAmmo,
           AutoChamberRounds, MustChamberRounds, AlwaysFireProjectile, FireProjectileInSlowMo, SlowMoRateOfFire,
           ShotForce, BulletCasingForce, RecoilForce, RecoilDuration, ValidLayers, TriggerTransform, SlideTransform,
           MuzzlePointTransform, EjectPointTransform, ChamberedBullet, MuzzleFlashObject, BulletCasingPrefab,
           ProjectilePrefab, HitFXPrefab, GunShotSound, GunShotVolume, EmptySound, EmptySoundVolume, SlideDistance,
           ForceSlideBackOnLastShot, slideSpeed, minSlideDistance, EjectInput, ReleaseSlideInput, ReloadInput,
           BulletInChamber, EmptyBulletInChamber);
    EVENTS(onShootEvent, onAttachedAmmoEvent, onDetachedAmmoEvent, onWeaponChargedEvent, onDealtDamageEvent,
           onRaycastHitEvent);
    METHODS(Shoot, Reload, EjectMagazine, UnlockSlide, GetBulletCount);
}
