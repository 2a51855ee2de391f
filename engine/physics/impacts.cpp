#include "engine/physics/inside.h"

#include <algorithm>
#include <cmath>

namespace engine {

namespace {
struct Impact { // between two touching bodies that can bounce
    size_t contact;
    int a, b; // indices in `IslandSolver::bodies`
    btVector3 normal;
    btScalar restitution, inverseMass;
    btScalar minApproach; // metres per second, for a bounce in this step
    btScalar expected;    // speed at which the bodies part if nothing else hits them
    btScalar target = 0, impulse = 0;
    bool hasHappened = false;
};
}

// An impact travels through a row of touching bodies from one to the next, so that only the last one flies off, as in
// Newton's cradle. The solver alone would let the whole row bounce like a single body. So this computes one impact
// after the other, without rotation, and adapts the speeds at which the bodies part.
void IslandSolver::passOnImpacts(const std::vector<ContactManifold*>& contacts) {
    std::vector<btVector3> speeds;
    for (const SolverBody& one : bodies) speeds.push_back(one.velocity.linear);
    auto approachOf = [&](const Impact& one) {
        return (speeds[size_t(one.b)] - speeds[size_t(one.a)]).dot(one.normal);
    };

    std::vector<Impact> impacts;
    for (size_t i = 0; i < contacts.size(); ++i) {
        const btPersistentManifold& manifold = *contacts[i]->manifold;
        float restitution = restitutionOf(*contacts[i]);
        if (restitution <= 0 || manifold.getNumContacts() == 0) continue;
        const btManifoldPoint* nearest = &manifold.getContactPoint(0);
        for (int k = 1; k < manifold.getNumContacts(); ++k)
            if (const btManifoldPoint& point = manifold.getContactPoint(k);
                point.getDistance() < nearest->getDistance())
                nearest = &point;
        const ContactBatch& batch = batches[size_t(contactLanes[i] / 4)];
        int a = batch.a[contactLanes[i] % 4], b = batch.b[contactLanes[i] % 4];
        const btVector3& normal = nearest->m_normalWorldOnB;
        btScalar inverseMass = normal.dot((bodies[size_t(a)].inverseMass + bodies[size_t(b)].inverseMass) * normal);
        if (inverseMass <= 0) continue;
        btScalar minApproach = std::max(btScalar(minBounceSpeed), nearest->getDistance() / btScalar(times.step));
        Impact& one = impacts.emplace_back(Impact{i, a, b, normal, restitution, inverseMass, minApproach, 0});
        if (btScalar approach = approachOf(one); approach > minApproach) one.expected = approach * restitution;
    }
    if (impacts.size() < 2) return;

    constexpr int maxRounds = 50; // a light body between two heavy ones is hit by turns
    for (int round = 0; round < maxRounds; ++round) {
        bool isAnyLeft = false;
        for (Impact& one : impacts) {
            btScalar approach = approachOf(one);
            one.impulse = 0;
            one.target = approach > one.minApproach ? approach * one.restitution : -1;
            if (one.target >= 0) isAnyLeft = one.hasHappened = true;
        }
        if (!isAnyLeft) break;
        for (int iteration = 0; iteration < 10; ++iteration) // for bodies that are hit by several at the same time
            for (Impact& one : impacts) {
                if (one.target < 0) continue;
                btScalar change = std::max((one.target + approachOf(one)) / one.inverseMass, -one.impulse);
                one.impulse += change;
                speeds[size_t(one.a)] += one.normal * change * bodies[size_t(one.a)].inverseMass;
                speeds[size_t(one.b)] -= one.normal * change * bodies[size_t(one.b)].inverseMass;
            }
    }

    for (const Impact& one : impacts) {
        float change = float(std::max(-approachOf(one), btScalar(0)) - one.expected);
        if (!one.hasHappened || std::abs(change) < 0.01f) continue;
        const ContactBatch& batch = batches[size_t(contactLanes[one.contact] / 4)];
        int lane = contactLanes[one.contact] % 4;
        for (int k = 0; k < contacts[one.contact]->manifold->getNumContacts(); ++k) {
            BatchPoint& point = points[batch.firstPoint + size_t(k)];
            float previous = point.bounce[lane], gap = std::max(float(point.source[lane]->getDistance()), 0.0f);
            point.bounce[lane] = std::max(previous + change, 0.0f);
            point.velocity.target[0][lane] += point.bounce[lane] - previous;
            if (previous == 0) point.velocity.target[0][lane] += gap / times.step; // it no longer only closes the gap
        }
    }
}

}
