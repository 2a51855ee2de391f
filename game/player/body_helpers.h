#pragma once

#include "engine/input/action.h"
#include "engine/physics/trigger_box.h"
#include "game/player/player_controller.h"

// Small optional components for the player's rig and for scenes.
namespace Hestan {

// Condition on an input action. `OnPressed`: true while the action is pressed. `OnReleased`: true from its release
// until the trigger box has responded.
class XRInputCondition : public engine::TriggerCondition {
public:
    enum class TriggerType { OnPressed, OnReleased };
    engine::Keep<engine::InputAction> MetAction;
    TriggerType triggerType = TriggerType::OnPressed;
    bool triggered = false; // true if the action was pressed since the trigger box last responded
    engine::Ref<engine::TriggerBox> triggerBox;
    void ResetComponent() override { triggered = false; }
    bool ExecuteAction() override;
    void Validation() override;
};

class ToggleActiveOnInputAction : public engine::Component {
public:
    engine::Keep<engine::InputAction> InputAction;
    engine::Ref<engine::SceneObject> ToggleObject;
    void onEnable() override;
    void onDisable() override;

private:
    void toggle(engine::InputAction*);
};

// Moves the player forwards at a speed proportional to the swinging of the arms.
class ArmSwingLocomotion : public engine::Component {
public:
    engine::Ref<engine::CharacterCapsule> characterController;
    float SpeedModifier = 5;
    engine::Ref<engine::SceneObject> ForwardDirection;
    float MinInput = 0.1f; // metres per second, sum of both hands
    bool MustBeHoldingLeftTrigger = true, MustBeHoldingRightTrigger = true;
    bool MustBeHoldingLeftGrip = false, MustBeHoldingRightGrip = false;
    float leftVelocity = 0, rightVelocity = 0;

    float VelocitySum() const { return leftVelocity + rightVelocity; }
    virtual void UpdateMovement();
    virtual bool LeftInputReady();
    virtual bool RightInputReady();
    void onStart() override;
    void onFrame() override;
};

// Offsets the player's body so that all players are equally tall.
class CalibratePlayerHeight : public engine::Component {
public:
    float DesiredPlayerHeight = 1.8f; // metres
    engine::Ref<HestanPlayerController> PlayerController;
    bool CalibrateOnStart = true;
    engine::Keep<engine::InputAction> CalibrateHeightAction;

    void CalibrateHeight() { CalibrateHeight(DesiredPlayerHeight); }
    void CalibrateHeight(float height);
    float GetCurrentPlayerHeight() const { return PlayerController ? PlayerController->CameraHeight : 0; }
    virtual void SetInitialOffset();
    void ResetPlayerHeight();
    void onStart() override;
    void onEnable() override;

private:
    void onCalibrateAction(engine::InputAction*) { CalibrateHeight(); }
    engine::Routine calibrateOnceTracked();
    engine::RoutineHandle calibrating;
    float initialOffset = 0;
};

class PlayerScaler : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> ScaleObjects;
    float Scale = 1;
    float scaleSpeed = 0.1f; // unused; kept for stored content
    void onFrame() override;
};

class Seat : public engine::Component {
public:
    int index = 0;
};

}
