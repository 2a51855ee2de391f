/*
 * Sets the body offset of the player controller to the difference between a wanted height and the
 * camera's height. The start-up routine waits for a usable height, saves the existing offset and
 * then calibrates; the input action calibrates again at once, without saving.
 */
#include "game/player/calibrate_player_height.h"

using namespace engine;

namespace Hestan {

void CalibratePlayerHeight::onStart() {
    if (CalibrateHeightAction) {
        CalibrateHeightAction->enable();
        CalibrateHeightAction->performed.add(*this, &CalibratePlayerHeight::onCalibrateAction);
    }
    if (!PlayerController) PlayerController = object().inChildren<HestanPlayerController>();
    if (CalibrateOnStart) calibrating = start(calibrateOnceTracked());
}

void CalibratePlayerHeight::onEnable() { // restarts a calibration that was interrupted before the head was tracked
    if (calibrating && !calibrating->isRunning()) calibrating = start(calibrateOnceTracked());
}

// Without a player controller the height reads as 0, so the routine goes on waiting.
Routine CalibratePlayerHeight::calibrateOnceTracked() {
    co_await seconds(0.1);
    // An untracked head is at floor level.
    co_await until([this] { return GetCurrentPlayerHeight() > 0.1f; });
    // Marks the calibration as done; `onEnable` would otherwise start it again.
    calibrating = nullptr;
    SetInitialOffset();
    CalibrateHeight();
}

void CalibratePlayerHeight::CalibrateHeight(float height) {
    if (PlayerController) PlayerController->CharacterControllerYOffset = height - GetCurrentPlayerHeight();
}
void CalibratePlayerHeight::SetInitialOffset() {
    if (PlayerController) initialOffset = PlayerController->CharacterControllerYOffset;
}
// Returns to the offset last saved by `SetInitialOffset`, or to 0 if none was saved.
void CalibratePlayerHeight::ResetPlayerHeight() {
    if (PlayerController) PlayerController->CharacterControllerYOffset = initialOffset;
}

}

DESCRIBE(Hestan::CalibratePlayerHeight, Component) {
    FIELDS(DesiredPlayerHeight, PlayerController, CalibrateOnStart, CalibrateHeightAction);
}
