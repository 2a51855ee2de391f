#pragma once

#include "engine/audio/source.h"

// Loads the sound banks that its object needs, and releases them with the object.
class AudioBankLoader : public engine::Component {
public:
    std::vector<std::string> Banks;
    bool playOnAwake = false; // plays `eventEmitter` once the banks are loaded; no effect without banks
    engine::Ref<engine::SoundEmitter> eventEmitter;

    void Load();
    void Unload();
    void onCreate() override { Load(); }
    void onDestroy() override { Unload(); }

private:
    std::vector<std::string> held;
};
