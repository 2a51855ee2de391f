/*
 * Displaces a camera at random while it shakes, places a label beside the object that it explains,
 * and shows a smoothed frame rate. A shake runs from `ShakeFor` through `onBeforeRender` until its
 * time is over, and `stop` gives the camera and the player's body back.
 */
#include "game/mechanisms/displays.h"

#include "engine/graphics/camera.h"

#include <cmath>

using namespace engine;

void CameraShake::ShakeFor(float forSeconds, float strength) {
    // A running shake must end before `followedHead` is read below. Otherwise it would record the
    // false that the earlier shake has set, and the body would never follow the head again.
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
    if (hestanPlayerController) hestanPlayerController->MoveCharacterWithCamera = followedHead;
}

void CameraShake::onBeforeRender() {
    if (!isShaking) return;
    if (timer >= seconds) return stop();
    // The last displacement is taken back before the next one is added, so that they don't add up
    // and carry the camera away.
    undoOffset();
    timer += world().clock.frameTime;
    offset = chance().insideSphere() * quake;
    shakenPosition = object().localPosition() + offset;
    object().setLocalPosition(shakenPosition);
}

namespace Hestan {

void Tooltip::onStart() {
    lineTo = object().inChildren<LineToTransform>();
    childTransform = object().childAt(0);
    if (DrawLineTo && lineTo) lineTo->ConnectTo = DrawLineTo;
}

void Tooltip::UpdateTooltipPosition() {
    if (!lookAt) {
        // Without a main camera the label stays as it is, and the next call searches again.
        if (Camera* camera = Camera::main()) lookAt = camera->object();
        if (!lookAt) return;
    } else {
        object().lookAt(lookAt->position());
    }
    object().setParent(DrawLineTo);
    object().setLocalPosition(TipOffset);
    // The height is added along the world's y axis, so the label stays above an object that tips
    // over. With a `TipOffset` of {0, 0.1, 0} it is 10 cm above the origin even when the object
    // lies on its side.
    if (UseWorldYAxis) {
        object().setLocalPosition({TipOffset.x, 0, TipOffset.z});
        object().setPosition(object().position() + Vector3(0, TipOffset.y, 0));
    }
    if (childTransform) childTransform->setActive(distance(object().position(), lookAt->position()) <= MaxViewDistance);
}

void FPSText::onFrame() {
    // Each frame moves the mean by a tenth of the difference, so the number doesn't flicker. After
    // steady frames of 0.01 s, a single one of 0.11 s raises the mean to 0.02 s, or about 50 FPS.
    deltaTime += (world().clock.unscaledFrameTime - deltaTime) * 0.1f;
    if (text && deltaTime > 0) text->setText(format("{0} FPS", int(std::ceil(1 / deltaTime))));
}

}

using namespace Hestan;
DESCRIBE(CameraShake, Component) {
    FIELDS(seconds, quake, hestanPlayerController);
    METHODS(ShakeFor);
}
DESCRIBE(Hestan::Tooltip, Component) { FIELDS(TipOffset, UseWorldYAxis, MaxViewDistance, DrawLineTo); }
DESCRIBE(Hestan::FPSText, Component) {}
