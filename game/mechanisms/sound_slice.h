#pragma once

#include "engine/audio/source.h"

namespace Hestan {

// Plays a part of a clip that holds several sounds, as fast as game time passes.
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
