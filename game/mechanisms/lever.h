#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// A lever that turns about its own x axis. It follows the hand that holds it, and is on at one end and off at the
// other.
class Lever : public engine::Component {
public:
    float MinimumXRotation = -45, MaximumXRotation = 45, InitialXRotation = 0; // degrees
    engine::Keep<engine::AudioClip> SwitchOnSound, SwitchOffSound;
    float SwitchTolerance = 1.25f; // percent: so far from an end counts as there
    bool UseSmoothLook = true;
    float SmoothLookSpeed = 15;     // of the way, a second
    bool AllowPhysicsForces = true; // it can be pushed, too; else it is kinematic
    bool ReturnToCenter = true;     // unless it can be pushed
    float ReturnLookSpeed = 5;
    bool SnapToGrabber = false; // else it keeps the angle at which it was taken
    bool DropLeverOnActivation = false;
    float LeverPercentage = 0;
    bool ShowEditorGizmos = true;           // kept for content
    engine::Event<> onLeverDown, onLeverUp; // off, on
    FloatEvent onLeverChange;               // each frame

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
    float wanted = 0, handAngle = 0; // degrees: where it would be without its stops, and where the hand points
    bool isFollowing = false, switchedOn = false;
};

}
