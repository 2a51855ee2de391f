#pragma once

#include "engine/audio/clip.h"

#include <deque>
#include <optional>

namespace engine {

// A clip that is decoded, or copied, just ahead of what is heard. Whoever mixes feeds it, so that a long frame leaves
// no hole; the caller has made its source's context current.
class SoundStream {
public:
    SoundStream(const Keep<AudioClip>& clip, unsigned source);
    ~SoundStream();

    void feed(size_t mixed);   // enough for so many frames of the mix
    void goTo(double seconds); // also again, after its end
    void setLoops(bool loops);
    double time() const;    // seconds into the clip
    float loudness() const; // at this moment, root mean square

private:
    struct Piece {
        unsigned buffer = 0;
        size_t start = 0; // in the clip
        std::vector<float> samples;
    };
    size_t framesOf(const Piece& piece) const { return piece.samples.size() / size_t(channels); }
    size_t read(float* into, size_t frames);
    bool rewind(size_t frame);
    bool decodePiece();
    void dropPlayed();
    std::pair<const Piece*, size_t> present() const; // the piece that is heard, and how far it is

    const Keep<AudioClip> clip;
    const std::vector<float>& samples; // none: the file has them
    std::optional<ClipReader> reader;
    const int channels, rate;
    const unsigned source;
    std::deque<Piece> queued;
    std::vector<unsigned> unused;
    size_t next = 0; // in the clip, to be decoded
    bool loops = false;
};

}
