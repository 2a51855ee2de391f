#pragma once

#include "engine/platform/android.h"

#include <memory>

namespace engine {

enum class DeviceKind { Unknown, Handheld, Console, Desktop };
enum class Reachability { None, Carrier, Local };

std::string languageOf(std::string_view locale); // "de_DE.UTF-8": "German"

// The machine that the game runs on, and what the game asks of it: world.part<Platform>(). A fresh one is scripted: it
// only remembers what it was asked, which is right for tests. `useThisMachine` puts the real one behind it.
class Platform {
public:
    std::string deviceModel = "Scripted", deviceName = "scripted", deviceId = "00000000-scripted";
    std::string language = "English"; // of the system, by its English name
    DeviceKind kind = DeviceKind::Desktop;
    int graphicsMemory = 4096;              // MB
    float refreshRate = 72;                 // of the headset or the screen
    bool screenMaySleep = true;             // the window follows it
    std::shared_ptr<AndroidBridge> android; // none where there is no Android

    std::function<Reachability()> reachability = [] { return Reachability::Local; };
    // With whatever the system opens such links with: web pages, store pages.
    void openLink(const std::string& link);
    std::vector<std::string> openedLinks;
    std::function<void(const std::string&)> opener;

    void useThisMachine();
};

}
