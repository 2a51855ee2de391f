#pragma once

#include "engine/audio/clip.h"

#include <deque>
#include <optional>

namespace engine {

// Feeds a clip to an OpenAL source, decoding or copying it shortly before it is heard. The mixer calls `feed`, so that
// a long frame causes no gap. The source's context has to be current during all calls.
class SoundStream {
public:
    SoundStream(const Keep<AudioClip>& clip, unsigned source);
    ~SoundStream();

    void feed(size_t mixed);   // queues enough samples for this many frames of the mix
    void goTo(double seconds); // also restarts it after its end
    void setLoops(bool loops);
    double time() const;    // seconds into the clip
    float loudness() const; // at this moment; root mean square

private:
    struct Piece {
        unsigned buffer = 0;
        size_t start = 0; // its first frame in the clip
        std::vector<float> samples;
    };
    size_t framesOf(const Piece& piece) const { return piece.samples.size() / size_t(channels); }
    size_t read(float* into, size_t frames);
    bool rewind(size_t frame);
    bool decodePiece();
    void dropPlayed();
    std::pair<const Piece*, size_t> currentPiece() const; // the piece that is being heard, and the frame in it

    const Keep<AudioClip> clip;
    const std::vector<float>& samples; // empty if `reader` decodes a file
    std::optional<ClipReader> reader;
    const int channels, rate;
    const unsigned source;
    std::deque<Piece> queued;
    std::vector<unsigned> unused;
    size_t next = 0; // the next frame of the clip to queue
    bool loops = false;
};

}
