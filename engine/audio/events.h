#pragma once

#include "engine/audio/audio.h"

namespace engine {

enum class StopMode { AllowFadeOut, Immediate };
enum class PlaybackState { Playing, Sustaining, Stopped, Starting, Stopping };

// Where a sound is, and how it moves.
struct SoundPlace {
    Vector3 position{0}, velocity{0}, forward{0, 0, 1}, up{0, 1, 0};
    static SoundPlace of(const SceneObject& object) { return {object.position(), Vector3(0), object.forward(), object.up()}; }
};

// What content says of a parameter: points (value, factor) that it leads volume and pitch through.
struct SoundParameter {
    float from = 0, to = 1, value = 0;
    float speed = 0; // how fast it moves to a new value, a second; 0 is at once
    std::vector<Vector2> volume, pitch;
};

// An event as a bank describes it. Content sets the fields, the bank does the rest.
struct SoundEvent {
    std::vector<std::string> clips; // addresses; one by chance, never the same twice in a row
    std::string bus = "bus:/";
    float volume = 1, pitch = 1;
    float volumeChance = 0, pitchChance = 0; // each start differs by up to so much of it
    bool is3D = false, loop = false;
    float minDistance = 1, maxDistance = 20;
    float fadeOut = 0.3f; // seconds, when it is let to
    std::map<std::string, SoundParameter> parameters;
};

class SoundDescription : public Counted {
public:
    std::string path;
    SoundEvent event;
    bool is3D() const { return event.is3D; }
    int length(); // ms, of its longest clip

private:
    friend class SoundInstance;
    friend class SoundEvents;
    AudioClip& clip(size_t index); // loaded when it is first needed
    std::vector<Keep<AudioClip>> loaded;
    size_t last = size_t(-1);
};

// One playing of an event. What is written here is heard from the end of this frame on, or after a flush.
class SoundInstance : public Counted {
public:
    void start(); // also again, from the position that was set
    void stop(StopMode mode = StopMode::AllowFadeOut);
    void release(); // it ends for good once it has stopped; until then it plays on
    bool isValid() const { return isAlive(); }

    bool paused = false;
    float volume = 1;
    SoundPlace place;
    float minDistance = 1, maxDistance = 20;
    Keep<Counted> userData;

    PlaybackState state() const { return theState; }
    int timelinePosition() const; // ms
    void setTimelinePosition(int ms);
    void setParameter(const std::string& name, float value, bool atOnce = false); // throws when it has none of this name
    float parameter(const std::string& name) const; // where its way to the new value has led it so far
    SoundGroup* group() const { return theGroup; } // its own; none before its start was carried out
    SoundDescription& description() const { return *theDescription; }

private:
    friend class SoundEvents;
    struct Parameter {
        float value, goal;
    };
    void update(class SoundEvents& events, float seconds);
    Keep<SoundDescription> theDescription;
    Keep<SoundGroup> theGroup;
    Keep<SoundChannel> channel;
    std::map<std::string, Parameter> parameters;
    PlaybackState theState = PlaybackState::Stopped;
    float fade = 1, chanceOfVolume = 1, chanceOfPitch = 1;
    double seekTo = 0;
    bool starting = false, released = false;
};

// Turns several buses up and down together.
class VolumeGroup : public Counted {
public:
    float volume = 1;
    std::vector<std::string> buses;
};

// Sound events by their paths, from banks:
//
//     {"buses": ["bus:/Music"], "volumeGroups": {"vca:/Music": ["bus:/Music"]},
//      "events": {"event:/gameplay/pull": {"clips": ["sounds/pull"], "is3D": true}}}
class SoundEvents {
public:
    explicit SoundEvents(World& world);

    void loadBank(const Bytes& bytes, const std::string& name); // clips come later; a bank that is there stays as it is
    void unloadBank(const std::string& name);                   // what plays from it stops
    bool hasBank(const std::string& name) const { return banks.contains(name); }

    // By path; each throws an error that names a path which no bank holds.
    SoundDescription& event(const std::string& path) const;
    SoundGroup& bus(const std::string& path) const; // "bus:/" is the master group
    VolumeGroup& volumeGroup(const std::string& path) const;

    Keep<SoundInstance> create(const std::string& path);
    void flush(); // carries out what waits for the end of the frame

private:
    friend class SoundInstance;
    struct Bank {
        std::map<std::string, Keep<SoundDescription>> events;
        std::vector<std::string> buses, volumeGroups;
    };
    void update(float seconds);
    World& world;
    Audio& audio;
    std::map<std::string, Bank> banks;
    std::map<std::string, Keep<SoundGroup>> buses;
    std::map<std::string, Keep<VolumeGroup>> volumeGroups;
    std::vector<Keep<SoundInstance>> instances;
};

}
