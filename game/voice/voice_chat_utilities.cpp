/*
 * Checks and requests Android permissions for voice chat, and tests names before they are used.
 * The permission methods go through android(), and its null result, for a device without Android
 * permissions, counts as granted.
 */
#include "game/voice/voice_chat_utilities.h"

#include "engine/platform/permissions.h"
#include "engine/reflect/describe.h"
#include "engine/scene/world.h"

using namespace engine;

namespace Varnholt::VoiceChat::Utilities {

constexpr const char* microphone = "android.permission.RECORD_AUDIO";
static Permissions* android() { return World::current().part<DevicePermissions>().android.get(); }

bool VoiceChatUtilities::IsMicPermissionGranted() {
    bool isGranted = !android() || android()->isGranted(microphone);
    logInfo("IsMicPermissionGranted: {0}", isGranted);
    return isGranted;
}

void VoiceChatUtilities::RequestAndroidMicPermission() {
    if (IsMicPermissionGranted()) return;
    logInfo("Requesting microphone permission");
    // android() can't be null here, because null counts as granted above.
    android()->request(microphone);
}

bool VoiceChatUtilities::IsAndroid12AndUp() {
    constexpr int android11 = 30;
    // API level 30 is Android 11, so 31 passes. Text that isn't a number becomes 0 and fails.
    return android() && std::atoi(android()->constant("android.os.Build$VERSION", "SDK_INT").c_str()) > android11;
}

std::string VoiceChatUtilities::GetBluetoothConnectPermissionCode() {
    // Android has had this permission since version 12, so the constant is read only there.
    return IsAndroid12AndUp() ? android()->constant("android.Manifest$permission", "BLUETOOTH_CONNECT") : "";
}

bool VoiceChatUtilities::IsValidChannelOrUserName(const std::string& nameToFilter) {
    static constexpr std::string_view allowed =
        "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ!()+-.=_~";
    // An empty name has no wrong character and passes.
    size_t wrong = nameToFilter.find_first_not_of(allowed);
    if (wrong == std::string::npos) return true;
    // Takes a whole code point rather than a byte: for "käse" the log shows "ä", which is two
    // bytes in UTF-8.
    std::string letter = fromCodePoints(codePoints(std::string_view(nameToFilter).substr(wrong)).data(), 1);
    logInfo(letter == " " ? "Can't join channel, Channel name has space in it '{0}'"
                          : "Can't join channel, Channel name has invalid character '{0}'",
            letter);
    return false;
}

}

DESCRIBE(Varnholt::VoiceChat::Utilities::VoiceChatUtilities, Record) {
    METHODS(IsMicPermissionGranted, RequestAndroidMicPermission, RequestIOSMicrophoneAccess, IsAndroid12AndUp,
            GetBluetoothConnectPermissionCode, IsValidChannelOrUserName);
}
