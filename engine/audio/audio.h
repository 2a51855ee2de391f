#pragma once

#include "engine/audio/clip.h"
#include "engine/audio/effects.h"
#include "engine/scene/world.h"

#include <limits>

namespace engine {

// Sounds that are turned up and down, sped up and filtered together.
class SoundGroup : public Counted {
public:
    std::string name;
    float volume = 1, pitch = 1; // pitch is the speed
    bool mute = false;
    float trim = 1;                         // what the volume groups above a bus leave of it
    Keep<SoundGroup> parent;                // none: the master group
    std::vector<Keep<SoundEffect>> effects; // in the order in which they work, on what all its sounds give together
    void remove(const SoundEffect& effect);
};

// One clip that plays. What is written here is heard from the end of this frame on.
class SoundChannel : public Counted {
public:
    explicit SoundChannel(AudioClip& clip, SoundGroup* group = nullptr);
    ~SoundChannel() override;

    const Keep<AudioClip> clip;
    const Keep<SoundGroup> group; // none: the master group
    float volume = 1, pitch = 1;  // at a pitch of 0 or less it stands still
    bool paused = false, loop = false;

    float spatialBlend = 0; // 0 the same everywhere, 1 at its place
    Vector3 position{0}, velocity{0}, coneDirection{0, 0, 1};
    float minDistance = 1, maxDistance = 20; // full volume up to the first, silence from the second on

    static constexpr double never = std::numeric_limits<double>::infinity();
    double end = never; // on the audio clock

    void stop() { playing = false; }
    bool isPlaying() const { return playing; } // paused or not
    double time() const { return theTime; }    // seconds into the clip
    void setTime(double seconds);
    float loudness() const; // of the clip itself at this moment, root mean square

private:
    friend class Audio;
    struct Voice;
    std::unique_ptr<Voice> voice; // while it plays
    double theTime = 0;
    float level = 0, speed = 1; // with its groups, and as far away as it is
    float streamLoudness = 0;
    bool playing = false, listed = false, begun = false, moved = false, isHeard = true;
};

// A sound that was begun, as a test or a tool wants to know it.
struct HeardSound {
    std::string clip;
    double time = 0;  // on the audio clock
    float volume = 0; // with its groups and its distance
    bool is3D = false;
    Vector3 position{0};
};

// The mix of a world: world.part<Audio>(). With a sound card it plays by itself; without one, each frame mixes its own
// length, so that whoever owns the world's clock owns this one too.
class Audio {
public:
    static constexpr int rate = 48000;

    explicit Audio(World& world);
    ~Audio();

    bool openDevice();    // the sound card; false, and a line in the log, when there is none
    double clock() const; // seconds of sound so far
    SoundGroup& master() { return *theMaster; }

    void play(SoundChannel& channel); // from its time on; it lives until its end or its stop
    // Plays a clip once.
    Keep<SoundChannel> playAt(AudioClip& clip, const Vector3& position, float volume = 1, float spatialBlend = 1);
    size_t playingCount() const { return channels.size(); }

    // For tests: from now on it keeps what was begun and all that was mixed, left and right in turn.
    void record() { records = true; }
    std::vector<HeardSound> heard;
    std::vector<float> recording;
    enum class Side { Both, Left, Right };
    float loudness(double from, double to, Side side = Side::Both) const; // root mean square, seconds of the recording

private:
    struct Mixer;
    void update();
    void followCard();
    void apply();
    void chooseHeard(const Vector3& ears);
    void apply(SoundChannel& channel, const Vector3& ears);
    void readBack();
    void goOnUnheard(SoundChannel& channel, double passed);
    World& world;
    Keep<SoundGroup> theMaster = make<SoundGroup>();
    std::vector<Keep<SoundChannel>> channels;
    std::unique_ptr<Mixer> mixer;
    double owed = 0;    // samples that the frames so far have left over
    double readAt = 0;  // on the audio clock
    double nextTry = 0; // to open the card again
    bool records = false, wantsCard = false;
};

}
