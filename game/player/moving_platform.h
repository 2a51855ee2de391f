#pragma once

#include "engine/physics/body.h"
#include "engine/scene/world.h"

enum class MovingPlatformMethod { ParentToPlatform, PositionDifference };

// A point of a path.
class Waypoint : public engine::Component {
public:
    engine::Ref<Waypoint> Destination; // the next waypoint; null at the end of the path
};

// Moves a kinematic body from waypoint to waypoint, waiting at each.
class MoveToWaypoint : public engine::Component {
public:
    bool IsActive = true;
    engine::Ref<Waypoint> Destination;
    float MovementSpeed = 1; // metres per second
    bool ReachedDestination = false;
    float StartDelay = 0; // seconds, at the start and at each waypoint
    bool MoveInUpdate = true, MoveInFixedUpdate = true;
    engine::Vector3 PositionDifference{0}; // metres moved since the previous frame

    void resetDelayStatus(); // starts the delay again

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

// Measures its own movement in each frame, so that a player who stands on it can be moved along.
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
