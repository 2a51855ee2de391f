#pragma once

#include "engine/audio/source.h"

namespace Hestan {

// Plays the section from `from` to `to` (seconds) of a clip that contains several sounds. The pitch follows the speed
// of game time.
inline void playSoundInterval(engine::AudioSource* source, float from, float to, float volume) {
    if (!source || !source->clip) return;
    engine::World& world = source->world();
    source->stop();
    source->pitch = world.clock.scale;
    source->volume = volume;
    source->setTime(from);
    source->play();
    source->endAt(world.part<engine::Audio>().clock() + (to - from));
}

}
