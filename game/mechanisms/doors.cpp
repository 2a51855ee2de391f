/*
 * Moves and voices doors, handles, drawers and sliding panels. For a hinged door, each frame turns
 * the door's and the handle's local angles into sounds, a bolt position and a decision whether to
 * freeze the door's body. The grabbed handle is a separate body: while held it records its spin at
 * each physics step, and on release it snaps back and passes that spin on to its parent body.
 * Drawers and sliding doors keep no link to this and simply react to the values they are given.
 */
#include "game/mechanisms/doors.h"

#include "game/base/vr_utils.h"
#include "game/grab/grabber.h"

#include <cmath>

using namespace engine;

namespace Hestan {

// Accepts a null clip and then stays silent, so callers need not check whether a sound was
// assigned.
static void playSound(AudioClip* clip, const SceneObject& at) {
    if (clip) VRUtils::Instance().PlaySpatialClipAt(clip, at.position(), 1);
}

// --- door

void DoorHelper::onStart() {
    rigid = object().get<Body>();
    // The bolt's position is computed from this resting x in each frame, so retracting it
    // repeatedly can't make it drift.
    if (DoorLockTransform) initialLockPosition = DoorLockTransform->localPosition().x;
}

// The order matters: DegreesTurned must be fresh before the bolt is moved and before handleLocked
// is derived from it. Without a HandleFollower it keeps its stored value, so at 0 a door that
// requires a turned handle stays locked.
void DoorHelper::onFrame() {
    float turned = object().localEulerAngles().y;
    if (rigid) AngularVelocity = length(rigid->angularVelocity());
    // Rounds down to whole degrees before comparing: 180.6 gives 0, but 179.5 gives 1. The second
    // test for isShut accepts that last case, since it is within half a degree of 180.
    angle = std::abs(std::floor(turned) - 180);
    playSounds();
    if (HandleFollower) DegreesTurned = std::abs(HandleFollower->localEulerAngles().y - 270);
    if (DoorLockTransform) moveBolt();
    handleLocked = RequireHandleTurnToOpen && DegreesTurned < DegreesTurnToOpen;
    // Allow a tolerance, because the door never rests exactly at its stop.
    bool isShut = angle < 0.02f || std::abs(deltaAngle(turned, 180)) <= 0.5f;
    // A closed door is frozen only while something locks it; an open one stays movable even if
    // DoorIsLocked is set, so it can still be swung shut.
    hold(isShut && (handleLocked || DoorIsLocked));
}

// The thresholds are spread out so that a door trembling near one of them doesn't repeat its
// sound. Opening sounds above 10 degrees, closing below 2, and closing only after the door has
// passed 30. A door opened to 20 degrees and shut again therefore plays the first sound but not
// the second.
void DoorHelper::playSounds() {
    if (angle > 10 && !playedOpenSound) {
        playSound(DoorOpenSound, object());
        playedOpenSound = true;
    }
    if (angle > 30) readyToPlayCloseSound = true;
    if (angle >= 2) return;
    playedOpenSound = false;
    if (std::exchange(readyToPlayCloseSound, false)) playSound(DoorCloseSound, object());
}

// Retracts the bolt, slowly at first; it is fully back once the handle is half down.
void DoorHelper::moveBolt() {
    constexpr float travel = 0.025f, rotateAngles = 55; // metres, degrees
    float left = rotateAngles - std::min(DegreesTurned, rotateAngles);
    // Grows with the inverse of the angle that is left: at 11 degrees, 55 / 44 - 1 = 0.25 of the
    // travel, and at 27.5 degrees all of it. The test for left avoids a division by zero at 55
    // degrees.
    float retracted = left > 0 ? travel * (rotateAngles / left - 1) : travel;
    Vector3 position = DoorLockTransform->localPosition();
    DoorLockTransform->setLocalPosition({initialLockPosition - std::min(retracted, travel), position.y, position.z});
}

void DoorHelper::hold(bool shut) {
    if (!rigid) return;
    CollisionMode mode = rigid->collisionMode();
    // The mode changes before the body becomes kinematic, and changes back before it is released.
    // Modes other than those named here are left alone.
    if (shut && (mode == CollisionMode::Continuous || mode == CollisionMode::ContinuousDynamic))
        rigid->setCollisionMode(CollisionMode::ContinuousSpeculative);
    if (!shut && mode == CollisionMode::ContinuousSpeculative)
        rigid->setCollisionMode(CollisionMode::ContinuousDynamic);
    // Touches the body only when the state differs, as this runs in every frame.
    if (rigid->isKinematic() != shut) rigid->setKinematic(shut);
}

// --- handles

void HandleGFXHelper::onStart() { initialRot = object().localEulerAngles(); }

void HandleGFXHelper::onFrame() {
    // A holding hand takes precedence over LookAt and is followed at a rate of 30. With neither,
    // the direction is zero and only the limits below are applied.
    Grabber* hand = HandleGrabbable && HandleGrabbable->BeingHeld ? HandleGrabbable->GetPrimaryGrabber() : nullptr;
    SceneObject* target = hand ? &hand->object() : LookAt.get();
    Vector3 direction = target ? target->position() - object().position() : Vector3(0);
    Vector3 axis = object().parent() ? object().parent()->up() : up; // the only axis that the handle turns about
    if (!isZero(direction))
        object().setRotation(
            slerp(object().rotation(), lookRotation(direction, axis), world().clock.frameTime * (hand ? 30 : Speed)));
    // Restores the initial x and z, so that whatever the look rotation did, only y changes, and
    // that within its limits.
    object().setLocalEulerAngles(
        {initialRot.x, clamp(object().localEulerAngles().y, LocalYMin, LocalYMax), initialRot.z});
}

void HandleHelper::onStart() {
    thisGrab = object().get<Grabbable>();
    if (thisGrab) thisGrab->CanBeSnappedToSnapZone = false;
    rb = object().get<Body>();
    col = object().get<Collider>();
    auto* parentCol = ParentRigid ? ParentRigid->object().get<Collider>() : nullptr;
    // The handle sits against its parent, and their colliders would otherwise push each other
    // apart.
    if (col && parentCol) col->ignore(*parentCol);
}

// Whatever the handle touches is ignored from then on, so an obstacle can't keep holding it back
// from the hand.
void HandleHelper::onContactBegin(const Contact& contact) {
    if (col && contact.collider) col->ignore(*contact.collider);
}

void HandleHelper::onStep() {
    if (!thisGrab || !thisGrab->BeingHeld) {
        // didRelease starts as true, so a handle that was never held isn't moved. After a grab
        // this runs once, in the first step that finds the handle released.
        if (!std::exchange(didRelease, true)) returnToPlace();
        return;
    }
    didRelease = false;
    // Recorded in each held step, because the handle's own spin is cleared on release before the
    // parent receives it.
    if (rb) lastAngularVelocity = -rb->angularVelocity();
    // A BreakDistance of 0 lets the hand pull the handle any distance without losing it.
    if (thisGrab->BreakDistance > 0 && HandleTransform &&
        distance(object().position(), HandleTransform->position()) > thisGrab->BreakDistance)
        thisGrab->DropItem(false, false, false);
}

void HandleHelper::returnToPlace() {
    // Rest is the parent's origin, so the handle must be a child of an object placed where it
    // belongs.
    object().setLocalPose(Vector3(0), noRotation);
    object().setLocalScale(Vector3(1));
    if (rb) {
        rb->setVelocity(Vector3(0));
        rb->setAngularVelocity(Vector3(0));
    }
    // The spin was stored negated, so a handle last turning at 0.1 radians per second gives the
    // parent 2 in the opposite direction.
    if (ParentRigid) ParentRigid->setAngularVelocity(lastAngularVelocity * 20.0f);
    if (col) col->setEnabled(true);
}

// --- drawers and sliding doors

void DrawerSound::OnDrawerUpdate(float drawerValue) {
    if (!std::exchange(isKnown, true)) { // the first report only sets the initial state, without a sound
        playedOpenSound = drawerValue < DrawerOpenValue;
        playedCloseSound = drawerValue > DrawerCloseValue;
        return;
    }
    // Each sound plays on crossing its threshold and is armed again only by crossing back. With
    // the defaults, going from 100 to 79 plays the opening sound, and from 10 to 21 the closing
    // one.
    if (drawerValue < DrawerOpenValue && !playedOpenSound && DrawerOpenSound) {
        playSound(DrawerOpenSound, object());
        playedOpenSound = true;
    }
    if (drawerValue > DrawerOpenValue) playedOpenSound = false;
    if (drawerValue > DrawerCloseValue && !playedCloseSound && DrawerCloseSound) {
        playSound(DrawerCloseSound, object());
        playedCloseSound = true;
    }
    if (drawerValue < DrawerCloseValue) playedCloseSound = false;
}

void SlidingDoorMover::onFrame() {
    // Covers a share of the remaining distance: at speed 5, a frame of 0.02 seconds covers a tenth
    // of it, so the door slows down as it arrives.
    smoothedPosition = lerp(smoothedPosition, targetXPosition, world().clock.frameTime * DoorSpeed);
    object().setLocalPosition({smoothedPosition, 0, 0});
}

}

using namespace Hestan;
DESCRIBE(Hestan::DoorHelper, Component) {
    FIELDS(DoorOpenSound, DoorCloseSound, RequireHandleTurnToOpen, HandleFollower, DegreesTurned, DegreesTurnToOpen,
           DoorLockTransform);
    // Both values are recomputed while the door runs, so they are described but not stored.
    field<&Self::angle>("angle").isStored = false;
    field<&Self::AngularVelocity>("AngularVelocity").isStored = false;
    FIELDS(DoorIsLocked, AngularVelocitySnapDoor);
}
DESCRIBE(Hestan::HandleGFXHelper, Component) { FIELDS(LookAt, HandleGrabbable, Speed, LocalYMin, LocalYMax); }
DESCRIBE(Hestan::HandleHelper, Component) { FIELDS(ParentRigid, HandleTransform); }
DESCRIBE(Hestan::DrawerSound, Component) {
    FIELDS(DrawerOpenSound, DrawerOpenValue, DrawerCloseSound, DrawerCloseValue);
    METHODS(OnDrawerUpdate);
}
DESCRIBE(Hestan::SlidingDoorMover, Component) {
    FIELDS(DoorSpeed, OpenXValue);
    METHODS(SetTargetPosition);
}
