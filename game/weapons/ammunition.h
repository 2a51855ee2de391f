#pragma once

#include "engine/ui/label.h"
#include "game/mechanisms/player_hands.h"
#include "game/weapons/raycast_weapon.h"

namespace Hestan {

// One round. A weapon has as many rounds as active bullets at or below it, including those in its magazine.
class Bullet : public engine::Component {};

// The loading port of a weapon that takes single rounds.
class BulletInsert : public engine::Component {
public:
    engine::Ref<RaycastWeapon> Weapon;
    std::string AcceptBulletName = "Bullet"; // accepts rounds whose name contains it
    engine::Keep<engine::AudioClip> InsertSound;
    void onTriggerEnter(engine::Collider& collider) override;
};

// Creates an item from a template and puts it into a hand. Removes the ring that marks grabbable items.
Grabbable* giveNewItem(engine::Template& itemTemplate, Grabber& hand);

// Hands out ammunition for the weapon in the player's hands while supplies last.
class AmmoDispenser : public engine::Component, private HandLookup {
public:
    engine::Ref<Grabber> LeftGrabber, RightGrabber;       // when null, the player's hands
    engine::Ref<engine::SceneObject> AmmoDispenserObject; // shown while a weapon is in a hand
    engine::Keep<engine::Template> PistolClip, ShotgunShell, RifleClip;
    int CurrentPistolClips = 5, CurrentRifleClips = 5, CurrentShotgunShells = 30;

    bool grabberHasWeapon(Grabber* g) const;
    engine::Template* GetAmmo();
    void GrabAmmo(Grabber* grabber);
    virtual void AddAmmo(const std::string& AmmoName);

    void onFrame() override;
};

// Shows a weapon's ammunition, for example "1 / 12" for one round in the chamber and 12 more.
class AmmoDisplay : public engine::Component {
public:
    engine::Ref<RaycastWeapon> Weapon;
    engine::Ref<engine::Label> AmmoLabel;
    void onGui() override;
};

}
