#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/platform/voice.h"

// Moves an avatar's mouth with the voice of the player whom it shows.
class LipSyncVoiceBridge : public engine::Component {
public:
    engine::Ref<engine::LipSync> lipSync;
    engine::Ref<engine::VoiceParticipant> voiceParticipant; // who spoke last under that name
    float multiple = 10;                                    // from the energy of the voice to its loudness
    float SpectrumNum = 0;                                  // the last loudness that was handed on
    bool isSpeaking = false;
    std::string PlayerID; // the display name in the voice chat

    void OnSpeaking(engine::VoiceParticipant* participant, bool flag);
    float ExternalAnalysis();

    void onCreate() override;
    void onDestroy() override;
};
