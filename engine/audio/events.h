#pragma once

#include "engine/audio/audio.h"
#include "engine/core/files.h"

namespace engine {

enum class StopMode { AllowFadeOut, Immediate };
enum class PlaybackState { Playing, Sustaining, Stopped, Starting, Stopping };

// Where a sound is, and how it moves.
struct SoundPlace {
    Vector3 position{0}, velocity{0}, forward{0, 0, 1}, up{0, 1, 0};
    static SoundPlace of(const SceneObject& object) {
        return {object.position(), Vector3(0), object.forward(), object.up()};
    }
};

// A value that the game sets while an event plays, and what it does: points (value, factor) for volume and speed.
struct SoundParameter {
    float from = 0, to = 1, value = 0;
    float speed = 0; // how fast it moves to a new value, a second; 0 is at once
    std::vector<Vector2> volume, pitch;
};

// An event as a bank describes it.
struct SoundEvent {
    std::vector<std::string> clips; // their addresses; each start takes another one
    std::string bus = "bus:/";
    float volume = 1, pitch = 1;
    float volumeChance = 0, pitchChance = 0; // each start differs by up to this part of it
    bool is3D = false, loop = false;
    float minDistance = 1, maxDistance = 20;
    float fadeOut = 0.3f; // seconds, when it may fade
    std::map<std::string, SoundParameter> parameters;
};

class SoundDescription : public Counted {
public:
    std::string path;
    SoundEvent event;
    int length(); // ms, of its longest clip

private:
    friend class SoundInstance;
    friend class SoundEvents;
    void load(); // its clips, at first use
    std::vector<Keep<AudioClip>> clips;
    int last = -1;
};

// One playing of an event. What is written here is heard from the end of this frame on, or after a flush.
class SoundInstance : public Counted {
public:
    ~SoundInstance() override {
        if (channel) channel->stop();
    }
    void start(); // also again, from the position that was set
    void stop(StopMode mode = StopMode::AllowFadeOut);
    void release(); // it ends for good once it has stopped; its references then read as none

    bool paused = false;
    float volume = 1, pitch = 1; // pitch is the speed; at 0 it stands still
    SoundPlace place;
    float minDistance = 1, maxDistance = 20;
    Keep<Counted> userData;

    PlaybackState state() const;
    int timelinePosition() const; // ms
    void setTimelinePosition(int ms);
    void setParameter(const std::string& name, float value,
                      bool atOnce = false);         // throws when the event has none so named
    float parameter(const std::string& name) const; // how far it has moved so far
    SoundGroup* group() const { return theGroup; }  // its own; none before its start is carried out
    SoundDescription& description() const { return *theDescription; }

private:
    friend class SoundEvents;
    struct Parameter {
        float value, goal;
    };
    void begin(class SoundEvents& events);
    void update(class SoundEvents& events, float seconds);
    Keep<SoundDescription> theDescription;
    Keep<SoundGroup> theGroup;
    Keep<SoundChannel> channel;
    std::map<std::string, Parameter> parameters;
    float fade = 1, volumeByChance = 1, pitchByChance = 1;
    int startAt = 0; // ms
    bool starting = false, fading = false, released = false;
};

// Turns several buses up and down together.
class VolumeGroup : public Counted {
public:
    float volume = 1;
    std::vector<Keep<SoundGroup>> buses;
};

// Sound events by their paths, from banks: world.part<SoundEvents>().
//
//     {"buses": ["bus:/Music"], "volumeGroups": {"vca:/Music": ["bus:/Music"]},
//      "events": {"event:/gameplay/pull": {"clips": ["sounds/pull"], "is3D": true}}}
class SoundEvents {
public:
    explicit SoundEvents(World& world);

    void loadBank(const Bytes& bytes, const std::string& name); // without its clips; one that is there stays as it is
    void unloadBank(const std::string& name);                   // what plays from it stops; its buses stay
    bool hasBank(const std::string& name) const { return banks.contains(name); }

    // By path; an error names a path that no bank holds.
    SoundDescription& event(const std::string& path) const;
    SoundGroup& bus(const std::string& path) const; // "bus:/" is the master group
    VolumeGroup& volumeGroup(const std::string& path) const;

    Keep<SoundInstance> create(const std::string& path);
    void flush() { update(0); } // carries out what waits for the end of the frame

private:
    friend class SoundInstance;
    void addBus(const std::string& path);
    void update(float seconds);
    Audio& audio;
    std::map<std::string, std::vector<Keep<SoundDescription>>> banks;
    std::map<std::string, Keep<SoundDescription>> events;
    std::map<std::string, Keep<SoundGroup>> buses;
    std::map<std::string, Keep<VolumeGroup>> volumeGroups;
    std::vector<Keep<SoundInstance>> instances;
};

}
