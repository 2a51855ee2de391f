#include "game/voice/voice_settings.h"

#include "engine/core/settings.h"
#include "engine/reflect/describe.h"

using namespace engine;

namespace Varnholt::VoiceChat {

void VoiceSettings::setVoiceSecretKey(const std::string& key) {
    if (!key.empty())
        logWarning("the voice chat's key in {0} is ignored; it belongs in the deployment's settings", address);
}

VoiceAccount VoiceSettings::account() const {
    return {VoiceAPIEndpoint, VoiceDomain, VoiceIssuer,
            [](const std::string& claims) { return signVoiceClaims(claims, deployment().text("voiceSecretKey")); }};
}

VoiceDistance VoiceSettings::distance() const {
    return {AudibleDistance, ConversationalDistance, AudioFadeIntensityByDistance, AudioFadeModel};
}

}

DESCRIBE(Varnholt::VoiceChat::VoiceSettings, Asset) {
    field<&Self::TTSVoiceDropdown>("TTSVoiceDropdown");
    field<&Self::LogDirectMessages>("LogDirectMessages");
    field<&Self::LogChannelMessages>("LogChannelMessages");
    field<&Self::LogParticipantProperties>("LogParticipantProperties");
    field<&Self::LogLoginMessages>("LogLoginMessages");
    field<&Self::LogConnectionMessages>("LogConnectionMessages");
    field<&Self::LogEffectiveDeviceMessages>("LogEffectiveDeviceMessages");
    field<&Self::LogAvailableDeviceMessages>("LogAvailableDeviceMessages");
    field<&Self::ParticipantUpdateFrequency>("ParticipantUpdateFrequency");
    field<&Self::VoiceAPIEndpoint>("VoiceAPIEndpoint");
    field<&Self::VoiceDomain>("VoiceDomain");
    field<&Self::VoiceIssuer>("VoiceIssuer");
    property<&Self::VoiceSecretKey, &Self::setVoiceSecretKey>("VoiceSecretKey");
    field<&Self::hangoverTime>("hangoverTime");
    field<&Self::noiseFloor>("noiseFloor");
    field<&Self::sensitivity>("sensitivity");
    field<&Self::InputVolume>("InputVolume");
    field<&Self::ChannelVolume>("ChannelVolume");
    field<&Self::AudibleDistance>("AudibleDistance");
    field<&Self::ConversationalDistance>("ConversationalDistance");
    field<&Self::AudioFadeIntensityByDistance>("AudioFadeIntensityByDistance");
    field<&Self::AudioFadeModel>("AudioFadeModel");
    field<&Self::AxisMappingChoices>("AxisMappingChoices");
}
