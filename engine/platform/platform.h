#pragma once

#include "engine/platform/android.h"

#include <memory>

namespace engine {

enum class DeviceKind { Unknown, Handheld, Console, Desktop };
enum class Reachability { None, Carrier, Local };

std::string languageOf(std::string_view locale); // "de_DE.UTF-8": "German"

// The device that the game runs on: world.part<Platform>(). By default it is simulated and only records requests, which
// suits tests. `useThisMachine` connects it to the real device.
class Platform {
public:
    std::string deviceModel = "Scripted", deviceName = "scripted", deviceId = "00000000-scripted";
    std::string language = "English"; // of the system, by its English name
    DeviceKind kind = DeviceKind::Desktop;
    int graphicsMemory = 4096;              // MB
    float refreshRate = 72;                 // of the headset or the screen, Hz
    bool screenMaySleep = true;             // applied by the window
    std::shared_ptr<AndroidBridge> android; // null on other systems than Android

    std::function<Reachability()> reachability = [] { return Reachability::Local; };
    // Opens a web page or store page with the system's application for it.
    void openLink(const std::string& link);
    std::vector<std::string> openedLinks;
    std::function<void(const std::string&)> opener;

    void useThisMachine();
};

}
