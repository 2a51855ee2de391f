/*
 * Keeps counted holds on sound banks through the audio manager, using a copy of the list.
 */
#include "game/sound/audio_bank_loader.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void AudioBankLoader::Load() {
    // Otherwise a second load would leave the first holds counted for good.
    Unload();
    held = Banks;
    AudioManager::Instance().holdBanks(held, [self = Ref<AudioBankLoader>(this)] {
        if (self && self->playOnAwake && self->eventEmitter) self->eventEmitter->play();
    });
}

void AudioBankLoader::Unload() {
    if (AudioManager::Exists()) AudioManager::Instance().releaseBanks(held);
    held.clear();
}

DESCRIBE(AudioBankLoader, Component) { FIELDS(Banks, playOnAwake, eventEmitter); }
