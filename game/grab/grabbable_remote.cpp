// An item that flies to a hand from afar.
#include "engine/physics/passing.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void Grabbable::GrabRemoteItem(Grabber& grabbedBy) {
    Ref<Grabbable> self(this);
    if (attachToGrabbable) DetachFromGrabbable(true); // a needle that sticks in somebody would stay there
    if (!self) return;
    flyingTo = grabbedBy;
    SceneObject& carrier = grabTransform();
    carrier.setParent(&grabbedBy.GrabbableParent());
    carrier.setLocalPose(-GrabPositionOffset() * object().localScale(), euler(GrabRotationOffset()));
    remoteGrabbing = true;
    tellListeners(events, [this](GrabbableEvents& listener) { listener.OnGrabRemote(this); });
}
void Grabbable::setRemoteGrabbing(bool flying) {
    if (flying) remoteGrabbing = true;
    else if (remoteGrabbing) ResetGrabbing(); // or it would hang in the air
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
    if (point) rotation = rotation * inverse(point->localRotation());
}
// At once, as the hand holds it where it is when it is taken.
void Grabbable::land() {
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    carried().setPose(bodyAt({target, grabTransform().rotation()}));
}
void Grabbable::arrive() {
    land();
    stopBody();
    Ref<Grabber> hand = flyingTo;
    hand->GrabGrabbable(this, true, nullptr);
}

void Grabbable::CheckRemoteGrabLinear() {
    if (!remoteGrabbing || !flyingTo) return;
    if (rigid && !rigid->isKinematic()) rigid->setKinematic(true);
    if (rigid) setPassing(*rigid, true); // or it would sweep its neighbours off the table
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    Vector3 position = object().position();
    float way = distance(position, target), pace = world().clock.step * GrabSpeed;
    if (way <= 0.15f) return arrive();
    bool isNear = way < 0.3f;
    moveTo({isNear ? moveTowards(position, target, pace * 2) : lerp(position, target, pace),
            slerp(object().rotation(), turn, isNear ? pace * 2 : pace)});
}

void Grabbable::CheckRemoteGrabVelocity() {
    if (!remoteGrabbing || !flyingTo || !rigid) return;
    rigid->setUsesGravity(false);
    Vector3 target;
    Quaternion turn;
    remoteTarget(target, turn);
    Vector3 way = target - object().position();
    if (length(way) <= 0.0025f) return arrive();
    constexpr float change = 1; // metres a second in one step
    float step = world().clock.step;
    Vector3 wanted = clampLength(way * (MoveVelocityForce * step), fastestTo(length(way), change, step));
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
    float time = distance(object().position(), target) < 1 ? FlickSpeed / 1.5f : FlickSpeed;
    rigid->setVelocity(GetVelocityToHitTargetByTime(object().position(), target, physics().gravity * 1.1f, time));
    initiatedFlick = false;
}

Vector3 Grabbable::GetVelocityToHitTargetByTime(Vector3 start, Vector3 target, Vector3 gravity, float time) const {
    if (time <= 0) return Vector3(0);
    Vector3 way = target - start;
    Vector3 across = project(way, cross(gravity, cross(way, gravity))), along = project(way, gravity);
    float height = dot(-gravity, along) >= 0 ? length(along) : -length(along);
    float upward = (height + 0.5f * length(gravity) * time * time) / time;
    return normalized(across) * (length(across) / time) - normalized(gravity) * upward;
}

}
