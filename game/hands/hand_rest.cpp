#include "game/hands/hand_rest.h"

#include "engine/physics/fixed.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan {

static bool hasColliders(const HandPhysics& hand) {
    Grabber* grabber = hand.ThisGrabber;
    if (!grabber) return true;
    if (Grabbable* held = grabber->HeldGrabbable)
        return !held->CanBeMoved() || held->GrabPhysics == GrabPhysics::None; // or needs none
    double since = hand.world().clock.time - grabber->LastDropTime;
    bool isBack = since > 0.6 &&
                  (since > 2 || !hand.collisions.empty()); // they have to touch the table before they bear the hand
    return grabber->LastDropTime <= 0 || isBack;
}

// How far a ball of the hand's form has to rise to lie on the furniture below it. What is above `top` is nothing to lie
// on.
static float riseOfBall(const Vector3& place, float radius, float top) {
    constexpr float margin = 0.05f, softness = 0.004f; // metres
    float start = top + margin + radius, way = start - place.y - softness, gone = 0;
    for (int passed = 0; passed < 6 && gone < way; ++passed) {
        Hit hit = fixedInWay({place.x, start - gone, place.z}, radius, -up * (way - gone));
        if (!hit) return 0;
        gone += hit.distance;
        if (hit.normal.y > 0.9f && hit.point.y < top + 0.03f) return way - gone;
        gone += 0.001f; // on, past an edge
    }
    return 0;
}

static bool touchesFurnitureAlone(const HandPhysics& hand) {
    auto gives = [](auto& one) { return !one || one->object().template inParents<Body>(); };
    return !hand.collisions.empty() && std::none_of(hand.collisions.begin(), hand.collisions.end(), gives);
}

// Of its fingers and palm, moved by `way`.
static float riseOfHand(const HandPhysics& hand, const Pose& way) {
    float most = 0, top = hand.object().position().y;
    for (auto& part : hand.handColliders) {
        auto look = [&](const Vector3& middle, float radius) {
            most = std::max(most, riseOfBall((way * Pose{part->object().toWorld(middle)}).position, radius, top));
        };
        if (auto* finger = dynamic_cast<CapsuleCollider*>(part.get())) {
            Vector3 end{0};
            end[finger->direction()] = finger->height() / 2 - finger->radius();
            for (float side : {-1.0f, 1.0f}) look(finger->center() + end * side, finger->radius());
        } else if (auto* palm = dynamic_cast<BoxCollider*>(part.get())) {
            Vector3 size = palm->size();
            float radius = std::min({size.x, size.y, size.z}) / 2;
            for (float x : {-1.0f, 1.0f})
                for (float z : {-1.0f, 1.0f})
                    look(palm->center() + Vector3(x * (size.x / 2 - radius), 0, z * (size.z / 2 - radius)), radius);
        }
    }
    return most;
}

float riseOf(const HandPhysics& hand, const Pose& goal) {
    Grabbable* held = hand.ThisGrabber ? hand.ThisGrabber->HeldGrabbable.get() : nullptr;
    bool isBorne = hasColliders(hand);
    if (isBorne && (held || !touchesFurnitureAlone(hand))) return 0; // a thing to take is worth bending for
    if (!isFixedNear(goal.position, 0.2f)) return 0;
    constexpr float reach = 0.01f, pressure = 0.004f; // metres; it is pressed on the table, so that their touch lasts
    if (isBorne && riseOfHand(hand, {Vector3(0, -reach, 0)}) <= 0) return 0; // it leans against a wall

    // The fingers as they are once the hand is there, and the thing in it.
    Pose way = goal * hand.object().pose().inverse();
    if (held && hand.HandModelOffset && hand.HandModelOffset->isBelow(held->object()))
        way = way * held->grabTransform().pose() * held->object().pose().inverse();
    float rise = riseOfHand(hand, way);
    return isBorne ? std::max(rise - pressure, 0.0f) : rise;
}

}
