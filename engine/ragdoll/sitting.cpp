#include "engine/animation/animator.h"
#include "engine/physics/collider.h"
#include "engine/ragdoll/ragdoll.h"

#include <algorithm>
#include <cmath>

namespace engine {

bool RagdollController::isAtSeat(const Vector3& position) const {
    Vector3 offset = position - seat->position();
    return std::hypot(offset.x, offset.z) < legRoom / 2;
}

void RagdollController::sit(SceneObject& on) {
    if (thePosture != Posture::Standing || !targetRoot) return;
    seat = on;
    auto own = object().allInChildren<Collider>(), others = on.allInChildren<Collider>();
    // The body sinks into the seat, so the two don't collide.
    bodyAndSeat = {{own.begin(), own.end()}, {others.begin(), others.end()}};
    bool isThere = isAtSeat(targetRoot->position());
    if (Animator* animated = animator()) {
        animated->setBool("sits", true);
        if (isThere) animated->play("Sit");
    }
    waitTime = 0;
    thePosture = isThere ? Posture::Sitting : Posture::SittingDown;
}

void RagdollController::standUp() {
    if (thePosture != Posture::Sitting) return;
    if (Animator* animated = animator()) animated->setBool("sits", false);
    waitTime = 0;
    thePosture = Posture::StandingUp;
}

void RagdollController::leaveSeat() {
    bodyAndSeat.end();
    seat = nullptr;
    if (Animator* animated = animator()) animated->setBool("sits", false);
}

// Keeps the feet in place while the character sits down or stands up. If the seat was destroyed, the character falls.
void RagdollController::moveOnSeat() {
    if (!seat) {
        leaveSeat();
        return fall();
    }
    if (thePosture == Posture::Sitting) return;
    bool standsUp = thePosture == Posture::StandingUp;
    constexpr float duration = 0.8f; // seconds
    waitTime += world().clock.frameTime;
    float done = clamp01(waitTime / duration), away = standsUp ? done : 1 - done;
    Vector3 place = seat->position() + targetRoot->forward() * (legRoom * away * away * (3 - 2 * away));
    targetRoot->setPosition({place.x, targetRoot->position().y, place.z});
    if (done < 1) return;
    if (standsUp) leaveSeat();
    thePosture = standsUp ? Posture::Standing : Posture::Sitting;
}

// Pushes a falling character off its seat, in the direction of its movement or to the front. Otherwise it would lie on
// the seat.
void RagdollController::slideOffSeat() {
    constexpr float drift = 0.5f, push = 2.4f; // metres per second
    const Muscle& trunk = *muscles[std::min(muscles.size() - 1, size_t(1))];
    Vector3 direction = trunk.exists() ? trunk.body->velocity() : Vector3(0);
    direction.y = 0;
    if (length(direction) < drift) direction = targetRoot->forward();
    for (auto& muscle : muscles)
        if (muscle->exists()) muscle->body->addForce(normalized(direction) * push, ForceMode::VelocityChange);
    leaveSeat();
}

}
