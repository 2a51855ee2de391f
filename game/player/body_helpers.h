#pragma once

#include "engine/input/action.h"
#include "engine/physics/trigger_box.h"
#include "game/player/player_controller.h"

// Small optional parts of the player's rig, and switches for scenes.
namespace Hestan {

// Holds while an action is pressed, or from the release after a press until the box has answered.
class XRInputCondition : public engine::TriggerCondition {
public:
    enum class TriggerType { OnPressed, OnReleased };
    engine::Keep<engine::InputAction> MetAction;
    TriggerType triggerType = TriggerType::OnPressed;
    bool triggered = false; // pressed since the last answer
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

// Walks as fast as the arms swing.
class ArmSwingLocomotion : public engine::Component {
public:
    engine::Ref<engine::CharacterCapsule> characterController;
    float SpeedModifier = 5;
    engine::Ref<engine::SceneObject> ForwardDirection;
    float MinInput = 0.1f; // metres a second, of both hands together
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

// Makes every player's body equally tall.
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
    void asked(engine::InputAction*) { CalibrateHeight(); }
    engine::Routine calibrateSoon();
    engine::RoutineHandle calibrating;
    float _initialOffset = 0;
};

class PlayerScaler : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> ScaleObjects;
    float Scale = 1;
    float scaleSpeed = 0.1f; // kept for content
    void onFrame() override;
};

class Seat : public engine::Component {
public:
    int index = 0;
};

}
