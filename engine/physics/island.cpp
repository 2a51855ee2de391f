#include "engine/physics/inside.h"

#include <LinearMath/btTransformUtil.h>

#include <algorithm>
#include <cmath>

namespace engine {

void Island::clear() {
    bodies.clear();
    contacts.clear();
    joints.clear();
    pointCount = 0;
}

void IslandSolver::solve(Island& island, const Times& now) {
    times = now;
    // Only the result shows the tension of a slack chain that snaps tight. If the links need more inertia for it, they
    // get it, and the island is solved again. Limbs that an impact has separated stay light, because light limbs move
    // back together more easily.
    constexpr int maxTries = 4;
    for (int tries = 1;; ++tries) {
        iterate(island);
        measureForces(island);
        auto isUnstable = [&](const BodyState* body) { return !body->joints.empty() && !body->isStable(times.step); };
        auto isSeparated = [](const JointRow& row) {
            return !row.axis.isZero() && std::abs(row.correction) >= maxCorrectionSpeed;
        };
        if (tries == maxTries || std::none_of(island.bodies.begin(), island.bodies.end(), isUnstable) ||
            std::any_of(rows.begin(), rows.end(), isSeparated))
            break;
        for (BodyState* body : island.bodies)
            if (!body->joints.empty()) body->stabilise(times.step, true);
    }
    finish(island);
}

// Stores the forces of the joints, also for the warm start.
void IslandSolver::measureForces(const Island& island) {
    for (Joint::State* joint : island.joints) joint->clearForces();
    for (const JointRow& row : rows) {
        Joint::State& joint = *row.joint;
        float force = row.impulse / times.step;
        joint.lastForces[row.slot] = force;
        joint.usedSlots |= 1u << row.slot;
        joint.force += row.axis * force;
        if (row.axis.isZero()) joint.torque += row.angularA * force;
    }
}

void IslandSolver::iterate(Island& island) {
    begin(island);
    // More iterations for few contacts keep stacks upright; fewer for many contacts limit the cost of a heap.
    bool hasJoints = !island.joints.empty();
    int rounds = std::clamp(4000 / std::max(island.pointCount, 1), 10, 40);
    for (int round = 0; round < rounds / 2 && !solveContacts<false>(1e-3f); ++round) {}
    solveVelocities(hasJoints, rounds);
    // How far the bodies rotate in this step shows only in the result. With their exact arcs, chains keep their energy.
    constexpr int maxTries = 4;
    for (int tries = 0; island.contacts.empty() && hasJoints && tries < maxTries && updateArcs() > 1e-4f; ++tries)
        solveVelocities(hasJoints, rounds);
    if (!hasJoints && hasBounces) limitBounces(rounds);
    if (!hasJoints && hasSurges) removeSurges(rounds);
}

void IslandSolver::solveVelocities(bool hasJoints, int rounds) {
    constexpr float tolerance = 1e-4f; // metres per second
    bool areContactsSolved = !hasJoints && solveContactsDirectly();
    bool areJointsSolved = hasJoints && solveBoundedRows(); // only valid until the first contact iteration
    for (int round = 0; round < rounds; ++round) {
        bool isSolved = std::exchange(areJointsSolved, false) || solveJoints() < tolerance;
        // Contacts are solved last, so that nothing is held inside a wall. They need a wider tolerance after a direct
        // solution, because the corners of a face never agree exactly.
        isSolved &= solveContacts<true>(areContactsSolved ? 3 * tolerance : tolerance);
        if (isSolved) break;
        if (!hasJoints && round % 12 == 6) areContactsSolved = solveContactsDirectly();
        if (hasJoints && round + 1 < rounds) accelerate(round == 0); // may overshoot, so it needs another iteration
    }
}

// Between a foot and the heavy body above it, each iteration removes only a small part of the error. This extrapolates
// from the changes of the last iterations (nonlinear conjugate gradients), and restarts when the changes grow.
void IslandSolver::accelerate(bool isFirst) {
    if (isFirst) trends.assign(2 * velocityChanges.size() + 3 * points.size() + rows.size(), {}), lastStepSize = 0;
    Trend* trend = &trends[2 * velocityChanges.size()];
    Four sizes{};
    auto measure = [&](Four current) {
        Four step = current - (trend++)->previous;
        sizes += step * step;
    };
    for (const BatchPoint& point : points)
        for (const Four& impulse : point.velocity.impulse) measure(impulse);
    for (const JointRow& row : rows) measure(Four{row.impulse});
    float stepSize = sum(sizes) + sizes[3], factor = stepSize < lastStepSize ? stepSize / lastStepSize : 0;
    lastStepSize = isFirst ? 0 : stepSize;

    trend = trends.data();
    auto extrapolate = [&](Four current) {
        Four extra = trend->direction * factor;
        trend->direction = isFirst ? Four{} : current - trend->previous + extra;
        return (trend++)->previous = current + extra;
    };
    for (Velocity& change : velocityChanges)
        four(change.linear) = extrapolate(four(change.linear)),
        four(change.angular) = extrapolate(four(change.angular));
    for (BatchPoint& point : points)
        for (Four& impulse : point.velocity.impulse) impulse = extrapolate(impulse);
    for (JointRow& row : rows) row.impulse = extrapolate(Four{row.impulse})[0];
}

static bool isFlying(const Island& island) {
    auto canMove = [](const BodyState* body) {
        return body && body->isDynamic() && body->rigid.getLinearFactor() == btVector3(1, 1, 1);
    };
    return island.contacts.empty() && std::all_of(island.joints.begin(), island.joints.end(), [&](Joint::State* joint) {
               return canMove(joint->own()) && canMove(joint->other());
           });
}

void IslandSolver::begin(Island& island) {
    bodies.assign(1, {});
    for (BodyState* body : island.bodies) {
        const btRigidBody& rigid = body->rigid;
        body->solverIndex = int(bodies.size());
        SolverBody& one = bodies.emplace_back();
        one.body = body;
        one.velocity = {rigid.getLinearVelocity(), rigid.getAngularVelocity()};
        one.inverseMass = rigid.getLinearFactor() * rigid.getInvMass();
        one.inverseInertia = body->inverseInertia();
        if (body->hasFinishedStep) continue; // its forces were already applied to the whole step
        one.forceVelocity.linear = rigid.getTotalForce() * rigid.getInvMass() * times.step;
        one.forceVelocity.angular = rigid.getTotalTorque() * one.inverseInertia * times.step;
        // Gyroscopic torque would also turn a body about its frozen axes.
        if (rigid.getAngularFactor() != btVector3(1, 1, 1)) continue;
        one.isGyroscopic = island.contacts.empty() || island.joints.empty();
        // Loses energy, which calms held items. Bullet ignores it for inertias below about 0.005 kg m².
        if (!one.isGyroscopic) one.forceVelocity.angular += rigid.computeGyroscopicImpulseImplicit_Body(times.step);
    }
    if (isFlying(island)) { // the mass centre moves at the mean velocity of the step
        btVector3 change(0, 0, 0);
        btScalar mass = 0;
        for (const BodyState* body : island.bodies) mass += body->body.mass();
        for (const BodyState* body : island.bodies)
            change += bodies[size_t(body->solverIndex)].forceVelocity.linear * (body->body.mass() / mass);
        for (SolverBody& one : bodies) one.correction.linear = change * -0.5f;
    }
    velocityChanges.assign(bodies.size(), {});
    pushVelocities.assign(bodies.size(), {});
    if (!island.joints.empty()) rotateBodies();
    addContacts(island.contacts);
    rows.clear();
    for (Joint::State* joint : island.joints) addJoint(*joint);
    for (JointRow& row : rows) applyImpulse(row, std::exchange(row.impulse, 0.0f));
    buildBlocks();
}

void IslandSolver::rotateBodies() {
    for (size_t i = 1; i < bodies.size(); ++i) {
        SolverBody& one = bodies[i];
        btVector3 start = one.velocity.angular + one.forceVelocity.angular + velocityChanges[i].angular;
        one.rotation = one.isGyroscopic ? one.body->freeRotation(start, times.step) : FreeRotation{start, start, start};
    }
}

// Scales the last impulses to the length of this step.
float IslandSolver::warmStartFactor(int a, int b) const {
    const BodyState* body = bodies[size_t(a)].body ? bodies[size_t(a)].body : bodies[size_t(b)].body;
    return body ? 0.95f * times.step / body->impulseStep : 0;
}

int IslandSolver::indexOf(BodyState* body) {
    if (!body || !body->isAwake()) return 0;
    if (body->isDynamic()) return body->solverIndex;
    // Kinematic bodies such as hands and lifts may be in several islands at once, so they can't store an index. They
    // are found by their velocity.
    btVector3 linear = body->rigid.getLinearVelocity(), turning = body->rigid.getAngularVelocity();
    for (size_t i = bodies.size(); i-- > 1 && !bodies[i].body;)
        if (bodies[i].velocity.linear == linear && bodies[i].velocity.angular == turning) return int(i);
    SolverBody& added = bodies.emplace_back();
    added.velocity = {linear, turning};
    added.rotation = {turning, turning, turning};
    velocityChanges.emplace_back();
    pushVelocities.emplace_back();
    return int(bodies.size()) - 1;
}

// --- results

void IslandSolver::finish(Island& island) {
    rotateBodies();
    if (!rows.empty()) correctPositions();
    for (BatchPoint& point : points) {
        auto& impulse = point.velocity.impulse;
        Four maxFriction = point.friction * impulse[0] * 0.99f;
        FourFlags slides = impulse[1] * impulse[1] + impulse[2] * impulse[2] >= maxFriction * maxFriction;
        for (int lane = 0; lane < 4; ++lane)
            if (btManifoldPoint* source = point.source[lane]) {
                source->m_appliedImpulse = impulse[0][lane];
                source->m_appliedImpulseLateral1 = impulse[1][lane];
                source->m_appliedImpulseLateral2 = impulse[2][lane];
                if (slides[lane]) source->m_contactPointFlags &= ~hasFrictionAnchors;
            }
    }
    for (Joint::State* joint : island.joints) {
        joint->meanForce += joint->force * (times.step / times.wholeStep);
        joint->meanTorque += joint->torque * (times.step / times.wholeStep);
    }
    for (size_t i = 1; i < bodies.size() && bodies[i].body; ++i) {
        const SolverBody& one = bodies[i];
        btRigidBody& rigid = one.body->rigid;
        rigid.setLinearVelocity(one.velocity.linear + one.forceVelocity.linear + velocityChanges[i].linear);
        rigid.setAngularVelocity(one.rotation.end);
        one.body->impulseStep = times.step;
        one.body->correction = {one.correction.linear, one.correction.angular + one.rotation.mean - one.rotation.end};
        if (pushVelocities[i].linear.isZero() && pushVelocities[i].angular.isZero()) continue;
        btTransform separated;
        btTransformUtil::integrateTransform(rigid.getWorldTransform(), pushVelocities[i].linear,
                                            pushVelocities[i].angular, times.step, separated);
        rigid.setWorldTransform(separated);
    }
}

}
