#include "game/player/head_collision.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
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
    bool touching = counts && std::any_of(collisions.begin(), collisions.end(), [](auto& c) { return c && c->isActive(); });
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

void HeadCollisionMove::onContactStay(const Contact& contact) {
    if (!CollisionEnabled || !cameraRig || !centerEyeAnchor || !contact.collider) return;
    if (OnlyCollideAgainstWorld && contact.collider->object().tag() != worldTag) return;
    Vector3 ball = object().position(), eye = centerEyeAnchor->position(), rig = cameraRig->position();
    cameraRig->setPosition({rig.x + ball.x - eye.x, rig.y, rig.z + ball.z - eye.z});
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
    if (length(way) > 0.5f) { // teleported, or the player stepped right through
        object().setPosition(head->position());
        way = Vector3(0);
    }
    body->setVelocity(way / world().clock.step);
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
