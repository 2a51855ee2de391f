#include "engine/physics/inside.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btPolyhedralConvexShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <LinearMath/btAabbUtil2.h>
#include <LinearMath/btTransformUtil.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace engine {

void Physics::Inside::step(float length) {
    if (stepping) throw Error("physics cannot step within a step");
    if (!(length > 0) || !isFinite(length)) throw Error("{0} is no length for a physics step", length);
    takeTransforms();
    sortBodies();
    struct Stepping {
        bool& flag;
        ~Stepping() { flag = false; }
    } guard{stepping};
    stepping = true;
    ++stepCount;
    if (!gone.empty()) {
        std::erase_if(ignored, [&](uint64_t pair) { return gone.contains(uint32_t(pair)) || gone.contains(uint32_t(pair >> 32)); });
        gone.clear();
    }

    if (isFinite(physics.gravity)) gravity = physics.gravity;
    else logError("gravity is made of numbers; it stays as it was"), physics.gravity = gravity;
    for (Joint::State* joint : joints) {
        joint->takeSettings();
        BodyState *a = joint->listedAt[0], *b = joint->listedAt[1];
        if (a && b && a->isDynamic() && b->isDynamic() && a->asleep != b->asleep) a->wake(), b->wake(); // they rest together
    }
    for (BodyState* body : bodies) {
        if (body->massChanged) body->updateMass();
        if (body->body.isKinematic()) {
            startKinematic(*body, length);
            continue;
        }
        if (body->movesTo || body->turnsTo) {
            Pose pose{body->movesTo ? body->target.position : body->now.position,
                      body->turnsTo ? body->target.rotation : body->now.rotation};
            body->movesTo = body->turnsTo = false;
            body->before = body->now;
            body->place(pose);
            body->wake();
        } else {
            body->before = body->now;
        }
        if (!body->asleep && body->body.usesGravity()) body->rigid.applyCentralForce(bt(physics.gravity * body->body.mass()));
    }

    int parts = partsOf(length);
    for (int part = 1; part <= parts; ++part) advance(length / float(parts), parts, part == parts);
    for (BodyState* body : stirring)
        if (body->isDynamic()) body->rigid.clearForces();
    rest(length);
    for (BodyState* body : stirring) { // transforms take the poses, parents first
        body->isShown = false;
        if (body->isDynamic() ? !body->asleep || body->depth > 0 : body->guided) show(*body, body->now);
        else if (body->depth > 0 && !body->isDynamic()) body->follow();
    }
    testTriggers();
    stepping = false;
    report();
    breakJoints();
}

// Short links, tools in hands and the patient's limbs swing faster than a whole step can follow.
int Physics::Inside::partsOf(float length) const {
    constexpr float shortest = 0.01f; // seconds
    for (Joint::State* joint : joints)
        for (BodyState* body : joint->listedAt)
            if (body && body->isDynamic() && !body->asleep) return std::clamp(int(std::ceil(length / shortest - 0.01f)), 1, 8);
    return 1;
}

// One part of a step.
void Physics::Inside::advance(float length, int parts, bool isLast) {
    for (BodyState* body : bodies) {
        if (!body->isDynamic() || body->asleep) continue;
        btRigidBody& rigid = body->rigid;
        // The whole step loses as much as one that is not parted.
        auto left = [&](float damping) { return std::pow(std::max(0.0f, 1 - damping * length * float(parts)), 1 / float(parts)); };
        rigid.setLinearVelocity(rigid.getLinearVelocity() * left(body->body.damping()));
        rigid.setAngularVelocity(rigid.getAngularVelocity() * left(body->body.angularDamping()));
        body->limitTurning();
        if (!body->joints.empty()) body->steady(length);
    }
    broadphase.calculateOverlappingPairs(&dispatcher);
    findContacts();
    handToBodies(length);
    stirring.clear(); // the others sleep, and cost nothing from here on
    for (BodyState* body : bodies)
        if (!body->asleep || body->depth > 0 || body->body.isKinematic()) stirring.push_back(body);
    solver.wholeStep = length * float(parts);
    solve(length);
    takeBack();
    for (BodyState* body : stirring) body->freePart = body->isDynamic() && !body->asleep ? freePart(*body, length) : 1;
    for (BodyState* body : stirring)
        if (body->isAwake()) move(*body, length, isLast);
}

// A kinematic body goes the way from its last place to the new one within the step, so that it pushes and takes along
// what it should. Queries have seen it at the new place since it was written.
void Physics::Inside::startKinematic(BodyState& body, float length) {
    bool asked = body.guided = body.movesTo || body.turnsTo;
    Pose to = body.target;
    if (!body.movesTo) to.position = body.now.position;
    if (!body.turnsTo) to.rotation = body.now.rotation;
    if (!asked && body.depth > 0) to = body.body.object().pose(); // carried by a body above it
    body.movesTo = body.turnsTo = false;
    body.target = to;
    Pose from = body.earlier = body.start;
    // Too far for a motion: it was put there.
    if (!asked && (distance(from.position, to.position) > 0.5f || angle(from.rotation, to.rotation) > 90)) from = body.earlier = to;
    // What a body carries moves on with it during this step, and so does what hangs on it.
    BodyState* carrier = !asked && body.carrier && body.carrier->isAwake() && !body.carrier->hasWrittenWay() ? body.carrier : nullptr;
    bool moves = carrier || !(from.position == to.position && from.rotation == to.rotation);
    if (!moves && !body.moving) {
        body.start = body.before = to;
        if (!(body.now.position == to.position && body.now.rotation == to.rotation)) body.place(to);
        return;
    }
    btVector3 linear(0, 0, 0), turning(0, 0, 0);
    if (moves) {
        linear = bt((to * body.core).position - (from * body.core).position) / length;
        float degrees;
        Vector3 axis;
        toAngleAxis(to.rotation * inverse(from.rotation), degrees, axis);
        turning = bt(axis * (deltaAngle(0, degrees) * toRadians / length));
        body.rigid.setWorldTransform(bt(from * body.core));
        body.placeColliders(from, true);
    }
    if (carrier) {
        const btRigidBody& under = carrier->rigid;
        linear += under.getVelocityInLocalPoint(body.rigid.getWorldTransform().getOrigin() - under.getWorldTransform().getOrigin());
        turning += under.getAngularVelocity();
    }
    body.rigid.setLinearVelocity(linear);
    body.rigid.setAngularVelocity(turning);
    body.before = asked ? from : to; // a written place is shown as it was written
    body.moving = moves;
}

bool Physics::Inside::collide(const ColliderState& a, const ColliderState& b) {
    if (!a.on || !b.on || (a.body && a.body == b.body)) return false;
    if (!(physics.layerTable[size_t(a.layer)] >> b.layer & 1)) return false;
    if (a.ignoresSome && b.ignoresSome && ignored.contains(key(a.id, b.id))) return false;
    if (!a.body || !b.body || a.trigger || b.trigger) return true;
    // What is carried cannot push its carrier: it would drag itself up by its own hair.
    if ((a.body->depth || b.body->depth) && (a.body->isCarriedBy(b.body) || b.body->isCarriedBy(a.body))) return false;
    if (!a.body->joints.empty())
        for (Joint::State* joint : a.body->joints)
            if (!joint->joint.enableCollision && (joint->listedAt[0] == b.body || joint->listedAt[1] == b.body)) return false;
    return true;
}

static bool awake(const ColliderState& c, uint64_t step) { return c.body ? c.body->isAwake() : c.movedIn + 1 >= step; }

// A box needs to know its sides once it meets a hull or triangles, so that they lie flat on each other. That takes long
// to work out.
static void giveSides(ColliderState& box, const ColliderState& other) {
    if (box.kind != ColliderState::Kind::Box || (other.kind != ColliderState::Kind::Hull && other.kind != ColliderState::Kind::Mesh)) return;
    auto& shape = static_cast<btPolyhedralConvexShape&>(*box.shape);
    if (!shape.getConvexPolyhedron()) shape.initializePolyhedralFeatures();
}

void Physics::Inside::findContacts() {
    auto& list = pairs.getOverlappingPairArray();
    for (int i = 0; i < list.size(); ++i) {
        btBroadphasePair& pair = list[i];
        // The broad phase keeps pairs that are some centimetres apart.
        bool near = TestAabbAgainstAabb2(pair.m_pProxy0->m_aabbMin, pair.m_pProxy0->m_aabbMax, pair.m_pProxy1->m_aabbMin, pair.m_pProxy1->m_aabbMax);
        if (!near && !pair.m_algorithm) continue;
        ColliderState &a = stateOf(pair.m_pProxy0), &b = stateOf(pair.m_pProxy1);
        if (a.trigger || b.trigger) continue;
        bool dynamic = (a.body && a.body->isDynamic()) || (b.body && b.body->isDynamic());
        if (dynamic && !awake(a, stepCount) && !awake(b, stepCount)) continue;
        if (!near || !dynamic || !collide(a, b)) {
            if (pair.m_algorithm) pairs.cleanOverlappingPair(pair, &dispatcher);
            continue;
        }
        btCollisionObjectWrapper one(nullptr, a.shape.get(), &a.object, a.object.getWorldTransform(), -1, -1);
        btCollisionObjectWrapper other(nullptr, b.shape.get(), &b.object, b.object.getWorldTransform(), -1, -1);
        if (!pair.m_algorithm) {
            giveSides(a, b);
            giveSides(b, a);
            pair.m_algorithm = dispatcher.findAlgorithm(&one, &other, nullptr, BT_CONTACT_POINT_ALGORITHMS);
        }
        btManifoldResult result(&one, &other);
        if (pair.m_algorithm) pair.m_algorithm->processCollision(&one, &other, dispatchInfo, &result);
    }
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

static btVector3 velocityAt(const ColliderState& c, const btVector3& point) {
    if (!c.body) return {0, 0, 0};
    return c.body->rigid.getVelocityInLocalPoint(point - c.body->rigid.getWorldTransform().getOrigin());
}

btCollisionObject& ColliderState::solverObject() {
    return body && body->isAwake() ? static_cast<btCollisionObject&>(body->rigid) : object;
}

// Contacts belong to colliders while they are found, and to their bodies while they are solved.
void Physics::Inside::handToBodies(float) {
    handed.clear();
    manifolds.clear();
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        btPersistentManifold* manifold = dispatcher.getManifoldByIndexInternal(i);
        if (!manifold->getNumContacts()) continue;
        ColliderState &a = stateOf(manifold->getBody0()), &b = stateOf(manifold->getBody1());
        bool dynamicA = a.body && a.body->isDynamic(), dynamicB = b.body && b.body->isDynamic();
        // Whoever moves wakes what it touches.
        auto restless = [&](const ColliderState& c) { return c.body ? c.body->isAwake() && (!c.body->isDynamic() || c.body->quietFor == 0) : c.movedIn >= stepCount; };
        if (dynamicA && a.body->asleep && restless(b)) a.body->wake();
        if (dynamicB && b.body->asleep && restless(a)) b.body->wake();
        if (!(dynamicA && !a.body->asleep) && !(dynamicB && !b.body->asleep)) continue;

        float friction = combine(a.friction, b.friction, a.frictionCombine, b.frictionCombine);
        float rest = combine(a.staticFriction, b.staticFriction, a.frictionCombine, b.frictionCombine);
        float bounce = combine(a.bounciness, b.bounciness, a.bounceCombine, b.bounceCombine);
        for (int p = 0; p < manifold->getNumContacts(); ++p) {
            btManifoldPoint& point = manifold->getContactPoint(p);
            point.m_combinedFriction = friction;
            point.m_combinedRestitution = bounce;
            if (rest == friction) continue;
            btVector3 slide = velocityAt(a, point.getPositionWorldOnA()) - velocityAt(b, point.getPositionWorldOnB());
            slide -= point.m_normalWorldOnB * point.m_normalWorldOnB.dot(slide);
            if (slide.length2() < 0.01f * 0.01f) point.m_combinedFriction = rest;
        }
        Handed one{manifold, &a, &b, nullptr};
        constexpr uint32_t contacts = uint32_t(Callbacks::Contact) | uint32_t(Callbacks::ContactStay);
        if ((hearing(a) | hearing(b)) & contacts) {
            btBroadphasePair* pair = pairs.findPair(a.object.getBroadphaseHandle(), b.object.getBroadphaseHandle());
            if (pair) one.touch = &touchOf(*pair);
        }
        if (one.touch && one.touch->seenIn != stepCount) {
            const btManifoldPoint& point = manifold->getContactPoint(0);
            bool same = one.touch->stateA == &a;
            Vector3 seen = of(velocityAt(b, point.getPositionWorldOnB()) - velocityAt(a, point.getPositionWorldOnA()));
            one.touch->relativeVelocity = same ? seen : -seen;
            one.touch->impulse = Vector3(0);
            one.touch->points.clear();
            one.touch->touches = false;
            one.touch->seenIn = stepCount;
        }
        handed.push_back(one);
        manifolds.push_back(manifold);
    }
    for (Handed& one : handed) one.manifold->setBodies(&one.a->solverObject(), &one.b->solverObject());
}
void Physics::Inside::takeBack() {
    for (Handed& one : handed) one.manifold->setBodies(&one.a->object, &one.b->object);
    noteImpulses();
}

void Physics::Inside::solve(float length) {
    active.clear();
    int index = 0;
    for (BodyState* body : stirring) {
        body->rigid.setCompanionId(-1);
        body->rigid.setWorldArrayIndex(index++);
        if (body->isDynamic() && !body->asleep) active.push_back(&body->rigid);
    }
    if (active.empty()) return;
    btContactSolverInfo info;
    info.m_timeStep = length;
    // Few contacts get more rounds: a stack stands straight, and a heap costs what it should.
    info.m_numIterations = std::clamp(4000 / std::max(int(manifolds.size()), 1), 10, 40);
    info.m_leastSquaresResidualThreshold = 1e-8f; // a tenth of a millimetre a second is right enough
    info.m_splitImpulse = true;
    info.m_splitImpulsePenetrationThreshold = BT_LARGE_FLOAT; // getting apart never becomes a bounce
    info.m_splitImpulseTurnErp = 1;                           // a tilted crate comes upright as fast as it comes out
    info.m_warmstartingFactor = 0.95f * length / std::exchange(solvedLength, length); // pushes are as long as their step
    info.m_restitutionVelocityThreshold = 0.2f;               // metres a second
    solver.solveGroup(active.data(), int(active.size()), manifolds.data(), int(manifolds.size()), nullptr, 0, info, nullptr, &dispatcher);
}

void Physics::Inside::move(BodyState& body, float length, bool isLast) {
    btRigidBody& rigid = body.rigid;
    if (!body.isDynamic()) {
        if (isLast) {
            body.place(body.target);
            body.start = body.target;
            return;
        }
        btTransform next;
        btTransformUtil::integrateTransform(rigid.getWorldTransform(), rigid.getLinearVelocity(), rigid.getAngularVelocity(), length, next);
        rigid.setWorldTransform(next);
        body.placeColliders(of(next) * body.core.inverse(), true);
        return;
    }
    if (body.joints.empty()) body.limitTurning(); // else the joint's points would part
    btTransform next;
    btTransformUtil::integrateTransform(rigid.getWorldTransform(), rigid.getLinearVelocity() + body.shift, rigid.getAngularVelocity() + body.turningShift,
                                        length * body.freePart, next);
    body.shift = body.turningShift = btVector3(0, 0, 0);
    Pose pose = of(next) * body.core.inverse();
    if (!isFinite(pose.position) || !isFinite(pose.rotation)) {
        logError("{0} would have left the world; it stays where it was", body.body.object().name());
        rigid.setLinearVelocity({0, 0, 0});
        rigid.setAngularVelocity({0, 0, 0});
        pose = body.before;
    }
    pose.rotation = normalized(pose.rotation);
    body.place(pose);
}

// A body that would fly through something thin stops at it; the next step sees them touch and lets it bounce.
float Physics::Inside::freePart(BodyState& body, float length) {
    struct Seek final : btBroadphaseAabbCallback {
        Seek(Inside& physics, ColliderState& self, const btVector3& way, float length)
            : physics(physics), self(self), core(self.innerRadius * 0.8f), from(self.object.getWorldTransform()), way(way), length(length) {}
        bool process(const btBroadphaseProxy* proxy) override {
            ColliderState& other = stateOf(proxy);
            if (other.trigger || !physics.collide(self, other)) return true;
            btVector3 normal, point, towards = way;
            if (other.body && other.body->isAwake()) {
                if (!self.body->joints.empty() && other.body->isDynamic()) return true; // joints and contacts settle that
                towards -= other.body->rigid.getLinearVelocity() * length;
            }
            // What it lies deep in already is for the solver to undo.
            if (float found = sweepMeets(core, from, towards, other, normal, point); found >= (self.body->joints.empty() ? 0 : 0.01f))
                part = std::min(part, found);
            return true;
        }
        Inside& physics;
        ColliderState& self;
        btSphereShape core;
        btTransform from;
        btVector3 way;
        float length, part = 1;
    };
    btVector3 way = (body.rigid.getLinearVelocity() + body.shift) * length;
    btScalar far = way.length();
    float part = 1;
    for (ColliderState* c : body.colliders) {
        if (c->trigger || !c->shape || far < c->innerRadius) continue;
        Seek seek(*this, *c, way, length);
        btVector3 size(seek.core.getRadius(), seek.core.getRadius(), seek.core.getRadius()), low = seek.from.getOrigin(), high = low + way, end = high;
        high.setMax(low);
        low.setMin(end);
        broadphase.aabbTest(low - size, high + size, seek);
        part = std::min(part, seek.part);
    }
    return part;
}

// --- sleep

// One of two things that are joined firmly was put elsewhere: they come together without speed, and must not rest before.
static bool isApart(Joint::State& state) {
    BodyState *own = state.own(), *other = state.other();
    if (!own || state.isLoose() || !(state.isRigid() || dynamic_cast<HingeJoint*>(&state.joint))) return false;
    auto placeOf = [](BodyState& body, const Vector3& anchor) { return (body.now * Pose{anchor * body.body.object().worldScale()}).position; };
    Vector3 there = other ? placeOf(*other, state.joint.connectedAnchor()) : state.joint.connectedAnchor();
    return distance(placeOf(*own, state.joint.anchor()), there) > 0.05f;
}

void Physics::Inside::rest(float length) {
    islands.resize(stirring.size());
    std::iota(islands.begin(), islands.end(), 0);
    for (size_t i = 0; i < stirring.size(); ++i) stirring[i]->island = int(i);
    auto rootOf = [&](int i) {
        while (islands[size_t(i)] != i) i = islands[size_t(i)] = islands[size_t(islands[size_t(i)])];
        return i;
    };
    auto join = [&](BodyState* a, BodyState* b) {
        if (a && b && a->isDynamic() && b->isDynamic() && !a->asleep && !b->asleep) islands[size_t(rootOf(a->island))] = rootOf(b->island);
    };
    for (BodyState* body : stirring) body->rigid.setUserIndex(0);
    for (Handed& one : handed) {
        join(one.a->body, one.b->body);
        for (ColliderState* c : {one.a, one.b})
            if (c->body) c->body->rigid.setUserIndex(1); // it lies on something
    }
    for (Joint::State* joint : joints) join(joint->listedAt[0], joint->listedAt[1]);

    auto quiet = [&](BodyState& body) {
        float linear = 0.03f, turning = 0.15f; // metres and radians a second
        // A spring creeps home slowly, and what floats freely never rests.
        if (!body.joints.empty() || !body.rigid.getUserIndex()) linear = turning = 0.0003f;
        for (Joint::State* joint : body.joints)
            for (BodyState* other : joint->listedAt)
                if (other && other->running && !other->isDynamic()) return false; // held
        return body.rigid.getLinearVelocity().length2() < linear * linear && body.rigid.getAngularVelocity().length2() < turning * turning &&
               std::none_of(body.joints.begin(), body.joints.end(), [](Joint::State* joint) { return isApart(*joint); });
    };
    constexpr float patience = 0.5f; // seconds
    std::vector<bool>& restless = restlessIslands;
    restless.assign(stirring.size(), false);
    for (BodyState* body : stirring) {
        if (!body->isDynamic() || body->asleep) continue;
        body->quietFor = quiet(*body) ? body->quietFor + length : 0;
        if (body->quietFor < patience) restless[size_t(rootOf(body->island))] = true;
    }
    for (BodyState* body : stirring) {
        if (!body->isDynamic() || body->asleep || restless[size_t(rootOf(body->island))]) continue;
        body->asleep = true;
        body->before = body->now;
        body->rigid.setLinearVelocity({0, 0, 0});
        body->rigid.setAngularVelocity({0, 0, 0});
    }
}

}
