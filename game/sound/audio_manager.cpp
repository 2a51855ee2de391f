/*
 * Keeps a map from names to playing sounds, each either a sound event's instance or a clip on its
 * own channel. The play methods add or restart entries, the setters reach them through `find`, and
 * `onFrame` restarts loops and drops single sounds that have ended. Banks are loaded separately,
 * mostly in work posted to the main thread, and an event's bank has to be loaded before the event
 * is played. Counts of holders and a flag for permanent use decide when a bank is unloaded. Clips
 * bypass the event buses, so music volume and mute are stored here and applied to them separately.
 */
#include "game/sound/audio_manager.h"

#include "engine/audio/cues.h"
#include "engine/content/content.h"
#include "game/base/logger.h"

using namespace engine;
using namespace Varnholt;

static const char* nameOf(AudioPlayMode mode) { return mode == AudioPlayMode::Loop ? "Loop" : "Single"; }

// The mode matters only to event instances; a clip's channel is stopped without it.
void EventInstanceCache::Stop(StopMode mode) {
    if (soundInfo.channel) soundInfo.channel->stop();
    if (!instance) return;
    instance->stop(mode);
    instance->release();
}

// Returns null if nothing plays under the name. A clip entry that is returned has both its channel
// and its clip, so callers use the channel unchecked. An event entry may have lost its instance,
// so callers must test that. The pointer is valid only until the entry is removed.
EventInstanceCache* AudioManager::find(const std::string& eventName) {
    auto found = eventInstances.find(eventName);
    if (found == eventInstances.end()) return nullptr;
    auto& [isProgrammerSound, instance, sound, mode, speed] = found->second;
    if (!isProgrammerSound || (sound.channel && sound.channel->clip)) return &found->second;
    Stop(eventName); // a script has destroyed the clip, so the name is free
    return nullptr;
}

// --- the service

void AudioManager::StartupTask() { startup = start(loadStartupBanks()); }

Routine AudioManager::loadStartupBanks() {
    // A copy, because the routine is suspended between banks and the list could change meanwhile.
    std::vector<std::string> addresses = bankAddressablePaths;
    for (auto& address : addresses) {
        co_await nextFrame();
        // Startup banks count as permanent, so a holder that releases one later doesn't unload it.
        banks[address].stays = true;
        createBank(address);
    }
    // Reached even if a bank failed, since `createBank` reports that by its result. Until then
    // `IsInitialized` is false.
    initState = Framework::InitState::Inited;
}

void AudioManager::Dispose() {
    Logger::Log("AudioManager Dispose");
    MonoSingleton::Dispose();
    // The routine has to stop first; if it resumed later, it would load more banks and set the
    // state back to initialized.
    if (startup) startup->stop();
    startup = nullptr;
    StopAllEvents();
    musicChannelGroup = nullptr;
    loadedBankNames.clear();
    initState = Framework::InitState::None;
}

void AudioManager::onFrame() {
    // Ended names are collected and stopped after the loop, because `Stop` erases from the map
    // that is being walked.
    std::vector<std::string> ended;
    for (auto& [name, entry] : eventInstances) {
        bool again = entry.mode == PlayMode::Loop;
        if (entry.isProgrammerSound) {
            SoundChannel* channel = entry.soundInfo.channel;
            again &= channel && channel->clip; // a script may have destroyed the channel or the clip
            // Written every frame, so that a change of the music volume also reaches clips that
            // are already playing.
            if (channel) channel->volume = musicVolume;
            if (channel && channel->isPlaying()) continue;
            if (again) audio().play(*channel);
        } else {
            // An instance that is still fading, paused or starting isn't stopped yet, so the entry
            // stays.
            if (entry.instance && entry.instance->state() != PlaybackState::Stopped) continue;
            again &= bool(entry.instance); // null after its bank was unloaded
            if (again) entry.instance->start();
        }
        if (!again) ended.push_back(name);
    }
    for (auto& name : ended) Stop(name);
}

// --- banks

bool AudioManager::isBankLoaded(const std::string& bankName) const {
    return std::find(loadedBankNames.begin(), loadedBankNames.end(), bankName) != loadedBankNames.end();
}

// The address doubles as the bank's name. A bank that is already loaded counts as success, so
// repeated calls are harmless.
bool AudioManager::createBank(const std::string& address) {
    if (isBankLoaded(address)) return true;
    try {
        events().loadBank(content().bytes(address), address);
    } catch (const std::exception& failure) {
        Logger::LogError("Load bank: " + address + " Failed");
        Logger::Warning(std::string(failure.what()));
        return false;
    }
    // Listed only after a successful load, so a failed bank can be tried again.
    loadedBankNames.push_back(address);
    return true;
}

// Runs the work later on the main thread, and drops it if the manager is gone by then. Callbacks
// that depend on such work are then not called.
void AudioManager::later(std::function<void(AudioManager&)> work) {
    mainThread().post([self = Ref<AudioManager>(this), work = std::move(work)] {
        if (self) guarded("the end of a sound bank's load", [&] { work(*self); });
    });
}

void AudioManager::LoadBank(const std::string& bankName, Done callback) {
    // Set even if the bank is already loaded, because a holder may have loaded it and its release
    // would otherwise unload it.
    banks[bankName].stays = true;
    if (isBankLoaded(bankName)) return callback();
    later([=](AudioManager& self) {
        // The callback is skipped if the load fails, unlike in `loadAll`, which counts failed
        // banks as done.
        if (self.createBank(bankName)) callback();
    });
}

// Loads within the call, so on success the callback has run before this returns.
void AudioManager::LoadBanksync(const std::string& bankName, Done callback) {
    banks[bankName].stays = true;
    if (isBankLoaded(bankName)) {
        callback();
        Logger::LogError("加载过了返回");
    } else if (createBank(bankName)) {
        callback();
    }
}

void AudioManager::LoadAllBank(const std::vector<std::string>& addresses, Done callback) {
    for (auto& address : addresses) banks[address].stays = true;
    loadAll(addresses, std::move(callback));
}

void AudioManager::loadAll(const std::vector<std::string>& addresses, Done callback) {
    // The posted tasks share this counter. With three addresses it goes 3, 2, 1, 0, and the third
    // task calls back. Failed, skipped and duplicate addresses count as well.
    auto left = std::make_shared<size_t>(addresses.size());
    for (auto& address : addresses)
        later([=](AudioManager& self) {
            const Bank& bank = self.banks[address];
            if (bank.stays || bank.holders) self.createBank(address); // skips banks that were already released
            if (--*left == 0) callback();
        });
}

void AudioManager::holdBanks(const std::vector<std::string>& addresses, Done callback) {
    // Counted before the loads are posted, so that a release in the meantime brings the count back
    // to 0 and the load is skipped. An address listed twice is counted twice, and releasing the
    // same list evens that out.
    for (auto& address : addresses) ++banks[address].holders;
    loadAll(addresses, std::move(callback));
}

void AudioManager::releaseBanks(const std::vector<std::string>& addresses) {
    for (auto& address : addresses) {
        Bank& bank = banks[address];
        // The order of the tests matters. The first keeps the count from going below 0, and the
        // second lowers it even for a permanent bank. With two holders, the first release leaves 1
        // and keeps the bank; the second reaches 0 and unloads it, unless it stays.
        if (bank.holders == 0 || --bank.holders > 0 || bank.stays) continue;
        events().unloadBank(address);
        std::erase(loadedBankNames, address);
    }
}

void AudioManager::reloadBanks() {
    // The list is emptied first, because `createBank` would take a listed bank as loaded and skip
    // it, and because it appends to the list during this loop. Holder counts stay as they are.
    for (auto& address : std::exchange(loadedBankNames, {})) {
        events().unloadBank(address);
        createBank(address);
    }
}

void AudioManager::LoadTimingMapAndBack(const std::string& bankName, const std::string& timingMap,
                                        Callback<void(Keep<Asset>)> callback) {
    auto map = std::make_shared<Keep<Asset>>();
    // Two parts are awaited, the bank and the map, in either order; copies of `ready` share the
    // counter. With no map name and a loaded bank it drops from 2 to 0 within this call, so the
    // callback runs before the return. If the bank fails, it isn't called.
    auto missing = std::make_shared<int>(2);
    auto ready = [=] {
        if (--*missing == 0) callback(*map);
    };
    if (timingMap.empty()) ready();
    else
        later([=](AudioManager&) {
            *map = content().load<MusicTrack>(timingMap);
            ready();
        });
    LoadBank(bankName, ready);
}

// --- playing

void AudioManager::Play(const std::string& eventName, SceneObject* source, PlayMode playMode) {
    if (initState == Framework::InitState::None) return;
    SetTimelinePositionAndPlay(eventName, 0, source, playMode);
}

// Starts the sound at a position in milliseconds. A name that already plays is restarted with its
// existing channel or instance, and `source` is then ignored.
void AudioManager::SetTimelinePositionAndPlay(const std::string& eventName, int position, SceneObject* source,
                                              PlayMode playMode) {
    EventInstanceCache* known = find(eventName);
    if (known && known->isProgrammerSound) {
        SoundChannel& channel = *known->soundInfo.channel;
        // Channels count in seconds: 1500 becomes 1.5, where an integer division would give 1.
        channel.setTime(position / 1000.0);
        channel.paused = false;
        channel.loop = playMode == PlayMode::Loop;
        known->mode = playMode;
        audio().play(channel);
        return;
    }
    if (known && known->instance) {
        known->mode = playMode;
        known->instance->setTimelinePosition(position);
        known->instance->paused = false; // playing a paused event resumes it, as with a clip
        known->instance->start();
        return;
    }
    // Also reached if the entry has lost its instance with its bank; the assignment at the end
    // then replaces that entry.
    Keep<SoundInstance> instance = events().create(eventName);
    instance->setTimelinePosition(position);
    if (instance->description().event.is3D) {
        Ref<engine::AudioListener> listener = *AudioListener;
        // Falls back from the source to the listener, and to the manager's own object if there is
        // no listener either.
        instance->place = SoundPlace::of(source ? *source : listener ? listener->object() : object());
    }
    auto info = make<DialogInfo>();
    info->key = eventName;
    instance->userData = info;
    instance->start();
    // `speed` isn't listed, so a new entry starts at 1.
    eventInstances[eventName] = {false, instance, {}, playMode};
}

void AudioManager::PlayAtPosition(const std::string& eventName, const Vector3& position, PlayMode playMode) {
    Play(eventName, nullptr, playMode);
    // Has to come second, because the entry must exist to be placed. Without a source, `Play` has
    // put a new 3D event at the listener.
    Set3DAttributes(eventName, position);
}

void AudioManager::PlayAudioClip(AudioClip* audioClip, const std::string& eventName, SceneObject* source,
                                 PlayMode playMode) {
    if (!audioClip) return;
    Logger::Log("eventName name:{0}, mode:{1}", eventName, nameOf(playMode));
    if (EventInstanceCache* known = find(eventName)) {
        // The clip already stored under the name is restarted; `audioClip` and `source` aren't
        // used in that case.
        if (known->isProgrammerSound) return SetTimelinePositionAndPlay(eventName, 0, nullptr, playMode);
        Stop(eventName); // the clip replaces an event with this name
    }
    if (!musicChannelGroup) {
        musicChannelGroup = make<SoundGroup>();
        musicChannelGroup->name = "Music";
        // Muting may have been requested before the first clip created the group, so the stored
        // flag is applied here.
        musicChannelGroup->mute = musicMute;
    }
    auto channel = make<SoundChannel>(*audioClip, musicChannelGroup.get());
    channel->volume = musicVolume;
    channel->loop = playMode == PlayMode::Loop;
    if (source) {
        channel->spatialBlend = 1;
        channel->position = source->position();
    }
    audio().play(*channel);
    eventInstances[eventName] = {true, nullptr, {audioClip, channel, musicChannelGroup}, playMode};
}

float AudioManager::GetMusicLength(const std::string& eventName) {
    // Converts milliseconds to seconds; a length of 90500 gives 90.5.
    return float(events().event(eventName).length()) / 1000;
}

// --- sounds that are playing

void AudioManager::Stop(const std::string& eventName, int stopMode) {
    // The entry leaves the map before it is stopped, so the name is free at once, even while an
    // event fades out. For an unknown name the extracted node is empty and nothing happens.
    auto entry = eventInstances.extract(eventName);
    if (entry) entry.mapped().Stop(stopMode == 0 ? StopMode::AllowFadeOut : StopMode::Immediate);
}

void AudioManager::StopAllEvents() {
    // Empties the map first, so that stopping the sounds can't disturb the loop.
    auto all = std::exchange(eventInstances, {});
    for (auto& [name, entry] : all) entry.Release();
}

static void pause(EventInstanceCache* entry, const std::string& eventName, bool paused) {
    if (!entry) return;
    Logger::Log("eventName:" + eventName);
    if (entry->isProgrammerSound) entry->soundInfo.channel->paused = paused;
    else if (entry->instance) entry->instance->paused = paused;
}

void AudioManager::Pause(const std::string& eventName) { pause(find(eventName), eventName, true); }
void AudioManager::Resume(const std::string& eventName) { pause(find(eventName), eventName, false); }

void AudioManager::SetVolume(const std::string& eventName, float volume) {
    EventInstanceCache* entry = find(eventName);
    // Clips are left out; `onFrame` sets their volume from `musicVolume`.
    if (entry && entry->instance) entry->instance->volume = volume;
}

void AudioManager::SetParameter(const std::string& eventName, const std::string& parameterName, float parameterValue) {
    EventInstanceCache* entry = find(eventName);
    if (!entry || !entry->instance) return;
    guarded("a sound parameter", [&] { entry->instance->setParameter(parameterName, parameterValue); });
}

void AudioManager::SetPlayerMode(const std::string& eventName, PlayMode mode) {
    EventInstanceCache* entry = find(eventName);
    if (!entry) return;
    Logger::Log("eventName:{0}, mode:{1}", eventName, nameOf(mode));
    // `onFrame` reads the mode when the sound ends, so a change to `Single` lets the current pass
    // finish before the entry is removed.
    entry->mode = mode;
    if (entry->isProgrammerSound) entry->soundInfo.channel->loop = mode == PlayMode::Loop;
}

void AudioManager::SetSoundRange(const std::string& eventName, float min, float max) {
    // Generic, because channels and event instances are separate types that share these two field
    // names.
    auto set = [&](auto& sound) {
        sound.minDistance = min;
        sound.maxDistance = max;
    };
    EventInstanceCache* entry = find(eventName);
    if (entry && entry->isProgrammerSound) set(*entry->soundInfo.channel);
    else if (entry && entry->instance) set(*entry->instance);
}

void AudioManager::SetTimelinePosition(const std::string& eventName, int position) {
    EventInstanceCache* entry = find(eventName);
    if (entry && entry->isProgrammerSound) entry->soundInfo.channel->setTime(position / 1000.0);
    else if (entry && entry->instance) entry->instance->setTimelinePosition(position);
}

int AudioManager::GetPlayingTime(const std::string& eventName) {
    EventInstanceCache* entry = find(eventName);
    if (!entry) return -1;
    // Rounds rather than truncates: 0.0336 seconds is 33.6 and gives 34. An event without an
    // instance reports 0, which differs from the -1 for an unknown name.
    if (entry->isProgrammerSound) return int(std::round(entry->soundInfo.channel->time() * 1000));
    return entry->instance ? entry->instance->timelinePosition() : 0;
}

// Returns a copy, or an empty entry for an unknown name. Changing the copy's mode doesn't affect
// the map, but its instance and channel are the ones that play.
EventInstanceCache AudioManager::GetEventInstanceCache(const std::string& eventName) {
    EventInstanceCache* entry = find(eventName);
    return entry ? *entry : EventInstanceCache();
}

void AudioManager::place(const std::string& eventName, const SoundPlace& place) {
    EventInstanceCache* entry = find(eventName);
    if (entry && entry->isProgrammerSound) {
        // A channel takes only position and direction from the place; the velocity is used for
        // events alone.
        entry->soundInfo.channel->position = place.position;
        entry->soundInfo.channel->coneDirection = place.forward;
    } else if (entry && entry->instance) {
        entry->instance->place = place;
    }
}

void AudioManager::Set3DAttributes(const std::string& eventName, SceneObject& source) {
    place(eventName, SoundPlace::of(source));
}

void AudioManager::Set3DAttributes(const std::string& eventName, const Vector3& position) {
    // Replaces the whole place, so an earlier direction or velocity isn't kept.
    place(eventName, {position});
}

void AudioManager::Set3DAttributes(const std::string& eventName, SceneObject& source, const Vector3& velocity) {
    EventInstanceCache* entry = find(eventName);
    if (!entry || !entry->instance) return;
    entry->instance->place = SoundPlace::of(source);
    // Must follow the line above, which overwrites the whole place including its velocity.
    entry->instance->place.velocity = velocity;
}

void AudioManager::Set3DAttributes(const std::string& eventName, SceneObject& source, Component& rigidbody) {
    // Reads the velocity by member name, so the component's type needn't be known here.
    Set3DAttributes(eventName, source, Vector3(readMember(rigidbody, "velocity").vector()));
}

// --- speed

void AudioManager::SetPitch(const std::string& eventName, float speed) {
    EventInstanceCache* entry = find(eventName);
    if (!entry) return;
    // Written as a negation so that NaN, which fails every comparison, is refused along with zero
    // and negative speeds.
    if (!(speed > 0) || !isFinite(speed)) {
        Logger::LogError("Audio Sound addDSP failed: {0} is not a valid speed", speed);
        return;
    }
    // Stored before it is applied, because a waiting `setSpeedLater` reads it from the entry and
    // so picks up the latest value.
    entry->speed = speed;
    if (entry->isProgrammerSound) {
        setSpeed(*entry->soundInfo.group, speed);
    } else if (entry->instance && entry->instance->group()) {
        setSpeed(*entry->instance->group(), speed);
    } else if (entry->instance && speed != 1) {
        Logger::Log("Audio Sound getChannelGroup failed: NotStarted");
        start(setSpeedLater(eventName, entry->instance));
    }
}

// Changes the speed of a group. A pitch shift compensates the effect on the pitch.
void AudioManager::setSpeed(SoundGroup& group, float speed) {
    // Looks for a shift from an earlier change, so that repeated changes adjust one effect instead
    // of stacking several.
    Keep<PitchShift> shift;
    for (auto& effect : group.effects)
        if (auto* found = dynamic_cast<PitchShift*>(effect.get())) shift = found;
    group.pitch = speed;
    if (speed == 1) {
        if (shift) group.remove(*shift);
        return;
    }
    if (!shift) group.effects.push_back((shift = make<PitchShift>()).get());
    // At speed 2 the group's pitch doubles, and a shift of 0.5 brings it back to the original.
    shift->setPitch(1 / speed);
}

Routine AudioManager::setSpeedLater(std::string eventName, Ref<SoundInstance> instance) {
    for (;;) {
        co_await seconds(0.1);
        EventInstanceCache* entry = find(eventName);
        // Ends once the sound is gone or another instance plays under the same name, which must
        // not get this change.
        if (!instance || !entry || entry->instance != instance.get()) co_return;
        if (SoundGroup* group = instance->group()) {
            setSpeed(*group, entry->speed);
            co_return;
        }
    }
}

// --- buses

void AudioManager::SetBusVolume(const std::string& busName, float volume) { events().bus(busName).volume = volume; }
void AudioManager::SetVolumeByBus(const std::string& path, float volume) {
    SetBusVolume(path, volume);
    if (path == "bus:/Music") musicVolume = volume;
}

void AudioManager::SetVolumeByVCA(const std::string& path, float volume) {
    events().volumeGroup(path).volume = volume;
    // Shares one field with the bus method, so the last call wins for clips: 0.5 by bus and then
    // 0.8 here gives 0.8, not the product.
    if (path == "vca:/Music") musicVolume = volume;
}

void AudioManager::SetMuteByBus(const std::string& path, int on) {
    Logger::Log("path:" + path + ", on:" + std::to_string(on));
    if (path == "bus:/Music") {
        // Kept as a flag too, for a group that is created later.
        musicMute = on != 0;
        if (musicChannelGroup) musicChannelGroup->mute = musicMute;
    }
    events().bus(path).mute = on != 0;
}

// --- markers

void AudioManager::showMarker(Ref<SceneObject> source, const Vector3& position) {
    if (!showVisualizer || !audioVisualizer || visualizerCount < 1) return;
    // A changed count discards all markers and starts again at slot 0, which keeps the index in
    // range.
    if (visualizerPool.size() != size_t(visualizerCount)) {
        for (auto& old : visualizerPool)
            if (old) old->destroy();
        visualizerPool.assign(size_t(visualizerCount), nullptr);
        visualizerIndex = 0;
    }
    Ref<SceneObject>& marker = visualizerPool[size_t(visualizerIndex)];
    // Uses the slots in turn; with a count of 3 the order is 0, 1, 2, 0, so the oldest marker is
    // reused.
    visualizerIndex = (visualizerIndex + 1) % visualizerCount;
    Pose origin;
    if (!marker) marker = audioVisualizer->instantiate(world(), nullptr, &origin); // the last one's scene may be gone
    marker->setActive(true);
    marker->setPosition(position);
    // Must be set before the routine starts, which takes the current scale as its starting point.
    marker->setLocalScale(Vector3(0));
    start(growMarker(marker, source));
}

// Grows the marker to scale 3 within one second of world time, then hides it for reuse; after half
// a second the scale is 1.5. It follows the source while that exists, and otherwise stays where it
// is.
Routine AudioManager::growMarker(Ref<SceneObject> marker, Ref<SceneObject> source) {
    const double begun = world().clock.time;
    const Vector3 first = marker->localScale();
    for (double passed = 0; passed < 1; passed = world().clock.time - begun) {
        marker->setLocalScale(lerp(first, Vector3(3), float(passed)));
        if (source) marker->setPosition(source->position());
        co_await nextFrame();
        // The marker may have been destroyed during the wait, for example by a changed count.
        if (!marker) co_return;
    }
    marker->setActive(false);
}

// --- description

static Ref<engine::AudioListener> listener() { return *AudioManager::AudioListener; }
static void setListener(Ref<engine::AudioListener> to) { *AudioManager::AudioListener = to; }
// Adapts a bool to the int parameter; it is described under the same name, next to the int form.
static void muteByFlag(AudioManager& manager, const std::string& path, bool on) { manager.SetMuteByBus(path, on); }

DESCRIBE_ENUM(AudioManager::PlayMode, Single, Loop);
DESCRIBE(SoundInfo, Record) { FIELDS(sound, channel, group); }
DESCRIBE(EventInstanceCache, Record) {
    FIELDS(isProgrammerSound, instance, soundInfo, mode);
    METHODS(Release);
}
DESCRIBE(AudioManager, Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    property<listener, setListener>("AudioListener");
    FIELDS(EventName, bankAddressablePaths, musicVolume, musicMute, showVisualizer, audioVisualizer, visualizerCount);

    METHODS(SetAudioListener, Startup, StartupTask, isBankLoaded);
    // Method pointers carry no default arguments, so they are repeated here and must match the
    // header.
    method<&Self::LoadBank>("LoadBank").defaults(nullptr);
    method<&Self::LoadBanksync>("LoadBanksync").defaults(nullptr);
    method<&Self::LoadAllBank>("LoadAllBank").defaults(nullptr);
    method<&Self::LoadTimingMapAndBack>("LoadTimingMapAndBack").defaults(nullptr);
    method<&Self::Play>("Play").defaults(nullptr, int(AudioPlayMode::Loop));
    method<&Self::SetTimelinePositionAndPlay>("SetTimelinePositionAndPlay").defaults(nullptr, int(AudioPlayMode::Loop));
    method<&Self::PlayAtPosition>("PlayAtPosition").defaults(int(AudioPlayMode::Loop));
    method<&Self::PlayAudioClip>("PlayAudioClip").defaults(nullptr, int(AudioPlayMode::Loop));
    METHODS(GetMusicLength);
    method<&Self::Stop>("Stop").defaults(1);
    METHODS(StopAllEvents, Pause, Resume, SetPitch, SetVolume, SetParameter, SetPlayerMode, SetSoundRange,
            SetTimelinePosition, GetPlayingTime, GetEventInstanceCache);
    // `Args` selects one overload by its parameter types, as the name alone would be ambiguous.
    method<Args<const std::string&, SceneObject&>::of(&Self::Set3DAttributes)>("Set3DAttributes");
    method<Args<const std::string&, const Vector3&>::of(&Self::Set3DAttributes)>("Set3DAttributes");
    method<Args<const std::string&, SceneObject&, const Vector3&>::of(&Self::Set3DAttributes)>("Set3DAttributes");
    method<Args<const std::string&, SceneObject&, Component&>::of(&Self::Set3DAttributes)>("Set3DAttributes");
    METHODS(SetVolumeByBus, SetVolumeByVCA, SetMuteByBus);
    extension<muteByFlag>("SetMuteByBus");
    METHODS(SetBusVolume);
    method<Args<SceneObject&>::of(&Self::ShowPosition)>("ShowPosition");
    method<Args<const Vector3&>::of(&Self::ShowPosition)>("ShowPosition");
}
