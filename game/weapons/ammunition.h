#pragma once

#include "engine/ui/label.h"
#include "game/mechanisms/player_hands.h"
#include "game/weapons/raycast_weapon.h"

namespace Hestan {

// One round. As many as are active on a weapon and below it, in its magazine too, so many it has.
class Bullet : public engine::Component {};

// The loading port of a weapon that takes single rounds.
class BulletInsert : public engine::Component {
public:
    engine::Ref<RaycastWeapon> Weapon;
    std::string AcceptBulletName = "Bullet"; // a part of the round's name
    engine::Keep<engine::AudioClip> InsertSound;
    void onTriggerEnter(engine::Collider& collider) override;
};

// Puts a fresh thing into a hand, without the ring that others have.
Grabbable* handOut(engine::Template& what, Grabber& hand);

// Hands out what the weapon in the player's hands shoots, as long as there is some.
class AmmoDispenser : public engine::Component, private SeesHands {
public:
    engine::Ref<Grabber> LeftGrabber, RightGrabber;       // none: the player's
    engine::Ref<engine::SceneObject> AmmoDispenserObject; // shown while a weapon is in a hand
    engine::Keep<engine::Template> PistolClip, ShotgunShell, RifleClip;
    int CurrentPistolClips = 5, CurrentRifleClips = 5, CurrentShotgunShells = 30;

    bool grabberHasWeapon(Grabber* g) const;
    engine::Template* GetAmmo();
    void GrabAmmo(Grabber* grabber);
    virtual void AddAmmo(const std::string& AmmoName);

    void onFrame() override;
};

// "1 / 12": one in the chamber, twelve more.
class AmmoDisplay : public engine::Component {
public:
    engine::Ref<RaycastWeapon> Weapon;
    engine::Ref<engine::Label> AmmoLabel;
    void onGui() override;
};

}
