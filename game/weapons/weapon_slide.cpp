/*
 * Keeps a slide between its two stops and tells the weapon when a stroke has loaded it. Frames
 * compare the slide's local z with the stops and pass the position to `place`; while the body is
 * enabled, this only displays it, and the next physics step moves the body there. `slidingBack` is
 * shared by both stops and lets a stroke count once, so that a slide resting at the rear doesn't
 * load again. `lockedPosition` and `LockedBack` take precedence over this movement, in that order.
 */
#include "game/weapons/weapon_slide.h"

#include "game/base/vr_utils.h"
#include "game/controls/player_movement.h"
#include "game/mechanisms/sound_slice.h"
#include "game/weapons/raycast_weapon.h"
#include "game/weapons/sliding_part.h"

using namespace engine;

namespace Hestan {

void WeaponSlide::onStart() {
    SceneObject* parent = object().parent();
    initial = {object().localPosition(), object().localRotation()};
    audioSource = object().get<AudioSource>();
    parentWeapon = parent ? parent->get<RaycastWeapon>() : nullptr;
    parentGrabbable = parent ? parent->get<Grabbable>() : nullptr;
    thisGrabbable = object().get<Grabbable>();
    rigid = object().get<Body>();
    joint = object().get<Joint>();
    tool = parent ? parent->inParents<Body>() : nullptr;
    if (rigid) initialMass = rigid->mass();
    if (!parent) return;
    // The slide sits inside the weapon, so their colliders must not push each other apart. The
    // parent's list also contains the slide's own colliders, which `isBelow` filters out.
    auto own = object().allInChildren<Collider>();
    for (Collider* other : parent->allInChildren<Collider>())
        for (Collider* mine : own)
            if (!other->object().isBelow(object())) mine->ignore(*other);
}

void WeaponSlide::onEnable() {
    PlayerMovement::beforeTeleport->add(*this, &WeaponSlide::LockSlidePosition);
    PlayerMovement::afterTeleport->add(*this, &WeaponSlide::UnlockSlidePosition);
}

void WeaponSlide::onDisable() {
    PlayerMovement::beforeTeleport->remove(*this, &WeaponSlide::LockSlidePosition);
    PlayerMovement::afterTeleport->remove(*this, &WeaponSlide::UnlockSlidePosition);
    lockedPosition.reset(); // `unfreeze` won't run any more
    pendingPosition.reset();
    if (!isBeingDestroyed()) setLoose(true);
}

bool WeaponSlide::isInHands() const {
    return (thisGrabbable && thisGrabbable->BeingHeld) || (parentGrabbable && parentGrabbable->BeingHeld);
}

// --- movement

void WeaponSlide::setLoose(bool loose) {
    if (!rigid || rigid->isEnabled() == loose) return;
    rigid->setEnabled(loose);
    // This sets `pendingPosition`, so that the next step first moves the body to the displayed
    // place and then enables the joint.
    if (loose) place(object().localPosition());
    else if (joint) joint->setEnabled(false); // the joint's drive would keep the tool awake
}

void WeaponSlide::place(const Vector3& local) {
    // Without an enabled body, no step needs to apply the position, so it is written at once.
    if (!rigid || !rigid->isEnabled()) {
        if (object().localPosition() != local) object().setLocalPosition(local);
        return;
    }
    pendingPosition = local;
    showOnTool(object(), {local, initial.rotation});
}

void WeaponSlide::onStep() {
    if (!rigid) return;
    bool isHeavy = !ZeroMassWhenNotHeld || (parentGrabbable && parentGrabbable->BeingHeld);
    if (float mass = isHeavy ? initialMass : 0.0001f; rigid->mass() != mass) rigid->setMass(mass);
    // A hand also twists and lifts the slide, which may only move along its axis.
    Vector3 position = pendingPosition.value_or(onRail(clamp(object().localPosition().z, MinLocalZ, MaxLocalZ)));
    // While locked, the zero axis takes the slide's own speed away, and it moves exactly as the
    // tool does.
    if (rigid->isEnabled())
        putOnTool(*rigid, tool, {position, initial.rotation}, lockedPosition ? Vector3(0) : forward);
    pendingPosition.reset();
    // The joint must start from the current poses.
    if (joint && rigid->isEnabled() && !joint->isEnabled()) joint->setEnabled(true);
}

void WeaponSlide::onFrame() {
    if (lockedPosition) return place(*lockedPosition);
    bool isHeld = thisGrabbable && thisGrabbable->BeingHeld;
    if (isHeld) setLoose(true);
    Vector3 rear = onRail(MinLocalZ), front = onRail(MaxLocalZ);
    if (LockedBack) {
        // A hand that grabs the slide releases the lock. The second test of `LockedBack` then lets
        // this same frame go on with the normal movement.
        if (isHeld) UnlockBack();
        if (LockedBack) {
            setLoose(false);
            return place(rear);
        }
    }
    // A position that no step has applied yet takes precedence, so that the place a shot has
    // chosen is the one compared with the stops.
    float z = pendingPosition ? pendingPosition->z : object().localPosition().z;
    if (z <= MinLocalZ) {
        place(rear);
        // With the rear stop at -0.03, a slide at -0.031 loads the tool in the first frame and
        // clears the flag. Further frames there do nothing until the front stop sets it again.
        if (std::exchange(slidingBack, false)) reachRear();
    } else if (z >= MaxLocalZ) {
        // The body must be disabled before `place`, which then writes the position directly
        // instead of waiting for a step.
        if (!isHeld) setLoose(false);
        place(front);
        if (!std::exchange(slidingBack, true)) reachFront();
    } else if (pendingPosition) {
        place(*pendingPosition);
    } else if (rigid && rigid->isEnabled()) {
        // Between the stops, physics moves the slide. Only the display is corrected here, and
        // `onStep` puts the body on the rail.
        showOnTool(object(), {onRail(z), initial.rotation});
    }
}

void WeaponSlide::reachRear() {
    if (isInHands()) playSoundInterval(audioSource, 0, 0.2f, 0.9f);
    if (parentWeapon) parentWeapon->OnWeaponCharged(true);
}
void WeaponSlide::reachFront() {
    if (isInHands()) playSoundInterval(audioSource, 0.2f, 0.35f, 1);
}

void WeaponSlide::LockBack() {
    if (std::exchange(LockedBack, true)) return;
    if (isInHands()) VRUtils::Instance().PlaySpatialClipAt(LockedBackSound, object().position(), 1, 0.8f);
}

void WeaponSlide::UnlockBack() {
    if (!std::exchange(LockedBack, false)) return;
    slidingBack = false; // the slide moves forwards now, and the tool is already loaded
    setLoose(true);
    if (isInHands()) VRUtils::Instance().PlaySpatialClipAt(SlideReleaseSound, object().position(), 1, 0.9f);
    if (parentWeapon) parentWeapon->OnWeaponCharged(false);
}

// --- teleports

void WeaponSlide::LockSlidePosition() {
    bool isAtRisk = parentGrabbable && parentGrabbable->BeingHeld && !(thisGrabbable && thisGrabbable->BeingHeld);
    // If an earlier teleport still holds the slide, its position is kept.
    if (isAtRisk && !lockedPosition) lockedPosition = object().localPosition();
}
void WeaponSlide::UnlockSlidePosition() {
    if (lockedPosition) start(unfreeze());
}
Routine WeaponSlide::unfreeze() {
    co_await seconds(0.2);
    lockedPosition.reset();
}

}

using namespace Hestan;
DESCRIBE(Hestan::WeaponSlide, Component) {
    FIELDS(MinLocalZ, MaxLocalZ, LockedBack, SlideReleaseSound, LockedBackSound, ZeroMassWhenNotHeld);
    METHODS(LockBack, UnlockBack);
}
