#include "engine/physics/inside.h"

#include <utility>

namespace engine {

// Returns the moving body of a contact with a static or kinematic collider, null for other contacts.
static BodyState* groundedBody(const ContactManifold& one) {
    auto moves = [](const ColliderState* c) { return c->body && c->body->isDynamic() && !c->body->isAsleep; };
    bool isA = moves(one.a);
    return isA == moves(one.b) ? nullptr : (isA ? one.a : one.b)->body;
}

// True if the body lies on another surface, over whose plane the collider of this contact doesn't rise.
static bool isCovered(const ContactManifold& contact, const btManifoldPoint& point, const ContactManifold& ground) {
    constexpr btScalar maxStep = 0.001f, maxDepth = 0.006f; // metres
    const BodyState* body = groundedBody(contact);
    bool isA = contact.a->body == body, isGroundA = ground.a->body == body;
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

// Where two flush boxes meet, their edges are covered, but the contacts between an object and one of them can't tell.
// Without this, everything that slides or rolls over a row of boxes would trip over the next edge.
void Physics::Inside::ignoreSeams() {
    bool hasSeveral = false;
    for (ContactManifold& one : manifolds)
        if (BodyState* body = groundedBody(one))
            hasSeveral |= (one.nextOnGround = std::exchange(body->groundContacts, &one)) != nullptr;
    if (!hasSeveral) return;
    for (ContactManifold& one : manifolds) {
        BodyState* body = groundedBody(one);
        if (!body || (body->groundContacts == &one && !one.nextOnGround)) continue;
        if ((one.a->body == body ? one.b : one.a)->kind == ColliderState::Kind::Mesh) continue; // ignores its own edges
        for (int i = one.manifold->getNumContacts(); i-- > 0;)
            for (ContactManifold* ground = body->groundContacts; ground; ground = ground->nextOnGround)
                if (ground != &one && isCovered(one, one.manifold->getContactPoint(i), *ground)) {
                    one.manifold->removeContactPoint(i);
                    break;
                }
    }
    std::erase_if(manifolds, [](const ContactManifold& one) { return !one.manifold->getNumContacts(); });
}

}
