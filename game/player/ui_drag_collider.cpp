/*
 * Lets a fingertip drag a control by sending pointer events to the parent object: down on entry,
 * drag in each frame, then up and end of drag. One `PointerEvent` serves the whole drag, and
 * further fingers are ignored until `release` has ended it.
 */
#include "game/player/ui_drag_collider.h"

#include "engine/graphics/camera.h"
#include "engine/ui/event_system.h"
#include "game/controls/vr_ui_system.h"
#include "game/player/ui_button_collider.h"

using namespace engine;

namespace Hestan {

void UIDragCollider::onTriggerEnter(Collider& collider) {
    if (finger || !collider.object().get<UITrigger>() || VRUISystem::ignoresHands()) return;
    finger = collider;
    pointer = make<PointerEvent>();
    pointer->isOnScreen = true;
    pointer->pointerPressRaycast.gameObject = object().parent();
    pointer->pointerPressRaycast.module = object().inParents<GraphicRaycaster>();
    // The position must be set before the control receives the press.
    point();
    send<PointerDownHandler>(object().parent(), *pointer);
}

void UIDragCollider::onTriggerExit(Collider& collider) {
    if (finger == &collider) release();
}

void UIDragCollider::onFrame() {
    if (!pointer) return;
    // Ends the drag of a finger that vanished without an exit event.
    if (!finger || !finger->isActive()) return release();
    point();
    send<DragHandler>(object().parent(), *pointer);
}

// Moves the pointer to the pixel that shows the fingertip on the panel.
void UIDragCollider::point() {
    constexpr float beyond = 1; // metres behind the panel, so that the fingertip is the finger's closest point
    Vector3 inwards = object().forward(), panel = object().position();
    Vector3 tip = finger->closestPoint(finger->bounds().center + inwards * beyond);
    // Removes the depth: a tip 0.02 m in front of the panel is moved 0.02 m inwards, onto its
    // plane.
    tip -= inwards * dot(tip - panel, inwards);
    pointer->pointerPressRaycast.worldPosition = tip;
    if (Camera* eyes = Camera::main()) pointer->position = Vector2(eyes->worldToScreenPoint(tip));
}

void UIDragCollider::release() {
    finger = nullptr;
    if (!pointer) return;
    // Emptied before the events are sent, so that a handler that disables this component can't
    // cause them twice.
    auto last = std::exchange(pointer, nullptr);
    send<PointerUpHandler>(object().parent(), *last);
    send<EndDragHandler>(object().parent(), *last);
}

}

DESCRIBE(Hestan::UIDragCollider, Component) {}
