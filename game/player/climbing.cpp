#include "game/player/climbing.h"

#include "engine/input/input.h"
#include "engine/physics/selective_queries.h"
#include "game/controls/player_movement.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/grab/in_hands.h"
#include "game/player/player_gravity.h"
#include "game/player/smooth_locomotion.h"
#include "game/player/tracked_pose.h"

using namespace engine;

namespace Hestan {

// Holds, the player's hands and held items are no floor or ceiling.
static const auto isSolid = [](Collider& c) { return !c.object().get<Climbable>() && !isInHands(c); };

void Climbable::onStart() {
    SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
    GrabPhysics = Hestan::GrabPhysics::FixedJoint;
    CanBeSnappedToSnapZone = false;
    TwoHandedDropBehavior = TwoHandedDropMechanic::None;
    if (BreakDistance == 1) BreakDistance = 0;
    if (rigid && rigid->isKinematic()) rigid = nullptr; // moves on as before, for example with an elevator
    findPlayer();
}

void Climbable::findPlayer() {
    if (playerClimbing) return;
    if (Component* player = GetHestanPlayerController()) playerClimbing = player->object().inChildren<PlayerClimbing>();
}

void Climbable::GrabItem(Grabber& grabbedBy, bool forceEnableGrabTrans, GrabPoint* specifiedPoint) {
    findPlayer(); // the player may have been created after the ladder
    if (playerClimbing) playerClimbing->AddClimber(this, &grabbedBy);
    Grabbable::GrabItem(grabbedBy, forceEnableGrabTrans, specifiedPoint);
}

void Climbable::DropItem(Grabber* droppedBy, bool resetVelocity, bool resetParent, bool switchHand) {
    if (droppedBy && playerClimbing) playerClimbing->RemoveClimber(droppedBy);
    Grabbable::DropItem(droppedBy, resetVelocity, resetParent, switchHand);
}

// --- grips

void PlayerClimbing::onStart() {
    characterController = object().inChildren<CharacterCapsule>();
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    playerGravity = object().inChildren<PlayerGravity>(true);
    playerRigid = object().get<Body>();
    PlayerMovement::beforeTeleport->add(*this, &PlayerClimbing::releaseAll);
    PlayerMovement::beforeTurn->add(*this, &PlayerClimbing::beginTurn);
    PlayerMovement::afterTurn->add(*this, &PlayerClimbing::endTurn);
}

void PlayerClimbing::AddClimber(Climbable* climbable, Grabber* grabber) {
    if (!climbable || !grabber || std::find(climbers.begin(), climbers.end(), grabber) != climbers.end()) return;
    if (!grabber->DummyTransform) {
        grabber->DummyTransform = world().create("DummyTransform", &grabber->object());
        grabber->DummyTransform->setLocalPose(Vector3(0), noRotation);
    }
    grabber->DummyTransform->setParent(&climbable->object());
    grabber->PreviousPosition = grabber->DummyTransform->position();
    // The hand's way to the hold doesn't pull the body.
    bool right = grabber->HandSide == ControllerHand::Right;
    if (SceneObject* controller = right ? RightControllerTransform : LeftControllerTransform)
        (right ? previousRightControllerPosition : previousLeftControllerPosition) = controller->position();
    climbers.push_back(grabber);
    lastHold = climbable;
    pushed = 0;
    if (characterController) pulledFrom = characterController->object().position().y;
}

void PlayerClimbing::RemoveClimber(Grabber* grabber) {
    if (std::erase(climbers, grabber) == 0 || !grabber || !grabber->DummyTransform) return;
    grabber->DummyTransform->setParent(&grabber->object());
    grabber->DummyTransform->setLocalPosition(Vector3(0));
}

bool PlayerClimbing::GrippingAtLeastOneClimbable() {
    for (auto& grabber : climbers) {
        if (!isGripping(grabber)) continue;
        if (loggedClimber != grabber) logInfo("Gripping Climber : {0}", grabber->object().name());
        loggedClimber = grabber;
        return true;
    }
    climbers.clear();
    loggedClimber = nullptr;
    return !landing.empty();
}

// Standing on a rung ends when the player walks away from the ladder or jumps, or when the ladder moves away.
bool PlayerClimbing::isOnRung() {
    constexpr float away = 0.05f, height = 0.02f, lean = 0.45f; // metres; players with a headset lean aside
    if (!rung || !landing.empty() || !characterController) return false;
    auto level = [](const Vector3& offset) { return length(Vector3(offset.x, 0, offset.z)); };
    Vector3 feet = characterController->object().position() - rung->object().position(), moved = feet - feetOnRung;
    bool isWalking = smoothLocomotion && !smoothLocomotion->IfInputMovement();
    bool isLeaving = isWalking && level(feet) > level(feetOnRung) + away;
    if (isLeaving || level(moved) > lean || std::abs(moved.y) > height || !rung->object().isActive()) rung = nullptr;
    return rung;
}

void PlayerClimbing::releaseAll() { // also called before teleports, otherwise the hands would stay at their holds
    for (auto& grabber : std::vector<Ref<Grabber>>(climbers))
        if (isGripping(grabber)) grabber->HeldGrabbable->DropItem(grabber);
    landing.clear();
    rung = nullptr;
}

void PlayerClimbing::onDisable() {
    releaseAll();
    if (std::exchange(wasGrippingClimbable, false)) setClimbing(false);
}

// --- each frame

void PlayerClimbing::onAfterFrame() {
    checkClimbing();
    if (LeftControllerTransform) previousLeftControllerPosition = LeftControllerTransform->position();
    if (RightControllerTransform) previousRightControllerPosition = RightControllerTransform->position();
}

// A turn with the stick moves the controllers around the player, which must not pull the body. Without a headset,
// scripts keep the hands of climbers in place.
void PlayerClimbing::addToPrevious(float sign) {
    const Input& input = world().part<Input>();
    if (LeftControllerTransform && input.device(InputDevice::LeftHand))
        previousLeftControllerPosition += LeftControllerTransform->position() * sign;
    if (RightControllerTransform && input.device(InputDevice::RightHand))
        previousRightControllerPosition += RightControllerTransform->position() * sign;
}

Vector3 PlayerClimbing::gripOf(const Grabber& grabber) {
    return grabber.DummyTransform ? grabber.DummyTransform->position() : grabber.object().position();
}
Grabber* PlayerClimbing::leadingHand() const { // the hand that gripped last
    auto last = std::find_if(climbers.rbegin(), climbers.rend(), isGripping);
    return last == climbers.rend() ? nullptr : last->get();
}

void PlayerClimbing::checkClimbing() {
    Grabber* hand = leadingHand();
    if (hand) landing.clear(), isLanding = false, rung = nullptr;
    else if (wasGrippingClimbable && !std::exchange(isLanding, true)) land({offsetToStand()});
    GrippingClimbable = GrippingAtLeastOneClimbable();
    if (std::exchange(wasGrippingClimbable, GrippingClimbable) != GrippingClimbable) setClimbing(GrippingClimbable);
    if (hand && IsRigidbodyPlayer()) {
        DoPhysicalClimbing();
    } else if (hand) {
        moveBody(stopAtObstacles(pullOf(*hand)));
        climbThroughOpening(gripOf(*hand));
    } else if (!landing.empty()) {
        moveToLanding();
    } else {
        stepDown();
    }
    for (auto& grabber : climbers)
        if (isGripping(grabber)) grabber->PreviousPosition = gripOf(*grabber);
}

void PlayerClimbing::setClimbing(bool gripping) {
    if (smoothLocomotion) gripping ? smoothLocomotion->DisableMovement() : smoothLocomotion->EnableMovement();
    if (playerGravity) playerGravity->ToggleGravity(!gripping);
}

// Returns the displacement for the body: opposite to the hand's own movement, plus the movement of the held object.
Vector3 PlayerClimbing::pullOf(const Grabber& hand) {
    bool right = hand.HandSide == ControllerHand::Right;
    SceneObject* controller = right ? RightControllerTransform : LeftControllerTransform;
    if (!controller) return Vector3(0);
    Vector3 controllerMoveAmount =
        (right ? previousRightControllerPosition : previousLeftControllerPosition) - controller->position();
    auto* tracked = controller->inParents<TrackedPose>();
    if (tracked) controllerMoveAmount += tracked->catchingUp();
    if (hand.handPhysics && hand.handPhysics->isWaiting) controllerMoveAmount = Vector3(0);
    return controllerMoveAmount - (hand.PreviousPosition - gripOf(hand));
}

// Keeps the feet above the ground, because the short capsule alone would let the player sink in up to the hips, and the
// head below ceilings. A hand that has pushed the body against one of them moves it away only after it has returned.
Vector3 PlayerClimbing::stopAtObstacles(Vector3 offset) {
    if (!characterController) return offset;
    constexpr float fastest = 1.5f; // metres per second at which the body follows once there is no obstacle
    float height = 0, wanted = offset.y - pushed, step = fastest * world().clock.frameTime;
    Hit ground = groundBelow(characterController->object(), groundLayers(), height);
    float lowest = std::min(offset.y, 0.0f) - step, highest = std::max(offset.y, 0.0f) + step;
    if (ground && !ground.object()->get<Climbable>()) lowest = std::max(lowest, std::min(-height, 0.0f));
    offset.y = clamp(wanted, lowest, std::min(highest, headroom()));
    pushed = offset.y - wanted;
    return offset;
}

// The rungs hold back a player who leans towards the ladder on the way to their rung.
void PlayerClimbing::settleOnRung() {
    constexpr float longest = 0.25f; // metres; farther away, something else is in the way
    SceneObject& body = characterController->object();
    Vector3 offset = rung->object().position() + feetOnRung - body.position();
    if (length(offset) < longest && characterController->hasRoomAt(offset)) body.setPosition(body.position() + offset);
}

void PlayerClimbing::land(std::vector<Vector3> offsets) {
    std::erase_if(offsets, isZero);
    landing = std::move(offsets);
    isLanding = true;
}

void PlayerClimbing::moveToLanding() {
    Vector3& offset = landing.front();
    Vector3 remaining = moveTowards(offset, Vector3(0), 1.5f * world().clock.frameTime);
    Vector3 moved = std::exchange(offset, remaining) - remaining;
    SceneObject* body = isAtFloorsEdge && characterController ? &characterController->object() : nullptr;
    body ? body->setPosition(body->position() + moved) : moveBody(moved);
    if (isZero(remaining)) landing.erase(landing.begin());
    if (landing.empty() && rung) settleOnRung();
}

// Players who walk off a rung, or over the edge above a ladder, climb down to the next rung instead of falling.
void PlayerClimbing::stepDown() {
    constexpr float lower = 0.05f, reach = 0.5f; // metres down to the next rung, and horizontally to the ladder
    bool isFalling = characterController && !characterController->isGrounded() && playerGravity &&
                     playerGravity->GravityEnabled && !(smoothLocomotion && smoothLocomotion->IsJumping());
    if (!isFalling || isOnRung()) return;
    Vector3 middle = characterController->object().toWorld(characterController->center());
    Vector3 feet = characterController->object().position(), offset = offsetOntoRung(middle, feet.y, middle, -lower);
    if (!rung) return;
    float radius = characterController->radius(), height = characterController->height();
    Vector3 lowest = feet + offset + up * radius, highest = feet + offset + up * (height - radius);
    isAtFloorsEdge = isAnyInCapsule(lowest, highest, radius, groundLayers(), isSolid);
    if (isAtFloorsEdge || length(Vector3(offset.x, 0, offset.z)) > reach) rung = nullptr;
    else land({offset});
}

void PlayerClimbing::moveBody(const Vector3& offset) {
    if (isZero(offset)) return;
    if (smoothLocomotion) smoothLocomotion->MoveCharacter(offset);
    else if (characterController) characterController->move(offset);
}

// --- after a climb

uint32_t PlayerClimbing::groundLayers() const {
    auto* rig = object().inParents<HestanPlayerController>();
    return rig ? rig->GroundedLayers : 1;
}

// Returns the highest floor below a point, but above the height `lowest`. Holds, hands and held items don't count.
Hit PlayerClimbing::floorBelow(const Vector3& from, float lowest) {
    Hit hits[16], highest;
    size_t count = physics().rayAll(from, -up, hits, from.y - lowest, groundLayers(), Triggers::Ignore);
    for (const Hit& hit : std::span(hits, count)) {
        bool isFloor = hit.normal.y > 0.5f && isSolid(*hit.collider);
        if (isFloor && (!highest || hit.point.y > highest.point.y)) highest = hit;
    }
    return highest;
}

// Returns the eyes' position, or that of the body's top if there are none.
Vector3 PlayerClimbing::eyes() const {
    auto* rig = object().inParents<HestanPlayerController>();
    if (rig && rig->CenterEyeAnchor) return rig->CenterEyeAnchor->position();
    return characterController->object().position() + up * characterController->height();
}

// Returns the metres that the player can rise until the head touches a ceiling.
float PlayerClimbing::headroom() {
    constexpr float skull = 0.15f, far = 1; // metres above the eyes
    Hit ceiling = nearestHit(eyes(), up, far, groundLayers(), isSolid);
    return ceiling ? std::max(ceiling.distance - skull, 0.0f) : far;
}

// Players can climb a ladder on the side where there is a ceiling instead of the opening. When they pull their head
// against it, they get through the opening and onto the floor above.
void PlayerClimbing::climbThroughOpening(const Vector3& hold) {
    constexpr float pull = 0.2f, beyond = 0.5f; // metres against the ceiling, and from the hold to the opening
    constexpr float head = 0.16f, above = 0.5f; // metres around the eyes, and from there to the feet above the floor
    if (pushed > -pull || headroom() > 0.01f) return;
    SceneObject& body = characterController->object();
    Vector3 middle = body.toWorld(characterController->center()), from = eyes();
    Vector3 ahead(hold.x - from.x, 0, hold.z - from.z);
    float feet = body.position().y, rise = from.y + above - feet, distance = length(ahead);
    for (float way = 0.1f; way <= distance + beyond; way += 0.1f) {
        Vector3 aside = ahead * (way / std::max(distance, 0.001f)), to = from + aside;
        if (nearestHit(from, to, groundLayers(), isSolid)) return; // a wall
        if (isAnyInCapsule(to, to + up * above, head, groundLayers(), isSolid)) continue;
        Vector3 step = offsetOntoFloor(middle + aside + up * rise, feet + rise);
        if (isZero(step)) continue;
        releaseAll();
        isAtFloorsEdge = true;
        return land({aside, up * rise, step});
    }
}

// Returns the displacement after which a player who has let go has room for their legs. While climbing, the capsule is
// short and ends at the hips, so rungs, rails and the edge of a floor can be below it.
Vector3 PlayerClimbing::offsetToStand() {
    if (!characterController || IsRigidbodyPlayer()) return Vector3(0);
    SceneObject& body = characterController->object();
    Vector3 middle = body.toWorld(characterController->center());
    float feet = body.position().y;
    float rise = riseThroughFloor(middle, feet);
    isAtFloorsEdge = rise > 0;
    if (isAtFloorsEdge) return offsetFromHolds(middle, feet + rise) + up * rise;
    constexpr float lowered = 0.05f;           // metres that a hand has let the player down who is on the way down
    float above = std::min(0.18f, headroom()); // metres from the feet up to a rung that they still reach
    Vector3 ontoRung = lastHold ? offsetOntoRung(middle, feet, lastHold->object().position(), above) : Vector3(0);
    if (rung && feet < pulledFrom - lowered) return ontoRung;
    Vector3 step = offsetOntoFloor(middle, feet);
    isAtFloorsEdge = !isZero(step);
    if (!isAtFloorsEdge) step.y = riseToGround(middle, feet);
    if (rung && isZero(step)) return ontoRung;
    rung = nullptr;
    return step + offsetFromHolds(middle + Vector3(step.x, 0, step.z), feet + step.y);
}

// Returns how far the player must be lifted onto a floor that is between their head and their hips, or 0. Only the hips
// collide during a climb, so they get stuck below a loft if the player climbs beside its opening, while the head is
// already in the loft.
float PlayerClimbing::riseThroughFloor(const Vector3& middle, float feet) {
    auto* rig = object().inParents<HestanPlayerController>();
    if (!rig || !rig->CenterEyeAnchor) return 0;
    Hit floor = floorBelow({middle.x, rig->CenterEyeAnchor->position().y, middle.z}, middle.y);
    return floor ? floor.point.y - feet : 0;
}

// Returns how far the player must be lifted onto a floor that they were pulled over.
float PlayerClimbing::riseToGround(const Vector3& middle, float feet) {
    float edge = characterController->radius() * 0.7f, highest = feet;
    for (Vector3 from :
         {Vector3(0), Vector3(edge, 0, 0), Vector3(-edge, 0, 0), Vector3(0, 0, edge), Vector3(0, 0, -edge)})
        if (Hit floor = floorBelow(middle + from, feet)) highest = std::max(highest, floor.point.y);
    constexpr float sunk = 0.02f; // metres; the body's origin is a little below the ground while the player stands
    return highest > feet + sunk ? highest - feet : 0;
}

// Returns the displacement to a floor beside the player that is below their hips, or zero if a fall is harmless.
// Otherwise players who let go above a ladder, before they have pulled themselves over the loft, would fall back down
// or stand on the top rung.
Vector3 PlayerClimbing::offsetOntoFloor(const Vector3& middle, float feet) {
    constexpr float lower = 0.4f, reach = 0.7f, harmless = 1; // metres; the last one is the height of a fall
    auto* rig = object().inParents<HestanPlayerController>();
    if (!rig || !rig->CenterEyeAnchor) return Vector3(0);
    if (floorBelow(middle, feet - harmless)) return Vector3(0);
    const float radius = characterController->radius(), view = rig->CenterEyeAnchor->eulerAngles().y;
    for (float edge = 0; edge <= reach; edge += 0.1f)
        for (float turn : {0, 20, -20, 45, -45, 70, -70, 90, -90, 135, -135, 180}) {
            Vector3 ahead = euler(0, view + turn, 0) * forward, step = ahead * (edge + radius);
            Hit near = floorBelow(middle + ahead * edge, feet - lower), floor = floorBelow(middle + step, feet - lower);
            if (!near || !floor || std::abs(near.point.y - floor.point.y) > 0.01f) continue;
            if (!isBlocked(*characterController, floor.point, rig->GroundedLayers, floor.collider.get()))
                return step + up * (floor.point.y - feet);
        }
    return Vector3(0);
}

// Returns the displacement that puts the player's feet onto the highest rung of a ladder that is less than `above`
// metres higher, and stores this rung. It is null if the floor is nearer, or if there is no higher hold, as above a
// handrail.
Vector3 PlayerClimbing::offsetOntoRung(const Vector3& middle, float feet, const Vector3& ladder, float above) {
    constexpr float below = 0.6f; // metres from the feet down to the rung
    constexpr float width = 1;    // horizontal metres from `ladder` to its holds
    constexpr float arms = 0.4f;  // maximum horizontal metres from the player to the ladder
    constexpr float gap = 0.03f;  // metres to the ladder, in case the player leans towards it
    const float radius = characterController->radius() + characterController->skinWidth + gap;
    Hit floor = floorBelow(middle, feet - below);
    float highest = floor ? floor.point.y + 0.05f : feet - below;
    Vector3 away(0);
    bool hasHigherHold = false;
    world().each<Climbable>([&](Climbable& hold) {
        auto* collider = hold.object().get<Collider>();
        if (!collider || !collider->isActive()) return;
        Vector3 between = hold.object().position() - ladder;
        if (length(Vector3(between.x, 0, between.z)) > width) return;
        Bounds bounds = collider->bounds();
        Vector3 offset = middle - collider->closestPoint({middle.x, bounds.center.y, middle.z});
        offset.y = 0;
        float top = bounds.max().y;
        if (top > feet + above) hasHigherHold = true;
        else if (top > highest) rung = collider, highest = top, away = offset;
    });
    if (!hasHigherHold) rung = nullptr;
    if (!rung) return Vector3(0);
    float distance = std::max(length(away), 0.001f);
    Vector3 offset = away * (clamp(distance, radius, arms) / distance - 1) + up * (highest - feet);
    feetOnRung = characterController->object().position() + offset - rung->object().position();
    return offset;
}

// Returns the horizontal displacement to the nearest place beside the `Climbable` objects between feet and hips.
// Otherwise the player would end up standing on a rung or a handrail.
Vector3 PlayerClimbing::offsetFromHolds(Vector3 middle, float feet) {
    constexpr float gap = 0.005f; // metres
    const float radius = characterController->radius() + characterController->skinWidth + gap;
    const Vector3 start = middle;
    Ref<Collider> found[32];
    size_t count = physics().overlapCapsule({middle.x, feet + radius + gap, middle.z}, middle, radius, found, allLayers,
                                            Triggers::Ignore);
    for (Collider* hold : std::span(found, count)) {
        if (!hold->object().get<Climbable>()) continue;
        Bounds bounds = hold->bounds();
        Vector3 away = middle - hold->closestPoint({middle.x, bounds.center.y, middle.z});
        away.y = 0;
        float distance = length(away);
        if (distance > radius) continue;
        if (distance < 0.001f) { // right above the hold: to its longer side
            bool isAlongZ = bounds.extents.x < bounds.extents.z;
            away = isAlongZ ? Vector3(1, 0, 0) : Vector3(0, 0, 1);
            distance = -(isAlongZ ? bounds.extents.x : bounds.extents.z);
        }
        middle += normalized(away) * (radius - distance);
    }
    return middle - start;
}

// --- as a rigid body

bool PlayerClimbing::IsRigidbodyPlayer() {
    if (!hasCheckedRigidPlayer) {
        isRigidPlayer = smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::Rigidbody;
        hasCheckedRigidPlayer = true;
    }
    return isRigidPlayer;
}

void PlayerClimbing::DoPhysicalClimbing() {
    Grabber* hand = leadingHand();
    Vector3 offset = hand ? hand->object().position() - hand->PreviousPosition : Vector3(0);
    if (isZero(offset) || !playerRigid) return;
    playerRigid->setVelocity(moveTowards(playerRigid->velocity(), -offset * (world().clock.step * 2000), 1));
}

}

using namespace Hestan;
DESCRIBE(Hestan::Climbable, Hestan::Grabbable) {}
DESCRIBE(Hestan::PlayerClimbing, Hestan::ClimbingBody) {
    FIELDS(LeftControllerTransform, RightControllerTransform, ApplyHapticsOnGrab, VibrateFrequency, VibrateAmplitude,
           VibrateDuration);
}
