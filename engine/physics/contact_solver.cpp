#include "engine/physics/inside.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace engine {

namespace {

template <class MotionOf>
void gather(const int (&bodyIndex)[4], const MotionOf& motionOf, Wide& linear, Wide& turning) {
    const Velocity *a = &motionOf(bodyIndex[0]), *b = &motionOf(bodyIndex[1]), *c = &motionOf(bodyIndex[2]),
                   *d = &motionOf(bodyIndex[3]);
    linear = Wide::of(four(a->linear), four(b->linear), four(c->linear), four(d->linear));
    turning = Wide::of(four(a->angular), four(b->angular), four(c->angular), four(d->angular));
}

void scatter(std::vector<Velocity>& motions, const int (&bodyIndex)[4], const Wide& linear, const Wide& turning) {
    Velocity *a = &motions[size_t(bodyIndex[0])], *b = &motions[size_t(bodyIndex[1])],
             *c = &motions[size_t(bodyIndex[2])], *d = &motions[size_t(bodyIndex[3])];
    linear.to(four(a->linear), four(b->linear), four(c->linear), four(d->linear));
    turning.to(four(a->angular), four(b->angular), four(c->angular), four(d->angular));
}

// Velocities of the bodies in a batch.
struct BatchVelocities {
    template <class MotionOf> BatchVelocities(const ContactBatch& pairs, const MotionOf& motionOf) : pairs(pairs) {
        gather(pairs.a, motionOf, linearA, angularA);
        gather(pairs.b, motionOf, linearB, angularB);
    }
    [[gnu::always_inline]] Wide at(const BatchPoint& point) const {
        return linearA + cross(angularA, point.armA) - linearB - cross(angularB, point.armB);
    }
    [[gnu::always_inline]] void applyImpulse(const BatchPoint& point, const Wide& impulse) {
        linearA = linearA + impulse * pairs.inverseMassA;
        linearB = linearB - impulse * pairs.inverseMassB;
        Wide a = cross(point.armA, impulse), b = cross(point.armB, impulse);
        angularA = angularA + Wide{dot(pairs.inverseInertiaA[0], a), dot(pairs.inverseInertiaA[1], a),
                                   dot(pairs.inverseInertiaA[2], a)};
        angularB = angularB - Wide{dot(pairs.inverseInertiaB[0], b), dot(pairs.inverseInertiaB[1], b),
                                   dot(pairs.inverseInertiaB[2], b)};
    }
    void store(std::vector<Velocity>& motions) const {
        scatter(motions, pairs.a, linearA, angularA);
        scatter(motions, pairs.b, linearB, angularB);
    }
    const ContactBatch& pairs;
    Wide linearA, angularA, linearB, angularB;
};

bool isRound(const ColliderState& c) {
    return c.kind == ColliderState::Kind::Sphere || c.kind == ColliderState::Kind::Capsule;
}

}

void IslandSolver::addContacts(const std::vector<ContactManifold*>& contacts) {
    batches.clear();
    hasBounces = hasSurges = false;
    buildBatches(contacts);
    size_t count = 0;
    for (ContactBatch& batch : batches) batch.firstPoint = std::exchange(count, count + size_t(batch.maxPoints));
    points.assign(count, {});
    for (size_t i = 0; i < contacts.size(); ++i)
        addContact(*contacts[i], batches[size_t(contactLanes[i] / 4)], contactLanes[i] % 4);
    for (ContactBatch& batch : batches) prepare(batch);
    if (hasBounces && contacts.size() > 1) passOnImpacts(contacts);
}

// Contacts with static bodies come last, so that they win in each iteration: objects then sink into each other rather
// than into the floor.
void IslandSolver::buildBatches(const std::vector<ContactManifold*>& contacts) {
    constexpr size_t window = 64; // number of recent batches that may still take a pair
    contactLanes.clear();
    batchesOfBody.clear();
    size_t begin = 0;
    uint64_t open = 0;
    bool isStaticPart = false;
    for (ContactManifold* contact : contacts) {
        int bodyIndex[2] = {indexOf(contact->a->body), indexOf(contact->b->body)};
        batchesOfBody.resize(bodies.size());
        bool moves[2] = {bodies[size_t(bodyIndex[0])].body != nullptr, bodies[size_t(bodyIndex[1])].body != nullptr};
        bool startsStatic = !isStaticPart && !(moves[0] && moves[1]);
        isStaticPart |= startsStatic;
        uint64_t busy = 0;
        for (int side : {0, 1})
            if (moves[side]) busy |= batchesOfBody[size_t(bodyIndex[side])];
        size_t slot = size_t(std::countr_zero(open & ~busy));
        if (startsStatic || slot == 64) {
            if (startsStatic || batches.size() - begin == window) {
                begin = batches.size();
                open = 0;
                std::fill(batchesOfBody.begin(), batchesOfBody.end(), 0);
            }
            slot = batches.size() - begin;
            batches.emplace_back();
            open |= uint64_t(1) << slot;
        }
        ContactBatch& batch = batches[begin + slot];
        int lane = batch.count++;
        if (batch.count == 4) open &= ~(uint64_t(1) << slot);
        for (int side : {0, 1})
            if (moves[side]) batchesOfBody[size_t(bodyIndex[side])] |= uint64_t(1) << slot;
        batch.a[lane] = bodyIndex[0];
        batch.b[lane] = bodyIndex[1];
        batch.maxPoints = std::max(batch.maxPoints, contact->manifold->getNumContacts());
        contactLanes.push_back(int(begin + slot) * 4 + lane);
    }
}

// Friction alone only stops motion, so objects that are pushed apart would slowly creep away, and stacks would lean
// over. A sticking contact is therefore pulled back to the point where it began to stick. Returns the offset from that
// point. `leadA` and `leadB` are the distances by which the surfaces are ahead of their mean motion.
static btVector3 frictionSlip(const ContactManifold& contact, btManifoldPoint& point, const btVector3& leadA,
                              const btVector3& leadB) {
    const btTransform &a = contact.a->object.getWorldTransform(), &b = contact.b->object.getWorldTransform();
    if (point.m_contactPointFlags & hasFrictionAnchors)
        return a * point.m_lateralFrictionDir1 - leadA - b * point.m_lateralFrictionDir2 + leadB;
    point.m_contactPointFlags |= hasFrictionAnchors;
    point.m_lateralFrictionDir1 = a.invXform(point.getPositionWorldOnA() + leadA);
    point.m_lateralFrictionDir2 = b.invXform(point.getPositionWorldOnB() + leadB);
    return {0, 0, 0};
}

static float combine(float a, float b, PhysicsMaterial::Combine one, PhysicsMaterial::Combine other) {
    switch (std::max(one, other)) {
    case PhysicsMaterial::Combine::Average: return (a + b) / 2;
    case PhysicsMaterial::Combine::Minimum: return std::min(a, b);
    case PhysicsMaterial::Combine::Multiply: return a * b;
    case PhysicsMaterial::Combine::Maximum: return std::max(a, b);
    }
    return a;
}

float restitutionOf(const ContactManifold& contact) {
    return combine(contact.a->bounciness, contact.b->bounciness, contact.a->bounceCombine, contact.b->bounceCombine);
}

static constexpr float slipCorrection = 0.2f; // fraction of a sticking contact's offset that one step removes

void IslandSolver::addContact(const ContactManifold& contact, ContactBatch& batch, int lane) {
    int a = batch.a[lane], b = batch.b[lane];
    applyRollingFriction(contact, a, b);
    const SolverBody &one = bodies[size_t(a)], &other = bodies[size_t(b)];
    batch.inverseMassA.set(lane, one.inverseMass);
    batch.inverseMassB.set(lane, other.inverseMass);
    for (int i = 0; i < 3; ++i)
        batch.inverseInertiaA[i].set(lane, one.inverseInertia[i]),
            batch.inverseInertiaB[i].set(lane, other.inverseInertia[i]);

    auto inverseMass = [](const SolverBody& body) { return body.body ? float(body.body->rigid.getInvMass()) : 0; };
    batch.minInverseMass[lane] = 1e-3f * (inverseMass(one) + inverseMass(other));

    float friction =
        combine(contact.a->friction, contact.b->friction, contact.a->frictionCombine, contact.b->frictionCombine);
    float staticFriction = combine(contact.a->staticFriction, contact.b->staticFriction, contact.a->frictionCombine,
                                   contact.b->frictionCombine);
    float restitution = restitutionOf(contact);
    auto surfaceOf = [](const ColliderState& c) { return c.body ? c.body->surfaceVelocity() : Velocity{}; };
    Velocity surfaceA = surfaceOf(*contact.a), surfaceB = surfaceOf(*contact.b);
    auto velocityAt = [](const Velocity& body, const btVector3& arm) { return body.linear + body.angular.cross(arm); };
    auto slides = [](const btVector3& normal, const btVector3& speed) {
        constexpr float still = 0.01f; // metres per second
        return (speed - normal * normal.dot(speed)).length2() >= still * still;
    };
    // A turntable moves its points along arcs, but the friction only carries an object along the tangent. Returns the
    // difference during this step.
    auto arcOffset = [&](const SolverBody& body, const btVector3& turning, const btVector3& arm) {
        if (body.body || turning.isZero()) return btVector3(0, 0, 0);
        return turning.cross(turning.cross(arm)) * (times.step * times.step / 2);
    };
    auto isCarrier = [](const ColliderState& c) { return c.body && !c.body->isDynamic() && c.body->isAwake(); };
    bool isCarried = isCarrier(*contact.a) || isCarrier(*contact.b);
    auto leadOf = [](const ColliderState& c) { return c.body && !c.body->isDynamic() ? c.body->lead : 0; };
    float leadA = leadOf(*contact.a), leadB = leadOf(*contact.b);
    float warmStart = warmStartFactor(a, b);
    // Rolling moves the contact point, so it has no friction anchor.
    bool isRolling = isRound(*contact.a) || isRound(*contact.b);
    auto massCenter = [](const ColliderState& c) {
        return c.body ? c.body->rigid.getWorldTransform().getOrigin() : btVector3(0, 0, 0);
    };
    btVector3 centerA = massCenter(*contact.a), centerB = massCenter(*contact.b), normal(0, 0, 0), tangents[2];
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i) {
        btManifoldPoint& point = contact.manifold->getContactPoint(i);
        BatchPoint& lanes = points[batch.firstPoint + size_t(i)];
        if (i == 0 || !(point.m_normalWorldOnB == normal))
            btPlaneSpace1(normal = point.m_normalWorldOnB, tangents[0], tangents[1]);
        lanes.axes[0].set(lane, normal);
        lanes.axes[1].set(lane, tangents[0]);
        lanes.axes[2].set(lane, tangents[1]);
        btVector3 armA = point.getPositionWorldOnA() - centerA, armB = point.getPositionWorldOnB() - centerB;
        lanes.armA.set(lane, armA);
        lanes.armB.set(lane, armB);
        btVector3 speedA(0, 0, 0), speedB(0, 0, 0);
        if (isCarried || staticFriction != friction)
            speedA = velocityAt(surfaceA, armA), speedB = velocityAt(surfaceB, armB);
        lanes.friction[lane] =
            staticFriction == friction || slides(normal, speedA - speedB) ? friction : staticFriction;
        // Warm start: contact impulses change little between steps.
        lanes.velocity.impulse[0][lane] = point.m_appliedImpulse * warmStart;
        lanes.velocity.impulse[1][lane] = point.m_appliedImpulseLateral1 * warmStart;
        lanes.velocity.impulse[2][lane] = point.m_appliedImpulseLateral2 * warmStart;
        lanes.source[lane] = &point;
        // `prepare` replaces the targets below by velocities.
        lanes.velocity.target[0][lane] = restitution;
        lanes.position.target[0][lane] = point.getDistance();
        if (isCarried) {
            btVector3 uneven = velocityAt(one.velocity, armA) - speedA - (velocityAt(other.velocity, armB) - speedB);
            for (int k : {0, 1}) lanes.velocity.target[1 + k][lane] = uneven.dot(tangents[k]);
            lanes.surge[lane] = std::max(-uneven.dot(normal), btScalar(0));
        }
        if (isRolling) continue;
        btVector3 slip = frictionSlip(contact, point, speedA * leadA, speedB * leadB);
        if (isCarried)
            slip +=
                (arcOffset(one, surfaceA.angular, armA) - arcOffset(other, surfaceB.angular, armB)) / slipCorrection;
        lanes.maxPositionFriction[lane] = lanes.friction[lane] * lanes.velocity.impulse[0][lane];
        for (int k : {0, 1}) lanes.position.target[1 + k][lane] = -slip.dot(tangents[k]);
    }
}

void IslandSolver::prepare(ContactBatch& batch) {
    BatchVelocities now(batch, [this](int i) -> const Velocity& { return bodies[size_t(i)].velocity; });
    BatchVelocities forced(batch, [this](int i) -> const Velocity& { return bodies[size_t(i)].forceVelocity; });
    BatchVelocities changed(batch, [this](int i) -> const Velocity& { return velocityChanges[size_t(i)]; });
    for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i) {
        BatchPoint& point = points[i];
        Wide speed = now.at(point), forceVelocity = forced.at(point);
        for (int k : {0, 1, 2}) {
            Wide turnA = cross(point.armA, point.axes[k]), turnB = cross(point.armB, point.axes[k]);
            Four inverseEffectiveMass = dot(point.axes[k] * batch.inverseMassA, point.axes[k]) +
                                        dot(point.axes[k] * batch.inverseMassB, point.axes[k]);
            inverseEffectiveMass +=
                dot(turnA, {dot(batch.inverseInertiaA[0], turnA), dot(batch.inverseInertiaA[1], turnA),
                            dot(batch.inverseInertiaA[2], turnA)});
            inverseEffectiveMass +=
                dot(turnB, {dot(batch.inverseInertiaB[0], turnB), dot(batch.inverseInertiaB[1], turnB),
                            dot(batch.inverseInertiaB[2], turnB)});
            // Otherwise a frozen body would get huge impulses, and shoot off once it is free.
            point.effectiveMass[k] = inverseEffectiveMass > batch.minInverseMass ? 1 / inverseEffectiveMass : splat(0);
        }
        Four restitution = point.velocity.target[0], gap = point.position.target[0],
             approach = dot(speed, point.axes[0]), forced = dot(forceVelocity, point.axes[0]),
             reach = maximum(gap, splat(0)) / times.step; // speed that closes the gap in this step
        // Bodies that don't touch yet bounce in the step in which they would. Until then they keep their speed.
        FourFlags bounces = (approach < -minBounceSpeed) & (restitution > 0) & (approach + forced < -reach);
        hasBounces |= any(bounces);
        // Forces also act on a body during the step in which it bounces.
        point.bounce = bounces ? maximum(forced - approach * restitution, splat(0)) : splat(0);
        point.velocity.target[0] = point.bounce - approach - forced - (bounces ? splat(0) : reach);
        point.surge = bounces ? point.surge * (1 + restitution) : maximum(point.surge - reach, splat(0));
        hasSurges |= any(point.surge > 0.01f);
        point.position.target[0] = -gap * (gap < 0 ? splat(0.2f) : splat(1)) / times.step;
        constexpr float maxSpeed = 0.1f; // metres per second
        for (int k : {1, 2}) {
            point.velocity.target[k] -= dot(speed + forceVelocity, point.axes[k]);
            point.position.target[k] = minimum(
                maximum(point.position.target[k] * slipCorrection / times.step, splat(-maxSpeed)), splat(maxSpeed));
        }
        changed.applyImpulse(point, point.axes[0] * point.velocity.impulse[0] +
                                        point.axes[1] * point.velocity.impulse[1] +
                                        point.axes[2] * point.velocity.impulse[2]);
    }
    changed.store(velocityChanges);
}

// Returns the joules that all contacts add in this step. Bodies that bounce do so before the forces act.
float IslandSolver::contactWork() const {
    Four work{};
    for (const ContactBatch& batch : batches) {
        BatchVelocities before(batch, [this](int i) -> const Velocity& { return bodies[size_t(i)].velocity; });
        BatchVelocities forced(batch, [this](int i) -> const Velocity& { return bodies[size_t(i)].forceVelocity; });
        BatchVelocities changed(batch, [this](int i) -> const Velocity& { return velocityChanges[size_t(i)]; });
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i) {
            const BatchPoint& point = points[i];
            Wide mean = before.at(point) + changed.at(point) * splat(0.5f) +
                        forced.at(point) * (point.bounce > 0 ? splat(0) : splat(1));
            for (int k : {0, 1, 2}) work += point.velocity.impulse[k] * dot(mean, point.axes[k]);
        }
    }
    return sum(work) + work[3];
}

// Friction can reverse the motion of a body that is hit off-centre, and with the full bounce it would gain energy. So
// this mixes the solution with the one without bounces, which always loses energy. The energy is a convex function of
// the impulses, so the mixture never has more than it had before.
void IslandSolver::limitBounces(int rounds) {
    float gain = contactWork();
    if (gain <= 0) return;
    std::vector<BatchPoint> bouncing = points;
    std::vector<Velocity> bouncingChanges = velocityChanges;
    for (BatchPoint& point : points) point.velocity.target[0] -= point.bounce;
    solveVelocities(false, rounds);
    float loss = std::max(-contactWork(), 0.0f), weight = loss / (loss + gain);
    for (size_t i = 0; i < points.size(); ++i)
        for (int k : {0, 1, 2}) {
            Four& impulse = points[i].velocity.impulse[k];
            impulse += (bouncing[i].velocity.impulse[k] - impulse) * weight;
        }
    for (size_t i = 0; i < velocityChanges.size(); ++i) {
        Velocity& change = velocityChanges[i];
        change.linear = change.linear.lerp(bouncingChanges[i].linear, weight);
        change.angular = change.angular.lerp(bouncingChanges[i].angular, weight);
    }
}

// A wall that a script moves once per frame makes the motion of several steps in a single one. Objects get out of its
// way at that speed in this step, but keep only the speed that the wall's mean motion gives them.
void IslandSolver::removeSurges(int rounds) {
    for (size_t i = 0; i < velocityChanges.size(); ++i) {
        bodies[i].correction.linear += velocityChanges[i].linear;
        bodies[i].correction.angular += velocityChanges[i].angular;
    }
    for (BatchPoint& point : points) point.velocity.target[0] -= point.surge;
    solveVelocities(false, rounds);
    for (size_t i = 0; i < velocityChanges.size(); ++i) {
        bodies[i].correction.linear -= velocityChanges[i].linear;
        bodies[i].correction.angular -= velocityChanges[i].angular;
    }
}

// Brings rolling objects, and those that spin on the spot, to rest.
void IslandSolver::applyRollingFriction(const ContactManifold& contact, int a, int b) {
    constexpr float resistance = 0.01f; // coefficient of rolling friction, relative to the shape's radius
    float radius = 0, normalImpulse = 0;
    for (const ColliderState* c : {contact.a, contact.b})
        if (isRound(*c)) radius = std::max(radius, c->innerRadius);
    if (radius == 0) return;
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i)
        normalImpulse += contact.manifold->getContactPoint(i).m_appliedImpulse;
    btVector3 turning = bodies[size_t(a)].velocity.angular + velocityChanges[size_t(a)].angular -
                        bodies[size_t(b)].velocity.angular - velocityChanges[size_t(b)].angular;
    btScalar speed = turning.length();
    if (!(normalImpulse > 0) || speed < 1e-6f) return;
    btVector3 axis = turning / speed, spinA = bodies[size_t(a)].inverseInertia * axis,
              spinB = bodies[size_t(b)].inverseInertia * axis;
    btScalar inverseEffectiveMass = (spinA + spinB).dot(axis);
    if (!(inverseEffectiveMass > 0)) return;
    btScalar impulse =
        std::min(speed / inverseEffectiveMass, btScalar(resistance * radius * normalImpulse * warmStartFactor(a, b)));
    velocityChanges[size_t(a)].angular -= spinA * impulse;
    velocityChanges[size_t(b)].angular += spinB * impulse;
}

// The friction impulses along both tangents.
struct Friction {
    Four one, other;
};
// Limits the friction impulses. Each moves to the nearest point of the friction cone in terms of energy, so it changes
// less along the tangent with the smaller effective mass. The solution then acts against the direction of sliding;
// otherwise flat and long objects would drift aside. It is rarely needed, so it isn't inlined into the iterations.
[[gnu::noinline]] static Friction limitFriction(Four one, Four other, Four massOne, Four massOther, Four limit) {
    FourFlags slips = one * one + other * other > limit * limit;
    if (!any(slips & (limit > 0))) return {slips ? splat(0) : one, slips ? splat(0) : other}; // nothing presses
    Four nearOne = one, nearOther = other, pull{}, divisorOne = splat(1), divisorOther = divisorOne,
         reach = maximum(limit, splat(1e-15f));
    for (int round = 0; round < 3; ++round) { // Newton's method
        Four squaredOne = nearOne * nearOne, squaredOther = nearOther * nearOther, squared = squaredOne + squaredOther;
        Four slope = squaredOne * massOne / divisorOne + squaredOther * massOther / divisorOther;
        slope = maximum(slope, squared * 1e-6f + 1e-30f); // both masses are 0 for a frozen body
        pull += squared / slope * (squareRoot(squared) - reach) / reach;
        divisorOne = 1 + pull * massOne;
        divisorOther = 1 + pull * massOther;
        nearOne = one / divisorOne;
        nearOther = other / divisorOther;
    }
    Four scale = limit / squareRoot(maximum(nearOne * nearOne + nearOther * nearOther, splat(1e-30f)));
    return {slips ? nearOne * scale : one, slips ? nearOther * scale : other};
}

// One iteration, for velocities or for positions. Returns whether all errors were within the tolerance.
template <bool isSpeed> bool IslandSolver::solveContacts(float tolerance) {
    std::vector<Velocity>& motions = isSpeed ? velocityChanges : pushVelocities;
    FourFlags isInaccurate{};
    for (ContactBatch& batch : batches) {
        BatchVelocities touching(batch, [&](int i) -> const Velocity& { return motions[size_t(i)]; });
        BatchPoint *begin = &points[batch.firstPoint], *end = begin + batch.maxPoints;
        for (BatchPoint* point = begin; point < end; ++point) {
            BatchPoint::Rows& rows = isSpeed ? point->velocity : point->position;
            Four impulse = maximum(rows.impulse[0] + (rows.target[0] - dot(touching.at(*point), point->axes[0])) *
                                                         point->effectiveMass[0],
                                   splat(0));
            Four change = impulse - rows.impulse[0];
            rows.impulse[0] = impulse;
            touching.applyImpulse(*point, point->axes[0] * change);
            isInaccurate |= absolute(change) > point->effectiveMass[0] * tolerance;
        }
        for (BatchPoint* point = begin; point < end; ++point) {
            BatchPoint::Rows& rows = isSpeed ? point->velocity : point->position;
            Four maxFriction = isSpeed ? point->friction * rows.impulse[0] : point->maxPositionFriction;
            Wide motion = touching.at(*point);
            Four one = rows.impulse[1] + (rows.target[1] - dot(motion, point->axes[1])) * point->effectiveMass[1];
            Four other = rows.impulse[2] + (rows.target[2] - dot(motion, point->axes[2])) * point->effectiveMass[2];
            if (any(one * one + other * other > maxFriction * maxFriction)) {
                Friction limited =
                    limitFriction(one, other, point->effectiveMass[1], point->effectiveMass[2], maxFriction);
                one = limited.one;
                other = limited.other;
            }
            one = one - rows.impulse[1];
            other = other - rows.impulse[2];
            rows.impulse[1] += one;
            rows.impulse[2] += other;
            touching.applyImpulse(*point, point->axes[1] * one + point->axes[2] * other);
            isInaccurate |= (absolute(one) > point->effectiveMass[1] * tolerance) |
                            (absolute(other) > point->effectiveMass[2] * tolerance);
        }
        touching.store(motions);
    }
    return !any(isInaccurate);
}
template bool IslandSolver::solveContacts<true>(float);
template bool IslandSolver::solveContacts<false>(float);

// If the contacts of a stack were solved one after another, it would sway like rubber until it falls. So the contacts
// that press or stick are solved exactly, all at once: as very stiff dampers between the bodies, with the bodies'
// velocities as unknowns. If a contact would pull, or need more friction than it has, the solution is only applied up
// to that point, the contact is released, and the rest is solved again (an active-set method).
bool IslandSolver::solveContactsDirectly() {
    if (points.empty()) return false;
    activePoints.resize(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        auto& impulse = points[i].velocity.impulse;
        Four maxFriction = points[i].friction * impulse[0] * 0.99f;
        activePoints[i].presses = impulse[0] > 0 ? splat(1) : splat(0);
        activePoints[i].sticks = impulse[1] * impulse[1] + impulse[2] * impulse[2] < maxFriction * maxFriction
                                     ? activePoints[i].presses
                                     : splat(0);
    }
    for (int tries = 0; tries < 6 && solveActiveSet(); ++tries)
        if (applyActiveSet()) return true;
    return false;
}

bool IslandSolver::solveActiveSet() {
    size_t count = 0; // of moving bodies
    while (count + 1 < bodies.size() && bodies[count + 1].body) ++count;
    // Heavy bodies would sink into much lighter ones if the damping only depended on the touching bodies.
    heaviestMass = 0;
    for (size_t i = 1; i <= count; ++i) heaviestMass = std::max(heaviestMass, bodies[i].body->body.mass());
    if (!coupleTouchingBodies(count) || !addMasses(count)) return false;
    for (const ContactBatch& batch : batches) addContactDamping(batch, count);
    if (!contactBlock.factorize()) return false;
    contactBlock.solve();

    activeVelocities.assign(bodies.size(), {});
    for (size_t i = 0; i < count; ++i)
        for (size_t k = 0; k < 3; ++k) {
            activeVelocities[i + 1].linear[int(k)] = btScalar(contactBlock.solution[6 * i + k]);
            activeVelocities[i + 1].angular[int(k)] = btScalar(contactBlock.solution[6 * i + 3 + k]);
        }
    for (const ContactBatch& batch : batches) {
        BatchVelocities current(batch, [this](int i) -> const Velocity& { return velocityChanges[size_t(i)]; });
        BatchVelocities change(batch, [this](int i) -> const Velocity& { return activeVelocities[size_t(i)]; });
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i) {
            Wide motion = current.at(points[i]) + change.at(points[i]);
            for (int k : {0, 1, 2})
                activePoints[i].change[k] =
                    activeDamping(i, k) * (points[i].velocity.target[k] - dot(motion, points[i].axes[k]));
        }
    }
    return true;
}

// Finds the first body that each body touches, which limits the width of its rows in the matrix. Returns false if the
// matrix would be too large.
bool IslandSolver::coupleTouchingBodies(size_t count) {
    constexpr double maxCost = 60000; // multiplications; larger islands are faster to solve iteratively
    firstCoupled.resize(count);
    std::iota(firstCoupled.begin(), firstCoupled.end(), 0);
    for (const ContactBatch& batch : batches) {
        Four presses{};
        for (int i = 0; i < batch.maxPoints; ++i) presses += activePoints[batch.firstPoint + size_t(i)].presses;
        for (int lane = 0; lane < batch.count; ++lane) {
            int low = std::min(batch.a[lane], batch.b[lane]) - 1, high = std::max(batch.a[lane], batch.b[lane]) - 1;
            if (presses[lane] > 0 && low >= 0 && size_t(high) < count)
                firstCoupled[size_t(high)] = std::min(firstCoupled[size_t(high)], low);
        }
    }
    double cost = 0;
    for (size_t i = 0; i < count; ++i)
        cost += 3 * 36 * double(int(i) - firstCoupled[i] + 1) * double(int(i) - firstCoupled[i] + 1);
    return cost <= maxCost;
}

// Begins the matrix with the masses and inertias of the bodies. Returns false if one of them can't rotate freely.
bool IslandSolver::addMasses(size_t count) {
    JointBlock& block = contactBlock;
    size_t width = 6 * count;
    block.reset(width);
    for (size_t i = 0; i < count; ++i) {
        const btRigidBody& rigid = bodies[i + 1].body->rigid;
        if (rigid.getAngularFactor() != btVector3(1, 1, 1)) return false;
        for (size_t line = 6 * i; line < 6 * i + 6; ++line)
            std::fill(block.lower.begin() + ptrdiff_t(line * width + 6 * size_t(firstCoupled[i])),
                      block.lower.begin() + ptrdiff_t(line * width + line + 1), 0.0);
        btMatrix3x3 inertia = bodies[i + 1].inverseInertia.inverse();
        for (size_t k = 0; k < 3; ++k) {
            float inverseMass = float(bodies[i + 1].inverseMass[int(k)]);
            constexpr double frozen = 1e12; // kilograms, along an axis that is frozen
            block.lower[(6 * i + k) * width + 6 * i + k] = inverseMass > 0 ? 1 / double(inverseMass) : frozen;
            for (size_t j = 0; j <= k; ++j)
                block.lower[(6 * i + 3 + k) * width + 6 * i + 3 + j] = inertia[int(k)][int(j)];
        }
        for (size_t k = 0; k < 6; ++k) block.firstNonZero[6 * i + k] = 6 * firstCoupled[i];
    }
    std::fill(block.solution.begin(), block.solution.end(), 0.0);
    return true;
}

// Damping of an active contact along one of its axes, which makes the bodies move together; 0 for inactive ones.
Four IslandSolver::activeDamping(size_t point, int axis) const {
    Four mass = points[point].effectiveMass[axis];
    Four damping = 1000 * (mass > 0 ? maximum(mass, splat(heaviestMass / 50)) : splat(0));
    return damping * (axis ? activePoints[point].sticks : activePoints[point].presses);
}

void IslandSolver::addContactDamping(const ContactBatch& batch, size_t count) {
    BatchVelocities touching(batch, [this](int i) -> const Velocity& { return velocityChanges[size_t(i)]; });
    Four jacobian[12][12], scaledJacobian[12][12], force[12]{}; // of the six velocities of body a, then of body b
    int rowCount = 0;
    for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i) {
        const BatchPoint& point = points[i];
        Wide motion = touching.at(point);
        for (int k : {0, 1, 2}) {
            const Wide& axis = point.axes[k];
            Wide turnA = cross(point.armA, axis), turnB = cross(point.armB, axis);
            const Four axisRow[] = {axis.x,  axis.y,  axis.z,  turnA.x,  turnA.y,  turnA.z,
                                    -axis.x, -axis.y, -axis.z, -turnB.x, -turnB.y, -turnB.z};
            // A flat face rests on four corners, which constrain the same motion with slightly different results.
            // Finite damping tolerates that.
            Four damping = activeDamping(i, k), error = point.velocity.target[k] - dot(motion, axis);
            for (int row = 0; row < 12; ++row) {
                jacobian[rowCount][row] = axisRow[row];
                scaledJacobian[rowCount][row] = damping * axisRow[row];
                force[row] += scaledJacobian[rowCount][row] * error;
            }
            ++rowCount;
        }
    }
    auto moves = [&](const int(&bodyIndex)[4]) {
        return std::any_of(bodyIndex, bodyIndex + batch.count, [&](int i) { return i > 0 && size_t(i) <= count; });
    };
    Four damping[12][12];
    for (int row = moves(batch.a) ? 0 : 6, rows = moves(batch.b) ? 12 : 6; row < rows; ++row)
        for (int column = 0; column <= row; ++column) {
            Four all{};
            for (int i = 0; i < rowCount; ++i) all += scaledJacobian[i][row] * jacobian[i][column];
            damping[row][column] = all;
        }
    JointBlock& block = contactBlock;
    for (int lane = 0; lane < batch.count; ++lane) {
        const size_t bodyIndex[] = {size_t(batch.a[lane] - 1),
                                    size_t(batch.b[lane] - 1)}; // wraps around to a large value for static bodies
        for (size_t row = 0; row < 12; ++row) {
            if (bodyIndex[row / 6] >= count) continue;
            size_t line = 6 * bodyIndex[row / 6] + row % 6;
            block.solution[line] += force[row][lane];
            for (size_t column = 0; column <= row; ++column) {
                if (bodyIndex[column / 6] >= count) continue;
                size_t place = 6 * bodyIndex[column / 6] + column % 6; // only the lower triangle is used
                if (damping[row][column][lane] != 0)
                    block.lower[std::max(line, place) * 6 * count + std::min(line, place)] +=
                        damping[row][column][lane];
            }
        }
    }
}

// Applies the solution up to the first contact that would have to pull or slip, and releases that one. Returns true
// when all of it could be applied.
bool IslandSolver::applyActiveSet() {
    float fraction = 1;
    struct {
        size_t point = 0;
        int lane = -1;
    } pulling, slipping; // the contact to release
    for (size_t i = 0; i < points.size(); ++i) {
        Four impulse = maximum(points[i].velocity.impulse[0], splat(0)), change = activePoints[i].change[0];
        if (!any(impulse + change * fraction < 0)) continue;
        for (int lane = 0; lane < 4; ++lane)
            if (impulse[lane] + change[lane] * fraction < 0)
                fraction = impulse[lane] / -change[lane], pulling = {i, lane};
    }
    for (size_t i = 0; i < points.size(); ++i) {
        auto &impulse = points[i].velocity.impulse, &change = activePoints[i].change;
        auto slips = [&](float fraction) {
            Four one = impulse[1] + fraction * change[1], other = impulse[2] + fraction * change[2],
                 maxFriction = points[i].friction * (impulse[0] + fraction * change[0]);
            return (one * one + other * other > maxFriction * maxFriction) & (activePoints[i].sticks > 0);
        };
        if (!any(slips(fraction))) continue;
        for (int lane = 0; lane < 4; ++lane) {
            if (!slips(fraction)[lane]) continue;
            float low = 0, high = fraction;
            for (int k = 0; k < 8; ++k) (slips((low + high) / 2)[lane] ? high : low) = (low + high) / 2;
            fraction = low;
            slipping = {i, lane};
        }
    }
    for (const ContactBatch& batch : batches) {
        BatchVelocities touching(batch, [this](int i) -> const Velocity& { return velocityChanges[size_t(i)]; });
        for (size_t i = batch.firstPoint; i < batch.firstPoint + size_t(batch.maxPoints); ++i) {
            Wide impulse;
            for (int k : {0, 1, 2}) {
                Four change = activePoints[i].change[k] * fraction;
                points[i].velocity.impulse[k] += change;
                impulse = impulse + points[i].axes[k] * change;
            }
            touching.applyImpulse(points[i], impulse);
        }
        touching.store(velocityChanges);
    }
    if (slipping.lane >= 0) activePoints[slipping.point].sticks[slipping.lane] = 0;
    else if (pulling.lane >= 0)
        activePoints[pulling.point].presses[pulling.lane] = activePoints[pulling.point].sticks[pulling.lane] = 0;
    return slipping.lane < 0 && pulling.lane < 0;
}

}
