#include "engine/physics/inside.h"

#include <utility>

namespace engine {

// True if the body lies on another surface, over whose plane the other collider of this contact doesn't rise.
static bool isCovered(const BodyState& body, const ContactManifold& contact, const btManifoldPoint& point,
                      const ContactManifold& ground) {
    constexpr btScalar maxStep = 0.001f, maxDepth = 0.006f; // metres
    bool isA = contact.a->body == &body, isGroundA = ground.a->body == &body;
    for (int i = 0; i < ground.manifold->getNumContacts(); ++i) {
        const btManifoldPoint& support = ground.manifold->getContactPoint(i);
        btVector3 up = support.m_normalWorldOnB * (isGroundA ? 1 : -1);
        btScalar alignment = up.dot(point.m_normalWorldOnB) * (isA ? 1 : -1), depth = -support.getDistance();
        // Two contacts with nearly the same normal bear the body together, but a rolling ball only nears the next edge.
        if (depth < maxDepth && alignment < (point.getDistance() > 0 ? 0.9999f : 0.99f) &&
            exitDistance(isA ? *contact.a : *contact.b, isA ? *contact.b : *contact.a, up) <=
                std::max(depth, btScalar(0)) + maxStep)
            return true;
    }
    return false;
}

// True for a contact that may stop the sliding or rolling `own`. Links of a rope and limbs never lie flush with others.
static bool mayTrip(const ColliderState& own, const ColliderState& other) {
    return isSimulated(own.body) && (own.body->joints.empty() || !isSimulated(other.body));
}

static bool isApproaching(const ContactManifold& contact, const btManifoldPoint& point) {
    constexpr btScalar slow = 0.01f; // metres per second
    btVector3 speed =
        velocityAt(*contact.a, point.getPositionWorldOnA()) - velocityAt(*contact.b, point.getPositionWorldOnB());
    return speed.dot(point.m_normalWorldOnB) < -slow;
}

// Where two flush boxes meet, their edges are covered, but the contacts between an object and one of them can't tell.
// Without this, everything that slides or rolls over a row of boxes would trip over the next edge.
void Physics::Inside::ignoreSeams() {
    bool hasSeveral = false;
    for (ContactManifold& one : manifolds)
        for (bool isB : {false, true})
            if (const ColliderState& own = isB ? *one.b : *one.a; mayTrip(own, isB ? *one.a : *one.b))
                hasSeveral |= (one.nextOfBody[isB] = std::exchange(own.body->contacts, &one)) != nullptr;
    if (!hasSeveral) return;
    auto isIgnored = [](const ContactManifold& one, const btManifoldPoint& point, bool isB) {
        const ColliderState &own = isB ? *one.b : *one.a, &other = isB ? *one.a : *one.b;
        if (!mayTrip(own, other) || other.kind == ColliderState::Kind::Mesh) return false; // ignores its own edges
        for (ContactManifold* ground = own.body->contacts; ground;
             ground = ground->nextOfBody[ground->b->body == own.body])
            if (ground != &one && isCovered(*own.body, one, point, *ground)) return true;
        return false;
    };
    for (ContactManifold& one : manifolds) {
        // Most contact points of a pair share their normal, and so the result, which takes long to find.
        btVector3 normal(0, 0, 0);
        bool overlaps = false, ignores = false;
        for (int i = one.manifold->getNumContacts(); i-- > 0;) {
            const btManifoldPoint& point = one.manifold->getContactPoint(i);
            if (!isApproaching(one, point)) continue;
            if (!(point.m_normalWorldOnB == normal) || (point.getDistance() <= 0) != overlaps) {
                normal = point.m_normalWorldOnB;
                overlaps = point.getDistance() <= 0;
                ignores = isIgnored(one, point, false) || isIgnored(one, point, true);
            }
            if (ignores) one.manifold->removeContactPoint(i);
        }
    }
    std::erase_if(manifolds, [](const ContactManifold& one) { return !one.manifold->getNumContacts(); });
}

}
