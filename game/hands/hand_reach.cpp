#include "game/hands/hand_reach.h"

#include "engine/graphics/camera.h"
#include "engine/physics/character.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/grab/sweep.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan {

void bringAlong(const Grabber* grabber, const Vector3& way) {
    Grabbable* held = grabber ? grabber->HeldGrabbable.get() : nullptr;
    bool isOurs = held && held->GetPrimaryGrabber() == grabber && held->updateGrabbable;
    if (isOurs && held->GrabPhysics == GrabPhysics::None) return; // else a patient would come with his hips
    bool goesAlong = isOurs && (held->LinkType() == RopeLinkType::None ? held->CanBeMoved()
                                                                       : held->LinkType() == RopeLinkType::BeFollowed);
    Body* thing = goesAlong ? held->object().inParents<Body>() : nullptr; // a handle brings its whole thing
    if (!thing) return;
    Vector3 place = thing->object().position() + held->grabTransform().position() + way - held->object().position();
    thing->object().setPosition(place);
    thing->moveTo(place); // whatever it was to do in this step
}

void comeOutOfWall(HandPhysics& hand) {
    SceneObject *player = hand.world().findByTag("Player"), &object = hand.object();
    auto* body = player ? player->inChildren<CharacterCapsule>(true) : nullptr;
    if (!body) return;
    Vector3 trunk = body->object().toWorld(body->center()), place = object.position();
    Body* held = hand.HoldingObject() ? hand.ThisGrabber->HeldGrabbable->object().inParents<Body>() : nullptr;
    Vector3 middle = held && held->object().isBelow(object) ? held->worldCenterOfMass() : place;
    auto isBehindWall = [&](const Vector3& point) {
        Hit hits[16];
        Vector3 from(trunk.x, point.y, trunk.z);
        size_t count =
            physics().rayAll(from, point - from, hits, distance(from, point), defaultLayers, Triggers::Ignore);
        return std::any_of(hits, hits + count, [](const Hit& hit) { return !hit.body(); });
    };
    if (!isBehindWall(place) && !isBehindWall(middle)) return;
    object.setPosition(place + Vector3(trunk.x, middle.y, trunk.z) - middle);
    object.setPosition(sweptPlace(object, place));
}

static bool isOfPlayer(const Collider& part) {
    const SceneObject& object = part.object();
    auto* item = object.inParents<Grabbable>();
    return object.inParents<HandPhysics>() || object.inParents<CharacterCapsule>() || (item && item->BeingHeld);
}
bool comeRound(HandPhysics& hand) {
    Camera* eyes = Camera::main();
    if (!eyes || !hand.AttachTo) return false;
    constexpr float room = 0.05f; // metres around the palm
    Vector3 from = eyes->object().position(), there = hand.AttachTo->position();
    Hit hits[32];
    size_t count = physics().rayAll(from, there - from, hits, distance(from, there), defaultLayers, Triggers::Ignore);
    if (std::any_of(hits, hits + count, [](const Hit& hit) { return !isOfPlayer(*hit.collider); })) return false;
    Ref<Collider> near[32];
    count = physics().overlapSphere(there, room, near, defaultLayers, Triggers::Ignore);
    if (std::any_of(near, near + count, [](auto& part) { return part && !isOfPlayer(*part); })) return false;
    hand.object().setPosition(there);
    bringAlong(hand.ThisGrabber, Vector3(0));
    return true;
}

}
