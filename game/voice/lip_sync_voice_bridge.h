#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/platform/voice.h"

// Moves an avatar's mouth to the voice of its player.
class LipSyncVoiceBridge : public engine::Component {
public:
    engine::Ref<engine::LipSync> lipSync;
    engine::Ref<engine::VoiceParticipant> voiceParticipant; // the last one to speak under the name `PlayerID`
    float multiple = 10;                                    // factor from the energy of the voice to its loudness
    float SpectrumNum = 0;                                  // the last loudness that was reported
    bool isSpeaking = false;
    std::string PlayerID; // the display name in the voice chat

    void OnSpeaking(engine::VoiceParticipant* participant, bool flag);
    float ExternalAnalysis();

    void onCreate() override;
    void onDestroy() override;
};
