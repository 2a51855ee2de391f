/*
 * Flies an arrow as a physics body and fixes it to what it strikes. ShootArrow frees the body and
 * adds the shot; onStep then records pose and velocity in each physics step and lets lookAhead
 * cast a ray over the distance of that step. The ray or a contact leads to strike, which deals
 * damage, moves the arrow back to its recorded attitude and attaches it. `before`, `flight` and
 * `ZVel` are shared by these methods: a contact handler needs the values from before the impact,
 * not those after the bounce.
 */
#include "game/mechanisms/arrow.h"

#include "game/grab/hand_body.h"
#include "game/mechanisms/bow.h"
#include "game/mechanisms/damageable.h"
#include "game/mechanisms/sound_slice.h"

#include <cmath>

using namespace engine;

namespace Hestan {

static constexpr float slowest = 0.02f; // metres a second ahead: anything slower only touches

// A bow nocks an arrow in the very frame that makes it.
void Arrow::takeParts() {
    if (!rb) rb = object().get<Body>();
    if (!grab) grab = object().get<Grabbable>();
    if (!ShaftCollider) ShaftCollider = object().inChildren<Collider>();
    if (!impactSound) impactSound = object().get<AudioSource>();
}
void Arrow::onStart() {
    takeParts();
    // The fallback projectile stays disabled; here it supplies the damage value.
    if (!ProjectileObject) {
        ProjectileObject = object().add<Projectile>();
        ProjectileObject->Damage = 50;
        ProjectileObject->StickToObject = true;
        ProjectileObject->setEnabled(false);
    }
    arrowDamage = ProjectileObject->Damage;
}

// --- flight

void Arrow::ShootArrow(const Vector3& shotForce) {
    takeParts();
    flightTime = 0;
    Flying = true;
    // As a child it would go on moving with its parent.
    object().setParent(nullptr);
    if (rb) {
        // A kinematic body isn't driven by gravity or forces, so this has to be off for the
        // flight.
        rb->setKinematic(false);
        rb->setUsesGravity(true);
        rb->setCollisionMode(CollisionMode::Continuous);
        rb->setConstraints(Freeze::None);
        // Despite its name, `shotForce` is added as a velocity, so the mass of the arrow has no
        // influence: from rest, a length of 30 gives 30 metres a second.
        rb->setVelocity(rb->velocity() + shotForce);
    }
    before = object().pose();
    flight = shotForce;
    start(ReEnableCollider());
    // An arrow that is shot again gets the full time again, not the rest of the old countdown.
    if (queueDestroy) queueDestroy->stop();
    queueDestroy = start(QueueDestroy());
}
Routine Arrow::ReEnableCollider() { // past the bow by then
    // At 30 metres a second and steps of 0.02 s, for example, it has flown 1.8 metres by then.
    for (int i = 0; i < 3; ++i) co_await physicsStep();
    if (ShaftCollider) ShaftCollider->setEnabled(true);
}
Routine Arrow::QueueDestroy() {
    co_await seconds(destroyTime);
    // Cleared first, so that onStep and ShootArrow don't stop a routine that has run out.
    queueDestroy = nullptr;
    // An arrow that became a child of its target stays; one held by a joint, or fixed in place
    // without a parent, is removed.
    if (grab && !grab->BeingHeld && !object().parent()) object().destroy();
}

void Arrow::onStep() {
    bool isHeld = grab && grab->BeingHeld;
    // Picking the arrow up cancels its removal. Letting go doesn't restart the countdown, but the
    // next shot does.
    if (isHeld && queueDestroy) {
        queueDestroy->stop();
        queueDestroy = nullptr;
    }
    if (!rb) return;
    if (isHeld && std::exchange(isStuck, false)) { // pulled out
        rb->setConstraints(Freeze::None);
        rb->setKinematic(false);
    }
    flight = rb->velocity();
    // Turns the arrow along its path, so that the tip drops with the arc. `ZVel` is still the
    // value of the previous step here.
    if (!isHeld && Flying && ZVel > slowest && !isZero(flight)) rb->turnTo(lookRotation(flight));
    before = rb->simulatedPose();
    // The speed along the arrow's own axis: 30 when it flies tip first at 30 metres a second, 0
    // when it slides sideways, which is then too slow to strike.
    ZVel = (inverse(before.rotation) * flight).z;
    if (!Flying) return;
    flightTime += world().clock.step;
    if (!isHeld) lookAhead();
}
// In one step it flies further than most things are thick: where its tip will meet something, it sticks.
void Arrow::lookAhead() {
    float way = length(flight) * world().clock.step;
    if (ZVel <= slowest) return;
    constexpr float back = 0.1f; // metres: it may have grazed something already
    Vector3 tip = before.position + before.rotation * Vector3(0, 0, reach()), ahead = normalized(flight);
    Hit hits[16], nearest;
    // The ray starts behind the tip and is longer by the same amount, so it still ends where the
    // tip will be: at 30 metres a second and 0.02 s it measures 0.6 + 0.1 metres. At most 16 hits
    // are taken.
    size_t count = physics().rayAll(tip - ahead * back, ahead, hits, way + back, defaultLayers, Triggers::Ignore);
    for (const Hit& hit : std::span(hits, count)) {
        // The loop doesn't rely on the hits being sorted by distance.
        if (nearest && nearest.distance < hit.distance) continue;
        // Skips the arrow's own parts and, during the first second, the shooter with bow and
        // hands.
        if (!hit.object()->isBelow(object()) && !(flightTime < 1 && isOfShooter(*hit.object()))) nearest = hit;
    }
    if (!nearest) return;
    // The arrow sticks before it collides, so its momentum is passed on by hand: 0.05 kg at 30
    // metres a second give 1.5. This comes before strike, whose damage may destroy the target.
    if (Body* struck = nearest.body()) struck->addForceAt(flight * rb->mass(), nearest.point, ForceMode::Impulse);
    strike(*nearest.collider, nearest.point, nearest.normal);
}
// Assumes that the arrow points along its z axis. Without a box or capsule as shaft it returns 0,
// and the origin serves as the tip.
float Arrow::reach() const { // from its origin to its tip
    if (auto* box = ShaftCollider ? dynamic_cast<BoxCollider*>(ShaftCollider.get()) : nullptr)
        return object().toLocal(box->object().toWorld(box->center() + box->size() * Vector3(0, 0, 0.5f))).z;
    auto* capsule = ShaftCollider ? dynamic_cast<CapsuleCollider*>(ShaftCollider.get()) : nullptr;
    if (!capsule) return 0;
    Vector3 end(0);
    end[capsule->direction()] = capsule->height() / 2;
    Vector3 a = object().toLocal(capsule->object().toWorld(capsule->center() + end));
    // The capsule's axis may point either way, so the end that lies further ahead is taken as the
    // tip.
    return std::max(a.z, object().toLocal(capsule->object().toWorld(capsule->center() - end)).z);
}

// --- and its end

bool Arrow::isOfShooter(const SceneObject& thing) const {
    for (const SceneObject* one = &thing; one; one = one->parent())
        if (one->tag() == "Player" || one->get<Bow>() || one->get<Arrow>() || one->get<HandBody>()) return true;
    return false;
}
void Arrow::onContactStay(const Contact& contact) { // one that was slow when it began
    if (Flying && ZVel > slowest) onContactBegin(contact);
}
void Arrow::onContactBegin(const Contact& contact) {
    if (!contact.collider || contact.collider->isTrigger() || (grab && grab->BeingHeld)) return;
    // Contact with the object it already sticks in is no new hit.
    if (object().parent() && contact.object == object().parent()) return;
    if (flightTime < 1 && isOfShooter(contact.collider->object())) {
        // Without this, touching the bow or hand at the start would go on disturbing the flight.
        if (ShaftCollider) ShaftCollider->ignore(*contact.collider);
        return;
    }
    Vector3 tip = before.position + before.rotation * Vector3(0, 0, reach());
    // Without a contact point, the last recorded tip and the direction against the flight stand
    // in.
    if (contact.points.empty()) return strike(*contact.collider, tip, -normalized(flight));
    strike(*contact.collider, contact.points[0].position, contact.points[0].normal);
}

void Arrow::strike(Collider& hit, const Vector3& point, const Vector3& normal) {
    // A kinematic arrow is already fixed or carried and strikes nothing.
    if (!rb || rb->isKinematic() || std::abs(ZVel) <= slowest) return;
    // Dealing damage can destroy the target or this arrow, so these references are checked again
    // afterwards.
    Ref<Arrow> self(this);
    Ref<Collider> struck(hit);
    Ref<Body> body = hit.body();
    // The object with the body is preferred to the one with the collider, so a hit on a part
    // attaches to the whole thing that moves.
    Ref<SceneObject> target = body ? body->object() : hit.object();
    bool willStick = true;
    Damageable* victim = target->get<Damageable>();
    if (!victim) victim = hit.object().get<Damageable>();
    if (victim) {
        Ref<Damageable> alive(victim);
        victim->DealDamage(arrowDamage, &point, &normal, true, &object(), &hit.object());
        // The arrow doesn't stick in something that was destroyed or has no health left.
        willStick = alive && alive->Health > 0;
    }
    if (!self || !Flying) return;
    if (willStick && struck && target) {
        // Goes first, because the joint or parent keeps the arrow in the place where it is
        // attached.
        goBackTo(point);
        tryStickArrow(*target, body);
    }
    Flying = false;
    if (ShaftCollider) ShaftCollider->setEnabled(true);
    playSoundInterval(impactSound, 2.462f, 2.68f, impactSound ? impactSound->volume : 1);
}
void Arrow::goBackTo(const Vector3& point) {
    constexpr float depth = 0.005f; // metres that the tip goes in
    Vector3 ahead = before.rotation * forward;
    // With a reach of 0.4 and a hit at z = 2 while flying along z, the origin goes to 1.605 and
    // the tip to 2.005.
    object().setPose(point - ahead * (reach() - depth), before.rotation);
}
void Arrow::stop(bool kinematic) {
    rb->setVelocity(Vector3(0));
    rb->setAngularVelocity(Vector3(0));
    if (!kinematic) return;
    rb->setCollisionMode(CollisionMode::Discrete);
    rb->setKinematic(true);
}
// Chooses how to attach by what was struck. Scenery and scaled objects leave the arrow fixed in
// the world, a body that moves freely gets a joint, and other unscaled objects become its parent.
void Arrow::tryStickArrow(SceneObject& target, Body* struck) {
    isStuck = true;
    object().setParent(nullptr);
    bool isPlain = same(target.worldScale(), Vector3(1)); // else it would be stretched as a part of it
    if (target.isStatic) {
        stop(true);
    } else if (struck && !struck->isKinematic()) {
        FixedJoint& joint = object().add<FixedJoint>();
        // The tip lies inside the target, so collisions between the two would push them apart.
        joint.enableCollision = false;
        joint.setConnectedBody(struck);
    } else if (isPlain) {
        object().setParent(&target);
        if (struck) rb->setUsesGravity(false);
        // Kinematic if the target has a body. Otherwise the arrow stays dynamic and the frozen
        // constraints hold it, until onStep lifts them when it is pulled out.
        stop(bool(struck));
        rb->setConstraints(Freeze::All);
        rb->wake();
    } else {
        // It stays at this place and doesn't follow the target.
        rb->setUsesGravity(false);
        stop(true);
    }
}

}

using namespace Hestan;
DESCRIBE(Hestan::Arrow, Component) {
    // The fields marked as not stored are state of the current flight or, like `arrowDamage`, set
    // again in onStart.
    field<&Self::Flying>("Flying").isStored = false;
    field<&Self::ZVel>("ZVel").isStored = false;
    field<&Self::flightTime>("flightTime").isStored = false;
    field<&Self::destroyTime>("destroyTime");
    field<&Self::ProjectileObject>("ProjectileObject");
    field<&Self::arrowDamage>("arrowDamage").isStored = false;
    method<&Self::ShootArrow>("ShootArrow");
}
