/*
 * Declares a car whose controls are plain setters, so that different input devices can drive it.
 * The setters only store a value; the physics step applies it to the wheels, so the last one set
 * before a step wins. A stored value stays in effect until another one replaces it. The virtual
 * methods let a derived class replace single parts of the update.
 */
#pragma once

#include "engine/audio/source.h"
#include "engine/physics/wheel.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// Connects a wheel's collider with its visible model. The two flags decide whether it is driven,
// steered, both or neither; an entry without a collider is skipped.
struct WheelObject {
    engine::Ref<engine::WheelCollider> Wheel;
    engine::Ref<engine::SceneObject> WheelVisual;
    bool ApplyTorque = false, ApplySteering = false;
};

// A small car. A steering wheel, a joystick or the triggers control it with values from -1 to 1.
class VehicleController : public engine::Component {
public:
    float MotorTorque = 500; // newton metres per wheel
    float MaxSpeed = 30;     // km/h; only used for the sound of the engine
    // Degrees at full input; an input of 0.5 steers by 22.5.
    float MaxSteeringAngle = 45;
    bool CheckTriggerInput = true; // the triggers control the motor while the steering is held
    engine::Ref<Grabbable> SteeringGrabbable;
    // If true from the start, the car drives without cranking.
    bool EngineOn = false;
    float CrankTime = 0.1f; // seconds
    engine::Ref<engine::Label> SpeedLabel;
    engine::Ref<engine::AudioSource> EngineAudio;
    engine::Keep<engine::AudioClip> IdleSound, CrankSound, CollisionSound;
    float SteeringAngle = 0, MotorInput = 0; // -1 to 1
    // Overwritten in each physics step if the object has a body.
    float CurrentSpeed = 0;                  // km/h
    std::vector<WheelObject> Wheels;

    virtual void SetSteeringAngle(float steerAngle) { SteeringAngle = steerAngle; }
    virtual void SetSteeringAngleInverted(float steerAngle) { SteeringAngle = -steerAngle; }
    // Of a stick's two axes, x steers and y drives the motor.
    virtual void SetSteeringAngle(engine::Vector2 steerAngle) { SteeringAngle = steerAngle.x; }
    virtual void SetSteeringAngleInverted(engine::Vector2 steerAngle) { SteeringAngle = -steerAngle.x; }
    virtual void SetMotorTorqueInput(float input) { MotorInput = input; }
    virtual void SetMotorTorqueInputInverted(float input) { MotorInput = -input; }
    virtual void SetMotorTorqueInput(engine::Vector2 input) { MotorInput = input.y; }
    virtual void SetMotorTorqueInputInverted(engine::Vector2 input) { MotorInput = -input.y; }

    // Does nothing while the engine is running or already being cranked.
    virtual void CrankEngine();
    virtual void CheckOutOfBounds();
    virtual void GetTorqueInputFromTriggers();
    virtual void UpdateWheelTorque();
    virtual void UpdateWheelVisuals(const WheelObject& wheel);
    virtual void UpdateEngineAudio();
    void onStart() override;
    void onFrame() override;
    void onStep() override;
    void onDisable() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    engine::Routine crankEngine();
    void playEngine(engine::AudioClip* clip, bool loop);
    // The pose at the start, to which the car returns after falling too far.
    engine::Vector3 initialPosition{0};
    engine::Quaternion initialRotation{1, 0, 0, 0};
    engine::Ref<engine::Body> rb;
    // The first flag holds the state of the previous frame, which reveals the moment of release.
    bool wasHoldingSteering = false, isHoldingSteering = false, crankingEngine = false;
};

}
