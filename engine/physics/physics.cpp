#include "engine/physics/inside.h"
#include "engine/physics/teleport.h"
#include "engine/scene/lists.h"

#include <algorithm>

namespace engine {

Pose blend(const Pose& from, const Pose& to, float t) {
    return {lerpUnclamped(from.position, to.position, t), slerpUnclamped(from.rotation, to.rotation, t)};
}

Vector3 rotationVector(const Quaternion& turn) {
    float degrees;
    Vector3 axis;
    toAngleAxis(turn, degrees, axis);
    return axis * (deltaAngle(0, degrees) * toRadians);
}

Physics::Physics(World& world) : world(world), state(std::make_unique<Inside>(*this, world)) {
    layerTable.fill(~0u);
    world.at(Stage::StepBegin, [this] { state->restoreSimulatedPoses(); });
    world.at(Stage::StepStart, [this] { state->takeTransforms(); });
    world.at(Stage::Simulate, [this] { state->step(this->world.clock.step); });
    world.at(Stage::StepsDone, [this] { state->show(); });
    // Update hands and held items again, because the hands have moved since `StepsDone`.
    world.at(
        Stage::AfterFrame, [this] { state->takeTransforms(), state->showHeld(); }, -1000);
}
Physics::~Physics() = default;

void Physics::ignoreLayers(int a, int b, bool ignore) {
    if (a < 0 || a > 31 || b < 0 || b > 31) throw Error("layers have numbers from 0 to 31, not {0} and {1}", a, b);
    auto set = [&](int one, int other) {
        if (ignore) layerTable[size_t(one)] &= ~(1u << other);
        else layerTable[size_t(one)] |= 1u << other;
    };
    set(a, b);
    set(b, a);
    for (BodyState* body : state->bodies) body->wake();
}
void Physics::takeTransforms() { state->takeTransforms(); }
void markTeleported(SceneObject& object) {
    Physics::Inside& state = object.world().part<Physics>().inside();
    state.takeTransforms();
    object.visit([&](SceneObject& o) {
        if (auto found = state.objectParts.find(&o); found != state.objectParts.end() && found->second.body)
            found->second.body->stopHere();
    });
}
void moveAlong(SceneObject& object, const Vector3& offset) {
    object.world().part<Physics>().takeTransforms();
    object.setPosition(object.position() + offset);
    Body* body = object.get<Body>();
    if (body && body->inside().isDynamic()) body->inside().shownLocal.position = object.localPosition();
}

size_t Physics::bodyCount() const { return state->bodies.size(); }
size_t Physics::awakeCount() const {
    return size_t(std::count_if(state->bodies.begin(), state->bodies.end(), isSimulated));
}

Physics::Inside::Inside(Physics& physics, World& world) : physics(physics), world(world) {
    pairs.setOverlapFilterCallback(&filter);
    dispatcher.setDispatcherFlags(0);
    registerContactAlgorithms(dispatcher);
}
Physics::Inside::~Inside() = default;

// --- bodies and colliders

void Physics::Inside::add(BodyState& body) {
    SceneObject& object = body.body.object();
    body.physics = this;
    body.isEnabled = true;
    body.massChanged = true;
    body.isAsleep = body.isShownAside = body.movesTo = body.turnsTo = false;
    body.now = body.before = body.previousStart = body.start = body.target = object.pose();
    bodies.push_back(&body);
    areBodiesSorted = false;
    objectParts[&object].body = &body;
    object.watchTransform(true);
    body.applyConstraints();
    body.place(body.now);
    attachBelow(object);
}

void Physics::Inside::remove(BodyState& body) {
    body.isEnabled = body.isMoving = false;
    body.rigid.setLinearVelocity({0, 0, 0}); // at rest when it is enabled again
    body.rigid.setAngularVelocity({0, 0, 0});
    body.rigid.clearForces();
    std::erase(bodies, &body);
    if (auto found = objectParts.find(&body.body.object()); found != objectParts.end()) {
        found->second.body = nullptr;
        if (found->second.colliders.empty()) objectParts.erase(found);
    }
    for (BodyState* other : bodies) // bodies below it have a new depth
        if (other->depth > 0) areBodiesSorted = false;
    while (!body.joints.empty()) body.joints.back()->detachFromBodies();
    auto former = body.colliders;
    for (ColliderState* collider : former) wakeAround(*collider), attach(*collider);
}

void Physics::Inside::sortBodies() {
    if (areBodiesSorted) return;
    for (BodyState* body : bodies) {
        body->depth = 0;
        body->parentBody = nullptr;
        for (SceneObject* o = body->body.object().parent(); o; o = o->parent())
            if (auto found = objectParts.find(o); found != objectParts.end() && found->second.body)
                if (++body->depth == 1) body->parentBody = found->second.body;
    }
    std::stable_sort(bodies.begin(), bodies.end(), [](BodyState* a, BodyState* b) { return a->depth < b->depth; });
    areBodiesSorted = true;
}

void Physics::Inside::add(ColliderState& c) {
    SceneObject& object = c.collider.object();
    auto& list = objectParts[&object].colliders;
    addOnce(list, &c);
    object.watchTransform(true);
    c.isEnabled = true;
    triggerCount += c.isTrigger;
    c.layer = object.layer();
    attach(c);
    reshape(c);
}

void Physics::Inside::remove(ColliderState& c, bool isDestroyed) {
    if (c.isEnabled) endTouches(c); // listeners may disable it too
    if (c.isEnabled) {
        c.isEnabled = false;
        triggerCount -= c.isTrigger;
        wakeAround(c);
        if (c.body) {
            std::erase(c.body->colliders, &c);
            c.body->massChanged = true;
            c.body->wake();
            c.body = nullptr;
        }
    }
    // Its pairs may become invalid until it is enabled again, for example when it becomes a trigger.
    if (auto* proxy = c.object.getBroadphaseHandle()) broadphase.destroyProxy(proxy, &dispatcher);
    c.object.setBroadphaseHandle(nullptr);
    if (!isDestroyed) return;
    for (TouchingPair* touch : std::exchange(c.touches, {}))
        (touch->stateA == &c ? touch->stateA : touch->stateB) = nullptr;
    if (auto found = objectParts.find(&c.collider.object()); found != objectParts.end()) {
        std::erase(found->second.colliders, &c);
        if (found->second.colliders.empty() && !found->second.body) objectParts.erase(found);
    }
}

void Physics::Inside::attach(ColliderState& c) {
    if (!c.isEnabled) return;
    BodyState* nearest = nullptr;
    // A character that stands on a moving object doesn't become part of its body.
    for (SceneObject* o = &c.collider.object(); o && !nearest; o = c.isCharacter ? nullptr : o->parent())
        if (auto found = objectParts.find(o);
            found != objectParts.end() && found->second.body && found->second.body->isEnabled)
            nearest = found->second.body;
    if (nearest == c.body) return;
    // Components on the body's object are only notified while it has the collider. Their listeners may attach it again.
    if (std::ranges::any_of(c.touches, [](TouchingPair* touch) { return touch->isReported; })) {
        endTouches(c);
        return attach(c);
    }
    if (c.body) {
        std::erase(c.body->colliders, &c);
        c.body->massChanged = true;
        c.body->wake();
    }
    c.body = nearest;
    c.callbacksVersion = 0;
    if (nearest) {
        nearest->colliders.push_back(&c);
        nearest->massChanged = true;
        nearest->wake();
        c.local = nearest->body.object().pose().inverse() * c.collider.object().pose();
    }
    if (dynamic_cast<MeshCollider*>(&c.collider)) reshape(c);
    recreateProxy(c); // the broad phase has no pairs with the previous body's other colliders
}

// Calls back for each collider on the object. The callback may raise contact and trigger events, whose listeners may
// destroy colliders.
template <class Call> void Physics::Inside::eachCollider(const SceneObject& object, const Call& call) {
    for (size_t i = 0;; ++i) {
        auto found = objectParts.find(&object);
        if (found == objectParts.end() || i >= found->second.colliders.size()) return;
        call(*found->second.colliders[i]);
    }
}

void Physics::Inside::attachBelow(SceneObject& object) {
    object.visit([&](SceneObject& o) {
        if (auto found = objectParts.find(&o); found != objectParts.end())
            for (ColliderState* c : std::vector(found->second.colliders)) attach(*c); // listeners may change the list
    });
}

void Physics::Inside::recreateProxy(ColliderState& c) {
    if (c.object.getBroadphaseHandle()) endTouches(c); // listeners may destroy the proxy
    if (auto* proxy = c.object.getBroadphaseHandle()) {
        broadphase.destroyProxy(proxy, &dispatcher);
        c.object.setBroadphaseHandle(nullptr);
    }
    if (!c.isEnabled || !c.shape) return;
    place(c, c.body ? c.body->now * c.local : c.collider.object().pose());
}

void Physics::Inside::reshape(ColliderState& c) {
    if (!c.isEnabled) return;
    wakeAround(c); // bodies that lie on it may lose their support
    // Destroys the contact algorithms first, because they refer to the old shape.
    if (auto* proxy = c.object.getBroadphaseHandle()) pairs.cleanProxyFromPairs(proxy, &dispatcher);
    auto former = c.kind;
    try {
        buildShape(c);
    } catch (...) {
        c.shape.reset();
        c.mesh.reset();
        c.kind = ColliderState::Kind::None;
        recreateProxy(c);
        throw;
    }
    if (c.body) {
        c.body->massChanged = true;
        c.body->wake();
    }
    if (!c.shape || former == ColliderState::Kind::None || !c.object.getBroadphaseHandle()) recreateProxy(c);
    else place(c, c.body ? c.body->now * c.local : c.collider.object().pose());
    wakeAround(c);
}

// Returns the distance in metres below which the solver gets a contact.
float contactDistance(const ColliderState& c) { return std::clamp(c.innerRadius * 0.2f, 0.002f, 0.02f); }

void Physics::Inside::place(ColliderState& c, const Pose& pose, bool alsoFrom) {
    c.movedInStep = stepCount;
    if (!c.shape || !c.isEnabled) return;
    Quaternion turn = c.isCharacter && !c.body ? noRotation : pose.rotation;
    btTransform there(bt(turn), bt(pose.position + turn * c.offset));
    c.object.setWorldTransform(there);
    c.shape->getAabb(there, c.low, c.high);
    btVector3 wider(1, 1, 1);
    wider *= contactDistance(c);
    c.low -= wider;
    c.high += wider;
    if (const btBroadphaseProxy* proxy = c.object.getBroadphaseHandle(); proxy && alsoFrom)
        c.low.setMin(proxy->m_aabbMin), c.high.setMax(proxy->m_aabbMax);
    c.isProxyOutdated = true;
    if (!defersProxies) updateProxy(c);
}

void Physics::Inside::updateProxy(ColliderState& c) {
    c.isProxyOutdated = false;
    if (btBroadphaseProxy* proxy = c.object.getBroadphaseHandle())
        broadphase.setAabb(proxy, c.low, c.high, &dispatcher);
    else
        c.object.setBroadphaseHandle(
            broadphase.createProxy(c.low, c.high, c.shape->getShapeType(), &c.object, 1, -1, &dispatcher));
}

void Physics::Inside::wakeAround(const ColliderState& c) {
    auto* proxy = c.object.getBroadphaseHandle();
    if (!proxy || c.isTrigger) return;
    eachNear(broadphase, proxy->m_aabbMin, proxy->m_aabbMax, [](ColliderState& other) {
        if (other.body) other.body->wake();
    });
}

void Physics::Inside::takeTransforms() {
    if (!world.hasMoved() || isStepping) return;
    sortBodies();
    std::vector<SceneObject*> objects = std::exchange(moved, {}); // listeners may call this function again
    world.takeChangedObjects(objects);
    for (SceneObject* object : objects) // bodies first, because colliders depend on them
        if (auto found = objectParts.find(object);
            found != objectParts.end() && object->isAlive() && found->second.body)
            takeBody(*object, *found->second.body);
    for (SceneObject* object : objects)
        if (object->isAlive())
            eachCollider(*object, [&](ColliderState& c) { guarded("a moved collider", [&] { takeCollider(c); }); });
    moved = std::move(objects); // keeps the memory
}

void Physics::Inside::takeBody(SceneObject& object, BodyState& body) {
    Pose written = object.pose(), pose = written, before = written;
    if (body.isShownAside) {
        // A body may be displayed at another pose than the simulated one. If only its parent moved, the body moves
        // along; a written position or rotation is taken as it is.
        Pose carry = written * body.shown.inverse();
        bool newPosition = object.localPosition() != body.shownLocal.position;
        bool newRotation = object.localRotation() != body.shownLocal.rotation;
        if (!newPosition) pose.position = (carry * body.now).position;
        if (!newRotation) pose.rotation = normalized(carry.rotation * body.now.rotation);
        before = newPosition || newRotation ? pose : carry * body.before;
        if (body.middle) body.middle = carry * *body.middle;
        body.shown = written;
        body.shownLocal = {object.localPosition(), object.localRotation()};
    }
    if (equal(pose, body.now)) return;
    if (body.body.isKinematic()) {
        for (ColliderState* c : body.colliders) wakeAround(*c); // wake the bodies that rest on it
        recordWriting(body);
        body.target = pose;
        body.movesTo = body.turnsTo = false;
    }
    body.place(pose);
    body.before = before;
    if (body.isAsleep) body.wake();
}

void Physics::Inside::recordWriting(BodyState& body) {
    body.writtenAt = world.clock.time;
    body.isMovedInSteps = isWrittenInSteps;
}

void Physics::Inside::takeCollider(ColliderState& c) {
    SceneObject& object = c.collider.object();
    if (!c.isEnabled) return;
    if (c.layer != object.layer()) {
        c.layer = object.layer();
        wakeAround(c);
    }
    // Below a parent with uneven scale, the world scale changes a little as limbs rotate. That needs no new shape.
    Vector3 scale = glm::abs(object.worldScale());
    if (distance(scale, c.scale) > 0.002f * length(c.scale)) reshape(c);
    if (!c.body) {
        Pose pose = object.pose();
        btTransform former = c.object.getWorldTransform();
        wakeAround(c);
        place(c, pose);
        if (!(former == c.object.getWorldTransform())) wakeAround(c);
        return;
    }
    if (&c.body->body.object() == &object) return;
    Pose local = c.body->body.object().pose().inverse() * object.pose();
    if (distance(local.position, c.local.position) < 2e-6f &&
        std::abs(glm::dot(local.rotation, c.local.rotation)) > 0.9999999f)
        return;
    c.local = local;
    c.body->massChanged = true;
    c.body->wake();
    place(c, c.body->now * local);
}

void Physics::Inside::show(BodyState& body, const Pose& pose) {
    SceneObject& object = body.body.object();
    object.showAt(pose.position, pose.rotation);
}

void Physics::Inside::restoreSimulatedPoses() {
    takeTransforms();
    isFirstStep = !std::exchange(isWrittenInSteps, true);
    sortBodies();
    for (BodyState* body : bodies) {
        if (!body->isShownAside && !(body->depth > 0 && body->isDynamic())) continue;
        body->isShownAside = false;
        show(*body, body->now);
    }
}

Pose Physics::Inside::poseBetweenSteps(const BodyState& body) const {
    float t = world.simulatesByItself ? float(world.clock.blend) : 1;
    if (body.body.interpolation() == Interpolation::None || equal(body.before, body.now)) return body.now;
    if (body.body.interpolation() != Interpolation::Interpolate) return blend(body.before, body.now, 1 + t);
    if (!body.middle) return blend(body.before, body.now, t);
    return t < 0.5f ? blend(body.before, *body.middle, 2 * t) : blend(*body.middle, body.now, 2 * t - 1);
}

void Physics::Inside::show() {
    takeTransforms();
    isWrittenInSteps = false;
    sortBodies();
    for (BodyState* body : bodies) {
        if (body->isAsleep && !body->isShownAside && body->depth == 0) continue;
        bool below = body->depth > 0 && body->isDynamic();
        Pose pose = poseBetweenSteps(*body);
        if (equal(pose, body->now) && !body->isShownAside && !below) continue;
        showAside(*body, pose);
    }
    showHeld();
}

void Physics::Inside::showAside(BodyState& body, const Pose& pose) {
    SceneObject& object = body.body.object();
    show(body, pose);
    body.isShownAside = !equal(pose, body.now);
    body.shown = object.pose();
    body.shownLocal = {object.localPosition(), object.localRotation()};
}

// A tracked hand is displayed at its written pose in each frame, and a rigidly held item is displayed in it. The
// simulation only supplies the item's pose relative to the hand.
void Physics::Inside::showHeld() {
    float t = world.simulatesByItself ? float(world.clock.blend) : 1;
    heldItems.clear();
    for (Joint::State* joint : joints) {
        BodyState *hand = joint->own(), *item = joint->other();
        if (!hand || !item || !joint->isRigid()) continue;
        if (hand->isDynamic()) std::swap(hand, item);
        if (!hand->followsWrittenPoses() || !item->isDynamic() || item->isAsleep) continue;
        Pose now = hand->start.inverse() * item->now, before = hand->previousStart.inverse() * item->before;
        showAside(*item, hand->body.object().pose() * (equal(item->before, item->now) ? now : blend(before, now, t)));
        heldItems.push_back(item);
    }
    if (!heldItems.empty()) showHanging();
}

// The simulation is a little behind the hand, so a rope on a held item would look torn off. Its links are displayed
// with the offset of the held item, decreasing from link to link.
void Physics::Inside::showHanging() {
    struct Link {
        BodyState* body;
        Vector3 offset; // metres
        int distance;   // links from the held item
    };
    std::vector<Link> shown;
    for (BodyState* item : heldItems) {
        std::vector<Link> rope{{item, Vector3(0), 0}};
        for (size_t i = 0; i < rope.size(); ++i)
            for (Joint::State* joint : rope[i].body->joints) {
                bool isOwn = joint->attachedTo[0] == rope[i].body;
                BodyState* next = joint->attachedTo[isOwn];
                if (!next || !next->isDynamic() || next->isAsleep || next->depth > 0 || !joint->isRigid() ||
                    joint->isDriven())
                    continue;
                if (std::find(heldItems.begin(), heldItems.end(), next) != heldItems.end()) continue;
                if (std::any_of(rope.begin(), rope.end(), [next](const Link& link) { return link.body == next; }))
                    continue;
                Pose anchor{joint->anchors[!isOwn]};
                Vector3 offset =
                    i ? rope[i].offset
                      : (item->body.object().pose() * anchor).position - (poseBetweenSteps(*item) * anchor).position;
                rope.push_back({next, offset, rope[i].distance + 1});
            }
        for (size_t i = 1; i < rope.size(); ++i) {
            Link& link = rope[i];
            link.offset *= 1 - float(link.distance) / float(rope.back().distance + 1);
            auto known =
                std::find_if(shown.begin(), shown.end(), [&](const Link& one) { return one.body == link.body; });
            if (known == shown.end()) shown.push_back(link);
            else known->offset += link.offset; // the rope is held at both ends
        }
    }
    for (const Link& one : shown) {
        Pose pose = poseBetweenSteps(*one.body);
        showAside(*one.body, {pose.position + one.offset, pose.rotation});
    }
}

// --- Bullet callbacks

void* PairCache::removeOverlappingPair(btBroadphaseProxy* a, btBroadphaseProxy* b, btDispatcher* dispatcher) {
    void* touch = btHashedOverlappingPairCache::removeOverlappingPair(a, b, dispatcher);
    if (!touch) return touch;
    static_cast<TouchingPair*>(touch)->hasSeparated = true;
    separated.push_back(static_cast<TouchingPair*>(touch));
    return touch;
}

bool PairFilter::needBroadphaseCollision(btBroadphaseProxy* one, btBroadphaseProxy* other) const {
    const ColliderState &a = stateOf(one), &b = stateOf(other);
    if (a.body || b.body) return a.body != b.body;
    return (a.isTrigger || b.isTrigger) && &a.collider.object() != &b.collider.object();
}

btPersistentManifold* Dispatcher::getNewManifold(const btCollisionObject* a, const btCollisionObject* b) {
    btPersistentManifold* manifold = btCollisionDispatcher::getNewManifold(a, b);
    manifold->setContactBreakingThreshold(std::min(contactDistance(stateOf(a)), contactDistance(stateOf(b))));
    return manifold;
}

}
