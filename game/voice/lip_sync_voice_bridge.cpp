/*
 * Turns the voice energy of the player named by `PlayerID` into a loudness for lip sync. The
 * manager's SpeakingCallback reaches OnSpeaking, which keeps the participant and adds
 * ExternalAnalysis to the LipSync's `analysis`, from where the loudness is computed on request.
 */
#include "game/voice/lip_sync_voice_bridge.h"

#include "game/voice/voice_chat_manager.h"

using namespace engine;
using Varnholt::VoiceChat::VoiceChatManager;

void LipSyncVoiceBridge::onCreate() {
    lipSync = object().get<LipSync>();
    VoiceChatManager::Instance().SpeakingCallback.add(*this, &LipSyncVoiceBridge::OnSpeaking);
}

void LipSyncVoiceBridge::onDestroy() {
    if (VoiceChatManager::Exists())
        VoiceChatManager::Instance().SpeakingCallback.remove(*this, &LipSyncVoiceBridge::OnSpeaking);
    if (lipSync) lipSync->analysis.remove(*this, &LipSyncVoiceBridge::ExternalAnalysis);
}

void LipSyncVoiceBridge::OnSpeaking(VoiceParticipant* participant, bool flag) {
    HOTFIX(void, OnSpeaking, participant, flag);
    if (!participant || participant->displayName != PlayerID) return;
    voiceParticipant = participant;
    if (lipSync && flag) {
        // Clearing first keeps a second start of speech from adding the handler twice. The handler
        // stays when speech stops, and then returns 0 because `isSpeaking` is false.
        lipSync->analysis.clear();
        lipSync->analysis.add(*this, &LipSyncVoiceBridge::ExternalAnalysis);
    }
    isSpeaking = flag;
}

float LipSyncVoiceBridge::ExternalAnalysis() {
    HOTFIX(float, ExternalAnalysis);
    // A participant who leaves while speaking is silent.
    if (!voiceParticipant || !isSpeaking || !VoiceChatManager::Instance().hears(*voiceParticipant)) return 0;
    // With `multiple` at 10, an energy of 0.05 gives a loudness of 0.5.
    return SpectrumNum = float(voiceParticipant->audioEnergy) * multiple;
}

DESCRIBE(LipSyncVoiceBridge, Component) {
    FIELDS(lipSync);
    readOnly<&Self::voiceParticipant>("voiceParticipant"); // for a script that analyses the voice itself
    FIELDS(multiple);
    readOnly<&Self::SpectrumNum>("SpectrumNum");
    readOnly<&Self::isSpeaking>("isSpeaking");
    FIELDS(PlayerID);
    METHODS(OnSpeaking, ExternalAnalysis);
}
