#include "game/patient/follow_controller.h"

#include "engine/physics/physics.h"

using namespace engine;

static Vector3 directionOf(const Vector3& way) {
    float far = length(way);
    return far > 1e-5f ? way / far : Vector3(0);
}

void FollowController::onStart() {
    followTarget = world().find("MaleContrller/PlayerController/FollowPoint");
    lookatTarget = world().find("MaleContrller/PlayerController");
    _rigidbody = object().get<Body>();
    _capsule = object().get<CapsuleCollider>();
}
float FollowController::GetBodyHeight() { return _capsule ? _capsule->height() + 2 * _capsule->radius() : 0; }
float FollowController::GetViewAngle() {
    if (!followTarget) return 0;
    Vector3 there = object().position() - followTarget->position();
    return angle(followTarget->forward(), Vector3(there.x, 0, there.z));
}
FollowController::Vector3 FollowController::GetCrossValue() {
    return followTarget ? directionOf(cross(followTarget->forward(), object().position() - followTarget->position()))
                        : Vector3(0);
}

void FollowController::onFrame() {
    if (isInHand) return;
    object().setRotation(euler(0, eulerAngles(object().rotation()).y, 0));
    if (!followTarget) return;
    follow();
    showMenu();
}
void FollowController::follow() {
    Vector3 goal = followTarget->position() + followTarget->rotation() * followOffset, here = object().position();
    curDistance = distance(goal, here);
    if (!CheckInViewFov() || curDistance > beginFollowDis) following = true;
    if (!following) return;
    moveDirection = directionOf(goal - here);
    if (!isZero(moveDirection)) object().setRotation(lookRotation(moveDirection));
    if (GetViewAngle() > fov) {                              // it comes round to the front, on its own side
        float side = GetCrossValue().y < 0 ? -10.0f : 10.0f; // degrees
        Vector3 ahead = angleAxis(side, followTarget->up()) * followTarget->forward();
        moveDirection = directionOf(followTarget->position() + ahead * endFollowDis - here);
    }
    StartFollow(goal);
}
void FollowController::showMenu() {
    if (robotobjui) robotobjui->setActive(!following);
    if (std::exchange(robotui, false)) robotobjui = world().find("UIRoot/RootOffset/RobotUISystem(Clone)");
}

void FollowController::StartFollow(const Vector3& followPos) {
    if (_rigidbody) _rigidbody->setKinematic(true);
    if (distance(followPos, object().position()) <= endFollowDis && CheckInViewFov()) {
        following = false;
        moveSpeed = 1;
        return;
    }
    float way = AdjustMoveDirection(moveDirection, moveSpeed * world().clock.frameTime);
    if (dot(moveDirection, moveDirection) >= 1e-10f) object().setPosition(object().position() + moveDirection * way);
}

// Slides along what stands in its way.
float FollowController::AdjustMoveDirection(Vector3& direction, float distance) {
    if (!_capsule) return distance;
    Vector3 cap = up * (_capsule->height() / 2 - _capsule->radius());
    Vector3 top = object().toWorld(_capsule->center() + cap), bottom = object().toWorld(_capsule->center() - cap);
    auto sweep = [&] {
        return physics().capsuleCast(top, bottom, _capsule->radius(), direction, distance, uint32_t(mask));
    };
    if (!isZero(direction))
        if (Hit wall = sweep())
            for (int i = 0; i < 3; ++i)
                if (direction[i] * wall.normal[i] < 0) direction[i] = 0;
    direction = directionOf(direction);
    if (isZero(direction)) return distance;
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
    isbool = false;
    if (rb) rb->setKinematic(false); // it hovers no more, and comes along
    if (!followController) return;
    followController->following = false;
    followController->isInHand = true;
}
void RobotFollowEvent::OnRelease() {
    isbool = true;
    if (rb) rb->setKinematic(false); // it flies as it was thrown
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

// Scripts give the direction, and get it back after the distance.
static float adjustDirection(FollowController& robot, const Vector3& direction, float distance, Vector3& adjusted) {
    adjusted = direction;
    return robot.AdjustMoveDirection(adjusted, distance);
}

DESCRIBE(FollowController, Component) {
    field<&Self::beginFollowDis>("beginFollowDis");
    field<&Self::endFollowDis>("endFollowDis");
    field<&Self::curDistance>("curDistance");
    field<&Self::fov>("fov");
    field<&Self::moveSpeed>("moveSpeed");
    field<&Self::moveDirection>("moveDirection");
    field<&Self::mask>("mask");
    field<&Self::following>("following");
    field<&Self::robotui>("robotui");
    field<&Self::isKinematic_>("isKinematic_");
    field<&Self::followTarget>("followTarget");
    field<&Self::followOffset>("followOffset");
    method<&Self::GetBodyHeight>("GetBodyHeight");
    method<&Self::StartFollow>("StartFollow");
    extension<adjustDirection>("AdjustMoveDirection");
    method<&Self::CheckInViewFov>("CheckInViewFov");
    method<&Self::GetViewAngle>("GetViewAngle");
    method<&Self::GetCrossValue>("GetCrossValue");
}
DESCRIBE(RobotFollowEvent, Hestan::GrabbableEvents) { field<&Self::Robot>("Robot"); }
DESCRIBE(RobotController, Component) { method<&Self::UpdateTransform>("UpdateTransform"); }
