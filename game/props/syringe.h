#pragma once

#include "engine/graphics/particles.h"
#include "game/grab/snap_zone.h"
#include "game/props/potion_bottle.h"
#include "game/props/puncture.h"
#include "game/weapons/raycast_weapon.h"

// A syringe, which works like the toy pistols: the potion's bottle is its magazine, and the trigger injects. The
// scripts decide what an injection does; a `PunctureController` handles the needle.
class SyringeControll : public Hestan::RaycastWeapon {
public:
    using Script = engine::Keep<engine::Function>;
    enum class Sound { Locked, Shot, Empty }; // sounds that the scripts are asked to play

    SyringeControll() { ForceSlideBackOnLastShot = false; } // the plunger stays down until a hand pulls it

    engine::Ref<Transform> emptyTip; // blinks after an attempt to inject without a bottle
    int tipTimes = 3;
    float tipSpanSecond = 1;
    engine::Ref<PunctureController> punctureController;
    engine::Ref<Hestan::SnapZone> potionSnapZone; // where the bottle snaps in
    bool bEmptyAmmo = true;                       // true: no bottle is attached
    engine::Ref<Transform> hitNpcTr;              // origin and direction of the ray that finds where to bruise the skin
    float HitRadio = 0.2f;                        // radius of the bruise, metres
    float HitIndentity = 5;                       // strength of the bruise
    engine::Keep<engine::Table> luaObject;
    Script luaFunctionOnRaycastHit, luaFunctionPlayerAudio, luaOnShootNoPlug;

    Hestan::SnapZone* PotionSnapZone() const { return potionSnapZone; }
    PotionBottle* HeldBottle() const { return bottle; } // the latest bottle, even after it was removed
    bool HoldingBottle() const { return bool(bottle); }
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
    void OnPunctureBreak(Transform* part); // called when the needle comes out of that part; leaves a bruise
    // Bruises the skin of a part. The sculpting code sets this function, because props can't include that code.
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

    engine::Ref<PotionBottle> bottle;
    bool isBottleIn = false; // stays true if the bottle is destroyed in its zone
    bool bPlayEmptyTipIng = false;
};

// The needle's trigger: lets scripts fix the syringe to the limb that the needle touches.
class SyringeNeedle : public engine::Component {
public:
    engine::Ref<SyringeControll> syringeControll;
    engine::Ref<engine::SceneObject> syringNeddleSpring; // active while the needle is not fixed
    int triggerTimes = 0;                                // number of limbs that the needle touches

    bool bPluginNpc() const { return isFixed; }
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

    bool isFixed = false;
    // Limbs that the needle touches, latest last. A release clears the list, so that a script doesn't fix the syringe
    // to the same limb again before the needle has left it.
    std::vector<engine::Ref<engine::Collider>> touchedLimbs;
    engine::Ref<Hestan::Grabbable> syringGrab;
};

// Gives the particles that spray out of the needle the potion's colour.
class SyringPotionParticle : public engine::Component {
public:
    engine::Ref<engine::ParticleEffect> particleRenderer;
    std::string fillColorProperty = "_Color", fillColorIntensityProperty = "_TintIns";

    void ChangeFillColor(engine::Color color);
    void ChangeFillColor(const std::string& hex); // such as "FF0000" for red

    void onStart() override;

private:
    bool bHasColor = false;
    engine::Color setColor; // requested before `onStart`
};
