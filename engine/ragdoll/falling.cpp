#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/physics/selective_queries.h"
#include "engine/ragdoll/ragdoll.h"

#include <algorithm>
#include <cmath>

namespace engine {

static constexpr float smallCrawl = 0.5f; // metres to crawl away from a place where the character can't get up

Muscle* RagdollController::hips() const {
    return !muscles.empty() && muscles[0]->exists() ? muscles[0].get() : nullptr;
}
Animator* RagdollController::animator() const { return targetRoot ? targetRoot->inChildren<Animator>(true) : nullptr; }

void RagdollController::fall() {
    if (state == State::Frozen || theMode != Mode::Active || !hips()) return; // falling needs physics
    if (thePosture == Posture::Sitting) hips()->body->setKinematic(false);    // now the body can be pushed off the seat
    thePosture = Posture::Fallen;
    switchingToAlive = false;
    waitTime = 0;
    crawlOffset = Vector3(0);
    lastCrawlDistance = std::numeric_limits<float>::infinity();
}

// Returns whether a character can stand on a collider. Other characters don't count, because they may move away.
static bool isSupport(const Collider& collider) {
    Body* body = collider.body();
    return !body || (body->isKinematic() && !body->object().inParents<RagdollController>());
}

float RagdollController::groundBelow(const Vector3& point, float maxDistance) {
    Hit ground = nearestHit(point, -up, maxDistance, defaultLayers, [](Collider& c) { return isSupport(c); });
    return ground ? ground.point.y : point.y - maxDistance;
}

bool RagdollController::isLying() const {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return false;
    return dot(muscle->transform->rotation() * hipsUp, up) < 0.6f ||
           muscle->transform->position().y < character.latest().position.y + 0.5f * hipsHeight;
}

// True while there is no ground below the character, for example when it hangs in a hand.
bool RagdollController::isInAir() {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return false;
    Vector3 place = muscle->transform->position();
    return groundBelow(place, reach()) <= place.y - reach();
}

// Returns the character's pose after getting up: with its feet below the hips.
Pose RagdollController::standingPose() {
    Pose place = hips()->transform->pose();
    Vector3 along = place.rotation * hipsUp, ahead = place.rotation * hipsAhead;
    if (std::abs(along.y) < 0.7f) ahead = ahead.y > 0 ? -along : along; // on its back, the head points backwards
    ahead.y = 0;
    Quaternion turn = length(ahead) > 1e-3f ? lookRotation(normalized(ahead), up) : character.latest().rotation;
    return {{place.position.x, groundBelow(place.position, reach()), place.position.z}, turn};
}

// Moves the character's object to its fallen body, so that the character is found there and gets up there.
void RagdollController::followBody() {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return;
    Pose place = standingPose();
    targetRoot->setPose(place.position, place.rotation);
    character.reset(place);
}

void RagdollController::releasePins() {
    for (auto& muscle : muscles)
        if (!muscle->customTarget) muscle->pinWeightMultiplier = 0;
}

void RagdollController::rise() {
    Muscle* muscle = hips();
    if (!muscle || state != State::Alive) return;
    releasePins();
    switchingToAlive = true;
    waitTime = 0;
    thePosture = Posture::Rising;
    riseState.clear();
    Animator* animated = animator();
    if (!animated || !muscle->target || muscle->target == targetRoot) return;
    const char* state = (muscle->transform->rotation() * hipsAhead).y > 0 ? "RiseBack" : "RiseBelly";
    if (!isLying() || !animated->hasState(state)) return;

    riseState = state;
    Pose place = standingPose(), lies = muscle->transform->pose() * muscle->offset.inverse();
    restoreAnimatedPose();
    targetRoot->setPose(place.position, place.rotation);
    animated->play(state);
    animated->advance(0);
    Vector3 offset = lies.position - muscle->target->position(); // aligns the first pose of the animation with the body
    targetRoot->move({offset.x, 0, offset.z}, true);
    character.reset(targetRoot->pose());
    readTargets();
}

// At an edge, for example of a table, the character would step into the air or stand in the table. Returns the offset
// in metres by which the body has to crawl away from it, or 0 if the character can stand here.
Vector3 RagdollController::offsetFromEdge() {
    constexpr float step = 0.1f, sole = 0.15f; // metres: height of a step down, and radius of the feet
    Pose place = character.latest();
    Vector3 edge(0);
    for (int turn = 0; turn < 360; turn += 45) {
        Vector3 direction = angleAxis(float(turn), up) * forward, above = place.position + direction * sole + up * 0.3f;
        if (groundBelow(above, 0.3f + step) <= above.y - 0.3f - step) edge += direction;
        else if (groundBelow(above + up * (hipsHeight - 0.3f), hipsHeight) > above.y) edge -= direction;
    }
    if (edge == Vector3(0)) return edge;
    Vector3 there = place.position - hips()->transform->position();
    there.y = 0;
    return length(edge) > 0.5f ? normalized(edge) * (0.4f + std::max(dot(there, normalized(edge)), 0.0f))
                               : there * 1.5f;
}

void RagdollController::getUp() {
    rise();
    if (thePosture != Posture::Rising || riseState.empty() || minCrawlDistance > 1)
        return; // crawling further is useless: on a narrow shelf, every place is near an edge
    Vector3 offset = offsetFromEdge();
    if (offset == Vector3(0)) return;
    fall();
    crawlOffset = offset;
    minCrawlDistance += 0.1f;
}

// After getting up beside a wall, the animation may be inside the wall. Moves the character to where its body is;
// returns true when it has arrived.
bool RagdollController::moveCharacterToBody() {
    Muscle* muscle = hips();
    if (!targetRoot || muscle->target == targetRoot) return true;
    Vector3 away = muscle->transform->position() - (muscle->animated * muscle->offset).position;
    away.y = 0;
    constexpr float near = 0.03f, pace = 1; // metres, and metres per second
    if (length(away) < near) return true;
    targetRoot->move(clampLength(away, pace * world().clock.frameTime), true);
    return false;
}

// A character that was led against furniture would stand there bent permanently, because its pose is inside the
// furniture. After a while, it steps to where its body is, or falls if its body was put on the furniture.
void RagdollController::stepAside() {
    constexpr float leaning = 0.08f, patience = 3; // metres, and seconds
    const Muscle& muscle = *hips();
    Vector3 offset = muscle.transform->position() - (muscle.animated * muscle.offset).position;
    bool leans = theMode == Mode::Active && character.isAtRest() && (length(offset) > leaning || isAnyLimbOffTarget());
    if (isHeld()) waitTime = 0;
    else if (waitTime < patience) waitTime = leans ? waitTime + world().clock.frameTime : 0;
    else if (moveCharacterToBody()) {
        waitTime = 0;
        // The hips of a body that squats on a table may be as high as those of one that stands on the floor.
        float ground = groundBelow(muscle.transform->position(), reach());
        if (std::abs(offset.y) > leaning || ground > character.latest().position.y + leaning) fall();
    }
}

// Returns the offset in metres by which the body has to crawl to a place with room above it and an even floor below. It
// is 0 if the body lies in such a place, or if there is none nearby.
Vector3 RagdollController::offsetToRoom() {
    constexpr float radius = 0.06f; // metres; small enough for a head that leans on a wall
    auto isFree = [&](const Vector3& from, const Vector3& to) {
        return !isAnyInCapsule(from, to, radius, defaultLayers,
                               [](Collider& c) { return !c.body() || c.body()->isKinematic(); });
    };
    constexpr float maxDrop = 2, maxUnevenness = 0.3f; // metres
    for (float distance = minCrawlDistance; distance < 2.5f; distance += 0.25f)
        for (int turn = 0; turn < (distance > 0 ? 360 : 1); turn += 30) {
            Vector3 offset = angleAxis(float(turn), up) * forward * distance;
            float floor = groundBelow(hips()->body->worldCenterOfMass() + up * 0.1f + offset, maxDrop);
            if (std::ranges::all_of(muscles, [&](auto& muscle) {
                    if (!muscle->exists()) return true;
                    Vector3 lies = muscle->body->worldCenterOfMass() + up * 0.1f, there = lies + offset;
                    return isFree(lies, there) && isFree(there, there + up * hipsHeight) &&
                           std::abs(groundBelow(there, maxDrop) - floor) < maxUnevenness;
                }))
                return offset;
        }
    return Vector3(0);
}

void RagdollController::crawl() {
    constexpr float pace = 0.6f; // metres per second
    float elapsed = world().clock.frameTime;
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        Vector3 change = normalized(crawlOffset) * pace - muscle->body->velocity();
        muscle->body->addForce({change.x, 0, change.z}, ForceMode::VelocityChange);
    }
    crawlOffset =
        length(crawlOffset) > pace * elapsed ? crawlOffset - normalized(crawlOffset) * (pace * elapsed) : Vector3(0);
}

bool RagdollController::isHeld() const {
    return std::ranges::any_of(muscles, [](auto& muscle) { return bool(muscle->customTarget); });
}

// Lets a body that lies high up, for example on a lamp or on other characters, crawl down.
void RagdollController::crawlDown() {
    minCrawlDistance = std::max(minCrawlDistance, smallCrawl);
    crawlOffset = offsetToRoom();
    waitTime = 0;
}

bool RagdollController::isAnyLimbOffTarget() const {
    constexpr float far = 0.4f; // metres
    return std::ranges::any_of(muscles, [](auto& limb) {
        return limb->exists() && distance(limb->transform->position(), (limb->animated * limb->offset).position) > far;
    });
}

void RagdollController::keepBalance() {
    Muscle* muscle = hips();
    if (!muscle || state == State::Frozen) return;
    if (state == State::Dead && thePosture != Posture::Fallen) fall();
    if (thePosture == Posture::Standing) return stepAside();
    if (isBalanced()) return moveOnSeat();
    if (seat) slideOffSeat();
    if (state == State::Dead) return;
    if (thePosture == Posture::Fallen) {
        if (crawlOffset != Vector3(0)) return crawl();
        // A body that a hand holds upright on its knees or feet also counts as still.
        bool isStill = length(muscle->body->velocity()) < 0.15f && muscle->target != targetRoot;
        waitTime = isStill ? waitTime + world().clock.frameTime : 0;
        bool hasCrawled = std::isfinite(lastCrawlDistance); // a character on its way doesn't rest again
        if (!risesByItself || waitTime < (hasCrawled ? std::min(0.2f, restBeforeRise) : restBeforeRise)) return;
        if (isInAir()) return isHeld() ? void() : crawlDown();
        crawlOffset = offsetToRoom();
        float remaining = length(crawlOffset);
        if (remaining > 0 && remaining < std::exchange(lastCrawlDistance, remaining))
            return; // the character crawls on, because it has come closer since the last check
        crawlOffset = Vector3(0);
        getUp();
        return;
    }
    Animator* animated = animator();
    bool isUp = riseState.empty() || !animated ||
                (!animated->currentState().isName(riseState) && !animated->nextState().isName(riseState));
    bool isSettled = isUp && !switchingToAlive && moveCharacterToBody();
    constexpr float maxRiseTime = 8;   // seconds that getting up may take; after that, a limb may be stuck
    constexpr float maxStuckTime = 12; // seconds; after that, a character that is up stays up even if a limb is stuck
    waitTime += world().clock.frameTime;
    if (!isSettled && waitTime < maxRiseTime) return;
    bool isStuck = !isHeld() && isAnyLimbOffTarget();
    if (isStuck && (waitTime < maxStuckTime || !isSettled)) {
        // Only a limb is caught, or the character is stuck again after crawling away: it won't get free by itself.
        if (isSettled || minCrawlDistance >= smallCrawl) return ignoreNearbyColliders();
        fall(); // the character tries to get up elsewhere
        minCrawlDistance = smallCrawl;
        return;
    }
    if (!isSettled) return;
    minCrawlDistance = 0;
    waitTime = 0;
    thePosture = Posture::Standing;
}

void RagdollController::reportPosture() {
    if (std::exchange(reportedPosture, thePosture) == thePosture) return;
    Animator* animated = thePosture == Posture::Fallen ? animator() : nullptr;
    if (animated && animated->hasState("Fall")) animated->play("Fall"); // braces for the impact
    onPosture.raise(thePosture);
}

}
