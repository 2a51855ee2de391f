/*
 * Injects a potion the way a pistol fires a round. Events of the snap zone attach and detach the
 * bottle, which switches `bEmptyAmmo`; `Shoot` then checks the chamber and the slide, casts a ray
 * from the muzzle, hands the result to the Lua callbacks and finally empties the bottle. The
 * needle works apart from this: its trigger collects the limbs it touches, and a script call fixes
 * the syringe to the latest one or releases it. The particle component tints the spray, and the
 * descriptions at the end expose all three to scripts.
 */
#include "game/props/syringe.h"

#include "game/base/call_if_set.h"
#include "game/base/layers.h"
#include "game/grab/grabber.h"
#include "game/scripts/game_utility.h"
#include "game/weapons/weapon_slide.h"

using namespace engine;
using Hestan::Grabbable;

void SyringeControll::onCreate() {
    RaycastWeapon::onCreate();
    if (!potionSnapZone) return;
    potionSnapZone->CheckCanSnap.add(*this, &SyringeControll::CheckGrabbableIsPotion);
    potionSnapZone->OnSnapEvent.add(*this, &SyringeControll::AttachBottle);
    potionSnapZone->OnDetachEvent.add(*this, &SyringeControll::DetachBottle);
}

void SyringeControll::onStart() {
    RaycastWeapon::onStart();
    if (!punctureController) punctureController = object().get<PunctureController>();
    if (punctureController) punctureController->OnBreakEvent.add(*this, &SyringeControll::OnPunctureBreak);
    if (emptyTip) emptyTip->setActive(false);
}

// --- the bottle

bool SyringeControll::CheckGrabbableIsPotion(Grabbable* item) { return item && item->object().get<PotionBottle>(); }
void SyringeControll::AttachBottle(Grabbable* item) {
    bottle = item ? item->object().get<PotionBottle>() : nullptr;
    isBottleIn = bool(bottle);
    if (!bottle) return;
    OnAttachedAmmo();
    bottle->OnAttachSyringe(this);
}

// Keeps the reference to the bottle, so `HeldBottle` still returns it after a removal;
// `bEmptyAmmo` is what tells that nothing is attached. The reference is null when `Shoot` calls
// this for a destroyed bottle.
void SyringeControll::DetachBottle(Grabbable*) {
    isBottleIn = false;
    OnDetachedAmmo();
    if (bottle) bottle->OnDetachSyringe(this);
}

// --- an injection

void SyringeControll::playAudio(Sound sound) { callIfSet(luaFunctionPlayerAudio, luaObject, int(sound)); }

void SyringeControll::Shoot() {
    if (isBottleIn && !bottle) DetachBottle(nullptr); // the zone doesn't report that the bottle was destroyed
    if (!BulletInChamber && MustChamberRounds) {
        playedEmptySound = true;
        return playAudio(Sound::Empty);
    }
    if (ws && ws->LockedBack) return playAudio(Sound::Locked);
    playAudio(Sound::Shot);
    // The script callbacks can destroy the syringe, so its members may be used after such a call
    // only if it is still alive.
    if (!isAlive()) return;
    // Comes before `OnFire`, so the scripts handle the hit while the bottle still has its liquid.
    inject();
    if (!isAlive()) return;
    ApplyRecoil();
    loadNext();
    OnFire();
    if (!isAlive()) return;
    lastShotTime = world().clock.time;
    stopShot();
    if (!AutoChamberRounds && isActive()) shotRoutine = start(doMuzzleFlash());
}

void SyringeControll::inject() {
    if (bEmptyAmmo) {
        if (isActive()) start(ShowEmptyTip());
        return void(callIfSet(luaOnShootNoPlug, luaObject));
    }
    // An inserted needle follows the limb only at the end of the frame. The ray from its old position can miss the
    // limb.
    if (auto* joint = object().get<FixJoint>()) joint->followTarget();
    // Stays empty without a muzzle, which the scripts see as a miss. A miss and a missing bottle
    // call the same function, `luaOnShootNoPlug`.
    Hit hit;
    if (MuzzlePointTransform)
        hit = physics().ray(MuzzlePointTransform->position(), MuzzlePointTransform->forward(), MaxRange, ValidLayers,
                            Triggers::Ignore);
    if (hit) callIfSet(luaFunctionOnRaycastHit, luaObject, toValue(hit));
    else callIfSet(luaOnShootNoPlug, luaObject);
}

void SyringeControll::OnFire() {
    if (bEmptyAmmo || !bottle) return; // a removed bottle keeps its liquid
    if (auto* liquid = bottle->object().inChildren<FluidFillController>()) liquid->ClearLiquid();
}

void SyringeControll::ApplyRecoil() {
    // Compares the squared length: a force of 0.001 gives 1e-6 and passes, one of 0.000001 gives
    // 1e-12 and is ignored.
    if (!weaponRigid || lengthSquared(RecoilForce) < 1e-10f) return;
    if (MuzzlePointTransform) RaycastWeapon::ApplyRecoil();
    else if (grab) grab->RequestSpringTime(RecoilDuration);
}

// Blinks `tipTimes` times, half of each span on and half off: 3 times with a span of 1 second
// takes 3 seconds. Further attempts during that time don't start a second blink.
Routine SyringeControll::ShowEmptyTip() {
    if (bPlayEmptyTipIng) co_return;
    // Hides the tip at the end, even if the routine is stopped.
    struct Blinking {
        explicit Blinking(SyringeControll& of) : of(of) { of.bPlayEmptyTipIng = true; }
        // Also runs when the routine is destroyed while it waits. By then the syringe may be gone,
        // which is why `of` is a `Ref` and is tested first.
        ~Blinking() {
            if (!of) return;
            of->bPlayEmptyTipIng = false;
            show(false);
        }
        void show(bool shown) {
            if (of->emptyTip && !of->emptyTip->isBeingDestroyed()) of->emptyTip->setActive(shown);
        }
        Ref<SyringeControll> of;
    } blinking(*this);
    for (int i = 0; i < tipTimes; ++i) {
        blinking.show(true);
        co_await seconds(tipSpanSecond * 0.5f);
        blinking.show(false);
        co_await seconds(tipSpanSecond * 0.5f);
    }
}

// --- methods for the scripts

void SyringeControll::onSyringGrab() {
    // Forces and gravity don't move a kinematic body; `setLoose` ends this state.
    if (weaponRigid) weaponRigid->setKinematic(true);
}

void SyringeControll::setLoose() {
    if (!weaponRigid) return;
    weaponRigid->setKinematic(false);
    weaponRigid->setUsesGravity(true);
}

bool SyringeControll::onSyringRelease() {
    setLoose();
    return false;
}

void SyringeControll::OnPunctureBreak(Transform* part) {
    if (!part || !hitNpcTr || !bruise) return;
    // Looks for the skin within a distance of 0.2 along the needle; without a hit there is no
    // bruise. The bruise gets the direction of the ray as its normal, not that of the surface.
    Hit hit = physics().ray(hitNpcTr->position(), hitNpcTr->forward(), 0.2f, ValidLayers);
    if (hit) bruise(*part, hit.point, hitNpcTr->forward(), HitRadio, HitIndentity);
}

void SyringeControll::onNpcGone() {
    setLoose();
    if (punctureController) punctureController->ForceReleasePuncture();
    if (isAlive() && grab) grab->RemoteGrabbable = true;
}

// --- the needle

static bool isLimb(const Collider& collider) { return collider.object().layer() == layers::ragdoll; }

void SyringeNeedle::onStart() {
    syringGrab = syringeControll ? syringeControll->object().get<Grabbable>() : object().inParents<Grabbable>();
    if (syringGrab) syringGrab->OnPullOffEvent.add(*this, &SyringeNeedle::onSyringPutOff);
}

void SyringeNeedle::onTriggerEnter(Collider& collider) {
    if (!isLimb(collider)) return;
    touchedLimbs.emplace_back(collider);
    ++triggerTimes;
}

void SyringeNeedle::onTriggerExit(Collider& collider) {
    if (!isLimb(collider)) return;
    // The count follows the trigger events alone, while the list can also be cleared by a release.
    // The two may therefore differ.
    --triggerTimes;
    std::erase(touchedLimbs, &collider);
}

// Keeps three things in step: a fixed syringe can't be grabbed remotely and its spring object is
// inactive; a free one has both enabled.
void SyringeNeedle::setFree(bool free) {
    isFixed = !free;
    if (syringGrab) syringGrab->RemoteGrabbable = free;
    if (syringNeddleSpring) syringNeddleSpring->setActive(free);
}

void SyringeNeedle::FixJoinTheTrigger() {
    // Limbs destroyed while touched leave null references. They must go before the test below, or
    // `back()` could yield a null one.
    std::erase(touchedLimbs, nullptr);
    if (touchedLimbs.empty() || !syringGrab) return;
    SceneObject &limb = touchedLimbs.back()->object(), &syringe = syringGrab->object();
    syringe.setParent(&limb);
    syringGrab->AttachToGrabbable(&limb, Hestan::ControllerHand::None, 1, true, nullptr, PunctureType::Npc);
    syringGrab->UpdateOriginalParent(&limb);
    setFree(false);
    // Makes sure that the limb is the parent in the end, whatever the calls above did;
    // `onSyringPutOff` compares against it.
    syringe.setParent(&limb);
}

void SyringeNeedle::ReleaseFixJoinTheTrigger() {
    // `triggerTimes` stays as it is, because the exits still to come will lower it. With the
    // needle in one limb, `bCanPluginNpc` remains true after a release, but `FixJoinTheTrigger`
    // does nothing until the needle enters a limb again.
    touchedLimbs.clear();
    // Detach the syringe; otherwise its joint would keep it on the limb.
    if (syringGrab && isFixed) syringGrab->DetachFromGrabbable(true);
    if (!isAlive()) return;
    if (syringGrab) syringGrab->object().setParent(nullptr);
    setFree(true);
}

void SyringeNeedle::onSyringPutOff(Grabbable* limb) {
    SceneObject& syringe = syringGrab->object();
    // Detach the syringe; otherwise it would disappear with the patient.
    if (isFixed && limb && syringe.parent() == &limb->object()) syringe.setParent(nullptr);
    // Must come last, since it clears `isFixed`, which the test above reads. A parent other than
    // the limb is left alone.
    setFree(true);
}

// --- the potion's colour

void SyringPotionParticle::onStart() {
    particleRenderer = object().get<ParticleEffect>();
    if (!particleRenderer) return logError("未找到粒子渲染器组件");
    if (bHasColor) ChangeFillColor(setColor);
}

void SyringPotionParticle::ChangeFillColor(Color color) {
    // Before `onStart` has found the effect, a colour is just remembered, and a later request
    // replaces an earlier one.
    if (!particleRenderer) {
        setColor = color;
        bHasColor = true;
        return;
    }
    // Tints a copy, because other effects may use the same shared material and would change colour
    // too.
    Keep<Material> tinted = GameUtility::CloneMaterial(particleRenderer->sharedMaterial());
    if (!tinted) return;
    tinted->setColor(fillColorProperty, color);
    tinted->setFloat(fillColorIntensityProperty, 1.7f);
    particleRenderer->setSharedMaterial(tinted);
}

void SyringPotionParticle::ChangeFillColor(const std::string& hex) {
    // Text that can't be parsed as a colour leaves the current one unchanged.
    if (Color color; parseColor("#" + hex, color)) ChangeFillColor(color);
}

DESCRIBE(SyringeControll, Hestan::RaycastWeapon) {
    FIELDS(emptyTip, tipTimes, tipSpanSecond);
    field<&Self::HitFXPrefab>("HitFXTemplate");
    FIELDS(potionSnapZone);
    // Visible to scripts but not stored: the attach and detach handlers set it while the game
    // runs.
    field<&Self::bEmptyAmmo>("bEmptyAmmo").isStored = false;
    FIELDS(hitNpcTr, HitRadio, HitIndentity, luaObject, luaFunctionOnRaycastHit, luaFunctionPlayerAudio,
           luaOnShootNoPlug);
    PROPERTIES(PotionSnapZone, HeldBottle, HoldingBottle, bPlug);
    METHODS(OnTrigger, CheckReloadInput, ApplyRecoil, OnAttachedAmmo, OnDetachedAmmo, RemoveBullet, OnWeaponCharged,
            OnFire, onSyringGrab, onNpcGone, OnPunctureBreak, onSyringRelease, GetPotionParticlePointer);
}
DESCRIBE(SyringeNeedle, Component) {
    FIELDS(syringeControll, syringNeddleSpring);
    PROPERTIES(bPluginNpc, bCanPluginNpc);
    METHODS(FixJoinTheTrigger, ReleaseFixJoinTheTrigger);
}
DESCRIBE(SyringPotionParticle, Component) {
    FIELDS(fillColorProperty, fillColorIntensityProperty);
    // Both overloads share one name, so scripts can pass either a colour or a hex string.
    method<Args<Color>::of(&Self::ChangeFillColor)>("ChangeFillColor");
    method<Args<const std::string&>::of(&Self::ChangeFillColor)>("ChangeFillColor");
}
