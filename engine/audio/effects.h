#pragma once

#include "engine/core/object.h"

#include <memory>
#include <mutex>
#include <vector>

namespace soundtouch {
class SoundTouch;
}

namespace engine {

// Works on the mixed samples of a sound group, on the thread that mixes.
class SoundEffect : public Counted {
public:
    virtual void process(float* stereo, size_t frames) = 0;
};

// Moves the pitch and leaves the speed as it is.
class PitchShift : public SoundEffect {
public:
    PitchShift();
    ~PitchShift() override;
    void process(float* stereo, size_t frames) override;
    void setPitch(float factor); // 2 is an octave up; it goes three octaves up and down, the rest stays to be heard
    float pitch() const { return factor; }
    int windowSize = 2500; // samples that are looked at together

private:
    std::mutex mutex;
    float factor = 1;
    std::unique_ptr<soundtouch::SoundTouch> shifter;
    size_t silence = 0; // frames that its start-up still takes
};

// How loud each frequency is at present; it passes the samples on untouched. Hann window.
class Spectrum : public SoundEffect {
public:
    explicit Spectrum(int windowSize = 2048); // a power of two
    void process(float* stereo, size_t frames) override;
    // One value a bin and channel, windowSize / 2 bins up to half the sample rate: a full-scale sine gives 1 in its
    // own.
    std::vector<std::vector<float>> read();

private:
    std::mutex mutex;
    std::vector<float> latest[2]; // rings of the last windowSize samples
    size_t next = 0;
    bool heard = false;
};

}
