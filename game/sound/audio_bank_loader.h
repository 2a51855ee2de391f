#pragma once

#include "engine/audio/source.h"

// Brings the sound banks that its object needs, as long as the object lives.
class AudioBankLoader : public engine::Component {
public:
    std::vector<std::string> Banks;
    bool playOnAwake = false; // its emitter, once the banks are there
    engine::Ref<engine::SoundEmitter> eventEmitter;

    void Load();
    void Unload();
    void onCreate() override { Load(); }
    void onDestroy() override { Unload(); }

private:
    std::vector<std::string> held;
};
