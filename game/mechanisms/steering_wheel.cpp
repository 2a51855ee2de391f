/*
 * Turns the movement of the holding hands into a wheel angle and reports it. In each frame, the
 * hands' positions in the wheel's plane are compared with those stored by the last call, and the
 * difference is added to `targetAngle`. `smoothedAngle` follows that target, or runs back to 0
 * after release, and drives the visible part and the scaled value. Because only differences are
 * added up, the wheel can turn further than 180 degrees.
 */
#include "game/mechanisms/steering_wheel.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/mechanisms/angles.h"

using namespace engine;

namespace Hestan {

Grabber* SteeringWheel::holder(ControllerHand side) const {
    if (!grab) return nullptr;
    for (auto& grabber : grab->HeldByGrabbers())
        if (grabber && grabber->HandSide == side && grabber->HeldGrabbable == grab) return grabber;
    return nullptr;
}

Vector3 SteeringWheel::pointOf(const Grabber& grabber) const {
    return object().toLocal(grabber.object().position()) * Vector3(1, 1, 0);
}
void SteeringWheel::OnGrab(Grabber* grabber) {
    if (!grabber) return;
    (grabber == GetSecondaryGrabber() ? secondary : primary) = Hand{grabber, pointOf(*grabber)};
}

void SteeringWheel::onFrame() {
    if (grab && grab->BeingHeld) UpdateAngleCalculations();
    else if (ReturnToCenter) ReturnToCenterAngle();
    ApplyAngleToSteeringWheel(Angle());
    CallEvents();
    // A listener of the events may have destroyed this wheel.
    if (!isAlive()) return;
    UpdatePreviewText();
    // This must come after `CallEvents`, which compares the two angles to detect a change.
    UpdatePreviousAngle(targetAngle);
}

// The first call for a hand only stores its position, because `OnGrab` isn't called for the second hand.
float SteeringWheel::turnBy(Hand& hand, Grabber* grabber) {
    // Forgetting the point makes the next grab start from a new one instead of jumping by the
    // distance between the two.
    if (!grabber) return hand = {}, 0;
    Vector3 point = pointOf(*grabber), before = hand.grabber == grabber ? hand.point : point;
    hand = {grabber, point};
    float turned = angle(before, point);
    // The sign is that of the cross product's z: from (1, 0) to (0, 1) it is 1, so the turn is +90
    // degrees.
    return before.x * point.y - before.y * point.x < 0 ? -turned : turned;
}

void SteeringWheel::UpdateAngleCalculations() {
    Grabber *right = GetPrimaryGrabber(), *left = GetSecondaryGrabber();
    // Both hands are measured even if only one counts, which keeps their stored points up to date.
    float turned = turnBy(primary, right), turnedByLeft = turnBy(secondary, left);
    if (AllowTwoHanded) turned += turnedByLeft;
    // If both hands turn by 10 degrees, the wheel turns by (10 + 10) / 2 = 10, not by 20.
    targetAngle += right && left ? turned / 2 : turned;
    smoothedAngle =
        RotationSpeed == 0 ? targetAngle : lerp(smoothedAngle, targetAngle, world().clock.frameTime * RotationSpeed);
    if (MinAngle == 0 || MaxAngle == 0) return;
    targetAngle = clamp(targetAngle, MinAngle, MaxAngle);
    smoothedAngle = clamp(smoothedAngle, MinAngle, MaxAngle);
}

void SteeringWheel::ReturnToCenterAngle() {
    smoothedAngle = moveTowards(smoothedAngle, 0, world().clock.frameTime * ReturnToCenterSpeed);
    if (std::abs(smoothedAngle) < 0.02f) smoothedAngle = 0;
    // The next grab then continues from the angle at which the wheel is now.
    targetAngle = smoothedAngle;
}

void SteeringWheel::ApplyAngleToSteeringWheel(float angle) {
    if (RotatorObject) RotatorObject->setLocalEulerAngles({0, 0, angle});
}
float SteeringWheel::GetScaledValue(float value, float min, float max) {
    // With limits of -360 and 360, an angle of 180 is at 0.75 of the range and gives 0.5.
    return min == max ? 0 : fractionOf(value, min, max) * 2 - 1;
}

void SteeringWheel::CallEvents() {
    if (targetAngle != previousTargetAngle) onAngleChange.raise(targetAngle);
    if (isAlive()) onValueChange.raise(ScaleValue());
}

void SteeringWheel::UpdatePreviewText() {
    if (DebugText) DebugText->setText(format("{0}\n{1:F2}", int(-Angle()), -ScaleValue()));
}

}

using namespace Hestan;
DESCRIBE(Hestan::SteeringWheel, Hestan::GrabbableEvents) {
    FIELDS(MinAngle, MaxAngle, RotatorObject, RotationSpeed, AllowTwoHanded, ReturnToCenter, ReturnToCenterSpeed,
           DebugText);
    EVENTS(onAngleChange, onValueChange);
    FIELDS(ShowEditorGizmos);
    PROPERTIES(Angle, RawAngle, ScaleValue, AngleInverted, ScaleValueInverted);
}
