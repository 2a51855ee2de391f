/*
 * Feeds a hand's `GrabbablesInTrigger` with distant items, and turns a knob's position into a
 * percentage. In trigger mode, enter and exit events add and remove items; in the ray modes, a
 * cast each frame does so and `lastColliderHit` remembers its one current target. Without a
 * `ParentGrabber`, nothing is added or removed.
 */
#include "game/mechanisms/remote_grabber.h"

#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void RemoteGrabber::onStart() {
    if (PhysicsCheckType != RemoteGrabType::Trigger) return;
    if (!object().get<Collider>())
        logWarning(
            "RemoteGrabber is in 'Trigger' mode but its object has no trigger collider. You may need to add a collider, or switch "
            "to a different physics check type.");
    // Registers with the hand only when the trigger's items need a ray as well.
    if (!TriggerRequiresRaycast || !ParentGrabber) return;
    ParentGrabber->remoteGrabber = this;
    ParentGrabber->RaycastRemoteGrabbables = true;
}

// --- ray

void RemoteGrabber::onFrame() {
    if (PhysicsCheckType == RemoteGrabType::Trigger) return;
    Vector3 from = object().position(), ahead = object().forward();
    Hit hit = PhysicsCheckType == RemoteGrabType::Raycast
                  ? physics().ray(from, ahead, RaycastLength, RemoteGrabLayers)
                  : physics().sphereCast(from, SphereCastRadius, ahead, SphereCastLength);
    if (hit) ObjectHit(*hit.collider);
    else RemovePreviousHitObject();
}

void RemoteGrabber::ObjectHit(Collider& colliderHit) {
    if (!ParentGrabber) return;
    // The old target must leave the hand's list before the new one replaces the only record of it.
    if (lastColliderHit != colliderHit) RemovePreviousHitObject();
    lastColliderHit = colliderHit;
    if (Grabbable* item = grabbableOf(colliderHit)) ParentGrabber->AddValidRemoteGrabbable(&colliderHit, item);
}

void RemoteGrabber::RemovePreviousHitObject() {
    // Clears the record first, so a repeated call finds nothing to remove.
    Ref<Collider> last = std::exchange(lastColliderHit, nullptr);
    Grabbable* item = last ? grabbableOf(*last) : nullptr;
    if (item && ParentGrabber) ParentGrabber->RemoveValidRemoteGrabbable(last, item);
}

// No further frame would notice that the ray has left its target.
void RemoteGrabber::onDisable() { RemovePreviousHitObject(); }

// --- trigger

void RemoteGrabber::onTriggerEnter(Collider& collider) {
    constexpr int ignoreRaycast = 2; // number of the layer
    if (!ParentGrabber || PhysicsCheckType != RemoteGrabType::Trigger || collider.object().layer() == ignoreRaycast)
        return;
    if (Grabbable* item = grabbableOf(collider)) ParentGrabber->AddValidRemoteGrabbable(&collider, item);
}

void RemoteGrabber::onTriggerExit(Collider& collider) {
    if (!ParentGrabber || PhysicsCheckType != RemoteGrabType::Trigger) return;
    if (Grabbable* item = grabbableOf(collider)) ParentGrabber->RemoveValidRemoteGrabbable(&collider, item);
}

// --- slider

void Slider::onStart() {
    if (auto* joint = object().get<ConfigurableJoint>()) {
        // A joint's limit counts to both sides of its centre: 0.1 gives a range from -0.1 to 0.1,
        // which is 0.2 long.
        slideRangeHigh = joint->linearLimit.limit;
        slideRangeLow = -slideRangeHigh;
    }
    slideRange = slideRangeHigh - slideRangeLow;
}

void Slider::onFrame() {
    constexpr float rest = 0.001f; // metres from the lower stop that still count as 0 percent
    // With a joint limit of 0.1, x = 0 gives 0.099 / 0.2 = 49.5, rounded up to 50; x = -0.1 gives
    // a negative offset and so 0.
    float offset = object().localPosition().x - rest + slideRangeHigh;
    slidePercentage = slideRange > 0 ? clamp(std::ceil(offset / slideRange * 100), 0, 100) : 0;
    // Stores the new value and compares it with the old one, so listeners hear only of changes.
    if (std::exchange(lastSliderPercentage, slidePercentage) != slidePercentage) OnSliderChange(slidePercentage);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::RemoteGrabber::RemoteGrabType, Trigger, Raycast, Spherecast);
DESCRIBE(Hestan::RemoteGrabber, Component) {
    FIELDS(PhysicsCheckType, TriggerRequiresRaycast, RaycastLength, SphereCastLength, SphereCastRadius,
           RemoteGrabLayers, ParentGrabber, ShowGizmos);
}
DESCRIBE(Hestan::Slider, Component) {
    EVENTS(onSliderChange);
    FIELDS(slideRangeLow, slideRangeHigh);
    PROPERTIES(SlidePercentage);
}
