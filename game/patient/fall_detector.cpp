/*
 * Decides when a patient under treatment has fallen, and turns blows from hands or grabbable
 * objects into a release or a push of the body. FallDetector does nothing until StartTreat, then
 * runs three timers per frame: lying, far away and flying. The first to reach its limit ends in
 * fall(), after which detection rests until OnRecoverBalance. ColliderController feeds the flying
 * timer by setting `flying` on the detector after a push, and resets the detector when it is
 * enabled.
 */
#include "game/patient/fall_detector.h"

#include "game/base/layers.h"
#include "game/scripts/game_utility.h"

using namespace engine;

// --- falls

void FallDetector::onStart() { ground = world().find("Ground"); }
void FallDetector::StartTreat(const Vector3& position) {
    treatPosition = position;
    startTreat = true;
}

// `startTreat` stays set, so detection goes on at once with empty timers. The body must stop being
// kinematic here because fall() froze it.
void FallDetector::OnRecoverBalance() {
    currentFallLast = currentFarawayLast = currentFlyLast = 0;
    fallen = flying = false;
    if (rb) rb->setKinematic(false);
}

void FallDetector::touch(const Collider& other, bool touches) {
    if (other.object().name() == "Ground") touchGround = touches;
    else if (other.object().name() == "Cube (21)") touchChair = touches;
}

// The lying and far-away timers add up only over consecutive frames: one frame upright, or back
// within range, sets that timer to 0. With the defaults, a patient tilted by 70 degrees on the
// ground falls after 1.5 seconds, while one tilted by 50 degrees doesn't, however long the contact
// lasts.
void FallDetector::onFrame() {
    if (!startTreat || fallen) return;
    float passed = world().clock.frameTime;
    Vector3 here = object().position(), away = here - treatPosition;
    // Without a ground object the height test can't pass at the default `realHeight`, so only the
    // trigger contacts can tell that the patient is down.
    currentHeight = ground ? std::abs(here.y - ground->position().y) : 999;
    bool isDown = touchGround || touchChair || currentHeight < realHeight;
    if (isDown) currentAngle = angle(object().up(), up);
    bool lies = isDown && currentAngle >= fallAngle;
    currentFallLast = lies ? currentFallLast + passed : 0;
    currentDistance = std::hypot(away.x, away.z);
    bool isFar = currentDistance >= returnToTreatDistance;
    currentFarawayLast = isFar ? currentFarawayLast + passed : 0;
    // Lying or being far away restarts the flight time, so the slower flight limit doesn't cut in
    // while one of the other two timers is running.
    if (lies || isFar) currentFlyLast = 0;
    if (currentFallLast >= fallLast || currentFarawayLast >= farawayLast) return fall();
    constexpr float maxFlight = 3; // seconds
    currentFlyLast = flying ? currentFlyLast + passed : 0;
    if (currentFlyLast >= maxFlight) fall();
}

// `fallen` stops onFrame from getting here again. The first knot of the spline is moved under the
// patient before "fall" is set, so whatever reacts to the variable finds the path starting at the
// right place.
void FallDetector::fall() {
    fallen = true;
    if (rb) rb->setKinematic(true);
    if (!enc) return;
    Vector3 here = object().position();
    GameUtility::ModifyKnotPosition(enc->GetBlackboardVariable<SplineContainer*>("splineContainer"), 0,
                                    {here.x, 0, here.z});
    enc->SetBlackboardVariable("fall", true);
}

// --- blows

void ColliderController::onCreate() {
    if (!rigidbody) rigidbody = object().get<Body>();
    if (!footTransform) footTransform = GameUtility::RecursiveSearchChildren(&object(), "Foot");
    if (!groundTransform) groundTransform = world().find("Ground");
    // Kept before a blow can clear the constraints, because onEnable restores them from here.
    if (rigidbody) originConstraints = rigidbody->constraints();
    if (!groundTransform) return logError("No ground found");
    auto hand = [&](const char* name) -> HitCollisionReaction* {
        Transform* found = world().find(name);
        return found ? found->get<HitCollisionReaction>() : nullptr;
    };
    leftHand = hand("leftphysichand");
    rightHand = hand("rightphysichand");
}

// A ragdoll patient is hit at the limbs, which report their contacts here.
void ColliderController::onStart() {
    ragdoll = PatientRagdoll::of(object());
    if (ragdoll) ragdoll->onTouched.add(*this, [this](const Contact& contact) { onContactBegin(contact); });
}

void ColliderController::onStep() {
    if (rigidbody) velocityBeforeStep = rigidbody->velocity();
}

// The value may run far below zero; onContactBegin only tests whether it is still positive.
void ColliderController::onFrame() { coolTime -= world().clock.frameTime; }

// Climbs from the touched object to the nearest one tagged "Hand", since a finger may be what
// touches. Otherwise only an object that is itself on the grabbable layer counts. An empty result
// means that the contact is no blow.
ColliderController::Hitter ColliderController::hitterOf(Transform& touching) const {
    for (Transform* object = &touching; object; object = object->parent()) {
        if (object->tag() != "Hand") continue;
        auto& hand = object->name() == "rightphysichand" ? rightHand : leftHand;
        return {object->get<Body>(), hand ? hand->velocityTracker.get() : nullptr};
    }
    if (touching.layer() != layers::grabbable) return {};
    return {touching.get<Body>(), touching.get<Hestan::VelocityTracker>()};
}

void ColliderController::onContactBegin(const Contact& contact) {
    if (!isActive() || coolTime > 0 || !rigidbody || !contact.object) return;
    Hitter hitter = hitterOf(*contact.object);
    if (!hitter.body) return;
    lastHitObject = contact.object;
    // The speed before the impact, because the impact has already slowed the object.
    Vector3 velocity =
        hitter.tracker ? hitter.tracker->GetWeightedVelocity() : contact.relativeVelocity + velocityBeforeStep;
    // With the default scale, 5 kg at 8 m/s gives 8 * 5 * 0.5 = 20, just enough to release the
    // body; at 16 m/s it gives 40 and also pushes. Weaker contacts are still recorded in
    // `lastHitForce`, but don't start the cooldown.
    lastHitForce = length(velocity) * hitter.body->mass() * forceScale;
    if (lastHitForce < KnockdownThread) return;
    rigidbody->setConstraints(Freeze::None);
    if (ragdoll) ragdoll->fall();
    coolTime = strikeInterval;
    if (lastHitForce >= velocityThread)
        push(velocity, contact.points.empty() ? object().position() : contact.points[0].position);
}

void ColliderController::push(const Vector3& velocity, const Vector3& point) {
    Vector3 force = normalized(velocity) * (rigidbody->mass() * lastHitForce * StrikeSpeedScale);
    // This must come before the cap: a NaN length fails the comparison, and scaling an infinite
    // force gives NaN, so either would reach the physics body.
    if (!isFinite(force)) return logError("force is NaN or Infinity, force is {0}, velocity is {1}", force, velocity);
    // VelocityChange ignores mass, so the cap is a speed. A 60 kg body hit with 40 gets 60 * 40 *
    // 0.5 = 1200, which the default cap cuts to 2 m/s. From here on `lastHitForce` holds that
    // speed and no longer the momentum.
    if (length(force) > maxForce) force *= maxForce / length(force);
    lastHitForce = length(force);
    rigidbody->addForceAt(force, point, ForceMode::VelocityChange);
    flying = true;
    if (fallDetector) fallDetector->flying = true;
}

void ColliderController::onEnable() {
    if (fallDetector) fallDetector->OnRecoverBalance();
    flying = false;
    if (rigidbody) rigidbody->setConstraints(originConstraints);
    standUp();
}

void ColliderController::standUp() {
    if (!footTransform || !groundTransform) return;
    // Example: a foot 0.2 m above the ground with a target of 0.487 lifts the whole object by
    // 0.287 m; a foot that is too high lowers it.
    float height = footTransform->position().y - groundTransform->position().y;
    object().setPosition(object().position() + up * (footTouchGroundDistance - height));
}

void IgnoreInnerHelper::onCreate() {
    auto colliders = object().allInChildren<Collider>();
    logInfo("IgnoreInnerHelper {0}", colliders.size());
    // Starting at i + 1 visits each pair once and never pairs a collider with itself: 4 colliders
    // make 6 pairs.
    for (size_t i = 0; i < colliders.size(); ++i)
        for (size_t k = i + 1; k < colliders.size(); ++k) colliders[i]->ignore(*colliders[k]);
}

DESCRIBE(FallDetector, Component) {
    FIELDS(enc, rb, ground, realHeight, fallAngle, fallLast, treatPosition, returnToTreatDistance, farawayLast);
    METHODS(StartTreat, OnRecoverBalance, StartFly);
}
DESCRIBE(ColliderController, Component) {
    FIELDS(leftHand, rightHand, rigidbody, fallDetector, footTransform, groundTransform, footTouchGroundDistance,
           maxForce, KnockdownThread, velocityThread, forceScale, StrikeSpeedScale, strikeInterval);
}
DESCRIBE(IgnoreInnerHelper, Component) {}
