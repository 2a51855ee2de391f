#pragma once

#include "engine/audio/events.h"

namespace engine {

// The data of a music event, for example for lights or cameras. Games derive their own classes.
class MusicPayload : public Counted {
public:
    virtual Keep<MusicPayload> copy() const = 0;
    virtual std::string displayName() const = 0;
};

// An event at a certain time in a piece of music. Its payload is optional.
class MusicEvent : public Counted {
public:
    float at = 0; // seconds
    std::string name;
    Keep<MusicPayload> payload;
};

// A piece of music and its events:
//
//     {"music": "event:/stage/dance", "events": [{"at": 1.5, "payload": {"type": "EmotePayload", "mSwitch": 2}}]}
class MusicTrack : public Asset {
public:
    std::string music;                    // path of a sound event
    std::vector<Keep<MusicEvent>> events; // sorted by time
};

// Plays a track and raises each of its events once, in order, in the first frame after its time. The time is that of
// the music itself, so slow frames and pauses cause no offset. The music follows the time scale, like the characters
// that dance to it.
class MusicPlayer : public Component {
public:
    Keep<MusicTrack> track; // a change takes effect at the next `play`
    bool playAutomatically = false;
    Event<MusicEvent*> onEvent;
    Event<> onEnd;

    void play(float from = 0); // starts at `from` seconds; earlier events are skipped
    void pause(bool paused);
    void stop();
    float time() const; // seconds into the music; 0 while it does not play
    bool isPlaying() const { return bool(instance); }

    void onStart() override;
    void onFrame() override;
    void onDisable() override { stop(); }

private:
    void followTimeScale();
    void raiseUntil(float time);
    Keep<SoundInstance> instance;
    Keep<MusicTrack> current; // the track that plays, because `track` may already be the next one
    size_t next = 0;          // index of the next event
    float last = 0;
};

}
