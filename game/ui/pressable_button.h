#pragma once

#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/physics/joint.h"
#include "game/hands/interaction_finger.h"
#include "game/mechanisms/grabbable_haptics.h"

enum class PressableButtonState { Normal, Success, Fail };

// A button that fingers press a few millimetres along its own y axis. Its owner sets up its joint, is notified of
// presses, and may lock the button.
class PressableButton : public engine::Component {
public:
    int index = 0;                                 // index in the owner's list
    int value = 0;                                 // passed to `AfterPress`
    float pressPercent = 0.8f;                     // fraction of the travel at which the button counts as pressed
    bool invert = false;                           // true: the button moves along -y
    bool enableRecover = false;                    // true: the button is kinematic until a finger touches it
    float recoverInitInterval = 0.5f;              // seconds after the last touch until the button is kinematic again
    bool playOnFirstPress = true;                  // false: the first change of the state makes no sound
    bool setKinematicAfterPress = false;           // true: a press by pointer locks the button
    bool isReputationButton = false;               // no effect; scripts and content may set it
    bool forceFixPositionAfterPress = false;       // true: a locked button stays fully pressed
    engine::Ref<Hestan::GrabbableHaptics> haptics; // null: that of the parent
    engine::Ref<engine::Animator> animator;        // null: that of the parent
    engine::Ref<engine::Collider> pressCollider;   // the collider that fingers push; null: the first solid one below
    engine::Callback<void(int index, int value)> AfterPress;

    // Sets up the joint, without which the button can't be pressed. `depth` is the travel in metres.
    void ResetButton(int index, float mass, float depth, engine::Body* connectedRb, const engine::JointLimit& limit,
                     const engine::JointDrive& drive);
    void SetButtonState(PressableButtonState state);
    void SimulatePress(); // presses the button without a finger; reported in the next frame
    bool CanPress() const { return !setKinematicAfterPress || currentState == PressableButtonState::Normal; }
    void TriggerPressByUI(int hand);
    void SetRigidbodyToKinematic();
    bool isPressed() const { return pressed; }
    PressableButtonState state() const { return currentState; }
    float depth() const { return pressedFraction; } // fraction of the travel, 0 to 1

    void onCreate() override;
    void onEnable() override { wasHidden = initialPose.has_value(); }
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    void findParts();
    void touch(engine::Collider* collider);
    void leave(engine::Collider* collider);
    void returnToRest();
    void pushIn();
    const engine::Pose& restPose(); // the local pose before the first movement
    Hestan::InteractionFinger* finger();

    engine::Ref<engine::Body> body;
    engine::Ref<engine::ConfigurableJoint> joint;
    float travel = 0;                        // metres
    std::optional<engine::Pose> initialPose; // the local pose at rest
    float pressedFraction = 0, recoverTimer = -1;
    PressableButtonState currentState = PressableButtonState::Normal;
    std::vector<engine::Ref<Hestan::InteractionFinger>> touchingFingers;
    bool pressed = false, isPushPending = false; // `isPushPending`: push the button in as soon as its travel is known
    bool wasHidden = false;                      // true until the next frame after the button was shown again
};
