#include "game/app/start_progress.h"

#include "engine/ui/on_screen.h"
#include "game/app/start_message.h"

using namespace engine;

void StartProgress::onGui() {
    OnScreen& screen = world().part<OnScreen>();
    Rect area = StartMessage::showBox(world(), text), bar{area.x + 40, area.y + 150, area.width - 80, 10};
    screen.square(bar, {0.25f, 0.32f, 0.34f, 1});
    screen.square({bar.x, bar.y, bar.width * clamp01(progress), bar.height}, {0.2f, 0.75f, 0.75f, 1});
}

DESCRIBE(StartProgress, Component) { FIELDS(text, progress); }
