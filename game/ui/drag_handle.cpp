/*
 * Fades the background of a handle as a pointer enters, leaves or lets go of it, and offers
 * helpers for the position of the eyes, the pointing ray and the pitch of a direction. The flags
 * for hovering and holding choose the two ends of a fade, and one routine at a time moves the
 * alpha between them. A derived class supplies the fade time.
 */
#include "game/ui/drag_handle.h"

#include <cmath>

using namespace engine;

// The horizontal length is the second argument, so (0, 1, 1) gives 45 degrees, and straight up
// gives 90 without a division by zero.
float pitchOf(const Vector3& direction) {
    return std::atan2(direction.y, length(Vector2(direction.x, direction.z))) * toDegrees;
}

void DragHandle::onStart() {
    if (showbg && !childImage) childImage = showbg->get<Image>();
    if (!eventsystem) eventsystem = Hestan::VRUISystem::Instance();
    if (!mainCamera) mainCamera = Camera::main();
}

Vector3 DragHandle::eye() {
    // The main camera may have been absent in `onStart`, so it is looked up again.
    if (!mainCamera) mainCamera = Camera::main();
    return mainCamera ? mainCamera->object().position() : Vector3(0);
}

Ray DragHandle::rayOf(const PointerEvent& pointer) {
    // A screen pointer goes through the camera of its press. Otherwise the ray starts at the
    // caster, or at the eyes if there is none.
    Camera* camera = pointer.isOnScreen ? pointer.pressEventCamera() : nullptr;
    if (camera) return camera->screenPointToRay({pointer.position, 0});
    Camera* caster = eventsystem ? eventsystem->CameraCaster() : nullptr;
    return caster ? Ray{caster->object().position(), caster->object().forward()} : Ray{eye(), forward};
}

void DragHandle::OnPointerEnter(PointerEvent&) {
    // `isenter` is tested before it is set, so a repeated event doesn't restart the fade.
    if (showbg && !isenter && !isdown) fade(idle, hovered);
    isenter = true;
}

void DragHandle::OnPointerExit(PointerEvent&) {
    isenter = false;
    if (showbg && !isdown) fade(hovered, idle); // the pointer may leave the handle while it drags it
}

void DragHandle::release() {
    isdown = false;
    if (showbg) fade(held, isenter ? hovered : idle);
}

void DragHandle::fade(float from, float to) {
    if (fading) fading->stop();
    fading = start(fadeImage(from, to));
}

void DragHandle::onDisable() { // a closed panel isn't notified when the pointer leaves
    isenter = isdown = false;
    if (!fading) return;
    fading->stop(); // otherwise it would continue, because the object may still be active
    fading = nullptr;
    show(idle);
}

void DragHandle::show(float alpha) {
    if (!childImage) return;
    Color color = childImage->color();
    color.a = alpha;
    childImage->setColor(color);
}

Routine DragHandle::fadeImage(float from, float to) {
    for (float elapsed = 0; elapsed < duration; elapsed += world().clock.unscaledFrameTime) {
        show(lerp(from, to, elapsed / duration));
        co_await nextFrame();
    }
    // The last step can stop short of `to`. With a duration of 0 the loop is skipped, and this
    // line alone sets the alpha.
    show(to);
}

DESCRIBE(DragHandle, Component) { FIELDS(showbg, childImage, duration, eventsystem, mainCamera, uprotate, downrotate); }
