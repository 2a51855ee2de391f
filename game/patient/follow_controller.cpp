/*
 * Moves a hovering robot to a point beside the player and hands it over to physics while it is
 * held or thrown. Each frame FollowController levels the robot, lifts it off patients, and then
 * follows, with a capsule sweep that turns its path along obstacles. RobotFollowEvent sets
 * `isInHand` on a grab, which suspends all of this, and clears it once the released body has come
 * to rest. StartFollow makes the body kinematic again when the robot next follows.
 */
#include "game/patient/follow_controller.h"

#include "engine/physics/physics.h"
#include "game/base/layers.h"

using namespace engine;

void FollowController::onStart() {
    followTarget = world().find("MaleContrller/PlayerController/FollowPoint");
    lookatTarget = world().find("MaleContrller/PlayerController");
    rigidbody = object().get<Body>();
    capsule = object().get<CapsuleCollider>();
}

float FollowController::GetBodyHeight() { return capsule ? capsule->height() + 2 * capsule->radius() : 0; }
// The height difference is left out, so a robot above or below the player's eyes still counts as
// in view. With a level view direction, straight ahead gives 0 and directly beside gives 90, which
// is outside the default 65. Without a target the result is 0, which counts as in view.
float FollowController::GetViewAngle() {
    if (!followTarget) return 0;
    Vector3 offset = object().position() - followTarget->position();
    return angle(followTarget->forward(), Vector3(offset.x, 0, offset.z));
}

// The sign of y tells on which side of the view direction the robot is; follow() uses only that.
FollowController::Vector3 FollowController::GetCrossValue() {
    return followTarget ? normalized(cross(followTarget->forward(), object().position() - followTarget->position()))
                        : Vector3(0);
}

void FollowController::onFrame() {
    if (isInHand) return;
    // Keeps only the heading, because follow() may have pitched the robot towards its goal and a
    // throw may have tipped it over. riseAbovePatients() lays its capsule along the world's up
    // axis, which fits only a level robot.
    object().setRotation(euler(0, eulerAngles(object().rotation()).y, 0));
    riseAbovePatients();
    if (!followTarget) return;
    follow();
    showMenu();
}

// A hovering robot is kinematic, so it would hold down a patient who gets up below it.
void FollowController::riseAbovePatients() {
    if (!capsule || !rigidbody || !rigidbody->isKinematic()) return;
    constexpr float clearance = 0.05f, pace = 2; // metres, and metres per second
    // The distance from the middle to the centre of each end sphere: a height of 0.4 and a radius
    // of 0.1 give 0.4 / 2 - 0.1 = 0.1.
    Vector3 middle = object().toWorld(capsule->center()), cap = up * (capsule->height() / 2 - capsule->radius());
    Ref<Collider> touched;
    if (physics().overlapCapsule(middle + cap, middle - cap, capsule->radius() + clearance, {&touched, 1},
                                 1u << layers::ragdoll, Triggers::Ignore))
        object().move(up * (pace * world().clock.frameTime), true);
}

// Starting and stopping use different limits, so the robot doesn't jitter at one distance. By
// default it sets off beyond 1.5 m or when out of view, and StartFollow stops it within 0.5 m and
// in view; in between, it keeps doing what it did.
void FollowController::follow() {
    Vector3 goal = followTarget->position() + followTarget->rotation() * followOffset, here = object().position();
    curDistance = distance(goal, here);
    if (!CheckInViewFov() || curDistance > beginFollowDis) following = true;
    if (!following) return;
    moveDirection = normalized(goal - here);
    if (!isZero(moveDirection)) object().setRotation(lookRotation(moveDirection));
    if (GetViewAngle() > fov) {                              // move round to the front, on the side where the robot is
        float side = GetCrossValue().y < 0 ? -10.0f : 10.0f; // degrees
        Vector3 ahead = angleAxis(side, followTarget->up()) * followTarget->forward();
        moveDirection = normalized(followTarget->position() + ahead * endFollowDis - here);
    }
    // Gets the real goal even when the direction leads round to the front, because arrival is
    // measured against the goal.
    StartFollow(goal);
}

void FollowController::showMenu() {
    if (robotobjui) robotobjui->setActive(!following);
    // The exchange clears the request, so the scene is searched once per request. A menu found now
    // is shown or hidden from the next frame on.
    if (std::exchange(robotui, false)) robotobjui = world().find("UIRoot/RootOffset/RobotUISystem(Clone)");
}

void FollowController::StartFollow(const Vector3& followPos) {
    if (rigidbody) rigidbody->setKinematic(true);
    if (distance(followPos, object().position()) <= endFollowDis && CheckInViewFov()) {
        following = false;
        // Ends the faster return at 3 m/s that RobotFollowEvent sets after a release.
        moveSpeed = 1;
        return;
    }
    // This call also changes `moveDirection`, so it must come before the move. A direction that is
    // blocked completely comes back as zero, and the robot then stays where it is.
    float step = AdjustMoveDirection(moveDirection, moveSpeed * world().clock.frameTime);
    if (dot(moveDirection, moveDirection) >= 1e-10f) object().setPosition(object().position() + moveDirection * step);
}

// Turns the direction along an obstacle, and returns the distance that is free.
float FollowController::AdjustMoveDirection(Vector3& direction, float distance) {
    if (!capsule) return distance;
    Vector3 cap = up * (capsule->height() / 2 - capsule->radius());
    Vector3 top = object().toWorld(capsule->center() + cap), bottom = object().toWorld(capsule->center() - cap);
    auto sweep = [&] {
        return physics().capsuleCast(top, bottom, capsule->radius(), direction, distance, uint32_t(mask));
    };
    // Drops each world axis along which the direction runs into the wall. Example: (0.6, 0, 0.8)
    // against the normal (0, 0, -1) loses its z part and becomes (1, 0, 0) once normalized.
    if (!isZero(direction))
        if (Hit wall = sweep())
            for (int i = 0; i < 3; ++i)
                if (direction[i] * wall.normal[i] < 0) direction[i] = 0;
    direction = normalized(direction);
    if (isZero(direction)) return distance;
    // The turned direction may meet another obstacle, so a second sweep limits the step to the
    // free distance.
    Hit wall = sweep();
    return wall ? wall.distance : distance;
}

// --- in a hand

void RobotFollowEvent::onStart() {
    followController = Robot ? Robot->get<FollowController>() : nullptr;
    rb = object().get<Body>();
}

void RobotFollowEvent::OnGrab(Hestan::Grabber* grabber) {
    GrabbableEvents::OnGrab(grabber);
    // Cancels the wait for rest if the robot is caught in flight; otherwise a still hand would let
    // it start following while held.
    isbool = false;
    if (rb) rb->setKinematic(false); // the robot stops hovering, so that the hand can move it
    if (!followController) return;
    followController->following = false;
    followController->isInHand = true;
}

// `isInHand` stays true here, so that FollowController doesn't stop the throw; onFrame clears it
// when the speed is down to 0.1 m/s.
void RobotFollowEvent::OnRelease() {
    isbool = true;
    if (rb) rb->setKinematic(false); // so that the robot can be thrown
    if (followController) followController->isKinematic_ = true;
}

void RobotFollowEvent::onFrame() {
    if (!isbool || !rb || length(rb->velocity()) > 0.1f) return;
    isbool = false;
    if (!followController) return;
    followController->moveSpeed = 3;
    followController->isInHand = false;
}

void RobotController::UpdateTransform(const Vector3& localPosition, const Quaternion& localRotation) {
    object().setLocalPose(localPosition, localRotation);
}

// Returns the distance that is free, and as a second result the direction turned along an obstacle.
static float adjustDirection(FollowController& robot, const Vector3& direction, float distance, Vector3& adjusted) {
    adjusted = direction;
    return robot.AdjustMoveDirection(adjusted, distance);
}

DESCRIBE(FollowController, Component) {
    FIELDS(beginFollowDis, endFollowDis, curDistance, fov, moveSpeed, moveDirection, mask, following, robotui,
           isKinematic_, followTarget, followOffset);
    METHODS(GetBodyHeight, StartFollow);
    // Registers the wrapper under the method's name, so that callers get the turned direction as a
    // result instead of through a reference.
    extension<adjustDirection>("AdjustMoveDirection");
    METHODS(CheckInViewFov, GetViewAngle, GetCrossValue);
}
DESCRIBE(RobotFollowEvent, Hestan::GrabbableEvents) { field<&Self::Robot>("Robot"); }
DESCRIBE(RobotController, Component) { method<&Self::UpdateTransform>("UpdateTransform"); }
