/*
 * Keeps objects aligned with others: limits, copies, turns or stretches them, and draws lines
 * between them. Most work is done anew in each frame from the current positions, and a missing
 * target simply means that nothing happens. Followers of bodies run in the physics step, while
 * lines and the head follower run after the frame, when other objects have already moved. The
 * curve to a hand is the exception that keeps a list, fed by grab events and read after each
 * frame.
 */
#include "game/mechanisms/followers.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void ConstrainLocalPosition::onFrame() {
    if (!ConstrainLocalX && !ConstrainLocalY && !ConstrainLocalZ) return;
    Vector3 position = object().localPosition();
    if (ConstrainLocalX) position.x = clamp(position.x, LocalXMin, LocalXMax);
    if (ConstrainLocalY) position.y = clamp(position.y, LocalYMin, LocalYMax);
    if (ConstrainLocalZ) position.z = clamp(position.z, LocalZMin, LocalZMax);
    // Within the limits nothing is written, so the body's velocity is left alone.
    if (position == object().localPosition()) return;
    // Taken before the correction, because the difference between the two world positions gives
    // the direction back inside.
    Vector3 outside = object().position();
    object().setLocalPosition(position);
    auto* body = object().get<Body>();
    if (!body) return;
    // Otherwise a body that rests at its limit would become faster and faster, and knock hands away.
    Vector3 back = normalized(object().position() - outside);
    // Removes only the part of the velocity that points outwards. With back at (-1, 0, 0), a
    // velocity of (3, 0, 1) becomes (0, 0, 1); one that already leads inwards is unchanged.
    body->setVelocity(body->velocity() - back * std::min(dot(body->velocity(), back), 0.0f));
}

// Only the position is followed; the body keeps its own rotation.
void FollowRigidbody::onStep() {
    if (rigid && FollowTransform) rigid->moveTo(FollowTransform->position());
}

void FollowTransform::onFrame() {
    if (!FollowTarget) return;
    object().setPosition(FollowTarget->position() + Vector3(0, YOffset, 0));
    if (MatchRotation) object().setRotation(FollowTarget->rotation());
}

void LineToTransform::onAfterFrame() {
    // Looks for the renderer until there is one, so it may be added after this component. Local
    // space is needed because both points below are given relative to this object.
    if (!line) {
        line = object().get<LineRenderer>();
        if (line) line->useWorldSpace = false;
    }
    if (!line || !ConnectTo) return;
    line->setPositionCount(2);
    line->setPosition(0, Vector3(0));
    line->setPosition(1, object().toLocal(ConnectTo->position()));
}

void LookAtTransform::onFrame() {
    if (UseUpdate) look();
}
void LookAtTransform::onAfterFrame() {
    if (UseLateUpdate) look();
}

// Runs twice in a frame if both update flags are set, which also doubles the smoothing.
void LookAtTransform::look() {
    if (!LookAt) return;
    if (!UseLerp) return object().lookAt(LookAt->position());
    Vector3 direction = LookAt->position() - object().position();
    // No rotation can be derived from a zero direction, so at the target's own position the object
    // keeps its rotation. Otherwise, at speed 20 a frame of 0.01 seconds covers a fifth of the
    // remaining turn.
    if (lengthSquared(direction) > 0)
        object().setRotation(slerp(object().rotation(), lookRotation(direction), world().clock.frameTime * Speed));
}

void RotateTowards::onFrame() {
    if (!TargetTransform) return;
    Vector3 direction = TargetTransform->position() - object().position();
    // The frame time serves as an angle in radians: 0.02 seconds allow a step of about 1.15
    // degrees.
    if (!isZero(direction))
        object().setRotation(
            rotateTowards(object().rotation(), lookRotation(direction), world().clock.frameTime * toDegrees));
}

void ScaleBetweenPoints::onFrame() {
    if (DoUpdate) stretch();
}
void ScaleBetweenPoints::onAfterFrame() {
    if (DoLateUpdate) stretch();
}

void ScaleBetweenPoints::stretch() {
    if (!Begin || !End) return;
    Vector3 begin = Begin->position(), end = End->position();
    if (LookAtTarget) {
        // Moves to the beginning first, because the direction to the end must be measured from
        // there and not from the previous midpoint.
        object().setPosition(begin);
        object().lookAt(end, object().up());
    }
    // The distance becomes the z scale, so the model should be one metre long in z and centred on
    // its origin. Points at z 0 and 4 give a scale of 4 and a position at 2.
    Vector3 scale = object().localScale();
    object().setLocalScale({scale.x, scale.y, distance(begin, end)});
    object().setPosition((begin + end) * 0.5f);
}

// --- following the player

void RotateWithHMD::onStart() {
    // Read before the object is moved under the character, since it is the last choice as the
    // parent of the reference object.
    SceneObject* originalParent = object().parent();
    SceneObject* character = Character ? &Character->object() : nullptr;
    followTransform = world().create("RotateReferenceObject");
    followTransform->setPose(object().pose());
    if (ParentToCharacter && character) object().setParent(character);
    followTransform->setParent(FollowTransform ? FollowTransform.get() : character ? character : originalParent);
}

// The reference object has a different parent, so it wouldn't disappear together with this one.
void RotateWithHMD::onDestroy() {
    if (followTransform) followTransform->destroy();
}

// Aligns the reference object with its parent, whose turns it then passes on. Runs again if the
// camera is lost and replaced.
void RotateWithHMD::findCamera() {
    camTransform = world().findByTag("MainCamera");
    if (!camTransform || !followTransform) return;
    followTransform->setPosition(camTransform->position());
    followTransform->setLocalRotation(noRotation);
}

void RotateWithHMD::onAfterFrame() {
    if (!camTransform) findCamera();
    if (!camTransform || !followTransform) return;
    SceneObject* space = FollowTransform ? FollowTransform.get() : Character ? &Character->object() : nullptr;
    Vector3 target = space ? space->position() - space->directionToWorld(Offset) : -Offset;
    // Height comes from the camera alone: with the camera at 1.6 and an Offset.y of -0.25 the
    // target is at 1.85.
    target.y = camTransform->position().y - Offset.y;
    float passed = world().clock.frameTime;
    // The velocity member carries the motion over from frame to frame, which smoothDamp needs to
    // move evenly.
    object().setPosition(smoothDamp(object().position(), target, velocity, MovementSmoothing, passed));
    object().setRotation(lerp(object().rotation(), followTransform->rotation(), passed * RotateSpeed));
}

// --- line from an item to a hand

void GrabbableBezierLine::onStart() {
    if (!LineToDraw) LineToDraw = object().get<LineRenderer>();
    show(nullptr);
}
// Changes the target and the renderer's state together; null hides the line.
void GrabbableBezierLine::show(Grabber* grabber) {
    lineToGrabber = grabber;
    if (LineToDraw) LineToDraw->setEnabled(grabber);
}
void GrabbableBezierLine::addHand(Grabber* grabber) {
    hands.push_back(grabber);
    show(grabber);
}
// Erases a single entry, so a hand that was listed as both near and remote keeps the line until
// both have ended. The line then goes to the hand that was added last among those left.
void GrabbableBezierLine::removeHand(Grabber* grabber) {
    auto hand = std::find(hands.begin(), hands.end(), grabber);
    if (hand != hands.end()) hands.erase(hand);
    show(hands.empty() ? nullptr : hands.back().get());
}
// Forgets all candidates. If an end event for one of them arrives later, removeHand finds nothing
// and the line stays hidden.
void GrabbableBezierLine::OnGrab(Grabber* grabber) {
    hands.clear();
    show(nullptr);
    thisGrabber = grabber;
}
void GrabbableBezierLine::OnBecomesClosestGrabbable(Grabber* grabber) {
    if (HighlightOnGrabbable) addHand(grabber);
}
void GrabbableBezierLine::OnNoLongerClosestGrabbable(Grabber* grabber) {
    if (HighlightOnGrabbable) removeHand(grabber);
}
void GrabbableBezierLine::OnBecomesClosestRemoteGrabbable(Grabber* grabber) {
    if (HighlightOnRemoteGrabbable) addHand(grabber);
}
void GrabbableBezierLine::OnNoLongerClosestRemoteGrabbable(Grabber* grabber) {
    if (HighlightOnRemoteGrabbable) removeHand(grabber);
}

void GrabbableBezierLine::onAfterFrame() {
    if (!LineToDraw) return;
    // A candidate hand comes first, then the hand that the item is flying to. The flight isn't
    // announced to this class, so the renderer's state is checked in each frame.
    Grabber* end = lineToGrabber                    ? lineToGrabber.get()
                   : grab && grab->RemoteGrabbing() ? grab->FlyingToGrabber()
                                                    : nullptr;
    if (LineToDraw->isEnabled() != bool(end)) LineToDraw->setEnabled(end);
    if (end) draw(object().position(), end->object().position());
}

void GrabbableBezierLine::draw(const Vector3& from, const Vector3& to) {
    // This is the control point of a quadratic curve, which bends towards it without reaching it.
    // With both ends at height 0 and an adjustment of 0.5, the middle of the curve is at 0.25.
    Vector3 bend = lerp(from, to, LerpAmount) + Vector3(0, HeightAdjustment, 0);
    LineToDraw->useWorldSpace = true;
    LineToDraw->setPositionCount(SegmentCount);
    for (int i = 0; i < SegmentCount; ++i) {
        float t = float(i) / float(SegmentCount), rest = 1 - t;
        LineToDraw->setPosition(i, from * (rest * rest) + bend * (2 * rest * t) + to * (t * t));
    }
}

}

using namespace Hestan;
DESCRIBE(Hestan::ConstrainLocalPosition, Component) {
    FIELDS(ConstrainLocalX, LocalXMin, LocalXMax, ConstrainLocalY, LocalYMin, LocalYMax, ConstrainLocalZ, LocalZMin,
           LocalZMax);
}
DESCRIBE(Hestan::FollowRigidbody, Component) { field<&Self::FollowTransform>("FollowTransform"); }
DESCRIBE(Hestan::FollowTransform, Component) { FIELDS(FollowTarget, MatchRotation, YOffset); }
DESCRIBE(Hestan::LineToTransform, Component) { field<&Self::ConnectTo>("ConnectTo"); }
DESCRIBE(Hestan::LookAtTransform, Component) { FIELDS(LookAt, UseLerp, Speed, UseUpdate, UseLateUpdate); }
DESCRIBE(Hestan::RotateTowards, Component) { field<&Self::TargetTransform>("TargetTransform"); }
DESCRIBE(Hestan::RotateWithHMD, Component) {
    FIELDS(FollowTransform, Character, Offset, RotateSpeed, MovementSmoothing, ParentToCharacter);
}
DESCRIBE(Hestan::ScaleBetweenPoints, Component) { FIELDS(Begin, End, DoUpdate, DoLateUpdate, LookAtTarget); }
DESCRIBE(Hestan::GrabbableBezierLine, Hestan::GrabbableEvents) {
    FIELDS(HighlightOnGrabbable, HighlightOnRemoteGrabbable, LineToDraw, SegmentCount, LerpAmount, HeightAdjustment);
}
