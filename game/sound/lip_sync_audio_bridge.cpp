/*
 * Plays an event once its bank is loaded and drives a lip sync component with the strongest value
 * in the master output's spectrum, so other sounds in that output count too.
 */
#include "game/sound/lip_sync_audio_bridge.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void LipSyncAudioBridge::onCreate() { lipSync = object().get<LipSync>(); }

void LipSyncAudioBridge::PlayAudio(const std::string& bankName, const std::string& eventName) {
    HOTFIX(void, PlayAudio, bankName, eventName);
    AudioManager::Instance().LoadBank(bankName, [self = Ref<LipSyncAudioBridge>(this), eventName] {
        if (self) self->playLoaded(eventName);
    });
}

void LipSyncAudioBridge::playLoaded(const std::string& eventName) {
    event = eventName;
    play();
    // Created on the first play and reused until `onDestroy` removes it.
    if (!dsp) {
        dsp = make<Spectrum>(2048);
        world().part<Audio>().master().effects.push_back(dsp.get());
    }
    if (!lipSync) return;
    // Removes earlier handlers, so that repeated plays don't register this one twice.
    lipSync->analysis.clear();
    lipSync->analysis.add(*this, &LipSyncAudioBridge::ExternalAnalysis);
}

float LipSyncAudioBridge::ExternalAnalysis() {
    HOTFIX(float, ExternalAnalysis);
    if (!isPlaying() || !dsp) return 0;
    auto spectrum = dsp->read();
    if (spectrum.empty()) return 0;
    // Uses the first spectrum only; a peak of 0.02 with a `multiple` of 100 gives 2.
    return SpectrumNum = *std::max_element(spectrum[0].begin(), spectrum[0].end()) * float(multiple);
}

void LipSyncAudioBridge::onDestroy() {
    if (dsp) world().part<Audio>().master().remove(*dsp);
    if (lipSync) lipSync->analysis.remove(*this, &LipSyncAudioBridge::ExternalAnalysis);
    SoundEmitter::onDestroy();
}

DESCRIBE(LipSyncAudioBridge, SoundEmitter) {
    FIELDS(multiple, SpectrumNum);
    method<&Self::PlayAudio>("PlayAudio").defaults("bank:/voice/npc/1", "event:/voice/npc/1/1");
}
