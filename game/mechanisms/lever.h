#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// A lever that turns about its local x axis and follows the hand that holds it. It is on at one end and off at the
// other.
class Lever : public engine::Component {
public:
    float MinimumXRotation = -45, MaximumXRotation = 45, InitialXRotation = 0; // degrees
    engine::Keep<engine::AudioClip> SwitchOnSound, SwitchOffSound;
    float SwitchTolerance = 1.25f; // percent; switches on above 99 minus this, and off below 1 plus this
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;     // smoothing rate, per second
    bool AllowPhysicsForces = true; // true: other objects can push the lever; false: kinematic unless held
    bool ReturnToCenter = true;     // ignored with `AllowPhysicsForces`
    float ReturnLookSpeed = 5;
    bool SnapToGrabber = false; // true: the lever jumps to the hand; false: it keeps its angle to the hand
    bool DropLeverOnActivation = false;
    float LeverPercentage = 0;
    bool ShowEditorGizmos = true; // unused, kept for existing content
    engine::Event<> onLeverDown;  // switched off
    engine::Event<> onLeverUp;    // switched on
    FloatEvent onLeverChange;     // raised in each frame

    virtual float GetAnglePercentage(float currentAngle);
    virtual void SetLeverAngle(float angle);
    virtual void OnLeverChange(float percentage) { onLeverChange.raise(percentage); }
    virtual void OnLeverDown();
    virtual void OnLeverUp();

    void onCreate() override;
    void onStart() override;
    void onStep() override;
    void onFrame() override;

private:
    void follow(const Grabber& hand);
    void switchTo(bool on, engine::AudioClip* sound, engine::Event<>& event);
    engine::Ref<Grabbable> grab;
    engine::Ref<engine::Body> rigid;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::HingeJoint> hinge;
    engine::Ref<engine::ConfigurableJoint> configJoint;
    float unlimitedAngle = 0; // degrees; where the lever would be without stops
    float handAngle = 0;      // degrees; direction of the hand
    bool isFollowing = false, switchedOn = false;
};

}
