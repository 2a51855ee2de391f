/*
 * Passes the attaching and detaching of a syringe on to scripts, and moves a liquid towards a
 * requested level. `SetLiquidLevel` just stores the target; `onFrame` then changes the visible
 * level step by step and raises `OnFinishEvent` on arrival.
 */
#include "game/props/potion_bottle.h"

#include "engine/reflect/join.h"
#include "game/base/call_if_set.h"
#include "game/props/syringe.h"

using namespace engine;

void PotionBottle::onCreate() { body = object().get<Body>(); }
void PotionBottle::OnAttachSyringe(SyringeControll* syringe) { callIfSet(luaFuncOnAttachedAmmo, luaObject, syringe); }
void PotionBottle::OnDetachSyringe(SyringeControll* syringe) { callIfSet(luaFuncOnDetachedAmmo, luaObject, syringe); }
void PotionBottle::switchGrabbable(bool on) {
    if (GrabbaleTarget) GrabbaleTarget->setEnabled(on);
}

void PotionBottle::EnableAllCollider(bool enable) {
    for (Collider* collider : object().allInChildren<Collider>(true)) collider->setEnabled(enable);
}

// --- the liquid

void FluidFillController::onCreate() {
    if (!liquidRenderer) liquidRenderer = object().get<Liquid>();
    // The level at creation counts as full. The target is set to it too, so the liquid rests until
    // another level is requested.
    if (liquidRenderer) fullLevel = finalLevel = liquidRenderer->level;
}

void FluidFillController::SetLiquidLevel(float level) {
    isFinished = false;
    finalLevel = level;
    // Raised on the request for an empty level, before the liquid has visibly drained.
    if (nearlyEqual(level, 0)) _onClearLiquidEvent.raise();
}

void FluidFillController::RecoverLiquid(bool immediately) {
    SetLiquidLevel(fullLevel);
    // The level then equals the target, so `onFrame` has nothing to move and raises no finish
    // event.
    if (immediately && liquidRenderer) liquidRenderer->level = fullLevel;
}

void FluidFillController::onFrame() {
    bool isPaused = world().clock.frameTime <= 0;
    if (isPaused || !liquidRenderer || nearlyEqual(liquidRenderer->level, finalLevel)) return;
    float level = liquidRenderer->level;
    // `speed` is a step per frame, not per second. From 0.5 to 0.42 with a speed of 0.05, the
    // level goes to 0.45, and then the remaining 0.03 is covered in one step.
    direction = level > finalLevel ? -1 : 1;
    // Stop exactly at the level; otherwise the liquid would oscillate around it.
    float next = std::abs(finalLevel - level) <= speed ? finalLevel : level + direction * speed;
    // A target outside the range is never reached: the liquid stops at the limit and
    // `OnFinishEvent` isn't raised.
    liquidRenderer->level = clamp(next, minRange, maxRange);
    // `isFinished` limits the event to once per call of `SetLiquidLevel`.
    if (nearlyEqual(liquidRenderer->level, finalLevel) && !std::exchange(isFinished, true)) OnFinishEvent.raise();
}

DESCRIBE(PotionBottle, Component) {
    FIELDS(TargetPosition, TargetEulerAngles, GrabbaleTarget, luaObject, luaFuncOnAttachedAmmo, luaFuncOnDetachedAmmo);
    PROPERTIES(RB);
    METHODS(OnAttachSyringe, OnDetachSyringe, ResetLocalPosition, DisableGrabbable, EnableGrabbable, EnableAllCollider);
}

static void registerOnClear(FluidFillController& liquid, Keep<Function> callback) {
    join(liquid._onClearLiquidEvent, callback);
}

static void unregisterOnClear(FluidFillController& liquid, Keep<Function> callback) {
    leave(liquid._onClearLiquidEvent, callback);
}
DESCRIBE(FluidFillController, Component) {
    FIELDS(liquidRenderer, speed, fullLevel, finalLevel, minRange, maxRange);
    // Listed under a name that differs from the member's, so renaming the member must not change
    // this string.
    event<&Self::_onClearLiquidEvent>("OnClearLiquid");
    EVENTS(OnFinishEvent);
    METHODS(SetLiquidLevel, ClearLiquid, RecoverLiquid);
    extension<registerOnClear>("RegisterOnClearEvent");
    extension<unregisterOnClear>("UnregisterOnClearEvent");
}
