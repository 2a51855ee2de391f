/*
 * Plays clips and named sound events from the place of a scene object. An audio source keeps one
 * replaceable channel for its main clip and a list of channels for clips played on top. Its public
 * fields are the master copy of the settings: they go into a channel before it starts and again
 * before rendering, so changes are heard while it plays. An emitter instead keeps a single event
 * instance and reuses it until the path changes.
 */
#include "engine/audio/source.h"

namespace engine {

// --- clips

void AudioSource::applySettings(SoundChannel& c, float factor) const {
    // Muting only silences the channel and leaves it running. A volume of 0.5 with a factor of 0.5
    // gives 0.25.
    c.volume = mute ? 0 : volume * factor;
    c.pitch = pitch;
    c.spatialBlend = clamp01(spatialBlend);
    c.position = object().position();
    c.minDistance = minDistance;
    c.maxDistance = maxDistance;
}

void AudioSource::play() {
    // Returning before the stop below leaves a sound that is already playing untouched.
    if (!clip || !isActive()) return;
    if (channel) channel->stop();
    channel = make<SoundChannel>(*clip, &world().part<SoundEvents>().bus(SoundEvents::effects));
    channel->loop = loop;
    // The exchange uses up the stored time, so the following call starts at 0 again.
    channel->setTime(std::exchange(startTime, 0));
    applySettings(*channel, 1);
    world().part<Audio>().play(*channel);
}

void AudioSource::playOnce(AudioClip& once, float factor) {
    if (!isActive()) return;
    // Ended channels are cleared out when the next one is added, which keeps the list from growing
    // with every shot.
    std::erase_if(others, [](auto& other) { return !other.first->isPlaying(); });
    auto& bus = world().part<SoundEvents>().bus(SoundEvents::effects);
    // The factor is stored with the channel because the volume is computed anew from both before
    // rendering.
    auto& [other, volumeFactor] = others.emplace_back(make<SoundChannel>(once, &bus), factor);
    applySettings(*other, volumeFactor);
    world().part<Audio>().play(*other);
}

void AudioSource::stop() {
    if (channel) channel->stop();
    for (auto& [other, volumeFactor] : others) other->stop();
    channel = nullptr;
    others.clear();
    startTime = 0;
}
void AudioSource::pause() {
    if (channel) channel->paused = true;
}
void AudioSource::resume() {
    if (channel) channel->paused = false;
}
bool AudioSource::isPlaying() const {
    // The main clip decides while it has not ended: if it is paused, the result is false even if
    // other clips sound.
    if (channel && channel->isPlaying()) return !channel->paused;
    return std::any_of(others.begin(), others.end(), [](auto& other) { return other.first->isPlaying(); });
}
float AudioSource::time() const { return channel && channel->isPlaying() ? float(channel->time()) : startTime; }
void AudioSource::setTime(float seconds) {
    // Without a playing clip, the time is kept for the next `play`.
    if (channel && channel->isPlaying()) channel->setTime(seconds);
    else startTime = seconds;
}
void AudioSource::endAt(double audioClock) {
    if (channel) channel->end = audioClock;
}

float AudioSource::loudness() const { return isPlaying() && channel ? channel->loudness() * channel->volume : 0; }

void AudioSource::onStart() {
    if (playOnStart) play();
}
void AudioSource::onBeforeRender() {
    if (channel) {
        applySettings(*channel, 1);
        channel->loop = loop;
    }
    for (auto& [other, factor] : others) applySettings(*other, factor);
}
void AudioSource::onDisable() { stop(); }

// --- events

void SoundEmitter::play() {
    if (event.empty()) return;
    // The same path restarts the existing instance; another path replaces it.
    if (!theInstance || theInstance->description().path != event) {
        onDestroy(); // stops the previous event
        theInstance = world().part<SoundEvents>().create(event);
    }
    theInstance->place = SoundPlace::of(object());
    theInstance->setTimelinePosition(0);
    theInstance->start();
}
void SoundEmitter::stop(StopMode mode) {
    if (theInstance) theInstance->stop(mode);
}
bool SoundEmitter::isPlaying() const { return theInstance && theInstance->state() != PlaybackState::Stopped; }

void SoundEmitter::onStart() {
    if (playOnStart) play();
}
void SoundEmitter::onBeforeRender() {
    if (theInstance) theInstance->place = SoundPlace::of(object());
}
void SoundEmitter::onDestroy() {
    if (!theInstance) return;
    theInstance->stop();
    theInstance->release();
    theInstance = nullptr;
}

}

DESCRIBE(engine::AudioListener, engine::Component) {}
DESCRIBE(engine::AudioSource, engine::Component) {
    FIELDS(clip, volume, pitch, loop, mute, playOnStart, spatialBlend, minDistance, maxDistance);
    PROPERTIES(isPlaying);
    property<&Self::time, &Self::setTime>("time");
    method<&Self::play>("Play");
    // Method pointers carry no default arguments, so the header's defaults are repeated here.
    method<&Self::playOnce>("PlayOnce").defaults(1);
    method<&Self::stop>("Stop");
    method<&Self::pause>("Pause");
    method<&Self::resume>("Resume");
    method<&Self::endAt>("EndAt");
}
DESCRIBE(engine::SoundEmitter, engine::Component) {
    FIELDS(event, playOnStart);
    PROPERTIES(isPlaying);
    method<&Self::play>("Play");
    method<&Self::stop>("Stop").defaults(int(engine::StopMode::AllowFadeOut));
}
