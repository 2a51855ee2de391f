#pragma once

#include "engine/platform/voice.h"

namespace Varnholt::VoiceChat {

// Tells the game when somebody in the channel begins and stops to speak.
class VoiceChatParticipant : public engine::Counted {
public:
    explicit VoiceChatParticipant(engine::VoiceParticipant& participant);
    ~VoiceChatParticipant() override { Dispose(); }
    void Dispose();

    void OnParticipantMuteStateChanged() {}
    void OnParticipantSpeechDetected();
    void OnParticipantAudioEnergyChanged() {}

    const engine::Keep<engine::VoiceParticipant> participant;
};

}
