#pragma once

#include "engine/audio/events.h"

namespace engine {

// The ears: the youngest active one counts.
class AudioListener : public Component {};

// Plays clips where its object is.
class AudioSource : public Component {
public:
    Keep<AudioClip> clip;
    float volume = 1, pitch = 1; // pitch -0.1 to 3; at 0 or less it stands still
    bool loop = false, mute = false, playOnStart = false;
    float spatialBlend = 0; // 0 the same everywhere, 1 at its place
    float minDistance = 1, maxDistance = 500;

    void play(); // its clip, from its time on
    void stop(); // and back to the beginning
    void pause();
    void resume();
    bool isPlaying() const;
    void playOnce(AudioClip& clip, float volume = 1); // beside what plays
    float time() const;
    void setTime(float seconds);
    void endAt(double audioClock); // see Audio::clock

    void onStart() override;
    void onDisable() override { stop(); }
    void onBeforeRender() override;

private:
    void shape(SoundChannel& channel) const;
    Keep<SoundChannel> channel;
    std::vector<Keep<SoundChannel>> others;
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
    void setEvent(std::string path); // and forgets the one before; what plays of that goes on to its end
    SoundInstance* instance() const { return theInstance; }

    void onStart() override;
    void onBeforeRender() override;
    void onDestroy() override;

private:
    Keep<SoundInstance> theInstance;
};

}
