#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/ragdoll/ragdoll.h"

#include <algorithm>

namespace engine {

static constexpr float smallCrawl = 0.5f; // metres to crawl from where it can't get up

Muscle* RagdollController::hips() const {
    return !muscles.empty() && muscles[0]->isThere() ? muscles[0].get() : nullptr;
}
Animator* RagdollController::animator() const { return targetRoot ? targetRoot->inChildren<Animator>(true) : nullptr; }

void RagdollController::fall() {
    if (state != State::Alive || theMode != Mode::Active || !hips()) return; // who only follows its animation can't
    theBalance = Balance::Fallen;
    for (auto& muscle : muscles)
        if (muscle->isCarried && muscle->isThere())
            muscle->body->setKinematic(false); // whoever pushes him off his seat does so now
    switchingToAlive = false;
    waitTime = 0;
    crawlOffset = Vector3(0);
    lastCrawlDistance = std::numeric_limits<float>::infinity();
}

// Whoever got up on somebody's back would stand in the air once that one has gone.
static bool isSupport(const Hit& hit) {
    Body* body = hit.body();
    return !body || (body->isKinematic() && !body->object().inParents<RagdollController>());
}
float RagdollController::groundBelow(const Vector3& point, float most) {
    Hit hits[24];
    size_t count = world().part<Physics>().rayAll(point, -up, hits, most, defaultLayers, Triggers::Ignore);
    float highest = point.y - most;
    for (const Hit& hit : std::span(hits, count))
        if (isSupport(hit)) highest = std::max(highest, hit.point.y);
    return highest;
}

bool RagdollController::isLying() const {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return false;
    return dot(muscle->transform->rotation() * hipsUp, up) < 0.6f ||
           muscle->transform->position().y < character.latest().position.y + 0.5f * hipsHeight;
}

// It hangs in a hand, or flies: nobody stands there.
bool RagdollController::isInAir() {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return false;
    Vector3 place = muscle->transform->position();
    return groundBelow(place, reach()) <= place.y - reach();
}

// On its feet below the hips, and looking to where it will look once it has got up.
Pose RagdollController::standingPose() {
    Pose place = hips()->transform->pose();
    Vector3 along = place.rotation * hipsUp, ahead = place.rotation * hipsAhead;
    if (std::abs(along.y) < 0.7f) ahead = ahead.y > 0 ? -along : along; // on its back its head lies behind it
    ahead.y = 0;
    Quaternion turn = length(ahead) > 1e-3f ? lookRotation(normalized(ahead), up) : character.latest().rotation;
    return {{place.position.x, groundBelow(place.position, reach()), place.position.z}, turn};
}

// The character goes where its body goes, so whoever asks for it finds it there, and it gets up there.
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
    theBalance = Balance::Rising;
    riseState.clear();
    Animator* animated = animator();
    if (!animated || !muscle->target || muscle->target == targetRoot) return;
    const std::string& state = (muscle->transform->rotation() * hipsAhead).y > 0 ? riseFromBack : riseFromBelly;
    if (!isLying() || !animated->hasState(state)) return;

    riseState = state;
    Pose place = standingPose(), lies = muscle->transform->pose() * muscle->offset.inverse();
    restoreAnimatedPose();
    targetRoot->setPose(place.position, place.rotation);
    animated->play(state);
    animated->advance(0);
    Vector3 way = lies.position - muscle->target->position(); // the first pose lies where the body does
    targetRoot->move({way.x, 0, way.z}, true);
    character.reset(targetRoot->pose());
    readTargets();
}

// It would step onto air there: at the edge of a table for instance. Metres to roll until it is off that; 0 where it
// can stand.
Vector3 RagdollController::offsetFromEdge() {
    constexpr float step = 0.1f, sole = 0.15f; // metres that it steps down, and from its middle
    Pose place = character.latest();
    Vector3 edge(0);
    for (int turn = 0; turn < 360; turn += 45) {
        Vector3 way = angleAxis(float(turn), up) * forward, above = place.position + way * sole + up * 0.3f;
        if (groundBelow(above, 0.3f + step) <= above.y - 0.3f - step) edge += way;
    }
    if (edge == Vector3(0)) return edge;
    Vector3 there = place.position - hips()->transform->position();
    there.y = 0;
    return length(edge) > 0.5f ? normalized(edge) * (0.4f + std::max(dot(there, normalized(edge)), 0.0f))
                               : there * 1.5f;
}
void RagdollController::getUp() {
    rise();
    if (theBalance != Balance::Rising || riseState.empty() || minCrawlDistance > 1)
        return; // a narrow shelf has edges wherever it rolls
    Vector3 way = offsetFromEdge();
    if (way == Vector3(0)) return;
    fall();
    crawlOffset = way;
    minCrawlDistance += 0.1f;
}

// Who lay at a wall may have got up into it. Then the character comes to where its body can stand.
bool RagdollController::moveCharacterToBody() {
    Muscle* muscle = hips();
    if (!targetRoot || muscle->target == targetRoot) return true;
    Vector3 away = muscle->transform->position() - (muscle->animated * muscle->offset).position;
    away.y = 0;
    constexpr float near = 0.08f, pace = 1; // metres, and metres a second
    if (length(away) < near) return true;
    targetRoot->move(clampLength(away, pace * world().clock.frameTime), true);
    return false;
}

// How far it has to crawl until nothing is above it that it could not push aside, and one floor is below all of it.
Vector3 RagdollController::offsetToRoom() {
    auto& physics = world().part<Physics>();
    constexpr float thick = 0.06f; // metres: a head that leans on a wall does not stick in it
    auto isFree = [&](const Vector3& from, const Vector3& to) {
        Ref<Collider> found[32];
        size_t count = physics.overlapCapsule(from, to, thick, found, defaultLayers, Triggers::Ignore);
        return std::none_of(found, found + count,
                            [](auto& thing) { return !thing->body() || thing->body()->isKinematic(); });
    };
    constexpr float sight = 2, even = 0.3f; // metres
    for (float far = minCrawlDistance; far < 2.5f; far += 0.25f)
        for (int turn = 0; turn < (far > 0 ? 360 : 1); turn += 30) {
            Vector3 way = angleAxis(float(turn), up) * forward * far;
            float floor = groundBelow(hips()->body->worldCenterOfMass() + up * 0.1f + way, sight);
            if (std::ranges::all_of(muscles, [&](auto& muscle) {
                    if (!muscle->isThere()) return true;
                    Vector3 lies = muscle->body->worldCenterOfMass() + up * 0.1f, there = lies + way;
                    return isFree(lies, there) && isFree(there, there + up * hipsHeight) &&
                           std::abs(groundBelow(there, sight) - floor) < even;
                }))
                return way;
        }
    return Vector3(0);
}
void RagdollController::crawl() {
    constexpr float pace = 0.6f; // metres a second
    float passed = world().clock.frameTime;
    for (auto& muscle : muscles) {
        if (!muscle->isThere()) continue;
        Vector3 change = normalized(crawlOffset) * pace - muscle->body->velocity();
        muscle->body->addForce({change.x, 0, change.z}, ForceMode::VelocityChange);
    }
    crawlOffset =
        length(crawlOffset) > pace * passed ? crawlOffset - normalized(crawlOffset) * (pace * passed) : Vector3(0);
}

bool RagdollController::isHeld() const {
    return std::ranges::any_of(muscles, [](auto& muscle) { return bool(muscle->customTarget); });
}
// It lies high up, on a lamp or on others.
void RagdollController::crawlDown() {
    minCrawlDistance = std::max(minCrawlDistance, smallCrawl);
    crawlOffset = offsetToRoom();
    waitTime = 0;
}

bool RagdollController::isOffTarget(const Muscle& muscle) const {
    return muscle.isThere() &&
           distance(muscle.transform->position(), (muscle.animated * muscle.offset).position) > 0.4f;
}

void RagdollController::keepBalance() {
    Muscle* muscle = hips();
    if (!muscle || state != State::Alive || theBalance == Balance::Standing) return;
    if (theBalance == Balance::Fallen) {
        if (crawlOffset != Vector3(0)) return crawl();
        // Also on its knees, or on its feet, where a hand holds it up.
        bool isStill = length(muscle->body->velocity()) < 0.15f && muscle->target != targetRoot;
        waitTime = isStill ? waitTime + world().clock.frameTime : 0;
        if (!risesByItself || waitTime < restBeforeRise) return;
        if (isInAir()) return isHeld() ? void() : crawlDown();
        crawlOffset = offsetToRoom();
        float far = length(crawlOffset);
        if (far > 0 && far < std::exchange(lastCrawlDistance, far)) return; // unless it is stuck there
        crawlOffset = Vector3(0);
        getUp();
        return;
    }
    Animator* animated = animator();
    bool isUp = riseState.empty() || !animated ||
                (!animated->currentState().isName(riseState) && !animated->nextState().isName(riseState));
    bool isSettled = isUp && !switchingToAlive && moveCharacterToBody();
    constexpr float longest = 8, tooLong = 12; // seconds
    waitTime += world().clock.frameTime;
    if (!isSettled && waitTime < longest) return;
    bool isStuck = !isHeld() && std::ranges::any_of(muscles, [this](auto& limb) { return isOffTarget(*limb); });
    if (isStuck && (waitTime < tooLong || !isSettled)) {
        if (minCrawlDistance >= smallCrawl) return ignoreNearbyColliders(); // here too: it would never get out of that
        fall();                                                             // it tries once more, elsewhere
        minCrawlDistance = smallCrawl;
        return;
    }
    if (!isSettled) return;
    minCrawlDistance = 0;
    theBalance = Balance::Standing;
    onRisen.raise();
}

}
