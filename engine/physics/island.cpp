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
    int rounds = std::clamp(4000 / std::max(island.points, 1), 10, 40);
    pushApart(rounds / 2);
    constexpr float rightEnough = 1e-4f; // metres a second
    for (int round = 0; round < rounds; ++round) {
        float wrong = solveJoints();
        wrong = std::max(wrong, solveContacts()); // the last word: nothing is held inside a wall
        if (wrong < rightEnough) break;
        if (round % 12 == 6) settleContacts();
    }
    finish(island);
}

void IslandSolver::begin(Island& island) {
    bodies.assign(1, {});
    for (BodyState* body : island.bodies) {
        const btRigidBody& rigid = body->rigid;
        body->slot = int(bodies.size());
        SolverBody& one = bodies.emplace_back();
        one.body = body;
        one.linear = rigid.getLinearVelocity();
        one.turning = rigid.getAngularVelocity();
        one.lightness = rigid.getLinearFactor() * rigid.getInvMass();
        if (body->isAhead) continue; // it had its share of the forces
        one.forced = rigid.getTotalForce() * rigid.getInvMass() * times.step;
        one.torqued = rigid.getTotalTorque() * rigid.getInvInertiaTensorWorld() * times.step + rigid.computeGyroscopicImpulseImplicit_Body(times.step);
    }
    contacts.clear();
    for (const Handed* contact : island.contacts) addContact(*contact);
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
        if (bodies[i].linear == linear && bodies[i].turning == turning) return int(i);
    SolverBody& one = bodies.emplace_back();
    one.linear = linear;
    one.turning = turning;
    return int(bodies.size()) - 1;
}

// --- contacts

void IslandSolver::addRow(const ContactPart& part, ContactRow& row, const btVector3& along, const btVector3& armA, const btVector3& armB) const {
    row.along.setValue(along.x(), along.y(), along.z());
    row.turnA = armA.cross(along);
    row.turnB = -armB.cross(along);
    btScalar resistance = 0;
    auto weigh = [&](const SolverBody& body, const btVector3& turn, btVector3& spin) {
        spin = btVector3(0, 0, 0);
        if (!body.body) return;
        spin = body.body->rigid.getInvInertiaTensorWorld() * turn * body.body->rigid.getAngularFactor();
        resistance += (along * body.lightness).dot(along) + spin.dot(turn);
    };
    weigh(bodies[size_t(part.a)], row.turnA, row.spinA);
    weigh(bodies[size_t(part.b)], row.turnB, row.spinB);
    row.inverse = resistance > 0 ? float(1 / resistance) : 0;
}

void IslandSolver::addContact(const Handed& contact) {
    int a = find(contact.a->body), b = find(contact.b->body);
    rub(contact, a, b);
    float lasts = lasting(a, b);
    auto arm = [](const ColliderState& c, const btVector3& point) { return c.body ? point - c.body->rigid.getWorldTransform().getOrigin() : btVector3(0, 0, 0); };
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i) {
        btManifoldPoint& point = contact.manifold->getContactPoint(i);
        ContactPart part;
        part.a = a;
        part.b = b;
        part.point = &point;
        part.friction = point.m_combinedFriction;
        btVector3 armA = arm(*contact.a, point.getPositionWorldOnA()), armB = arm(*contact.b, point.getPositionWorldOnB());
        const btVector3& normal = point.m_normalWorldOnB;
        const SolverBody &one = bodies[size_t(a)], &other = bodies[size_t(b)];
        auto before = [&](const ContactRow& row) { return float(row.along.dot(one.linear - other.linear) + row.turnA.dot(one.turning) + row.turnB.dot(other.turning)); };
        auto forced = [&](const ContactRow& row) { return float(row.along.dot(one.forced - other.forced) + row.turnA.dot(one.torqued) + row.turnB.dot(other.torqued)); };

        addRow(part, part.away, normal, armA, armB);
        constexpr float leastBounce = 0.2f; // metres a second
        float speed = before(part.away), gap = point.getDistance();
        float bounce = speed < -leastBounce ? -speed * point.m_combinedRestitution : 0;
        part.away.target = bounce - speed - forced(part.away) - std::max(gap, 0.0f) / times.step;
        part.apart = -gap * (gap < 0 ? 0.2f : 1) / times.step;

        btVector3 sides[2];
        btPlaneSpace1(normal, sides[0], sides[1]);
        for (int k = 0; k < 2; ++k) {
            addRow(part, part.side[k], sides[k], armA, armB);
            part.side[k].target = -before(part.side[k]) - forced(part.side[k]);
        }
        noteHold(contact, part);
        contacts.push_back(part);
        // It mostly presses as it did a step ago.
        ContactPart& added = contacts.back();
        apply(added, added.away, point.m_appliedImpulse * lasts);
        apply(added, added.side[0], point.m_appliedImpulseLateral1 * lasts);
        apply(added, added.side[1], point.m_appliedImpulseLateral2 * lasts);
    }
}
static bool isRound(const ColliderState& c) { return c.kind == ColliderState::Kind::Sphere || c.kind == ColliderState::Kind::Capsule; }

// What rolls or spins on the spot comes to rest.
void IslandSolver::rub(const Handed& contact, int a, int b) {
    constexpr float resistance = 0.01f; // of the pressure, at the form's own radius
    float radius = 0, pressure = 0;
    for (const ColliderState* c : {contact.a, contact.b})
        if (isRound(*c)) radius = std::max(radius, c->innerRadius);
    if (radius == 0) return;
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i) pressure += contact.manifold->getContactPoint(i).m_appliedImpulse;
    SolverBody &one = bodies[size_t(a)], &other = bodies[size_t(b)];
    btVector3 turning = one.turning + one.turnChange - other.turning - other.turnChange;
    btScalar speed = turning.length();
    if (!(pressure > 0) || speed < 1e-6f) return;
    btVector3 axis = turning / speed;
    auto spin = [&](const SolverBody& body) { return body.body ? body.body->rigid.getInvInertiaTensorWorld() * axis * body.body->rigid.getAngularFactor() : btVector3(0, 0, 0); };
    btVector3 spinA = spin(one), spinB = spin(other);
    btScalar give = (spinA + spinB).dot(axis);
    if (!(give > 0)) return;
    btScalar impulse = std::min(speed / give, btScalar(resistance * radius * pressure * lasting(a, b)));
    one.turnChange -= spinA * impulse;
    other.turnChange += spinB * impulse;
}

// Friction only stops motion, so things that are pushed out of each other would creep away bit by bit, and stacks lean over.
// What sticks is brought back to where it began to.
void IslandSolver::noteHold(const Handed& contact, ContactPart& part) const {
    btManifoldPoint& point = *part.point;
    part.rolls = isRound(*contact.a) || isRound(*contact.b); // away from any point that it lay on
    if (part.rolls) return;
    if (!(point.m_contactPointFlags & isHeld)) {
        point.m_contactPointFlags |= isHeld;
        point.m_lateralFrictionDir1 = contact.a->object.getWorldTransform().invXform(point.getPositionWorldOnA());
        point.m_lateralFrictionDir2 = contact.b->object.getWorldTransform().invXform(point.getPositionWorldOnB());
        return;
    }
    btVector3 off = contact.a->object.getWorldTransform() * point.m_lateralFrictionDir1 - contact.b->object.getWorldTransform() * point.m_lateralFrictionDir2;
    constexpr float most = 0.1f; // metres a second
    for (int k = 0; k < 2; ++k) part.back[k] = std::clamp(float(-off.dot(part.side[k].along)) * 0.2f / times.step, -most, most);
}
// Returns the motion that was still wrong.
float IslandSolver::solveContacts() {
    float most = 0;
    for (ContactPart& part : contacts) {
        float wrong = missing(part, part.away), change = std::max(part.away.impulse + wrong * part.away.inverse, 0.0f) - part.away.impulse;
        apply(part, part.away, change);
        most = std::max(most, std::abs(change) / part.away.inverse);
    }
    for (ContactPart& part : contacts) {
        ContactRow &one = part.side[0], &other = part.side[1];
        float grip = part.friction * part.away.impulse;
        if (grip <= 0 && one.impulse == 0 && other.impulse == 0) continue;
        float first = one.impulse + missing(part, one) * one.inverse, second = other.impulse + missing(part, other) * other.inverse;
        float wanted = std::sqrt(first * first + second * second), share = wanted > grip ? grip / wanted : 1;
        float changes[] = {first * share - one.impulse, second * share - other.impulse};
        for (int k = 0; k < 2; ++k) {
            apply(part, part.side[k], changes[k]);
            most = std::max(most, std::abs(changes[k]) / part.side[k].inverse);
        }
    }
    return most;
}

// What overlaps gets apart without becoming faster, and without slipping.
void IslandSolver::pushApart(int rounds) {
    auto push = [this](const ContactPart& part, const ContactRow& row, float change) {
        SolverBody &a = bodies[size_t(part.a)], &b = bodies[size_t(part.b)];
        Four along = four(row.along) * change;
        four(a.push) += along * four(a.lightness);
        four(a.turnPush) += four(row.spinA) * change;
        four(b.push) -= along * four(b.lightness);
        four(b.turnPush) += four(row.spinB) * change;
    };
    auto motion = [this](const ContactPart& part, const ContactRow& row) {
        const SolverBody &a = bodies[size_t(part.a)], &b = bodies[size_t(part.b)];
        return sum(four(row.along) * (four(a.push) - four(b.push)) + four(row.turnA) * four(a.turnPush) + four(row.turnB) * four(b.turnPush));
    };
    for (int round = 0; round < rounds; ++round) {
        float most = 0;
        for (ContactPart& part : contacts) {
            float sum = std::max(part.push + (part.apart - motion(part, part.away)) * part.away.inverse, 0.0f), change = sum - part.push;
            part.push = sum;
            push(part, part.away, change);
            most = std::max(most, std::abs(change) / part.away.inverse);
            float grip = part.friction * part.away.impulse;
            if (part.rolls || !(grip > 0)) continue;
            for (int k = 0; k < 2; ++k) {
                float sum = std::clamp(part.pull[k] + (part.back[k] - motion(part, part.side[k])) * part.side[k].inverse, -grip, grip), change = sum - part.pull[k];
                part.pull[k] = sum;
                push(part, part.side[k], change);
                most = std::max(most, std::abs(change) / part.side[k].inverse);
            }
        }
        if (most < 1e-3f) break; // metres a second
    }
}

// --- what comes of it

void IslandSolver::finish(Island& island) {
    if (!rows.empty()) repair();
    for (ContactPart& part : contacts) {
        part.point->m_appliedImpulse = part.away.impulse;
        part.point->m_appliedImpulseLateral1 = part.side[0].impulse;
        part.point->m_appliedImpulseLateral2 = part.side[1].impulse;
        if (part.isSliding()) part.point->m_contactPointFlags &= ~isHeld;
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
    for (SolverBody& one : bodies) {
        if (!one.body) continue;
        btRigidBody& rigid = one.body->rigid;
        rigid.setLinearVelocity(one.linear + one.forced + one.change);
        rigid.setAngularVelocity(one.turning + one.torqued + one.turnChange);
        one.body->solvedFor = times.step;
        one.body->shift = one.shift;
        one.body->turningShift = one.turnShift;
        if (one.push.isZero() && one.turnPush.isZero()) continue;
        btTransform apart;
        btTransformUtil::integrateTransform(rigid.getWorldTransform(), one.push, one.turnPush, times.step, apart);
        rigid.setWorldTransform(apart);
    }
}

}
