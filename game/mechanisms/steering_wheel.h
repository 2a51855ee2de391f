#pragma once

#include "engine/ui/label.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A wheel that one or two hands turn about its z axis, also by several turns.
class SteeringWheel : public GrabbableEvents {
public:
    float MinAngle = -360, MaxAngle = 360;          // degrees
    engine::Ref<engine::SceneObject> RotatorObject; // the visible part that turns
    float RotationSpeed = 0;                        // smoothing rate, per second; 0 follows the hands at once
    bool AllowTwoHanded = true; // false: only the right hand turns it, at half the rate if both hold it
    bool ReturnToCenter = false;
    float ReturnToCenterSpeed = 45; // degrees per second
    engine::Ref<engine::Label> DebugText;
    FloatEvent onAngleChange;     // raised with the new angle in degrees
    FloatEvent onValueChange;     // raised in each frame, from -1 to 1
    bool ShowEditorGizmos = true; // unused, kept for existing content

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
        engine::Ref<Grabber> grabber; // the hand that `point` belongs to
        engine::Vector3 point{0};     // position in the wheel's plane, in its local space
    };
    Grabber* holder(ControllerHand side) const;
    engine::Vector3 pointOf(const Grabber& grabber) const;
    float turnBy(Hand& hand, Grabber* grabber); // returns the degrees since the last call
    Hand primary, secondary;
    float targetAngle = 0, previousTargetAngle = 0, smoothedAngle = 0;
};

}
