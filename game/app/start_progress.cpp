/*
 * Draws the message box with a bar in place of the button, from a text and a progress that others
 * set.
 */
#include "game/app/start_progress.h"

#include "engine/ui/on_screen.h"
#include "game/app/start_message.h"

using namespace engine;

void StartProgress::onGui() {
    OnScreen& screen = world().part<OnScreen>();
    Rect area = StartMessage::showBox(world(), text);
    Rect bar{area.x, area.y + 0.4f * area.height, area.width, 0.2f * area.height};
    screen.square(bar, {0.25f, 0.32f, 0.34f, 1});
    // Clamped, so that a progress of 1.2 fills the bar without running past it.
    screen.square({bar.x, bar.y, bar.width * clamp01(progress), bar.height}, {0.2f, 0.75f, 0.75f, 1});
}

DESCRIBE(StartProgress, Component) { FIELDS(text, progress); }
