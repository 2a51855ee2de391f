#pragma once

#include "engine/physics/body.h"
#include "engine/scene/world.h"

enum class MovingPlatformMethod { ParentToPlatform, PositionDifference };

// A point of a path.
class Waypoint : public engine::Component {
public:
    engine::Ref<Waypoint> Destination; // the next one; none ends the path
};

// Moves a kinematic body from waypoint to waypoint, waiting at each.
class MoveToWaypoint : public engine::Component {
public:
    bool IsActive = true;
    engine::Ref<Waypoint> Destination;
    float MovementSpeed = 1; // metres a second
    bool ReachedDestination = false;
    float StartDelay = 0; // seconds, at the start and at each waypoint
    bool MoveInUpdate = true, MoveInFixedUpdate = true;
    engine::Vector3 PositionDifference{0}; // since the frame before

    void resetDelayStatus(); // it waits anew

    void onStart() override;
    void onFrame() override;
    void onStep() override;

private:
    void movePlatform();
    engine::Ref<engine::Body> rigid;
    engine::Vector3 previousPosition{0};
    float delayedTime = 0;
    bool reachedDelay = false;
};

// Knows how far it moved in a frame, so that who stands on it can ride along.
class MovingPlatform : public engine::Component {
public:
    MovingPlatformMethod MovementMethod = MovingPlatformMethod::ParentToPlatform;
    engine::Vector3 PositionDelta{0};
    engine::Quaternion RotationDelta = engine::noRotation;

    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    engine::Pose previous;
};
