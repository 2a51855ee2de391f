/*
 * Streams a clip through a queue of short OpenAL buffers. `feed` takes back the buffers that were
 * heard and fills new ones until a reserve is ready. `queued` mirrors the source's own queue in
 * the same order, so the source's sample offset is enough to find the current time and loudness.
 * Jumping empties both queues and fills them again from the new frame.
 */
#include "engine/audio/stream.h"

#include "engine/audio/audio.h"

#include <AL/al.h>
#include <AL/alext.h>

#include <algorithm>
#include <cmath>

namespace engine {

SoundStream::SoundStream(const Keep<AudioClip>& clip, unsigned source)
    : clip(clip), samples(clip->samples), channels(clip->channels), rate(clip->rate), source(source) {
    if (clip->file) reader.emplace(clip->file, clip->name);
}

SoundStream::~SoundStream() {
    // OpenAL refuses to delete buffers that are attached to a source, so it is stopped and
    // detached first.
    alSourceStop(source);
    alSourcei(source, AL_BUFFER, 0);
    for (Piece& piece : queued) unused.push_back(piece.buffer);
    alDeleteBuffers(ALsizei(unused.size()), unused.data());
}

size_t SoundStream::read(float* into, size_t frames) {
    if (reader) return reader->read(into, frames);
    // Counts single samples, not frames. With 10 stereo frames and `next` at 8, `first` is 16, 4
    // samples are left, and 2 frames are returned.
    size_t first = std::min(next * size_t(channels), samples.size()),
           count = std::min(frames * size_t(channels), samples.size() - first);
    std::copy_n(samples.begin() + ptrdiff_t(first), count, into);
    return count / size_t(channels);
}
bool SoundStream::rewind(size_t frame) {
    // Samples in memory need no seeking, as `read` goes by `next`; the caller has to set that
    // itself.
    return reader ? reader->goTo(frame) : frame * size_t(channels) < samples.size();
}

bool SoundStream::decodePiece() {
    constexpr size_t frames = 4096;
    Piece piece;
    piece.samples.resize(frames * size_t(channels));
    size_t count = read(piece.samples.data(), frames);
    // At `next` 0 an empty read means that the clip has no samples, so there is no second try. A
    // piece ends at the clip's end and never spans the seam of a loop.
    if (!count && loops && next > 0 && rewind(0)) {
        next = 0;
        count = read(piece.samples.data(), frames);
    }
    if (!count) return false;
    piece.samples.resize(count * size_t(channels));
    piece.start = next;
    next += count;
    if (unused.empty()) alGenBuffers(1, &unused.emplace_back());
    piece.buffer = unused.back();
    unused.pop_back();
    // OpenAL copies the samples, but the piece keeps its own for `loudness`.
    alBufferData(piece.buffer, channels == 1 ? AL_FORMAT_MONO_FLOAT32 : AL_FORMAT_STEREO_FLOAT32, piece.samples.data(),
                 ALsizei(piece.samples.size() * sizeof(float)), rate);
    alSourceQueueBuffers(source, 1, &piece.buffer);
    queued.push_back(std::move(piece));
    return true;
}

void SoundStream::dropPlayed() {
    ALint played = 0;
    alGetSourcei(source, AL_BUFFERS_PROCESSED, &played);
    // OpenAL hands buffers back oldest first, which matches the front of `queued`.
    for (; played > 0 && !queued.empty(); --played) {
        alSourceUnqueueBuffers(source, 1, &unused.emplace_back());
        queued.pop_front();
    }
}

void SoundStream::feed(size_t mixed) {
    ALint state = 0, heard = 0;
    alGetSourcei(source, AL_SOURCE_STATE, &state);
    if (state == AL_STOPPED) return; // it has ended, and keeps its last position
    dropPlayed();
    // The offset counts from the first buffer still queued, so it is read after the played ones
    // are gone.
    alGetSourcei(source, AL_SAMPLE_OFFSET, &heard);
    float pitch = 1;
    alGetSourcef(source, AL_PITCH, &pitch);
    // Keep a quarter of a second in reserve, because the next call may be late.
    double wanted = heard + (double(mixed) * pitch / Audio::rate + 0.25) * rate;
    // For example, at rate 44100 with 1000 frames heard and `mixed` 0, 12025 frames are wanted,
    // which takes three full pieces of 4096.
    double ready = 0;
    for (const Piece& piece : queued) ready += double(framesOf(piece));
    while (ready < wanted && decodePiece()) ready += double(framesOf(queued.back()));
}

void SoundStream::goTo(double seconds) {
    // Read before the stop, which would hide whether it was playing.
    ALint state = 0;
    alGetSourcei(source, AL_SOURCE_STATE, &state);
    alSourceStop(source);
    // Puts the source into its initial state; `feed` would return at once for a stopped one.
    alSourceRewind(source);
    alSourcei(source, AL_BUFFER, 0);
    for (Piece& piece : queued) unused.push_back(piece.buffer);
    queued.clear();
    next = size_t(std::max(0.0, seconds) * rate);
    // A time past the end falls back to the start.
    if (!rewind(next)) rewind(next = 0);
    bool isInside = next > 0;
    feed(0);
    // OpenAL fades a source in unless it starts at its first sample. In the middle of a sound, that would click.
    if (isInside) alSourcei(source, AL_SAMPLE_OFFSET, 1);
    if (state == AL_PLAYING) alSourcePlay(source);
}

void SoundStream::setLoops(bool now) {
    if (std::exchange(loops, now) == now || now || queued.empty()) return;
    // A piece of the next loop starts lower than the one being heard, such as 0 after 40960.
    // `loops` is already off, so the refill ends with the clip.
    if (queued.back().start < queued.front().start) goTo(time()); // removes the next loop, which is already queued
}

std::pair<const SoundStream::Piece*, size_t> SoundStream::currentPiece() const {
    ALint heard = 0;
    alGetSourcei(source, AL_SAMPLE_OFFSET, &heard);
    size_t at = size_t(heard);
    // With pieces of 4096 frames, offset 5000 is frame 904 of the second.
    for (const Piece& piece : queued) {
        if (at < framesOf(piece)) return {&piece, at};
        at -= framesOf(piece);
    }
    return {nullptr, 0};
}
double SoundStream::time() const {
    auto [piece, at] = currentPiece();
    return double(piece ? piece->start + at : next) / rate;
}
float SoundStream::loudness() const {
    auto [piece, at] = currentPiece();
    if (!piece) return 0;
    // Measures a fiftieth of a second, 1764 samples for stereo at 44100, or less where the piece
    // ends sooner.
    size_t first = at * size_t(channels), below = std::min(piece->samples.size(), first + size_t(rate / 50 * channels));
    double sum = 0;
    for (size_t i = first; i < below; ++i) sum += double(piece->samples[i]) * piece->samples[i];
    return float(std::sqrt(sum / double(below - first)));
}

}
