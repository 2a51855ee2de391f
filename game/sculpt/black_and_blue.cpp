/*
 * Works through `HurtPairs` with at most one blow per frame, waiting for each target's
 * initialization first. The index `next` is a member, so a routine restarted by onEnable() goes on
 * with the pair it had reached.
 */
#include "game/sculpt/black_and_blue.h"

#include "game/sculpt/plastrel_realtime.h"

using namespace engine;

Routine BlackAndBlue::hurtAll() {
    while (next < HurtPairs.size()) {
        Ref<Plastrel_ModelBindingHelper> target = HurtPairs[next].target;
        if (!target || !HurtPairs[next].RayTarget) {
            logError("HurtPair target or RayTarget is null at index: {0}", next++);
            continue;
        }
        while (target && !target->isRunInitFinish) co_await nextFrame();
        // The index advances before the blow, so a pair whose GenHurt() fails isn't tried again.
        GenHurt(int(next++));
        co_await nextFrame();
    }
}

// Continues after the patient was deactivated.
void BlackAndBlue::onEnable() {
    // `hurting` is empty until onStart() has run, which keeps an earlier onEnable() from starting
    // a second routine.
    if (hurting && !hurting->isRunning()) hurting = start(hurtAll());
}

bool BlackAndBlue::GenHurt(int idx) {
    if (idx < 0 || idx >= getHurtCount()) return false;
    const HurtPair& pair = HurtPairs[size_t(idx)];
    Plastrel_Realtime* brush = *Plastrel_Realtime::instance;
    if (!brush || !pair.target || !pair.target->modelObject || !pair.RayTarget) return false;
    model = pair.target->modelObject->get<Plastrel_Model>();
    if (!model) return false;
    // Radius and strength are drawn anew for each blow.
    float radius = chance().range(HitRadioMinMax.x, HitRadioMinMax.y),
          intensity = chance().range(HitIndentityMinMax.x, HitIndentityMinMax.y);
    return brush->Kdt_OnCustomHitSculpting(model, pair.RayTarget->position(), pair.RayTarget->forward(), true, radius,
                                           intensity, false);
}

DESCRIBE(BlackAndBlue::HurtPair, Record) { FIELDS(target, RayTarget); }
DESCRIBE(BlackAndBlue, Component) {
    FIELDS(HitRadioMinMax, HitIndentityMinMax, HurtPairs);
    METHODS(getHurtCount, GenHurt);
}
