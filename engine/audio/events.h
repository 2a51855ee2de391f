#pragma once

#include "engine/audio/audio.h"
#include "engine/core/files.h"

namespace engine {

enum class StopMode { AllowFadeOut, Immediate };
enum class PlaybackState { Playing, Sustaining, Stopped, Starting, Stopping };

// The position, velocity and orientation of a sound.
struct SoundPlace {
    Vector3 position{0};
    std::optional<Vector3> velocity = {}; // for the Doppler effect; without it, the sound keeps its pitch
    Vector3 forward{0, 0, 1}, up{0, 1, 0};
    static SoundPlace of(const SceneObject& object) { return {object.position(), {}, object.forward(), object.up()}; }
};

// A value that the game sets while an event plays. `volume` and `pitch` are curves of points (value, factor).
struct SoundParameter {
    float from = 0, to = 1, value = 0;
    float speed = 0; // how much it changes per second to reach a new value; 0: immediately
    std::vector<Vector2> volume, pitch;
};

// A sound event, as a bank defines it.
struct SoundEvent {
    std::vector<std::string> clips; // addresses; each start plays a random one, never the same twice in a row
    std::string bus = "bus:/";
    float volume = 1, pitch = 1;
    float volumeChance = 0, pitchChance = 0; // random difference at each start, as a fraction of the value
    bool is3D = false, loop = false;
    float minDistance = 1, maxDistance = 20;
    float fadeOut = 0.3f; // seconds, for `StopMode::AllowFadeOut`
    std::map<std::string, SoundParameter> parameters;
};

class SoundDescription : public Counted {
public:
    std::string path;
    SoundEvent event;
    int length(); // milliseconds, of the longest clip

private:
    friend class SoundInstance;
    friend class SoundEvents;
    void load(); // loads the clips at first use
    std::vector<Keep<AudioClip>> clips;
    int last = -1;
};

// A sound event that is being played. Changes take effect at the end of the frame, or with `SoundEvents::flush`.
class SoundInstance : public Counted {
public:
    ~SoundInstance() override {
        if (channel) channel->stop();
    }
    // Starts or restarts it, at the timeline position that was set since the last start, otherwise at the beginning.
    void start();
    void stop(StopMode mode = StopMode::AllowFadeOut);
    void release(); // destroys it once it has stopped; references to it become null

    bool paused = false;
    float volume = 1;
    // Speed factor, which also changes the tone; at 0 the sound stands still. By default, 3D events play at the speed
    // of game time, or at normal speed while the game is paused.
    std::optional<float> pitch;
    SoundPlace place;
    float minDistance = 1, maxDistance = 20;
    Keep<Counted> userData;

    PlaybackState state() const;
    int timelinePosition() const; // ms
    void setTimelinePosition(int ms);
    // Throws if the event has no such parameter.
    void setParameter(const std::string& name, float value, bool atOnce = false);
    float parameter(const std::string& name) const; // its current value, which may still be changing
    SoundGroup* group() const { return theGroup; }  // the group of this instance; null until it has started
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
    float fade = 1, randomVolume = 1, randomPitch = 1;
    int startAt = 0; // ms
    bool starting = false, fading = false, released = false;
};

// A common volume for several buses.
class VolumeGroup : public Counted {
public:
    float volume = 1;
    std::vector<Keep<SoundGroup>> buses;
};

// The sound events of the loaded banks, by path: world.part<SoundEvents>().
//
//     {"buses": ["bus:/Music"], "volumeGroups": {"vca:/Music": ["bus:/Music"]},
//      "events": {"event:/gameplay/pull": {"clips": ["sounds/pull"], "is3D": true}}}
class SoundEvents {
public:
    explicit SoundEvents(World& world);
    static constexpr const char* effects = "bus:/Effects"; // exists without a bank; `AudioSource`s play on it

    void loadBank(const Bytes& bytes, const std::string& name); // without its clips; does nothing if already loaded
    void unloadBank(const std::string& name);                   // stops its sounds; its buses stay
    bool hasBank(const std::string& name) const { return banks.contains(name); }

    // Look-ups by path; each throws an error if no loaded bank contains the path.
    SoundDescription& event(const std::string& path) const;
    SoundGroup& bus(const std::string& path) const; // "bus:/" is the master group
    VolumeGroup& volumeGroup(const std::string& path) const;

    Keep<SoundInstance> create(const std::string& path);
    void flush() { update(0); } // applies changes now instead of at the end of the frame

private:
    friend class SoundInstance;
    void addBus(const std::string& path);
    void update(float seconds);
    World& world;
    Audio& audio;
    std::map<std::string, std::vector<Keep<SoundDescription>>> banks;
    std::map<std::string, Keep<SoundDescription>> events;
    std::map<std::string, Keep<SoundGroup>> buses;
    std::map<std::string, Keep<VolumeGroup>> volumeGroups;
    std::vector<Keep<SoundInstance>> instances;
};

}
