/*
 * Lets two counters, coins and reputation, share one implementation. The public methods pick a
 * counter by building an `Effect`, a bundle of references to its members, and hand it to `begin`
 * or `end`.
 */
#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/tween.h"
#include "engine/ui/label.h"

// Counts from the old to the new number of coins or reputation. Meanwhile, an animated number replaces the plain one.
class economyUI : public engine::Component {
public:
    engine::Ref<engine::SceneObject> coinEffectNumber, coinTrueNumber, reputationEffectNumber, reputationTrueNumber;
    engine::Ref<engine::Label> coinEffectNumberTop, coinEffectNumberBase, reputationEffectNumberTop,
        reputationEffectNumberBase;
    engine::Ref<engine::Animator> coinAnimator, reputationAnimator;
    float varyDuration = 2.8f; // seconds

    void StartCoinEffect(int startValue, int endValue) { begin(coin(), startValue, endValue); }
    void StartReputationEffect(int startValue, int endValue) { begin(reputation(), startValue, endValue); }
    // Also works without a running count, and then just shows the plain number.
    void StopCoinEffect() { end(coin()); }
    void StopReputationEffect() { end(reputation()); }
    void onDisable() override;

private:
    // These are references, so that a tween assigned through the bundle lands in the component. A
    // bundle must not outlive its component.
    struct Effect {
        engine::Ref<engine::SceneObject>&effect, &plain;
        engine::Ref<engine::Label>&top, &base;
        engine::Ref<engine::Animator>& animator;
        engine::Keep<engine::Tween>& tween;
    };
    Effect coin() {
        // The order must match the fields of `Effect`, because several of them have the same type
        // and a swap would still compile.
        return {coinEffectNumber, coinTrueNumber, coinEffectNumberTop, coinEffectNumberBase, coinAnimator, coinTween};
    }

    Effect reputation() {
        return {reputationEffectNumber,     reputationTrueNumber, reputationEffectNumberTop,
                reputationEffectNumberBase, reputationAnimator,   reputationTween};
    }

    void begin(Effect effect, int from, int to);
    void end(Effect effect);
    // Set while a count runs and emptied by `end`; `onDisable` relies on this.
    engine::Keep<engine::Tween> coinTween, reputationTween;
};
