/*
 * Plays music through a sound event and raises the track's timed events as the playback position
 * passes them. Loading sorts the events by time; `play` finds the first one due, and `onFrame`
 * moves `next` along the list up to the current position. A position that jumps back means that
 * the music has started over, so the remaining events are raised before `next` returns to 0.
 */
#include "engine/audio/cues.h"

#include "engine/content/content.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

namespace engine {

static AssetReader readsTracks(classOf<MusicTrack>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    auto track = make<MusicTrack>();
    JsonReader reader;
    reader.file = file.address;
    reader.readFields(classOf<MusicTrack>(), track.get(), parseJson(file.text(), file.address));
    // Stable, so events with equal times keep their order in the file. The binary search in `play`
    // and the loop in `raiseUntil` rely on this order.
    std::stable_sort(track->events.begin(), track->events.end(), [](auto& a, auto& b) { return a->at < b->at; });
    return track;
});

void MusicPlayer::onStart() {
    if (playAutomatically && !instance) play();
}
void MusicPlayer::play(float from) {
    stop();
    if (!track) return;
    SoundEvents& events = world().part<SoundEvents>();
    instance = events.create(track->music);
    instance->place = SoundPlace::of(object());
    instance->setTimelinePosition(int(from * 1000));
    instance->start();
    followTimeScale();
    // With `from` itself, the first frame could look like a jump back: 1.2345 s becomes 1234 ms,
    // and 1.234 is less than 1.2345.
    last = time(); // whole milliseconds, so it may be a little less than `from`
    playedTrack = track;
    const auto& cues = track->events;
    next = size_t(std::lower_bound(cues.begin(), cues.end(), from, [](auto& e, float t) { return e->at < t; }) -
                  cues.begin());
}
void MusicPlayer::pause(bool paused) {
    if (instance) instance->paused = paused;
}
void MusicPlayer::stop() {
    if (!instance) return;
    instance->stop();
    std::exchange(instance, nullptr)->release();
}
float MusicPlayer::time() const { return instance ? float(instance->timelinePosition()) / 1000 : 0; }

// Sets the pitch even at a time scale of 0, so the music halts; an instance without a pitch would
// play at normal speed then.
void MusicPlayer::followTimeScale() { instance->pitch = world().clock.scale; }
void MusicPlayer::onFrame() {
    if (!instance) return;
    followTimeScale();
    Keep<SoundInstance> played = instance;
    bool isOver = played->state() == PlaybackState::Stopped;
    float now = time();
    if (isOver || now < last) {                        // it has ended, or started again
        raiseUntil(std::numeric_limits<float>::max()); // the remaining events
        if (instance != played) return;                // a listener has stopped or restarted it
        next = 0;
    }
    if (isOver) {
        // Stops first, so that a listener of `onEnd` can call `play` without its new music being
        // stopped here.
        stop();
        return onEnd.raise();
    }
    last = now;
    raiseUntil(now);
}

void MusicPlayer::raiseUntil(float time) {
    Keep<SoundInstance> played = instance;
    while (played && played == instance && next < playedTrack->events.size() && playedTrack->events[next]->at <= time) {
        // Advances `next` before raising, because a listener may call `play`, which sets `next`
        // anew.
        Keep<MusicEvent> event = playedTrack->events[next++];
        onEvent.raise(event.get());
    }
}

}

DESCRIBE(engine::MusicPayload, engine::Object) {
    method<&Self::copy>("Copy");
    property<&Self::displayName>("DisplayName");
}
DESCRIBE(engine::MusicEvent, engine::Object) { FIELDS(at, name, payload); }
DESCRIBE(engine::MusicTrack, engine::Asset) { FIELDS(music, events); }
DESCRIBE(engine::MusicPlayer, engine::Component) {
    FIELDS(track, playAutomatically);
    event<&Self::onEvent>("OnEvent");
    event<&Self::onEnd>("OnEnd");
    PROPERTIES(time);
    method<&Self::play>("Play").defaults(0.0f);
    method<&Self::pause>("Pause");
    method<&Self::stop>("Stop");
    method<&Self::isPlaying>("IsPlaying");
}
