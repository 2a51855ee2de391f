#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/ragdoll/ragdoll.h"

#include <algorithm>

namespace engine {

Muscle* RagdollController::hips() const { return !muscles.empty() && muscles[0]->isThere() ? muscles[0].get() : nullptr; }
Animator* RagdollController::animator() const { return targetRoot ? targetRoot->inChildren<Animator>(true) : nullptr; }

void RagdollController::fall() {
    if (state != State::Alive || theMode != Mode::Active || !hips()) return; // who only follows its animation can't
    theBalance = Balance::Fallen;
    switchingToAlive = false;
    lainStill = 0;
}

float RagdollController::groundBelow(const Vector3& point, float most) {
    Hit hits[24];
    size_t count = world().part<Physics>().rayAll(point, -up, hits, most, defaultLayers, Triggers::Ignore);
    float highest = point.y - most;
    for (const Hit& hit : std::span(hits, count)) {
        bool isOwn = std::ranges::any_of(muscles, [&](auto& muscle) { return muscle->body && muscle->body == hit.body(); });
        if (!isOwn) highest = std::max(highest, hit.point.y);
    }
    return highest;
}

bool RagdollController::isLying() const {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return false;
    return dot(muscle->transform->rotation() * hipsUp, up) < 0.6f || muscle->transform->position().y < model.seen().position.y + 0.5f * hipsHeight;
}

// On its feet below the hips, and looking to where it will look once it has got up.
Pose RagdollController::placeOfFallen() {
    Pose place = hips()->transform->pose();
    Vector3 along = place.rotation * hipsUp, ahead = place.rotation * hipsAhead;
    if (std::abs(along.y) < 0.7f) ahead = ahead.y > 0 ? -along : along; // on its back its head lies behind it
    ahead.y = 0;
    Quaternion turn = length(ahead) > 1e-3f ? lookRotation(normalized(ahead), up) : model.seen().rotation;
    return {{place.position.x, groundBelow(place.position, hipsHeight), place.position.z}, turn};
}

// The character goes where its body goes, so whoever asks for it finds it there, and it gets up there.
void RagdollController::followBody() {
    Muscle* muscle = hips();
    if (!muscle || muscle->target == targetRoot) return;
    Pose place = placeOfFallen();
    targetRoot->setPose(place.position, place.rotation);
    model.begin(place);
}

void RagdollController::rise() {
    Muscle* muscle = hips();
    if (!muscle || state != State::Alive) return;
    for (auto& other : muscles) other->pinWeightMultiplier = 0;
    switchingToAlive = true;
    theBalance = Balance::Rising;
    risesBy.clear();
    Animator* animated = animator();
    if (!animated || !muscle->target || muscle->target == targetRoot) return;
    const std::string& state = (muscle->transform->rotation() * hipsAhead).y > 0 ? riseFromBack : riseFromBelly;
    if (!isLying() || !animated->hasState(state)) return;

    risesBy = state;
    Pose place = placeOfFallen(), lies = muscle->transform->pose() * muscle->offset.inverse();
    takeBack();
    targetRoot->setPose(place.position, place.rotation);
    animated->play(state);
    animated->advance(0);
    Vector3 way = lies.position - muscle->target->position(); // the first pose lies where the body does
    targetRoot->move({way.x, 0, way.z}, true);
    model.begin(targetRoot->pose());
    readTargets();
}

void RagdollController::keepBalance() {
    Muscle* muscle = hips();
    if (!muscle || state != State::Alive || theBalance == Balance::Standing) return;
    if (theBalance == Balance::Fallen) {
        bool isStill = length(muscle->body->velocity()) < 0.15f && isLying();
        lainStill = isStill ? lainStill + world().clock.frameTime : 0;
        if (risesByItself && lainStill >= restBeforeRise) rise();
        return;
    }
    Animator* animated = animator();
    bool isUp = risesBy.empty() || !animated || (!animated->currentState().isName(risesBy) && !animated->nextState().isName(risesBy));
    if (!isUp || switchingToAlive) return;
    theBalance = Balance::Standing;
    onRisen.raise();
}

}
