#include "engine/physics/inside.h"
#include "engine/physics/min_inertia.h"
#include "engine/physics/passing.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE_ENUM(engine::CollisionMode, Discrete, Continuous, ContinuousDynamic, ContinuousSpeculative);
DESCRIBE_ENUM(engine::Interpolation, None, Interpolate, Extrapolate);
DESCRIBE_ENUM(engine::ForceMode, Force, Impulse, VelocityChange, Acceleration);
DESCRIBE_ENUM(engine::Freeze, None, PositionX, PositionY, PositionZ, Position, RotationX, RotationY, RotationZ,
              Rotation, All);

DESCRIBE(engine::Body, engine::Component) {
    property<&Self::mass, &Self::setMass>("mass").isStored = true;
    property<&Self::isKinematic, &Self::setKinematic>("isKinematic").isStored = true;
    property<&Self::usesGravity, &Self::setUsesGravity>("usesGravity").isStored = true;
    property<&Self::damping, &Self::setDamping>("damping").isStored = true;
    property<&Self::angularDamping, &Self::setAngularDamping>("angularDamping").isStored = true;
    property<&Self::maxAngularVelocity, &Self::setMaxAngularVelocity>("maxAngularVelocity").isStored = true;
    property<&Self::constraints, &Self::setConstraints>("constraints").isStored = true;
    property<&Self::collisionMode, &Self::setCollisionMode>("collisionMode").isStored = true;
    property<&Self::interpolation, &Self::setInterpolation>("interpolation").isStored = true;
    property<&Self::velocity, &Self::setVelocity>("velocity");
    property<&Self::angularVelocity, &Self::setAngularVelocity>("angularVelocity");
    property<&Self::centerOfMass, &Self::setCenterOfMass>("centerOfMass");
    PROPERTIES(worldCenterOfMass, isSleeping);
    method<&Self::velocityAt>("VelocityAt");
    method<&Self::resetCenterOfMass>("ResetCenterOfMass");
    method<&Self::addForce>("AddForce").defaults(ForceMode::Force);
    method<&Self::addRelativeForce>("AddRelativeForce").defaults(ForceMode::Force);
    method<&Self::addForceAt>("AddForceAt").defaults(ForceMode::Force);
    method<&Self::addTorque>("AddTorque").defaults(ForceMode::Force);
    method<&Self::addRelativeTorque>("AddRelativeTorque").defaults(ForceMode::Force);
    method<&Self::addExplosionForce>("AddExplosionForce").defaults(0.0f, ForceMode::Force);
    method<&Self::moveTo>("MoveTo");
    method<&Self::turnTo>("TurnTo");
    method<&Self::wake>("Wake");
    method<&Self::sleep>("Sleep");
}

namespace engine {

static btRigidBody::btRigidBodyConstructionInfo withoutShape() { return {1, nullptr, nullptr, btVector3(1, 1, 1)}; }

BodyState::BodyState(Body& body) : body(body), rigid(withoutShape()) { rigid.setUserPointer(this); }

void BodyState::place(const Pose& pose) {
    now = pose;
    rigid.setWorldTransform(bt(pose * core));
    rigid.updateInertiaTensor();
    placeColliders(pose);
}

void BodyState::placeColliders(const Pose& pose, bool alsoFrom) {
    if (!physics) return;
    for (ColliderState* c : colliders) physics->place(*c, pose * c->local, alsoFrom);
}

Velocity BodyState::surfaceVelocity() const {
    if (!isAwake()) return {};
    return isDynamic() ? Velocity{rigid.getLinearVelocity(), rigid.getAngularVelocity()} : meanVelocity;
}

bool BodyState::isCarriedBy(const BodyState* other) const {
    if (!body.isKinematic()) return false;
    for (const BodyState* above = parentBody; above; above = above->parentBody)
        if (above == other) return true;
    return false;
}

void BodyState::stopHere() {
    before = previousStart = start = target = now;
    movesTo = turnsTo = isMoving = false;
    rigid.setLinearVelocity({0, 0, 0});
    rigid.setAngularVelocity({0, 0, 0});
    rigid.clearForces();
    wake();
}

void BodyState::followParent() {
    Pose pose = body.object().pose();
    if (pose.position == now.position && pose.rotation == now.rotation) return;
    target = before = start = pose;
    place(pose);
}

void BodyState::wake() {
    quietTime = 0;
    if (!std::exchange(isAsleep, false)) return;
    for (Joint::State* joint : joints)
        for (BodyState* other : joint->attachedTo)
            if (other) other->wake();
}

void BodyState::fallAsleep() {
    isAsleep = true;
    before = stepStart = now;
    rigid.setLinearVelocity({0, 0, 0});
    rigid.setAngularVelocity({0, 0, 0});
}

void BodyState::applyConstraints() {
    auto free = [&](int bit) { return int(body.constraints()) & bit ? 0.0f : 1.0f; };
    rigid.setAngularFactor(btVector3(free(16), free(32), free(64)));
    rigid.setLinearFactor(btVector3(free(2), free(4), free(8))); // Bullet multiplies the inverse mass by this too
}

btMatrix3x3 BodyState::inverseInertia() const {
    btMatrix3x3 inverse = rigid.getInvInertiaTensorWorld();
    for (int axis = 0; axis < 3; ++axis) {
        if (rigid.getAngularFactor()[axis] != 0) continue;
        // Subtracts the response to the torque that keeps the body from rotating about this axis. If that rotation were
        // only ignored, contacts and joints would add energy.
        btVector3 response = inverse.getColumn(axis);
        for (int i = 0; i < 3 && response[axis] > 0; ++i) inverse[i] -= response * (response[i] / response[axis]);
        for (int i = 0; i < 3; ++i) inverse[i][axis] = inverse[axis][i] = 0;
    }
    return inverse;
}

// True if the body or one that is joined to it touches something.
static bool isNearContact(const BodyState& body) {
    auto hasContact = [](const BodyState* one) { return one && one->hasContact; };
    return body.hasContact || std::any_of(body.joints.begin(), body.joints.end(), [&](const Joint::State* joint) {
               return hasContact(joint->attachedTo[0]) || hasContact(joint->attachedTo[1]);
           });
}

// A short chain link under strong tension would swing faster than the time steps can resolve, and tear the chain apart.
// Returns the moments of inertia that keep it stable. Links under little tension keep their own.
btVector3 BodyState::stableInertia(float length) const {
    btVector3 needed(0, 0, 0), available = inertia;
    for (const Joint::State* joint : joints) {
        int own = joint->attachedTo[0] == this ? 0 : 1;
        const btVector3& arm = joint->leverArms[own];
        btVector3 squares = btVector3(1, 1, 1) * arm.length2() - arm * arm; // of the distances from the principal axes
        btScalar tension = joint->force.length();                           // pulls the arm back like a spring
        for (int i = 0; i < 3; ++i)
            needed[i] += tension * std::sqrt(std::max(squares[i], btScalar(0))) * length * length;
        // A pendulum rotates about its anchor, which also keeps it stable.
        const BodyState* other = joint->attachedTo[1 - own];
        if (joints.size() == 1 && (!other || !other->isDynamic())) available += squares * body.mass();
    }
    if (!followsArcs) available = btVector3(0, 0, 0); // the solver converges slowly for contacts of light limbs
    btVector3 missing = needed - available;
    btScalar added = 8 * std::max(missing[missing.maxAxis()], btScalar(0));
    btVector3 least = btVector3(1, 1, 1) * (body.mass() * minInertiaRadius * minInertiaRadius);
    least.setMax(inertia + btVector3(added, added, added));
    return least;
}

// A little missing inertia can wait until the next step.
bool BodyState::isStable(float length) const {
    constexpr btScalar enough = 10; // times the current inertia
    btVector3 ratio = stableInertia(length) * rigid.getInvInertiaDiagLocal();
    return ratio[ratio.maxAxis()] < enough;
}

// `isInStep` is true when the tension of this step demands more inertia than that of the last one.
void BodyState::stabilise(float length, bool isInStep) {
    bool followedArcs = std::exchange(followsArcs, !isNearContact(*this));
    btVector3 stable = stableInertia(length), inverse(1 / stable.x(), 1 / stable.y(), 1 / stable.z()),
              previous = rigid.getInvInertiaDiagLocal();
    if (inverse == previous) return;
    btVector3 ratio = inverse / previous;
    rigid.setInvInertiaDiagLocal(inverse);
    rigid.updateInertiaTensor();
    // The new inertia preserves the energy of a swinging rope, whose tension changes all the time. Near contacts, it
    // preserves the angular momentum within a step, but the velocity between steps; otherwise the changing tension
    // would slow down the limbs of a lying figure.
    if (followsArcs && followedArcs) ratio = {std::sqrt(ratio.x()), std::sqrt(ratio.y()), std::sqrt(ratio.z())};
    else if (isInStep) ratio.setMin(btVector3(1, 1, 1));
    else return;
    const btMatrix3x3& axes = rigid.getWorldTransform().getBasis();
    rigid.setAngularVelocity(axes * (ratio * (rigid.getAngularVelocity() * axes)));
}

// Solves Euler's equations by the implicit midpoint rule, which conserves the angular momentum and the energy exactly,
// whatever the length of the step.
FreeRotation BodyState::freeRotation(const btVector3& start, float step) const {
    float speed = float(start.length());
    if (speed * step < 1e-4f) return {start, start, start};
    btVector3 inverse = rigid.getInvInertiaDiagLocal();
    btScalar x = 1 / inverse.x(), y = 1 / inverse.y(), z = 1 / inverse.z();
    btVector3 ratios((y - z) * inverse.x(), (z - x) * inverse.y(), (x - y) * inverse.z());
    const btMatrix3x3& axes = rigid.getWorldTransform().getBasis();
    btVector3 local = start * axes, mean = local;
    // The rule turns the body by 2 atan(speed * half), so that this makes it turn by speed * step.
    float half = std::tan(std::min(speed * step / 2, 1.0f)) / speed;
    for (int round = 0; round < 4; ++round) { // Newton's method
        btVector3 factors = ratios * half, products(mean.y() * mean.z(), mean.z() * mean.x(), mean.x() * mean.y());
        btVector3 error = mean - local - factors * products;
        if (error.length2() < 1e-14f * speed * speed) break;
        btMatrix3x3 slope(1, -factors.x() * mean.z(), -factors.x() * mean.y(), //
                          -factors.y() * mean.z(), 1, -factors.y() * mean.x(), //
                          -factors.z() * mean.y(), -factors.z() * mean.x(), 1);
        mean -= slope.solve33(error);
    }
    btScalar size = mean.length(), turned = 2 * std::atan(size * half);
    btVector3 axis = axes * mean / size;
    return {start, axis * (turned / step), (axes * (2 * mean - local)).rotate(axis, turned)};
}

bool BodyState::limitAngularVelocity() {
    btVector3 turning = rigid.getAngularVelocity();
    btScalar speed = turning.length();
    if (speed <= body.maxAngularVelocity()) return false;
    rigid.setAngularVelocity(turning * (body.maxAngularVelocity() / speed));
    return true;
}

// Distributes the mass evenly over the volume of the active solid colliders.
void BodyState::updateMass() {
    massChanged = false;
    float mass = body.mass(), volume = 0;
    Vector3 center{0};
    for (ColliderState* c : colliders) {
        if (c->isTrigger || !c->shape) continue;
        float weight = std::max(c->volume, 1e-12f);
        volume += weight;
        center += weight * (c->local.position + c->local.rotation * (c->offset + c->massCenter));
    }
    if (volume > 0) center /= volume;
    glm::mat3 inertia(0); // about the mass centre
    for (ColliderState* c : colliders) {
        if (c->isTrigger || !c->shape) continue;
        glm::mat3 turn = glm::mat3_cast(c->local.rotation);
        Vector3 offset = c->local.position + c->local.rotation * (c->offset + c->massCenter) - center;
        float weight = mass * std::max(c->volume, 1e-12f) / volume;
        inertia += weight * (turn * c->inertia * glm::transpose(turn) + glm::mat3(dot(offset, offset)) -
                             glm::outerProduct(offset, offset));
    }
    if (volume == 0 || !isFinite(inertia[0][0] + inertia[1][1] + inertia[2][2]))
        inertia = glm::mat3(0.1f * mass); // like a sphere with a radius of half a metre
    btMatrix3x3 tensor(inertia[0][0], inertia[1][0], inertia[2][0], inertia[0][1], inertia[1][1], inertia[2][1],
                       inertia[0][2], inertia[1][2], inertia[2][2]);
    btMatrix3x3 axes = btMatrix3x3::getIdentity();
    float offDiagonal = std::abs(inertia[0][1]) + std::abs(inertia[0][2]) + std::abs(inertia[1][2]);
    if (offDiagonal > 1e-5f * (inertia[0][0] + inertia[1][1] + inertia[2][2])) tensor.diagonalize(axes, 1e-6f, 30);
    btVector3 principal(tensor[0][0], tensor[1][1], tensor[2][2]);
    principal.setMax(btVector3(1, 1, 1) * std::max(float(principal[principal.maxAxis()]) * 1e-3f, mass * 1e-8f));

    if (body.ownCenter) center = body.center * body.object().worldScale();
    btQuaternion turn;
    axes.getRotation(turn);
    Vector3 moved = now.rotation * (center - core.position);
    core = {center, normalized(of(turn))};
    rigid.setLinearVelocity(rigid.getLinearVelocity() + rigid.getAngularVelocity().cross(bt(moved)));
    this->inertia = principal;
    bool kinematic = body.isKinematic();
    rigid.setMassProps(kinematic ? 0 : mass, kinematic ? btVector3(0, 0, 0) : principal);
    rigid.setCollisionFlags(kinematic ? btCollisionObject::CF_KINEMATIC_OBJECT : 0);
    rigid.setGravity({0, 0, 0});
    applyConstraints();
    rigid.setWorldTransform(bt(now * core));
    rigid.updateInertiaTensor();
}

Body::Body() : state(std::make_unique<BodyState>(*this)) {}
Body::~Body() = default;

void Body::onEnable() { world().part<Physics>().inside().add(*state); }
void Body::onDisable() { state->physics->remove(*state); }
void Body::onTreeChange() {
    if (state->physics) state->physics->areBodiesSorted = false;
    // Reparenting doesn't count as motion if the displayed pose stays the same.
    Pose pose = object().pose();
    if (state->isShownAside && distance(pose.position, state->shown.position) < 1e-4f &&
        angle(pose.rotation, state->shown.rotation) < 0.1f) {
        state->shown = pose;
        state->shownLocal = {object().localPosition(), object().localRotation()};
    }
}

static void check(bool fine, const char* what) {
    if (!fine) throw Error("{0}", what);
}

void Body::setMass(float kilograms) {
    check(isFinite(kilograms) && kilograms > 0, "a mass must be finite and above 0");
    if (kilograms == theMass) return;
    theMass = kilograms;
    state->massChanged = true;
    state->wake();
}

void Body::setKinematic(bool value) {
    if (kinematic == value) return;
    kinematic = value;
    state->massChanged = true;
    state->rigid.setLinearVelocity({0, 0, 0});
    state->rigid.setAngularVelocity({0, 0, 0});
    state->rigid.clearForces();
    state->isMoving = state->movesTo = state->turnsTo = false;
    state->start = state->target = state->now;
    state->wake();
    if (!state->isEnabled) return;
    state->updateMass();
    auto colliders = state->colliders;
    for (ColliderState* c : colliders) {
        if (dynamic_cast<MeshCollider*>(&c->collider)) state->physics->reshape(*c); // dynamic bodies need a convex hull
        state->physics->wakeAround(*c);
    }
}

void setPassing(Body& body, bool passes) {
    BodyState& state = body.inside();
    if (std::exchange(state.isPassing, passes) == passes || !state.isEnabled) return;
    state.wake();
    for (ColliderState* c : state.colliders) state.physics->wakeAround(*c); // wake the bodies that rest on it
}
void setMinInertiaRadius(Body& body, float radius) { body.inside().minInertiaRadius = radius; }
bool isPassing(const Body& body) { return body.inside().isPassing; }
void Body::setUsesGravity(bool uses) {
    if (gravity == uses) return;
    gravity = uses;
    state->wake();
}

void Body::setDamping(float value) {
    check(isFinite(value) && value >= 0, "a damping must be finite and at least 0");
    linearDamping = value;
}

void Body::setAngularDamping(float value) {
    check(isFinite(value) && value >= 0, "a damping must be finite and at least 0");
    theAngularDamping = value;
}

void Body::setMaxAngularVelocity(float maximum) {
    check(maximum >= 0, "the maximum angular velocity must be at least 0");
    maxAngular = maximum;
}

void Body::setConstraints(Freeze constraints) {
    if (theConstraints == constraints) return;
    theConstraints = constraints;
    state->applyConstraints();
    state->wake();
    auto keep = [&](btVector3 v, int first) {
        for (int i = 0; i < 3; ++i)
            if (int(theConstraints) & first << i) v[i] = 0;
        return v;
    };
    state->rigid.setLinearVelocity(keep(state->rigid.getLinearVelocity(), 2));
    state->rigid.setAngularVelocity(keep(state->rigid.getAngularVelocity(), 16));
}
void Body::setCollisionMode(CollisionMode value) { theCollisionMode = value; }
void Body::setInterpolation(Interpolation value) { interpolationMode = value; }

Vector3 Body::velocity() const { return of(state->rigid.getLinearVelocity()); }
void Body::setVelocity(const Vector3& velocity) {
    check(isFinite(velocity), "a velocity must be finite");
    if (kinematic) return;
    if (velocity != Vector3(0)) state->wake();
    state->rigid.setLinearVelocity(bt(velocity) * state->rigid.getLinearFactor());
}
Vector3 Body::angularVelocity() const { return of(state->rigid.getAngularVelocity()); }
void Body::setAngularVelocity(const Vector3& velocity) {
    check(isFinite(velocity), "an angular velocity must be finite");
    if (kinematic) return;
    if (velocity != Vector3(0)) state->wake();
    state->rigid.setAngularVelocity(bt(velocity) * state->rigid.getAngularFactor());
}

Vector3 Body::velocityAt(const Vector3& point) const {
    return velocity() + cross(angularVelocity(), point - worldCenterOfMass());
}

static BodyState& measured(BodyState& state) {
    if (state.physics) state.physics->takeTransforms();
    if (state.massChanged) state.updateMass();
    return state;
}

Vector3 Body::centerOfMass() const {
    Vector3 scale = object().worldScale(), at = measured(*state).core.position;
    for (int i = 0; i < 3; ++i)
        if (std::abs(scale[i]) > 1e-9f) at[i] /= scale[i];
    return at;
}

void Body::setCenterOfMass(const Vector3& point) {
    check(isFinite(point), "a centre of mass must be finite");
    center = point;
    ownCenter = true;
    state->massChanged = true;
    state->wake();
}

void Body::resetCenterOfMass() {
    ownCenter = false;
    state->massChanged = true;
    state->wake();
}

Vector3 Body::worldCenterOfMass() const {
    BodyState& known = measured(*state);
    return (known.now * known.core).position;
}

// --- forces

void Body::applyForce(const Vector3& linear, const Vector3& turning, ForceMode mode) {
    check(isFinite(linear) && isFinite(turning), "a force must be finite");
    if (kinematic || !state->isEnabled) return;
    if (linear == Vector3(0) && turning == Vector3(0)) return;
    measured(*state);
    state->wake();
    btRigidBody& rigid = state->rigid;
    bool ignoresMass = mode == ForceMode::VelocityChange || mode == ForceMode::Acceleration;
    btVector3 force = bt(linear * (ignoresMass ? theMass : 1)), torque = bt(turning) * rigid.getAngularFactor();
    if (ignoresMass) {
        // VelocityChange and Acceleration don't depend on the inertia either, so this cancels it out.
        const btMatrix3x3& inverseInertia = rigid.getInvInertiaTensorWorld();
        if (std::abs(inverseInertia.determinant()) > 0) torque = inverseInertia.inverse() * torque;
    }
    if (mode == ForceMode::Force || mode == ForceMode::Acceleration) {
        rigid.applyCentralForce(force);
        rigid.applyTorque(torque);
    } else {
        rigid.applyCentralImpulse(force);
        rigid.setAngularVelocity(rigid.getAngularVelocity() + state->inverseInertia() * torque);
    }
}
void Body::addForce(const Vector3& force, ForceMode mode) { applyForce(force, Vector3(0), mode); }
void Body::addRelativeForce(const Vector3& force, ForceMode mode) {
    applyForce(measured(*state).now.rotation * force, Vector3(0), mode);
}
void Body::addTorque(const Vector3& torque, ForceMode mode) { applyForce(Vector3(0), torque, mode); }
void Body::addRelativeTorque(const Vector3& torque, ForceMode mode) {
    applyForce(Vector3(0), measured(*state).now.rotation * torque, mode);
}

void Body::addForceAt(const Vector3& force, const Vector3& point, ForceMode mode) {
    check(isFinite(force) && isFinite(point), "a force and its point must be finite");
    // The equivalent force or impulse for this mass.
    Vector3 scaled = mode == ForceMode::VelocityChange || mode == ForceMode::Acceleration ? force * theMass : force;
    ForceMode plainMode = mode == ForceMode::VelocityChange ? ForceMode::Impulse
                          : mode == ForceMode::Acceleration ? ForceMode::Force
                                                            : mode;
    applyForce(scaled, cross(point - worldCenterOfMass(), scaled), plainMode);
}

void Body::addExplosionForce(float force, const Vector3& from, float radius, float upwards, ForceMode mode) {
    check(isFinite(force) && isFinite(from) && isFinite(radius) && isFinite(upwards),
          "the values of an explosion must be finite");
    Vector3 nearest = worldCenterOfMass();
    float best = engine::distance(nearest, from);
    for (ColliderState* c : state->colliders) {
        if (c->isTrigger) continue;
        Vector3 point = closestPoint(*c, from);
        if (float distance = engine::distance(point, from); distance < best) best = distance, nearest = point;
    }
    if (radius > 0 && best > radius) return;
    Vector3 direction = nearest - (from - Vector3(0, upwards, 0));
    if (isZero(direction)) direction = worldCenterOfMass() - (from - Vector3(0, upwards, 0));
    if (isZero(direction)) direction = engine::up;
    addForceAt(normalized(direction) * force * (radius > 0 ? 1 - best / radius : 1.0f), nearest, mode);
}

// --- requested motion

void Body::moveTo(const Vector3& position) {
    check(isFinite(position), "a position must be finite");
    state->target.position = position;
    state->movesTo = true;
    if (state->physics) state->physics->recordWriting(*state);
}

void Body::turnTo(const Quaternion& rotation) {
    check(isFinite(rotation), "a rotation must be finite");
    state->target.rotation = normalized(rotation);
    state->turnsTo = true;
    if (state->physics) state->physics->recordWriting(*state);
}

void Body::wake() { state->wake(); }
void Body::sleep() {
    if (kinematic) return;
    state->fallAsleep();
}
bool Body::isSleeping() const { return !kinematic && state->isAsleep; }
Pose Body::simulatedPose() const {
    if (state->physics) state->physics->takeTransforms();
    return state->now;
}

}
