#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"
#include "game/grab/grabbable.h"
#include "game/weapons/ammo_listener.h"

namespace Hestan {

class WeaponSlide;

enum class FiringType { Semi, Automatic };                        // one shot a pull; or one after the other
enum class ReloadType { InfiniteAmmo, ManualClip, InternalAmmo }; // rounds without end; `Bullet`s below it; a counter

using RaycastHitEvent = engine::Event<const engine::Hit&>;

// A pistol, a rifle, a toy: turns the pull of the hand that holds it into shots. What it hits, it hits at once; while
// time runs slowly, and where it is told so, it fires things that fly.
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
    bool MustChamberRounds = false; // else it fires with an empty chamber, too
    bool AlwaysFireProjectile = false, FireProjectileInSlowMo = true;
    float SlowMoRateOfFire = 0.3f;  // seconds between two shots while time runs slowly
    float ShotForce = 10;           // metres a second of what flies
    float BulletCasingForce = 3;    // metres a second to its right
    engine::Vector3 RecoilForce{0}; // metres a second, as the muzzle sees it
    float RecoilDuration = 0.3f;    // seconds for which the hand gives way
    uint32_t ValidLayers = engine::defaultLayers;
    engine::Ref<Transform> TriggerTransform, SlideTransform, MuzzlePointTransform, EjectPointTransform, ChamberedBullet,
        MuzzleFlashObject;
    engine::Keep<engine::Template> BulletCasingPrefab, ProjectilePrefab, HitFXPrefab;
    engine::Keep<engine::AudioClip> GunShotSound, EmptySound;
    float GunShotVolume = 0.75f, EmptySoundVolume = 1;
    float SlideDistance = -0.028f; // metres to which a shot throws the slide
    bool ForceSlideBackOnLastShot = true;
    float slideSpeed = 1;            // metres a second
    float minSlideDistance = 0.001f; // metres at which it has arrived
    std::vector<GrabbedControllerBinding> EjectInput{GrabbedControllerBinding::Button2Down},
        ReleaseSlideInput{GrabbedControllerBinding::Button1Down}, ReloadInput{GrabbedControllerBinding::Button2Down};
    bool BulletInChamber = false, EmptyBulletInChamber = false; // a round; or what is left of one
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
    virtual void OnWeaponCharged(bool allowCasingEject); // by its slide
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
    bool mayShoot();
    void clickDry();
    void feel(float amplitude, float duration);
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
