#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"
#include "game/grab/grabbable.h"
#include "game/weapons/ammo_listener.h"

namespace Hestan {

class WeaponSlide;

// Semi fires once per pull of the trigger, Automatic keeps firing.
enum class FiringType { Semi, Automatic };
// InfiniteAmmo never runs out, ManualClip counts the `Bullet`s at or below the weapon, InternalAmmo is a counter.
enum class ReloadType { InfiniteAmmo, ManualClip, InternalAmmo };

using RaycastHitEvent = engine::Event<const engine::Hit&>;

// A weapon that fires when its trigger is pulled. Shots hit at once; in slow motion, or with `AlwaysFireProjectile`,
// the weapon fires its `ProjectilePrefab`, if it has one.
class RaycastWeapon : public GrabbableEvents, public AmmoListener {
public:
    using Transform = engine::SceneObject;

    float MaxRange = 25; // metres
    float Damage = 25;
    FiringType FiringMethod = FiringType::Semi;
    ReloadType ReloadMethod = ReloadType::InfiniteAmmo;
    float FiringRate = 0.2f; // seconds between two shots
    double lastShotTime = 0;
    float BulletImpactForce = 1000; // newtons
    float InternalAmmo = 0, MaxInternalAmmo = 10;
    bool AutoChamberRounds = true;  // a shot loads the next round and moves the slide
    bool MustChamberRounds = false; // false: the weapon also fires with an empty chamber
    bool AlwaysFireProjectile = false, FireProjectileInSlowMo = true;
    float SlowMoRateOfFire = 0.3f;  // seconds between two shots while time runs slowly
    float ShotForce = 10;           // metres per second, of a projectile
    float BulletCasingForce = 3;    // metres per second, to the casing's right
    engine::Vector3 RecoilForce{0}; // metres per second, in the muzzle's space
    float RecoilDuration = 0.3f;    // seconds for which the hand yields to the recoil
    uint32_t ValidLayers = engine::defaultLayers;
    engine::Ref<Transform> TriggerTransform, SlideTransform, MuzzlePointTransform, EjectPointTransform, ChamberedBullet,
        MuzzleFlashObject;
    engine::Keep<engine::Template> BulletCasingPrefab, ProjectilePrefab, HitFXPrefab;
    engine::Keep<engine::AudioClip> GunShotSound, EmptySound;
    float GunShotVolume = 0.75f, EmptySoundVolume = 1;
    float SlideDistance = -0.028f; // local z in metres to which a shot moves the slide
    bool ForceSlideBackOnLastShot = true;
    float slideSpeed = 1;            // metres per second
    float minSlideDistance = 0.001f; // metres from its target at which the slide has arrived
    std::vector<GrabbedControllerBinding> EjectInput{GrabbedControllerBinding::Button2Down},
        ReleaseSlideInput{GrabbedControllerBinding::Button1Down}, ReloadInput{GrabbedControllerBinding::Button2Down};
    bool BulletInChamber = false;      // a live round
    bool EmptyBulletInChamber = false; // an empty casing
    engine::Event<> onShootEvent, onAttachedAmmoEvent, onDetachedAmmoEvent, onWeaponChargedEvent;
    FloatEvent onDealtDamageEvent;
    RaycastHitEvent onRaycastHitEvent;

    void OnTrigger(float triggerValue) override;
    virtual void CheckReloadInput();
    virtual void UnlockSlide();
    virtual void EjectMagazine();
    virtual void Shoot();
    virtual void ApplyRecoil();
    virtual void OnRaycastHit(const engine::Hit& hit);
    virtual void ApplyParticleFX(const engine::Vector3& position, const engine::Quaternion& rotation,
                                 engine::Collider* attachTo);
    void OnAttachedAmmo() override;
    void OnDetachedAmmo() override;
    virtual int GetBulletCount();
    virtual void RemoveBullet();
    virtual void Reload() { InternalAmmo = MaxInternalAmmo; }
    virtual void OnWeaponCharged(bool allowCasingEject); // called by the slide
    virtual void ejectCasing();
    virtual engine::Routine doMuzzleFlash();
    virtual engine::Routine animateSlideAndEject();
    void chamberRound();
    void updateChamberedBullet();

    void onStart() override;
    void onDisable() override;

protected:
    DESCRIBED;
    bool isPressed(const std::vector<GrabbedControllerBinding>& controls) const;
    bool canShoot();
    void clickEmpty();
    void vibrate(float amplitude, float duration);
    void fireRay();
    void fireProjectile();
    void loadNext();
    void stopShot();
    void showFlash(bool shown);
    void randomizeMuzzleFlashScaleRotation();
    void placeSlide(float z);
    bool moveSlide(float to);

    engine::Ref<engine::Body> weaponRigid;
    engine::Ref<WeaponSlide> ws;
    engine::RoutineHandle shotRoutine;
    bool slideForcedBack = false, readyToShoot = true, playedEmptySound = false;
    double lastClickTime = -1;
    float slideZ = 0;
};

}
