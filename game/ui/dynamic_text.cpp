/*
 * Shifts each letter according to one shared timer, in which every letter starts a little later
 * than the one before.
 */
#include "game/ui/dynamic_text.h"

#include "game/base/logger.h"

using namespace engine;

void dynamictext::onFrame() {
    if (!label) {
        if (!std::exchange(hasLoggedError, true))
            Varnholt::Logger::LogError("dynamictext: " + object().name() + " has no label assigned");
        return;
    }
    int count = label->characterCount();
    if (!count) return;
    timer += world().clock.frameTime;
    for (int i = 0; i < count; ++i) {
        // With the default values, letter 3 at 0.55 seconds has progress (0.55 - 0.3) / 0.5 = 0.5
        // and stands 20 higher. Past 1 it drops back to 0.
        float progress = (timer - delayBetweenJumps * float(i)) / jumpDuration;
        label->moveCharacter(i, {0, progress > 0 && progress <= 1 ? progress * jumpHeight : 0, 0});
    }
    if (loopAnimation && timer >= jumpDuration + delayBetweenJumps * float(count)) timer = 0;
}

DESCRIBE(dynamictext, engine::Component) {
    FIELDS(label, jumpHeight, jumpDuration, delayBetweenJumps);
    field<&Self::timer>("timer").isStored = false;
    FIELDS(loopAnimation);
}
