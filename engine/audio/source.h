#pragma once

#include "engine/audio/events.h"

namespace engine {

// The position from which 3D sounds are heard. If several listeners are active, the newest one counts.
class AudioListener : public Component {};

// Plays clips at its object's position. They belong to the bus "bus:/Effects".
class AudioSource : public Component {
public:
    Keep<AudioClip> clip;
    float volume = 1;
    float pitch = 1; // speed factor, which also changes the tone; at 0 or less the sound stands still
    bool loop = false, mute = false, playOnStart = false;
    float spatialBlend = 0; // 0: the same everywhere; 1: comes from the object's position
    float minDistance = 1, maxDistance = 500;

    void play();                                      // plays `clip` from its start, or from a `time` set before
    void playOnce(AudioClip& clip, float volume = 1); // plays another clip without stopping the current sounds
    void stop();                                      // stops all its sounds and returns to the beginning
    void pause();
    void resume();
    bool isPlaying() const; // false while paused
    float time() const;
    void setTime(float seconds);
    void endAt(double audioClock); // stops `clip` at this time of `Audio::clock`
    float loudness() const;        // of `clip` at this moment; root mean square

    void onStart() override;
    void onBeforeRender() override;
    void onDisable() override;

private:
    void applySettings(SoundChannel& channel, float volume) const;
    Keep<SoundChannel> channel;
    std::vector<std::pair<Keep<SoundChannel>, float>> others;
    float startTime = 0;
};

// Plays a sound event at its object's position.
class SoundEmitter : public Component {
public:
    std::string event; // path of the event
    bool playOnStart = false;

    void play(); // from the beginning
    void stop(StopMode mode = StopMode::AllowFadeOut);
    bool isPlaying() const;

    void onStart() override;
    void onBeforeRender() override;
    void onDestroy() override;

private:
    Keep<SoundInstance> theInstance;
};

}
