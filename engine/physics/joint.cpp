/*
 * Keeps joint components and the state that the solver reads in step with each other. Enabling a
 * joint lists its state with the physics, links it to its two bodies and captures their present
 * relative pose as the joint's zero; disabling undoes the links. Anchors and axes go through
 * setters that act at once, while the other settings are plain fields, so `applySettings` compares
 * them with the last valid copy and either adopts them or puts the old values back. The forces
 * that the solver has measured decide in `breakJoints` which joints are destroyed.
 */
#include "engine/physics/inside.h"
#include "engine/reflect/help.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE_ENUM(engine::JointMotion, Locked, Limited, Free);
DESCRIBE_ENUM(engine::ConfigurableSettings::DriveMode, XYAndZ, Slerp);
DESCRIBE(engine::JointDrive, engine::Record) { FIELDS(spring, damper, maxForce); }
DESCRIBE(engine::JointLimit, engine::Record) { FIELDS(limit, bounciness, contactDistance); }
DESCRIBE(engine::JointSpring, engine::Record) { FIELDS(spring, damper); }
DESCRIBE(engine::Joint, engine::Component) {
    property<&Self::connectedBody, &Self::setConnectedBody>("connectedBody").isStored = true;
    property<&Self::axis, &Self::setAxis>("axis").isStored = true;
    property<&Self::anchor, &Self::setAnchor>("anchor").isStored = true;
    property<&Self::connectedAnchor, &Self::setConnectedAnchor>("connectedAnchor").isStored = true;
    property<&Self::hasAutomaticAnchor, &Self::setAutomaticAnchor>("automaticAnchor").isStored = true;
    PROPERTIES(body, currentForce, currentTorque);
    // These are written without a setter, so a change is only noticed when `applySettings`
    // compares them with its copy.
    FIELDS(enableCollision, massScale, connectedMassScale, breakForce, breakTorque);
    EVENTS(onBreak);
    method<&Self::reset>("Reset");
}
DESCRIBE(engine::ConfigurableJoint, engine::Joint) {
    property<&Self::secondaryAxis, &Self::setSecondaryAxis>("secondaryAxis").isStored = true;
    FIELDS(xMotion, yMotion, zMotion, angularXMotion, angularYMotion, angularZMotion, linearLimit, linearLimitSpring,
           angularXLimitSpring, angularYZLimitSpring, lowAngularXLimit, highAngularXLimit, angularYLimit, angularZLimit,
           xDrive, yDrive, zDrive, rotationDriveMode, angularXDrive, angularYZDrive, slerpDrive, targetPosition,
           targetVelocity, targetRotation, targetAngularVelocity);
    method<&Self::setMotions>("SetMotions");
    method<&Self::setLinearDrives>("SetLinearDrives");
}
DESCRIBE(engine::FixedJoint, engine::Joint) {}
DESCRIBE(engine::HingeJoint, engine::Joint) {
    PROPERTIES(angle, velocity);
    FIELDS(useLimits, minLimit, maxLimit, bounciness, useSpring, spring, damper, targetAngle, useMotor, motorVelocity,
           motorForce);
}
DESCRIBE(engine::SpringJoint, engine::Joint) { FIELDS(spring, damper, minDistance, maxDistance); }

namespace engine {

// Null stands for a body that is missing, destroyed or disabled, so callers need just one check.
static BodyState* activeState(Body* body) {
    if (!body || !body->isAlive()) return nullptr;
    BodyState& state = body->inside();
    return state.isEnabled ? &state : nullptr;
}
BodyState* Joint::State::own() const { return activeState(body); }
BodyState* Joint::State::other() const { return activeState(joint.connected); }
// Tells a lost or disabled partner from a joint to the world: `other()` is null in both cases, but
// only the former still has an identity.
bool Joint::State::isDetached() const { return joint.connected.identityOrNull() && !other(); }

// True if the joint holds its anchors together on all three axes. Fixed and hinge joints always
// do, spring joints never.
bool Joint::State::isRigid() const {
    auto* c = dynamic_cast<ConfigurableJoint*>(&joint);
    if (!c) return !dynamic_cast<SpringJoint*>(&joint);
    auto locked = [&](JointMotion motion) {
        // A limited axis with a limit of 0 leaves no room to move, so it counts as locked.
        return motion == JointMotion::Locked || (motion == JointMotion::Limited && c->linearLimit.limit <= 0);
    };
    return locked(c->xMotion) && locked(c->yMotion) && locked(c->zMotion);
}

// Whether the joint can push by itself. On a configurable joint a damper alone doesn't count while
// both target velocities are zero, because it only slows movement.
bool Joint::State::isDriven() const {
    if (auto* hinge = dynamic_cast<HingeJoint*>(&joint)) return hinge->useSpring || hinge->useMotor;
    auto* c = dynamic_cast<ConfigurableJoint*>(&joint);
    // The pointer serves as the answer: a spring joint is always driven, a fixed joint never.
    if (!c) return dynamic_cast<SpringJoint*>(&joint);
    for (const JointDrive* drive :
         {&c->xDrive, &c->yDrive, &c->zDrive, &c->angularXDrive, &c->angularYZDrive, &c->slerpDrive})
        if (drive->spring > 0) return true;
    return c->targetVelocity != Vector3(0) || c->targetAngularVelocity != Vector3(0);
}

bool Joint::State::isResting() const {
    auto sleeps = [](const BodyState* body) { return body && body->isDynamic() && body->isAsleep; };
    return sleeps(attachedTo[0]) || sleeps(attachedTo[1]);
}

// Detaches first, so repeated calls never list the joint twice in a body. Slot 0 is the joint's
// own body and slot 1 the connected one; a slot stays null for the world or an inactive body.
void Joint::State::attachToBodies() {
    detachFromBodies();
    BodyState* bodies[] = {own(), other()};
    for (int i = 0; i < 2; ++i) {
        if (!bodies[i]) continue;
        attachedTo[i] = bodies[i];
        bodies[i]->joints.push_back(this);
        bodies[i]->wake();
    }
}

void Joint::State::detachFromBodies() {
    // Iterates by reference, because the loop must also clear the member's slots.
    for (BodyState*& listed : attachedTo) {
        if (!listed) continue;
        std::erase(listed->joints, this);
        if (listed->joints.empty()) listed->massChanged = true; // restores the inertia that `stabilise` has changed
        listed->wake();
        listed = nullptr;
    }
}

// Without a body, the identity pose and a scale of 1 make the world behave like a body at the
// origin.
static Pose poseOf(BodyState* body) { return body ? body->now : Pose{}; }
static Vector3 scaleOf(BodyState* body) { return body ? body->body.object().worldScale() : Vector3(1); }

void Joint::State::captureFrames() {
    BodyState* from = own();
    // Leaves `hasFrames` unchanged, so a joint without frames gets them from `applySettings` once
    // both bodies are active.
    if (!from || isDetached()) return;
    from->physics->takeTransforms();
    // The joint's x is its main axis and z is perpendicular to both given axes; y follows from
    // these two.
    Vector3 x = normalized(joint.theAxis), z = normalized(cross(x, joint.secondAxis()));
    if (isZero(x)) x = right;
    // Parallel or zero axes have no usable cross product, so another helper axis is chosen. For x
    // = (0, 1, 0), `up` would be parallel again, hence `forward`.
    if (isZero(z)) z = normalized(cross(x, std::abs(x.y) < 0.9f ? up : forward));
    frameOwn = normalized(glm::quat_cast(glm::mat3(x, cross(z, x), z)));
    // The same world orientation as `frameOwn`, seen from the other body. Both frames therefore
    // coincide now, and a hinge reads 0 degrees in this pose.
    frameOther = normalized(inverse(poseOf(other()).rotation) * from->now.rotation * frameOwn);
    // The stored forces belong to the old axes and must not be taken for forces along the new
    // ones.
    usedSlots = 0;
    hasFrames = true;
}

// Places the connected anchor where the joint's own anchor is now, so that the joint starts
// without a gap to close.
void Joint::State::updateConnectedAnchor() {
    BodyState* from = own();
    if (!joint.automatic || !from || isDetached()) return;
    from->physics->takeTransforms();
    Vector3 point = (from->now * Pose{joint.theAnchor * scaleOf(from)}).position;
    joint.theConnectedAnchor = (poseOf(other()).inverse() * Pose{point}).position;
    Vector3 scale = scaleOf(other());
    // Anchors are stored before scaling: a point 3 m along the x axis of a body with scale 2 is
    // stored as 1.5. A flat axis is skipped, as dividing by it would give infinity.
    for (int i = 0; i < 3; ++i)
        if (std::abs(scale[i]) > 1e-9f) joint.theConnectedAnchor[i] /= scale[i];
}

// --- validation

static bool isValid(float value, float minimum = 0) { return isFinite(value) && value >= minimum; }
// `maxForce` may be infinite, so it is only compared; NaN fails the comparison too.
static bool isValid(const JointDrive& d) { return isValid(d.spring) && isValid(d.damper) && d.maxForce >= 0; }
static bool isValid(const JointSpring& s) { return isValid(s.spring) && isValid(s.damper); }
static bool isValid(const JointLimit& l, float minimum = 0) {
    return isValid(l.limit, minimum) && isValid(l.bounciness);
}
// Infinite break limits are valid and mean that the joint never breaks.
static bool isValid(const Joint::State::CommonSettings& s) {
    return isValid(s.mass) && isValid(s.connectedMass) && s.breakForce >= 0 && s.breakTorque >= 0;
}

static bool isValid(const ConfigurableSettings& c) {
    for (const JointDrive& d : {c.xDrive, c.yDrive, c.zDrive, c.angularXDrive, c.angularYZDrive, c.slerpDrive})
        if (!isValid(d)) return false;
    for (const JointSpring& s : {c.linearLimitSpring, c.angularXLimitSpring, c.angularYZLimitSpring})
        if (!isValid(s)) return false;
    // Only the two angular x limits are signed, so they may go down to -360; the other limits are
    // distances or angles from the centre and start at 0.
    return isValid(c.linearLimit) && isValid(c.angularYLimit) && isValid(c.angularZLimit) &&
           isValid(c.lowAngularXLimit, -360) && isValid(c.highAngularXLimit, -360) && isFinite(c.targetPosition) &&
           isFinite(c.targetVelocity) && isFinite(c.targetRotation) && isFinite(c.targetAngularVelocity);
}

static bool isValid(const HingeSettings& h) {
    return isFinite(h.minLimit) && isFinite(h.maxLimit) && isValid(h.bounciness) && isValid(h.spring) &&
           isValid(h.damper) && isFinite(h.targetAngle) && isFinite(h.motorVelocity) && isValid(h.motorForce);
}

static bool isValid(const SpringSettings& s) {
    return isValid(s.spring) && isValid(s.damper) && isValid(s.minDistance) && isValid(s.maxDistance);
}

// Returns true only if new, valid settings were adopted. Invalid ones are overwritten with the
// last valid ones, so the error is logged once per bad change and not at every call.
template <class Settings> static bool take(Settings& current, Settings& lastValid, const Joint& joint) {
    if (current == lastValid) return false;
    if (isValid(current)) {
        lastValid = current;
        return true;
    }
    logError("the new settings of {0} of {1} are invalid; it keeps the old ones", withArticle(classOf(joint).name),
             joint.object().name());
    current = lastValid;
    return false;
}

void Joint::State::applySettings() {
    if (attachedTo[0] != own() || attachedTo[1] != other()) { // a body was enabled again
        attachToBodies();
        if (!hasFrames) captureFrames(), updateConnectedAnchor(); // a body was disabled when the joint began
    }
    // These four are separate fields of the joint, so they are gathered for the check and then
    // written back, which also undoes rejected values.
    CommonSettings scales{joint.massScale, joint.connectedMassScale, joint.breakForce, joint.breakTorque};
    bool changed = take(scales, validCommon, joint);
    joint.massScale = scales.mass;
    joint.connectedMassScale = scales.connectedMass;
    joint.breakForce = scales.breakForce;
    joint.breakTorque = scales.breakTorque;
    if (auto* configurable = dynamic_cast<ConfigurableJoint*>(&joint))
        changed |= take<ConfigurableSettings>(*configurable, validConfigurable, joint);
    else if (auto* hinge = dynamic_cast<HingeJoint*>(&joint)) changed |= take<HingeSettings>(*hinge, validHinge, joint);
    else if (auto* spring = dynamic_cast<SpringJoint*>(&joint))
        changed |= take<SpringSettings>(*spring, validSpring, joint);
    if (!changed) return;
    // Sleeping bodies would otherwise not respond to the new settings.
    for (BodyState* body : attachedTo)
        if (body) body->wake();
}

void Physics::Inside::breakJoints() {
    for (size_t i = 0; i < joints.size(); ++i) {
        Joint& joint = joints[i]->joint;
        float force = length(joint.currentForce()), torque = length(joint.currentTorque());
        // A force exactly at the limit still holds. Joints already being destroyed are skipped, so
        // that they don't raise the event twice.
        if ((force <= joint.breakForce && torque <= joint.breakTorque) || joint.isBeingDestroyed()) continue;
        Ref<Joint> present = joint;
        SceneObject::destroy(joint);
        joint.onBreak.raise(force);
        // A handler may have removed the joint, hence the check. Disabling erases it from
        // `joints`, so the next joint moves to this index and must be visited there; at index 0
        // the unsigned value wraps round and `++i` returns it to 0.
        if (present) present->setEnabled(false), --i;
    }
}

Joint::Joint() : state(std::make_unique<State>(*this)) {}
Joint::~Joint() = default;

void Joint::onCreate() { state->body = object().getOrAdd<Body>(); }
void Joint::onEnable() {
    state->isEnabled = true;
    world().part<Physics>().inside().joints.push_back(state.get());
    state->attachToBodies();
    state->captureFrames();
    state->updateConnectedAnchor();
}

void Joint::onDisable() {
    state->isEnabled = false;
    state->detachFromBodies();
    // The list holds plain pointers, so the state must leave it before the joint goes away.
    std::erase(world().part<Physics>().inside().joints, state.get());
}

Body* Joint::body() const { return state->body; }
// Picks a helper that is not nearly parallel to the axis, which needn't have unit length: for (0,
// 2, 0), 2 > 1.8 selects `forward`.
Vector3 Joint::secondAxis() const { return std::abs(theAxis.y) > 0.9f * length(theAxis) ? forward : up; }
// A mean weighted by time over the whole step: 10 N in one half and 30 N in the other give 20 N.
Vector3 Joint::currentForce() const { return of(state->meanForce); }
Vector3 Joint::currentTorque() const { return of(state->meanTorque); }

// Expresses a rotation in the axes of `frameOther`. The angle stays the same; only the axis is
// converted.
Quaternion Joint::inFrame(const Quaternion& turn) const {
    return normalized(inverse(state->frameOther) * turn * state->frameOther);
}

void Joint::setConnectedBody(Body* body) {
    // Setting null is still a change if the old partner was destroyed, because its identity
    // remains and would keep the joint detached instead of tying it to the world.
    if (connected == body && (body || !connected.identityOrNull())) return;
    connected = body;
    // If `reset` can't capture now, this makes `applySettings` do it later.
    state->hasFrames = false;
    reset();
}

void Joint::reset() {
    if (!state->isEnabled) return;
    state->attachToBodies();
    state->captureFrames();
    state->updateConnectedAnchor();
}

static void checkFinite(const Vector3& vector) {
    if (!isFinite(vector)) throw Error("a joint's anchors and axes must be finite");
}

static void wake(const Joint::State& state) {
    for (BodyState* body : state.attachedTo)
        if (body) body->wake();
}

void Joint::setAnchor(const Vector3& anchor) {
    checkFinite(anchor);
    if (anchor == theAnchor) return;
    theAnchor = anchor;
    if (state->isEnabled) state->updateConnectedAnchor();
    engine::wake(*state);
}

// With an automatic anchor, this value only lasts until the next `updateConnectedAnchor`.
void Joint::setConnectedAnchor(const Vector3& anchor) {
    checkFinite(anchor);
    if (anchor == theConnectedAnchor) return;
    theConnectedAnchor = anchor;
    engine::wake(*state);
}

void Joint::setAutomaticAnchor(bool value) {
    automatic = value;
    if (automatic && state->isEnabled) state->updateConnectedAnchor();
}

// Also makes the present pose the new zero, even if the axis is the same as before.
void Joint::setAxis(const Vector3& axis) {
    checkFinite(axis);
    theAxis = axis;
    if (state->isEnabled) state->captureFrames();
}

void ConfigurableJoint::setSecondaryAxis(const Vector3& axis) {
    checkFinite(axis);
    theSecondaryAxis = axis;
    if (state->isEnabled) state->captureFrames();
}

// Needs no wake, since `applySettings` detects the changed fields and wakes the bodies.
void ConfigurableJoint::setMotions(JointMotion linear, JointMotion angular) {
    xMotion = yMotion = zMotion = linear;
    angularXMotion = angularYMotion = angularZMotion = angular;
}

void ConfigurableJoint::setLinearDrives(float spring, float damper) {
    for (JointDrive* drive : {&xDrive, &yDrive, &zDrive}) drive->spring = spring, drive->damper = damper;
}

float HingeJoint::angle() const {
    BodyState* own = state->own();
    if (!own || state->isDetached()) return 0;
    Quaternion turn =
        inverse(poseOf(state->other()).rotation * state->frameOther) * own->now.rotation * state->frameOwn;
    // A turn by a about x has x = sin(a/2) and w = cos(a/2). The negated quaternion is the same
    // turn: 90 degrees may come out as -270, which `deltaAngle` brings back to 90.
    return deltaAngle(0, 2 * std::atan2(turn.x, turn.w) * toDegrees);
}

// Degrees per second of the own body relative to the other, about the hinge axis in its present
// direction. Without an active partner, the other side counts as still.
float HingeJoint::velocity() const {
    BodyState *own = state->own(), *other = state->other();
    if (!own) return 0;
    Vector3 axis = own->now.rotation * (state->frameOwn * right), turning = own->body.angularVelocity();
    if (other) turning -= other->body.angularVelocity();
    return dot(axis, turning) * toDegrees;
}

}
