#include "game/hands/hand_rest.h"

#include "engine/physics/selective_queries.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan {

bool holdsImmovableItem(const HandPhysics& hand) {
    Grabbable* held = hand.ThisGrabber ? hand.ThisGrabber->HeldGrabbable.get() : nullptr;
    return held && (!held->CanBeMoved() || held->GrabPhysics == GrabPhysics::None);
}

// True while colliders or an immovable item keep the hand from sinking into furniture.
static bool needsNoSupport(const HandPhysics& hand) {
    Grabber* grabber = hand.ThisGrabber;
    if (!grabber) return true;
    if (hand.HoldingObject()) return holdsImmovableItem(hand); // such an item holds the hand itself
    double since = hand.world().clock.time - grabber->LastDropTime;
    // After a release, the colliders support the hand only once they touch the table.
    bool canSupport = since > 0.6 && (since > 2 || !hand.collisions.empty());
    return grabber->LastDropTime <= 0 || canSupport;
}

// Returns how far a sphere has to rise to rest on the furniture below it. Surfaces above `top` don't count.
static float riseOfSphere(const Vector3& position, float radius, float top) {
    constexpr float margin = 0.05f, softness = 0.004f; // metres
    float start = top + margin + radius, sweepLength = start - position.y - softness, travelled = 0;
    for (int passed = 0; passed < 6 && travelled < sweepLength; ++passed) {
        Hit hit = sweepStatic({position.x, start - travelled, position.z}, radius, -up * (sweepLength - travelled));
        if (!hit) return 0;
        travelled += hit.distance;
        if (hit.normal.y > 0.9f && hit.point.y < top + 0.03f) return sweepLength - travelled;
        travelled += 0.001f; // continue past an edge
    }
    return 0;
}

static bool touchesOnlyFurniture(const HandPhysics& hand) {
    auto isMovable = [](auto& part) { return !part || part->object().template inParents<Body>(); };
    return !hand.collisions.empty() && std::none_of(hand.collisions.begin(), hand.collisions.end(), isMovable);
}

// Returns the largest rise that a finger or the palm needs after `displacement`.
static float riseOfHand(const HandPhysics& hand, const Pose& displacement) {
    float largest = 0, top = hand.object().position().y;
    for (auto& part : hand.handColliders) {
        auto test = [&](const Vector3& center, float radius) {
            largest = std::max(
                largest, riseOfSphere((displacement * Pose{part->object().toWorld(center)}).position, radius, top));
        };
        if (auto* finger = dynamic_cast<CapsuleCollider*>(part.get())) {
            Vector3 end{0};
            end[finger->direction()] = finger->height() / 2 - finger->radius();
            for (float side : {-1.0f, 1.0f}) test(finger->center() + end * side, finger->radius());
        } else if (auto* palm = dynamic_cast<BoxCollider*>(part.get())) {
            Vector3 size = palm->size();
            float radius = std::min({size.x, size.y, size.z}) / 2;
            for (float x : {-1.0f, 1.0f})
                for (float z : {-1.0f, 1.0f})
                    test(palm->center() + Vector3(x * (size.x / 2 - radius), 0, z * (size.z / 2 - radius)), radius);
        }
    }
    return largest;
}

float riseAboveFurniture(const HandPhysics& hand, const Pose& goal) {
    Grabbable* held = hand.ThisGrabber ? hand.ThisGrabber->HeldGrabbable.get() : nullptr;
    bool isSupported = needsNoSupport(hand);
    if (isSupported && (held || !touchesOnlyFurniture(hand))) return 0; // the hand may tilt to reach an item
    if (!isStaticNear(goal.position, 0.2f)) return 0;
    constexpr float reach = 0.01f, pressure = 0.004f; // metres; slight pressure keeps the contact with the table
    if (isSupported && riseOfHand(hand, {Vector3(0, -reach, 0)}) <= 0) return 0; // the hand touches a wall, not a table

    // Movement of the fingers until the hand is at `goal` and the held item is in the hand.
    Pose displacement = goal * hand.object().pose().inverse();
    if (held && hand.HandModelOffset && hand.HandModelOffset->isBelow(held->object()))
        displacement = displacement * held->grabTransform().pose() * held->object().pose().inverse();
    float rise = riseOfHand(hand, displacement);
    if (isSupported) return std::max(rise - pressure, 0.0f);
    // A hand that reaches down beside a table, with only some fingers above its edge, slips off the edge.
    constexpr float slip = 0.06f; // metres
    return rise > slip && riseOfSphere(goal.position, 0, hand.object().position().y) <= 0 ? 0 : rise;
}

}
