#pragma once

#include "engine/core/object.h"

#include <memory>
#include <mutex>
#include <vector>

namespace soundtouch {
class SoundTouch;
}

namespace engine {

// Processes the mixed samples of a sound group, on the mixing thread.
class SoundEffect : public Counted {
public:
    virtual void process(float* stereo, size_t frames) = 0;
};

// Changes the pitch without changing the speed.
class PitchShift : public SoundEffect {
public:
    PitchShift();
    ~PitchShift() override;
    void process(float* stereo, size_t frames) override;
    void setPitch(float factor); // 2 is an octave up; limited to three octaves up or down
    float pitch() const { return factor; }
    int windowSize = 2500; // samples that are analysed together

private:
    std::mutex mutex;
    float factor = 1;
    std::unique_ptr<soundtouch::SoundTouch> shifter;
    size_t silence = 0; // frames until the first output
};

// Measures how loud each frequency is, with a Hann window. Doesn't change the samples.
class Spectrum : public SoundEffect {
public:
    explicit Spectrum(int windowSize = 2048); // a power of two
    void process(float* stereo, size_t frames) override;
    // Returns the amplitudes for each channel: windowSize / 2 bins from 0 to half the sample rate. A full-scale sine
    // gives 1 in its bin.
    std::vector<std::vector<float>> read();

private:
    std::mutex mutex;
    std::vector<float> latest[2]; // ring buffers of the last windowSize samples
    size_t next = 0;
    bool heard = false;
};

}
