#pragma once

#include "engine/ui/pointer.h"

// Lets scripts call a pointer handler directly, for example for a gamepad. Without an event, the handler receives an
// empty one.
template <class T, void (T::*handler)(engine::PointerEvent&)> void pointerCall(T& self, engine::PointerEvent* data) {
    engine::Keep<engine::PointerEvent> event =
        data ? engine::Keep<engine::PointerEvent>(data) : engine::make<engine::PointerEvent>();
    (self.*handler)(*event);
}
