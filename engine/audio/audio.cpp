#define AL_ALEXT_PROTOTYPES
#include "engine/audio/audio.h"

#include "engine/audio/source.h"
#include "engine/audio/stream.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <SDL2/SDL.h>

#include <cmath>

namespace engine {

namespace {

// Makes an OpenAL context current on this thread while this object exists.
struct CurrentContext {
    explicit CurrentContext(ALCcontext* to) { alcSetThreadContext(to); }
    ~CurrentContext() { alcSetThreadContext(nullptr); }
};

// Long clips are streamed. Otherwise OpenAL would copy all of a clip in the frame in which it starts.
bool isLong(const AudioClip& clip) { return clip.file || clip.samples.size() > 32768; }

void add(std::vector<float>& mix, const std::vector<float>& samples) {
    std::transform(mix.begin(), mix.end(), samples.begin(), mix.begin(), std::plus());
}

// Renders sounds to memory. Those with a position are binaural, because most players wear headphones or a headset; the
// others keep their tone and their channels.
struct SoundOutput {
    explicit SoundOutput(bool isBinaural) : device(alcLoopbackOpenDeviceSOFT(nullptr)) {
        const ALCint form[] = {ALC_FORMAT_CHANNELS_SOFT,
                               ALC_STEREO_SOFT,
                               ALC_FORMAT_TYPE_SOFT,
                               ALC_FLOAT_SOFT,
                               ALC_FREQUENCY,
                               Audio::rate,
                               ALC_HRTF_SOFT,
                               isBinaural ? ALC_TRUE : ALC_FALSE,
                               0};
        context = device ? alcCreateContext(device, form) : nullptr;
        if (!context) {
            if (device) alcCloseDevice(device);
            throw Error("OpenAL can't render to memory");
        }
        CurrentContext current(context);
        alDistanceModel(AL_NONE); // `distanceGain` replaces it
    }

    ~SoundOutput() {
        {
            CurrentContext current(context);
            for (auto& [clip, buffer] : buffers) alDeleteBuffers(1, &buffer);
        }
        alcDestroyContext(context);
        alcCloseDevice(device);
    }

    ALuint bufferOf(const Keep<AudioClip>& clip) {
        auto [found, isNew] = buffers.try_emplace(Ref<AudioClip>(clip.get()), 0);
        if (isNew) {
            alGenBuffers(1, &found->second);
            alBufferData(found->second, clip->channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32,
                         clip->samples.data(), ALsizei(clip->samples.size() * sizeof(float)), clip->rate);
        }
        return found->second;
    }

    void forgetUnused() {
        CurrentContext current(context);
        std::erase_if(buffers, [](auto& entry) {
            if (entry.first) return false;
            alGetError();
            alDeleteBuffers(1, &entry.second);
            return alGetError() == AL_NO_ERROR; // fails while a voice that is fading out uses the buffer
        });
    }

    // Adds the sounds to `mix`.
    void render(std::vector<float>& mix, size_t frames) {
        // Without sources there is only silence, once the filters of the last one have faded away.
        silentFrames = sources ? 0 : silentFrames + frames;
        if (silentFrames > Audio::rate) return;
        if (!streams.empty()) {
            CurrentContext current(context);
            for (SoundStream* stream : streams) stream->feed(frames);
        }
        samples.resize(frames * 2);
        alcRenderSamplesSOFT(device, samples.data(), ALCsizei(frames));
        add(mix, samples);
    }

    std::vector<SoundStream*> streams;
    std::vector<float> samples;
    std::atomic<int> sources = 0;
    size_t silentFrames = 0; // rendered since the last source was deleted
    ALCdevice* device = nullptr;
    ALCcontext* context = nullptr;
    std::unordered_map<Ref<AudioClip>, ALuint, SameObject<AudioClip>, SameObject<AudioClip>> buffers;
};

// Renders sounds that go through the same effects. There is one for the master group, and one for each group with
// effects.
struct GroupRenderer {
    GroupRenderer(SoundGroup& group, std::mutex& mutex) : group(group), mutex(mutex) {}
    Ref<SoundGroup> group;
    std::mutex& mutex;             // the mixer's; protects the outputs' streams
    GroupRenderer* into = nullptr; // receives this renderer's samples; null for the master's
    std::vector<Keep<SoundEffect>> effects;
    std::vector<float> samples;
    SoundOutput placed{true}, plain{false}; // for sounds with and without a position
};

}

struct SoundChannel::Voice {
    Voice(GroupRenderer& renderer, SoundOutput& output, const Keep<AudioClip>& clip)
        : renderer(renderer), output(output) {
        CurrentContext current(output.context);
        alGetError();
        alGenSources(1, &source);
        if (alGetError() != AL_NO_ERROR) {
            source = 0;
            return;
        }
        ++output.sources;
        alSourcef(source, AL_ROLLOFF_FACTOR, 0);
        alSourcef(source, AL_MAX_GAIN, 16);
        // The last resampler is the best. The default one makes sounds dull and hiss unless they have the mix's rate.
        alSourcei(source, AL_SOURCE_RESAMPLER_SOFT, alGetInteger(AL_NUM_RESAMPLERS_SOFT) - 1);
        if (!isLong(*clip)) {
            alSourcei(source, AL_BUFFER, ALint(output.bufferOf(clip)));
            return;
        }
        stream = std::make_unique<SoundStream>(clip, source);
        std::lock_guard lock(renderer.mutex);
        output.streams.push_back(stream.get());
    }

    ~Voice() {
        if (!source) return;
        if (stream) {
            std::lock_guard lock(renderer.mutex);
            std::erase(output.streams, stream.get());
        }
        CurrentContext current(output.context);
        stream.reset();
        alDeleteSources(1, &source);
        --output.sources;
    }
    // Calls a function with the stream while the mixer can't use it.
    template <class Call> auto withStream(Call call) {
        std::lock_guard lock(renderer.mutex);
        return call(*stream);
    }
    GroupRenderer& renderer;
    SoundOutput& output; // of the renderer
    ALuint source = 0;
    std::unique_ptr<SoundStream> stream;
};

struct Audio::Mixer {
    // Protects all that `mix` reads, because `mix` runs on the sound card's thread.
    std::mutex mutex;
    std::vector<std::unique_ptr<GroupRenderer>> renderers; // the master's is the first
    struct End {
        uint64_t at; // in samples since the start
        ALCcontext* context;
        ALuint source;
    };
    std::vector<End> ends;
    // OpenAL stops a source abruptly, which clicks, but it smooths changes of the volume. So the volume of a voice that
    // stops or pauses is set to 0, and the voice is deleted a few milliseconds later.
    std::vector<std::unique_ptr<SoundChannel::Voice>> fadingVoices;
    bool isFading = false;
    void fadeOut(std::unique_ptr<SoundChannel::Voice> voice) {
        if (!voice) return;
        CurrentContext current(voice->output.context);
        alSourcef(voice->source, AL_GAIN, 0);
        fadingVoices.push_back(std::move(voice));
    }
    uint64_t mixed = 0;
    float gain = 1; // of the whole mix; below 1 while it would clip
    SDL_AudioDeviceID card = 0;

    // Turns the mix down while it exceeds the full scale, because clipped samples crackle.
    void limit(float* stereo, size_t frames) {
        constexpr float recovery = 1 / (0.2f * rate); // per sample, towards 1
        for (float* end = stereo + frames * 2; stereo != end; stereo += 2) {
            gain += (1 - gain) * recovery;
            float peak = std::max(std::abs(stereo[0]), std::abs(stereo[1]));
            if (peak * gain > 1) gain = 1 / peak;
            stereo[0] *= gain;
            stereo[1] *= gain;
        }
    }

    void mix(float* into, size_t frames) {
        std::lock_guard lock(mutex);
        for (stopEnded(); frames; stopEnded()) {
            constexpr size_t fadeFrames = rate * 3 / 1000;
            constexpr size_t maxFrames = rate / 10; // the longest time between two calls of `feed`
            size_t count = std::min(frames, std::exchange(isFading, false) ? fadeFrames : maxFrames);
            for (const End& end : ends) count = std::min<size_t>(count, end.at - mixed);
            render(*renderers.front(), count);
            std::copy_n(renderers.front()->samples.data(), count * 2, into);
            limit(into, count);
            into += count * 2;
            frames -= count;
            mixed += count;
        }
    }

    void stopEnded() {
        std::erase_if(ends, [&](const End& end) {
            if (end.at > mixed) return false;
            CurrentContext current(end.context);
            alSourceStop(end.source);
            return true;
        });
    }

    void render(GroupRenderer& renderer, size_t frames) {
        renderer.samples.assign(frames * 2, 0);
        renderer.placed.render(renderer.samples, frames);
        renderer.plain.render(renderer.samples, frames);
        for (auto& below : renderers) {
            if (below->into != &renderer) continue;
            render(*below, frames);
            add(renderer.samples, below->samples);
        }
        for (auto& effect : renderer.effects)
            if (SoundEffect* alive = effect.get()) alive->process(renderer.samples.data(), frames);
    }

    GroupRenderer& rendererOf(const SoundGroup* group) {
        for (; group; group = group->parent) {
            if (group->effects.empty()) continue;
            for (auto& r : renderers)
                if (r->group == group) return *r;
        }
        return *renderers.front();
    }

    // Creates a renderer for each group with effects. `dropUnused` deletes those that are no longer needed.
    void updateRenderers(const std::vector<Keep<SoundChannel>>& channels) {
        for (auto& channel : channels)
            for (SoundGroup* g = channel->group; g; g = g->parent)
                if (!g->effects.empty() &&
                    std::none_of(renderers.begin(), renderers.end(), [&](auto& r) { return r->group == g; })) {
                    auto made = std::make_unique<GroupRenderer>(*g, mutex);
                    std::lock_guard lock(mutex);
                    renderers.push_back(std::move(made));
                }
        std::lock_guard lock(mutex);
        for (auto& r : renderers) {
            r->effects = r->group ? r->group->effects : std::vector<Keep<SoundEffect>>();
            r->into = r == renderers.front() ? nullptr : &rendererOf(r->group ? r->group->parent.get() : nullptr);
        }
    }

    void dropUnused() {
        std::erase_if(fadingVoices,
                      [](auto& voice) { return voice->renderer.effects.empty() && voice->renderer.into; });
        std::vector<std::unique_ptr<GroupRenderer>> gone;
        std::lock_guard lock(mutex);
        for (size_t i = 1; i < renderers.size();) {
            if (!renderers[i]->effects.empty()) {
                ++i;
                continue;
            }
            for (auto& r : renderers)
                if (r->into == renderers[i].get()) r->into = renderers[i]->into;
            gone.push_back(std::move(renderers[i]));
            renderers.erase(renderers.begin() + ptrdiff_t(i));
        }
    }
};

// --- groups and channels

void SoundGroup::remove(const SoundEffect& effect) {
    std::erase_if(effects, [&](auto& e) { return e == &effect; });
}

SoundChannel::SoundChannel(AudioClip& clip, SoundGroup* group) : clip(&clip), group(group) {}
SoundChannel::~SoundChannel() = default;

void SoundChannel::setTime(double seconds) {
    theTime = clip ? std::clamp(std::isfinite(seconds) ? seconds : 0, 0.0, double(clip->length())) : 0;
    moved = true;
}

float SoundChannel::loudness() const {
    if (!playing || !clip) return 0;
    if (clip->file) return streamLoudness;
    const AudioClip& c = *clip;
    size_t first = size_t(theTime * c.rate) * size_t(c.channels);
    size_t below = std::min(c.samples.size(), first + size_t(c.rate / 50 * c.channels));
    double sum = 0;
    for (size_t i = first; i < below; ++i) sum += double(c.samples[i]) * c.samples[i];
    return below > first ? float(std::sqrt(sum / double(below - first))) : 0;
}

// --- the mix

Audio::Audio(World& world) : world(world), mixer(std::make_unique<Mixer>()) {
    theMaster->name = "Master";
    mixer->renderers.push_back(std::make_unique<GroupRenderer>(*theMaster, mixer->mutex));
    world.at(Stage::Sound, [this] { update(); });
}

Audio::~Audio() {
    if (mixer->card) {
        SDL_CloseAudioDevice(mixer->card);
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
    }
    for (auto& channel : channels) { // other code may still hold the channel
        channel->voice.reset();
        channel->playing = channel->listed = false;
    }
}

bool Audio::openDevice() {
    if (mixer->card) return true;
    SDL_AudioSpec wanted{};
    wanted.freq = rate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = 2;
    wanted.samples = 512;
    wanted.userdata = mixer.get();
    wanted.callback = [](void* mixer, Uint8* bytes, int length) {
        static_cast<Mixer*>(mixer)->mix(reinterpret_cast<float*>(bytes), size_t(length) / sizeof(float) / 2);
    };
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) == 0) {
        mixer->card = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
        if (!mixer->card) SDL_QuitSubSystem(SDL_INIT_AUDIO);
    }
    if (!mixer->card) {
        if (!wantsCard) logWarning("There is no sound: {0}", SDL_GetError()); // only the first time, not at each retry
        return false;
    }
    SDL_PauseAudioDevice(mixer->card, 0);
    wantsCard = true;
    return true;
}

double Audio::clock() const {
    std::lock_guard lock(mixer->mutex);
    return double(mixer->mixed) / rate;
}

void Audio::play(SoundChannel& channel) {
    if (!channel.clip) return;
    if (!channel.playing && channel.theTime >= channel.clip->length()) channel.setTime(0);
    channel.playing = channel.begun = true;
    if (std::exchange(channel.listed, true)) return;
    channels.push_back(&channel);
}

Keep<SoundChannel> Audio::playAt(AudioClip& clip, const Vector3& position, float volume, float spatialBlend) {
    auto channel = make<SoundChannel>(clip);
    channel->position = position;
    channel->volume = volume;
    channel->spatialBlend = spatialBlend;
    play(*channel);
    return channel;
}

static AudioListener* newestListener(World& world) {
    AudioListener* found = nullptr;
    world.each<AudioListener>([&](AudioListener& listener) {
        if (listener.isActive()) found = &listener;
    });
    return found;
}

// OpenAL is right-handed, so z is negated.
static void set(ALuint source, ALenum what, const Vector3& v) { alSource3f(source, what, v.x, v.y, -v.z); }

static float distanceGain(const SoundChannel& c, float distance) {
    if (distance <= c.minDistance) return 1;
    if (distance >= c.maxDistance) return 0;
    float gainAtMax = c.minDistance / c.maxDistance; // subtracted, so that the volume reaches 0 at `maxDistance`
    return (c.minDistance / distance - gainAtMax) / (1 - gainAtMax);
}

// The listener's velocity is the slower movement of the last two frames, because a teleport takes only one.
void Audio::measureListener(const Vector3& position) {
    if (world.clock.frameTime <= 0) return;
    Vector3 movement = (position - std::exchange(listenerPosition, position)) / world.clock.frameTime;
    listenerVelocity = length(movement) < length(listenerMovement) ? movement : listenerMovement;
    listenerMovement = movement;
}

void Audio::apply() {
    AudioListener* listener = newestListener(world);
    Pose pose = listener ? listener->object().pose() : Pose();
    measureListener(pose.position);
    mixer->updateRenderers(channels);
    std::vector<std::unique_ptr<SoundChannel::Voice>> silent;
    {
        std::lock_guard lock(mixer->mutex);
        mixer->ends.clear(); // these entries refer to sources that may be deleted below
        if (!mixer->isFading) silent.swap(mixer->fadingVoices);
    }
    silent.clear();

    for (auto& r : mixer->renderers) {
        CurrentContext current(r->placed.context);
        Vector3 ahead = pose.rotation * forward, above = pose.rotation * up;
        const float axes[] = {ahead.x, ahead.y, -ahead.z, above.x, above.y, -above.z};
        alListener3f(AL_POSITION, pose.position.x, pose.position.y, -pose.position.z);
        alListenerfv(AL_ORIENTATION, axes);
    }

    chooseAudible(pose.position);
    for (auto& channel : channels) apply(*channel, pose.position);
    std::vector<Mixer::End> ends;
    for (auto& c : channels)
        if (c->voice && c->end < 1e9)
            ends.push_back(
                {uint64_t(std::round(std::max(c->end, 0.0) * rate)), c->voice->output.context, c->voice->source});
    std::lock_guard lock(mixer->mutex);
    mixer->ends = std::move(ends);
    mixer->isFading = !mixer->fadingVoices.empty();
}

// OpenAL mixes at most 256 sources, including those that are fading out. If more sounds play, only the loudest are
// audible.
void Audio::chooseAudible(const Vector3& listener) {
    constexpr size_t maxSounds = 200;
    std::vector<SoundChannel*> all;
    for (auto& channel : channels) {
        SoundChannel& c = *channel;
        c.level = c.volume, c.speed = c.pitch;
        auto through = [&](const SoundGroup& g) {
            c.level *= g.mute ? 0 : g.volume * g.trim;
            c.speed *= g.pitch;
        };
        for (const SoundGroup* g = c.group; g; g = g->parent)
            if (g != theMaster) through(*g);
        through(*theMaster);
        // While the game is paused, a running motor or a snoring person is silent.
        if (world.clock.scale <= 0 && c.loop && c.spatialBlend > 0) c.speed = 0;
        c.level *= lerp(1, distanceGain(c, distance(c.position, listener)), c.spatialBlend);
        if (!isFinite(c.level)) c.level = 0;
        c.isAudible = true;
        if (c.playing && !c.paused && c.speed > 0) all.push_back(&c);
    }
    if (all.size() <= maxSounds) return;
    // Prefers sounds that are already audible, so that two of equal volume don't alternate.
    auto weight = [](SoundChannel* c) { return c->voice ? c->level * 1.2f : c->level; };
    std::stable_sort(all.begin(), all.end(), [&](auto* a, auto* b) { return weight(a) > weight(b); });
    for (size_t i = maxSounds; i < all.size(); ++i) all[i]->isAudible = false;
}

static void place(ALuint source, const SoundChannel& c, bool isPlaced, const Vector3& listener,
                  const Vector3& listenerVelocity) {
    alSourcei(source, AL_SOURCE_RELATIVE, !isPlaced);
    alSourcei(source, AL_SOURCE_SPATIALIZE_SOFT, isPlaced ? AL_TRUE : AL_AUTO_SOFT);
    set(source, AL_POSITION, isPlaced ? c.position : Vector3(0));
    Vector3 velocity = isPlaced && c.velocity ? *c.velocity - listenerVelocity : Vector3(0);
    set(source, AL_VELOCITY, isFinite(velocity) ? velocity : Vector3(0));
    set(source, AL_DIRECTION, c.coneDirection);
    // With a partial blend, the source is so large that it reaches around the head.
    alSourcef(source, AL_SOURCE_RADIUS,
              isPlaced ? distance(c.position, listener) * (1 / std::max(c.spatialBlend, 0.01f) - 1) * 2 : 0);
}

void Audio::apply(SoundChannel& c, const Vector3& listener) {
    bool still = c.paused || !(c.speed > 0);
    if (!c.playing || !c.isAudible || (still && !c.begun)) { // the sound continues from its current time later
        if (still && clock() >= c.end) c.playing = false;
        if (!c.isAudible) c.begun = false;
        return mixer->fadeOut(std::move(c.voice));
    }
    GroupRenderer& renderer = mixer->rendererOf(c.group ? c.group.get() : theMaster.get());
    bool placed = c.spatialBlend > 0 && isFinite(c.position);
    SoundOutput& output = placed ? renderer.placed : renderer.plain;
    if (!c.voice || &c.voice->output != &output) {
        // The new voice starts at the sound's current time.
        c.moved |= c.voice != nullptr || c.theTime > 0 || isLong(*c.clip);
        c.voice = std::make_unique<SoundChannel::Voice>(renderer, output, c.clip);
    }
    ALuint source = c.voice->source;
    if (!source) { // OpenAL has no source left: the sound continues inaudibly
        c.begun = false;
        return c.voice.reset();
    }
    CurrentContext current(output.context);
    alSourcef(source, AL_GAIN, std::clamp(c.level, 0.0f, 16.0f));
    alSourcef(source, AL_PITCH, std::clamp(c.speed, 0.001f, 100.0f));
    place(source, c, placed, listener, listenerVelocity);
    SoundStream* stream = c.voice->stream.get();
    if (stream) c.voice->withStream([&](SoundStream& s) { s.setLoops(c.loop); });
    else alSourcei(source, AL_LOOPING, c.loop);

    ALint state = 0;
    alGetSourcei(source, AL_SOURCE_STATE, &state);
    if (stream) c.moved |= state == AL_STOPPED && c.begun; // the stream has to start again
    if (std::exchange(c.moved, false)) {
        double last = std::max(0.0, double(c.clip->frames()) - 1), at = std::min(c.theTime * c.clip->rate, last);
        if (stream) c.voice->withStream([&](SoundStream& s) { s.goTo(at / c.clip->rate); });
        else alSourcef(source, AL_SAMPLE_OFFSET, float(at));
    }
    // Don't restart a source that has just reached its end.
    if (!still && state != AL_PLAYING && (state != AL_STOPPED || c.begun)) alSourcePlay(source);
    if (std::exchange(c.begun, false) && records)
        startedSounds.push_back({c.clip->name, clock(), c.level, c.spatialBlend > 0, c.position});
}

void Audio::readBack() {
    double now = clock(), passed = now - std::exchange(readAt, now);
    for (auto& kept : channels) {
        SoundChannel& c = *kept;
        if (!c.playing) continue;
        if (!c.voice) {
            advanceInaudible(c, passed);
            continue;
        }
        CurrentContext current(c.voice->output.context);
        ALint state = AL_STOPPED;
        alGetSourcei(c.voice->source, AL_SOURCE_STATE, &state);
        if (state == AL_STOPPED && !c.begun) {
            c.playing = false;
            c.theTime = c.clip->length();
        } else if (c.moved || (state != AL_PLAYING && state != AL_PAUSED)) {
            continue;
        } else if (c.voice->stream) {
            c.voice->withStream([&](SoundStream& s) { c.theTime = s.time(), c.streamLoudness = s.loudness(); });
        } else {
            ALfloat offset = 0;
            alGetSourcef(c.voice->source, AL_SAMPLE_OFFSET, &offset);
            c.theTime = double(offset) / c.clip->rate;
        }
    }
}

void Audio::advanceInaudible(SoundChannel& c, double passed) {
    if (c.begun || c.paused || !(c.speed > 0)) return;
    double length = c.clip->length();
    c.theTime += passed * c.speed;
    if (c.loop && length > 0) c.theTime = std::fmod(c.theTime, length);
    if (c.theTime >= length || readAt >= c.end) c.playing = false;
}

// Opens the sound card again after it was unplugged. Pauses it while the game stands still because another window has
// the focus.
void Audio::updateCard() {
    if (!wantsCard) return;
    double now = world.realTime();
    if (mixer->card && SDL_GetAudioDeviceStatus(mixer->card) == SDL_AUDIO_STOPPED) {
        SDL_CloseAudioDevice(std::exchange(mixer->card, 0));
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        nextTry = now;
    }
    if (!mixer->card && now >= nextTry) {
        openDevice();
        nextTry = now + 2;
    }
    if (mixer->card) SDL_PauseAudioDevice(mixer->card, !world.isFocused && !world.runsInBackground);
}

void Audio::update() {
    updateCard();
    // A sound ends when a script destroys its clip.
    std::erase_if(channels, [](auto& c) { return !c; });
    for (auto& c : channels) c->playing &= bool(c->clip);
    if (mixer->card) readBack();
    apply();
    if (!mixer->card) {
        constexpr float longest = 5; // seconds; limits the work after the computer was asleep
        owed += std::min(world.clock.unscaledFrameTime, longest) * double(rate);
        size_t frames = size_t(owed + 1e-3);
        owed -= double(frames);
        std::vector<float> samples(frames * 2);
        mixer->mix(samples.data(), frames);
        if (records) recording.insert(recording.end(), samples.begin(), samples.end());
        readBack();
    }
    std::erase_if(channels, [](auto& c) {
        if (c->playing) return false;
        c->voice.reset();
        c->listed = false;
        return true;
    });
    mixer->dropUnused();
    for (auto& r : mixer->renderers) {
        r->placed.forgetUnused();
        r->plain.forgetUnused();
    }
}

float Audio::loudness(double from, double to, Side side) const {
    size_t first = std::min(recording.size() / 2, size_t(std::max(0.0, from) * rate));
    size_t below = std::min(recording.size() / 2, size_t(std::max(0.0, to) * rate));
    double sum = 0;
    for (size_t i = first; i < below; ++i) {
        double left = recording[i * 2], right = recording[i * 2 + 1];
        sum += side == Side::Left    ? left * left
               : side == Side::Right ? right * right
                                     : (left * left + right * right) / 2;
    }
    return below > first ? float(std::sqrt(sum / double(below - first))) : 0;
}

}

static float clipTime(engine::SoundChannel& c) { return float(c.time()); }
static void setClipTime(engine::SoundChannel& c, float seconds) { c.setTime(seconds); }

DESCRIBE(engine::SoundGroup, engine::Object) { FIELDS(name, volume, pitch, mute); }
DESCRIBE(engine::SoundChannel, engine::Object) {
    FIELDS(volume, pitch, paused, loop);
    PROPERTIES(isPlaying);
    extension<clipTime>("GetTime");
    extension<setClipTime>("SetTime");
}
