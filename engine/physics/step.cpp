#include "engine/core/thread.h"
#include "engine/physics/inside.h"

#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btPolyhedralConvexShape.h>
#include <LinearMath/btTransformUtil.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace engine {

// Runs small jobs directly: waking another thread only pays off for batches of 50 microseconds or more.
template <class Part> static void inParallel(size_t count, size_t batch, bool isWorthIt, const Part& part) {
    constexpr size_t helpers = 3; // more threads slow each other down, and rendering needs cores too
    if (isWorthIt) parallelFor(count, batch, part, helpers);
    else part(size_t(0), count);
}

void Physics::Inside::step(float length) {
    if (isStepping) throw Error("physics can't start a step within a step");
    if (!(length > 0) || !isFinite(length)) throw Error("{0} seconds is no valid length for a physics step", length);
    takeTransforms();
    sortBodies();
    struct Stepping {
        bool& flag;
        ~Stepping() { flag = false; }
    } guard{isStepping};
    isStepping = true;
    ++stepCount;
    forgetDestroyedColliders();
    applySettings();
    for (BodyState* body : bodies) startBody(*body, length);

    int substeps = substepCount(length);
    for (int substep = 1; substep <= substeps; ++substep) {
        advance({length / float(substeps), length, substep == 1, substep == substeps});
        if (2 * substep != substeps) continue;
        for (BodyState* body : activeBodies)
            if (body->isDynamic() && !body->joints.empty()) body->middle = body->now;
    }
    for (BodyState* body : activeBodies) {
        if (!body->isDynamic()) continue;
        body->rigid.clearForces();
        if (std::exchange(body->minInertiaRadius, 0.0f) > 0) body->stabilise(0);
    }
    updateSleep(length);
    for (BodyState* body : activeBodies) { // write the poses to the objects, parents first
        body->isShownAside = false;
        if (body->isDynamic() ? !body->isAsleep || body->depth > 0 : body->wasRequested) show(*body, body->now);
        else if (body->depth > 0 && !body->isDynamic()) body->followParent();
    }
    testTriggers();
    isStepping = false;
    report();
    breakJoints();
}

// Removes the ignored pairs of destroyed colliders.
void Physics::Inside::forgetDestroyedColliders() {
    if (destroyedColliders.empty()) return;
    auto isGone = [&](uint64_t pair) {
        return destroyedColliders.contains(uint32_t(pair)) || destroyedColliders.contains(uint32_t(pair >> 32));
    };
    std::erase_if(ignored, [&](auto& pair) { return isGone(pair.first); });
    std::erase_if(ignoredByScripts, isGone);
    destroyedColliders.clear();
}

// Applies changes of the gravity and of joints, and wakes the bodies that they affect.
void Physics::Inside::applySettings() {
    if (!isFinite(physics.gravity))
        logError("gravity must be finite; the old value is kept"), physics.gravity = gravity;
    if (physics.gravity != gravity)
        for (BodyState* body : bodies) body->wake();
    gravity = physics.gravity;
    for (Joint::State* joint : joints) {
        joint->applySettings();
        BodyState *a = joint->attachedTo[0], *b = joint->attachedTo[1];
        if (a && b && a->isDynamic() && b->isDynamic() && a->isAsleep != b->isAsleep)
            a->wake(), b->wake(); // connected bodies sleep and wake together
        if (!joint->isResting()) joint->meanForce = joint->meanTorque = btVector3(0, 0, 0);
    }
}

void Physics::Inside::startBody(BodyState& body, float length) {
    if (body.massChanged) body.updateMass();
    body.middle.reset();
    if (body.isAsleep && !body.movesTo && !body.turnsTo) return;
    if (body.body.isKinematic()) return startKinematic(body, length);
    body.before = body.now;
    if (body.movesTo || body.turnsTo) {
        Pose pose{body.movesTo ? body.target.position : body.now.position,
                  body.turnsTo ? body.target.rotation : body.now.rotation};
        body.movesTo = body.turnsTo = false;
        body.place(pose);
        body.wake();
    }
    body.stepStart = body.now;
    if (body.body.usesGravity()) body.rigid.applyCentralForce(bt(physics.gravity * body.body.mass()));
}

// Short links, tools in hands and the patient's limbs swing faster than a whole step can follow. Islands with joints,
// and those near them, move in substeps; all others move for the whole step in the first substep.
int Physics::Inside::substepCount(float length) const {
    constexpr float longest = 0.01f; // seconds
    for (Joint::State* joint : joints)
        for (BodyState* body : joint->attachedTo)
            if (isSimulated(body)) return std::clamp(int(std::ceil(length / longest - 0.01f)), 1, 8);
    return 1;
}

void Physics::Inside::advance(const Substep& substep) {
    for (BodyState* body : bodies) {
        body->hasFinishedStep &= !substep.isFirst;
        body->isFast = body->isStruck = false;
        body->contacts = nullptr;
        if (!body->isAsleep && (!body->joints.empty() || body->minInertiaRadius > 0) && body->isDynamic())
            body->stabilise(substep.length);
    }
    broadphase.calculateOverlappingPairs(&dispatcher);
    findContacts(substep);
    collectManifolds();
    ignoreSeams();
    freeWedged();
    activeBodies.clear(); // from here on, sleeping bodies cost nothing
    for (BodyState* body : bodies)
        if (!body->isAsleep || body->depth > 0) activeBodies.push_back(body);
    solve(substep);
    recordImpulses();
    for (BodyState* body : activeBodies) body->freeFraction = body->isFast ? freeFraction(*body) : 1;
    moveAll(substep);
}

// Returns the seconds of motion that a kinematic body makes in this step. At 72 frames per second, a step of 20 ms gets
// the motion of one frame or of two.
float Physics::Inside::motionTime(const BodyState& body, float length) const {
    float time = float(body.writtenAt - body.reachedAt);
    if (body.isMovedInSteps || !world.simulatesByItself) return length;
    if (!body.isMoving) return std::max(world.clock.frameTime, length); // it starts to move
    return time > length / 10 ? time : length;
}

// A kinematic body moves from its last pose to the new one within the step, so that it pushes and carries other bodies.
// Queries use the new pose as soon as it is written.
void Physics::Inside::startKinematic(BodyState& body, float length) {
    bool isRequested = body.wasRequested = body.movesTo || body.turnsTo;
    Pose to = body.target;
    if (!body.movesTo) to.position = body.now.position;
    if (!body.turnsTo) to.rotation = body.now.rotation;
    if (!isRequested && body.depth > 0) to = body.body.object().pose(); // moved by a body above it
    body.movesTo = body.turnsTo = false;
    body.target = to;
    Pose from = body.previousStart = body.start;
    // A pose that is too far away for one step counts as a teleport.
    if (!isRequested && (distance(from.position, to.position) > 0.5f || angle(from.rotation, to.rotation) > 90))
        from = body.previousStart = to;
    // A body below another one in the scene also moves with that one's velocity during this step.
    BodyState* carrier =
        !isRequested && body.parentBody && body.parentBody->isAwake() && !body.parentBody->followsWrittenPoses()
            ? body.parentBody
            : nullptr;
    bool moves = carrier || !(from.position == to.position && from.rotation == to.rotation);
    float time = motionTime(body, length);
    body.reachedAt = body.writtenAt;
    if (!moves && !body.isMoving) {
        body.start = body.before = to;
        if (!(body.now.position == to.position && body.now.rotation == to.rotation)) body.place(to);
        return;
    }
    btVector3 linear(0, 0, 0), angular(0, 0, 0);
    if (moves) {
        linear = bt((to * body.core).position - (from * body.core).position) / length;
        float degrees;
        Vector3 axis;
        toAngleAxis(to.rotation * inverse(from.rotation), degrees, axis);
        angular = bt(axis * (deltaAngle(0, degrees) * toRadians / length));
        body.rigid.setWorldTransform(bt(from * body.core));
        if (!equal(body.now, to)) body.placeColliders(to);
        body.placeColliders(from, true); // their bounding boxes cover the whole path
    }
    // A frame's whole motion is made in its first step, and counts for the others too.
    bool keepsVelocity = !moves && !isFirstStep && !body.isMovedInSteps;
    if (!keepsVelocity) body.meanVelocity = {linear * (length / time), angular * (length / time)};
    body.lead = body.isMoving ? body.nextLead : 0;
    body.nextLead = body.lead + (moves ? time : 0) - length;
    if (carrier) {
        const btRigidBody& carrierRigid = carrier->rigid;
        btVector3 arm = body.rigid.getWorldTransform().getOrigin() - carrierRigid.getWorldTransform().getOrigin();
        linear += carrierRigid.getVelocityInLocalPoint(arm);
        angular += carrierRigid.getAngularVelocity();
        Velocity mean = carrier->surfaceVelocity();
        body.meanVelocity.linear += mean.linear + mean.angular.cross(arm);
        body.meanVelocity.angular += mean.angular;
    }
    body.rigid.setLinearVelocity(linear);
    body.rigid.setAngularVelocity(angular);
    body.before = isRequested ? from : to; // written poses are displayed without interpolation
    body.isMoving = moves || keepsVelocity;
}

bool Physics::Inside::collide(const ColliderState& a, const ColliderState& b) const {
    return areSolid(a, b) && !(a.isCharacter && isKickedAside(b)) && !(b.isCharacter && isKickedAside(a));
}

bool Physics::Inside::areSolid(const ColliderState& a, const ColliderState& b) const {
    if (!a.isEnabled || !b.isEnabled || (a.body && a.body == b.body)) return false;
    if (!(physics.layerTable[size_t(a.layer)] >> b.layer & 1)) return false;
    if (a.hasIgnoredPairs && b.hasIgnoredPairs && ignored.contains(key(a.id, b.id))) return false;
    if (a.isTrigger || b.isTrigger) return true;
    if ((a.body && a.body->ignoresSolids()) || (b.body && b.body->ignoresSolids())) return false;
    if (!a.body || !b.body) return true;
    // A body can't push the one that carries it; otherwise it would lift itself.
    if ((a.body->depth || b.body->depth) && (a.body->isCarriedBy(b.body) || b.body->isCarriedBy(a.body))) return false;
    if (!a.body->joints.empty())
        for (Joint::State* joint : a.body->joints)
            if (!joint->joint.enableCollision && (joint->attachedTo[0] == b.body || joint->attachedTo[1] == b.body))
                return false;
    return true;
}

static bool awake(const ColliderState& c, uint64_t step) {
    return c.body ? c.body->isAwake() : c.movedInStep + 1 >= step;
}

// Prepares the faces of a box for contacts with hulls and triangles, so that the two can lie flat on each other. This
// is slow, so it happens at the first contact.
static void preparePolyhedron(ColliderState& collider, const ColliderState& other) {
    if (collider.kind != ColliderState::Kind::Box ||
        (other.kind != ColliderState::Kind::Hull && other.kind != ColliderState::Kind::Mesh))
        return;
    auto& shape = static_cast<btPolyhedralConvexShape&>(*collider.shape);
    if (!shape.getConvexPolyhedron()) shape.initializePolyhedralFeatures();
}

// Returns what to do for a pair from the broad phase.
Physics::Inside::PairAction Physics::Inside::actionFor(const btBroadphasePair& pair, bool isFirst) const {
    const ColliderState &a = stateOf(pair.m_pProxy0), &b = stateOf(pair.m_pProxy1);
    auto rests = [this](const ColliderState& c) { return c.body ? c.body->isAsleep : c.movedInStep + 1 < stepCount; };
    if (rests(a) && rests(b)) return PairAction::Skip; // most pairs in a room
    bool near = doBoxesTouch(pair);
    if (!near && !pair.m_algorithm) return PairAction::Skip;
    if (a.isTrigger || b.isTrigger) return PairAction::Skip;
    bool dynamic = (a.body && a.body->isDynamic()) || (b.body && b.body->isDynamic());
    if (dynamic && !awake(a, stepCount) && !awake(b, stepCount)) return PairAction::Skip;
    auto isMoving = [](const ColliderState& c) { return c.body && c.body->isDynamic() && !c.body->hasFinishedStep; };
    if (!isFirst && !isMoving(a) && !isMoving(b)) return PairAction::Skip;
    if (!near || !dynamic || !collide(a, b)) return pair.m_algorithm ? PairAction::Remove : PairAction::Skip;
    if (!pair.m_algorithm) return PairAction::Create;
    // Contacts with triangles allocate from Bullet's memory pools, so they must stay on the main thread.
    return a.kind == ColliderState::Kind::Mesh || b.kind == ColliderState::Kind::Mesh ? PairAction::UpdateMesh
                                                                                      : PairAction::Update;
}

static constexpr float maxImpactDepth = 0.005f; // metres that a body may sink into an obstacle that it hits

// Returns the longest path in metres that needs no sweep: the solver already has a contact with everything that the
// collider could sink into. Jointed bodies may sink in further.
static float safeLength(const ColliderState& c) {
    return c.body->joints.empty() ? std::min(c.innerRadius, contactDistance(c) + maxImpactDepth) : c.innerRadius;
}

static bool isFree(const BodyState* body) { return body && body->isDynamic() && body->joints.empty(); }

// True if the collider can hit the free body of the other one: it moves by itself, or is kinematic.
static bool mayStrike(const ColliderState& c, const ColliderState& other) {
    return c.body && (isFree(c.body) || (c.body->isMoving && !c.body->isDynamic())) &&
           c.kind != ColliderState::Kind::Mesh && isFree(other.body);
}

// Finds the pose in which a collider, such as a swung bat or a billiard ball, hits the other one within the step. The
// direction in which they part depends on it.
static bool findImpact(const ColliderState& c, const ColliderState& other, float step, btTransform& pose) {
    const btRigidBody &rigid = c.body->rigid, &otherRigid = other.body->rigid;
    btVector3 pivot = rigid.getWorldTransform().getOrigin(),
              speed = rigid.getLinearVelocity() - velocityAt(other, pivot),
              spin = rigid.getAngularVelocity() - otherRigid.getAngularVelocity();
    bool isKinematic = !c.body->isDynamic();
    // Most pairs in a heap hardly move relative to each other.
    if (!isKinematic &&
        speed.length2() + spin.length2() * c.outerRadius * c.outerRadius < minBounceSpeed * minBounceSpeed / 2)
        return false;
    Sweep sweep;
    sweep.from = c.object.getWorldTransform();
    sweep.pivot = pivot;
    sweep.displacement = speed * step;
    sweep.rotation = spin * step;
    sweep.radius = reachFrom(pivot, c);
    if (isKinematic && sweep.length() < safeLength(other)) return false;
    btVector3 normal, point;
    float fraction = sweepCast(c.convex(), sweep, other, normal, point);
    // A free body that is further away first moves up to the other one.
    if (fraction > 1 || (!isKinematic && -sweep.displacement.dot(normal) * fraction > contactDistance(other)))
        return false;
    pose = sweep.at(fraction);
    return true;
}

// Moves the contact points that were found at the impact back to the collider's current pose, so that their distance is
// the path up to there.
static void moveBack(btCollisionAlgorithm& algorithm, const ColliderState& striking, const btTransform& atImpact) {
    btManifoldArray manifolds;
    algorithm.getAllContactManifolds(manifolds);
    for (int i = 0; i < manifolds.size(); ++i)
        for (int k = 0; k < manifolds[i]->getNumContacts(); ++k) {
            btManifoldPoint& point = manifolds[i]->getContactPoint(k);
            btVector3& place =
                manifolds[i]->getBody0() == &striking.object ? point.m_positionWorldOnA : point.m_positionWorldOnB;
            place = striking.object.getWorldTransform() * atImpact.invXform(place);
            point.m_distance1 = (point.m_positionWorldOnA - point.m_positionWorldOnB).dot(point.m_normalWorldOnB);
        }
}

void Physics::Inside::findPoints(const btBroadphasePair& pair, float wholeStep) {
    ColliderState &a = stateOf(pair.m_pProxy0), &b = stateOf(pair.m_pProxy1);
    const btTransform *poseA = &a.object.getWorldTransform(), *poseB = &b.object.getWorldTransform();
    btTransform atImpact;
    ColliderState* striking = mayStrike(a, b) ? &a : mayStrike(b, a) ? &b : nullptr;
    if (striking && findImpact(*striking, striking == &a ? b : a, wholeStep, atImpact))
        (striking == &a ? poseA : poseB) = &atImpact;
    else striking = nullptr;
    btCollisionObjectWrapper one(nullptr, a.shape.get(), &a.object, *poseA, -1, -1);
    btCollisionObjectWrapper other(nullptr, b.shape.get(), &b.object, *poseB, -1, -1);
    btManifoldResult result(&one, &other);
    pair.m_algorithm->processCollision(&one, &other, dispatchInfo, &result);
    if (striking) moveBack(*pair.m_algorithm, *striking, atImpact);
}

void Physics::Inside::findContacts(const Substep& substep) {
    auto& list = pairs.getOverlappingPairArray();
    size_t count = size_t(list.size());
    pairActions.resize(count);
    inParallel(count, count * 200 / (updateCount + 1) + 1, updateCount > 3000,
               // Most pairs in a room rest, so the size of the batches depends on the number of recent updates.
               [&](size_t first, size_t below) {
                   for (size_t i = first; i < below; ++i) {
                       pairActions[i] = actionFor(list[int(i)], substep.isFirst);
                       if (pairActions[i] == PairAction::Update) findPoints(list[int(i)], substep.wholeStep);
                   }
               });
    updateCount = size_t(std::ranges::count(pairActions, PairAction::Update));
    createdPairs.clear();
    for (size_t i = 0; i < count; ++i) {
        if (pairActions[i] == PairAction::Skip || pairActions[i] == PairAction::Update) continue;
        btBroadphasePair& pair = list[int(i)];
        ColliderState &a = stateOf(pair.m_pProxy0), &b = stateOf(pair.m_pProxy1);
        if (pairActions[i] == PairAction::Remove) {
            pairs.cleanOverlappingPair(pair, &dispatcher);
            continue;
        }
        if (pairActions[i] == PairAction::Create) {
            preparePolyhedron(a, b);
            preparePolyhedron(b, a);
            btCollisionObjectWrapper one(nullptr, a.shape.get(), &a.object, a.object.getWorldTransform(), -1, -1);
            btCollisionObjectWrapper other(nullptr, b.shape.get(), &b.object, b.object.getWorldTransform(), -1, -1);
            pair.m_algorithm = dispatcher.findAlgorithm(&one, &other, nullptr, BT_CONTACT_POINT_ALGORITHMS);
        }
        if (a.kind == ColliderState::Kind::Mesh || b.kind == ColliderState::Kind::Mesh)
            findPoints(pair, substep.wholeStep);
        else createdPairs.push_back(&pair);
    }
    inParallel(createdPairs.size(), 128, createdPairs.size() > 1024, [&](size_t first, size_t below) {
        for (size_t i = first; i < below; ++i) findPoints(*createdPairs[i], substep.wholeStep);
    });
}

// Lets a moving body wake one that it touches. Returns true if the other one was struck, and not only touched.
static bool wakeTouched(const btPersistentManifold& manifold, uint64_t step) {
    constexpr btScalar slow = 0.1f, gentle = 0.3f; // metres per second; bodies in a heap tremble
    const btVector3 &point = manifold.getContactPoint(0).getPositionWorldOnB(),
                    &normal = manifold.getContactPoint(0).m_normalWorldOnB;
    auto wake = [&](const ColliderState& c, const ColliderState& by, btScalar side) {
        if (!c.body || !c.body->isDynamic() || !c.body->isAsleep) return false;
        bool isRestless =
            by.body ? by.body->isAwake() && (!by.body->isDynamic() || by.body->quietTime == 0) : by.movedInStep >= step;
        btVector3 speed = velocityAt(by, point);
        if (!isRestless && speed.dot(normal) * side <= slow) return false;
        c.body->wake();
        return c.body->isStruck = (by.body && by.body->isStruck) || speed.length2() > gentle * gentle;
    };
    const ColliderState &a = stateOf(manifold.getBody0()), &b = stateOf(manifold.getBody1());
    bool isStruck = wake(a, b, 1);
    return wake(b, a, -1) || isStruck;
}

// Contacts are found between colliders, and solved between the bodies that own them.
void Physics::Inside::collectManifolds() {
    bool isAnyStruck = false;
    manifolds.clear();
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i) {
        btPersistentManifold* manifold = dispatcher.getManifoldByIndexInternal(i);
        if (!manifold->getNumContacts()) continue;
        ColliderState &a = stateOf(manifold->getBody0()), &b = stateOf(manifold->getBody1());
        auto rests = [this](const ColliderState& c) { return c.body ? c.body->isAsleep : c.movedInStep < stepCount; };
        if (rests(a) && rests(b)) continue;
        isAnyStruck |= wakeTouched(*manifold, stepCount);
        if (isSimulated(a.body) || isSimulated(b.body)) manifolds.push_back({manifold, &a, &b, startTouch(*manifold)});
    }
    if (isAnyStruck) collectManifolds(); // otherwise sleeping neighbours would stop the struck bodies like a wall
}

void Physics::Inside::buildIslands() {
    roots.resize(activeBodies.size());
    std::iota(roots.begin(), roots.end(), 0);
    for (size_t i = 0; i < activeBodies.size(); ++i) activeBodies[i]->island = int(i);
    auto rootOf = [&](int i) {
        while (roots[size_t(i)] != i) i = roots[size_t(i)] = roots[size_t(roots[size_t(i)])];
        return i;
    };
    auto join = [&](BodyState* a, BodyState* b) {
        if (isSimulated(a) && isSimulated(b)) roots[size_t(rootOf(a->island))] = rootOf(b->island);
    };
    for (ContactManifold& one : manifolds) join(one.a->body, one.b->body);
    for (Joint::State* joint : joints) join(joint->attachedTo[0], joint->attachedTo[1]);

    islandCount = 0;
    std::vector<int>& numbers = islandNumbers;
    numbers.assign(activeBodies.size(), -1);
    for (size_t i = 0; i < activeBodies.size(); ++i) {
        if (!isSimulated(activeBodies[i])) continue;
        int& number = numbers[size_t(rootOf(int(i)))];
        if (number < 0) {
            number = int(islandCount++);
            if (islands.size() < islandCount) islands.emplace_back();
            islands[size_t(number)].clear();
        }
        islands[size_t(number)].bodies.push_back(activeBodies[i]);
    }
    for (size_t i = 0; i < islandCount; ++i)
        for (BodyState* body : islands[i].bodies) body->island = int(i);
    auto islandOf = [&](BodyState* a, BodyState* b) -> Island& {
        return islands[size_t((isSimulated(a) ? a : b)->island)];
    };
    // Contacts with static bodies come last, so that they win in each iteration: objects then sink into each other
    // rather than into the floor.
    for (bool onGround : {false, true})
        for (ContactManifold& one : manifolds) {
            if (onGround == (isSimulated(one.a->body) && isSimulated(one.b->body))) continue;
            Island& island = islandOf(one.a->body, one.b->body);
            island.contacts.push_back(&one);
            island.pointCount += one.manifold->getNumContacts();
        }
    for (Joint::State* joint : joints) {
        BodyState *own = joint->own(), *other = joint->other();
        if (!own || own == other || joint->isDetached() || (!isSimulated(own) && !isSimulated(other))) {
            if (!joint->isResting()) joint->clearForces();
            continue;
        }
        joint->anchors[0] = joint->joint.anchor() * own->body.object().worldScale();
        joint->anchors[1] = joint->joint.connectedAnchor() * (other ? other->body.object().worldScale() : Vector3(1));
        islandOf(own, other).joints.push_back(joint);
    }
}

// Marks the islands with joints and those that they may collide with, because both have to move in the same substeps.
void Physics::Inside::findSubsteppedIslands(float wholeStep) {
    std::vector<size_t> substepped;
    for (size_t i = 0; i < islandCount; ++i) {
        Island& island = islands[i];
        island.low = island.high = island.bodies.front()->rigid.getWorldTransform().getOrigin();
        auto reach = [&](const btVector3& low, const btVector3& high) {
            island.low.setMin(low), island.high.setMax(high);
        };
        for (BodyState* body : island.bodies) {
            btVector3 path = body->rigid.getLinearVelocity() * wholeStep;
            for (ColliderState* c : body->colliders)
                if (auto* box = c->object.getBroadphaseHandle(); box && !c->isTrigger) {
                    reach(box->m_aabbMin, box->m_aabbMax);
                    reach(box->m_aabbMin + path, box->m_aabbMax + path);
                }
        }
        island.usesSubsteps = !island.joints.empty();
        if (island.usesSubsteps) substepped.push_back(i);
    }
    for (size_t done = 0; done < substepped.size(); ++done)
        for (size_t i = 0; i < islandCount; ++i) {
            const Island& one = islands[substepped[done]];
            if (islands[i].usesSubsteps || !TestAabbAgainstAabb2(one.low, one.high, islands[i].low, islands[i].high))
                continue;
            islands[i].usesSubsteps = true;
            substepped.push_back(i);
        }
}

void Physics::Inside::assignSteps(const Substep& substep) {
    if (substep.isFirst && !substep.isLast) findSubsteppedIslands(substep.wholeStep);
    for (size_t i = 0; i < islandCount; ++i) {
        Island& island = islands[i];
        bool goesOn = std::any_of(island.bodies.begin(), island.bodies.end(),
                                  [](BodyState* body) { return !body->hasFinishedStep; });
        island.step = substep.isFirst && !island.usesSubsteps ? substep.wholeStep : goesOn ? substep.length : 0;
        for (BodyState* body : island.bodies) body->step = body->hasFinishedStep ? 0 : island.step;
    }
}

// Applies linear and angular damping, and limits the angular velocity.
static void applyDamping(BodyState& body, float wholeStep) {
    if (body.hasFinishedStep) return;
    btRigidBody& rigid = body.rigid;
    // All substeps together damp as much as one whole step.
    auto remaining = [&](float damping) {
        float whole = std::max(0.0f, 1 - damping * wholeStep);
        return body.step == wholeStep ? whole : std::pow(whole, body.step / wholeStep);
    };
    rigid.setLinearVelocity(rigid.getLinearVelocity() * remaining(body.body.damping()));
    rigid.setAngularVelocity(rigid.getAngularVelocity() * remaining(body.body.angularDamping()));
    body.limitAngularVelocity();
}

// Sets the collider's path in this substep. Returns true if it is long enough to sink into something.
static bool isFast(const BodyState& body, const ColliderState& c, Sweep& sweep) {
    if (c.isTrigger || !c.shape || c.kind == ColliderState::Kind::Mesh) return false;
    sweep.displacement = (body.rigid.getLinearVelocity() + body.correction.linear) * body.step;
    sweep.rotation = (body.rigid.getAngularVelocity() + body.correction.angular) * body.step;
    sweep.pivot = body.rigid.getWorldTransform().getOrigin();
    sweep.from = c.object.getWorldTransform();
    sweep.radius = reachFrom(sweep.pivot, c);
    return sweep.length() >= safeLength(c);
}

// Stops bodies that can't rotate away fast enough because of their maximum angular velocity; otherwise the touching end
// would sink into the ground.
static void stopAtGround(Island& island) {
    for (int round = 0; round < 4; ++round)
        for (ContactManifold* one : island.contacts) {
            bool isA = isSimulated(one->a->body);
            BodyState* body = (isA ? one->a : one->b)->body;
            if (!body->isSpinLimited || (isA && isSimulated(one->b->body))) continue;
            for (int i = 0; i < one->manifold->getNumContacts(); ++i) {
                const btManifoldPoint& point = one->manifold->getContactPoint(i);
                if (point.getDistance() > 0) continue;
                btVector3 normal = isA ? point.m_normalWorldOnB : -point.m_normalWorldOnB;
                btVector3 speed = velocityAt(isA ? *one->a : *one->b, point.getPositionWorldOnA()) -
                                  velocityAt(isA ? *one->b : *one->a, point.getPositionWorldOnB());
                if (btScalar approach = -speed.dot(normal); approach > 0)
                    body->rigid.setLinearVelocity(body->rigid.getLinearVelocity() +
                                                  normal * approach * body->rigid.getLinearFactor());
            }
        }
}

static void solve(Island& island, float wholeStep) {
    static thread_local IslandSolver solver;
    for (BodyState* body : island.bodies) applyDamping(*body, wholeStep);
    if (island.step > 0) solver.solve(island, {island.step, wholeStep});
    bool isAnyLimited = false;
    for (BodyState* body : island.bodies) // not those with joints, because their anchors would separate
        isAnyLimited |= body->isSpinLimited = body->joints.empty() && body->limitAngularVelocity();
    if (isAnyLimited) stopAtGround(island);
    for (BodyState* body : island.bodies) {
        Sweep sweep;
        body->isFast = body->step > 0 &&
                       std::ranges::any_of(body->colliders, [&](ColliderState* c) { return isFast(*body, *c, sweep); });
    }
}

// Islands are independent of each other, so they can be solved in parallel and in any order.
void Physics::Inside::solve(const Substep& substep) {
    buildIslands();
    assignSteps(substep);
    if (!islandCount) return;
    inParallel(islandCount, islandCount * 40 / (manifolds.size() + 1) + 1, islandCount > 1 && manifolds.size() > 200,
               [&](size_t first, size_t below) {
                   for (size_t i = first; i < below; ++i) engine::solve(islands[i], substep.wholeStep);
               });
}

void Physics::Inside::moveAll(const Substep& substep) {
    defersProxies = true;
    inParallel(activeBodies.size(), 256, activeBodies.size() > 512, [&](size_t first, size_t below) {
        for (size_t i = first; i < below; ++i)
            if (activeBodies[i]->isAwake()) move(*activeBodies[i], substep);
    });
    defersProxies = false;
    for (BodyState* body : activeBodies)
        for (ColliderState* c : body->colliders)
            if (c->isProxyOutdated) updateProxy(*c);
}

void Physics::Inside::move(BodyState& body, const Substep& substep) {
    btRigidBody& rigid = body.rigid;
    if (!body.isDynamic()) {
        if (substep.isLast) {
            body.place(body.target);
            body.start = body.target;
            return;
        }
        btTransform next;
        btTransformUtil::integrateTransform(rigid.getWorldTransform(), rigid.getLinearVelocity(),
                                            rigid.getAngularVelocity(), substep.length, next);
        rigid.setWorldTransform(next);
        body.placeColliders(of(next) * body.core.inverse(), true);
        return;
    }
    if (islands[size_t(body.island)].step == 0) return;
    body.hasFinishedStep |= body.step == substep.wholeStep;
    btTransform next;
    btTransformUtil::integrateTransform(rigid.getWorldTransform(), rigid.getLinearVelocity() + body.correction.linear,
                                        rigid.getAngularVelocity() + body.correction.angular,
                                        body.step * body.freeFraction, next);
    next.getOrigin() += std::exchange(body.carried, btVector3(0, 0, 0));
    rigid.setLinearVelocity(rigid.getLinearVelocity() -
                            std::exchange(body.excessVelocity, btVector3(0, 0, 0)) * rigid.getLinearFactor());
    body.correction = {};
    Pose pose = of(next) * body.core.inverse();
    if (!isFinite(pose.position) || !isFinite(pose.rotation)) {
        logError("the position of {0} is not finite; the last one is kept", body.body.object().name());
        rigid.setLinearVelocity({0, 0, 0});
        rigid.setAngularVelocity({0, 0, 0});
        pose = body.before;
    }
    pose.rotation = normalized(pose.rotation);
    body.place(pose);
}

// True for kinematic bodies and those with joints: they stay on their path when another body hits them.
static bool keepsPath(const BodyState& obstacle) { return !obstacle.isDynamic() || !obstacle.joints.empty(); }

// The first obstacle on a body's path in this substep.
struct Physics::Inside::Obstacle {
    float fraction = 1; // of the path, up to the obstacle
    btVector3 normal{0, 1, 0}, speed{0, 0, 0};
    bool movesOn = false; // although it hits this body
};
Physics::Inside::Obstacle Physics::Inside::firstObstacle(const BodyState& body) {
    Obstacle first;
    for (ColliderState* c : body.colliders) {
        Sweep sweep;
        if (!isFast(body, *c, sweep)) continue;
        // A body that lies on something must be able to slide on it. Jointed bodies may sink in further, because a link
        // that stops early separates from the next one.
        sweep.allowedDepth =
            body.joints.empty() ? std::min(c->innerRadius * 0.2f, maxImpactDepth) : c->innerRadius * 0.8f;
        sweep.maxStartDepth = c->innerRadius * 0.9f;
        // Metres, relative to the other collider.
        float safeDisplacement = std::max(0.0f, safeLength(*c) - float(sweep.rotation.length()) * sweep.radius);
        eachNear(broadphase, c->convex(), sweep, [&](ColliderState& other) {
            if (other.isTrigger) return;
            btVector3 normal, point, speed(0, 0, 0), otherDisplacement(0, 0, 0);
            bool movesOn = false;
            if (other.body && other.body->isAwake()) {
                if (!body.joints.empty() && other.body->isDynamic()) return; // left to the solver
                movesOn = !other.body->hasFinishedStep && keepsPath(*other.body);
                speed = keepsPath(*other.body) ? velocityAt(other, body.rigid.getWorldTransform().getOrigin())
                                               : other.body->rigid.getLinearVelocity();
                if (!other.body->hasFinishedStep)
                    otherDisplacement = (speed + other.body->correction.linear) *
                                        std::max(body.step, other.body->isDynamic() ? other.body->step : 0);
            }
            // Bodies that fall together hardly move relative to each other.
            btVector3 displacement = sweep.displacement - otherDisplacement;
            if (displacement.length2() < safeDisplacement * safeDisplacement || !collide(*c, other)) return;
            Sweep towards = sweep;
            towards.displacement = displacement;
            // Free bodies stop where they touch, because they part in the direction of the normal there.
            constexpr float maxDepth = 0.0005f; // metres; otherwise bodies that slide would trip over flush edges
            if (isFree(&body) && isFree(other.body)) towards.allowedDepth = std::min(towards.allowedDepth, maxDepth);
            // Deep initial overlaps are left to the solver.
            float found = sweepCast(c->convex(), towards, other, normal, point);
            // A free obstacle that moves the same way leaves room behind it.
            btScalar alongPath = otherDisplacement.dot(sweep.displacement);
            if (alongPath > 0 && found < 1 && !movesOn)
                found += (1 - found) * std::min(float(alongPath / sweep.displacement.length2()), 1.0f);
            if (found >= (body.joints.empty() ? 0 : 0.01f) && found < first.fraction)
                first = {found, normal, speed, movesOn};
        });
    }
    return first;
}

// Returns the fraction of its path that a body covers in this step. A fast body stops at a thin obstacle, or moves on
// with one that doesn't stop; the next step finds the contact and lets the body bounce.
float Physics::Inside::freeFraction(BodyState& body) {
    Obstacle obstacle = firstObstacle(body);
    if (!body.joints.empty()) return obstacle.fraction;
    if (obstacle.movesOn) body.carried = obstacle.speed * (body.step * (1 - obstacle.fraction));
    // Forces act on the body for the whole step, although it reaches the obstacle earlier. With the speed that they add
    // afterwards, it would bounce too high.
    btRigidBody& rigid = body.rigid;
    btScalar approach = (obstacle.speed - rigid.getLinearVelocity()).dot(obstacle.normal),
             acceleration = -rigid.getTotalForce().dot(obstacle.normal) * rigid.getInvMass(),
             excess = acceleration * body.step * (1 - obstacle.fraction);
    body.excessVelocity = -obstacle.normal * std::clamp(excess, btScalar(0), std::max(approach, btScalar(0)));
    return obstacle.fraction;
}

// Bodies in a heap always tremble a little, so this compares poses instead of velocities. A body on its own must lie
// still; otherwise a roly-poly would stop in the middle of a swing.
static bool hardlyMoves(BodyState& body, bool isInHeap) {
    const float maxDistance = isInHeap ? 0.008f : 0.001f; // metres, at the ends of the body
    if (body.quietTime == 0) body.start = body.now;
    float moved = distance(body.start.position, body.now.position);
    for (int i = 0; i < 3; ++i) {
        btVector3 inertia = body.inertia / body.body.mass();
        float reach = std::sqrt(std::max(0.0f, 1.5f * float(inertia[(i + 1) % 3] + inertia[(i + 2) % 3] - inertia[i])));
        Vector3 axis(0);
        axis[i] = reach;
        axis = body.core.rotation * axis;
        moved = std::max(moved, distance(body.start.rotation * axis, body.now.rotation * axis));
    }
    return moved < maxDistance;
}

// True after one of two rigidly joined bodies was moved away. The solver brings them back together without giving them
// velocity, so they must stay awake until then.
static bool hasSeparatedAnchors(Joint::State& state) {
    BodyState *own = state.own(), *other = state.other();
    if (!own || state.isDetached() || !state.isRigid()) return false;
    auto placeOf = [](const BodyState& body, const Vector3& anchor) { return (body.now * Pose{anchor}).position; };
    return distance(placeOf(*own, state.anchors[0]), other ? placeOf(*other, state.anchors[1]) : state.anchors[1]) >
           0.05f;
}

// True for limp limbs that lie on something: they tremble like a heap. Limbs that hang from the world may still swing
// or creep.
static bool isLimpAndSupported(const Island& island) {
    auto isLimp = [](Joint::State* joint) { return joint->other() && !joint->isDriven(); };
    auto bears = [](ContactManifold* one) { return !isSimulated(one->a->body) || !isSimulated(one->b->body); };
    return !island.joints.empty() && std::all_of(island.joints.begin(), island.joints.end(), isLimp) &&
           std::any_of(island.contacts.begin(), island.contacts.end(), bears);
}

static void updateSleep(Island& island, float length) {
    for (BodyState* body : island.bodies) body->hasContact = body->touchesMoving = false;
    for (ContactManifold* one : island.contacts)
        for (ColliderState* c : {one->a, one->b})
            if (isSimulated(c->body)) c->body->hasContact = true;

    bool isLimp = isLimpAndSupported(island);
    auto quiet = [&](BodyState& body) {
        for (Joint::State* joint : body.joints)
            for (BodyState* other : joint->attachedTo)
                if (other && other->isEnabled && !other->isDynamic()) return false; // joined to a kinematic body
        if (std::any_of(body.joints.begin(), body.joints.end(),
                        [](Joint::State* joint) { return hasSeparatedAnchors(*joint); }))
            return false;
        if (body.joints.empty() ? body.hasContact : isLimp) return hardlyMoves(body, island.bodies.size() > 1);
        constexpr float still = 0.0003f; // metres per second; springs return slowly, and floating bodies never rest
        return body.rigid.getLinearVelocity().length2() < still * still &&
               body.rigid.getAngularVelocity().length2() < still * still;
    };
    constexpr float patience = 0.5f, longPatience = 1.5f; // seconds without motion until a body falls asleep
    bool isQuiet = true;
    for (BodyState* body : island.bodies) {
        body->quietTime = quiet(*body) ? body->quietTime + length : 0;
        isQuiet &= body->quietTime >=
                   // At the end of its swing a limb hardly moves, but swings back within `longPatience`.
                   (isLimp && !body->joints.empty() ? longPatience : patience);
    }
    // In a large heap some bodies always move. The others can sleep while no moving body touches them.
    for (ContactManifold* one : island.contacts) {
        BodyState *a = one->a->body, *b = one->b->body;
        if (isQuiet || !isSimulated(a) || !isSimulated(b)) continue;
        b->touchesMoving |= a->quietTime < patience;
        a->touchesMoving |= b->quietTime < patience;
    }
    for (BodyState* body : island.bodies)
        if (isQuiet ||
            (body->quietTime >= longPatience && body->joints.empty() && body->hasContact && !body->touchesMoving))
            body->fallAsleep();
}

void Physics::Inside::updateSleep(float length) {
    inParallel(islandCount, islandCount * 512 / (activeBodies.size() + 1) + 1, activeBodies.size() > 1024,
               [&](size_t first, size_t below) {
                   for (size_t i = first; i < below; ++i) engine::updateSleep(islands[i], length);
               });
}

}
