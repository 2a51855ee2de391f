#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabbable.h"

namespace Hestan {

using Vector2Event = engine::Event<engine::Vector2>;

// A joystick that points along its z axis and leans towards the hand that holds it.
class JoystickControl : public engine::Component {
public:
    float DeadZone = 0.001f; // smaller values of `LeverVector` count as 0
    float MinDegrees = -45, MaxDegrees = 45;
    float LeverPercentageX = 0;     // sideways, 0 to 100
    float LeverPercentageY = 0;     // forwards, 0 to 100
    engine::Vector2 LeverVector{0}; // both axes, -1 to 1
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;          // smoothing rate, per second
    bool KinematicWhileInactive = false; // true: kinematic and returning to the centre while no hand holds it
    FloatFloatEvent onJoystickChange;    // raised in each frame with both percentages
    Vector2Event onJoystickVectorChange; // raised in each frame with `LeverVector`

    virtual void OnJoystickChange(float leverX, float leverY) { onJoystickChange.raise(leverX, leverY); }
    virtual void OnJoystickChange(engine::Vector2 joystickVector) { onJoystickVectorChange.raise(joystickVector); }
    void onStart() override;
    void onStep() override;
    void onFrame() override;

private:
    void look();
    void stop();
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::Body> rigid;
    float angleX = 0, angleY = 0; // whole degrees
};

// A joystick made of two nested hinges.
class JoystickVehicleControl : public engine::Component {
public:
    engine::Ref<Grabbable> JoystickGrabbable;
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;
    engine::Ref<engine::SceneObject> HingeXTransform, HingeYTransform;
    float MinXAngle = -45, MaxXAngle = 45, MinYAngle = -45, MaxYAngle = 45;
    float ReturnToCenterSpeed = 5; // smoothing rate, per second; 0 leaves it where it was released
    float DeadZone = 0.001f;
    FloatFloatEvent onJoystickChange;
    Vector2Event onJoystickVectorChange;
    float LeverPercentageX = 0, LeverPercentageY = 0;
    engine::Vector2 LeverVector{0};

    virtual void CallJoystickEvents();
    virtual void OnJoystickChange(float leverX, float leverY) { onJoystickChange.raise(leverX, leverY); }
    virtual void OnJoystickChange(engine::Vector2 joystickVector) { onJoystickVectorChange.raise(joystickVector); }
    void onFrame() override;

private:
    void lean(engine::SceneObject& hinge, const Grabber& hand, bool aboutX);
    float angleX = 0, angleY = 0;
};

}
