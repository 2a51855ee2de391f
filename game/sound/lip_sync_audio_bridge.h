#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/audio/source.h"

// A character's voice: plays a voice event and moves the mouth with what is heard.
class LipSyncAudioBridge : public engine::SoundEmitter {
public:
    engine::Ref<engine::LipSync> lipSync;
    int multiple = 15;     // from the highest peak of the spectrum to the loudness of a voice
    float SpectrumNum = 0; // the last loudness that was handed on

    void PlayAudio(const std::string& bankName = "bank:/voice/npc/1",
                   const std::string& eventName = "event:/voice/npc/1/1");
    float ExternalAnalysis();

    void onCreate() override;
    void onDestroy() override;

private:
    void playLoaded(const std::string& eventName);
    engine::Keep<engine::Spectrum> dsp; // on the master group: it hears all that is mixed
};
