#pragma once

#include "engine/core/object.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace engine {

// A recorded sound, from content (WAV, Ogg) or made at run time.
class AudioClip : public Asset {
public:
    // Samples are interleaved, -1 to 1; one or two channels.
    static Keep<AudioClip> make(std::string name, std::vector<float> samples, int channels, int rate);
    static Keep<AudioClip> decode(const std::vector<uint8_t>& file, std::string name);

    std::vector<float> samples;
    int channels = 1;
    int rate = 48000; // samples per second

    // A long clip keeps its file, has no samples, and is decoded while it plays, because decoded music takes over 20 MB
    // per minute.
    std::shared_ptr<const std::vector<uint8_t>> file;
    size_t fileFrames = 0;

    size_t frames() const { return file ? fileFrames : samples.size() / size_t(channels); }
    float length() const { return float(double(frames()) / rate); } // seconds
};

// Decodes a sound file piece by piece.
class ClipReader {
public:
    explicit ClipReader(std::shared_ptr<const std::vector<uint8_t>> file, const std::string& name = "a sound");
    ~ClipReader();

    int channels() const;
    int rate() const;
    size_t frames() const;                   // as stated in the file, which may be wrong
    size_t read(float* into, size_t frames); // 0 at the end
    bool goTo(size_t frame);

private:
    struct Decoder;
    std::unique_ptr<Decoder> decoder;
};

}
