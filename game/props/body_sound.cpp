/*
 * Keeps a list of touched parts and loops the sound of the oldest one. `touch` and `leave` can
 * stop a sound at once, but only `listen` starts one, so the next part is heard from the following
 * call.
 */
#include "game/props/body_sound.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void BodySound::touch(Collider& part, const std::string& event) {
    // Keeps each part in the list once; touching it again moves it to the end.
    leave(part);
    touches.push_back({part, event});
}

void BodySound::leave(Collider& part) {
    std::erase_if(touches, [&](Touch& touch) { return touch.part == &part; });
    if (heardPart == &part) stop();
}

void BodySound::listen(SceneObject& from) {
    // The patient may have left while the stethoscope touched them; `leave` isn't called then.
    std::erase_if(touches, [](Touch& touch) { return !touch.part || !touch.part->isActive(); });
    if (isPlaying() && (!heardPart || !heardPart->isActive())) stop();
    if (!isPlaying() && !touches.empty()) {
        heardPart = touches.front().part;
        playingSound = touches.front().event;
        AudioManager::Instance().Play(playingSound, &from, AudioManager::PlayMode::Loop);
    }
    if (isPlaying()) AudioManager::Instance().Set3DAttributes(playingSound, from);
}

void BodySound::silence() {
    touches.clear();
    stop();
}

void BodySound::stop() {
    heardPart = nullptr;
    // The name is emptied as it is read, so a repeated call stops nothing.
    if (std::string playing = std::exchange(playingSound, ""); !playing.empty()) AudioManager::Instance().Stop(playing);
}
