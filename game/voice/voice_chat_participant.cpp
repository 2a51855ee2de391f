/*
 * Passes on the speech events of one channel participant, first to the manager's SpeakingCallback
 * and then to scripts through the Observer. The constructor subscribes and the destructor
 * unsubscribes, so the manager ends the reports by dropping its reference.
 */
#include "game/voice/voice_chat_participant.h"

#include "game/scripts/observer.h"
#include "game/voice/voice_chat_manager.h"

using namespace engine;

namespace Varnholt::VoiceChat {

VoiceChatParticipant::VoiceChatParticipant(VoiceParticipant& participant) : participant(&participant) {
    participant.onMuteChanged.add(*this, &VoiceChatParticipant::OnParticipantMuteStateChanged);
    participant.onSpeakingChanged.add(*this, &VoiceChatParticipant::OnParticipantSpeechDetected);
    participant.onAudioEnergyChanged.add(*this, &VoiceChatParticipant::OnParticipantAudioEnergyChanged);
}

void VoiceChatParticipant::Dispose() {
    // `participant` is const and keeps its object alive, so the handlers can still be removed here
    // after the service has reported the participant as gone.
    if (!participant) return;
    participant->onMuteChanged.remove(*this, &VoiceChatParticipant::OnParticipantMuteStateChanged);
    participant->onSpeakingChanged.remove(*this, &VoiceChatParticipant::OnParticipantSpeechDetected);
    participant->onAudioEnergyChanged.remove(*this, &VoiceChatParticipant::OnParticipantAudioEnergyChanged);
}

void VoiceChatParticipant::OnParticipantSpeechDetected() {
    auto speaker = participant; // the callback may leave the channel, which destroys this object
    // Read once, so that both receivers are told the same state even if it changes during the
    // callback.
    bool speaks = speaker->isSpeaking;
    guarded("SpeakingCallback", [&] { VoiceChatManager::Instance().SpeakingCallback(speaker, speaks); });
    Observer::Instance().Dispatch(speaks ? 8304 : 8303, {speaker});
}

}
