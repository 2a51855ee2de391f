#include "engine/physics/selective_queries.h"
#include "game/controls/player_movement.h"
#include "game/player/climbing.h"
#include "game/player/player_gravity.h"
#include "game/player/smooth_locomotion.h"

using namespace engine;

// Where players stand after they have let go: on a floor, or on a rung of the ladder.

namespace Hestan {

// Returns the test for a player's floors, walls and ceilings. Holds don't count.
static auto solidFor(const CharacterCapsule& player) {
    return [&player](Collider& c) { return !c.object().get<Climbable>() && isObstacle(player, c); };
}

uint32_t PlayerClimbing::groundLayers() const { return rig ? rig->GroundedLayers : 1; }

// Returns the eyes' position, or that of the body's top if there are none.
Vector3 PlayerClimbing::eyes() const {
    if (rig && rig->CenterEyeAnchor) return rig->CenterEyeAnchor->position();
    return body().position() + up * characterController->height();
}

// Returns the metres that the player can rise until the head touches a ceiling.
float PlayerClimbing::headroom() {
    constexpr float skull = 0.15f, far = 1; // metres above the eyes
    Hit ceiling = nearestHit(eyes(), up, far, groundLayers(), solidFor(*characterController));
    return ceiling ? std::max(ceiling.distance - skull, 0.0f) : far;
}

// Returns the highest floor below a point, but above the height `lowest`.
Hit PlayerClimbing::floorBelow(const Vector3& from, float lowest) {
    return nearestHit(from, -up, from.y - lowest, groundLayers(), solidFor(*characterController));
}

// --- floors

// True if the player's legs fit above a floor, with a gap in metres around them.
bool PlayerClimbing::hasLegroom(const Vector3& feet, const Hit& floor, float gap) {
    float radius = characterController->radius() + gap, lowest = characterController->stepOffset + radius;
    auto isInWay = [&](Collider& c) { return &c != floor.collider && isObstacle(*characterController, c); };
    return !isAnyInCapsule(feet + up * lowest, feet + up * hipHeight(), radius, groundLayers(), isInWay);
}

// Returns the nearest place on a floor where a player whose feet are at `feet` can stand. Returns `feet` if there is
// none, or if the player can fall from there.
Vector3 PlayerClimbing::placeOnFloor(const Vector3& feet) {
    constexpr float sunk = 0.02f; // metres; the body's origin is a little below the ground while the player stands
    constexpr float lower = 0.4f, reach = 0.7f, harmless = 1; // metres; the last one is the height of a fall
    // The head and the hips can be on different sides of a floor, because only the hips collide during a climb.
    float head = feet.y + eyes().y - body().position().y, hips = feet.y + hipHeight();
    if (Hit below = floorBelow({feet.x, head, feet.z}, feet.y - harmless)) {
        Vector3 place(feet.x, below.point.y > feet.y + sunk ? below.point.y : feet.y, feet.z);
        if (hasLegroom(place, below, -0.01f)) return place; // the player may lean against a rung
        hips = std::max(hips, below.point.y + 0.01f);
    }
    const float radius = characterController->radius();
    const float view = rig && rig->CenterEyeAnchor ? rig->CenterEyeAnchor->eulerAngles().y : 0;
    for (float edge = 0; edge <= reach; edge += 0.1f)
        for (float turn : {0, 45, -45, 90, -90, 135, -135, 180}) {
            Vector3 ahead = euler(0, view + turn, 0) * forward, from(feet.x, hips, feet.z);
            Hit near = floorBelow(from + ahead * edge, feet.y - lower),
                floor = floorBelow(from + ahead * (edge + radius), feet.y - lower);
            bool isLevel = near && floor && std::abs(near.point.y - floor.point.y) < 0.01f;
            if (isLevel && hasLegroom(floor.point, floor, 0.01f)) return floor.point;
        }
    return feet;
}

// Chooses the place where a player who has let go will stand. While climbing, the capsule is short and ends at the
// hips, so the legs can be in rungs, rails or a floor. On the way up, a floor takes precedence over a rung.
void PlayerClimbing::land() {
    if (!characterController || IsRigidbodyPlayer()) return;
    constexpr float lowered = 0.05f; // metres that a hand has let down a player who climbs down
    constexpr float reach = 0.18f;   // metres from the feet up to a rung
    Vector3 feet = body().position(), floor = placeOnFloor(feet);
    Foothold onLadder;
    if (lastHold) onLadder = findRung(lastHold->object().position(), std::min(reach, headroom()));
    if (onLadder.rung && (floor == feet || feet.y < pulledFrom - lowered)) stepOnto(onLadder);
    else if (floor != feet) landing = {floor};
}

void PlayerClimbing::stepOnto(const Foothold& rung) {
    foothold = rung;
    landing = {rung.rung->object().position() + rung.feet};
}

// Ignores obstacles such as rungs and the edge of a floor, because there is room where the path ends.
void PlayerClimbing::moveToLanding() {
    constexpr float speed = 1.5f; // metres per second
    Vector3 next = moveTowards(body().position(), landing.front(), speed * world().clock.frameTime);
    PlayerMovement::withHands([&] { body().setPosition(next); });
    if (next == landing.front()) landing.erase(landing.begin());
}

// Players can climb a ladder on the side where there is a ceiling instead of the opening. When they pull their head
// against it, they get through the opening and onto the floor above.
void PlayerClimbing::climbThroughOpening(const Vector3& hold) {
    constexpr float pull = 0.2f, beyond = 0.5f; // metres against the ceiling, and from the hold to the opening
    constexpr float head = 0.16f, above = 0.5f; // metres around the eyes, and from there to the feet above the floor
    if (pushed > -pull || headroom() > 0.01f) return;
    Vector3 feet = body().position(), from = eyes(), ahead(hold.x - from.x, 0, hold.z - from.z);
    float distance = length(ahead);
    for (float way = 0.1f; way <= distance + beyond; way += 0.1f) {
        Vector3 aside = ahead * (way / std::max(distance, 0.001f)), to = from + aside;
        if (nearestHit(from, to, groundLayers(), solidFor(*characterController))) return; // a wall
        if (isAnyInCapsule(to, to + up * above, head, groundLayers(), solidFor(*characterController))) continue;
        Vector3 risen(feet.x + aside.x, from.y + above, feet.z + aside.z), place = placeOnFloor(risen);
        if (place == risen) continue;
        releaseAll();
        landing = {feet + aside, risen, place};
        return;
    }
}

// --- on a ladder

// Standing on a rung ends when the player walks away from the ladder or jumps, or when the ladder moves away.
bool PlayerClimbing::isOnRung() {
    constexpr float away = 0.05f, height = 0.02f, lean = 0.45f; // metres; players with a headset lean aside
    SceneObject* rung = landing.empty() && foothold.rung ? &foothold.rung->object() : nullptr;
    if (!rung) return false;
    auto level = [](const Vector3& offset) { return length(Vector3(offset.x, 0, offset.z)); };
    Vector3 feet = body().position() - rung->position(), moved = feet - foothold.feet;
    bool isWalking = smoothLocomotion && !smoothLocomotion->IfInputMovement();
    bool isLeaving = isWalking && level(feet) > level(foothold.feet) + away;
    if (isLeaving || level(moved) > lean || std::abs(moved.y) > height || !rung->isActive()) foothold = {};
    return foothold.rung;
}

// Players who walk off a rung, or over the edge above a ladder, climb down to the next rung instead of falling.
void PlayerClimbing::stepDown() {
    constexpr float lower = 0.05f; // metres down to the next rung
    bool isFalling = characterController && !characterController->isGrounded() && playerGravity &&
                     playerGravity->GravityEnabled && !(smoothLocomotion && smoothLocomotion->IsJumping());
    if (!isFalling || isOnRung()) return;
    if (Foothold next = findRung(body().position(), -lower); next.rung) stepOnto(next);
}

// Returns the highest rung that is less than `above` metres higher than the player's feet. There is none if the floor
// is nearer, or if there is no higher hold, as above a handrail.
PlayerClimbing::Foothold PlayerClimbing::findRung(const Vector3& ladder, float above) {
    constexpr float below = 0.6f; // metres from the feet down to the rung
    constexpr float width = 1;    // horizontal metres from `ladder` to its holds
    constexpr float arms = 0.4f;  // maximum horizontal metres from the player to the ladder
    constexpr float gap = 0.03f;  // metres between the body and the ladder, in case the player leans towards it
    const float radius = characterController->radius(), nearest = radius + characterController->skinWidth + gap;
    const Vector3 feet = body().position(), hips = feet + up * hipHeight();
    Hit floor = floorBelow(hips, feet.y - below);
    float highest = floor ? floor.point.y + 0.05f : feet.y - below;
    Foothold found;
    Vector3 away(0);
    bool hasHigherHold = false;
    world().each<Climbable>([&](Climbable& hold) {
        auto* collider = hold.object().get<Collider>();
        if (!collider || !collider->isActive()) return;
        Vector3 between = hold.object().position() - ladder;
        if (length(Vector3(between.x, 0, between.z)) > width) return;
        Bounds bounds = collider->bounds();
        float top = bounds.max().y;
        if (top > feet.y + above) hasHigherHold = true;
        else if (top > highest) {
            found.rung = collider, highest = top;
            away = hips - collider->closestPoint({hips.x, bounds.center.y, hips.z});
        }
    });
    if (!found.rung || !hasHigherHold) return {};
    away.y = 0;
    float distance = std::max(length(away), 0.001f);
    Vector3 place = feet + away * (clamp(distance, nearest, arms) / distance - 1);
    place.y = highest;
    Vector3 head = place + up * (eyes().y - feet.y - radius);
    if (isAnyInCapsule(place + up * radius, head, radius, groundLayers(), solidFor(*characterController))) return {};
    found.feet = place - found.rung->object().position();
    return found;
}

}
