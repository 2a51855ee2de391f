#pragma once

#include "engine/audio/events.h"

namespace engine {

// What a moment of the music carries: light, camera, whatever a game describes.
class MusicPayload : public Counted {
public:
    virtual Keep<MusicPayload> copy() const = 0;
    virtual std::string displayName() const = 0;
};

// A moment of a piece of music, with one payload at most.
class MusicEvent : public Counted {
public:
    float at = 0; // seconds
    std::string name;
    Keep<MusicPayload> payload;
};

// A piece of music and its moments:
//
//     {"music": "event:/stage/dance", "events": [{"at": 1.5, "payload": {"type": "EmotePayload", "mSwitch": 2}}]}
class MusicTrack : public Asset {
public:
    std::string music;                    // a sound event's path
    std::vector<Keep<MusicEvent>> events; // by time
};

// Plays a track. Each moment is told once and in order, in the first frame after it: counted on the music itself, so
// that neither slow frames nor pauses part them. The music keeps to the game's time, as what dances to it does.
class MusicPlayer : public Component {
public:
    Keep<MusicTrack> track;
    bool playAutomatically = false;
    Event<MusicEvent*> onEvent;
    Event<> onEnd;

    void play(float from = 0); // seconds; what lies before is not told
    void pause(bool paused);
    void stop();
    float time() const; // seconds into the music; 0 while it does not play
    bool isPlaying() const { return bool(instance); }

    void onStart() override;
    void onFrame() override;
    void onDisable() override { stop(); }

private:
    void keepTime();
    void tellUntil(float time);
    Keep<SoundInstance> instance;
    size_t next = 0;
    float last = 0;
};

}
