/*
 * Measures how fast an object strikes the patient and raises an event for blows that are fast
 * enough. Each physics step stores the body's velocity, and a new contact picks the best available
 * speed: the holding hand's, the tracker's, or the stored one. Contacts while nobody holds the
 * object also mark the time of the last touch, which blanks the stored speed for a moment.
 */
#include "game/patient/hit_collision_reaction.h"

#include "engine/content/content.h"
#include "game/grab/grabber.h"

using namespace engine;

void HitCollisionReaction::onStart() {
    body = object().get<Body>();
    if (!body) logError("{0} needs a rigid body to hit the patient", object().name());
    grab = object().get<Hestan::Grabbable>();
    findConfig();
}

// Also called on each contact that gets that far, so a configuration that was missing at the start
// is still picked up later.
bool HitCollisionReaction::findConfig() {
    constexpr auto address = "resources/Config/HitCollisionReactionConfig.json";
    if (!config && content().has(address)) config = content().load<HitCollisionReactionConfig>(address);
    if (!config) logError("未能加载默认的碰撞反应配置，请确保目录下有 Config/HitCollisionReactionConfig 文件。");
    return bool(config);
}

void HitCollisionReaction::onStep() {
    if (body) velocityBeforeStep = body->velocity();
}

void HitCollisionReaction::onFrame() {
    if (cooling > 0) cooling -= world().clock.frameTime;
}

Vector3 HitCollisionReaction::velocity() const {
    Hestan::Grabber* hand = BeingHeld() ? grab->GetPrimaryGrabber() : nullptr;
    if (hand) return hand->GetGrabberAveragedVelocity();
    if (velocityTracker) return velocityTracker->GetWeightedVelocity();
    // Shortly after a touch, the speed comes from the patient and doesn't count: an item that a walking patient kicks
    // may hit the other foot, and a hand that slips off one limb jumps onto the next.
    constexpr float kickTime = 1, slipTime = 0.1f; // seconds
    return world().clock.time - lastTouch < (grab ? kickTime : slipTime) ? Vector3(0) : velocityBeforeStep;
}

void HitCollisionReaction::touch() {
    if (!BeingHeld()) lastTouch = world().clock.time;
}

bool HitCollisionReaction::isPatient(const Contact& contact) const {
    // Tests the layer's bit in the mask: for layer 3 and mask 8, 8 >> 3 & 1 is 1.
    return contact.object && ragdollLayer >> contact.object->layer() & 1;
}

void HitCollisionReaction::onContactStay(const Contact& contact) {
    if (isPatient(contact)) touch();
}

void HitCollisionReaction::onContactBegin(const Contact& contact) {
    if (!body || !isPatient(contact)) return;
    Vector3 measured = velocity(); // before this contact counts as a touch
    touch();
    if (cooling > 0) return;
    // Set even for contacts that turn out too slow to report.
    relativeVelocity = measured;
    if (!findConfig()) return;
    float speed = length(relativeVelocity);
    if (speed < config->soundVelocityThread) return;
    // A NaN speed gets past the threshold above because comparisons with NaN are false, so it has
    // to be caught here, before it starts the cooldown or reaches the listeners.
    if (!isFinite(relativeVelocity))
        return logError(
            "HitCollisionReaction OnCollisionEnter relativeVelocity contains NaN or Infinity. relativeVelocity:{0}",
            relativeVelocity);
    cooling = config->coolTime;
    if (!contact.body)
        return logWarning("{0} hit {1}, which has no rigid body", object().name(), contact.object->name());
    // With a maximum of 6, a 2 kg object at 9 m/s counts as 6 * 2 = 12 at scale 1. The cap affects
    // only the force; the direction and the real-hit test below use the full speed, the latter
    // from 0.75 m/s by default.
    forceMagnitude = std::min(speed, config->maxVelocity) * body->mass() * forceScale;
    Vector3 point = contact.points.empty() ? object().position() : contact.points[0].position;
    onHitReactionCallback.raise(forceMagnitude, contact.collider.get(), point, relativeVelocity / speed,
                                speed >= 0.5f * config->velocityThread);
}

DESCRIBE(HitCollisionReactionConfig, Asset) { FIELDS(velocityThread, soundVelocityThread, maxVelocity, coolTime); }
DESCRIBE(HitCollisionReaction, Component) {
    FIELDS(ragdollLayer, forceScale, config, velocityTracker);
    EVENTS(onHitReactionCallback);
}
