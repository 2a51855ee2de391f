/*
 * Implements two effects on blocks of interleaved stereo samples: one replaces them with the
 * output of SoundTouch, the other records them and computes a spectrum on request. `process`,
 * `setPitch` and `read` share their state through each object's mutex. `read` holds it only while
 * it copies the samples, so the transform doesn't hold up `process`.
 */
#include "engine/audio/effects.h"

#include "engine/audio/audio.h"

#include <SoundTouch.h>

#include <cmath>
#include <complex>

namespace engine {

// --- pitch

PitchShift::PitchShift() : shifter(std::make_unique<soundtouch::SoundTouch>()) {
    shifter->setSampleRate(Audio::rate);
    shifter->setChannels(2);
}
PitchShift::~PitchShift() = default;

void PitchShift::setPitch(float to) {
    if (!(to > 0) || !std::isfinite(to)) throw Error("the pitch {0} is invalid; it must be above 0", to);
    std::lock_guard lock(mutex);
    constexpr float maxFactor = 8; // beyond this, each frame would take seconds and use ever more memory
    factor = std::clamp(to, 1 / maxFactor, maxFactor);
    shifter->setPitch(factor);
    // `windowSize` is read only here, so a change to it takes effect at the next `setPitch`.
    shifter->setSetting(SETTING_SEQUENCE_MS, std::max(10, windowSize * 1000 / Audio::rate));
    shifter->clear();
    silence =
        size_t(shifter->getSetting(SETTING_INITIAL_LATENCY) + shifter->getSetting(SETTING_NOMINAL_OUTPUT_SEQUENCE));
}

void PitchShift::process(float* stereo, size_t frames) {
    std::lock_guard lock(mutex);
    shifter->putSamples(stereo, unsigned(frames));
    // The shifter needs input before it gives output, so the first frames are silent. With
    // `silence` at 3000 and blocks of 1024 frames, two blocks are silent and the third begins with
    // 952 silent frames.
    size_t quiet = std::min(silence, frames);
    silence -= quiet;
    std::fill_n(stereo, quiet * 2, 0.0f);
    size_t got = quiet;
    while (got < frames) {
        size_t more = shifter->receiveSamples(stereo + got * 2, unsigned(frames - got));
        if (!more) break;
        got += more;
    }
    std::fill(stereo + got * 2, stereo + frames * 2, 0.0f);
}

// --- spectrum

Spectrum::Spectrum(int windowSize) {
    // A power of two shares no bit with the number below it: 2048 & 2047 is 0. `transform` halves
    // the size repeatedly and needs this.
    if (windowSize < 2 || (windowSize & (windowSize - 1))) throw Error("{0} is not a power of two", windowSize);
    for (auto& side : latest) side.resize(size_t(windowSize));
}

void Spectrum::process(float* stereo, size_t frames) {
    std::lock_guard lock(mutex);
    size_t size = latest[0].size();
    // After each step, `next` is the oldest sample, where `read` starts.
    for (size_t i = 0; i < frames; ++i, next = (next + 1) % size) {
        latest[0][next] = stereo[i * 2];
        latest[1][next] = stereo[i * 2 + 1];
    }
    heard |= frames > 0;
}

static void transform(std::vector<std::complex<float>>& values) { // Fourier transform, in place
    size_t size = values.size();
    // Sorts the values by their index with its bits reversed; `j` is the reverse of `i`. For size
    // 8, 1 (001) swaps with 4 (100). The test `i < j` keeps a pair from being swapped back.
    for (size_t i = 1, j = 0; i < size; ++i) {
        size_t bit = size >> 1;
        for (; j & bit; bit >>= 1) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(values[i], values[j]);
    }
    for (size_t half = 1; half < size; half *= 2) {
        std::complex<float> turn = std::polar(1.0f, -pi / float(half));
        for (size_t start = 0; start < size; start += 2 * half) {
            std::complex<float> w = 1;
            for (size_t i = start; i < start + half; ++i, w *= turn) {
                std::complex<float> odd = values[i + half] * w;
                values[i + half] = values[i] - odd;
                values[i] += odd;
            }
        }
    }
}

std::vector<std::vector<float>> Spectrum::read() {
    size_t size = latest[0].size();
    std::vector<std::complex<float>> both(size); // left as the real part, right as the imaginary one
    {
        std::lock_guard lock(mutex);
        if (!heard) return {};
        for (size_t i = 0; i < size; ++i) both[i] = {latest[0][(next + i) % size], latest[1][(next + i) % size]};
    }
    for (size_t i = 0; i < size; ++i) both[i] *= 0.5f - 0.5f * std::cos(2 * pi * float(i) / float(size));
    transform(both);
    std::vector<std::vector<float>> result(2, std::vector<float>(size / 2));
    for (size_t i = 0; i < size / 2; ++i) {
        // One transform serves both channels. The spectrum of a real signal is mirrored and
        // conjugated, so a + b is twice the left channel and a - b is twice the right one, times
        // i.
        std::complex<float> a = both[i], b = std::conj(both[(size - i) % size]);
        // For a full-scale sine, the windowed bin is size / 4, a + b doubles it to size / 2, and
        // the factor gives 1.
        result[0][i] = std::abs(a + b) * 2 / float(size); // the window halves the amplitude
        result[1][i] = std::abs(a - b) * 2 / float(size);
    }
    return result;
}

}

DESCRIBE(engine::SoundEffect, engine::Object) {}
DESCRIBE(engine::PitchShift, engine::SoundEffect) { property<&Self::pitch, &Self::setPitch>("pitch"); }
DESCRIBE(engine::Spectrum, engine::SoundEffect) {}
