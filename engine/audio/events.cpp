/*
 * Turns the event definitions in sound banks into playing channels. `loadBank` registers buses,
 * volume groups and descriptions by path, and `create` makes an instance from a description. Calls
 * on an instance mostly just record what is wanted; `SoundEvents::update`, once per frame before
 * the mix or through `flush`, starts channels, moves parameters and fades, and copies the results
 * to the channels. `SoundEvents` keeps every instance in a list until it is released and has
 * stopped, its bank is unloaded, or a script destroys it.
 */
#include "engine/audio/events.h"

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/reflect/json.h"
#include "engine/scene/lists.h"

namespace engine {

struct SoundBank { // the contents of a bank's file
    std::vector<std::string> buses;
    std::map<std::string, std::vector<std::string>> volumeGroups;
    std::map<std::string, SoundEvent> events;
};

// --- descriptions

void SoundDescription::load() {
    // A script may have destroyed a clip.
    bool isComplete = std::all_of(clips.begin(), clips.end(), [](auto& clip) { return bool(clip); });
    // Loads again if even one clip is gone. The result has one entry for each address, since a
    // failed load adds 0.1 s of silence.
    if (!clips.empty() && isComplete) return;
    std::vector<Keep<AudioClip>> loaded;
    for (auto& address : event.clips) {
        Keep<AudioClip> clip;
        guarded(path, [&] { clip = content().load<AudioClip>(address); });
        // Silence replaces a missing clip.
        loaded.push_back(clip ? clip : AudioClip::make(address, std::vector<float>(4800), 1, 48000));
    }
    clips = std::move(loaded);
}
int SoundDescription::length() {
    load();
    float longest = 0;
    // A higher pitch shortens a clip: 3 s at pitch 1.5 last 2 s, so 2000 ms. Random pitch and
    // parameter curves are not counted.
    for (auto& clip : clips) longest = std::max(longest, clip->length() / event.pitch);
    return int(std::round(longest * 1000));
}

// --- instances

void SoundInstance::start() {
    // Only a request; the next `update` calls `begin`, which creates the channel. Until then
    // `state` is Starting, so `release` right after `start` doesn't destroy the instance before it
    // is heard.
    starting = true;
    fading = false;
}
void SoundInstance::stop(StopMode mode) {
    // Cancels a start that is still waiting, so a start and stop within one frame make no sound.
    starting = false;
    if (!channel) return;
    if (mode == StopMode::AllowFadeOut && channel->isPlaying() && !paused) fading = true;
    else channel->stop();
}
void SoundInstance::release() { released = true; }

PlaybackState SoundInstance::state() const {
    if (starting) return PlaybackState::Starting;
    if (!channel || !channel->isPlaying()) return PlaybackState::Stopped;
    return fading ? PlaybackState::Stopping : PlaybackState::Playing;
}
int SoundInstance::timelinePosition() const {
    // While a restart waits, the channel is still that of the previous sound, so its time would be
    // wrong.
    return starting || !channel ? startAt : int(std::round(channel->time() * 1000));
}
void SoundInstance::setTimelinePosition(int ms) {
    startAt = std::max(0, ms);
    if (channel && channel->isPlaying()) channel->setTime(startAt / 1000.0);
}

void SoundInstance::setParameter(const std::string& name, float value, bool atOnce) {
    auto found = parameters.find(name);
    if (found == parameters.end()) throw Error("{0} has no parameter {1}", theDescription->path, name);
    // `create` fills `parameters` from this same map, so a name found above is found here too.
    const SoundParameter& known = theDescription->event.parameters.at(name);
    found->second.goal = clamp(value, known.from, known.to);
    if (atOnce || known.speed <= 0) found->second.value = found->second.goal;
}
float SoundInstance::parameter(const std::string& name) const {
    auto found = parameters.find(name);
    if (found == parameters.end()) throw Error("{0} has no parameter {1}", theDescription->path, name);
    return found->second.value;
}

void SoundInstance::begin(SoundEvents& events) {
    SoundDescription& d = *theDescription;
    starting = false; // reset it first; otherwise a start that fails would be repeated in each frame
    d.load();
    int count = int(d.clips.size()), next = 0;
    if (count > 1) { // choose any clip except the one played last
        // With three clips and `last` at 1, the offsets 1 and 2 lead to clips 2 and 0. An offset
        // of 0 would repeat the clip.
        next = d.last < 0 ? chance().range(0, count) : (d.last + chance().range(1, count)) % count;
        d.last = next;
    }
    if (!theGroup) {
        theGroup = make<SoundGroup>();
        theGroup->name = d.path;
        theGroup->parent = &events.bus(d.event.bus);
    }
    if (channel) channel->stop(); // a restart replaces the current sound
    channel = make<SoundChannel>(*d.clips[size_t(next)], theGroup.get());
    channel->loop = d.event.loop;
    channel->spatialBlend = d.event.is3D;
    // Resets `startAt`, so a later restart begins at 0 unless a new position is set.
    channel->setTime(std::exchange(startAt, 0) / 1000.0);
    randomVolume = 1 + chance().range(-1.0f, 1.0f) * d.event.volumeChance;
    randomPitch = 1 + chance().range(-1.0f, 1.0f) * d.event.pitchChance;
    fade = 1;
    events.audio.play(*channel);
}

// Expects points in ascending order of x. Outside their range the first or last factor holds, and
// an empty curve changes nothing. Between (0, 0) and (1, 0.5), a value of 0.5 gives 0.25. The
// interpolation never divides by zero, since `at` is already known to be above the previous point.
static float curveAt(const std::vector<Vector2>& points, float at) {
    if (points.empty()) return 1;
    if (at <= points.front().x) return points.front().y;
    for (size_t i = 1; i < points.size(); ++i)
        if (at <= points[i].x) return lerp(points[i - 1].y, points[i].y, inverseLerp(points[i - 1].x, points[i].x, at));
    return points.back().y;
}

void SoundInstance::update(SoundEvents& events, float seconds) {
    if (starting) begin(events);
    if (!channel) return;
    const SoundEvent& event = theDescription->event;
    float timeScale = events.world.clock.scale;
    float loudness = event.volume * volume * randomVolume, speed = event.pitch * randomPitch;
    // A pitch set on the instance replaces the time scale, even if it is 0; the event's own pitch
    // and its random factor still apply.
    speed *= pitch.value_or(event.is3D && timeScale > 0 ? timeScale : 1);
    for (auto& [name, p] : parameters) {
        const SoundParameter& known = event.parameters.at(name);
        p.value = known.speed > 0 ? moveTowards(p.value, p.goal, known.speed * seconds) : p.goal;
        loudness *= curveAt(known.volume, p.value);
        speed *= curveAt(known.pitch, p.value);
    }
    // With a `fadeOut` of 0.3 s, a frame of 0.1 s takes away a third. `flush` passes 0 seconds and
    // so doesn't advance a fade, but a `fadeOut` of 0 ends the sound even then.
    if (fading) fade = event.fadeOut > 0 ? fade - seconds / event.fadeOut : 0;
    if (fade <= 0) {
        channel->stop();
        fading = false;
    }
    channel->volume = loudness * std::max(0.0f, fade);
    channel->pitch = speed;
    channel->paused = paused;
    channel->position = place.position;
    channel->velocity = place.velocity;
    channel->coneDirection = place.forward;
    channel->minDistance = minDistance;
    channel->maxDistance = maxDistance;
}

// --- banks

SoundEvents::SoundEvents(World& world) : world(world), audio(world.part<Audio>()) {
    buses["bus:/"] = &audio.master();
    addBus(effects);
    // Unscaled time lets fades and parameters go on while the game is paused or slowed down.
    world.at(
        Stage::Sound, [this, &world] { update(world.clock.unscaledFrameTime); }, -1); // before `Audio` mixes
}

void SoundEvents::addBus(const std::string& path) {
    if (!path.starts_with("bus:/")) throw Error("a bus is named \"bus:/Music\", not \"{0}\"", path);
    if (buses.contains(path)) return;
    // Parents come first: "bus:/Music/Drums" needs "bus:/Music", whose own parent is "bus:/". The
    // recursion ends at a bus that exists, at the latest the master.
    std::string above = path.substr(0, path.rfind('/'));
    if (above == "bus:") above = "bus:/";
    addBus(above);
    auto bus = make<SoundGroup>();
    bus->name = path;
    bus->parent = buses.at(above);
    buses[path] = bus;
}

static void check(const std::string& path, const SoundEvent& event) {
    if (!path.starts_with("event:/")) throw Error("an event is named \"event:/ui/click\", not \"{0}\"", path);
    if (event.clips.empty()) throw Error("{0} has no clips", path);
    // Written this way to reject NaN as well. `length` divides by the pitch.
    if (!(event.pitch > 0)) throw Error("{0} has a pitch of {1}", path, event.pitch);
}

void SoundEvents::loadBank(const Bytes& bytes, const std::string& name) {
    if (banks.contains(name)) return;
    SoundBank bank;
    JsonReader reader;
    reader.file = name;
    reader.readFields(classOf<SoundBank>(), &bank,
                      parseJson({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, name));
    // Checks the events before anything is registered, so a bad event leaves the maps unchanged.
    // Its bus may come from an earlier bank or from this one's list.
    for (auto& [path, event] : bank.events) {
        check(path, event);
        if (!buses.contains(event.bus) &&
            std::find(bank.buses.begin(), bank.buses.end(), event.bus) == bank.buses.end())
            throw Error("{0}: {1} uses the bus {2}, which no loaded bank has", name, path, event.bus);
    }

    for (auto& path : bank.buses) addBus(path);
    for (auto& [path, members] : bank.volumeGroups) {
        // Banks that name the same volume group share it, and each adds its buses.
        auto& group = volumeGroups[path];
        if (!group) group = make<VolumeGroup>();
        for (auto& member : members) {
            addBus(member);
            auto& bus = buses.at(member);
            // A bus listed twice in a group would have the group's volume applied twice in
            // `update`.
            addOnce(group->buses, bus);
        }
    }
    for (auto& [path, event] : bank.events) {
        auto description = make<SoundDescription>();
        description->path = path;
        description->event = std::move(event);
        // The newest bank wins the path. An older description stays in its own bank's list, where
        // `unloadBank` can find it again.
        events[path] = description;
        banks[name].push_back(description);
    }
    // Creates the entry even for a bank without events, so `hasBank` knows it.
    banks[name];
}

void SoundEvents::unloadBank(const std::string& name) {
    // Takes the bank out of the map first, so the search for a replacement below can't find its
    // own descriptions.
    auto bank = banks.extract(name);
    if (!bank) return;
    for (auto& description : bank.mapped()) {
        std::erase_if(instances, [&](auto& instance) {
            if (!instance) return true; // destroyed by a script
            if (instance->theDescription != description) return false;
            // A fade would need further updates, which the instance no longer gets once it leaves
            // the list.
            instance->stop(StopMode::Immediate);
            instance->destroy();
            return true;
        });
        auto found = events.find(description->path);
        // Another bank has taken over this path, so its event stays.
        if (found == events.end() || found->second != description) continue;
        events.erase(found);
        for (auto& [other, descriptions] : banks) // another bank may have the same event
            for (auto& same : descriptions)
                if (same->path == description->path) events[same->path] = same;
    }
}

template <class T> static T& find(const std::map<std::string, Keep<T>>& all, const std::string& path) {
    auto found = all.find(path);
    if (found == all.end()) throw Error("no sound bank has {0}", path);
    return *found->second;
}
SoundDescription& SoundEvents::event(const std::string& path) const { return find(events, path); }
SoundGroup& SoundEvents::bus(const std::string& path) const { return find(buses, path); }
VolumeGroup& SoundEvents::volumeGroup(const std::string& path) const { return find(volumeGroups, path); }

Keep<SoundInstance> SoundEvents::create(const std::string& path) {
    SoundDescription& description = event(path);
    // Loads the clips now rather than at the start of the sound; `begin` checks them again, as
    // they may be destroyed in between.
    description.load();
    auto instance = make<SoundInstance>();
    instance->theDescription = &description;
    instance->minDistance = description.event.minDistance;
    instance->maxDistance = description.event.maxDistance;
    for (auto& [name, parameter] : description.event.parameters)
        instance->parameters[name] = {parameter.value, parameter.value};
    instances.push_back(instance);
    return instance;
}

void SoundEvents::update(float seconds) {
    // Recomputed from 1 in each update, so factors don't pile up over time. A bus in two groups at
    // 0.5 gets 0.25.
    for (auto& [path, bus] : buses) bus->trim = 1;
    for (auto& [path, group] : volumeGroups)
        for (auto& bus : group->buses) bus->trim *= group->volume;
    std::erase_if(instances, [](auto& instance) { return !instance; }); // destroyed by a script
    for (auto& instance : instances) guarded("a sound event", [&] { instance->update(*this, seconds); });
    std::erase_if(instances, [](auto& instance) {
        // An instance that was released but never started counts as stopped and is destroyed here
        // too.
        if (!instance->released || instance->state() != PlaybackState::Stopped) return false;
        instance->destroy();
        return true;
    });
}

}

DESCRIBE_ENUM(engine::StopMode, AllowFadeOut, Immediate);
DESCRIBE_ENUM(engine::PlaybackState, Playing, Sustaining, Stopped, Starting, Stopping);
DESCRIBE(engine::SoundParameter, engine::Record) { FIELDS(from, to, value, speed, volume, pitch); }
// The JSON reader fills events through this description, so these names are the keys in a bank's
// file.
DESCRIBE(engine::SoundEvent, engine::Record) {
    FIELDS(clips, bus, volume, pitch, volumeChance, pitchChance, is3D, loop, minDistance, maxDistance, fadeOut,
           parameters);
}
DESCRIBE(engine::SoundBank, engine::Record) { FIELDS(buses, volumeGroups, events); }
DESCRIBE(engine::SoundInstance, engine::Object) {
    FIELDS(paused, volume);
    PROPERTIES(state);
    property<&Self::timelinePosition, &Self::setTimelinePosition>("timelinePosition");
    method<&Self::start>("Start");
    method<&Self::stop>("Stop").defaults(int(engine::StopMode::AllowFadeOut));
    method<&Self::release>("Release");
    method<&Self::setParameter>("SetParameter").defaults(false);
    method<&Self::parameter>("GetParameter");
}
