/*
 * Simulates a rope as a chain of small spheres connected by joints. `generate` lays the links
 * along the path; the first link hangs from this object at the distance `letOut`, the others
 * follow at `linkLength`. In each physics step `onStep` changes `letOut`, adds or removes links at
 * the object's end, and ties the first link again.
 */
#include "game/debug/rope.h"

#include "engine/physics/collider.h"
#include "engine/scene/world.h"

#include <algorithm>

using namespace engine;

float Rope::pathLength() const {
    float sum = 0;
    for (size_t i = 1; i < path.size(); ++i) sum += distance(path[i - 1], path[i]);
    return isLoop && path.size() > 1 ? sum + distance(path.back(), path.front()) : sum;
}

Vector3 Rope::pointAt(float at) const {
    // With segments of 3 and 4, a distance of 5 skips the first and lands halfway along the
    // second. A loop has one more segment, back to the first point.
    for (size_t i = 1; i < path.size() + isLoop; ++i) {
        const Vector3 &from = path[i - 1], &to = path[i % path.size()];
        float segment = distance(from, to);
        // Repeated points make a segment of length 0, which must not be divided by.
        if (at <= segment) return lerp(from, to, segment > 0 ? at / segment : 0);
        at -= segment;
    }
    return path.empty() ? Vector3(0) : isLoop ? path.front() : path.back();
}

float Rope::length() const { return links.empty() ? 0 : letOut + linkLength * float(links.size() - 1); }

Body& Rope::addLink(const Vector3& position) {
    // The link has no parent, so it moves freely and `onDestroy` has to remove it.
    SceneObject& object = world().create("RopeLink");
    object.setLayer(this->object().layer());
    object.setPosition(position);
    object.add<SphereCollider>().setRadius(linkRadius);
    auto& body = object.add<Body>();
    body.setMass(linkMass);
    body.setDamping(0.5f);
    return body;
}

// Keeps a link at this distance from another one, like a rod that can turn at both ends. If the joint only limited the
// distance, a heavy load would shake the light links to the sides until the rope stretched.
void Rope::tie(Body& link, Body* to, float distance) {
    Vector3 end = to ? to->object().position() : object().position();
    auto* joint = link.object().get<ConfigurableJoint>();
    if (!joint) {
        // Turns the link's up axis towards the other end, so that the anchor, `distance` along
        // that axis, starts in the right place.
        link.object().setRotation(fromTo(up, end - link.object().position()));
        joint = &link.object().add<ConfigurableJoint>();
    }
    joint->setAutomaticAnchor(false);
    joint->setConnectedBody(to);
    joint->setAnchor({0, distance, 0});
    // Without a connected body the anchor is a world position.
    joint->setConnectedAnchor(to ? Vector3(0) : end);
    joint->setMotions(JointMotion::Locked, JointMotion::Free);
}

void Rope::tieFirst() {
    Body* own = object().inParents<Body>();
    tie(*links.front(), own, letOut);
    // The rope may start away from the body's origin, so the anchor is moved there.
    if (own)
        links.front()->object().get<ConfigurableJoint>()->setConnectedAnchor(
            own->object().toLocal(object().position()));
}

void Rope::generate() {
    onDestroy();
    // A path of 2.6 with links of 0.5 gives 5 links.
    int count = std::max({1, minLinks, int(std::lround(pathLength() / linkLength))});
    if (canResize) count = std::min(count, std::max(1, maxLinks));
    for (int i = 1; i <= count; ++i) {
        Body& link = addLink(object().toWorld(pointAt(float(i) * linkLength)));
        if (i > 1) tie(link, links.back(), linkLength);
        links.push_back(link);
    }
    letOut = linkLength;
    speed = 0;
    tieFirst();
    if (isLoop) links.back()->setKinematic(true); // fixes the last link at the start of the loop
}

void Rope::onDestroy() {
    for (auto& link : links)
        if (link) link->object().destroyNow();
    links.clear();
}

void Rope::onStep() {
    // If a link was destroyed elsewhere, the rope is no longer updated until `generate` runs
    // again.
    if (links.empty() || std::any_of(links.begin(), links.end(), [](auto& link) { return !link; })) return;
    if (canResize) {
        float passed = world().clock.step;
        speed = moveTowards(speed, resizeSpeed, acceleration * passed);
        // The lower bound keeps strong damping from reversing the speed.
        if (resizeSpeed == 0) speed *= std::max(0.0f, 1 - damping * passed);
        letOut += speed * passed;
        // The total length stays the same: with links of 0.5, a `letOut` of 0.52 becomes a new
        // link plus 0.02.
        if (letOut > linkLength && int(links.size()) < maxLinks) {
            Body& link = addLink(object().position());
            tie(*links.front(), &link, linkLength);
            links.insert(links.begin(), link);
            letOut -= linkLength;
        } else if (letOut < 0 && int(links.size()) > std::max(1, minLinks)) {
            // The reverse: at -0.03 the first link goes, and the next one hangs at 0.47.
            links.front()->object().destroyNow();
            links.erase(links.begin());
            letOut += linkLength;
        }
        // Stops the rope when the number of links has reached its limit.
        letOut = clamp(letOut, 0, linkLength);
    }
    tieFirst(); // the object may have moved
}

DESCRIBE(Rope, Component) {
    FIELDS(path, isLoop, linkLength, linkRadius, linkMass, canResize, minLinks, maxLinks, resizeSpeed, acceleration,
           damping);
    readOnly<&Self::links>("links");
}
