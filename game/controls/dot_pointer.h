#pragma once

#include "engine/ui/event_system.h"
#include "engine/ui/selectable.h"

namespace Hestan {

// Pointer input for panels by a dot on the screen that scripts move, such as that of a game controller.
class DotPointer : public engine::ScreenInput {
public:
    static constexpr int id = 10; // of the pointer; lower numbers are fingers

    // Moves and presses the pointer. Call this in each frame: without a call, the pointer leaves the screen.
    void Point(engine::Vector2 position, bool isHeld);
    bool isOnScreen() const { return dot.has_value(); }
    engine::Selectable* control() const; // the enabled control under the pointer, or null
    void onCreate() override;

private:
    std::optional<engine::ScreenPointer> dot;
    bool wasHeld = false;
    bool isInterrupted = false; // the controller was disconnected during the press, which is no click
};

}
