#pragma once

#include "engine/ui/pointer.h"

// Lets scripts call a pointer's handler by hand, as for a gamepad; they have no event to give it then.
template <class T, void (T::*handler)(engine::PointerEvent&)> void pointerCall(T& self, engine::PointerEvent* data) {
    engine::Keep<engine::PointerEvent> event =
        data ? engine::Keep<engine::PointerEvent>(data) : engine::make<engine::PointerEvent>();
    (self.*handler)(*event);
}
