#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/audio/source.h"

// Plays a character's voice event, and moves the mouth to it.
class LipSyncAudioBridge : public engine::SoundEmitter {
public:
    engine::Ref<engine::LipSync> lipSync;
    int multiple = 15;     // factor from the highest peak of the spectrum to the loudness of a voice
    float SpectrumNum = 0; // the last loudness that was reported

    void PlayAudio(const std::string& bankName = "bank:/voice/npc/1",
                   const std::string& eventName = "event:/voice/npc/1/1");
    float ExternalAnalysis();

    void onCreate() override;
    void onDestroy() override;

private:
    void playLoaded(const std::string& eventName);
    engine::Keep<engine::Spectrum> dsp; // on the master group, so it analyses the whole mix
};
