#pragma once

#include "engine/audio/clip.h"
#include "engine/audio/effects.h"
#include "engine/scene/world.h"

#include <limits>

namespace engine {

class AudioListener;

// Sounds that are turned up and down, sped up and filtered together.
class SoundGroup : public Counted {
public:
    std::string name;
    float volume = 1, pitch = 1; // pitch is the speed
    bool mute = false;
    float trim = 1; // what the volume groups above a bus leave of it
    Keep<SoundGroup> parent; // none: the master group

    // Position 0 comes last, next to the output, and so does -1.
    void add(Keep<SoundEffect> effect, int position = 0);
    void remove(SoundEffect& effect);
    const std::vector<Keep<SoundEffect>>& effects() const { return theEffects; }

private:
    friend class Audio;
    explicit SoundGroup(class Audio& audio) : audio(&audio) {}
    class Audio* audio; // none once that has ended
    std::vector<Keep<SoundEffect>> theEffects; // in the order in which they work
};

// One clip that plays. What is written here is heard from the end of this frame on.
class SoundChannel : public Counted {
public:
    ~SoundChannel() override;

    Keep<AudioClip> clip;
    Keep<SoundGroup> group; // none: the master group
    float volume = 1, pitch = 1; // at a pitch of 0 or less it stands still
    bool paused = false, loop = false;

    float spatialBlend = 0; // 0 the same everywhere, 1 at its place
    Vector3 position{0}, velocity{0};
    Vector3 coneDirection{0, 0, 1};
    float minDistance = 1, maxDistance = 20; // full volume up to the first, silence from the second on

    double end = std::numeric_limits<double>::infinity(); // on the audio clock

    void play(); // from its time on, also again after its end
    void stop();
    bool isPlaying() const { return playing; } // paused or not
    double time() const { return theTime; } // seconds into the clip
    void setTime(double seconds);

private:
    friend class Audio;
    struct Voice;
    Ref<SoundChannel> self() { return this; }
    class Audio* audio = nullptr;
    std::unique_ptr<Voice> voice;
    double theTime = 0;
    bool playing = false, seek = false, listed = false;
};

// A sound that was begun, as a test or a tool wants to know it.
struct HeardSound {
    std::string clip;
    double time = 0; // on the audio clock
    float volume = 0; // with its groups and its distance
    bool is3D = false;
    Vector3 position{0};
};

// The mix of a world. With a sound card it plays by itself; without one, each frame mixes its own length, so whoever
// owns the world's clock owns this one too.
class Audio {
public:
    static constexpr int rate = 48000;

    explicit Audio(World& world);
    ~Audio();

    bool openDevice(); // the sound card; false, and a line in the log, when there is none

    double clock() const; // seconds of sound so far
    SoundGroup& master() { return *theMaster; }
    Keep<SoundGroup> makeGroup(std::string name, SoundGroup* parent = nullptr);

    // A channel that does not play yet: set it up, then `play` it.
    Keep<SoundChannel> makeChannel(AudioClip& clip, SoundGroup* group = nullptr);
    // Plays it once and forgets it.
    Keep<SoundChannel> playAt(AudioClip& clip, const Vector3& position, float volume = 1, float spatialBlend = 1);

    Pose listener() const; // of the youngest active listener
    size_t playingCount() const;

    // For tests: from now on it keeps what was begun and all that was mixed, left and right in turn.
    void record();
    std::vector<HeardSound> heard;
    std::vector<float> recording;
    float loudness(double from, double to, int side = -1) const; // root mean square; side 0 left, 1 right, -1 both

private:
    friend class SoundChannel;
    friend class SoundGroup;
    struct Mixer;
    void update();
    World& world;
    Keep<SoundGroup> theMaster;
    std::vector<Keep<SoundChannel>> channels; // those that play
    std::unique_ptr<Mixer> mixer;
    double owed = 0;
    bool records = false;
};

}
