/*
 * Carries an arrow from the shot to the impact. ShootArrow frees the arrow, adds the shot's
 * velocity and starts the routines that enable its collider and later remove it. Each physics step
 * then records the pose and velocity, turns the tip along the path and searches the way ahead.
 * That search and the contact callbacks both lead to strike, which deals damage, attaches the
 * arrow and ends the flight. It works with the recorded values, because a contact may already have
 * changed the body's own.
 */
#include "game/weapons/arrow.h"

#include "engine/physics/selective_queries.h"
#include "game/grab/hand_body.h"
#include "game/mechanisms/damageable.h"
#include "game/mechanisms/sound_slice.h"
#include "game/weapons/bow.h"

#include <cmath>

using namespace engine;

namespace Hestan {

static constexpr float minSpeed = 0.02f; // metres per second towards the tip; a slower arrow doesn't stick or damage

// Also called before `onStart`, because a bow nocks an arrow in the same frame that creates it.
void Arrow::findParts() {
    if (!rb) rb = object().get<Body>();
    if (!grab) grab = object().get<Grabbable>();
    if (!ShaftCollider) ShaftCollider = object().inChildren<Collider>();
    if (!impactSound) impactSound = object().get<AudioSource>();
}

void Arrow::onStart() {
    findParts();
    if (!ProjectileObject) {
        // Only provides the damage value here. It stays disabled, because the arrow does its own
        // flying and hitting.
        ProjectileObject = object().add<Projectile>();
        ProjectileObject->Damage = 50;
        ProjectileObject->StickToObject = true;
        ProjectileObject->setEnabled(false);
    }
    arrowDamage = ProjectileObject->Damage;
}

// --- flight

void Arrow::ShootArrow(const Vector3& shotForce) {
    findParts();
    flightTime = 0;
    Flying = true;
    object().setParent(nullptr);
    if (rb) {
        rb->setKinematic(false);
        rb->setUsesGravity(true);
        rb->setCollisionMode(CollisionMode::Continuous);
        rb->setConstraints(Freeze::None);
        rb->setVelocity(rb->velocity() + shotForce);
    }
    stepStartPose = object().pose();
    stepStartVelocity = shotForce;
    start(ReEnableCollider());
    // An arrow that is shot again gets the full destroyTime, not the rest of an earlier countdown.
    if (queueDestroy) queueDestroy->stop();
    queueDestroy = start(QueueDestroy());
}

Routine Arrow::ReEnableCollider() { // waits until the arrow has passed the bow
    for (int i = 0; i < 3; ++i) co_await physicsStep();
    if (ShaftCollider) ShaftCollider->setEnabled(true);
}

Routine Arrow::QueueDestroy() {
    co_await seconds(destroyTime);
    queueDestroy = nullptr;
    if (grab && !grab->BeingHeld && !object().parent()) object().destroy();
}

void Arrow::onStep() {
    bool isHeld = grab && grab->BeingHeld;
    if (isHeld && queueDestroy) {
        queueDestroy->stop();
        queueDestroy = nullptr;
    }
    if (!rb) return;
    // Undoes the freezing from tryStickArrow once per pull, so that the arrow can move again.
    if (isHeld && std::exchange(isStuck, false)) { // pulled out
        rb->setConstraints(Freeze::None);
        rb->setKinematic(false);
    }
    stepStartVelocity = rb->velocity();
    // ZVel is still from the last step here. An arrow that moves tail first keeps its direction
    // instead of flipping around.
    if (!isHeld && Flying && ZVel > minSpeed && !isZero(stepStartVelocity)) rb->turnTo(lookRotation(stepStartVelocity));
    stepStartPose = rb->simulatedPose();
    // The share of the velocity along the arrow: 30 m/s at 60 degrees from the tip's direction
    // gives 15.
    ZVel = (inverse(stepStartPose.rotation) * stepStartVelocity).z;
    if (!Flying) return;
    flightTime += world().clock.step;
    if (!isHeld) lookAhead();
}

// Finds what the tip will hit in this step, because an arrow can fly through a thin object within one step.
void Arrow::lookAhead() {
    // At 50 m/s and a step of 0.02 s this is 1 m, so the search covers 1.1 m, starting 0.1 m
    // behind the tip.
    float travel = length(stepStartVelocity) * world().clock.step;
    if (ZVel <= minSpeed) return;
    constexpr float back = 0.1f; // metres; also finds a surface that the tip has already entered
    Vector3 tip = stepStartPose.position + stepStartPose.rotation * Vector3(0, 0, tipDistance()),
            ahead = normalized(stepStartVelocity);
    ignorePassed(tip - ahead * back, tip + ahead * travel);
    Hit nearest = nearestHit(tip - ahead * back, ahead, travel + back, defaultLayers,
                             [this](Collider& c) { return !c.object().isBelow(object()) && !passes(c.object()); });
    if (!nearest) return;
    // The arrow is stopped before the two collide, so its momentum is passed on here. This
    // precedes strike, whose damage may destroy the struck body.
    if (Body* struck = nearest.body())
        struck->addForceAt(stepStartVelocity * rb->mass(), nearest.point, ForceMode::Impulse);
    strike(*nearest.collider, nearest.point, nearest.normal);
}

// What the arrow passes is ignored before they touch, because a contact would slow the arrow down.
void Arrow::ignorePassed(const Vector3& from, const Vector3& to) {
    constexpr float beside = 0.02f; // metres
    Ref<Collider> found[64];
    if (!ShaftCollider) return;
    size_t count = physics().overlapCapsule(from, to, beside, found, defaultLayers, Triggers::Ignore);
    for (size_t i = 0; i < count; ++i) {
        bool isOwn = found[i]->object().isBelow(object());
        if (!isOwn && passes(found[i]->object()) && !ShaftCollider->ignores(*found[i]))
            ShaftCollider->ignore(*found[i]);
    }
}

// The collider's end is converted through world space, so the scale and offset of a child collider
// count. A box centred at z 0.1 with length 0.6 and no other offset or scale gives 0.4. Either end
// of a capsule may be in front, so the larger z is taken. Other shapes give 0.
float Arrow::tipDistance() const { // distance from the origin to the tip, in metres
    if (auto* box = ShaftCollider ? dynamic_cast<BoxCollider*>(ShaftCollider.get()) : nullptr)
        return object().toLocal(box->object().toWorld(box->center() + box->size() * Vector3(0, 0, 0.5f))).z;
    auto* capsule = ShaftCollider ? dynamic_cast<CapsuleCollider*>(ShaftCollider.get()) : nullptr;
    if (!capsule) return 0;
    Vector3 end(0);
    end[capsule->direction()] = capsule->height() / 2;
    Vector3 a = object().toLocal(capsule->object().toWorld(capsule->center() + end));
    return std::max(a.z, object().toLocal(capsule->object().toWorld(capsule->center() - end)).z);
}

// --- impact

// In the first second, an arrow doesn't hit its shooter, bows and other arrows.
bool Arrow::passes(const SceneObject& target) const {
    if (flightTime >= 1) return false;
    // Parents are checked too, because the collider that is hit may be a part below the player or
    // the bow.
    for (const SceneObject* one = &target; one; one = one->parent())
        if (one->tag() == "Player" || one->get<Bow>() || one->get<Arrow>() || one->get<HandBody>()) return true;
    return false;
}

void Arrow::onContactStay(const Contact& contact) { // the arrow may have been too slow when the contact began
    if (Flying && ZVel > minSpeed) onContactBegin(contact);
}

void Arrow::onContactBegin(const Contact& contact) {
    if (!contact.collider || contact.collider->isTrigger() || (grab && grab->BeingHeld)) return;
    if (object().parent() && contact.object == object().parent()) return;
    if (passes(contact.collider->object())) {
        if (ShaftCollider) ShaftCollider->ignore(*contact.collider);
        return;
    }
    Vector3 tip = stepStartPose.position + stepStartPose.rotation * Vector3(0, 0, tipDistance());
    if (contact.points.empty()) return strike(*contact.collider, tip, -normalized(stepStartVelocity));
    strike(*contact.collider, contact.points[0].position, contact.points[0].normal);
}

void Arrow::strike(Collider& hit, const Vector3& point, const Vector3& normal) {
    if (!rb || rb->isKinematic() || std::abs(ZVel) <= minSpeed) return;
    // DealDamage can destroy the victim, its parts or this arrow, so they are held as references
    // that turn null.
    Ref<Collider> struck(hit);
    Ref<Body> body = hit.body();
    Ref<SceneObject> target = body ? body->object() : hit.object();
    bool willStick = true;
    Damageable* victim = target->get<Damageable>();
    if (!victim) victim = hit.object().get<Damageable>();
    if (victim) {
        Ref<Damageable> alive(victim);
        victim->DealDamage(arrowDamage, &point, &normal, true, &object(), &hit.object());
        // A victim that is gone or has no health left doesn't hold the arrow.
        willStick = alive && alive->Health > 0;
    }
    if (!isAlive() || !Flying) return;
    if (willStick && struck && target) {
        moveTipTo(point);
        tryStickArrow(*target, body);
    }
    Flying = false;
    // A near target can be hit before ReEnableCollider has finished.
    if (ShaftCollider) ShaftCollider->setEnabled(true);
    playSoundInterval(impactSound, 2.462f, 2.68f, impactSound ? impactSound->volume : 1);
}

void Arrow::moveTipTo(const Vector3& point) {
    constexpr float depth = 0.005f; // metres that the tip enters the target
    // A contact may have turned the body, so the direction from the step's start is used. With a
    // tip distance of 0.4, the origin goes 0.395 m behind the point.
    Vector3 ahead = stepStartPose.rotation * forward;
    object().setPose(point - ahead * (tipDistance() - depth), stepStartPose.rotation);
}

void Arrow::stop(bool kinematic) {
    rb->setVelocity(Vector3(0));
    rb->setAngularVelocity(Vector3(0));
    if (!kinematic) return;
    rb->setCollisionMode(CollisionMode::Discrete);
    rb->setKinematic(true);
}

// A static target doesn't move, so the arrow just freezes in place. A body moved by physics gets a
// joint, so that both move together. Another target becomes the parent if it is unscaled, and
// having a parent also keeps the arrow from being removed by QueueDestroy. At a scaled one, the
// arrow stays where it hit, without a parent.
void Arrow::tryStickArrow(SceneObject& target, Body* struck) {
    isStuck = true;
    object().setParent(nullptr);
    // The arrow doesn't become a child of a scaled object, because the scale would stretch it.
    bool isUnscaled = same(target.worldScale(), Vector3(1));
    if (target.isStatic) {
        stop(true);
    } else if (struck && !struck->isKinematic()) {
        FixedJoint& joint = object().add<FixedJoint>();
        joint.enableCollision = false;
        joint.setConnectedBody(struck);
    } else if (isUnscaled) {
        object().setParent(&target);
        if (struck) rb->setUsesGravity(false);
        stop(bool(struck));
        rb->setConstraints(Freeze::All);
        rb->wake();
    } else {
        rb->setUsesGravity(false);
        stop(true);
    }
}

}

using namespace Hestan;
DESCRIBE(Hestan::Arrow, Component) {
    field<&Self::Flying>("Flying").isStored = false;
    field<&Self::ZVel>("ZVel").isStored = false;
    field<&Self::flightTime>("flightTime").isStored = false;
    FIELDS(destroyTime, ProjectileObject);
    // onStart takes it from ProjectileObject, so a stored value would be overwritten.
    field<&Self::arrowDamage>("arrowDamage").isStored = false;
    METHODS(ShootArrow);
}
