#include "game/player/head_collision.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/physics.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"

using namespace engine;

namespace Hestan {

void HeadCollisionFade::onStart() {
    if (Camera* camera = Camera::main()) fader = camera->object().get<ScreenFader>();
}

// What a player holds, hangs about him or is himself.
bool HeadCollisionFade::isHarmless(const Contact& contact) const {
    if (!contact.object) return false;
    auto* item = contact.object->get<Grabbable>();
    return (IgnoreHeldGrabbables && item && item->BeingHeld) || contact.collider->object().get<Joint>() ||
           contact.object->get<Joint>() || contact.object->get<CharacterCapsule>();
}
void HeadCollisionFade::onContactBegin(const Contact& contact) {
    if (!contact.collider) return;
    if (isHarmless(contact)) {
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
    fader->SetSceneAlpha(currentFade, true); // at once: a fade towards it would come too late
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
// A cupboard holds the ball back, but not the eye, which would see the next room through the wall behind it.
void HeadCollisionMove::onStep() {
    if (!CollisionEnabled || !OnlyCollideAgainstWorld || !centerEyeAnchor) return;
    Vector3 ball = object().position(), way = centerEyeAnchor->position() - ball;
    constexpr float near = 0.1f;                       // metres that the view needs before it
    if (length(way) < near || length(way) > 2) return; // the player was taken elsewhere
    Hit hits[16];
    size_t count = physics().rayAll(ball, way, hits, length(way) + near, allLayers, Triggers::Ignore);
    if (std::any_of(hits, hits + count, [this](const Hit& hit) { return isWall(hit.collider); })) pushBack();
}

void HeadFollower::onStart() { // what moves the player must not carry it through a wall
    object().survivesScenes = object().root().survivesScenes;
    object().setParent(nullptr);
    if (head) object().setPosition(head->position());
}
void HeadFollower::onStep() {
    auto* body = object().get<Body>();
    if (!head) return object().destroy();
    if (!body) return;
    Vector3 way = head->position() - object().position();
    if (length(way) > 0.5f && isFree(head->position())) { // teleported, or the player stepped right through
        object().setPosition(head->position());
        way = Vector3(0);
    }
    body->setVelocity(clampLength(way, 0.5f) / world().clock.step);
}
// Or it would be put into the thing that the player looks into, and find it light there.
bool HeadFollower::isFree(const Vector3& place) const {
    auto* own = object().get<Collider>();
    Ref<Collider> found[32];
    size_t count = physics().overlapSphere(place, 0.08f, found, allLayers, Triggers::Ignore);
    return std::none_of(found, found + count, [&](const Ref<Collider>& one) {
        bool isLoose = one->body() && !one->body()->isKinematic();
        return one != own && !isLoose && !(own && own->ignores(*one)) && !one->object().get<CharacterCapsule>();
    });
}

}

using namespace Hestan;
DESCRIBE(Hestan::HeadCollisionFade, Component) {
    field<&Self::FadeDistance>("FadeDistance").isStored = false;
    field<&Self::FadeOutDistance>("FadeOutDistance");
    field<&Self::MinFade>("MinFade");
    field<&Self::MaxFade>("MaxFade");
    field<&Self::FadeSpeed>("FadeSpeed");
    field<&Self::CheckOnlyIfHMDActive>("CheckOnlyIfHMDActive");
    field<&Self::IgnoreHeldGrabbables>("IgnoreHeldGrabbables");
    field<&Self::DistanceTransform>("DistanceTransform");
}
DESCRIBE(Hestan::HeadCollisionMove, Component) {
    field<&Self::CollisionEnabled>("CollisionEnabled");
    field<&Self::OnlyCollideAgainstWorld>("OnlyCollideAgainstWorld");
    field<&Self::worldTag>("worldTag");
    field<&Self::cameraRig>("cameraRig");
    field<&Self::centerEyeAnchor>("centerEyeAnchor");
}
DESCRIBE(Hestan::HeadFollower, Component) { field<&Self::head>("head"); }
