#include "game/sculpt/black_and_blue.h"

#include "game/sculpt/plastrel_realtime.h"

using namespace engine;

Routine BlackAndBlue::hurtAll() {
    for (size_t i = 0; i < HurtPairs.size(); ++i) {
        Ref<Plastrel_ModelBindingHelper> target = HurtPairs[i].target;
        if (!target || !HurtPairs[i].RayTarget) {
            logError("HurtPair target or RayTarget is null at index: {0}", i);
            continue;
        }
        while (target && !target->isRunInitFinish) co_await nextFrame();
        GenHurt(int(i));
        co_await nextFrame();
    }
}

bool BlackAndBlue::GenHurt(int idx) {
    if (idx < 0 || idx >= getHurtCount()) return false;
    const HurtPair& pair = HurtPairs[size_t(idx)];
    Plastrel_Realtime* brush = *Plastrel_Realtime::instance;
    if (!brush || !pair.target || !pair.target->modelObject || !pair.RayTarget) return false;
    model = pair.target->modelObject->get<Plastrel_Model>();
    if (!model) return false;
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
