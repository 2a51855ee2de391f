#include "game/patient/patient_ragdoll.h"

#include "engine/physics/collider.h"
#include "game/base/layers.h"
#include "game/player/moving_platform.h"

#include <algorithm>

using namespace engine;

bool PatientRagdoll::bHitCD() { return world().realTime() - hit_time < 30; }

void PatientRagdoll::OnHit(const Vector3& hitForce, const Vector3& hitPoint, bool isDead, bool isHit) {
    OnHitEvent.raise(hitForce, hitPoint, isDead, isHit);
}

PatientRagdoll* PatientRagdoll::of(const SceneObject& figure) {
    auto* below = figure.inChildren<PatientRagdoll>(true);
    return below || !figure.parent() ? below : figure.parent()->inChildren<PatientRagdoll>(true);
}

// Returns the number of joints between two muscles.
static int jointsBetween(const RagdollController& body, int a, int b) {
    int steps = 0;
    for (; a != b; ++steps)
        (a > b ? a : b) = body.muscles[size_t(std::max(a, b))]->parent; // parents have lower indices
    return steps;
}

void PatientRagdoll::onStart() {
    auto parts = object().allInChildren<MuscleCollisionBroadcaster>();
    if (muscles.empty())
        for (auto* part : parts) {
            auto muscle = make<Muscle>();
            muscle->name = part->object().name();
            muscle->transform = part->object();
            muscle->target = targetRoot ? targetRoot->descendant(muscle->name) : nullptr;
            muscles.push_back(muscle);
        }
    RagdollController::onStart();
    for (auto& muscle : muscles)
        for (auto* part : muscle->transform->all<MuscleCollisionBroadcaster>()) {
            part->controller = this;
            part->muscleIndex = muscle->index;
        }
    // Parts overlap at the joint that connects them, and a hanging arm touches the hips, so these must not collide.
    for (auto& one : muscles) {
        int maxJoints = one->parent < 0 ? 2 : 1;
        for (auto& other : muscles)
            if (one->index < other->index && jointsBetween(*this, one->index, other->index) <= maxJoints)
                for (Collider* a : one->transform->all<Collider>())
                    for (Collider* b : other->transform->all<Collider>()) a->ignore(*b);
    }
}

// Patients ride on moving platforms, as players do. A body that lies there needs no help, because friction carries it.
void PatientRagdoll::onFrame() {
    if (!targetRoot || state == State::Dead || posture() == Posture::Fallen) return;
    world().each<MovingPlatform>([this](const MovingPlatform& platform) { ride(platform); });
}

void PatientRagdoll::ride(const MovingPlatform& platform) {
    const Quaternion& turn = platform.RotationDelta;
    if (!platform.isActive() || (isZero(platform.PositionDelta) && isZero(Vector3(turn.x, turn.y, turn.z)))) return;
    constexpr float knee = 0.4f, step = 0.1f; // metres above and below the feet
    Vector3 feet = targetRoot->position();
    constexpr uint32_t grounds = defaultLayers & ~(1u << layers::ragdoll);
    Hit ground = world().part<Physics>().ray(feet + up * knee, -up, knee + step, grounds, Triggers::Ignore);
    if (!ground || ground.object()->inParents<MovingPlatform>() != &platform) return;
    Vector3 middle = platform.object().position(), ahead = turn * targetRoot->forward();
    feet = middle + turn * (feet - middle + platform.PositionDelta);
    targetRoot->setPose(feet, lookRotation({ahead.x, 0, ahead.z}, up)); // stays upright when the platform tilts
}

// Returns whether a limb has stayed away from its animated pose although nobody holds the patient and nothing presses
// on them, for example an arm behind the back.
bool PatientRagdoll::areLimbsTangled() {
    constexpr float near = 0.05f, patience = 0.7f; // metres; seconds in which a released limb comes back by itself
    auto isHeld = [](auto& muscle) { return bool(muscle->customTarget); };
    auto isAway = [](auto& muscle) {
        return muscle->exists() && distance(muscle->transform->position(), muscle->animatedPosition()) > near;
    };
    auto isTouched = [this](auto& muscle) {
        auto* part = muscle->exists() ? muscle->transform->template get<MuscleCollisionBroadcaster>() : nullptr;
        return part && std::ranges::any_of(part->others, [this](auto& other) { return other && !isUnderfoot(*other); });
    };
    bool isAlone = state == State::Alive && isBalanced() && std::ranges::none_of(muscles, isHeld);
    bool isCaught = isAlone && std::ranges::any_of(muscles, isAway) && std::ranges::none_of(muscles, isTouched);
    awayTime = isCaught ? awayTime + world().clock.step : 0;
    return awayTime > patience;
}

// Tangled limbs are caught behind other limbs, or at the limits of their joints. Both are ignored until the limbs have
// come back. Limbs may also cross when the patient has been getting up for a while, because one may be caught.
void PatientRagdoll::onStep() {
    RagdollController::onStep();
    constexpr float patience = 2; // seconds in which most limbs find their way around the others
    risingTime = posture() == Posture::Rising ? risingTime + world().clock.step : 0;
    bool areTangled = areLimbsTangled();
    if (std::exchange(wereTangled, areTangled) != areTangled) swapJointLimits();
    letLimbsCross(areTangled || risingTime > patience);
}

void PatientRagdoll::swapJointLimits() {
    otherLimits.resize(muscles.size());
    for (size_t i = 0; i < muscles.size(); ++i)
        if (ConfigurableJoint* joint = muscles[i]->joint.get()) {
            std::swap(joint->angularXMotion, otherLimits[i].x);
            std::swap(joint->angularYMotion, otherLimits[i].y);
            std::swap(joint->angularZMotion, otherLimits[i].z);
        }
}

void PatientRagdoll::letLimbsCross(bool mayCross) {
    if (std::exchange(couldCross, mayCross) == mayCross) return;
    IgnoredCollisions::Colliders colliders;
    if (mayCross)
        for (auto& muscle : muscles)
            if (muscle->exists())
                for (Collider* collider : muscle->transform->all<Collider>()) colliders.emplace_back(collider);
    crossingLimbs = {colliders, colliders};
}

// --- blows

float MuscleCollisionBroadcaster::RandomForce() {
    int r = chance().range(1, 101);
    return r <= 10 ? 10 : r <= 60 ? 30 : r <= 75 ? 50 : r <= 90 ? 70 : 100;
}

void MuscleCollisionBroadcaster::onContactBegin(const Contact& contact) {
    MuscleRelay::onContactBegin(contact);
    PatientRagdoll* body = ragdoll();
    bool isOwn = body && std::ranges::any_of(
                             body->muscles, [&](auto& muscle) { return contact.body && muscle->body == contact.body; });
    if (isOwn) return;
    others.push_back(contact.collider);
    if (body) body->onTouched.raise(contact);
}

void MuscleCollisionBroadcaster::onContactEnd(const Contact& contact) {
    std::erase_if(others, [&](auto& other) { return !other || other == contact.collider; }); // some were destroyed
}

void MuscleCollisionBroadcaster::reportHit(const Vector3& force, const Vector3& position, bool isDead, bool isHit) {
    if (auto* body = ragdoll()) body->OnHit(force, position, isDead, isHit);
    OnHitCallback.raise(force, position, isDead, isHit);
}

void MuscleCollisionBroadcaster::Hit(float unPin, Vector3 force, Vector3 position, bool noUnPin, bool isHit,
                                     bool forcedHit) {
    PatientRagdoll* body = ragdoll();
    Muscle* struck = muscle();
    if (!isEnabled() || !body || !struck || body->mode() != RagdollController::Mode::Active) return;
    if (body->isSwitchingToAlive() || body->isSwitchingMode() || body->bHitCD()) return;

    // Every blow gives the same push, unless it is forced.
    Vector3 push = force * forceScale;
    if (length(push) != 30) push = (object().up() + object().right()) * -48.0f;
    if (forcedHit) push = force;
    if (!isHit) return reportHit(push, position, false, false);

    bool canDie = body->state == RagdollController::State::Alive;
    if (deathThreshold > 0 && isFatal(push, forcedHit) && canDie) {
        _cumulativeForce = 0;
        _cumulativeTimes = 0;
        body->OnHit(push, position, true, true);
        body->state = RagdollController::State::Dead;
        if (struck->body) {
            struck->body->setKinematic(false);
            constexpr float maxSpeed = 6; // metres per second; the full push would throw the patient over the roof
            struck->body->addForceAt(clampLength(push, maxSpeed), position, ForceMode::VelocityChange);
        }
        OnHitCallback.raise(push, position, true, true);
        return;
    }
    if (struck->pinWeightMultiplier > 0.5f)
        for (auto& behaviour : std::vector(body->behaviours))
            if (behaviour) behaviour->MuscleHit({muscleIndex, unPin * unPinScale, push, position}, noUnPin);
    reportHit(push, position, false, true);
}

// Returns true if the blow kills the patient; otherwise counts it.
bool MuscleCollisionBroadcaster::isFatal(const Vector3& force, bool forcedHit) {
    _cumulativeMulti = RandomForce();
    if (debugCumulative)
        logError(
            "{0} Hit, force:{1}, deathThreshold:{2}_cumulativeTimes:{3}, _cumulativeForce:{4}, _cumulativeMulti:{5}",
            object().name(), length(force), deathThreshold, _cumulativeTimes, _cumulativeForce, _cumulativeMulti);
    if (forcedHit || _cumulativeForce + _cumulativeMulti >= CumulativeRandomMax ||
        _cumulativeTimes >= maxCumulativeTimes)
        return true;
    _cumulativeForce += _cumulativeMulti;
    ++_cumulativeTimes;
    if (debugCumulative)
        logError("{0} Hit ------, force:{1}, _cumulativeForce:{2}", object().name(), length(force), _cumulativeForce);
    return false;
}

DESCRIBE(PatientRagdoll, RagdollController) {
    FIELDS(hit_time);
    EVENTS(OnHitEvent);
    METHODS(bHitCD, OnHit);
}
DESCRIBE(MuscleCollisionBroadcaster, MuscleRelay) {
    FIELDS(deathThreshold, forceScale, unPinScale, lockPinWeight, otherBroadcaster, connectDistance);
    EVENTS(OnHitCallback);
    FIELDS(_cumulativeForce, _cumulativeTimes, _cumulativeMulti, debugCumulative);
    method<&Self::Hit>("Hit").defaults(false, true, false);
    METHODS(RandomForce);
}
