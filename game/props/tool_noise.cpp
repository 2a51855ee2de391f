/*
 * Plays and stops a sound by counting its running tools per path; `isOn` makes repeated calls of
 * `play` or `end` count once.
 */
#include "game/props/tool_noise.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void ToolNoise::play(SceneObject& tool) {
    if (!std::exchange(isOn, true)) {
        ++(*running)[path];
        AudioManager::Instance().Play(path, &tool, AudioPlayMode::Single);
    }
    AudioManager::Instance().Set3DAttributes(path, tool);
}

void ToolNoise::end() {
    if (std::exchange(isOn, false) && --(*running)[path] <= 0) AudioManager::Instance().Stop(path, 1);
}
