/*
 * Lets tweezers play an animation to and fro by their squeeze. `ShapeChangeProxy` hands the
 * squeeze to `ChangeShape`, which sets the target time and the direction of play. `onFrame` then
 * stops the animation at the target, or bursts the part when the animation reaches its end.
 * `burst` reports back to the latest proxy, which forgets the part and has the tweezers let go.
 */
#include "game/props/shape_change.h"

#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/tweezers.h"

#include <cmath>

using namespace engine;

void ShapeChangeController::SetExtensionsBehaviourTree(ExtensionsBehaviourTree* bridge) { enc = bridge; }
void ShapeChangeController::setSpeed(float value) {
    if (!animator) return;
    animator->setFloat("speed", value);
    speed = animator->getFloat("speed");
}

void ShapeChangeController::ChangeShape(float to, ShapeChangeProxy* whoChangedMe) {
    if (alreadyDestroyed) return;
    if (std::isnan(to)) return logError("ShapeChangeController ChangeShape, end is NaN");
    if (!animator) return logError("ShapeChangeController ChangeShape, animator is null or in setting");
    if (!animator->hasState(stateName))
        return logError("ShapeChangeController ChangeShape, Animator state not found: {0}", stateName);
    int64_t now = int64_t(world().clock.unscaledTime * 1000);
    bool isLetGo = nearlyEqual(to, 0);
    // Limits how often the squeeze restarts the animation. At an interval of 100, a change 50 ms
    // after the last is dropped, but letting go (0) passes at any time, or the part could stay
    // squeezed.
    if (!isLetGo && now - lastShapeChangeTime < shapeChangeInterval) return;
    lastShapeChangeTime = now;
    latestTweezers = whoChangedMe;
    // Continue from the animator's current time; the stored one would undo this frame's progress.
    normalizedTime = animator->currentState().normalizedTime;
    // At time 0.3, a target of 0.5 plays forwards at speed 2, and a target of 0.1 backwards at -2.
    bool isBack = to < normalizedTime;
    setSpeed(isBack ? -2 : 2);
    animator->play(stateName, 0, clamp01(normalizedTime));
    end = to;
    afterInit = true;
}

void ShapeChangeController::onFrame() {
    if (alreadyDestroyed) return;
    if (!animator) return logError("ShapeChangeController Update, animator is null or in setting");
    normalizedTime = animator->currentState().normalizedTime;
    // Before the first accepted squeeze, the animator's time can neither burst the part nor stop
    // the animation.
    if (!afterInit) return;
    // Tested before the target, so a squeeze to 1 bursts the part instead of resting there.
    if (normalizedTime >= 1) return burst();
    float pace = animator->getFloat("speed");
    if ((pace < 0 && normalizedTime <= end) || (pace > 0 && normalizedTime >= end)) setSpeed(0);
}

void ShapeChangeController::burst() {
    // Set first, so that `ChangeShape` and `onFrame` do nothing from now on and the burst happens
    // once, even if the calls below lead back here.
    alreadyDestroyed = true;
    normalizedTime = 0;
    setSpeed(0);
    Ref<ShapeChangeProxy> tweezers = std::exchange(latestTweezers, nullptr);
    if (enc) enc->PlayGrabbedEffect(&object());
    if (tweezers) tweezers->closestClampableOnDestroy();
}

void ShapeChangeProxy::ShapeChange(float normalizedTime) {
    if (closestClampable && closestClampable->isEnabled()) closestClampable->ChangeShape(normalizedTime, this);
}

void ShapeChangeProxy::closestClampableOnDestroy() {
    // Forgets the part before the release, so that a squeeze reported during it no longer reaches
    // the burst part.
    RemoveClosestClampable();
    if (controller) controller->TryReleaseByGrabber();
}

DESCRIBE(ShapeChangeController, Component) {
    FIELDS(enc, animator, stateName);
    field<&Self::afterInit>("afterInit").isStored = false;
    FIELDS(end, speed);
    field<&Self::normalizedTime>("normalizedTime").isStored = false;
    FIELDS(shapeChangeInterval, setSpeedTimes, alreadyDestroyed);
    METHODS(SetExtensionsBehaviourTree, ChangeShape, setSpeed);
}
DESCRIBE(ShapeChangeProxy, Component) {
    FIELDS(propItem, controller, closestClampable);
    METHODS(SetClosestClampable, RemoveClosestClampable, ShapeChange, closestClampableOnDestroy);
}
