#pragma once

#include "engine/ui/label.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// Adds up how far one or two hands carry a wheel round its z axis, also by several turns.
class SteeringWheel : public GrabbableEvents {
public:
    float MinAngle = -360, MaxAngle = 360;          // degrees
    engine::Ref<engine::SceneObject> RotatorObject; // the part that is seen to turn
    float RotationSpeed = 0;                        // of the way, a second; 0: at once
    bool AllowTwoHanded = true;                     // else only the right hand turns it
    bool ReturnToCenter = false;
    float ReturnToCenterSpeed = 45; // degrees a second
    engine::Ref<engine::Label> DebugText;
    FloatEvent onAngleChange;     // in degrees, when it changes
    FloatEvent onValueChange;     // from -1 to 1, each frame
    bool ShowEditorGizmos = true; // kept for content

    float Angle() const { return engine::clamp(smoothedAngle, MinAngle, MaxAngle); }
    float RawAngle() const { return targetAngle; }
    float AngleInverted() const { return -Angle(); }
    float ScaleValue() { return GetScaledValue(Angle(), MinAngle, MaxAngle); }
    float ScaleValueInverted() { return -ScaleValue(); }
    Grabber* GetPrimaryGrabber() const { return holder(ControllerHand::Right); }
    Grabber* GetSecondaryGrabber() const { return holder(ControllerHand::Left); }

    void OnGrab(Grabber* grabber) override;
    virtual void UpdateAngleCalculations();
    virtual void ApplyAngleToSteeringWheel(float angle);
    virtual void UpdatePreviewText();
    virtual void CallEvents();
    virtual void ReturnToCenterAngle();
    virtual void UpdatePreviousAngle(float angle) { previousTargetAngle = angle; }
    virtual float GetScaledValue(float value, float min, float max);
    void onFrame() override;

private:
    struct Hand {
        engine::Ref<Grabber> grabber; // whose point that is
        engine::Vector3 point{0};     // in the wheel's space, on its plane
    };
    Grabber* holder(ControllerHand side) const;
    engine::Vector3 pointOf(const Grabber& grabber) const;
    float turnBy(Hand& hand, Grabber* grabber); // since the last call
    Hand primary, secondary;
    float targetAngle = 0, previousTargetAngle = 0, smoothedAngle = 0;
};

}
