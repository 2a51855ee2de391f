#pragma once

#include "engine/content/loading.h"
#include "engine/scene/world.h"

// In the boot scene: finds out which content to play, makes the object "Boot" from it, and starts its launcher.
class BootLoader : public engine::Component {
public:
    std::string bootPrefabAddress = "Assets/Res/settings/boot.prefab";
    std::string remoteurl; // at first without the version; empty: all content came with the program

    void onCreate() override;
    void onStart() override { start(Boot()); }

private:
    engine::Routine Boot();
    engine::Routine InitAddressable();
    engine::Routine BringNewer();
    void OnBootPrefabLoaded(engine::Loading& handle);
    void giveUp(const std::string& why);
};
