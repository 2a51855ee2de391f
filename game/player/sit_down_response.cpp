/*
 * Seats a player in response to a trigger box or a direct call, and stands them up again.
 * `ExecuteAction` and `SitDown` both end in `sit`, which disables the parent's colliders, turns
 * and moves the player, raises the view and sets the pose. `StandUp` undoes the colliders, the
 * view and the pose, but leaves the player where they are. `isStand` guards both directions, and
 * `seated`, `trackingSpace`, `raised` and `disabledColliders` carry what `sit` changed over to
 * `StandUp`.
 */
#include "game/player/sit_down_response.h"

#include "engine/animation/animator.h"
#include "engine/scene/world.h"
#include "game/controls/player_movement.h"
#include "game/player/player_controller.h"

using namespace engine;

namespace Hestan {

// `visitor` and `onFrame` depend on `box`: without it `CanSitDown` is false, and leaving the seat
// isn't noticed.
void SitDownResponse::Validation() {
    box = object().get<TriggerBox>();
    for (auto& action : {startAction, endAction})
        if (action) action->enable();
}

SceneObject* SitDownResponse::chooseTarget(SceneObject* collisionObject) {
    if (referenceType == ReferenceType::ObjectName) return world().find(targetObjectName);
    return referenceType == ReferenceType::CollisionObject ? collisionObject : animationTarget.get();
}

// Adds the clip to the target's player on first use, so the target needn't have it beforehand.
void SitDownResponse::playClip(SceneObject& target) {
    auto* player = target.get<ClipPlayer>();
    if (!player || !animationClip) return;
    if (!player->find(animationClip->name)) player->addClip(*animationClip, animationClip->name);
    // The box responds in every frame, which would start the clip again and again.
    if (!player->isPlaying(animationClip->name)) player->crossFade(animationClip->name, 0.3f);
}

// True also for players on another seat, whose trigger box can reach into this one.
static bool isSeated(const SceneObject& person) {
    auto* player = person.get<HestanPlayerController>();
    return player && player->seatedOffset;
}

// Returns true on every path, also when nobody is seated. An empty `animatorParameter` limits the
// response to stopping the animator and playing the clip.
bool SitDownResponse::ExecuteAction(SceneObject* collisionObject) {
    if (!collisionObject) return true;
    Ref<SceneObject> target = chooseTarget(collisionObject);
    if (!target) return true;
    if (stopAnim)
        if (auto* animator = target->inChildren<Animator>()) animator->stop();
    playClip(*target);
    if (animatorParameter.empty()) return true;
    // While both actions are held, only `endAction` counts; otherwise the player would sit down and stand up by turns.
    bool isWalking = endAction && length(endAction->value2D()) > 0.1f;
    // Runs in each response while the stick is pushed; `StandUp` returns at once if the seat is
    // already free.
    if (isWalking) StandUp();
    else if (isStand && !isSeated(*target) && startAction && startAction->isPressed()) sit(*target);
    return true;
}

// --- sitting down

SceneObject* SitDownResponse::visitor() const {
    if (!box) return nullptr;
    auto inside = box->inside();
    return inside.empty() ? nullptr : inside.front().get();
}
bool SitDownResponse::CanSitDown() const {
    SceneObject* person = visitor();
    return isStand && person && !isSeated(*person);
}
void SitDownResponse::SitDown() {
    SceneObject* target = CanSitDown() ? chooseTarget(visitor()) : nullptr;
    if (target) sit(*target);
}

// Half of `zoneAngle` counts on each side of the seat's direction. With 90, a person 40 degrees
// off faces the way they came from, and one 50 degrees off faces the seat's direction. The result
// has length 1, because `sit` multiplies it by metres.
Vector3 SitDownResponse::facing(const Vector3& towardsPerson) const {
    Vector3 ahead = object().rotation() * euler(directorEuler) * forward;
    return angle(ahead, towardsPerson) < zoneAngle / 2 ? normalized(towardsPerson) : ahead;
}

void SitDownResponse::sit(SceneObject& target) {
    isStand = false;
    seated = target;
    setColliders(false);
    // Players who got up without walking are still at the seat: they keep their direction, and stay there.
    constexpr float atSeat = 0.05f; // metres
    // Measured before the player is moved, and without height, so that a difference in level
    // neither adds to the distance nor tilts the player.
    Vector3 fromSeat = projectOnPlane(target.position() - object().position(), up);
    float distance = length(fromSeat);
    Vector3 ahead = facing(distance > atSeat ? fromSeat : projectOnPlane(target.rotation() * forward, up));
    PlayerMovement::beforeTurn->raise(); // hands and held items turn with the player
    target.setRotation(lookRotation(ahead));
    // The limit stops players from being pulled back past the seat. From 0.5 metres away, an
    // offset of -0.8 becomes -0.5, while -0.3 stays as it is.
    target.setPosition(target.position() + sitPositionOffset + ahead * std::max(sitRadiusOffset, -distance));
    trackingSpace = target.child("CameraRig/TrackingSpace");
    lift(raised = trackingYOffset);
    if (auto* player = target.get<HestanPlayerController>()) player->seatedOffset = trackingYOffset;
    PlayerMovement::afterTurn->raise();
    setPose(animatorParameterValue);
}

// Changes the height relative to the current one, so that lifting by `raised` and later by
// `-raised` cancel out even if the view moved in between.
void SitDownResponse::lift(float by) {
    if (trackingSpace) trackingSpace->setLocalPosition(trackingSpace->localPosition() + Vector3(0, by, 0));
}
void SitDownResponse::setPose(int value) {
    auto* animator = seated ? seated->inChildren<Animator>() : nullptr;
    if (animator && animator->controller) animator->setInteger(animatorParameter, value);
}

// Only colliders that were enabled are noted, so standing up doesn't switch on those that were
// already off. The references are checked because a collider can be destroyed while the player
// sits.
void SitDownResponse::setColliders(bool on) {
    if (!on && object().parent()) {
        disabledColliders.clear();
        for (Collider* collider : object().parent()->all<Collider>())
            if (collider->isEnabled()) disabledColliders.push_back(collider);
    }
    for (auto& collider : disabledColliders)
        if (collider) collider->setEnabled(on);
}

// --- standing up

void SitDownResponse::StandUp() {
    // A second call ends here; otherwise it would lower the view again.
    if (std::exchange(isStand, true)) return;
    setColliders(true);
    PlayerMovement::withHands([this] { lift(-raised); });
    if (auto* player = seated ? seated->get<HestanPlayerController>() : nullptr) player->seatedOffset.reset();
    setPose(-1);
    // Cleared last, because `lift` and `setPose` still need them.
    seated = trackingSpace = nullptr;
}

void SitDownResponse::onFrame() { // stands up when the player was moved away from the seat
    if (isStand || !box) return;
    auto inside = box->inside();
    // If the seated object no longer exists, this is false too, and `StandUp` frees the seat and
    // restores the colliders.
    bool isThere =
        seated && std::any_of(inside.begin(), inside.end(), [&](auto& one) { return one && one->isBelow(*seated); });
    if (!isThere) StandUp();
}

// Without this, a seat disabled while in use would leave the view raised and the parent's
// colliders off.
void SitDownResponse::onDisable() { StandUp(); }

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::SitDownResponse::ReferenceType, ObjectReference, ObjectName, CollisionObject);
DESCRIBE(Hestan::SitDownResponse, TriggerResponse) {
    FIELDS(animationTarget, targetObjectName, animatorParameter, animatorParameterValue, stopAnim, animationClip,
           referenceType, startAction, endAction, sitPositionOffset, directorEuler, sitRadiusOffset, zoneAngle,
           trackingYOffset);
    // Not stored, because a seat loaded as occupied would lack the player and the colliders that
    // `StandUp` needs.
    field<&Self::isStand>("isStand").isStored = false;
    METHODS(CanSitDown, SitDown, StandUp);
}
