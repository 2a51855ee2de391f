#pragma once

#include "engine/audio/clip.h"
#include "engine/audio/effects.h"
#include "engine/scene/world.h"

#include <limits>
#include <optional>

namespace engine {

// A group of sounds with a common volume, speed and effects.
class SoundGroup : public Counted {
public:
    std::string name;
    float volume = 1;
    float pitch = 1; // speed factor, which also changes the tone
    bool mute = false;
    float trim = 1;                         // product of the volumes of all `VolumeGroup`s that contain it
    Keep<SoundGroup> parent;                // null: the master group
    std::vector<Keep<SoundEffect>> effects; // applied in this order to the mix of all its sounds
    void remove(const SoundEffect& effect);
};

// A playing clip. Changes take effect at the end of the frame.
class SoundChannel : public Counted {
public:
    explicit SoundChannel(AudioClip& clip, SoundGroup* group = nullptr);
    ~SoundChannel() override;

    const Keep<AudioClip> clip;
    const Keep<SoundGroup> group; // null: the master group
    float volume = 1;
    float pitch = 1; // speed factor, which also changes the tone; at 0 or less the sound stands still
    bool paused = false, loop = false;

    float spatialBlend = 0; // 0: the same everywhere; 1: comes from `position`
    Vector3 position{0}, coneDirection{0, 0, 1};
    std::optional<Vector3> velocity;         // for the Doppler effect; without it, the sound keeps its pitch
    float minDistance = 1, maxDistance = 20; // full volume up to `minDistance`, silence from `maxDistance`

    static constexpr double never = std::numeric_limits<double>::infinity();
    double end = never; // when the sound is stopped, on the audio clock

    void stop() { playing = false; }
    bool isPlaying() const { return playing; } // also true while paused
    double time() const { return theTime; }    // seconds into the clip
    void setTime(double seconds);
    float loudness() const; // of the clip itself at this moment; root mean square

private:
    friend class Audio;
    struct Voice;
    std::unique_ptr<Voice> voice; // null while inaudible
    double theTime = 0;
    float level = 0, speed = 1; // results of `volume` and `pitch`, the groups and the distance
    float streamLoudness = 0;
    bool playing = false, listed = false, begun = false, moved = false, isAudible = true;
};

// A sound that was started, for tests and tools.
struct StartedSound {
    std::string clip;
    double time = 0;  // on the audio clock
    float volume = 0; // including the groups and the distance
    bool is3D = false;
    Vector3 position{0};
};

// Mixes the sounds of a world: world.part<Audio>(). With a sound card, it mixes continuously. Without one, each frame
// mixes sound of the frame's duration, so that tests control the audio clock.
class Audio {
public:
    static constexpr int rate = 48000;

    explicit Audio(World& world);
    ~Audio();

    bool openDevice();    // opens the sound card; logs a warning and returns false if there is none
    double clock() const; // seconds of sound mixed so far
    SoundGroup& master() { return *theMaster; }

    void play(SoundChannel& channel); // plays it from its current time; keeps it alive until it ends or is stopped
    // Plays a clip once at a position.
    Keep<SoundChannel> playAt(AudioClip& clip, const Vector3& position, float volume = 1, float spatialBlend = 1);
    size_t playingCount() const { return channels.size(); }

    // For tests: from now on, stores started sounds in `startedSounds` and all mixed samples in `recording`, left and
    // right alternating.
    void record() { records = true; }
    std::vector<StartedSound> startedSounds;
    std::vector<float> recording;
    enum class Side { Both, Left, Right };
    // Root mean square of the recording between two times in seconds.
    float loudness(double from, double to, Side side = Side::Both) const;

private:
    struct Mixer;
    void update();
    void updateCard();
    void apply();
    void measureListener(const Vector3& position);
    void chooseAudible(const Vector3& listener);
    void apply(SoundChannel& channel, const Vector3& listener);
    void readBack();
    void advanceInaudible(SoundChannel& channel, double passed);
    World& world;
    Keep<SoundGroup> theMaster = make<SoundGroup>();
    std::vector<Keep<SoundChannel>> channels;
    std::unique_ptr<Mixer> mixer;
    Vector3 listenerPosition{0}, listenerMovement{0}; // in the previous frame; the latter in metres per second
    Vector3 listenerVelocity{0};
    double owed = 0;    // fraction of a sample that previous frames have left over
    double readAt = 0;  // last call of `readBack`, on the audio clock
    double nextTry = 0; // when to open the card again, in real time
    bool records = false, wantsCard = false;
};

}
