/*
 * Moves ammunition from supplies to hands and from hands into weapons, and shows what a weapon
 * holds. AmmoDispenser watches both hands, shows its object while one of them holds a weapon, and
 * on GrabAmmo takes one piece from the matching supply, which giveNewItem creates in the hand.
 * BulletInsert takes a round that touches the loading port and adds it to the weapon's count.
 * Kinds are told apart by parts of object names, so renaming an object can change what fits.
 */
#include "game/weapons/ammunition.h"

#include "game/base/vr_utils.h"
#include "game/mechanisms/grab_rings.h"

using namespace engine;

namespace Hestan {

static bool contains(const std::string& name, const std::string& part) { return name.find(part) != std::string::npos; }

void BulletInsert::onTriggerEnter(Collider& collider) {
    Ref<Grabbable> round = grabbableOf(collider);
    if (!round || round->object().isBeingDestroyed() || !contains(round->object().name(), AcceptBulletName)) return;
    if (!Weapon || Weapon->GetBulletCount() >= Weapon->MaxInternalAmmo) return;
    // The hand must let go before the round is destroyed. The drop can run other code, so the
    // round and later the weapon are checked again.
    round->DropItem(false, true, false);
    if (round) {
        round->object().setParent(nullptr);
        round->object().destroy();
    }
    if (!isAlive() || !Weapon) return;
    if (Weapon->ReloadMethod == ReloadType::InternalAmmo) ++Weapon->InternalAmmo; // this kind doesn't count `Bullet`s
    else world().create("Bullet", &Weapon->object()).add<Bullet>();
    VRUtils::Instance().PlaySpatialClipAt(InsertSound, object().position(), 1, 0.5f);
}

Grabbable* giveNewItem(Template& itemTemplate, Grabber& hand) {
    Pose pose = hand.object().pose();
    SceneObject& made = itemTemplate.instantiate(hand.world(), nullptr, &pose);
    if (auto* maker = made.inChildren<GrabbableRingHelper>(true)) SceneObject::destroyNow(*maker);
    if (auto* ring = made.inChildren<RingHelper>(true)) ring->object().destroyNow();
    auto* item = made.get<Grabbable>();
    // As a child of the hand for a moment, the item can be placed in the hand's space so that its
    // grab point meets the hand.
    made.setParent(&hand.object());
    made.setLocalPosition(item ? -item->GrabPositionOffset() : Vector3(0));
    made.setParent(nullptr);
    // Turns null if the grab destroys the item, so the caller doesn't get a dangling pointer.
    Ref<Grabbable> given(item);
    if (item) hand.GrabGrabbable(item, false, nullptr);
    return given;
}

// --- the dispenser

static bool holds(const Ref<Grabber>& hand, const char* kind) {
    return hand && hand->HeldGrabbable && contains(hand->HeldGrabbable->object().name(), kind);
}
bool AmmoDispenser::grabberHasWeapon(Grabber* g) const {
    Ref<Grabber> hand(g);
    return holds(hand, "Shotgun") || holds(hand, "Pistol") || holds(hand, "Rifle");
}

void AmmoDispenser::onFrame() {
    if (!LeftGrabber || !RightGrabber) {
        lookForHands(world());
        if (!LeftGrabber) LeftGrabber = leftGrabber;
        if (!RightGrabber) RightGrabber = rightGrabber;
    }
    bool isWanted = grabberHasWeapon(LeftGrabber) || grabberHasWeapon(RightGrabber);
    if (AmmoDispenserObject && AmmoDispenserObject->isActiveSelf() != isWanted)
        AmmoDispenserObject->setActive(isWanted);
}

Template* AmmoDispenser::GetAmmo() {
    const struct {
        const char* weapon;
        int& left;
        const Keep<Template>& ammo;
    } kinds[] = {{"Shotgun", CurrentShotgunShells, ShotgunShell},
                 {"Rifle", CurrentRifleClips, RifleClip},
                 {"Pistol", CurrentPistolClips, PistolClip}};
    // The first weapon kind that is held and in stock wins. With a shotgun and a pistol in the
    // hands, shells are given until CurrentShotgunShells is 0, then pistol clips. The count is a
    // reference, so the dispenser's own supply shrinks.
    for (auto& kind : kinds)
        for (auto* hand : {&LeftGrabber, &RightGrabber})
            if (holds(*hand, kind.weapon) && kind.left > 0) return --kind.left, kind.ammo;
    return nullptr;
}

void AmmoDispenser::GrabAmmo(Grabber* grabber) {
    if (!grabber) return;
    if (Template* ammo = GetAmmo()) giveNewItem(*ammo, *grabber);
}

void AmmoDispenser::AddAmmo(const std::string& AmmoName) {
    // The first match counts, and other names change nothing.
    if (contains(AmmoName, "Shotgun")) ++CurrentShotgunShells;
    else if (contains(AmmoName, "Rifle")) ++CurrentRifleClips;
    else if (contains(AmmoName, "Pistol")) ++CurrentPistolClips;
}

void AmmoDisplay::onGui() {
    if (Weapon && AmmoLabel)
        AmmoLabel->setText(format("{0} / {1}", Weapon->BulletInChamber ? 1 : 0, Weapon->GetBulletCount()));
}

}

using namespace Hestan;
DESCRIBE(Hestan::Bullet, Component) {}
DESCRIBE(Hestan::BulletInsert, Component) { FIELDS(Weapon, AcceptBulletName, InsertSound); }
DESCRIBE(Hestan::AmmoDispenser, Component) {
    FIELDS(LeftGrabber, RightGrabber, AmmoDispenserObject, PistolClip, ShotgunShell, RifleClip, CurrentPistolClips,
           CurrentRifleClips, CurrentShotgunShells);
    METHODS(grabberHasWeapon, GetAmmo, GrabAmmo, AddAmmo);
}
DESCRIBE(Hestan::AmmoDisplay, Component) { FIELDS(Weapon, AmmoLabel); }
