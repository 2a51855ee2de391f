#include "game/player/head_collision.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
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
           contact.object->get<Joint>() || contact.object->get<CharacterCapsule>();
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

void HeadCollisionFade::onAfterFrame() {
    bool counts = !CheckOnlyIfHMDActive || InputBridge::Instance().HMDActive;
    bool touching =
        counts && std::any_of(collisions.begin(), collisions.end(), [](auto& c) { return c && c->isActive(); });
    FadeDistance = touching && DistanceTransform ? distance(object().position(), DistanceTransform->position()) : 0;
    if (!fader) return;
    float step = world().clock.frameTime * FadeSpeed;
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

void HeadCollisionMove::pushBack() {
    if (!cameraRig || !centerEyeAnchor) return;
    Vector3 ball = object().position(), eye = centerEyeAnchor->position(), rig = cameraRig->position();
    cameraRig->setPosition({rig.x + ball.x - eye.x, rig.y, rig.z + ball.z - eye.z});
}

void HeadCollisionMove::onContactStay(const Contact& contact) {
    if (CollisionEnabled && isWall(contact.collider)) pushBack();
}

// Furniture stops the ball but not the head, so the player could lean over it and look through the wall behind. Moves
// the view back from the wall.
void HeadCollisionMove::onStep() {
    if (!CollisionEnabled || !OnlyCollideAgainstWorld || !centerEyeAnchor) return;
    Vector3 ball = object().position(), offset = centerEyeAnchor->position() - ball;
    constexpr float near = 0.1f;                             // metres between the eyes and a wall
    if (length(offset) < near || length(offset) > 2) return; // farther away: the player was moved elsewhere
    Hit hits[16];
    size_t count = physics().rayAll(ball, offset, hits, length(offset) + near, allLayers, Triggers::Ignore);
    if (std::any_of(hits, hits + count, [this](const Hit& hit) { return isWall(hit.collider); })) pushBack();
}

bool HeadCollisionMove::isWallBetween(const Vector3& from, const Vector3& to) const {
    Hit hits[16];
    size_t count = physics().rayAll(from, to - from, hits, distance(from, to), allLayers, Triggers::Ignore);
    return std::any_of(hits, hits + count, [this](const Hit& hit) { return isWall(hit.collider); });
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
    Ref<Collider> found[32];
    size_t count = physics().overlapSphere(position, 0.08f, found, allLayers, Triggers::Ignore);
    return std::none_of(found, found + count, [&](const Ref<Collider>& one) {
        bool isLoose = one->body() && !one->body()->isKinematic();
        return one != own && !isLoose && !(own && own->ignores(*one)) && !one->object().get<CharacterCapsule>();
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
