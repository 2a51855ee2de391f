#include "engine/audio/clip.h"

#include "engine/content/content.h"
#include "engine/reflect/describe.h"

#include <sndfile.h>

#include <algorithm>
#include <cstring>

namespace engine {

static constexpr size_t mostSamples = 100'000'000; // seventeen minutes in stereo

Keep<AudioClip> AudioClip::make(std::string name, std::vector<float> samples, int channels, int rate) {
    if (channels < 1 || channels > 2) throw Error("{0} has {1} channels; one or two can be played", name, channels);
    if (rate < 1000 || rate > 384000) throw Error("{0} has a sample rate of {1}", name, rate);
    auto clip = engine::make<AudioClip>();
    clip->name = std::move(name);
    samples.resize(samples.size() / size_t(channels) * size_t(channels));
    clip->samples = std::move(samples);
    clip->channels = channels;
    clip->rate = rate;
    return clip;
}

namespace {
struct Reading { // a file in memory, as the decoder wants it
    const Bytes& bytes;
    sf_count_t at = 0;
    static Reading& of(void* self) { return *static_cast<Reading*>(self); }
    static sf_count_t length(void* self) { return sf_count_t(of(self).bytes.size()); }
    static sf_count_t seek(sf_count_t offset, int from, void* self) {
        Reading& r = of(self);
        sf_count_t wanted = offset + (from == SEEK_CUR ? r.at : from == SEEK_END ? length(self) : 0);
        if (wanted < 0 || wanted > length(self)) return -1;
        return r.at = wanted;
    }
    static sf_count_t read(void* into, sf_count_t count, void* self) {
        Reading& r = of(self);
        count = std::clamp<sf_count_t>(count, 0, length(self) - r.at);
        if (count > 0) std::memcpy(into, r.bytes.data() + r.at, size_t(count));
        r.at += count;
        return count;
    }
    static sf_count_t write(const void*, sf_count_t, void*) { return 0; }
    static sf_count_t tell(void* self) { return of(self).at; }
};
}

Keep<AudioClip> AudioClip::decode(const std::vector<uint8_t>& file, std::string name) {
    std::string_view start(reinterpret_cast<const char*>(file.data()), std::min<size_t>(file.size(), 4));
    if (start != "RIFF" && start != "OggS") throw Error("{0} is neither a WAV nor an Ogg file", name);
    Reading reading{file};
    SF_VIRTUAL_IO io{Reading::length, Reading::seek, Reading::read, Reading::write, Reading::tell};
    SF_INFO info{};
    std::unique_ptr<SNDFILE, int (*)(SNDFILE*)> sound(sf_open_virtual(&io, SFM_READ, &info, &reading), sf_close);
    if (!sound) throw Error("{0} is no sound: {1}", name, sf_strerror(nullptr));
    if (info.channels < 1 || info.channels > 2) throw Error("{0} has {1} channels; one or two can be played", name, info.channels);

    // Piece by piece: the length that a file claims may be a lie.
    std::vector<float> samples;
    float piece[8192];
    while (sf_count_t count = sf_read_float(sound.get(), piece, std::size(piece))) {
        if (count < 0) break;
        if (samples.size() + size_t(count) > mostSamples) throw Error("{0} is too long to be kept in memory", name);
        samples.insert(samples.end(), piece, piece + count);
    }
    if (samples.empty()) throw Error("{0} holds no sound", name);
    for (float& s : samples)
        if (!std::isfinite(s)) s = 0;
    return make(std::move(name), std::move(samples), info.channels, info.samplerate);
}

static AssetReader readsClips(classOf<AudioClip>, {".wav", ".ogg"}, [](const AssetFile& file) -> Keep<Asset> {
    auto clip = AudioClip::decode(file.bytes, file.address);
    clip->name.clear(); // the content names it after its file
    return clip;
});

}

DESCRIBE(engine::AudioClip, engine::Asset) {
    property<&Self::length>("length");
    readOnly<&Self::channels>("channels");
    readOnly<&Self::rate>("rate");
}
