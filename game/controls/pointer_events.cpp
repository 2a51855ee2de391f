/*
 * Forwards clicks, enters and presses to subscribers only from hits within a maximum distance, but
 * exits and releases from any distance, so a listener can receive an exit without its enter.
 */
#include "game/controls/pointer_events.h"

using namespace engine;

namespace Hestan {

void PointerEvents::OnPointerClick(PointerEvent* data) {
    double now = world().clock.unscaledTime; // buttons also work while the game is paused
    // A click that is too far away also starts the half second, but an ignored one doesn't extend
    // it: after a click at 10.0, 10.4 is ignored and 10.5 counts.
    if (now - coldTime < 0.5) return;
    coldTime = now;
    if (!DistanceExceeded(data)) OnPointerClickEvent.raise(data);
}

void PointerEvents::OnPointerEnter(PointerEvent* data) {
    if (!DistanceExceeded(data)) OnPointerEnterEvent.raise(data);
}
void PointerEvents::OnPointerDown(PointerEvent* data) {
    if (!DistanceExceeded(data)) OnPointerDownEvent.raise(data);
}
bool PointerEvents::DistanceExceeded(PointerEvent* data) {
    // A call without `data` counts as near, so subscribers can receive null.
    return data && data->pointerCurrentRaycast.distance > MaxDistance;
}

void PointerEvents::ClearAllListeners() {
    for (auto* event :
         {&OnPointerClickEvent, &OnPointerEnterEvent, &OnPointerExitEvent, &OnPointerDownEvent, &OnPointerUpEvent})
        event->removeAll();
}

}

DESCRIBE(Hestan::PointerEvents, Component) {
    FIELDS(MaxDistance, Enabled);
    EVENTS(OnPointerClickEvent, OnPointerEnterEvent, OnPointerExitEvent, OnPointerDownEvent, OnPointerUpEvent);
    FIELDS(coldTime);
    // The argument type selects the overload that takes a pointer; each handler also has one that
    // takes a reference.
    method<Args<PointerEvent*>::of(&Self::OnPointerClick)>("OnPointerClick");
    method<Args<PointerEvent*>::of(&Self::OnPointerEnter)>("OnPointerEnter");
    method<Args<PointerEvent*>::of(&Self::OnPointerExit)>("OnPointerExit");
    method<Args<PointerEvent*>::of(&Self::OnPointerDown)>("OnPointerDown");
    method<Args<PointerEvent*>::of(&Self::OnPointerUp)>("OnPointerUp");
    METHODS(DistanceExceeded, ClearAllListeners);
}
