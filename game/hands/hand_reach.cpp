#include "game/hands/hand_reach.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "engine/physics/selective_queries.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/in_hands.h"
#include "game/grab/sweep.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan {

void moveHeldItem(const Grabber* grabber, const Vector3& offset) {
    Grabbable* held = grabber ? grabber->HeldGrabbable.get() : nullptr;
    bool isOurs = held && held->GetPrimaryGrabber() == grabber && held->updateGrabbable;
    if (isOurs && held->GrabPhysics == GrabPhysics::None)
        return; // otherwise a patient held by the hips would be moved along
    bool isCarried = isOurs && (held->LinkType() == RopeLinkType::None ? held->CanBeMoved()
                                                                       : held->LinkType() == RopeLinkType::BeFollowed);
    Body* body = isCarried ? held->object().inParents<Body>() : nullptr; // for a handle, the body of the whole item
    if (!body) return;
    Vector3 position =
        body->object().position() + held->grabTransform().position() + offset - held->object().position();
    body->object().setPosition(position);
    // Replaces any other movement in this step. In a pause there is no step; the movement would take place when the
    // game continues, even if the item has been released and put elsewhere.
    if (body->world().clock.frameTime > 0) body->moveTo(position);
}

void moveOutOfWall(HandPhysics& hand) {
    SceneObject *player = hand.world().findByTag("Player"), &object = hand.object();
    auto* capsule = player ? player->inChildren<CharacterCapsule>(true) : nullptr;
    if (!capsule) return;
    Vector3 trunk = capsule->object().toWorld(capsule->center()), position = object.position();
    Body* held = hand.HoldingObject() ? hand.ThisGrabber->HeldGrabbable->object().inParents<Body>() : nullptr;
    Vector3 center = held && held->object().isBelow(object) ? held->worldCenterOfMass() : position;
    auto isBehindWall = [&](const Vector3& point) {
        Vector3 from(trunk.x, point.y, trunk.z);
        return bool(nearestHit(from, point, defaultLayers, [](Collider& c) { return !c.body(); }));
    };
    if (!isBehindWall(position) && !isBehindWall(center)) return;
    object.setPosition(position + Vector3(trunk.x, center.y, trunk.z) - center);
    object.setPosition(sweptPosition(object, position));
}

bool returnToController(HandPhysics& hand) {
    Camera* eyes = Camera::main();
    if (!eyes || !hand.AttachTo) return false;
    constexpr float clearance = 0.05f; // metres around the palm
    Vector3 from = eyes->object().position(), target = hand.AttachTo->position();
    auto isInTheWay = [](Collider& c) { return !isInHands(c) && !c.object().inParents<CharacterCapsule>(); };
    if (nearestHit(from, target, defaultLayers, isInTheWay) ||
        isAnyInSphere(target, clearance, defaultLayers, isInTheWay))
        return false;
    hand.object().setPosition(target);
    moveHeldItem(hand.ThisGrabber, Vector3(0));
    return true;
}

}
