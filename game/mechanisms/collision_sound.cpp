#include "game/mechanisms/collision_sound.h"

#include "game/sound/audio_manager.h"

using namespace engine;

[[maybe_unused]] static const bool named = (Layers::setName(CollisionSound::soundingLayer, "Surface"), true);

static void play(const char* sound) {
    AudioManager::Instance().LoadBank("bank:/items/common", [sound] {
        AudioManager::Instance().Play(sound, nullptr, AudioManager::PlayMode::Single);
    });
}

void CollisionSound::onStart() {
    if (!col) col = object().get<Collider>();
    grab = object().get<Hestan::Grabbable>();
    startTime = float(world().clock.time);
}
void CollisionSound::onContactBegin(const Contact& contact) {
    bool isSettling = world().clock.time - startTime < 0.2;
    if (isSettling || !col || !col->isEnabled() || !contact.object || contact.object->layer() != soundingLayer) return;
    float speed = length(contact.relativeVelocity);
    bool isHeld = grab && grab->BeingHeld;
    if ((speed <= 0.1f && !isHeld) || RecentlyPlayedSound) return;
    LastRelativeVelocity = speed;
    play("event:/items/water_bottel/drop");
    RecentlyPlayedSound = true;
    callAfter(0.1f, [this] { RecentlyPlayedSound = false; });
}
void CollisionSound::PlayBreakVoice() { play("event:/items/water_bottel/break"); }

DESCRIBE(CollisionSound, Component) {
    field<&Self::startTime>("startTime").isStored = false;
    field<&Self::col>("col");
    field<&Self::grab>("grab");
    field<&Self::RecentlyPlayedSound>("RecentlyPlayedSound").isStored = false;
    field<&Self::LastRelativeVelocity>("LastRelativeVelocity").isStored = false;
    method<&Self::PlayBreakVoice>("PlayBreakVoice");
}
