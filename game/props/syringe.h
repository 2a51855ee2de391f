#pragma once

#include "engine/graphics/particles.h"
#include "game/grab/snap_zone.h"
#include "game/props/potion_bottle.h"
#include "game/props/puncture.h"
#include "game/weapons/raycast_weapon.h"

// A syringe works like the toy pistols: a potion's bottle is its magazine, the trigger injects. What an injection does
// to whom, the scripts decide; the needle itself is a `PunctureController`.
class SyringeControll : public Hestan::RaycastWeapon {
public:
    using Script = engine::Keep<engine::Function>;
    enum class Sound { Locked, Shot, Empty }; // what the scripts are asked to play

    SyringeControll() { ForceSlideBackOnLastShot = false; } // a plunger goes down, and stays a hand's business

    engine::Ref<Transform> emptyTip; // blinks where there is no bottle
    int tipTimes = 3;
    float tipSpanSecond = 1;
    engine::Ref<PunctureController> punctureController;
    engine::Ref<Hestan::SnapZone> potionSnapZone; // the bottle's seat
    bool bEmptyAmmo = true;                       // nothing sits there
    engine::Ref<Transform> hitNpcTr;              // where the needle's bruise is looked for, and which way
    float HitRadio = 0.2f, HitIndentity = 5;      // of that bruise: metres, and how strong
    engine::Keep<engine::Table> luaObject;
    Script luaFunctionOnRaycastHit, luaFunctionPlayerAudio, luaOnShootNoPlug;

    Hestan::SnapZone* PotionSnapZone() const { return potionSnapZone; }
    PotionBottle* HeldBottle() const { return _heldBottle; } // the latest one, also when it was taken out again
    bool HoldingBottle() const { return bool(_heldBottle); }
    bool bPlug() const { return punctureController && punctureController->IsPunctured(); }

    void Shoot() override;
    void ApplyRecoil() override;
    void OnAttachedAmmo() override { bEmptyAmmo = false; }
    void OnDetachedAmmo() override { bEmptyAmmo = true; }
    void ejectCasing() override {}
    void OnFire();
    void onSyringGrab();
    bool onSyringRelease();
    void onNpcGone();
    void OnPunctureBreak(Transform* part); // the needle came out of that part, and leaves a bruise
    // Marks the skin of a part; the sculpting, which stands above the props, answers.
    using Bruise = void(Transform& part, const engine::Vector3& point, const engine::Vector3& normal, float radius,
                        float intensity);
    static inline Bruise* bruise = nullptr;
    Transform* GetPotionParticlePointer() {
        return punctureController ? punctureController->GetPotionParticlePointer() : nullptr;
    }

    void onCreate() override;
    void onStart() override;

private:
    DESCRIBED;
    bool CheckGrabbableIsPotion(Hestan::Grabbable* item);
    void AttachBottle(Hestan::Grabbable* item);
    void DetachBottle(Hestan::Grabbable* item);
    void playAudio(Sound sound);
    void inject();
    void setLoose();
    engine::Routine ShowEmptyTip();

    engine::Ref<PotionBottle> _heldBottle;
    bool bPlayEmptyTipIng = false;
};

// The needle by itself: scripts can pin the syringe to the limb that it touches.
class SyringeNeedle : public engine::Component {
public:
    engine::Ref<SyringeControll> syringeControll;
    engine::Ref<engine::SceneObject> syringNeddleSpring; // shown while it is free
    int triggerTimes = 0;                                // limbs that it touches

    bool bPluginNpc() const { return _bPluginNpc; }
    bool bCanPluginNpc() const { return triggerTimes > 0; }
    void FixJoinTheTrigger();
    void ReleaseFixJoinTheTrigger();

    void onStart() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    DESCRIBED;
    void onSyringPutOff(Hestan::Grabbable* limb);
    void setFree(bool free);

    bool _bPluginNpc = false;
    engine::Ref<engine::Collider> triggerCollider;
    engine::Ref<Hestan::Grabbable> syringGrab;
};

// What sprays out of the needle has the potion's colour.
class SyringPotionParticle : public engine::Component {
public:
    engine::Ref<engine::ParticleEffect> particleRenderer;
    std::string fillColorProperty = "_Color", fillColorIntensityProperty = "_TintIns";

    void ChangeFillColor(engine::Color color);
    void ChangeFillColor(const std::string& hex); // "FF0000"

    void onStart() override;

private:
    bool bHasColor = false;
    engine::Color setColor; // asked for before it started
};
