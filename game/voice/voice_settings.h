#pragma once

#include "engine/content/content.h"
#include "engine/platform/voice.h"

namespace Varnholt::VoiceChat {

// Initial settings of the voice chat.
class VoiceSettings : public engine::Asset {
public:
    static constexpr const char* address = "Assets/Res/default/voicesettings.asset";

    std::string TTSVoiceDropdown; // the voice that reads texts aloud, one of `AxisMappingChoices`
    bool LogDirectMessages = false, LogChannelMessages = false, LogParticipantProperties = false,
         LogLoginMessages = false;
    bool LogConnectionMessages = false, LogEffectiveDeviceMessages = false, LogAvailableDeviceMessages = false;
    engine::VoiceUpdates ParticipantUpdateFrequency = engine::VoiceUpdates::FivePerSecond;
    std::string VoiceAPIEndpoint, VoiceDomain; // address of the service
    std::string VoiceIssuer;                   // the game's account at the service
    int hangoverTime = 2000;                   // milliseconds for which a voice still counts as heard after its end
    int noiseFloor = 1000, sensitivity = 43;
    int InputVolume = 50, ChannelVolume = 50;
    int AudibleDistance = 32, ConversationalDistance = 1; // metres
    float AudioFadeIntensityByDistance = 1;
    engine::VoiceFade AudioFadeModel = engine::VoiceFade::InverseByDistance;
    std::map<std::string, std::string> AxisMappingChoices{{"male", "en_US male"}, {"female", "en_US female"}};

    // Always empty. All players have this file, so the key is in the deployment's settings, as "voiceSecretKey".
    std::string VoiceSecretKey() const { return {}; }
    void setVoiceSecretKey(const std::string& key);

    engine::VoiceAccount account() const;
    engine::VoiceDistance distance() const;
};

}
