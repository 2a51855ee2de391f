/*
 * Offers ready-made settings for how a hand returns to its rest pose after an animation. Each
 * factory method fills a new preset through one helper, and ApplyTo transfers its switch, duration
 * and curve to an animation config, from which the executors read them.
 */
#include "game/gestica/restore_preset.h"

#include "engine/core/log.h"

using namespace engine;

namespace Gestica::Core {

// A null config is ignored. The name and description are not transferred.
void PositionRestorePreset::ApplyTo(FirstPersonAnimationConfig* config) const {
    if (!config) return;
    config->RestoreToInitialPositionOnComplete = enableRestore;
    config->RestoreDuration = restoreDuration;
    config->RestoreCurve = restoreCurve;
}

// Changes nothing: it only logs that the return has to be set up in FirstPersonAnimationConfig.
void PositionRestorePreset::ApplyTo(const PunchAnimationSettings* settings) const {
    if (settings)
        logInfo("位置恢复设置需要在FirstPersonAnimationConfig中配置: EnableRestore={0}, Duration={1}", enableRestore,
                restoreDuration);
}

static Keep<PositionRestorePreset> preset(const char* name, const char* description, float duration, Curve curve,
                                          bool enabled = true) {
    auto made = make<PositionRestorePreset>();
    made->presetName = name;
    made->description = description;
    made->enableRestore = enabled;
    made->restoreDuration = duration;
    made->restoreCurve = std::move(curve);
    return made;
}

Keep<PositionRestorePreset> PositionRestorePreset::CreateDefault() {
    return preset("Default", "标准的位置恢复设置", 0.3f, Curve::easeInOut(0, 0, 1, 1));
}
Keep<PositionRestorePreset> PositionRestorePreset::CreateFast() {
    return preset("Fast Restore", "快速恢复到初始位置", 0.15f, {{{0, 0, 0, 3}, {1, 1, 0, 0}}});
}
Keep<PositionRestorePreset> PositionRestorePreset::CreateSlow() {
    return preset("Slow Restore", "缓慢恢复到初始位置", 0.8f, {{{0, 0, 0, 0}, {1, 1, 2, 0}}});
}
// Passes the rest pose by 20% at 0.36 s, falls short by 10% at 0.48 s and arrives at 0.6 s.
Keep<PositionRestorePreset> PositionRestorePreset::CreateBounce() {
    return preset("Bounce Restore", "带弹跳效果的恢复", 0.6f, {{{0, 0}, {0.6f, 1.2f}, {0.8f, 0.9f}, {1, 1}}});
}
// Swings around the rest pose with shrinking errors: 1.3, 0.8, 1.1, then 1.
Keep<PositionRestorePreset> PositionRestorePreset::CreateElastic() {
    return preset("Elastic Restore", "弹性恢复效果", 1, {{{0, 0}, {0.5f, 1.3f}, {0.7f, 0.8f}, {0.85f, 1.1f}, {1, 1}}});
}
// With the switch off, CompleteAnimation leaves the hand at its end pose. A return started
// directly still works and, with a duration of 0, ends in its first update.
Keep<PositionRestorePreset> PositionRestorePreset::CreateDisabled() {
    return preset("No Restore", "禁用位置恢复", 0, Curve::linear(0, 0, 1, 1), false);
}

}

using engine::Asset;
DESCRIBE(Gestica::Core::PositionRestorePreset, Asset) {
    FIELDS(enableRestore, restoreDuration, restoreCurve, presetName, description);
    // ApplyTo is overloaded, so the argument type selects the version for configs.
    method<Args<Gestica::FirstPersonAnimationConfig*>::of(&Self::ApplyTo)>("ApplyTo");
    METHODS(CreateDefault, CreateFast, CreateSlow, CreateBounce, CreateElastic, CreateDisabled);
}
