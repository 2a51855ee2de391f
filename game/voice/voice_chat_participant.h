#pragma once

#include "engine/platform/voice.h"

namespace Varnholt::VoiceChat {

// Notifies the game when a participant of the channel starts or stops speaking.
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
