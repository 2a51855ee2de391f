#include "game/props/tool_noise.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void ToolNoise::begin(SceneObject& tool) {
    if (std::exchange(isOn, true)) return;
    ++(*running)[path];
    AudioManager::Instance().Play(path, &tool, AudioPlayMode::Single);
    follow(tool);
}

void ToolNoise::follow(SceneObject& tool) {
    AudioManager& manager = AudioManager::Instance();
    manager.Set3DAttributes(path, tool);
    bool isStopped = tool.world().clock.frameTime <= 0;
    if (std::exchange(isPaused, isStopped) == isStopped) return;
    if (isStopped) manager.Pause(path);
    else manager.Resume(path);
}

void ToolNoise::end() {
    isPaused = false;
    if (std::exchange(isOn, false) && --(*running)[path] <= 0) AudioManager::Instance().Stop(path, 1);
}
