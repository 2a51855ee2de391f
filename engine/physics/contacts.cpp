/*
 * Turns Bullet's overlapping pairs and solver results into begin, stay and end callbacks on
 * components. Each pair of colliders that matters gets one TouchingPair, which is kept from step
 * to step. For contacts, startTouch and recordImpulses fill it over the substeps; for triggers,
 * testTriggers decides whether the shapes overlap. These stamp the pair with stepCount, so they
 * must run before report() in the same step. There isTouching is compared with isReported, the
 * state the listeners last heard of, and notify passes on the difference. Listeners may destroy
 * colliders or start another step, so much of the code guards against changes during a callback.
 */
#include "engine/physics/inside.h"

#include <algorithm>
#include <tuple>

namespace engine {

static constexpr Callbacks callbackKinds[] = {Callbacks::Contact, Callbacks::ContactStay, Callbacks::Trigger,
                                              Callbacks::TriggerStay};
static constexpr uint32_t triggerCallbacks = uint32_t(Callbacks::Trigger) | uint32_t(Callbacks::TriggerStay);

// Returns the contact and trigger callbacks that components on the collider's object or on its body's object override.
uint32_t Physics::Inside::callbacksOf(ColliderState& c) {
    // The mask is kept until componentsSoFar() returns another number, so the component lists are
    // walked once per value and not on each call.
    if (c.callbacksVersion == world.componentsSoFar()) return c.callbacks;
    c.callbacksVersion = world.componentsSoFar();
    c.callbacks = 0;
    auto listen = [&](SceneObject& object) {
        for (Component* component : object.components())
            for (Callbacks callback : callbackKinds)
                if (component->overrides(callback)) c.callbacks |= uint32_t(callback);
    };
    listen(c.collider.object());
    if (c.body && &c.body->body.object() != &c.collider.object()) listen(c.body->body.object());
    return c.callbacks;
}

// The touch is entered in three lists: touches owns it, while both colliders and duePairs hold
// plain pointers. These stay valid when touches grows, because the pair itself is on the heap.
// Whoever removes a touch must clear all three, as dropFinishedTouches does.
TouchingPair& Physics::Inside::addTouch(ColliderState& a, ColliderState& b) {
    auto touch = std::make_unique<TouchingPair>();
    touch->stateA = &a;
    touch->stateB = &b;
    touch->a = a.collider;
    touch->b = b.collider;
    touch->isTrigger = a.isTrigger || b.isTrigger;
    // Numbers grow with creation, and report() sorts by them, so callbacks come in the order in
    // which the pairs were made.
    touch->order = ++lastTouchOrder;
    // Must equal the touch's position in touches, since removal swaps by it.
    touch->index = touches.size();
    touch->isDue = true;
    for (ColliderState* c : {&a, &b}) c->touches.push_back(touch.get());
    duePairs.push_back(touch.get());
    touches.push_back(std::move(touch));
    return *touches.back();
}

// Bullet's pair carries our touch in m_internalInfo1. It is null until the first request, which
// creates the touch with the proxies' order as sides a and b.
TouchingPair& Physics::Inside::touchOf(btBroadphasePair& pair) {
    if (!pair.m_internalInfo1) pair.m_internalInfo1 = &addTouch(stateOf(pair.m_pProxy0), stateOf(pair.m_pProxy1));
    return *static_cast<TouchingPair*>(pair.m_internalInfo1);
}

// Prepares a pair's touch for the first substep in which its manifold is seen. The manifold must
// have at least one point. Returns null if neither side listens for contacts or the broadphase has
// no such pair.
TouchingPair* Physics::Inside::startTouch(btPersistentManifold& manifold) {
    ColliderState &a = stateOf(manifold.getBody0()), &b = stateOf(manifold.getBody1());
    constexpr uint32_t contacts = uint32_t(Callbacks::Contact) | uint32_t(Callbacks::ContactStay);
    if (!((callbacksOf(a) | callbacksOf(b)) & contacts)) return nullptr;
    btBroadphasePair* pair = pairs.findPair(a.object.getBroadphaseHandle(), b.object.getBroadphaseHandle());
    if (!pair) return nullptr;
    TouchingPair& touch = touchOf(*pair);
    if (touch.seenInStep == stepCount) return &touch; // started in an earlier substep
    const btManifoldPoint& point = manifold.getContactPoint(0);
    Vector3 seen = of(velocityAt(b, point.getPositionWorldOnB()) - velocityAt(a, point.getPositionWorldOnA()));
    // The manifold may name the bodies in the other order than the touch. The stored velocity is
    // that of the touch's side b relative to its side a, so it is negated when the orders differ.
    touch.relativeVelocity = touch.stateA == &a ? seen : -seen;
    touch.impulse = Vector3(0);
    touch.points.clear();
    // Stays false until recordImpulses finds a point that counts.
    touch.isTouching = false;
    touch.seenInStep = stepCount;
    return &touch;
}

void Physics::Inside::recordImpulses() {
    for (ContactManifold& one : manifolds) {
        // The island is looked up through a simulated body, so side b serves when side a has none.
        const BodyState* solved = isSimulated(one.a->body) ? one.a->body : one.b->body;
        if (!one.touch || islands[size_t(solved->island)].step == 0) continue; // recorded in an earlier substep
        TouchingPair& touch = *one.touch;
        bool same = touch.stateA == one.a;
        std::vector<ContactPoint> points;
        for (int p = 0; p < one.manifold->getNumContacts(); ++p) {
            const btManifoldPoint& point = one.manifold->getContactPoint(p);
            // Colliders with a small gap don't touch, unless the solver had to stop them.
            if (point.getDistance() > 0.001f && point.m_appliedImpulse <= 0) continue;
            // Bullet's normal points towards the manifold's second-to-first side. Flipped where
            // needed, it points towards the touch's side a, and the summed impulse is the one that
            // side a receives.
            Vector3 normal = of(point.m_normalWorldOnB) * (same ? 1.0f : -1.0f);
            touch.impulse += normal * point.m_appliedImpulse;
            points.push_back({of(point.getPositionWorldOnB()), normal, point.getDistance(), point.m_appliedImpulse,
                              touch.a, touch.b});
        }
        // Keeps the contact points of the substep with the largest impulse.
        auto pressed = [](const std::vector<ContactPoint>& all) {
            float sum = 0;
            for (const ContactPoint& point : all) sum += point.impulse;
            return sum;
        };
        // With substeps that press 2, 5 and 3, the points of the second are kept, while
        // touch.impulse adds up all three. Points that sum to 0 give way even to an empty set, and
        // isTouching is then false again.
        if (touch.points.empty() || pressed(points) >= pressed(touch.points)) touch.points = std::move(points);
        touch.isTouching = !touch.points.empty();
    }
}

bool Physics::Inside::overlap(const ColliderState& a, const ColliderState& b) const {
    if (a.kind == ColliderState::Kind::None || b.kind == ColliderState::Kind::None) return false;
    // Two meshes never overlap here. A single mesh is moved to the second place, because the first
    // collider is used through convex().
    if (a.kind == ColliderState::Kind::Mesh) return b.kind != ColliderState::Kind::Mesh && overlap(b, a);
    bool round = b.kind == ColliderState::Kind::Sphere && a.kind != ColliderState::Kind::Sphere;
    const ColliderState &one = round ? b : a, &other = round ? a : b;
    return engine::touches(one.convex(), one.object.getWorldTransform(), other);
}

void Physics::Inside::testTriggers() {
    if (!triggerCount) return;
    auto& list = pairs.getOverlappingPairArray();
    for (int i = 0; i < list.size(); ++i) {
        ColliderState &a = stateOf(list[i].m_pProxy0), &b = stateOf(list[i].m_pProxy1);
        // Pairs without a listener get no touch, which also spares them the shape test.
        if ((!a.isTrigger && !b.isTrigger) || !((callbacksOf(a) | callbacksOf(b)) & triggerCallbacks)) continue;
        bool isNew = !list[i].m_internalInfo1;
        TouchingPair& touch = touchOf(list[i]);
        // Tells report() that isTouching was decided in this step and needs no further check.
        touch.seenInStep = stepCount;
        if (!doBoxesTouch(list[i]) || !collide(a, b)) touch.isTouching = false;
        else if (isNew || !touch.isTouching || a.movedInStep + 1 >= stepCount || b.movedInStep + 1 >= stepCount)
            touch.isTouching = overlap(a, b);
    }
    for (BodyState* body : activeBodies)
        if (isSimulated(body)) findPassedTriggers(*body);
}

// A fast ball can be in front of a thin trigger before the step, and behind it afterwards. Its touch begins in this
// step and ends in the next one.
void Physics::Inside::findPassedTriggers(const BodyState& body) {
    Sweep sweep;
    const btVector3& end = body.rigid.getWorldTransform().getOrigin();
    // The sweep follows the body's core from its position at the start of the step to where the
    // rigid body is now.
    sweep.pivot = bt((body.stepStart * body.core).position);
    sweep.displacement = end - sweep.pivot;
    sweep.rotation = bt(rotationVector(body.now.rotation * inverse(body.stepStart.rotation)));
    passedTriggers.clear();
    for (ColliderState* own : body.colliders) {
        if (own->isTrigger || !own->shape || own->kind == ColliderState::Kind::Mesh) continue;
        sweep.radius = reachFrom(end, *own);
        // A slower collider overlaps the trigger after one of the steps.
        if (sweep.length() < 2 * own->innerRadius) continue;
        // Takes the body's motion in this step back out of the collider's transform, which gives
        // its pose at the start.
        sweep.from = bt(body.stepStart * body.now.inverse()) * own->object.getWorldTransform();
        eachNear(broadphase, own->convex(), sweep, [&](ColliderState& other) {
            if (!other.isTrigger || other.body == own->body || !collide(*own, other) ||
                !((callbacksOf(*own) | callbacksOf(other)) & triggerCallbacks))
                return;
            btVector3 normal, point;
            float fraction = sweepCast(own->convex(), sweep, other, normal, point);
            if (fraction <= 1) passedTriggers.push_back({fraction, own, &other});
        });
    }
    // The triggers are reported in the order of passing. The ids settle equal fractions, so the
    // result doesn't depend on the order in which the broadphase finds them.
    std::sort(passedTriggers.begin(), passedTriggers.end(), [](const PassedTrigger& a, const PassedTrigger& b) {
        return std::tuple(a.fraction, a.own->id, a.trigger->id) < std::tuple(b.fraction, b.own->id, b.trigger->id);
    });
    for (auto& [fraction, own, trigger] : passedTriggers) {
        btBroadphasePair* pair =
            pairs.findPair(own->object.getBroadphaseHandle(), trigger->object.getBroadphaseHandle());
        TouchingPair& touch = pair ? touchOf(*pair) : addTouch(*own, *trigger);
        // No broadphase pair exists that could report the separation later, so the touch is marked
        // at once. It then ends in the next step and can be removed.
        if (!pair) touch.hasSeparated = true;
        if (!touch.isTouching && !touch.isReported) touch.passedInStep = stepCount;
    }
}

// A missing collider or one without a body counts as resting.
static bool isAtRest(const ColliderState* c) { return !c || !c->body || !c->body->isAwake(); }
static bool isAtRest(const TouchingPair& touch) { return isAtRest(touch.stateA) && isAtRest(touch.stateB); }

void Physics::Inside::scheduleReport(TouchingPair* touch) {
    // isDue mirrors membership in duePairs, so a touch is never listed twice.
    if (!std::exchange(touch->isDue, true)) duePairs.push_back(touch);
}

void Physics::Inside::report() {
    for (TouchingPair* touch : std::exchange(pairs.separated, {})) scheduleReport(touch);
    for (BodyState* body : activeBodies) // the touches of moving bodies may have begun or ended
        if (body->isAwake())
            for (ColliderState* c : body->colliders)
                for (TouchingPair* touch : c->touches) scheduleReport(touch);
    bool isNested = notifyDepth > 0; // a listener has started another step
    // The outer report() is still walking duePairs by index, so a nested one may neither reorder
    // nor remove entries.
    if (!isNested)
        std::sort(duePairs.begin(), duePairs.end(),
                  [](TouchingPair* a, TouchingPair* b) { return a->order < b->order; });
    // Listeners can append pairs during the loop, so the size is read anew each time and no
    // iterator is held.
    for (size_t i = 0; i < duePairs.size(); ++i) report(*duePairs[i]);
    if (!isNested) dropFinishedTouches();
}

void Physics::Inside::report(TouchingPair& touch) {
    // A fast ball can hit a wall and get away from it within one step. Its touch ends in the next one.
    bool hasBounced = touch.isTouching && !touch.isReported && touch.seenInStep == stepCount;
    // Comes before hasSeparated, because a passed trigger can have both. Stamped in step 7, it
    // begins there; in step 8 the stamp no longer matches and the touch ends.
    if (touch.passedInStep == stepCount) touch.isTouching = true;
    else if (touch.hasSeparated) touch.isTouching = hasBounced;
    else if (touch.seenInStep != stepCount &&
             !(touch.a && touch.b && isAtRest(touch) && collide(*touch.stateA, *touch.stateB)))
        touch.isTouching = false; // the shapes have separated; sleeping bodies keep their touches
    bool began = touch.isTouching && !touch.isReported, ended = !touch.isTouching && touch.isReported;
    // Set before notify, so that a nested report doesn't announce the same change again and
    // endTouches can withdraw it while listeners are being called.
    touch.isReported = touch.isTouching;
    // A pair gets at most one kind of callback per report. TriggerStay goes on while both sides
    // rest, ContactStay does not.
    if (began) notify(touch, touch.isTrigger ? Callbacks::Trigger : Callbacks::Contact);
    else if (ended) notify(touch, touch.isTrigger ? Callbacks::Trigger : Callbacks::Contact, true);
    else if (touch.isTouching && touch.isTrigger) notify(touch, Callbacks::TriggerStay);
    else if (touch.isTouching && !isAtRest(touch)) notify(touch, Callbacks::ContactStay);
}

// Removes finished and resting pairs from the list: a full room has thousands that have nothing to report.
void Physics::Inside::dropFinishedTouches() {
    // Listeners may have separated further pairs during the report.
    for (TouchingPair* touch : std::exchange(pairs.separated, {})) scheduleReport(touch);
    std::erase_if(duePairs, [this](TouchingPair* touch) {
        bool isOver = touch->hasSeparated && !touch->isReported;
        // Triggers stay listed for TriggerStay, and separated pairs until their end is reported. A
        // resting contact leaves only this list; report() schedules it again once one of its
        // bodies is awake.
        if (!isOver && (touch->isTrigger || touch->hasSeparated || !isAtRest(*touch))) return false;
        touch->isDue = false;
        if (!isOver) return true;
        for (ColliderState* c : {touch->stateA, touch->stateB})
            if (c) std::erase(c->touches, touch);
        // The last touch takes over the freed place. Its index is corrected before the swap, and
        // pop_back then destroys the finished touch.
        touches.back()->index = touch->index;
        std::swap(touches[touch->index], touches.back());
        touches.pop_back();
        return true;
    });
}

// Calls the listeners on both sides: components on the collider's object and on its body's object.
void Physics::Inside::notify(TouchingPair& touch, Callbacks what, bool end) {
    if (world.isQuitting()) return;
    // A listener may end a touch while its beginning is being reported. The remaining listeners then get neither the
    // beginning nor the end.
    bool begins = !end && (what == Callbacks::Contact || what == Callbacks::Trigger);
    std::vector<Ref<Component>> notified;
    const auto* notifiedBefore = touch.notifiedSoFar;
    // Restores the outer list and the depth on every way out, including the early return below.
    struct Round {
        TouchingPair& touch;
        const std::vector<Ref<Component>>* outer;
        int& depth;
        ~Round() { touch.notifiedSoFar = outer, --depth; }
    } round{touch, notifiedBefore, ++notifyDepth};
    if (begins) touch.notifiedSoFar = &notified;
    for (bool first : {true, false}) {
        Collider *own = first ? touch.a.get() : touch.b.get(), *other = first ? touch.b.get() : touch.a.get();
        // A callback on the first side may have destroyed either collider, so this is checked
        // again for the second.
        if (!own || !other) return;
        if (!(callbacksOf(first ? *touch.stateA : *touch.stateB) & uint32_t(what))) continue;
        Contact contact;
        if (!touch.isTrigger) {
            contact.ownCollider = own;
            contact.collider = other;
            contact.body = other->body();
            contact.object = contact.body ? contact.body->object() : other->object();
            // The touch stores values as side a sees them. If a received 5 upwards, b is told 5
            // downwards; velocity and normals turn likewise.
            contact.impulse = first ? touch.impulse : -touch.impulse;
            contact.relativeVelocity = first ? touch.relativeVelocity : -touch.relativeVelocity;
            contact.points = touch.points;
            if (!first)
                for (ContactPoint& point : contact.points) {
                    point.normal = -point.normal;
                    std::swap(point.collider, point.otherCollider);
                }
        }
        // Collected before the first call, since a listener may add or remove components. The
        // entry of a destroyed one becomes null and is skipped.
        std::vector<Ref<Component>> listeners;
        auto gather = [&](SceneObject& object) {
            for (Component* c : object.components())
                if (c->overrides(what)) listeners.push_back(c);
        };
        gather(own->object());
        if (Body* body = own->body(); body && &body->object() != &own->object()) gather(body->object());
        Ref<Collider> otherRef = other; // becomes null if a listener destroys it
        for (auto& listener : listeners) {
            if (!listener || !otherRef || (begins && !touch.isReported)) continue;
            // An end raised during the beginning reaches only those already told of the beginning.
            if (end && notifiedBefore &&
                std::find(notifiedBefore->begin(), notifiedBefore->end(), listener) == notifiedBefore->end())
                continue;
            // Entered before the call, so a listener that ends the touch itself still gets the
            // end.
            if (begins) notified.push_back(listener);
            guarded("a contact or trigger callback", [&] {
                switch (what) {
                case Callbacks::Contact:
                    end ? listener->onContactEnd(contact) : listener->onContactBegin(contact);
                    break;
                case Callbacks::ContactStay: listener->onContactStay(contact); break;
                case Callbacks::Trigger:
                    end ? listener->onTriggerExit(*other) : listener->onTriggerEnter(*other);
                    break;
                default: listener->onTriggerStay(*other);
                }
            });
        }
    }
}

// Reports the end of all touches at once when a collider is disabled or destroyed, while both sides still exist.
void Physics::Inside::endTouches(ColliderState& c) {
    // Walks a copy, because callbacks can change the collider's list.
    for (TouchingPair* touch : std::vector(c.touches)) {
        touch->isTouching = false;
        // Cleared before notify, so the end is reported once and a beginning still under way
        // stops.
        if (std::exchange(touch->isReported, false))
            notify(*touch, touch->isTrigger ? Callbacks::Trigger : Callbacks::Contact, true);
    }
}

}
