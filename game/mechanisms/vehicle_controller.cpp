/*
 * Drives a car from two stored inputs, `SteeringAngle` and `MotorInput`, which the setters or the
 * triggers write. `onFrame` reads the triggers, starts the engine when there is motor input, and
 * updates the sound and the speed label. `onStep` measures the speed and passes steering and
 * torque to the wheel colliders, whose poses the visible wheels copy. Torque reaches the wheels
 * only once the cranking routine has set `EngineOn`.
 */
#include "game/mechanisms/vehicle_controller.h"

#include "game/base/vr_utils.h"
#include "game/controls/input_bridge.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void VehicleController::onStart() {
    rb = object().get<Body>();
    initialPosition = object().position();
    initialRotation = object().rotation();
}

void VehicleController::onFrame() {
    isHoldingSteering = SteeringGrabbable && SteeringGrabbable->BeingHeld;
    if (CheckTriggerInput) GetTorqueInputFromTriggers();
    // Using the motor input starts the engine by itself; the threshold ignores the small values of
    // a stick at rest.
    if (std::abs(MotorInput) > 0.01f && !EngineOn) CrankEngine();
    if (crankingEngine) return;
    UpdateEngineAudio();
    if (SpeedLabel) SpeedLabel->setText(format("{0:n0}", CurrentSpeed));
    CheckOutOfBounds();
    wasHoldingSteering = isHoldingSteering;
}

void VehicleController::GetTorqueInputFromTriggers() {
    const InputBridge& input = InputBridge::Instance();
    // Both triggers work against each other: 0.8 on the right and 0.3 on the left give 0.5.
    if (isHoldingSteering) SetMotorTorqueInput(input.RightTrigger - input.LeftTrigger);
    else if (wasHoldingSteering) SetMotorTorqueInput(0.0f);
}

void VehicleController::CheckOutOfBounds() {
    // A car this far down has fallen off the ground and returns to the pose that it had at the
    // start.
    if (object().position().y >= -500) return;
    object().setPose(initialPosition, initialRotation);
    if (!rb) return;
    rb->setVelocity(Vector3(0)); // otherwise the car would still be falling so fast that it goes through the ground
    rb->setAngularVelocity(Vector3(0));
}

// --- engine

void VehicleController::playEngine(AudioClip* clip, bool loop) {
    // Without a clip, the current sound goes on unchanged.
    if (!clip || !EngineAudio) return;
    EngineAudio->clip = clip;
    EngineAudio->loop = loop;
    EngineAudio->play();
}

void VehicleController::CrankEngine() {
    if (!crankingEngine && !EngineOn) start(crankEngine());
}

Routine VehicleController::crankEngine() {
    // Set before the first wait, so that the calls from the following frames don't start a second
    // routine.
    crankingEngine = true;
    playEngine(CrankSound, false);
    co_await seconds(CrankTime);
    playEngine(IdleSound, true);
    co_await frameEnd();
    crankingEngine = false;
    EngineOn = true;
}

void VehicleController::onDisable() {
    // If the flag remained set, `onFrame` would return early from then on and `CrankEngine`
    // couldn't start the engine again.
    if (!object().isActive()) crankingEngine = false; // deactivation has ended the routine
}
void VehicleController::UpdateEngineAudio() {
    if (EngineAudio && EngineOn)
        EngineAudio->pitch = clamp((MaxSpeed > 0 ? CurrentSpeed / MaxSpeed : 0) + 0.5f, -0.1f, 3);
}

// --- wheels

void VehicleController::onStep() {
    // The factor converts metres per second to km/h: 5 m/s are 18 km/h.
    if (rb) CurrentSpeed = float(roundEven(length(rb->velocity()) * 3.6f, 3));
    UpdateWheelTorque();
}

void VehicleController::UpdateWheelTorque() {
    // With the engine off, the wheels get 0 rather than keeping their last torque; steering works
    // regardless.
    float torque = EngineOn ? MotorInput * MotorTorque : 0;
    for (const WheelObject& wheel : Wheels) {
        if (!wheel.Wheel) continue;
        if (wheel.ApplySteering) wheel.Wheel->steerAngle = SteeringAngle * MaxSteeringAngle;
        if (wheel.ApplyTorque) wheel.Wheel->motorTorque = torque;
        UpdateWheelVisuals(wheel);
    }
}

void VehicleController::UpdateWheelVisuals(const WheelObject& wheel) {
    if (wheel.WheelVisual && wheel.Wheel) wheel.WheelVisual->setPose(wheel.Wheel->worldPose());
}

void VehicleController::onContactBegin(const Contact& contact) {
    // Slow touches make no sound, and a contact without points has no position to play one at.
    if (!CollisionSound || length(contact.relativeVelocity) <= 0.1f || contact.points.empty()) return;
    VRUtils::Instance().PlaySpatialClipAt(CollisionSound, contact.points[0].position, 1);
}

}

using namespace Hestan;
DESCRIBE(Hestan::WheelObject, Record) {
    constructor<>();
    FIELDS(Wheel, WheelVisual, ApplyTorque, ApplySteering);
}
DESCRIBE(Hestan::VehicleController, Component) {
    FIELDS(MotorTorque, MaxSpeed, MaxSteeringAngle, CheckTriggerInput, SteeringGrabbable, EngineOn, CrankTime,
           SpeedLabel, EngineAudio, IdleSound, CrankSound, CollisionSound, SteeringAngle, MotorInput);
    // The value is measured again in physics steps, so it isn't saved.
    field<&Self::CurrentSpeed>("CurrentSpeed").isStored = false;
    FIELDS(Wheels);
    // Each setter is registered twice under one name, for a single value and for both axes of a
    // stick; `Args` selects the overload.
    method<Args<float>::of(&Self::SetSteeringAngle)>("SetSteeringAngle");
    method<Args<Vector2>::of(&Self::SetSteeringAngle)>("SetSteeringAngle");
    method<Args<float>::of(&Self::SetSteeringAngleInverted)>("SetSteeringAngleInverted");
    method<Args<Vector2>::of(&Self::SetSteeringAngleInverted)>("SetSteeringAngleInverted");
    method<Args<float>::of(&Self::SetMotorTorqueInput)>("SetMotorTorqueInput");
    method<Args<Vector2>::of(&Self::SetMotorTorqueInput)>("SetMotorTorqueInput");
    method<Args<float>::of(&Self::SetMotorTorqueInputInverted)>("SetMotorTorqueInputInverted");
    method<Args<Vector2>::of(&Self::SetMotorTorqueInputInverted)>("SetMotorTorqueInputInverted");
    METHODS(CrankEngine);
}
