#pragma once

#include "engine/scene/world.h"

// The noise that a tool makes while it runs. A sound has one voice, so of several tools of a kind the last one ends it.
class ToolNoise {
public:
    explicit ToolNoise(const char* path) : path(path) {}
    void begin(engine::SceneObject& tool);
    void follow(engine::SceneObject& tool); // in each frame; it is silent while time stands still
    void end();

private:
    static inline engine::PerWorld<std::map<std::string, int>> running; // tools, by the sound's path
    const char* const path;
    bool isOn = false, isPaused = false;
};
