#pragma once

#include <string>

namespace Varnholt::VoiceChat::Utilities {

// Checks permissions, and the names of channels and users.
class VoiceChatUtilities {
public:
    static bool IsMicPermissionGranted(); // true outside Android, because other systems ask the player themselves
    static void RequestAndroidMicPermission();
    static void RequestIOSMicrophoneAccess() {}
    static bool IsAndroid12AndUp();
    static std::string GetBluetoothConnectPermissionCode();                // empty if none is needed
    static bool IsValidChannelOrUserName(const std::string& nameToFilter); // logs the first invalid character
};

}
