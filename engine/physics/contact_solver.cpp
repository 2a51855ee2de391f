#include "engine/physics/inside.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace engine {

namespace {

template <class MotionOf> void gather(const int (&who)[4], const MotionOf& motionOf, Wide& linear, Wide& turning) {
    const Motion *a = &motionOf(who[0]), *b = &motionOf(who[1]), *c = &motionOf(who[2]), *d = &motionOf(who[3]);
    linear = Wide::of(four(a->linear), four(b->linear), four(c->linear), four(d->linear));
    turning = Wide::of(four(a->turning), four(b->turning), four(c->turning), four(d->turning));
}
void scatter(std::vector<Motion>& motions, const int (&who)[4], const Wide& linear, const Wide& turning) {
    Motion *a = &motions[size_t(who[0])], *b = &motions[size_t(who[1])], *c = &motions[size_t(who[2])],
           *d = &motions[size_t(who[3])];
    linear.to(four(a->linear), four(b->linear), four(c->linear), four(d->linear));
    turning.to(four(a->turning), four(b->turning), four(c->turning), four(d->turning));
}

// The motions of bodies that touch.
struct Touching {
    template <class MotionOf> Touching(const ContactPairs& pairs, const MotionOf& motionOf) : pairs(pairs) {
        gather(pairs.a, motionOf, linearA, turningA);
        gather(pairs.b, motionOf, linearB, turningB);
    }
    [[gnu::always_inline]] Wide at(const ContactPoints& point) const {
        return linearA + cross(turningA, point.armA) - linearB - cross(turningB, point.armB);
    }
    [[gnu::always_inline]] void push(const ContactPoints& point, const Wide& impulse) {
        linearA = linearA + impulse * pairs.lightA;
        linearB = linearB - impulse * pairs.lightB;
        Wide a = cross(point.armA, impulse), b = cross(point.armB, impulse);
        turningA = turningA + Wide{dot(pairs.spinA[0], a), dot(pairs.spinA[1], a), dot(pairs.spinA[2], a)};
        turningB = turningB - Wide{dot(pairs.spinB[0], b), dot(pairs.spinB[1], b), dot(pairs.spinB[2], b)};
    }
    void store(std::vector<Motion>& motions) const {
        scatter(motions, pairs.a, linearA, turningA);
        scatter(motions, pairs.b, linearB, turningB);
    }
    const ContactPairs& pairs;
    Wide linearA, turningA, linearB, turningB;
};

bool isRound(const ColliderState& c) {
    return c.kind == ColliderState::Kind::Sphere || c.kind == ColliderState::Kind::Capsule;
}

}

void IslandSolver::addContacts(const std::vector<Handed*>& contacts) {
    pairs.clear();
    pairUp(contacts);
    size_t count = 0;
    for (ContactPairs& four : pairs) four.first = std::exchange(count, count + size_t(four.room));
    points.assign(count, {});
    for (size_t i = 0; i < contacts.size(); ++i) addContact(*contacts[i], pairs[size_t(places[i] / 4)], places[i] % 4);
    for (ContactPairs& four : pairs) prepare(four);
}

// What stands still comes last, so it has the last word in each round: rather one thing in another than in the floor.
void IslandSolver::pairUp(const std::vector<Handed*>& contacts) {
    constexpr size_t window = 64; // the last pairs, which may take one more
    places.clear();
    taken.clear();
    size_t begin = 0;
    uint64_t open = 0;
    bool onGround = false;
    for (Handed* contact : contacts) {
        int who[2] = {find(contact->a->body), find(contact->b->body)};
        taken.resize(bodies.size());
        bool moves[2] = {bodies[size_t(who[0])].body != nullptr, bodies[size_t(who[1])].body != nullptr};
        bool startsAnew = !onGround && !(moves[0] && moves[1]);
        onGround |= startsAnew;
        uint64_t busy = 0;
        for (int side : {0, 1})
            if (moves[side]) busy |= taken[size_t(who[side])];
        size_t place = size_t(std::countr_zero(open & ~busy));
        if (startsAnew || place == 64) {
            if (startsAnew || pairs.size() - begin == window) {
                begin = pairs.size();
                open = 0;
                std::fill(taken.begin(), taken.end(), 0);
            }
            place = pairs.size() - begin;
            pairs.emplace_back();
            open |= uint64_t(1) << place;
        }
        ContactPairs& four = pairs[begin + place];
        int lane = four.count++;
        if (four.count == 4) open &= ~(uint64_t(1) << place);
        for (int side : {0, 1})
            if (moves[side]) taken[size_t(who[side])] |= uint64_t(1) << place;
        four.a[lane] = who[0];
        four.b[lane] = who[1];
        four.room = std::max(four.room, contact->manifold->getNumContacts());
        places.push_back(int(begin + place) * 4 + lane);
    }
}

// Friction only stops motion, so things that are pushed out of each other would creep away bit by bit, and stacks lean
// over. What sticks is brought back to where it began to. Returns how far it is off.
static btVector3 offFromHold(const Handed& contact, btManifoldPoint& point) {
    const btTransform &a = contact.a->object.getWorldTransform(), &b = contact.b->object.getWorldTransform();
    if (point.m_contactPointFlags & isHeld) return a * point.m_lateralFrictionDir1 - b * point.m_lateralFrictionDir2;
    point.m_contactPointFlags |= isHeld;
    point.m_lateralFrictionDir1 = a.invXform(point.getPositionWorldOnA());
    point.m_lateralFrictionDir2 = b.invXform(point.getPositionWorldOnB());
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

void IslandSolver::addContact(const Handed& contact, ContactPairs& pairs, int lane) {
    int a = pairs.a[lane], b = pairs.b[lane];
    rub(contact, a, b);
    const SolverBody &one = bodies[size_t(a)], &other = bodies[size_t(b)];
    pairs.lightA.set(lane, one.lightness);
    pairs.lightB.set(lane, other.lightness);
    for (int i = 0; i < 3; ++i) pairs.spinA[i].set(lane, one.spin[i]), pairs.spinB[i].set(lane, other.spin[i]);

    float friction =
        combine(contact.a->friction, contact.b->friction, contact.a->frictionCombine, contact.b->frictionCombine);
    float rest = combine(contact.a->staticFriction, contact.b->staticFriction, contact.a->frictionCombine,
                         contact.b->frictionCombine);
    float bounce =
        combine(contact.a->bounciness, contact.b->bounciness, contact.a->bounceCombine, contact.b->bounceCombine);
    auto slides = [&](const btVector3& normal, const btVector3& armA, const btVector3& armB) {
        btVector3 speed =
            one.now.linear + one.now.turning.cross(armA) - other.now.linear - other.now.turning.cross(armB);
        constexpr float still = 0.01f; // metres a second
        return (speed - normal * normal.dot(speed)).length2() >= still * still;
    };
    float lasts = lasting(a, b);
    bool rolls = isRound(*contact.a) || isRound(*contact.b); // away from any point that it lay on
    auto middle = [](const ColliderState& c) {
        return c.body ? c.body->rigid.getWorldTransform().getOrigin() : btVector3(0, 0, 0);
    };
    btVector3 middleA = middle(*contact.a), middleB = middle(*contact.b), normal(0, 0, 0), sides[2];
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i) {
        btManifoldPoint& point = contact.manifold->getContactPoint(i);
        ContactPoints& place = points[pairs.first + size_t(i)];
        if (i == 0 || !(point.m_normalWorldOnB == normal))
            btPlaneSpace1(normal = point.m_normalWorldOnB, sides[0], sides[1]);
        place.axes[0].set(lane, normal);
        place.axes[1].set(lane, sides[0]);
        place.axes[2].set(lane, sides[1]);
        btVector3 armA = point.getPositionWorldOnA() - middleA, armB = point.getPositionWorldOnB() - middleB;
        place.armA.set(lane, armA);
        place.armB.set(lane, armB);
        place.friction[lane] = rest == friction || slides(normal, armA, armB) ? friction : rest;
        // It mostly presses as it did a step ago.
        place.speed.impulse[0][lane] = point.m_appliedImpulse * lasts;
        place.speed.impulse[1][lane] = point.m_appliedImpulseLateral1 * lasts;
        place.speed.impulse[2][lane] = point.m_appliedImpulseLateral2 * lasts;
        place.source[lane] = &point;
        // The rest is written out by `prepare`.
        place.speed.wanted[0][lane] = bounce;
        place.place.wanted[0][lane] = point.getDistance();
        if (rolls) continue;
        btVector3 off = offFromHold(contact, point);
        place.grip[lane] = place.friction[lane] * place.speed.impulse[0][lane];
        for (int k : {0, 1}) place.place.wanted[1 + k][lane] = -off.dot(sides[k]);
    }
}

void IslandSolver::prepare(ContactPairs& pairs) {
    Touching now(pairs, [this](int i) -> const Motion& { return bodies[size_t(i)].now; });
    Touching forced(pairs, [this](int i) -> const Motion& { return bodies[size_t(i)].forced; });
    Touching changed(pairs, [this](int i) -> const Motion& { return changes[size_t(i)]; });
    for (size_t i = pairs.first; i < pairs.first + size_t(pairs.room); ++i) {
        ContactPoints& point = points[i];
        Wide speed = now.at(point), more = forced.at(point);
        for (int k : {0, 1, 2}) {
            Wide turnA = cross(point.armA, point.axes[k]), turnB = cross(point.armB, point.axes[k]);
            Four give =
                dot(point.axes[k] * pairs.lightA, point.axes[k]) + dot(point.axes[k] * pairs.lightB, point.axes[k]);
            give += dot(turnA, {dot(pairs.spinA[0], turnA), dot(pairs.spinA[1], turnA), dot(pairs.spinA[2], turnA)});
            give += dot(turnB, {dot(pairs.spinB[0], turnB), dot(pairs.spinB[1], turnB), dot(pairs.spinB[2], turnB)});
            point.inverse[k] = give > 0 ? 1 / give : all(0);
        }
        Four restitution = point.speed.wanted[0], gap = point.place.wanted[0], into = dot(speed, point.axes[0]);
        constexpr float leastBounce = 0.2f; // metres a second
        Four bounce = into < -leastBounce ? -into * restitution : all(0);
        point.speed.wanted[0] = bounce - into - dot(more, point.axes[0]) - most(gap, all(0)) / times.step;
        point.place.wanted[0] = -gap * (gap < 0 ? all(0.2f) : all(1)) / times.step;
        constexpr float fastest = 0.1f; // metres a second
        for (int k : {1, 2}) {
            point.speed.wanted[k] = -dot(speed + more, point.axes[k]);
            point.place.wanted[k] = least(most(point.place.wanted[k] * 0.2f / times.step, all(-fastest)), all(fastest));
        }
        changed.push(point, point.axes[0] * point.speed.impulse[0] + point.axes[1] * point.speed.impulse[1] +
                                point.axes[2] * point.speed.impulse[2]);
    }
    changed.store(changes);
}

// What rolls or spins on the spot comes to rest.
void IslandSolver::rub(const Handed& contact, int a, int b) {
    constexpr float resistance = 0.01f; // of the pressure, at the form's own radius
    float radius = 0, pressure = 0;
    for (const ColliderState* c : {contact.a, contact.b})
        if (isRound(*c)) radius = std::max(radius, c->innerRadius);
    if (radius == 0) return;
    for (int i = 0; i < contact.manifold->getNumContacts(); ++i)
        pressure += contact.manifold->getContactPoint(i).m_appliedImpulse;
    btVector3 turning = bodies[size_t(a)].now.turning + changes[size_t(a)].turning - bodies[size_t(b)].now.turning -
                        changes[size_t(b)].turning;
    btScalar speed = turning.length();
    if (!(pressure > 0) || speed < 1e-6f) return;
    btVector3 axis = turning / speed, spinA = bodies[size_t(a)].spin * axis, spinB = bodies[size_t(b)].spin * axis;
    btScalar give = (spinA + spinB).dot(axis);
    if (!(give > 0)) return;
    btScalar impulse = std::min(speed / give, btScalar(resistance * radius * pressure * lasting(a, b)));
    changes[size_t(a)].turning -= spinA * impulse;
    changes[size_t(b)].turning += spinB * impulse;
}

// One round, for the bodies' speeds or for their places. Says whether no motion was further off than `enough`.
template <bool isSpeed> bool IslandSolver::solveContacts(float enough) {
    std::vector<Motion>& motions = isSpeed ? changes : pushes;
    FourFlags isOff{};
    for (ContactPairs& four : pairs) {
        Touching touching(four, [&](int i) -> const Motion& { return motions[size_t(i)]; });
        ContactPoints *begin = &points[four.first], *end = begin + four.room;
        for (ContactPoints* point = begin; point < end; ++point) {
            ContactPoints::Aim& aim = isSpeed ? point->speed : point->place;
            Four impulse =
                most(aim.impulse[0] + (aim.wanted[0] - dot(touching.at(*point), point->axes[0])) * point->inverse[0],
                     all(0));
            Four change = impulse - aim.impulse[0];
            aim.impulse[0] = impulse;
            touching.push(*point, point->axes[0] * change);
            isOff |= size(change) > point->inverse[0] * enough;
        }
        for (ContactPoints* point = begin; point < end; ++point) {
            ContactPoints::Aim& aim = isSpeed ? point->speed : point->place;
            Four grip = isSpeed ? point->friction * aim.impulse[0] : point->grip;
            Wide motion = touching.at(*point);
            Four one = aim.impulse[1] + (aim.wanted[1] - dot(motion, point->axes[1])) * point->inverse[1];
            Four other = aim.impulse[2] + (aim.wanted[2] - dot(motion, point->axes[2])) * point->inverse[2];
            Four pull = one * one + other * other;
            if (FourFlags slips = pull > grip * grip; any(slips)) { // mostly all stick, and need not wait for a root
                Four share = slips ? grip / root(pull) : all(1);
                one = one * share;
                other = other * share;
            }
            one = one - aim.impulse[1];
            other = other - aim.impulse[2];
            aim.impulse[1] += one;
            aim.impulse[2] += other;
            touching.push(*point, point->axes[1] * one + point->axes[2] * other);
            isOff |= (size(one) > point->inverse[1] * enough) | (size(other) > point->inverse[2] * enough);
        }
        touching.store(motions);
    }
    return !any(isOff);
}
template bool IslandSolver::solveContacts<true>(float);
template bool IslandSolver::solveContacts<false>(float);

// Going through contacts one by one a stack gives way like rubber, and sways until it falls. What presses and sticks by
// now is solved exactly, all at once: as very stiff dampers between the bodies, for which their velocities are sought.
// Where that would make a contact pull or grip too hard it stops on the way, lets go of that one, and tries again.
bool IslandSolver::settleContacts() {
    if (points.empty()) return false;
    settling.resize(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        auto& impulse = points[i].speed.impulse;
        Four grip = points[i].friction * impulse[0] * 0.99f;
        settling[i].presses = impulse[0] > 0 ? all(1) : all(0);
        settling[i].sticks =
            impulse[1] * impulse[1] + impulse[2] * impulse[2] < grip * grip ? settling[i].presses : all(0);
    }
    for (int tries = 0; tries < 6 && findSettled(); ++tries)
        if (settle()) return true;
    return false;
}

bool IslandSolver::findSettled() {
    constexpr double most = 60000; // multiplications; beyond it the exact way costs more than it gives
    size_t count = 0;
    while (count + 1 < bodies.size() && bodies[count + 1].body) ++count;
    std::vector<int>& nearest = groups; // of those that a body touches, the first
    nearest.resize(count);
    std::iota(nearest.begin(), nearest.end(), 0);
    for (const ContactPairs& four : pairs) {
        Four presses{};
        for (int i = 0; i < four.room; ++i) presses += settling[four.first + size_t(i)].presses;
        for (int lane = 0; lane < four.count; ++lane) {
            int low = std::min(four.a[lane], four.b[lane]) - 1, high = std::max(four.a[lane], four.b[lane]) - 1;
            if (presses[lane] > 0 && low >= 0 && size_t(high) < count)
                nearest[size_t(high)] = std::min(nearest[size_t(high)], low);
        }
    }
    double cost = 0;
    for (size_t i = 0; i < count; ++i)
        cost += 3 * 36 * double(int(i) - nearest[i] + 1) * double(int(i) - nearest[i] + 1);
    if (cost > most) return false;

    JointBlock& block = settlingBlock;
    size_t width = 6 * count;
    block.begin(width);
    for (size_t i = 0; i < count; ++i) {
        const btRigidBody& rigid = bodies[i + 1].body->rigid;
        if (rigid.getAngularFactor() != btVector3(1, 1, 1)) return false;
        for (size_t line = 6 * i; line < 6 * i + 6; ++line)
            std::fill(block.lower.begin() + ptrdiff_t(line * width + 6 * size_t(nearest[i])),
                      block.lower.begin() + ptrdiff_t(line * width + line + 1), 0.0);
        btMatrix3x3 inertia = bodies[i + 1].spin.inverse();
        for (size_t k = 0; k < 3; ++k) {
            float lightness = float(bodies[i + 1].lightness[int(k)]);
            constexpr double frozen = 1e12; // kilograms
            block.lower[(6 * i + k) * width + 6 * i + k] = lightness > 0 ? 1 / double(lightness) : frozen;
            for (size_t j = 0; j <= k; ++j)
                block.lower[(6 * i + 3 + k) * width + 6 * i + 3 + j] = inertia[int(k)][int(j)];
        }
        for (size_t k = 0; k < 6; ++k) block.first[6 * i + k] = 6 * nearest[i];
    }
    std::fill(block.change.begin(), block.change.end(), 0.0);

    for (const ContactPairs& pair : pairs) {
        Touching touching(pair, [this](int i) -> const Motion& { return changes[size_t(i)]; });
        Four levers[12][12], shares[12][12], force[12]{}; // of a's six motions, then of b's
        int known = 0;                                    // motions between them
        for (size_t i = pair.first; i < pair.first + size_t(pair.room); ++i) {
            const ContactPoints& point = points[i];
            Wide motion = touching.at(point);
            for (int k : {0, 1, 2}) {
                const Wide& axis = point.axes[k];
                Wide turnA = cross(point.armA, axis), turnB = cross(point.armB, axis);
                const Four lever[] = {axis.x,  axis.y,  axis.z,  turnA.x,  turnA.y,  turnA.z,
                                      -axis.x, -axis.y, -axis.z, -turnB.x, -turnB.y, -turnB.z};
                // Four corners know the same thing, not quite alike.
                Four stiff = 1000 * point.inverse[k] * (k ? settling[i].sticks : settling[i].presses),
                     missing = point.speed.wanted[k] - dot(motion, axis);
                for (int row = 0; row < 12; ++row) {
                    levers[known][row] = lever[row];
                    shares[known][row] = stiff * lever[row];
                    force[row] += shares[known][row] * missing;
                }
                ++known;
            }
        }
        auto moves = [&](const int(&who)[4]) {
            return std::any_of(who, who + pair.count, [&](int i) { return i > 0 && size_t(i) <= count; });
        };
        Four stiffness[12][12];
        for (int row = moves(pair.a) ? 0 : 6, rows = moves(pair.b) ? 12 : 6; row < rows; ++row)
            for (int column = 0; column <= row; ++column) {
                Four all{};
                for (int i = 0; i < known; ++i) all += shares[i][row] * levers[i][column];
                stiffness[row][column] = all;
            }
        for (int lane = 0; lane < pair.count; ++lane) {
            const size_t who[] = {size_t(pair.a[lane] - 1), size_t(pair.b[lane] - 1)}; // none moves beyond the last one
            for (size_t row = 0; row < 12; ++row) {
                if (who[row / 6] >= count) continue;
                size_t line = 6 * who[row / 6] + row % 6;
                block.change[line] += force[row][lane];
                for (size_t column = 0; column <= row; ++column) {
                    if (who[column / 6] >= count) continue;
                    size_t place = 6 * who[column / 6] + column % 6; // only what lies left of the diagonal counts
                    if (stiffness[row][column][lane] != 0)
                        block.lower[std::max(line, place) * width + std::min(line, place)] +=
                            stiffness[row][column][lane];
                }
            }
        }
    }
    if (!block.factor()) return false;
    block.solve();

    settled.assign(bodies.size(), {});
    for (size_t i = 0; i < count; ++i)
        for (size_t k = 0; k < 3; ++k) {
            settled[i + 1].linear[int(k)] = btScalar(block.change[6 * i + k]);
            settled[i + 1].turning[int(k)] = btScalar(block.change[6 * i + 3 + k]);
        }
    for (const ContactPairs& pair : pairs) {
        Touching now(pair, [this](int i) -> const Motion& { return changes[size_t(i)]; });
        Touching then(pair, [this](int i) -> const Motion& { return settled[size_t(i)]; });
        for (size_t i = pair.first; i < pair.first + size_t(pair.room); ++i) {
            Wide motion = now.at(points[i]) + then.at(points[i]);
            for (int k : {0, 1, 2}) {
                Four stiff = 1000 * points[i].inverse[k] * (k ? settling[i].sticks : settling[i].presses);
                settling[i].change[k] = stiff * (points[i].speed.wanted[k] - dot(motion, points[i].axes[k]));
            }
        }
    }
    return true;
}

// Goes as far as all can hold. Says whether it came all the way.
bool IslandSolver::settle() {
    float share = 1;
    struct {
        size_t point = 0;
        int lane = -1;
    } pulling, slipping; // who would have to hold what it can't
    for (size_t i = 0; i < points.size(); ++i) {
        Four impulse = most(points[i].speed.impulse[0], all(0)), change = settling[i].change[0];
        if (!any(impulse + change * share < 0)) continue;
        for (int lane = 0; lane < 4; ++lane)
            if (impulse[lane] + change[lane] * share < 0) share = impulse[lane] / -change[lane], pulling = {i, lane};
    }
    for (size_t i = 0; i < points.size(); ++i) {
        auto &impulse = points[i].speed.impulse, &change = settling[i].change;
        auto slips = [&](float share) {
            Four one = impulse[1] + share * change[1], other = impulse[2] + share * change[2],
                 grip = points[i].friction * (impulse[0] + share * change[0]);
            return (one * one + other * other > grip * grip) & (settling[i].sticks > 0);
        };
        if (!any(slips(share))) continue;
        for (int lane = 0; lane < 4; ++lane) {
            if (!slips(share)[lane]) continue;
            float low = 0, high = share;
            for (int k = 0; k < 8; ++k) (slips((low + high) / 2)[lane] ? high : low) = (low + high) / 2;
            share = low;
            slipping = {i, lane};
        }
    }
    for (const ContactPairs& pair : pairs) {
        Touching touching(pair, [this](int i) -> const Motion& { return changes[size_t(i)]; });
        for (size_t i = pair.first; i < pair.first + size_t(pair.room); ++i) {
            Wide push;
            for (int k : {0, 1, 2}) {
                Four change = settling[i].change[k] * share;
                points[i].speed.impulse[k] += change;
                push = push + points[i].axes[k] * change;
            }
            touching.push(points[i], push);
        }
        touching.store(changes);
    }
    if (slipping.lane >= 0) settling[slipping.point].sticks[slipping.lane] = 0;
    else if (pulling.lane >= 0)
        settling[pulling.point].presses[pulling.lane] = settling[pulling.point].sticks[pulling.lane] = 0;
    return slipping.lane < 0 && pulling.lane < 0;
}

}
