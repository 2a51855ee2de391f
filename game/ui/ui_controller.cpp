/*
 * Keeps panels in front of the player's head. A teleport calls `OnAfterMove`, which places the
 * panel at once for `Follow` and `HUD`; for `FrontCenter`, `moveTo` sets up a transition that
 * `Update` advances each frame. `panelDirection` remembers the last placement and serves both to
 * measure turns and as a substitute heading. `UILookCamer` and `UIMovement` work separately,
 * adjusting their own objects to a camera each frame.
 */
#include "game/ui/ui_controller.h"

#include "game/controls/player_movement.h"
#include "game/ui/ui_move.h"

using namespace engine;

void UIController::onStart() {
    Hestan::PlayerMovement::afterTeleport->add(*this, &UIController::OnAfterMove);
    // Gives `frontCenter` a direction to compare with at the first teleport.
    if (followTarget) panelDirection = flattened(followTarget->forward());
}

// Tries the head, the last placement, this object and finally the world's forward axis, so that
// callers don't get a zero vector, which has no direction to turn to.
Vector3 UIController::heading() const {
    Vector3 now = flattened(followTarget->forward());
    if (now == Vector3(0)) now = panelDirection;
    if (now == Vector3(0)) now = flattened(object().forward());
    return now == Vector3(0) ? forward : now;
}

void UIController::OnAfterMove() {
    if (!followTarget) return;
    Vector3 head = followTarget->position();
    switch (uiControllerType) {
    case UIControllerType::None: break;
    case UIControllerType::Follow:
        // Without a target to follow, the panel keeps its own orientation and is placed along it.
        if (curFloowTarget) object().setPosition(curFloowTarget->position() + curFloowTarget->localRotation() * offset);
        else object().setPosition(head + object().forward() * defautDistance);
        break;
    case UIControllerType::HUD:
        // Uses the full direction of the head, so looking up raises the panel, unlike in
        // `FrontCenter`.
        object().setPosition(head + followTarget->forward() * defautDistance);
        object().setForward(followTarget->forward());
        break;
    case UIControllerType::FrontCenter: frontCenter(); break;
    }
}

// Panels stay in place for small turns of the head. They return to the front after a larger turn, or when the player
// has moved away.
void UIController::frontCenter() {
    Vector3 ahead = heading();
    // During a transition the destination counts, not the point reached so far.
    Vector3 place = isTransitioning ? transitionTarget.position : object().position();
    // With a distance of 1.5 the limit is 3. After a teleport of 5 metres, a panel that was in
    // front is at least 3.5 away and has to follow.
    bool isLeftBehind = distance(place, followTarget->position()) > 2 * defautDistance;
    bool isTurned = angle(ahead, panelDirection) > recenterAngleThreshold || panelDirection == Vector3(0);
    // `panelDirection` stays old until the transition ends, so the turn would still be seen and
    // restart the movement at each teleport. Only being left behind may restart it.
    if (isLeftBehind || (isTurned && !isTransitioning)) moveTo(ahead);
}

void UIController::moveTo(const Vector3& flatForward) {
    transitionDirection = flatForward;
    // Starting at the current pose lets a restarted transition continue without a jump.
    transitionStart = object().pose();
    transitionTarget = {followTarget->position() + flatForward * defautDistance, lookRotation(flatForward)};
    transitionStartTime = world().clock.time;
    isTransitioning = true;
}

void UIController::Update() {
    if (!isTransitioning) return;
    float elapsed = float(world().clock.time - transitionStartTime);
    // A duration of zero arrives at once and avoids the division. After 0.25 of 1 second, t is
    // 0.25 and s about 0.16, a slow start.
    float t = transitionDuration > 0 ? clamp01(elapsed / transitionDuration) : 1;
    float s = smoothStep(0, 1, t);
    object().setPose(lerp(transitionStart.position, transitionTarget.position, s),
                     slerp(transitionStart.rotation, transitionTarget.rotation, s));
    if (t < 1) return;
    isTransitioning = false;
    // The new direction counts as placed only on arrival.
    panelDirection = transitionDirection;
}

void UIController::ForceFrontCenter() {
    if (!followTarget) return;
    // A running transition would otherwise pull the panel away again in the next `Update`.
    isTransitioning = false;
    panelDirection = heading();
    object().setPose(followTarget->position() + panelDirection * defautDistance, lookRotation(panelDirection));
}

void UIController::SetCurDir() {
    if (!followTarget) return;
    if (isFloow && curFloowTarget) object().setLocalRotation(curFloowTarget->localRotation());
    else object().setForward(heading());
    // The handles come last, when the panel already has its new orientation.
    for (UIMove* handle : object().allInChildren<UIMove>()) handle->SetCurDir();
}

// The position follows the head's pitch, but the orientation is horizontal, so the panel stays
// upright.
void UIController::SetFollowTargetForward() {
    if (!followTarget) return;
    object().setPosition(followTarget->position() + followTarget->forward() * defautDistance);
    object().setForward(heading());
}

void UIController::SetFloowFlag(bool fFlag) {
    isFloow = fFlag;
    uiControllerType = fFlag ? UIControllerType::Follow : UIControllerType::None;
}

// False selects `None`, even if another mode was active.
void UIController::SetFrontCenterFlag(bool fFlag) {
    uiControllerType = fFlag ? UIControllerType::FrontCenter : UIControllerType::None;
}
void UIController::SetHUDFlag(bool fFlag) { uiControllerType = fFlag ? UIControllerType::HUD : UIControllerType::None; }

void UILookCamer::onStart() { mainCamera = Camera::main(); }

void UILookCamer::onFrame() {
    if (!mainCamera) return;
    Vector3 away = object().position() - mainCamera->object().position();
    away.y = 0;
    // Within about 3 cm horizontally the direction is too unstable, so the old orientation stays.
    if (lengthSquared(away) > 0.001f) object().setForward(away);
}

void UIMovement::onFrame() {
    if (!m_Camera) return;
    Vector3 place = object().position(), eye = m_Camera->position();
    // Includes the height difference, so this object tilts, unlike with `UILookCamer`.
    if (!isZero(place - eye)) object().setForward(place - eye);
    Vector3 target = eye + flattened(m_Camera->forward()) * 2.0f;
    // Covers a share of the remaining way: at 0.02 seconds per frame, a fifth each time, so it
    // slows down near the target.
    object().setPosition(lerp(place, {target.x, place.y, target.z}, world().clock.frameTime * 10));
}

DESCRIBE_ENUM(UIController::UIControllerType, None, Follow, HUD, FrontCenter);
DESCRIBE(UIController, Component) {
    FIELDS(followTarget, offset, curFloowTarget, isFloow, uiControllerType, SmoothGroupSize, defautDistance,
           recenterAngleThreshold, transitionDuration);
    METHODS(Update, OnAfterMove, ForceFrontCenter, SetCurDir, SetFollowTargetForward, SetFloowFlag, SetFrontCenterFlag,
            SetHUDFlag, SetUIControllerType, SetFloowTransform);
}

DESCRIBE(UILookCamer, Component) { field<&Self::mainCamera>("mainCamera"); }
DESCRIBE(UIMovement, Component) { field<&Self::m_Camera>("m_Camera"); }
