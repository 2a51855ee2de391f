/*
 * Moves kinematic bodies along a chain of waypoints and measures how far platforms move and turn
 * per frame. `onFrame` counts down the waiting time and `onStep` moves the body once that time is
 * over, so the two share `reachedDelay`. Reaching a waypoint starts the delay again and selects
 * the next one.
 */
#include "game/player/moving_platform.h"

#include "game/player/player_gravity.h"

using namespace engine;

void MoveToWaypoint::onStart() {
    rigid = object().getOrAdd<Body>();
    rigid->setKinematic(true);
    previousPosition = object().position();
}

void MoveToWaypoint::resetDelayStatus() {
    reachedDelay = false;
    delayedTime = 0;
}

void MoveToWaypoint::onFrame() {
    if (!reachedDelay) {
        delayedTime += world().clock.frameTime;
        // A `StartDelay` of 0 is over in the first frame.
        reachedDelay = StartDelay <= delayedTime;
    }
    PositionDifference = object().position() - previousPosition;
    previousPosition = object().position();
}

void MoveToWaypoint::onStep() {
    // Kinematic bodies move in physics steps, whichever of the two flags is set.
    if (MoveInUpdate || MoveInFixedUpdate) movePlatform();
}

void MoveToWaypoint::movePlatform() {
    if (!IsActive || ReachedDestination || !reachedDelay || !Destination || !rigid) return;
    Vector3 goal = Destination->object().position(), here = rigid->simulatedPose().position;
    // Doesn't overshoot the goal. At 1 m/s and a step of 0.02 s, the body moves at most 0.02 m.
    rigid->moveTo(moveTowards(here, goal, MovementSpeed * world().clock.step));
    // `here` is the position before this step's move, so arrival is noticed one step after the
    // body has come within 2 cm.
    if (distance(here, goal) >= 0.02f) return;
    resetDelayStatus();
    ReachedDestination = !Destination->Destination;
    if (!ReachedDestination) Destination = Destination->Destination;
}

void MovingPlatform::onStart() { previous = object().pose(); }

void MovingPlatform::onFrame() {
    Pose current = object().pose();
    PositionDelta = current.position - previous.position;
    // The turn that leads from the previous rotation to the current one: multiplied by
    // `previous.rotation`, it gives `current.rotation`.
    RotationDelta = current.rotation * inverse(previous.rotation);
    previous = current;
}

void MovingPlatform::onDisable() {
    if (auto* rider = object().inChildren<Hestan::PlayerMovingPlatformSupport>(true))
        rider->StepOff(); // otherwise the player would be disabled with the platform
}

DESCRIBE_ENUM(MovingPlatformMethod, ParentToPlatform, PositionDifference);
DESCRIBE(Waypoint, Component) { field<&Self::Destination>("Destination"); }
DESCRIBE(MoveToWaypoint, Component) {
    FIELDS(IsActive, Destination, MovementSpeed, ReachedDestination, StartDelay, MoveInUpdate, MoveInFixedUpdate);
    METHODS(resetDelayStatus);
}
DESCRIBE(MovingPlatform, Component) { field<&Self::MovementMethod>("MovementMethod"); }
