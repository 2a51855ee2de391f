/*
 * Turns the stored settings of the voice chat into the account and the distances that the engine's
 * voice part takes, and lists the fields that the asset stores.
 */
#include "game/voice/voice_settings.h"

#include "engine/core/settings.h"
#include "engine/reflect/describe.h"

using namespace engine;

namespace Varnholt::VoiceChat {

void VoiceSettings::setVoiceSecretKey(const std::string& key) {
    if (!key.empty())
        logWarning("the voice chat's key in {0} is ignored; it belongs in the deployment's settings", address);
}

// The account gets a function that signs claims instead of the key. It looks the key up in the
// deployment's settings at each signature and captures nothing, so it doesn't depend on this
// object's lifetime.
VoiceAccount VoiceSettings::account() const {
    return {VoiceAPIEndpoint, VoiceDomain, VoiceIssuer,
            [](const std::string& claims) { return signVoiceClaims(claims, deployment().text("voiceSecretKey")); }};
}

VoiceDistance VoiceSettings::distance() const {
    return {AudibleDistance, ConversationalDistance, AudioFadeIntensityByDistance, AudioFadeModel};
}

}

DESCRIBE(Varnholt::VoiceChat::VoiceSettings, Asset) {
    FIELDS(TTSVoiceDropdown, LogDirectMessages, LogChannelMessages, LogParticipantProperties, LogLoginMessages,
           LogConnectionMessages, LogEffectiveDeviceMessages, LogAvailableDeviceMessages, ParticipantUpdateFrequency,
           VoiceAPIEndpoint, VoiceDomain, VoiceIssuer);
    property<&Self::VoiceSecretKey, &Self::setVoiceSecretKey>("VoiceSecretKey");
    FIELDS(hangoverTime, noiseFloor, sensitivity, InputVolume, ChannelVolume, AudibleDistance, ConversationalDistance,
           AudioFadeIntensityByDistance, AudioFadeModel, AxisMappingChoices);
}
