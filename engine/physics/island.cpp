#include "engine/physics/inside.h"

#include <LinearMath/btTransformUtil.h>

#include <algorithm>
#include <cmath>

namespace engine {

void Island::clear() {
    bodies.clear();
    contacts.clear();
    joints.clear();
    points = 0;
}

void IslandSolver::solve(Island& island, const Times& now) {
    times = now;
    begin(island);
    // Few contacts get more rounds: a stack stands straight, and a heap costs what it should.
    bool hangsTogether = !island.joints.empty();
    int rounds = std::clamp(4000 / std::max(island.points, 1), 10, 40);
    for (int round = 0; round < rounds / 2 && !solveContacts<false>(1e-3f); ++round) {}
    constexpr float rightEnough = 1e-4f; // metres a second
    bool isSettled = !hangsTogether && settleContacts();
    bool areJointsRight = hangsTogether && settleGrips(); // until the first round
    for (int round = 0; round < rounds; ++round) {
        bool isRight = std::exchange(areJointsRight, false) || solveJoints() < rightEnough;
        // The last word: nothing is held inside a wall. Four corners that know the same thing, not quite alike, never
        // agree.
        isRight &= solveContacts<true>(isSettled ? 3 * rightEnough : rightEnough);
        if (isRight) break;
        if (!hangsTogether && round % 12 == 6) isSettled = settleContacts();
        if (hangsTogether && round + 1 < rounds)
            hasten(round == 0); // it may go too far, so another round looks after it
    }
    finish(island);
}

// Feet and the body above them pass what is wrong to and fro, and each round takes only a small part of it away. So
// they go on along the way that the rounds took so far, by conjugate gradients, and begin anew once that leads away.
void IslandSolver::hasten(bool isFirst) {
    if (isFirst) courses.assign(2 * changes.size() + 3 * points.size() + rows.size(), {}), lastHaste = 0;
    Course* course = &courses[2 * changes.size()];
    Four sizes{};
    auto measure = [&](Four now) {
        Four step = now - (course++)->last;
        sizes += step * step;
    };
    for (const ContactPoints& point : points)
        for (const Four& impulse : point.speed.impulse) measure(impulse);
    for (const JointRow& row : rows) measure(Four{row.impulse});
    float haste = sum(sizes) + sizes[3], share = haste < lastHaste ? haste / lastHaste : 0;
    lastHaste = isFirst ? 0 : haste;

    course = courses.data();
    auto goOn = [&](Four now) {
        Four more = course->way * share;
        course->way = isFirst ? Four{} : now - course->last + more;
        return (course++)->last = now + more;
    };
    for (Motion& change : changes)
        four(change.linear) = goOn(four(change.linear)), four(change.turning) = goOn(four(change.turning));
    for (ContactPoints& point : points)
        for (Four& impulse : point.speed.impulse) impulse = goOn(impulse);
    for (JointRow& row : rows) row.impulse = goOn(Four{row.impulse})[0];
}

void IslandSolver::begin(Island& island) {
    bodies.assign(1, {});
    for (BodyState* body : island.bodies) {
        const btRigidBody& rigid = body->rigid;
        body->slot = int(bodies.size());
        SolverBody& one = bodies.emplace_back();
        one.body = body;
        one.now = {rigid.getLinearVelocity(), rigid.getAngularVelocity()};
        one.lightness = rigid.getLinearFactor() * rigid.getInvMass();
        for (int i = 0; i < 3; ++i) one.spin[i] = rigid.getInvInertiaTensorWorld()[i] * rigid.getAngularFactor()[i];
        if (body->isAhead) continue; // it had its share of the forces
        one.forced.linear = rigid.getTotalForce() * rigid.getInvMass() * times.step;
        one.forced.turning = rigid.getTotalTorque() * rigid.getInvInertiaTensorWorld() * times.step +
                             rigid.computeGyroscopicImpulseImplicit_Body(times.step);
    }
    changes.assign(bodies.size(), {});
    pushes.assign(bodies.size(), {});
    addContacts(island.contacts);
    rows.clear();
    for (Joint::State* joint : island.joints) addJoint(*joint);
    for (JointRow& row : rows) apply(row, std::exchange(row.impulse, 0.0f));
    gatherBlocks();
}

// Impulses are as long as the step that they were found for.
float IslandSolver::lasting(int a, int b) const {
    const BodyState* solved = bodies[size_t(a)].body ? bodies[size_t(a)].body : bodies[size_t(b)].body;
    return solved ? 0.95f * times.step / solved->solvedFor : 0;
}

int IslandSolver::find(BodyState* body) {
    if (!body || !body->isAwake()) return 0;
    if (body->isDynamic()) return body->slot;
    // Hands and lifts push in many islands at once, so they bear no mark of this one.
    btVector3 linear = body->rigid.getLinearVelocity(), turning = body->rigid.getAngularVelocity();
    for (size_t i = bodies.size(); i-- > 1 && !bodies[i].body;)
        if (bodies[i].now.linear == linear && bodies[i].now.turning == turning) return int(i);
    bodies.emplace_back().now = {linear, turning};
    changes.emplace_back();
    pushes.emplace_back();
    return int(bodies.size()) - 1;
}

// --- what comes of it

void IslandSolver::finish(Island& island) {
    if (!rows.empty()) repair();
    for (ContactPoints& point : points) {
        auto& impulse = point.speed.impulse;
        Four grip = point.friction * impulse[0] * 0.99f;
        FourFlags slides = impulse[1] * impulse[1] + impulse[2] * impulse[2] >= grip * grip;
        for (int lane = 0; lane < 4; ++lane)
            if (btManifoldPoint* source = point.source[lane]) {
                source->m_appliedImpulse = impulse[0][lane];
                source->m_appliedImpulseLateral1 = impulse[1][lane];
                source->m_appliedImpulseLateral2 = impulse[2][lane];
                if (slides[lane]) source->m_contactPointFlags &= ~isHeld;
            }
    }
    for (Joint::State* joint : island.joints) joint->forget();
    for (JointRow& row : rows) {
        Joint::State& joint = *row.joint;
        float force = row.impulse / times.step;
        joint.memory[row.slot] = force;
        joint.used |= 1u << row.slot;
        joint.force += row.along * force;
        if (row.along.isZero()) joint.torque += row.turnA * force;
    }
    for (size_t i = 1; i < bodies.size() && bodies[i].body; ++i) {
        const SolverBody& one = bodies[i];
        btRigidBody& rigid = one.body->rigid;
        rigid.setLinearVelocity(one.now.linear + one.forced.linear + changes[i].linear);
        rigid.setAngularVelocity(one.now.turning + one.forced.turning + changes[i].turning);
        one.body->solvedFor = times.step;
        one.body->shift = one.shift.linear;
        one.body->turningShift = one.shift.turning;
        if (pushes[i].linear.isZero() && pushes[i].turning.isZero()) continue;
        btTransform apart;
        btTransformUtil::integrateTransform(rigid.getWorldTransform(), pushes[i].linear, pushes[i].turning, times.step,
                                            apart);
        rigid.setWorldTransform(apart);
    }
}

}
