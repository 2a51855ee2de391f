#pragma once

#include "engine/graphics/line.h"
#include "engine/physics/character.h"
#include "game/grab/grabbable_events.h"

// Small components that align an object with another one.
namespace Hestan {

using engine::Ref;
using engine::SceneObject;

class ConstrainLocalPosition : public engine::Component {
public:
    bool ConstrainLocalX = false, ConstrainLocalY = false, ConstrainLocalZ = false;
    float LocalXMin = -1, LocalXMax = 1, LocalYMin = -1, LocalYMax = 1, LocalZMin = -1, LocalZMax = 1;
    void onFrame() override;
};

class FollowRigidbody : public engine::Component {
public:
    Ref<SceneObject> FollowTransform;
    void onStart() override { rigid = object().get<engine::Body>(); }
    void onStep() override;

private:
    Ref<engine::Body> rigid;
};

class FollowTransform : public engine::Component {
public:
    Ref<SceneObject> FollowTarget;
    bool MatchRotation = true;
    float YOffset = 0; // metres
    void onFrame() override;
};

// Draws a straight line from its object to another one.
class LineToTransform : public engine::Component {
public:
    Ref<SceneObject> ConnectTo;
    void onAfterFrame() override;

private:
    Ref<engine::LineRenderer> line;
};

class LookAtTransform : public engine::Component {
public:
    Ref<SceneObject> LookAt;
    bool UseLerp = true;
    float Speed = 20; // smoothing rate, per second
    bool UseUpdate = false, UseLateUpdate = true;
    void onFrame() override;
    void onAfterFrame() override;

private:
    void look();
};

// Turns its object towards a target, by at most one radian per second.
class RotateTowards : public engine::Component {
public:
    Ref<SceneObject> TargetTransform;
    void onFrame() override;
};

// Follows the player at a fixed height relative to their head, and turns with them.
class RotateWithHMD : public engine::Component {
public:
    Ref<SceneObject> FollowTransform;
    Ref<engine::CharacterCapsule> Character;
    engine::Vector3 Offset{0, -0.25f, 0}; // metres, subtracted: a negative y is above the head
    float RotateSpeed = 5;                // smoothing rate, per second
    float MovementSmoothing = 0;          // seconds
    bool ParentToCharacter = false;
    void onStart() override;
    void onAfterFrame() override;
    void onDestroy() override;

private:
    void findCamera();
    engine::Vector3 velocity{0};
    Ref<SceneObject> followTransform; // created in `onStart`; provides the target rotation
    Ref<SceneObject> camTransform;
};

// Stretches its object between two points.
class ScaleBetweenPoints : public engine::Component {
public:
    Ref<SceneObject> Begin, End;
    bool DoUpdate = true, DoLateUpdate = false, LookAtTarget = false;
    void onFrame() override;
    void onAfterFrame() override;

private:
    void stretch();
};

// Draws a curve from an item to the hand that could grab it or that pulls it from afar.
class GrabbableBezierLine : public GrabbableEvents {
public:
    bool HighlightOnGrabbable = true, HighlightOnRemoteGrabbable = true;
    Ref<engine::LineRenderer> LineToDraw; // null: uses the one on this object
    int SegmentCount = 100;
    float LerpAmount = 0.5f;       // position of the bend, 0 (item) to 1 (hand)
    float HeightAdjustment = 0.5f; // metres that the bend is raised
    Ref<Grabber> lineToGrabber;

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    using GrabbableEvents::OnNoLongerClosestGrabbable;
    using GrabbableEvents::OnNoLongerClosestRemoteGrabbable;
    void OnGrab(Grabber* grabber) override;
    void OnBecomesClosestGrabbable(Grabber* grabber) override;
    void OnNoLongerClosestGrabbable(Grabber* grabber) override;
    void OnBecomesClosestRemoteGrabbable(Grabber* grabber) override;
    void OnNoLongerClosestRemoteGrabbable(Grabber* grabber) override;
    void onStart() override;
    void onAfterFrame() override;

private:
    void addHand(Grabber* grabber);
    void removeHand(Grabber* grabber);
    void show(Grabber* grabber);
    void draw(const engine::Vector3& from, const engine::Vector3& to);
    std::vector<Ref<Grabber>> hands; // hands that could grab the item; a near grab and a remote one count separately
};

}
