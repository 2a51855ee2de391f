/*
 * Declares the component that calibrates the player's height at the start, on an input action or
 * when called, and can restore the saved offset.
 */
#pragma once

#include "engine/input/action.h"
#include "game/player/player_controller.h"

namespace Hestan {

// Offsets the player's body so that all players are equally tall.
class CalibratePlayerHeight : public engine::Component {
public:
    float DesiredPlayerHeight = 1.8f; // metres
    engine::Ref<HestanPlayerController> PlayerController;
    bool CalibrateOnStart = true;
    engine::Keep<engine::InputAction> CalibrateHeightAction;

    void CalibrateHeight() { CalibrateHeight(DesiredPlayerHeight); }
    void CalibrateHeight(float height);
    // The 0 for a missing controller also holds back the first calibration, which needs more than
    // 0.1.
    float GetCurrentPlayerHeight() const { return PlayerController ? PlayerController->CameraHeight : 0; }
    virtual void SetInitialOffset();
    void ResetPlayerHeight();
    void onStart() override;
    void onEnable() override;

private:
    void onCalibrateAction(engine::InputAction*) { CalibrateHeight(); }
    engine::Routine calibrateOnceTracked();
    // Empty unless a calibration is waiting or was interrupted.
    engine::RoutineHandle calibrating;
    float initialOffset = 0;
};

}
