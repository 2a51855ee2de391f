/*
 * Turns calls of `Point` into pointer input: `Point` stores position and button, and the reader
 * set up in `onCreate` derives press and release by comparing the button with the previous read.
 */
#include "game/controls/dot_pointer.h"

#include "engine/scene/world.h"
#include "game/controls/controller_changes.h"

using namespace engine;

namespace Hestan {

void DotPointer::Point(Vector2 position, bool isHeld) {
    dot = ScreenPointer{.id = id, .position = position, .held = isHeld};
}

Selectable* DotPointer::control() const {
    PointerEvent* event = pointer(id);
    auto* found = event && event->pointerEnter ? event->pointerEnter->inParents<Selectable>() : nullptr;
    return found && found->IsInteractable() ? found : nullptr;
}

void DotPointer::onCreate() {
    world().part<ControllerChanges>().onChange.add(*this, [this](ControllerHand) { isInterrupted = wasHeld; });
    readPointers = [this](std::vector<ScreenPointer>& pointers) {
        if (!dot) return;
        bool isHeld = dot->held, wasPressed = std::exchange(wasHeld, isHeld);
        dot->pressed = isHeld && !wasPressed;
        dot->released = wasPressed && !isHeld;
        if (dot->released && std::exchange(isInterrupted, false)) dot->isCanceled = true;
        pointers.push_back(*dot);
        if (dot->isGone) return dot.reset();
        // If `Point` isn't called, the next read passes the pointer on once more as gone and
        // cancelled, with a release if it was held, and then clears it. `Point` replaces the whole
        // value, including these flags.
        dot->held = 0; // in the next frame, unless `Point` is called again
        dot->isGone = dot->isCanceled = true;
    };
}

}

DESCRIBE(Hestan::DotPointer, engine::ScreenInput) {
    PROPERTIES(control);
    METHODS(Point);
}
