#include "engine/physics/solver.h"

#include "engine/physics/inside.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <unordered_map>

namespace engine {

// Writes the rows of one joint for this step.
struct RowBuilder {
    IslandSolver& solver;
    Joint::State& joint;
    float h;
    int a, b;                     // solver bodies
    btRigidBody *rigidA, *rigidB; // none: what this joint cannot move
    btVector3 armA, armB;         // from the mass centres to the anchors
    float scaleA, scaleB;
    int slot = 0;

    // What a hard joint puts right in a step: nearly all, but a thing that is far off comes home in a few steps.
    float repair(float error, bool turning) const {
        float most = turning ? 5.0f : 2.0f; // radians or metres a second
        return std::clamp(-0.8f * error / h, -most, most);
    }

    JointRow* add(const btVector3& axis, bool turning) {
        JointRow row;
        row.joint = &joint;
        row.a = a;
        row.b = b;
        row.slot = std::min(slot++, Joint::State::slots - 1);
        row.turnA = turning ? axis : armA.cross(axis);
        row.turnB = turning ? -axis : -armB.cross(axis);
        if (!turning) row.along = axis;
        float resistance = 0;
        auto weigh = [&](btRigidBody* rigid, const btVector3& along, const btVector3& turn, float scale,
                         btVector3& push, btVector3& spin) {
            push = spin = btVector3(0, 0, 0);
            if (!rigid || rigid->getInvMass() == 0) return;
            push = along * rigid->getLinearFactor() * (rigid->getInvMass() * scale);
            spin = rigid->getInvInertiaTensorWorld() * turn * rigid->getAngularFactor() * scale;
            resistance += float(push.dot(along) + spin.dot(turn));
        };
        weigh(rigidA, row.along, row.turnA, scaleA, row.pushA, row.spinA);
        weigh(rigidB, -row.along, row.turnB, scaleB, row.pushB, row.spinB);
        if (resistance < 1e-9f) return nullptr;
        row.inverse = resistance; // turned over in `finish`
        row.least = -FLT_MAX;
        row.most = FLT_MAX;
        row.isScaled = scaleA != 1 || scaleB != 1;
        solver.rows.push_back(row);
        return &solver.rows.back();
    }
    // `aim` is the motion that the step should end with.
    void finish(JointRow& row, float aim) {
        float now = motion(row);
        row.target = aim - now;
        row.inverse = 1 / (row.inverse + row.softness);
        // A joint mostly pulls as it did a step ago.
        if (joint.used >> row.slot & 1) row.impulse = std::clamp(joint.memory[row.slot] * h, row.least, row.most);
    }
    float motion(const JointRow& row) const {
        const SolverBody &one = solver.bodies[size_t(a)], &other = solver.bodies[size_t(b)];
        return float(row.along.dot(one.now.linear + one.forced.linear - other.now.linear - other.forced.linear) +
                     row.turnA.dot(one.now.turning + one.forced.turning) +
                     row.turnB.dot(other.now.turning + other.forced.turning));
    }

    void hard(const btVector3& axis, bool turning, float error) {
        if (JointRow* row = add(axis, turning)) {
            row->repair = repair(error, turning);
            if (!turning) row->armA = armA, row->armB = armB;
            finish(*row, 0);
        }
    }
    // A spring whose end was put elsewhere brings it home, and does not shoot it: 30 m/s is a fast throw.
    static float homing(float pull, float stiff, bool turning) {
        float most = turning ? FLT_MAX : 30 * stiff;
        return std::clamp(-pull, -most, most);
    }
    void soft(const btVector3& axis, bool turning, float error, JointDrive drive, float velocity = 0) {
        // A long step calms a spring by itself, and the game's springs are made for that: smaller steps do it on
        // purpose.
        drive.damper += drive.spring * (solver.times.wholeStep - h) / 2;
        float stiff = h * drive.spring + drive.damper;
        if (!(stiff > 0) || !(drive.maxForce > 0)) {
            ++slot;
            return;
        }
        JointRow* row = add(axis, turning);
        if (!row) return;
        row->softness = 1 / (h * stiff);
        row->most = std::min(drive.maxForce * h, FLT_MAX);
        row->least = -row->most;
        finish(*row, (drive.damper * velocity + homing(drive.spring * error, stiff, turning)) / stiff);
    }
    // Keeps a value from passing a limit: above it, or, with `below`, under it.
    void limit(const btVector3& axis, bool turning, float beyond, bool below, float bounce, const JointSpring& spring) {
        int sign = below ? -1 : 1; // `beyond` is above 0 once the limit is passed
        if (spring.spring > 0 && beyond <= 0) {
            ++slot;
            return;
        }
        JointRow* row = add(axis * btScalar(sign), turning);
        if (!row) return;
        row->most = 0;
        float speed = motion(*row), aim = beyond > 0 ? 0 : -beyond / h;
        if (beyond > 0 && !(spring.spring > 0)) row->repair = repair(beyond, turning);
        if (spring.spring > 0) {
            float stiff = h * spring.spring + spring.damper;
            row->softness = 1 / (h * stiff);
            aim = homing(spring.spring * beyond, stiff, turning) / stiff;
        } else if (bounce > 0 && speed > 0.02f && beyond + speed * h > 0) {
            aim = -bounce * speed;
        }
        finish(*row, aim);
    }

    // --- whole joints

    void lockPoint(const btVector3& apart) {
        for (int i = 0; i < 3; ++i) {
            btVector3 axis(0, 0, 0);
            axis[i] = 1;
            hard(axis, false, float(apart[i]));
        }
    }
    void build(ConfigurableJoint& c, const btVector3& apart, const btMatrix3x3& frame, const Quaternion& turn) {
        const JointDrive* drives[] = {&c.xDrive, &c.yDrive, &c.zDrive};
        const JointMotion motions[] = {c.xMotion, c.yMotion, c.zMotion};
        auto locked = [](JointMotion motion, float limit) {
            return motion == JointMotion::Locked || (motion == JointMotion::Limited && limit <= 0);
        };
        btVector3 limited(0, 0, 0);
        int limitedCount = 0;
        for (int i = 0; i < 3; ++i) {
            btVector3 axis = frame.getColumn(i);
            float error = float(axis.dot(apart));
            if (locked(motions[i], c.linearLimit.limit)) {
                slot = i;
                hard(axis, false, error);
                continue;
            }
            if (motions[i] == JointMotion::Limited) limited += axis * error, ++limitedCount;
            slot = 3 + i;
            soft(axis, false, error - c.targetPosition[i], *drives[i], c.targetVelocity[i]);
        }
        slot = 6;
        if (limitedCount == 1) {
            for (int i = 0; i < 3; ++i) {
                if (motions[i] != JointMotion::Limited) continue;
                btVector3 axis = frame.getColumn(i);
                float error = float(axis.dot(apart));
                limit(axis, false, error - c.linearLimit.limit, false, c.linearLimit.bounciness, c.linearLimitSpring);
                limit(axis, false, -error - c.linearLimit.limit, true, c.linearLimit.bounciness, c.linearLimitSpring);
            }
        } else if (btScalar far = limited.length(); limitedCount && far > 1e-6f) {
            limit(limited / far, false, float(far) - c.linearLimit.limit, false, c.linearLimit.bounciness,
                  c.linearLimitSpring);
        }

        // The turn as a swing of the x axis after a twist about it.
        float twist, swing[2];
        swingAndTwist(turn, twist, swing);
        const float errors[] = {twist, swing[0], swing[1]};
        const JointMotion turns[] = {c.angularXMotion, c.angularYMotion, c.angularZMotion};
        const float limits[] = {std::max(std::abs(c.lowAngularXLimit.limit), std::abs(c.highAngularXLimit.limit)),
                                c.angularYLimit.limit, c.angularZLimit.limit};
        int lockedTurns = 0;
        for (int i = 0; i < 3; ++i) {
            btVector3 axis = frame.getColumn(i);
            if (locked(turns[i], limits[i])) {
                slot = 8 + i;
                hard(axis, true, errors[i]);
                ++lockedTurns;
            } else if (turns[i] == JointMotion::Limited) {
                slot = i == 0 ? 11 : 11 + 2 * i;
                const JointSpring& spring = i == 0 ? c.angularXLimitSpring : c.angularYZLimitSpring;
                float high = (i == 0 ? c.highAngularXLimit.limit : limits[i]) * toRadians,
                      low = (i == 0 ? c.lowAngularXLimit.limit : -limits[i]) * toRadians;
                float bounce = i == 0   ? c.highAngularXLimit.bounciness
                               : i == 1 ? c.angularYLimit.bounciness
                                        : c.angularZLimit.bounciness;
                float reach = 2 * mostTurning * h; // further off it cannot be passed in this step
                if (errors[i] < high - reach && errors[i] > low + reach) continue;
                btVector3 grows = frame * growthOf(turn, i, errors[i]);
                limit(grows, true, errors[i] - high, false, bounce, spring);
                limit(grows, true, low - errors[i], true, bounce, spring);
            }
        }
        if (lockedTurns == 3) return;
        slot = 17;
        if (c.rotationDriveMode == ConfigurableSettings::DriveMode::Slerp) {
            Vector3 error = rotationVector(turn * inverse(normalized(c.targetRotation)));
            for (int i = 0; i < 3; ++i)
                soft(frame.getColumn(i), true, error[i], c.slerpDrive, c.targetAngularVelocity[i]);
        } else {
            float wanted, wantedSwing[2];
            swingAndTwist(normalized(c.targetRotation), wanted, wantedSwing);
            const float targets[] = {wanted, wantedSwing[0], wantedSwing[1]};
            for (int i = 0; i < 3; ++i)
                soft(frame.getColumn(i), true, errors[i] - targets[i], i == 0 ? c.angularXDrive : c.angularYZDrive,
                     c.targetAngularVelocity[i]);
        }
    }
    static constexpr float mostTurning = 25; // radians a second, as bodies have it at first

    // Which turning motion lets the twist or a swing grow, in the joint's axes. Near the rest it is the axis itself.
    static btVector3 growthOf(const Quaternion& turn, int angle, float now) {
        auto measure = [angle](const Quaternion& of) {
            float twist, swing[2];
            swingAndTwist(of, twist, swing);
            return angle == 0 ? twist : swing[angle - 1];
        };
        constexpr float little = 0.01f;
        btVector3 growth;
        for (int i = 0; i < 3; ++i) {
            Vector3 axis(0);
            axis[i] = little / 2;
            float change = measure(normalized(Quaternion(1, axis.x, axis.y, axis.z) * turn)) - now;
            growth[i] = std::remainder(change, 2 * pi) / little;
        }
        btScalar size = growth.length(); // half a turn away from the rest it has no bounds
        return size > 2 ? growth * (2 / size) : size > 0.1f ? growth : btVector3(angle == 0, angle == 1, angle == 2);
    }
    void build(HingeJoint& hinge, const btVector3& apart, const btMatrix3x3& frame, const Quaternion& turn) {
        lockPoint(apart);
        float twist, swing[2];
        swingAndTwist(turn, twist, swing);
        hard(frame.getColumn(1), true, swing[0]);
        hard(frame.getColumn(2), true, swing[1]);
        btVector3 axis = frame.getColumn(0);
        if (hinge.useLimits) {
            slot = 5;
            if (hinge.minLimit >= hinge.maxLimit) {
                hard(axis, true, twist - hinge.minLimit * toRadians);
            } else {
                // The angle counts from the middle of the limits, so that they may lie beyond half a turn.
                float middle = (hinge.minLimit + hinge.maxLimit) / 2;
                float degrees = middle + deltaAngle(middle, twist * toDegrees);
                limit(axis, true, (degrees - hinge.maxLimit) * toRadians, false, hinge.bounciness, {});
                limit(axis, true, (hinge.minLimit - degrees) * toRadians, true, hinge.bounciness, {});
            }
        }
        slot = 7;
        if (hinge.useSpring)
            soft(axis, true, deltaAngle(hinge.targetAngle, twist * toDegrees) * toRadians,
                 {hinge.spring, hinge.damper});
        slot = 8;
        if (hinge.useMotor && hinge.motorForce > 0)
            if (JointRow* row = add(axis, true)) {
                row->most = hinge.motorForce * h;
                row->least = -row->most;
                finish(*row, hinge.motorVelocity * toRadians);
            }
    }
    void build(SpringJoint& spring, const btVector3& apart) {
        float far = float(apart.length());
        btVector3 axis = far > 1e-6f ? apart / far : btVector3(0, 1, 0);
        float most = std::max(spring.maxDistance, spring.minDistance);
        float error = far > most ? far - most : far < spring.minDistance ? far - spring.minDistance : 0;
        if (error == 0 && most > spring.minDistance) return;
        soft(axis, false, error, {spring.spring, spring.damper});
    }

    static Vector3 rotationVector(const Quaternion& turn) {
        float degrees;
        Vector3 axis;
        toAngleAxis(turn, degrees, axis);
        return axis * (deltaAngle(0, degrees) * toRadians);
    }
    static void swingAndTwist(const Quaternion& turn, float& twist, float* swing) {
        twist = deltaAngle(0, 2 * std::atan2(turn.x, turn.w) * toDegrees) * toRadians;
        Quaternion about(std::cos(twist / 2), std::sin(twist / 2), 0, 0);
        Vector3 rest = rotationVector(turn * inverse(about));
        swing[0] = rest.y;
        swing[1] = rest.z;
    }
};

void IslandSolver::addJoint(Joint::State& joint) {
    BodyState *own = joint.own(), *other = joint.other();
    Joint& settings = joint.joint;
    RowBuilder build{*this, joint, times.step};
    // A kinematic body is still where its way begins.
    auto poseOf = [](BodyState& body) { return of(body.rigid.getWorldTransform()) * body.core.inverse(); };
    Pose poseA = poseOf(*own), poseB = other ? poseOf(*other) : Pose{};
    Vector3 anchorA = (poseA * Pose{joint.anchors[0]}).position, anchorB = (poseB * Pose{joint.anchors[1]}).position;
    build.a = find(own);
    build.b = find(other);
    build.rigidA = bodies[size_t(build.a)].body ? &own->rigid : nullptr;
    build.rigidB = bodies[size_t(build.b)].body ? &other->rigid : nullptr;
    build.armA = bt(anchorA) - own->rigid.getWorldTransform().getOrigin();
    build.armB = other ? bt(anchorB) - other->rigid.getWorldTransform().getOrigin() : btVector3(0, 0, 0);
    joint.arms[0] = float(build.armA.length());
    joint.arms[1] = float(build.armB.length());
    build.scaleA = settings.massScale;
    build.scaleB = settings.connectedMassScale;

    Quaternion frameA = poseA.rotation * joint.frameOwn, frameB = poseB.rotation * joint.frameOther;
    btVector3 apart = bt(anchorA - anchorB);
    btMatrix3x3 frame(bt(frameB));
    Quaternion turn = normalized(inverse(frameB) * frameA);
    if (auto* configurable = dynamic_cast<ConfigurableJoint*>(&settings)) {
        build.build(*configurable, apart, frame, turn);
    } else if (auto* hinge = dynamic_cast<HingeJoint*>(&settings)) {
        build.build(*hinge, apart, frame, turn);
    } else if (auto* spring = dynamic_cast<SpringJoint*>(&settings)) {
        build.build(*spring, apart);
    } else {
        build.lockPoint(apart);
        Vector3 error = RowBuilder::rotationVector(turn);
        for (int i = 0; i < 3; ++i) build.hard(frame.getColumn(i), true, error[i]);
    }
}

float IslandSolver::missing(const JointRow& row) const {
    const Motion &a = changes[size_t(row.a)], &b = changes[size_t(row.b)];
    return row.target - row.softness * row.impulse -
           sum(four(row.along) * (four(a.linear) - four(b.linear)) + four(row.turnA) * four(a.turning) +
               four(row.turnB) * four(b.turning));
}
void IslandSolver::apply(JointRow& row, float change) {
    Motion &a = changes[size_t(row.a)], &b = changes[size_t(row.b)];
    row.impulse += change;
    four(a.linear) += four(row.pushA) * change;
    four(a.turning) += four(row.spinA) * change;
    four(b.linear) += four(row.pushB) * change;
    four(b.turning) += four(row.spinB) * change;
}
float IslandSolver::solve(JointRow& row) {
    float change = std::clamp(row.impulse + missing(row) * row.inverse, row.least, row.most) - row.impulse;
    apply(row, change);
    return change;
}
// Returns the motion that was still wrong.
float IslandSolver::solveJoints() {
    float most = 0;
    for (int i : single) {
        JointRow& row = rows[size_t(i)];
        most = std::max(most, std::abs(solve(row)) / row.inverse);
    }
    return std::max(most, solveBlocks());
}
float IslandSolver::solveBlocks() {
    float most = 0;
    for (size_t i = 0; i < blockCount; ++i) {
        solve(blocks[i], [&](const JointRow& row) {
            float wrong = missing(row);
            most = std::max(most, std::abs(wrong));
            return wrong;
        });
        for (size_t k = 0; k < blocks[i].rows.size(); ++k)
            apply(rows[size_t(blocks[i].rows[k])], float(blocks[i].change[k]));
    }
    return most;
}

// --- what is solved at once

void IslandSolver::gatherBlocks() {
    constexpr size_t most = 160; // rows; beyond it the exact way costs more than it gives
    blockCount = 0;
    single.clear();
    groups.resize(bodies.size());
    std::iota(groups.begin(), groups.end(), 0);
    auto rootOf = [&](int i) {
        while (groups[size_t(i)] != i) i = groups[size_t(i)] = groups[size_t(groups[size_t(i)])];
        return i;
    };
    auto isExact = [](const JointRow& row) { return row.least == -FLT_MAX && row.most == FLT_MAX && !row.isScaled; };
    auto moves = [&](int body) { return bodies[size_t(body)].lightness.length2() > 0; };
    for (const JointRow& row : rows)
        if (isExact(row) && moves(row.a) && moves(row.b)) groups[size_t(rootOf(row.a))] = rootOf(row.b);
    std::unordered_map<int, size_t> found;
    // A figure's joints were made from its middle outwards. From hands and feet inwards its factors keep most of their
    // zeros.
    for (size_t i = rows.size(); i-- > 0;) {
        if (!isExact(rows[i])) {
            single.push_back(int(i));
            continue;
        }
        auto [place, isNew] = found.emplace(rootOf(moves(rows[i].a) ? rows[i].a : rows[i].b), blockCount);
        if (isNew) {
            if (blocks.size() == blockCount) blocks.emplace_back();
            blocks[blockCount].rows.clear();
            blocks[blockCount++].joints.clear();
        }
        JointBlock& block = blocks[place->second];
        if (block.rows.empty() || rows[size_t(block.rows.back())].joint != rows[i].joint)
            block.joints.push_back(int(block.rows.size()));
        block.rows.push_back(int(i));
    }
    for (size_t i = 0; i < blockCount;) {
        blocks[i].joints.push_back(int(blocks[i].rows.size()));
        if (blocks[i].rows.size() <= most && factor(blocks[i])) {
            ++i;
            continue;
        }
        single.insert(single.end(), blocks[i].rows.begin(), blocks[i].rows.end());
        std::swap(blocks[i], blocks[--blockCount]);
    }
}

float answerOf(const JointRow& row, const JointRow& by) {
    Four sums{};
    auto feel = [&](int body, float sign, const btVector3& turn) {
        if (body == by.a) sums += four(row.along) * four(by.pushA) * sign + four(turn) * four(by.spinA);
        if (body == by.b) sums += four(row.along) * four(by.pushB) * sign + four(turn) * four(by.spinB);
    };
    feel(row.a, 1, row.turnA);
    feel(row.b, -1, row.turnB);
    return sum(sums);
}
bool IslandSolver::factor(JointBlock& block) const {
    size_t count = block.rows.size();
    block.begin(count);
    auto rowAt = [&](int i) -> const JointRow& { return rows[size_t(block.rows[size_t(i)])]; };
    for (size_t joint = 0; joint + 1 < block.joints.size(); ++joint)
        for (size_t other = 0; other <= joint; ++other) {
            bool feels = shareBody(rowAt(block.joints[joint]), rowAt(block.joints[other]));
            for (int i = block.joints[joint]; i < block.joints[joint + 1]; ++i) {
                double* line = &block.lower[size_t(i) * count];
                int end = std::min(block.joints[other + 1], i + 1);
                if (feels) block.first[size_t(i)] = std::min(block.first[size_t(i)], block.joints[other]);
                for (int k = block.joints[other]; k < end; ++k) line[k] = feels ? answerOf(rowAt(i), rowAt(k)) : 0;
            }
        }
    for (size_t i = 0; i < count; ++i) {
        double& own = block.lower[i * count + i];
        own += rowAt(int(i)).softness + 1e-6 * own; // two joints may want the same
    }
    return block.factor();
}
void JointBlock::begin(size_t count) { // who fills it writes each number that counts
    if (lower.size() < count * count) lower.resize(count * count);
    first.resize(count);
    change.resize(count);
    std::iota(first.begin(), first.end(), 0);
}
using Two = double __attribute__((vector_size(16), may_alias, aligned(8)));
[[gnu::always_inline]] static inline double product(const double* a, const double* b, size_t count) {
    auto at = [](const double* p) { return *reinterpret_cast<const Two*>(p); };
    Two sums[2] = {};
    size_t i = 0;
    for (; i + 4 <= count; i += 4) sums[0] += at(a + i) * at(b + i), sums[1] += at(a + i + 2) * at(b + i + 2);
    sums[0] += sums[1];
    double sum = sums[0][0] + sums[0][1];
    for (; i < count; ++i) sum += a[i] * b[i];
    return sum;
}
[[gnu::always_inline]] static inline void subtract(double* from, const double* what, double times, size_t count) {
    size_t i = 0;
    for (; i + 2 <= count; i += 2) reinterpret_cast<Two&>(from[i]) -= reinterpret_cast<const Two&>(what[i]) * times;
    if (i < count) from[i] -= what[i] * times;
}
// Turns the numbers into their Cholesky factors, in place; those on the diagonal are turned over, as dividing takes
// long.
bool JointBlock::factor() {
    constexpr size_t together = 6; // lines: a number waits for those left of it, but not for the other lines
    size_t count = first.size();
    auto left = [&](size_t i, size_t k) { // of a number, without what the columns before it make of it
        const double *line = &lower[i * count], *above = &lower[k * count];
        size_t from = size_t(std::max(first[i], first[k]));
        return line[k] - (from < k ? product(line + from, above + from, k - from) : 0);
    };
    for (size_t begin = 0; begin < count; begin += together) {
        size_t end = std::min(begin + together, count);
        for (size_t k = size_t(*std::min_element(first.begin() + ptrdiff_t(begin), first.begin() + ptrdiff_t(end)));
             k < begin; ++k)
            for (size_t i = begin; i < end; ++i)
                if (size_t(first[i]) <= k) lower[i * count + k] = left(i, k) * lower[k * count + k];
        for (size_t i = begin; i < end; ++i) {
            for (size_t k = std::max(size_t(first[i]), begin); k < i; ++k)
                lower[i * count + k] = left(i, k) * lower[k * count + k];
            double own = left(i, i);
            if (!(own > 0)) return false;
            lower[i * count + i] = 1 / std::sqrt(own);
        }
    }
    return true;
}
// From what `change` is wanted to be to what makes it so.
void JointBlock::solve() {
    size_t count = first.size();
    double* x = change.data();
    for (size_t i = 0; i < count; ++i) {
        const double* line = &lower[i * count];
        x[i] = (x[i] - product(line + first[i], x + first[i], i - size_t(first[i]))) * line[i];
    }
    for (size_t i = count; i-- > 0;) {
        const double* line = &lower[i * count];
        x[i] *= line[i];
        subtract(x + first[i], line + first[i], x[i], i - size_t(first[i]));
    }
}
template <class Missing> void IslandSolver::solve(JointBlock& block, const Missing& missing) {
    for (size_t i = 0; i < block.rows.size(); ++i) block.change[i] = missing(rows[size_t(block.rows[i])]);
    block.solve();
}

void IslandSolver::repair() {
    // An anchor that swings goes along a curve, and the step along its tangent.
    auto curve = [&](int body, const btVector3& arm) {
        btVector3 turning = bodies[size_t(body)].now.turning + changes[size_t(body)].turning;
        btScalar speed = turning.length();
        if (speed * times.step < 0.1f) return turning.cross(turning.cross(arm)) * (times.step / 2);
        constexpr float mostAngle = pi / 4; // that the library turns a body by in one step
        btVector3 swung = arm.rotate(turning / speed, std::min(float(speed) * times.step, mostAngle));
        return (swung - arm) / times.step - turning.cross(arm);
    };
    for (JointRow& row : rows)
        if (!row.armA.isZero() || !row.armB.isZero())
            row.repair -= float(row.along.dot(curve(row.a, row.armA) - curve(row.b, row.armB)));
    // What is pushed out of another body takes along all that hangs on it.
    auto missing = [&](const JointRow& row) {
        const Motion &a = bodies[size_t(row.a)].shift, &b = bodies[size_t(row.b)].shift, &pushA = pushes[size_t(row.a)],
                     &pushB = pushes[size_t(row.b)];
        return row.repair - float(row.along.dot(a.linear + pushA.linear - b.linear - pushB.linear) +
                                  row.turnA.dot(a.turning + pushA.turning) + row.turnB.dot(b.turning + pushB.turning));
    };
    auto shift = [&](const JointRow& row, float change) {
        Motion &a = bodies[size_t(row.a)].shift, &b = bodies[size_t(row.b)].shift;
        a.linear += row.pushA * change;
        a.turning += row.spinA * change;
        b.linear += row.pushB * change;
        b.turning += row.spinB * change;
    };
    bool areExact = std::none_of(single.begin(), single.end(), [this](int i) { return rows[size_t(i)].repair != 0; });
    for (int round = 0; round < 4; ++round) {
        for (int i : single) {
            const JointRow& row = rows[size_t(i)];
            if (row.repair != 0) shift(row, missing(row) * row.inverse);
        }
        for (size_t i = 0; i < blockCount; ++i) {
            solve(blocks[i], missing);
            for (size_t k = 0; k < blocks[i].rows.size(); ++k)
                shift(rows[size_t(blocks[i].rows[k])], float(blocks[i].change[k]));
        }
        if (areExact) break;
    }
}

}
