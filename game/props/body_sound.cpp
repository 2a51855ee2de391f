#include "game/props/body_sound.h"

#include "game/sound/audio_manager.h"

using namespace engine;

void BodySound::touch(Collider& part, const std::string& event) {
    leave(part);
    touches.push_back({part, event});
}
void BodySound::leave(Collider& part) {
    std::erase_if(touches, [&](Touch& touch) { return touch.part == &part; });
    if (_collider == &part) stop();
}
void BodySound::listen(SceneObject& from) {
    // A patient may leave with the head still on it: that tells nobody.
    std::erase_if(touches, [](Touch& touch) { return !touch.part || !touch.part->isActive(); });
    if (isPlaying() && (!_collider || !_collider->isActive())) stop();
    if (!isPlaying() && !touches.empty()) {
        _collider = touches.front().part;
        _playingSound = touches.front().event;
        AudioManager::Instance().Play(_playingSound, &from, AudioManager::PlayMode::Loop);
    }
    if (isPlaying()) AudioManager::Instance().Set3DAttributes(_playingSound, from);
}
void BodySound::silence() {
    touches.clear();
    stop();
}
void BodySound::stop() {
    _collider = nullptr;
    if (std::string playing = std::exchange(_playingSound, ""); !playing.empty())
        AudioManager::Instance().Stop(playing);
}
