#include "engine/audio/clip.h"

#include "engine/content/preload.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"

#include <sndfile.h>

#include <algorithm>
#include <cstring>

namespace engine {

static constexpr size_t longest = 10;            // seconds; longer clips are streamed. Decoding this much takes 40 ms
static constexpr size_t maxSamples = 20'000'000; // limit for files that state a wrong length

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

struct ClipReader::Decoder { // lets libsndfile read a file in memory
    std::shared_ptr<const Bytes> bytes;
    sf_count_t at = 0;
    SF_INFO info{};
    SNDFILE* sound = nullptr;

    static Decoder& of(void* self) { return *static_cast<Decoder*>(self); }
    static sf_count_t length(void* self) { return sf_count_t(of(self).bytes->size()); }
    static sf_count_t seek(sf_count_t offset, int from, void* self) {
        Decoder& d = of(self);
        sf_count_t wanted = offset + (from == SEEK_CUR ? d.at : from == SEEK_END ? length(self) : 0);
        if (wanted < 0 || wanted > length(self)) return -1;
        return d.at = wanted;
    }
    static sf_count_t read(void* into, sf_count_t count, void* self) {
        Decoder& d = of(self);
        count = std::clamp<sf_count_t>(count, 0, length(self) - d.at);
        if (count > 0) std::memcpy(into, d.bytes->data() + d.at, size_t(count));
        d.at += count;
        return count;
    }
    static sf_count_t write(const void*, sf_count_t, void*) { return 0; }
    static sf_count_t tell(void* self) { return of(self).at; }
};

ClipReader::ClipReader(std::shared_ptr<const Bytes> file, const std::string& name)
    : decoder(std::make_unique<Decoder>()) {
    std::string_view start(reinterpret_cast<const char*>(file->data()), std::min<size_t>(file->size(), 4));
    if (start != "RIFF" && start != "OggS") throw Error("{0} is neither a WAV nor an Ogg file", name);
    Decoder& d = *decoder;
    d.bytes = std::move(file);
    SF_VIRTUAL_IO io{Decoder::length, Decoder::seek, Decoder::read, Decoder::write, Decoder::tell};
    d.sound = sf_open_virtual(&io, SFM_READ, &d.info, &d);
    if (!d.sound) throw Error("{0} can't be read as a sound: {1}", name, sf_strerror(nullptr));
}
ClipReader::~ClipReader() {
    if (decoder->sound) sf_close(decoder->sound);
}
int ClipReader::channels() const { return decoder->info.channels; }
int ClipReader::rate() const { return decoder->info.samplerate; }
size_t ClipReader::frames() const { return size_t(std::max<sf_count_t>(decoder->info.frames, 0)); }

size_t ClipReader::read(float* into, size_t frames) {
    sf_count_t count = std::max<sf_count_t>(sf_readf_float(decoder->sound, into, sf_count_t(frames)), 0);
    for (float* s = into; s != into + count * channels(); ++s)
        if (!std::isfinite(*s)) *s = 0;
    return size_t(count);
}
bool ClipReader::goTo(size_t frame) {
    return sf_seek(decoder->sound, sf_count_t(frame), SEEK_SET) == sf_count_t(frame);
}

// Returns whether the file's end is missing, for example after an interrupted copy. libsndfile reads the rest of it.
static bool isCutShort(std::string_view file) {
    auto byte = [&](size_t at) { return at < file.size() ? size_t(uint8_t(file[at])) : 0; };
    if (file.starts_with("RIFF")) {
        size_t length = byte(4) | byte(5) << 8 | byte(6) << 16 | byte(7) << 24;
        constexpr size_t unknown = 0x7ffff000; // programs that don't know the length yet write this or more
        return length < unknown && length + 8 > file.size() + 1; // the last padding byte may be missing
    }
    size_t page = file.rfind("OggS"), end = page + 27 + byte(page + 26); // a list of sizes follows the header
    for (size_t i = page + 27, sizes = end; i < sizes; ++i) end += byte(i);
    return end > file.size(); // programs that split recordings don't mark the last page
}

Keep<AudioClip> AudioClip::decode(const Bytes& bytes, std::string name) {
    auto file = std::make_shared<const Bytes>(bytes);
    ClipReader reader(file, name);
    int channels = reader.channels(), rate = reader.rate();
    if (channels < 1 || channels > 2) throw Error("{0} has {1} channels; one or two can be played", name, channels);
    auto clip = make(name, {}, channels, rate);
    if (isCutShort(textOf(*file))) logWarning("{0} is cut short", name);

    std::vector<float> piece(4096 * size_t(channels));
    size_t frames = reader.frames();
    if (frames > size_t(rate) * longest && reader.goTo(frames - 1) && reader.read(piece.data(), 1)) {
        clip->file = std::move(file);
        clip->fileFrames = frames;
        return clip;
    }
    // Read in pieces, because the length that a file states may be wrong.
    clip->samples.reserve(std::min(frames, size_t(rate) * longest) * size_t(channels));
    reader.goTo(0);
    while (size_t count = reader.read(piece.data(), 4096)) {
        if (clip->samples.size() > maxSamples)
            throw Error("{0} does not say how long it is, and is too long to be kept in memory", name);
        clip->samples.insert(clip->samples.end(), piece.begin(), piece.begin() + ptrdiff_t(count * size_t(channels)));
    }
    if (clip->samples.empty()) throw Error("{0} holds no sound", name);
    return clip;
}

static Keep<Asset> readClip(const AssetFile& file) {
    auto clip = AudioClip::decode(file.bytes, file.address);
    clip->name.clear(); // the content system names it after its file
    return clip;
}
static AssetReader readsClips(classOf<AudioClip>, {".wav", ".ogg"}, readClip);
static PreloadReader clipReader({".wav", ".ogg"}, readClip);

}

DESCRIBE(engine::AudioClip, engine::Asset) {
    PROPERTIES(length);
    readOnly<&Self::channels>("channels");
    readOnly<&Self::rate>("rate");
}
