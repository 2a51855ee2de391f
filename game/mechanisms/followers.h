#pragma once

#include "engine/graphics/line.h"
#include "engine/physics/character.h"
#include "game/grab/grabbable_events.h"

// Small components that keep an object where another one wants it.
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

// A straight line from here to there.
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
    float Speed = 20; // part of the way a second
    bool UseUpdate = false, UseLateUpdate = true;
    void onFrame() override;
    void onAfterFrame() override;

private:
    void look();
};

// Turns to look at something, by at most a radian a second.
class RotateTowards : public engine::Component {
public:
    Ref<SceneObject> TargetTransform;
    void onFrame() override;
};

// Hangs at the player's belt, at the height of his head, and turns with him.
class RotateWithHMD : public engine::Component {
public:
    Ref<SceneObject> FollowTransform;
    Ref<engine::CharacterCapsule> Character;
    engine::Vector3 Offset{0, -0.25f, 0};
    float RotateSpeed = 5, MovementSmoothing = 0; // part of the way a second; seconds
    bool ParentToCharacter = false;
    void onStart() override;
    void onAfterFrame() override;
    void onDestroy() override;

private:
    void findCamera();
    engine::Vector3 velocity{0};
    Ref<SceneObject> followTransform, camTransform; // the first is made here: it turns as this should
};

// A bar between two points.
class ScaleBetweenPoints : public engine::Component {
public:
    Ref<SceneObject> Begin, End;
    bool DoUpdate = true, DoLateUpdate = false, LookAtTarget = false;
    void onFrame() override;
    void onAfterFrame() override;

private:
    void stretch();
};

// A curve from a thing to the hand that could take it, or to which it flies.
class GrabbableBezierLine : public GrabbableEvents {
public:
    bool HighlightOnGrabbable = true, HighlightOnRemoteGrabbable = true;
    Ref<engine::LineRenderer> LineToDraw; // none: its own
    int SegmentCount = 100;
    float LerpAmount = 0.5f, HeightAdjustment = 0.5f; // where it bends, and by how many metres upwards
    Ref<Grabber> lineToGrabber;

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    using GrabbableEvents::OnNoLongerClosestGrabbable;
    using GrabbableEvents::OnNoLongerClosestRemoteGrabbable;
    void OnGrab(Grabber* grabber) override;
    void OnBecomesClosestGrabbable(Grabber* grabber) override;
    void OnNoLongerClosestGrabbable(Grabber*) override;
    void OnBecomesClosestRemoteGrabbable(Grabber* grabber) override;
    void OnNoLongerClosestRemoteGrabbable(Grabber*) override;
    void onStart() override;
    void onAfterFrame() override;

private:
    void show(Grabber* grabber);
    void draw(const engine::Vector3& from, const engine::Vector3& to);
};

}
