#include "game/mechanisms/collision_sound.h"

#include "game/base/layers.h"
#include "game/sound/audio_manager.h"

using namespace engine;

static constexpr const char *bank = "bank:/items/common", *drop = "event:/items/water_bottel/drop";

// Each with a voice of its own, where the thing is now: two that fall are heard as two.
static void play(const char* sound, const Vector3& place) {
    AudioManager::Instance().LoadBank(bank, [=] {
        auto voice = World::current().part<SoundEvents>().create(sound);
        voice->place.position = place;
        voice->start();
        voice->release();
    });
}

void CollisionSound::onStart() {
    if (!col) col = object().get<Collider>();
    grab = object().get<Hestan::Grabbable>();
    startTime = world().clock.time;
    // Whoever asks for its length has it read: else the first thing to fall would wait for that.
    if (AudioManager::Exists() && AudioManager::Instance().isBankLoaded(bank))
        world().part<SoundEvents>().event(drop).length();
}
void CollisionSound::onContactBegin(const Contact& contact) {
    bool isSettling = world().clock.time - startTime < 0.2;
    if (isSettling || !col || !col->isEnabled() || !contact.object || contact.object->layer() != layers::surface)
        return;
    // Towards the surface: a ball that rolls from one board to the next does not land there.
    float speed = contact.points.empty() ? length(contact.relativeVelocity)
                                         : std::abs(dot(contact.relativeVelocity, contact.points[0].normal));
    double away = world().clock.time - lastTouch; // a hand that presses a thing against a table lets it bounce there
    bool isLanding = grab && grab->BeingHeld ? away >= (speed > 0.1f ? 0.12 : 0.25) : speed > 0.1f;
    if (!isLanding || RecentlyPlayedSound) return;
    LastRelativeVelocity = speed;
    play(drop, object().position());
    RecentlyPlayedSound = true;
    callAfter(0.1f, [this] { RecentlyPlayedSound = false; });
}
void CollisionSound::PlayBreakVoice() { play("event:/items/water_bottel/break", object().position()); }

void CollisionSound::onContactEnd(const Contact& contact) {
    if (contact.object && contact.object->layer() == layers::surface) lastTouch = world().clock.time;
}

DESCRIBE(CollisionSound, Component) {
    field<&Self::startTime>("startTime").isStored = false;
    field<&Self::col>("col");
    field<&Self::grab>("grab");
    field<&Self::RecentlyPlayedSound>("RecentlyPlayedSound").isStored = false;
    field<&Self::LastRelativeVelocity>("LastRelativeVelocity").isStored = false;
    method<&Self::PlayBreakVoice>("PlayBreakVoice");
}
