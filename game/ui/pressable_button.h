#pragma once

#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "game/hands/interaction_finger.h"
#include "game/mechanisms/grabbable_haptics.h"

enum class PressableButtonState { Normal, Success, Fail };

// A button that fingers push in, a few millimetres along its own y axis. Its owner gives it its joint, hears of
// presses, and may lock it in.
class PressableButton : public engine::Component {
public:
    int index = 0;                    // in its owner's list
    int value = 0;                    // told with each press
    float pressPercent = 0.8f;        // of the travel, from which on it counts as pressed
    bool invert = false;              // it goes in along -y
    bool enableRecover = false;       // stands still until a finger touches it
    float recoverInitInterval = 0.5f; // seconds until it stands still again
    bool playOnFirstPress = true;
    bool setKinematicAfterPress = false;           // a press by pointer locks it
    bool isReputationButton = false;               // for the scripts
    bool forceFixPositionAfterPress = false;       // a locked one is in as far as it goes
    engine::Ref<Hestan::GrabbableHaptics> haptics; // else the parent's, as the next two
    engine::Ref<engine::Animator> animator;
    engine::Ref<engine::Collider> pressCollider; // what fingers push
    engine::Callback<void(int index, int value)> AfterPress;

    void ResetButton(int index, float mass, float depth, engine::Body* connectedRb, const engine::JointLimit& limit,
                     const engine::JointDrive& drive);
    void SetButtonState(PressableButtonState state);
    void SimulatePress(); // by nobody; the next frame tells of it
    bool CanPress() const { return !setKinematicAfterPress || _state == PressableButtonState::Normal; }
    void TriggerPressByUI(int hand);
    void SetRigidbodyToKinematic();
    bool isPressed() const { return pressed; }
    PressableButtonState state() const { return _state; }
    float depth() const { return _currentPercent; } // 0 to 1

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    void know();
    void touch(engine::Collider* collider);
    void leave(engine::Collider* collider);
    void rest();
    void pushIn();
    const engine::Pose& restPose(); // where it was before anybody moved it
    Hestan::InteractionFinger* finger();

    engine::Ref<engine::Body> _rb;
    engine::Ref<engine::ConfigurableJoint> _cj;
    float _pressDepth = 0;             // metres
    std::optional<engine::Pose> _init; // the local one
    float _currentPercent = 0, _recoverInitCool = -1;
    PressableButtonState _state = PressableButtonState::Normal;
    std::vector<engine::Ref<Hestan::InteractionFinger>> _touchingFingers;
    bool pressed = false, isToGoIn = false; // the second one: as soon as it knows how far
};
