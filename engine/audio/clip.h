#pragma once

#include "engine/core/object.h"

#include <cstdint>
#include <vector>

namespace engine {

// A recorded sound in memory. From content (WAV, Ogg) or made at run time.
class AudioClip : public Asset {
public:
    // Samples are interleaved, -1 to 1; one or two channels.
    static Keep<AudioClip> make(std::string name, std::vector<float> samples, int channels, int rate);
    static Keep<AudioClip> decode(const std::vector<uint8_t>& file, std::string name);

    std::vector<float> samples;
    int channels = 1;
    int rate = 48000; // a second

    size_t frames() const { return samples.size() / size_t(channels); }
    float length() const { return float(double(frames()) / rate); } // seconds
};

}
