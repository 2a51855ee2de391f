#include "engine/physics/solver.h"

#include "engine/physics/inside.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <unordered_map>

namespace engine {

// Builds the constraint rows of one joint for this step.
struct RowBuilder {
    IslandSolver& solver;
    Joint::State& joint;
    float h;                      // seconds; length of this step
    int a, b;                     // indices in `IslandSolver::bodies`
    btRigidBody *rigidA, *rigidB; // null when the joint can't move that body
    btVector3 armA, armB;         // from the mass centres to the anchors
    float scaleA, scaleB;
    // Linear and angular velocity that make the own anchor follow its arc, relative to the other anchor.
    btVector3 curve{0, 0, 0}, angularCurve{0, 0, 0};
    bool followsArcs = false;
    int slot = 0;

    // Velocity that corrects the error of a hard joint. It removes 80% of a small error in one step; large ones take
    // several.
    float correctionFor(float error, bool turning) const {
        float limit = turning ? 5.0f : maxCorrectionSpeed; // radians or metres per second
        return std::clamp(-0.8f * error / h, -limit, limit);
    }

    JointRow* add(const btVector3& axis, bool turning) {
        JointRow row;
        row.joint = &joint;
        row.a = a;
        row.b = b;
        row.slot = std::min(slot++, Joint::State::slots - 1);
        row.angularA = turning ? axis : armA.cross(axis);
        row.angularB = turning ? -axis : -armB.cross(axis);
        if (!turning) row.axis = axis;
        float inverseEffectiveMass = 0;
        auto addBody = [&](btRigidBody* rigid, int body, const btVector3& along, const btVector3& turn, float scale,
                           btVector3& linearResponse, btVector3& angularResponse) {
            linearResponse = angularResponse = btVector3(0, 0, 0);
            if (!rigid || rigid->getInvMass() == 0) return;
            linearResponse = along * rigid->getLinearFactor() * (rigid->getInvMass() * scale);
            angularResponse = solver.bodies[size_t(body)].inverseInertia * turn * scale;
            inverseEffectiveMass += float(linearResponse.dot(along) + angularResponse.dot(turn));
            if (rigid->getLinearFactor() == btVector3(1, 1, 1) && rigid->getAngularFactor() == btVector3(1, 1, 1))
                return;
            // A little softness, relative to the free body. Otherwise a body that can hardly follow the joint because
            // of its frozen axes would rotate very fast.
            row.softness +=
                1e-2f * scale *
                float(along.length2() * rigid->getInvMass() + turn.dot(rigid->getInvInertiaTensorWorld() * turn));
        };
        addBody(rigidA, a, row.axis, row.angularA, scaleA, row.linearResponseA, row.angularResponseA);
        addBody(rigidB, b, -row.axis, row.angularB, scaleB, row.linearResponseB, row.angularResponseB);
        if (inverseEffectiveMass < 1e-9f) return nullptr;
        row.effectiveMass = inverseEffectiveMass; // inverted in `finish`
        row.minImpulse = -FLT_MAX;
        row.maxImpulse = FLT_MAX;
        row.hasMassScale = scaleA != 1 || scaleB != 1;
        solver.rows.push_back(row);
        return &solver.rows.back();
    }
    // Completes a row, for the relative velocity that the step should end with.
    void finish(JointRow& row, float targetVelocity) {
        float velocity = relativeVelocity(row);
        row.target = targetVelocity - velocity;
        row.effectiveMass = 1 / (row.effectiveMass + row.softness);
        // Warm start: the forces of a joint change little between steps.
        if (joint.usedSlots >> row.slot & 1)
            row.impulse = std::clamp(joint.lastForces[row.slot] * h, row.minImpulse, row.maxImpulse);
    }
    float relativeVelocity(const JointRow& row) const {
        const SolverBody &one = solver.bodies[size_t(a)], &other = solver.bodies[size_t(b)];
        return float(row.axis.dot(one.velocity.linear + one.forceVelocity.linear - other.velocity.linear -
                                  other.forceVelocity.linear) +
                     row.angularA.dot(one.velocity.angular + one.forceVelocity.angular) +
                     row.angularB.dot(other.velocity.angular + other.forceVelocity.angular));
    }

    void hard(const btVector3& axis, bool turning, float error) {
        if (JointRow* row = add(axis, turning)) {
            row->correction = correctionFor(error, turning);
            row->isHard = true;
            row->curve = float(axis.dot(turning ? angularCurve : curve));
            row->followsArcs = followsArcs;
            if (!turning) row->armA = armA, row->armB = armB;
            finish(*row, row->curve);
        }
    }
    // Limits the force of a linear spring so that it accelerates bodies to 30 m/s at most, the speed of a fast throw.
    // Otherwise they would shoot towards an anchor that was moved far away.
    float springPull(const JointRow& row, float force, float divisor, bool turning) const {
        if (turning) return std::clamp(-force, -FLT_MAX, FLT_MAX);
        constexpr float maxSpeed = 30;
        float velocity = relativeVelocity(row), yielding = row.softness / row.effectiveMass; // not inverted yet
        auto limit = [&](float speed) { return (maxSpeed + std::max(maxSpeed - speed, 0.0f) * yielding) * divisor; };
        return std::clamp(-force, -limit(-velocity), limit(velocity));
    }
    void soft(const btVector3& axis, bool turning, float error, const JointDrive& drive, float velocity = 0,
              bool keepsEnergy = false) {
        // Implicit integration damps springs more in longer steps, and the game's springs are tuned for whole steps.
        // Shorter steps therefore get the damping of a whole one.
        float stepDamper = drive.spring * (solver.times.wholeStep + h) / 2;
        if (!(drive.damper + stepDamper > 0) || !(drive.maxForce > 0)) {
            ++slot;
            return;
        }
        JointRow* row = add(axis, turning);
        if (!row) return;
        if (keepsEnergy) // only stiff springs need this damping to stay stable
            stepDamper *= std::clamp(h * h * drive.spring * row->effectiveMass, 0.05f, 1.0f); // not inverted yet
        float divisor = drive.damper + stepDamper, pull = drive.spring * (error + h * velocity);
        row->softness = 1 / (h * divisor);
        row->maxImpulse = std::min(drive.maxForce * h, FLT_MAX);
        row->minImpulse = -row->maxImpulse;
        finish(*row, velocity + springPull(*row, pull, divisor, turning) / divisor);
    }
    // Keeps a value below an upper limit or, with `isLower`, above a lower one. `excess` is positive beyond the limit.
    void limit(const btVector3& axis, bool turning, float excess, bool isLower, float bounce,
               const JointSpring& spring) {
        int sign = isLower ? -1 : 1;
        if (spring.spring > 0 && excess <= 0) {
            ++slot;
            return;
        }
        JointRow* row = add(axis * btScalar(sign), turning);
        if (!row) return;
        row->maxImpulse = 0;
        float velocity = relativeVelocity(*row), targetVelocity = excess > 0 ? 0 : -excess / h;
        if (excess > 0 && !(spring.spring > 0)) row->correction = correctionFor(excess, turning);
        if (spring.spring > 0) {
            float divisor = h * spring.spring + spring.damper;
            row->softness = 1 / (h * divisor);
            targetVelocity = springPull(*row, spring.spring * excess, divisor, turning) / divisor;
        } else if (bounce > 0 && velocity > 0.02f && excess + velocity * h > 0) {
            targetVelocity = -bounce * velocity;
        }
        finish(*row, targetVelocity);
    }

    // --- joint types

    void lockPoint(const btVector3& offset) {
        for (int i = 0; i < 3; ++i) {
            btVector3 axis(0, 0, 0);
            axis[i] = 1;
            hard(axis, false, float(offset[i]));
        }
    }
    void build(ConfigurableJoint& c, const btVector3& offset, const btMatrix3x3& frame, const Quaternion& turn) {
        buildOffset(c, offset, frame);
        buildRotation(c, frame, turn);
    }
    static bool isLocked(JointMotion motion, float limit) {
        return motion == JointMotion::Locked || (motion == JointMotion::Limited && limit <= 0);
    }
    void buildOffset(ConfigurableJoint& c, const btVector3& offset, const btMatrix3x3& frame) {
        const JointDrive* drives[] = {&c.xDrive, &c.yDrive, &c.zDrive};
        const JointMotion motions[] = {c.xMotion, c.yMotion, c.zMotion};
        btVector3 limited(0, 0, 0);
        int limitedCount = 0;
        for (int i = 0; i < 3; ++i) {
            btVector3 axis = frame.getColumn(i);
            float error = float(axis.dot(offset));
            if (isLocked(motions[i], c.linearLimit.limit)) {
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
                float error = float(axis.dot(offset));
                limit(axis, false, error - c.linearLimit.limit, false, c.linearLimit.bounciness, c.linearLimitSpring);
                limit(axis, false, -error - c.linearLimit.limit, true, c.linearLimit.bounciness, c.linearLimitSpring);
            }
        } else if (btScalar distance = limited.length(); limitedCount && distance > 1e-6f) {
            limit(limited / distance, false, float(distance) - c.linearLimit.limit, false, c.linearLimit.bounciness,
                  c.linearLimitSpring);
        }
    }
    void buildRotation(ConfigurableJoint& c, const btMatrix3x3& frame, const Quaternion& turn) {
        // Splits the rotation into a twist about the x axis, followed by a swing.
        float twist, swing[2];
        swingAndTwist(turn, twist, swing);
        const float errors[] = {twist, swing[0], swing[1]};
        const JointMotion turns[] = {c.angularXMotion, c.angularYMotion, c.angularZMotion};
        const float limits[] = {std::max(std::abs(c.lowAngularXLimit.limit), std::abs(c.highAngularXLimit.limit)),
                                c.angularYLimit.limit, c.angularZLimit.limit};
        int lockedTurns = 0;
        for (int i = 0; i < 3; ++i) {
            btVector3 axis = frame.getColumn(i);
            if (isLocked(turns[i], limits[i])) {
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
                float reach = 2 * maxAngularSpeed * h; // a limit that is further away can't be reached in this step
                if (errors[i] < high - reach && errors[i] > low + reach) continue;
                btVector3 gradient = frame * gradientOf(turn, i, errors[i]);
                limit(gradient, true, errors[i] - high, false, bounce, spring);
                limit(gradient, true, low - errors[i], true, bounce, spring);
            }
        }
        if (lockedTurns == 3) return;
        slot = 17;
        if (c.rotationDriveMode == ConfigurableSettings::DriveMode::Slerp) {
            Vector3 error = rotationVector(turn * inverse(normalized(c.targetRotation)));
            for (int i = 0; i < 3; ++i)
                soft(frame.getColumn(i), true, error[i], c.slerpDrive, c.targetAngularVelocity[i]);
        } else {
            float targetTwist, targetSwing[2];
            swingAndTwist(normalized(c.targetRotation), targetTwist, targetSwing);
            const float targets[] = {targetTwist, targetSwing[0], targetSwing[1]};
            for (int i = 0; i < 3; ++i)
                soft(frame.getColumn(i), true, errors[i] - targets[i], i == 0 ? c.angularXDrive : c.angularYZDrive,
                     c.targetAngularVelocity[i]);
        }
    }
    static constexpr float maxAngularSpeed = 25; // radians per second, the default of `Body::maxAngularVelocity`

    // The angular velocity that increases the twist or a swing angle the fastest, in the joint's axes. Near the rest
    // rotation it is the axis itself.
    static btVector3 gradientOf(const Quaternion& turn, int angle, float current) {
        auto measure = [angle](const Quaternion& of) {
            float twist, swing[2];
            swingAndTwist(of, twist, swing);
            return angle == 0 ? twist : swing[angle - 1];
        };
        constexpr float delta = 0.01f;
        btVector3 gradient;
        for (int i = 0; i < 3; ++i) {
            Vector3 axis(0);
            axis[i] = delta / 2;
            float change = measure(normalized(Quaternion(1, axis.x, axis.y, axis.z) * turn)) - current;
            gradient[i] = std::remainder(change, 2 * pi) / delta;
        }
        btScalar size = gradient.length(); // unbounded at half a turn from the rest rotation
        return size > 2      ? gradient * (2 / size)
               : size > 0.1f ? gradient
                             : btVector3(angle == 0, angle == 1, angle == 2);
    }
    void build(HingeJoint& hinge, const btVector3& offset, const btMatrix3x3& frame, const Quaternion& turn) {
        lockPoint(offset);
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
                // The angle is measured from the middle of the limits, so that they may lie beyond half a turn.
                float middle = (hinge.minLimit + hinge.maxLimit) / 2;
                float degrees = middle + deltaAngle(middle, twist * toDegrees);
                limit(axis, true, (degrees - hinge.maxLimit) * toRadians, false, hinge.bounciness, {});
                limit(axis, true, (hinge.minLimit - degrees) * toRadians, true, hinge.bounciness, {});
            }
        }
        slot = 7;
        if (hinge.useSpring)
            soft(axis, true, deltaAngle(hinge.targetAngle, twist * toDegrees) * toRadians, {hinge.spring, hinge.damper},
                 0, true);
        slot = 8;
        if (hinge.useMotor && hinge.motorForce > 0)
            if (JointRow* row = add(axis, true)) {
                row->maxImpulse = hinge.motorForce * h;
                row->minImpulse = -row->maxImpulse;
                finish(*row, hinge.motorVelocity * toRadians);
            }
    }
    void build(SpringJoint& spring, const btVector3& offset) {
        float distance = float(offset.length());
        btVector3 axis = distance > 1e-6f ? offset / distance : btVector3(0, 1, 0);
        float maxDistance = std::max(spring.maxDistance, spring.minDistance);
        float error = distance > maxDistance          ? distance - maxDistance
                      : distance < spring.minDistance ? distance - spring.minDistance
                                                      : 0;
        if (error == 0 && maxDistance > spring.minDistance) return;
        soft(axis, false, error, {spring.spring, spring.damper}, 0, true);
    }

    static void swingAndTwist(const Quaternion& turn, float& twist, float* swing) {
        twist = deltaAngle(0, 2 * std::atan2(turn.x, turn.w) * toDegrees) * toRadians;
        Quaternion twistRotation(std::cos(twist / 2), std::sin(twist / 2), 0, 0);
        Vector3 swingVector = rotationVector(turn * inverse(twistRotation));
        swing[0] = swingVector.y;
        swing[1] = swingVector.z;
    }
};

// A rotating anchor moves along an arc, but its velocity points along the tangent. Returns the velocity that has to be
// added for it to follow the arc during this step.
static btVector3 curveOf(const SolverBody& body, const btVector3& arm, float step) {
    const btVector3 &turning = body.rotation.mean, &start = body.rotation.start;
    btScalar speed = turning.length();
    if (speed * step < 0.1f) return (turning - start).cross(arm) + turning.cross(turning.cross(arm)) * (step / 2);
    constexpr float maxAngle = pi / 4; // radians; Bullet's limit for the rotation of a body in one step
    btVector3 swung = arm.rotate(turning / speed, std::min(float(speed) * step, maxAngle));
    return (swung - arm) / step - start.cross(arm);
}

void IslandSolver::addJoint(Joint::State& joint) {
    BodyState *own = joint.own(), *other = joint.other();
    Joint& settings = joint.joint;
    RowBuilder build{*this, joint, times.step};
    // `now` of a kinematic body is already its pose at the end of this step, so this uses the rigid bodies' poses.
    auto poseOf = [](BodyState& body) { return of(body.rigid.getWorldTransform()) * body.core.inverse(); };
    Pose poseA = poseOf(*own), poseB = other ? poseOf(*other) : Pose{};
    Vector3 anchorA = (poseA * Pose{joint.anchors[0]}).position, anchorB = (poseB * Pose{joint.anchors[1]}).position;
    build.a = indexOf(own);
    build.b = indexOf(other);
    build.rigidA = bodies[size_t(build.a)].body ? &own->rigid : nullptr;
    build.rigidB = bodies[size_t(build.b)].body ? &other->rigid : nullptr;
    build.armA = bt(anchorA) - own->rigid.getWorldTransform().getOrigin();
    build.armB = other ? bt(anchorB) - other->rigid.getWorldTransform().getOrigin() : btVector3(0, 0, 0);
    joint.leverArms[0] = build.armA * own->rigid.getWorldTransform().getBasis();
    if (other) joint.leverArms[1] = build.armB * other->rigid.getWorldTransform().getBasis();
    build.scaleA = settings.massScale;
    build.scaleB = settings.connectedMassScale;
    auto followsArcs = [](const BodyState* body) { return !body || !body->isDynamic() || body->followsArcs; };
    build.followsArcs = followsArcs(own) && followsArcs(other);
    if (build.followsArcs) {
        // If the bodies moved along the tangents and their anchors were only pulled back afterwards, they would lose
        // energy in each step: pendulums would soon stand still. The limit keeps them from gaining any.
        const SolverBody &bodyA = bodies[size_t(build.a)], &bodyB = bodies[size_t(build.b)];
        const Velocity &a = bodyA.velocity, &b = bodyB.velocity;
        auto limited = [](btVector3 drift, const btVector3& needed) {
            for (int i = 0; i < 3; ++i)
                drift[i] = std::clamp(drift[i], std::min(needed[i], btScalar(0)), std::max(needed[i], btScalar(0)));
            return drift;
        };
        build.curve = limited(b.linear + b.angular.cross(build.armB) - a.linear - a.angular.cross(build.armA),
                              curveOf(bodyB, build.armB, times.step) - curveOf(bodyA, build.armA, times.step));
        build.angularCurve = limited(b.angular - a.angular, bodyB.rotation.mean - bodyB.rotation.start -
                                                                bodyA.rotation.mean + bodyA.rotation.start);
    }

    Quaternion frameA = poseA.rotation * joint.frameOwn, frameB = poseB.rotation * joint.frameOther;
    btVector3 offset = bt(anchorA - anchorB);
    btMatrix3x3 frame(bt(frameB));
    Quaternion turn = normalized(inverse(frameB) * frameA);
    if (auto* configurable = dynamic_cast<ConfigurableJoint*>(&settings)) {
        build.build(*configurable, offset, frame, turn);
    } else if (auto* hinge = dynamic_cast<HingeJoint*>(&settings)) {
        build.build(*hinge, offset, frame, turn);
    } else if (auto* spring = dynamic_cast<SpringJoint*>(&settings)) {
        build.build(*spring, offset);
    } else {
        build.lockPoint(offset);
        Vector3 error = rotationVector(turn);
        for (int i = 0; i < 3; ++i) build.hard(frame.getColumn(i), true, error[i]);
    }
}

float IslandSolver::residual(const JointRow& row) const {
    const Velocity &a = velocityChanges[size_t(row.a)], &b = velocityChanges[size_t(row.b)];
    return row.target - row.softness * row.impulse -
           sum(four(row.axis) * (four(a.linear) - four(b.linear)) + four(row.angularA) * four(a.angular) +
               four(row.angularB) * four(b.angular));
}

void IslandSolver::applyImpulse(JointRow& row, float change) {
    Velocity &a = velocityChanges[size_t(row.a)], &b = velocityChanges[size_t(row.b)];
    row.impulse += change;
    four(a.linear) += four(row.linearResponseA) * change;
    four(a.angular) += four(row.angularResponseA) * change;
    four(b.linear) += four(row.linearResponseB) * change;
    four(b.angular) += four(row.angularResponseB) * change;
}

float IslandSolver::solve(JointRow& row) {
    float change =
        std::clamp(row.impulse + residual(row) * row.effectiveMass, row.minImpulse, row.maxImpulse) - row.impulse;
    applyImpulse(row, change);
    return change;
}

// Returns the largest velocity error before this iteration.
float IslandSolver::solveJoints() {
    float maxError = 0;
    for (int i : singleRows) {
        JointRow& row = rows[size_t(i)];
        maxError = std::max(maxError, std::abs(solve(row)) / row.effectiveMass);
    }
    return std::max(maxError, solveBlocks());
}

float IslandSolver::solveBlocks() {
    float maxError = 0;
    for (size_t i = 0; i < blockCount; ++i) {
        solve(blocks[i], [&](const JointRow& row) {
            float error = residual(row);
            maxError = std::max(maxError, std::abs(error));
            return error;
        });
        for (size_t k = 0; k < blocks[i].rows.size(); ++k)
            applyImpulse(rows[size_t(blocks[i].rows[k])], float(blocks[i].solution[k]));
    }
    return maxError;
}

// --- joint blocks

void IslandSolver::buildBlocks() {
    blockCount = 0;
    singleRows.clear();
    groups.resize(bodies.size());
    std::iota(groups.begin(), groups.end(), 0);
    auto rootOf = [&](int i) {
        while (groups[size_t(i)] != i) i = groups[size_t(i)] = groups[size_t(groups[size_t(i)])];
        return i;
    };
    auto isExact = [](const JointRow& row) {
        return row.minImpulse == -FLT_MAX && row.maxImpulse == FLT_MAX && !row.hasMassScale;
    };
    auto moves = [&](int body) { return bodies[size_t(body)].inverseMass.length2() > 0; };
    for (const JointRow& row : rows)
        if (isExact(row) && moves(row.a) && moves(row.b)) groups[size_t(rootOf(row.a))] = rootOf(row.b);
    std::unordered_map<int, size_t> found;
    // The joints of a figure were created from its middle outwards. In reverse order, from hands and feet inwards, the
    // Cholesky factor keeps most of its zeros.
    for (size_t i = rows.size(); i-- > 0;) {
        if (!isExact(rows[i])) {
            singleRows.push_back(int(i));
            continue;
        }
        auto [entry, isNew] = found.emplace(rootOf(moves(rows[i].a) ? rows[i].a : rows[i].b), blockCount);
        if (isNew) {
            if (blocks.size() == blockCount) blocks.emplace_back();
            blocks[blockCount].rows.clear();
            blocks[blockCount++].jointStarts.clear();
        }
        JointBlock& block = blocks[entry->second];
        if (block.rows.empty() || rows[size_t(block.rows.back())].joint != rows[i].joint)
            block.jointStarts.push_back(int(block.rows.size()));
        block.rows.push_back(int(i));
    }
    for (size_t i = 0; i < blockCount;) {
        blocks[i].jointStarts.push_back(int(blocks[i].rows.size()));
        if (factorize(blocks[i])) {
            ++i;
            continue;
        }
        singleRows.insert(singleRows.end(), blocks[i].rows.begin(), blocks[i].rows.end());
        std::swap(blocks[i], blocks[--blockCount]);
    }
}

float coupling(const JointRow& row, const JointRow& other) {
    Four sums{};
    auto addBody = [&](int body, float sign, const btVector3& turn) {
        if (body == other.a)
            sums += four(row.axis) * four(other.linearResponseA) * sign + four(turn) * four(other.angularResponseA);
        if (body == other.b)
            sums += four(row.axis) * four(other.linearResponseB) * sign + four(turn) * four(other.angularResponseB);
    };
    addBody(row.a, 1, row.angularA);
    addBody(row.b, -1, row.angularB);
    return sum(sums);
}

bool IslandSolver::factorize(JointBlock& block) {
    // Larger blocks are faster to solve iteratively, except long ropes, where each row depends on few others.
    constexpr size_t maxRows = 160, maxCost = maxRows * maxRows * maxRows / 3;
    size_t count = block.rows.size();
    if (count * count > maxCost) return false;
    couple(block);
    if (count > maxRows && block.cost() > maxCost) return false;
    double smallestPivot = block.factorize();
    if (smallestPivot > 1e-5) return true;
    // Joints that constrain the same motion can contradict each other, for example when a hand moves an item with
    // frozen axes. A little softness keeps their forces finite. Otherwise the forces would grow from step to step, and
    // hurl the item away once it is released.
    for (int i : block.rows)
        if (JointRow& row = rows[size_t(i)]; row.softness == 0) row.softness = 1e-3f / row.effectiveMass;
    couple(block);
    return block.factorize() > 0;
}

// Fills the coupling matrix of the block's rows.
void IslandSolver::couple(JointBlock& block) const {
    size_t count = block.rows.size();
    block.reset(count);
    auto rowAt = [&](int i) -> const JointRow& { return rows[size_t(block.rows[size_t(i)])]; };
    for (size_t joint = 0; joint + 1 < block.jointStarts.size(); ++joint) {
        size_t other = 0; // the first joint that shares a body; the zeros before it are never read
        while (!shareBody(rowAt(block.jointStarts[joint]), rowAt(block.jointStarts[other]))) ++other;
        for (int i = block.jointStarts[joint]; i < block.jointStarts[joint + 1]; ++i)
            block.firstNonZero[size_t(i)] = block.jointStarts[other];
        for (; other <= joint; ++other) {
            bool isCoupled = shareBody(rowAt(block.jointStarts[joint]), rowAt(block.jointStarts[other]));
            for (int i = block.jointStarts[joint]; i < block.jointStarts[joint + 1]; ++i) {
                double* line = &block.lower[size_t(i) * count];
                int end = std::min(block.jointStarts[other + 1], i + 1);
                for (int k = block.jointStarts[other]; k < end; ++k)
                    line[k] = isCoupled ? coupling(rowAt(i), rowAt(k)) : 0;
            }
        }
    }
    for (size_t i = 0; i < count; ++i) {
        double& diagonal = block.lower[i * count + i];
        // Keeps the matrix invertible when two joints constrain the same motion.
        diagonal += rowAt(int(i)).softness + 1e-6 * diagonal;
    }
}

size_t JointBlock::cost() const {
    size_t sum = 0;
    for (size_t i = 0; i < firstNonZero.size(); ++i) {
        size_t width = i - size_t(firstNonZero[i]);
        sum += width * width;
    }
    return sum;
}

void JointBlock::reset(size_t count) { // `lower` isn't cleared: callers write every value that is read
    if (lower.size() < count * count) lower.resize(count * count);
    firstNonZero.resize(count);
    solution.resize(count);
    std::iota(firstNonZero.begin(), firstNonZero.end(), 0);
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

[[gnu::always_inline]] static inline void subtract(double* from, const double* values, double factor, size_t count) {
    size_t i = 0;
    for (; i + 2 <= count; i += 2) reinterpret_cast<Two&>(from[i]) -= reinterpret_cast<const Two&>(values[i]) * factor;
    if (i < count) from[i] -= values[i] * factor;
}

// Replaces the matrix by its Cholesky factor, in place. The diagonal is stored inverted, because divisions are slow.
// Returns the smallest pivot, relative to its value in the matrix: near 0 if rows depend on each other, and 0 if the
// matrix isn't positive definite.
double JointBlock::factorize() {
    double smallestPivot = 1;
    // Rows that are computed together: their values don't depend on each other, so the processor can overlap them.
    constexpr size_t batch = 6;
    size_t count = firstNonZero.size();
    auto reduced = [&](size_t i, size_t k) { // a value minus the contribution of the columns before it
        const double *line = &lower[i * count], *above = &lower[k * count];
        size_t from = size_t(std::max(firstNonZero[i], firstNonZero[k]));
        return line[k] - (from < k ? product(line + from, above + from, k - from) : 0);
    };
    for (size_t begin = 0; begin < count; begin += batch) {
        size_t end = std::min(begin + batch, count);
        for (size_t k = size_t(
                 *std::min_element(firstNonZero.begin() + ptrdiff_t(begin), firstNonZero.begin() + ptrdiff_t(end)));
             k < begin; ++k)
            for (size_t i = begin; i < end; ++i)
                if (size_t(firstNonZero[i]) <= k) lower[i * count + k] = reduced(i, k) * lower[k * count + k];
        for (size_t i = begin; i < end; ++i) {
            for (size_t k = std::max(size_t(firstNonZero[i]), begin); k < i; ++k)
                lower[i * count + k] = reduced(i, k) * lower[k * count + k];
            double diagonal = reduced(i, i);
            if (!(diagonal > 0)) return 0;
            smallestPivot = std::min(smallestPivot, diagonal / lower[i * count + i]);
            lower[i * count + i] = 1 / std::sqrt(diagonal);
        }
    }
    return smallestPivot;
}

// Replaces the right-hand side in `solution` by the solution.
void JointBlock::solve() {
    size_t count = firstNonZero.size();
    double* x = solution.data();
    for (size_t i = 0; i < count; ++i) {
        const double* line = &lower[i * count];
        x[i] = (x[i] - product(line + firstNonZero[i], x + firstNonZero[i], i - size_t(firstNonZero[i]))) * line[i];
    }
    for (size_t i = count; i-- > 0;) {
        const double* line = &lower[i * count];
        x[i] *= line[i];
        subtract(x + firstNonZero[i], line + firstNonZero[i], x[i], i - size_t(firstNonZero[i]));
    }
}

template <class Missing> void IslandSolver::solve(JointBlock& block, const Missing& missing) {
    for (size_t i = 0; i < block.rows.size(); ++i) block.solution[i] = missing(rows[size_t(block.rows[i])]);
    block.solve();
}

// Adapts the arcs to the current solution. Returns the largest change, in metres or radians per second.
float IslandSolver::updateArcs() {
    rotateBodies();
    float largest = 0;
    for (JointRow& row : rows) {
        if (!row.followsArcs) continue;
        const SolverBody &a = bodies[size_t(row.a)], &b = bodies[size_t(row.b)];
        float curve = row.axis.isZero()
                          ? -float(row.angularA.dot(a.rotation.mean - a.rotation.start) +
                                   row.angularB.dot(b.rotation.mean - b.rotation.start))
                          : float(row.axis.dot(curveOf(b, row.armB, times.step) - curveOf(a, row.armA, times.step)));
        float change = curve - std::exchange(row.curve, curve);
        row.target += change;
        largest = std::max(largest, std::abs(change));
    }
    return largest;
}

void IslandSolver::correctPositions() {
    btVector3 curve; // of the row's joint
    const Joint::State* joint = nullptr;
    auto curveAt = [&](int body, const btVector3& arm) { return curveOf(bodies[size_t(body)], arm, times.step); };
    for (JointRow& row : rows) {
        if (!row.isHard) continue;
        row.correction -= row.curve;
        if (row.axis.isZero()) {
            const FreeRotation &a = bodies[size_t(row.a)].rotation, &b = bodies[size_t(row.b)].rotation;
            row.correction -= float(row.angularA.dot(a.mean - a.start) + row.angularB.dot(b.mean - b.start));
            continue;
        }
        if (row.joint != joint) joint = row.joint, curve = curveAt(row.a, row.armA) - curveAt(row.b, row.armB);
        row.correction -= float(row.axis.dot(curve));
    }
    // A body that is pushed out of another one takes along everything that is joined to it.
    auto error = [&](const JointRow& row) {
        const Velocity &a = bodies[size_t(row.a)].correction, &b = bodies[size_t(row.b)].correction,
                       &pushA = pushVelocities[size_t(row.a)], &pushB = pushVelocities[size_t(row.b)];
        return row.correction -
               float(row.axis.dot(a.linear + pushA.linear - b.linear - pushB.linear) +
                     row.angularA.dot(a.angular + pushA.angular) + row.angularB.dot(b.angular + pushB.angular));
    };
    auto applyCorrection = [&](const JointRow& row, float change) {
        Velocity &a = bodies[size_t(row.a)].correction, &b = bodies[size_t(row.b)].correction;
        a.linear += row.linearResponseA * change;
        a.angular += row.angularResponseA * change;
        b.linear += row.linearResponseB * change;
        b.angular += row.angularResponseB * change;
    };
    bool areAllInBlocks =
        std::none_of(singleRows.begin(), singleRows.end(), [this](int i) { return rows[size_t(i)].correction != 0; });
    for (int round = 0; round < 4; ++round) {
        for (int i : singleRows) {
            const JointRow& row = rows[size_t(i)];
            if (row.correction != 0) applyCorrection(row, error(row) * row.effectiveMass);
        }
        for (size_t i = 0; i < blockCount; ++i) {
            solve(blocks[i], error);
            for (size_t k = 0; k < blocks[i].rows.size(); ++k)
                applyCorrection(rows[size_t(blocks[i].rows[k])], float(blocks[i].solution[k]));
        }
        if (areAllInBlocks) break;
    }
}

}
