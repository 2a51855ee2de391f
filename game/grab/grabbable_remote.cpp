// Remote grabs: the item flies to the hand.
#include "engine/physics/passing.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

// Hangs the grab marker under the hand, so that the rotation `remoteTarget` reads from it follows
// the hand during the flight.
void Grabbable::GrabRemoteItem(Grabber& grabbedBy) {
    if (attachToGrabbable) DetachFromGrabbable(true); // otherwise a needle would stay in the patient
    // Checked after detaching, so that an item that is gone by then is not sent flying.
    if (!isAlive()) return;
    flyingTo = grabbedBy;
    SceneObject& marker = grabTransform();
    marker.setParent(&grabbedBy.GrabbableParent());
    // The offset is negated and scaled with the item: 0.1 along z at scale 2 puts the marker at
    // -0.2.
    marker.setLocalPose(-GrabPositionOffset() * object().localScale(), euler(GrabRotationOffset()));
    remoteGrabbing = true;
    notifyListeners(events, [this](GrabbableEvents& listener) { listener.OnGrabRemote(this); });
}

void Grabbable::setRemoteGrabbing(bool flying) {
    if (flying) remoteGrabbing = true;
    else if (remoteGrabbing) ResetGrabbing(); // otherwise the item would float in mid-air
}

void Grabbable::UpdateRemoteGrab() {
    if (!flyingTo) return ResetGrabbing();
    switch (RemoteGrabMechanic) {
    case RemoteGrabMovement::Linear: return CheckRemoteGrabLinear();
    case RemoteGrabMovement::Velocity: return CheckRemoteGrabVelocity();
    case RemoteGrabMovement::Flick: return CheckRemoteGrabFlick();
    }
}

void Grabbable::remoteTarget(Vector3& position, Quaternion& rotation) {
    SceneObject* point = GetClosestGrabPoint(flyingTo);
    position = GetGrabberWithGrabPointOffset(flyingTo, point);
    rotation = grabTransform().rotation();
    // Undoes the point's local rotation, so that a point directly under the item ends up with the
    // marker's rotation.
    if (point) rotation = rotation * inverse(point->localRotation());
}

// Moves the item to its target at once, because a hand keeps the pose that the item has when grabbed.
void Grabbable::moveToTarget() {
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    movedObject().setPose(bodyPoseFor({target, grabTransform().rotation()}));
}

void Grabbable::finishRemoteGrab() {
    moveToTarget();
    stopBody();
    // A separate reference, so that the call does not depend on `flyingTo` staying set while the
    // hand takes the item.
    Ref<Grabber> hand = flyingTo;
    hand->GrabGrabbable(this, true, nullptr);
}

void Grabbable::CheckRemoteGrabLinear() {
    if (!remoteGrabbing || !flyingTo) return;
    if (rigid && !rigid->isKinematic()) rigid->setKinematic(true);
    if (rigid) setPassing(*rigid, true); // otherwise the item would push others off the table
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    Vector3 position = object().position();
    // `pace` is a fraction for `lerp` but metres for `moveTowards`. With a step of 0.02 s and a
    // `GrabSpeed` of 10 it is 0.2: far off, the item covers a fifth of the remaining way; below
    // 0.3 m it may move 0.4 m, which reaches the target.
    float offset = distance(position, target), pace = world().clock.step * GrabSpeed;
    if (offset <= 0.15f) return finishRemoteGrab();
    bool isNear = offset < 0.3f;
    moveTo({isNear ? moveTowards(position, target, pace * 2) : lerp(position, target, pace),
            slerp(object().rotation(), turn, isNear ? pace * 2 : pace)});
}

void Grabbable::CheckRemoteGrabVelocity() {
    if (!remoteGrabbing || !flyingTo || !rigid) return;
    rigid->setUsesGravity(false);
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    Vector3 offset = target - object().position();
    if (length(offset) <= 0.0025f) return finishRemoteGrab();
    constexpr float change = 1; // metres per second, in each step
    float step = world().clock.step;
    Vector3 wanted = clampLength(offset * (MoveVelocityForce * step), maxApproachSpeed(length(offset), change, step));
    // Limits the change of velocity, not the speed: going from rest to a wanted 3 m/s takes three
    // steps.
    rigid->setVelocity(moveTowards(rigid->velocity(), wanted, change));
    rigid->turnTo(slerp(object().rotation(), GetGrabbersAveragedRotation(), step * GrabSpeed));
}

void Grabbable::CheckRemoteGrabFlick() {
    if (!remoteGrabbing) initiatedFlick = false;
}

void Grabbable::InitiateFlick() {
    if (!rigid || !flyingTo) return;
    initiatedFlick = true;
    lastFlickTime = world().clock.time;
    Vector3 target = flyingTo->object().position();
    float time = distance(object().position(), target) < 1 ? flickDuration / 1.5f : flickDuration;
    // Aiming with 1.1 times gravity throws a little high: at 9.81 m/s² and 0.5 s, an item under
    // normal gravity arrives about 0.12 m above the target.
    rigid->setVelocity(GetVelocityToHitTargetByTime(object().position(), target, physics().gravity * 1.1f, time));
    initiatedFlick = false;
}

// Splits the way into a part across gravity, flown at constant speed, and a part along it. For a
// target 2 m away and 1 m up, with gravity 10 and a time of 1 s, the result is 2 m/s across and (1
// + 5) / 1 = 6 m/s up.
Vector3 Grabbable::GetVelocityToHitTargetByTime(Vector3 start, Vector3 target, Vector3 gravity, float time) const {
    if (time <= 0) return Vector3(0);
    Vector3 offset = target - start;
    Vector3 across = project(offset, cross(gravity, cross(offset, gravity))), along = project(offset, gravity);
    float height = dot(-gravity, along) >= 0 ? length(along) : -length(along);
    float upward = (height + 0.5f * length(gravity) * time * time) / time;
    return normalized(across) * (length(across) / time) - normalized(gravity) * upward;
}

}
