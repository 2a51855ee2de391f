#pragma once

#include "engine/content/loading.h"
#include "engine/scene/world.h"

// In the boot scene: finds out which content to play, brings what this device lacks of it, makes the object "Boot" from
// it, and starts its launcher.
class BootLoader : public engine::Component {
public:
    std::string bootPrefabAddress = "Assets/Res/settings/boot.prefab";
    std::string remoteurl; // at first without the version; empty: all content came with the program
    std::string scene;     // is entered in place of the boot object: the boot scene itself had yet to arrive

    // Before anything is loaded: takes the newest content that is whole, and asks whether there is newer.
    static void chooseContent();
    static void enter(const std::string& scene); // the first one
    // Network and disk take their own time: who plays faster than the clock lets the game's stand still meanwhile.
    static bool isWaiting(const engine::World& world);

    void onCreate() override;
    void onStart() override { start(Boot()); }

private:
    engine::Routine Boot();
    engine::Routine InitAddressable();
    engine::Routine BringMissing();
    engine::Routine BringNewer();
    void OnBootPrefabLoaded(engine::Loading& handle);
    void giveUp(const std::string& why);
    bool waits = false, triesAgain = false;
};
