#pragma once

#include <string>

namespace Varnholt::VoiceChat::Utilities {

// What the voice chat needs of the device, and of names.
class VoiceChatUtilities {
public:
    static bool IsMicPermissionGranted(); // where there is no Android, the system asks for itself
    static void RequestAndroidMicPermission();
    static void RequestIOSMicrophoneAccess() {}
    static bool IsAndroid12AndUp();
    static std::string GetBluetoothConnectPermissionCode();                // empty where none is needed
    static bool IsValidChannelOrUserName(const std::string& nameToFilter); // says in the log what is wrong
};

}
