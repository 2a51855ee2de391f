#include "game/mechanisms/collision_sound.h"

#include "game/base/layers.h"
#include "game/sound/audio_manager.h"

using namespace engine;

static constexpr const char* bank = "bank:/items/common";

// Plays the sound with a separate voice at the position, so that two props that land together are both heard.
static void play(const std::string& sound, const Vector3& position, float volume = 1) {
    AudioManager::Instance().LoadBank(bank, [=] {
        auto voice = World::current().part<SoundEvents>().create(sound);
        voice->place.position = position;
        voice->volume = volume;
        voice->start();
        voice->release();
    });
}

void CollisionSound::onStart() {
    if (!col) col = object().get<Collider>();
    grab = object().get<Hestan::Grabbable>();
    startTime = world().clock.time;
    // Reading the length loads the sound; otherwise the first prop that lands would have to wait for it.
    if (AudioManager::Exists() && AudioManager::Instance().isBankLoaded(bank))
        world().part<SoundEvents>().event(DropSound).length();
}

void CollisionSound::onContactBegin(const Contact& contact) {
    bool isSettling = world().clock.time - startTime < 0.2;
    if (isSettling || !col || !col->isEnabled() || !contact.object || contact.object->layer() != layers::surface)
        return;
    // Only the speed towards the surface counts: a ball that rolls from one board to the next doesn't land.
    float speed = contact.points.empty() ? length(contact.relativeVelocity)
                                         : std::abs(dot(contact.relativeVelocity, contact.points[0].normal));
    bool isHeld = grab && grab->BeingHeld;
    if ((speed <= 0.1f && !isHeld) || RecentlyPlayedSound) return;
    // An item that trembles, or that a hand presses against a surface, loses contact for short moments; those are no
    // landings.
    if (world().clock.time - lastTouch < 0.12 && speed < 0.5f) return;
    LastRelativeVelocity = speed;
    constexpr float loudSpeed = 2; // metres per second, after a fall of 20 cm
    play(DropSound, object().position(), clamp(speed / loudSpeed, 0.15f, 1));
    RecentlyPlayedSound = true;
    callAfter(0.1f, [this] { RecentlyPlayedSound = false; });
}

void CollisionSound::PlayBreakVoice() { play("event:/items/water_bottel/break", object().position()); }

void CollisionSound::onContactEnd(const Contact& contact) {
    if (contact.object && contact.object->layer() == layers::surface) lastTouch = world().clock.time;
}

DESCRIBE(CollisionSound, Component) {
    field<&Self::startTime>("startTime").isStored = false;
    FIELDS(col, grab, DropSound);
    field<&Self::RecentlyPlayedSound>("RecentlyPlayedSound").isStored = false;
    field<&Self::LastRelativeVelocity>("LastRelativeVelocity").isStored = false;
    METHODS(PlayBreakVoice);
}
