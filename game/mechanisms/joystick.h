#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabbable.h"

namespace Hestan {

using Vector2Event = engine::Event<engine::Vector2>;

// A stick along its z axis that leans towards the hand, to all sides.
class JoystickControl : public engine::Component {
public:
    float DeadZone = 0.001f; // of `LeverVector`
    float MinDegrees = -45, MaxDegrees = 45;
    float LeverPercentageX = 0, LeverPercentageY = 0; // sideways, ahead
    engine::Vector2 LeverVector{0};                   // the same, -1 to 1
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;          // of the way, a second
    bool KinematicWhileInactive = false; // then it comes back to the middle, too
    FloatFloatEvent onJoystickChange;    // both each frame
    Vector2Event onJoystickVectorChange;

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

// A stick made of two hinges, one in the other.
class JoystickVehicleControl : public engine::Component {
public:
    engine::Ref<Grabbable> JoystickGrabbable;
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;
    engine::Ref<engine::SceneObject> HingeXTransform, HingeYTransform;
    float MinXAngle = -45, MaxXAngle = 45, MinYAngle = -45, MaxYAngle = 45;
    float ReturnToCenterSpeed = 5; // 0: it stays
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
