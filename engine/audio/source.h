#pragma once

#include "engine/audio/events.h"

namespace engine {

// The ears: the youngest active one counts.
class AudioListener : public Component {};

// Plays clips where its object is.
class AudioSource : public Component {
public:
    Keep<AudioClip> clip;
    float volume = 1, pitch = 1; // pitch is the speed; at 0 or less it stands still
    bool loop = false, mute = false, playOnStart = false;
    float spatialBlend = 0; // 0 the same everywhere, 1 at its place
    float minDistance = 1, maxDistance = 500;

    void play();                                      // its clip, from its time on
    void playOnce(AudioClip& clip, float volume = 1); // beside what plays
    void stop();                                      // and back to the beginning
    void pause();
    void resume();
    bool isPlaying() const; // and not paused
    float time() const;
    void setTime(float seconds);
    void endAt(double audioClock); // see Audio::clock
    float loudness() const;        // of what plays at this moment, root mean square

    void onStart() override;
    void onBeforeRender() override;
    void onDisable() override;

private:
    void shape(SoundChannel& channel, float volume) const;
    Keep<SoundChannel> channel;
    std::vector<std::pair<Keep<SoundChannel>, float>> others;
    float startTime = 0;
};

// Plays one sound event where its object is.
class SoundEmitter : public Component {
public:
    std::string event; // its path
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
