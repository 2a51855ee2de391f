#pragma once

#include "engine/scene/world.h"

// The sound of a running tool. All tools of a kind share one sound, which stops when the last of them stops.
class ToolNoise {
public:
    explicit ToolNoise(const char* path) : path(path) {}
    void play(engine::SceneObject& tool); // call each frame while the tool runs
    void end();

private:
    static inline engine::PerWorld<std::map<std::string, int>> running; // number of running tools, by the sound's path
    const char* const path;
    bool isOn = false;
};
