#include "game/player/head_collision.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/selective_queries.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/player/player_controller.h"

using namespace engine;

namespace Hestan {

void HeadCollisionFade::onStart() {
    if (Camera* camera = Camera::main()) fader = camera->object().get<ScreenFader>();
}

// True for held items, for objects with a joint, such as worn ones, and for the player's own body.
bool HeadCollisionFade::isIgnored(const Contact& contact) const {
    if (!contact.object) return false;
    auto* item = contact.object->get<Grabbable>();
    return (IgnoreHeldGrabbables && item && item->BeingHeld) || contact.collider->object().get<Joint>() ||
           contact.object->get<Joint>() || contact.object->get<CharacterCapsule>() ||
           contact.object->get<HestanPlayerController>();
}

void HeadCollisionFade::onContactBegin(const Contact& contact) {
    if (!contact.collider) return;
    if (isIgnored(contact)) {
        if (contact.ownCollider) contact.ownCollider->ignore(*contact.collider);
        return;
    }
    if (std::find(collisions.begin(), collisions.end(), contact.collider) != collisions.end()) return;
    collisions.push_back(contact.collider);
    ++cols;
}

void HeadCollisionFade::onContactEnd(const Contact& contact) { cols -= int(std::erase(collisions, contact.collider)); }

// While the game is paused, the ball stays behind and still touches what the head has left.
bool HeadCollisionFade::isAtHead(const Collider& touched) const {
    if (world().clock.frameTime > 0 || !DistanceTransform) return true;
    constexpr float near = 0.05f; // metres; so close to an object, the view is also dark while the game runs
    Vector3 ball = object().position(), offset = DistanceTransform->position() - ball;
    return bool(
        nearestHit(ball, offset, length(offset) + near, allLayers, [&](Collider& c) { return &c == &touched; }));
}

void HeadCollisionFade::onAfterFrame() {
    bool counts = !CheckOnlyIfHMDActive || InputBridge::Instance().HMDActive;
    bool touching = counts && std::any_of(collisions.begin(), collisions.end(),
                                          [this](auto& c) { return c && c->isActive() && isAtHead(*c); });
    FadeDistance = touching && DistanceTransform ? distance(object().position(), DistanceTransform->position()) : 0;
    if (!fader) return;
    float step = world().clock.unscaledFrameTime * FadeSpeed;
    if (FadeDistance > FadeOutDistance) currentFade = clamp(currentFade + step, MinFade, MaxFade);
    else currentFade = std::max(currentFade - step, 0.0f);
    if (currentFade == lastFade) return;
    lastFade = currentFade;
    fader->SetSceneAlpha(currentFade, true); // immediately, because a gradual fade would come too late
}

void HeadCollisionFade::onDisable() {
    collisions.clear();
    cols = 0;
    if (std::exchange(lastFade, 0) > 0 && fader) fader->SetSceneAlpha(0, true);
    currentFade = 0;
}

bool HeadCollisionMove::isWall(const Collider* collider) const {
    return collider && (!OnlyCollideAgainstWorld || collider->object().tag() == worldTag);
}

// Moves the view horizontally away from a wall, by `depth` metres along its normal. Moving it to the ball would be too
// much, because furniture can hold the ball back far from the head.
void HeadCollisionMove::pushBack(const Vector3& normal, float depth) {
    if (depth > 0) cameraRig->setPosition(cameraRig->position() + Vector3(normal.x, 0, normal.z) * depth);
}

void HeadCollisionMove::onContactStay(const Contact& contact) {
    if (!CollisionEnabled || !cameraRig || !centerEyeAnchor || !isWall(contact.collider)) return;
    for (auto& point : contact.points)
        pushBack(point.normal, dot(object().position() - centerEyeAnchor->position(), point.normal));
}

// Keeps the view in front of walls. Furniture stops the ball but not the head, so the player could lean over it and
// look through the wall behind.
void HeadCollisionMove::keepBeforeWalls() {
    if (!CollisionEnabled || !OnlyCollideAgainstWorld || !cameraRig || !centerEyeAnchor) return;
    constexpr float near = 0.1f; // metres between the eyes and a wall
    Vector3 ball = object().position(), offset = centerEyeAnchor->position() - ball;
    if (length(offset) > 2) return; // the player was moved elsewhere
    size_t count = 0;
    if (length(offset) > near) { // otherwise the head is inside the ball, which has this radius
        Hit passed[16];
        count = physics().rayAll(ball, offset, passed, length(offset), allLayers, Triggers::Ignore);
        for (const Hit& hit : std::span(passed, count))
            if (isWall(hit.collider))
                pushBack(hit.normal, near - dot(centerEyeAnchor->position() - hit.point, hit.normal));
    }
    Ref<Collider> close[16];
    Vector3 eyes = centerEyeAnchor->position();
    count = physics().overlapSphere(eyes, near, close, allLayers, Triggers::Ignore);
    for (Collider* wall : std::span(close, count))
        if (isWall(wall)) {
            Vector3 away = eyes - wall->closestPoint(eyes);
            pushBack(normalized(away), near - length(away));
        }
}

// The head also moves while the game is paused, when there are no physics steps.
void HeadCollisionMove::onFrame() {
    if (world().clock.frameTime <= 0) keepBeforeWalls();
}

bool HeadCollisionMove::isWallBetween(const Vector3& from, const Vector3& to) const {
    return bool(nearestHit(from, to, allLayers, [this](Collider& c) { return isWall(&c); }));
}

void HeadFollower::onStart() { // detached, so that moving the player doesn't carry the ball through walls
    object().survivesScenes = object().root().survivesScenes;
    object().setParent(nullptr);
    if (head) object().setPosition(head->position());
}

void HeadFollower::onStep() {
    auto* body = object().get<Body>();
    if (!head) return object().destroy();
    if (!body) return;
    Vector3 offset = head->position() - object().position();
    if (length(offset) > 0.5f && isFree(head->position())) { // teleported, or the player walked through an obstacle
        object().setPosition(reachablePosition());
        offset = Vector3(0);
    }
    body->setVelocity(clampLength(offset, 0.5f) / world().clock.step);
}

// The head's position, or the one above the player's body if a wall is between them. The head can jump through a wall
// when the player recentres the view; from the body's side, `HeadCollisionMove` brings it back.
Vector3 HeadFollower::reachablePosition() const {
    Vector3 eyes = head->position();
    auto* player = head->inParents<HestanPlayerController>();
    auto* walls = object().get<HeadCollisionMove>();
    if (!player || !walls) return eyes;
    Vector3 feet = player->object().position(), aboveFeet(feet.x, eyes.y, feet.z);
    return walls->isWallBetween(aboveFeet, eyes) ? aboveFeet : eyes;
}

// True when no fixed object is at the position. A ball that is placed inside an object wouldn't darken the view.
bool HeadFollower::isFree(const Vector3& position) const {
    auto* own = object().get<Collider>();
    return !isAnyInSphere(position, 0.08f, allLayers, [&](Collider& one) {
        bool isLoose = one.body() && !one.body()->isKinematic();
        return &one != own && !isLoose && !(own && own->ignores(one)) && !one.object().get<CharacterCapsule>();
    });
}

}

using namespace Hestan;
DESCRIBE(Hestan::HeadCollisionFade, Component) {
    field<&Self::FadeDistance>("FadeDistance").isStored = false;
    FIELDS(FadeOutDistance, MinFade, MaxFade, FadeSpeed, CheckOnlyIfHMDActive, IgnoreHeldGrabbables, DistanceTransform);
}
DESCRIBE(Hestan::HeadCollisionMove, Component) {
    FIELDS(CollisionEnabled, OnlyCollideAgainstWorld, worldTag, cameraRig, centerEyeAnchor);
}
DESCRIBE(Hestan::HeadFollower, Component) { field<&Self::head>("head"); }
