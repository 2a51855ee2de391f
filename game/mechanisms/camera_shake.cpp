#include "game/mechanisms/camera_shake.h"

using namespace engine;

void CameraShake::ShakeFor(float forSeconds, float strength) {
    stop();
    seconds = forSeconds;
    quake = strength;
    if (!isActive()) return; // without frames the shake would never end
    timer = 0;
    isShaking = true;
    if (!hestanPlayerController) return;
    followedHead = hestanPlayerController->MoveCharacterWithCamera;
    hestanPlayerController->MoveCharacterWithCamera = false;
}

void CameraShake::undoOffset() {
    // Head tracking may have moved the camera since; if not, undo the last displacement.
    if (object().localPosition() == shakenPosition) object().setLocalPosition(shakenPosition - offset);
    offset = Vector3(0);
}

void CameraShake::stop() {
    if (!std::exchange(isShaking, false)) return;
    undoOffset();
    // If the body didn't follow before, another shake may have stopped it, and will let it follow again.
    if (hestanPlayerController && followedHead) hestanPlayerController->MoveCharacterWithCamera = true;
}

void CameraShake::onBeforeRender() {
    if (!isShaking) return;
    if (timer >= seconds) return stop();
    undoOffset();
    if (world().clock.frameTime <= 0) return; // otherwise the view would shake for as long as the game is paused
    timer += world().clock.frameTime;
    offset = chance().insideSphere() * quake;
    shakenPosition = object().localPosition() + offset;
    object().setLocalPosition(shakenPosition);
}
DESCRIBE(CameraShake, Component) {
    FIELDS(seconds, quake, hestanPlayerController);
    METHODS(ShakeFor);
}
