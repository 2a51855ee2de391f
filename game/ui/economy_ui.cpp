/*
 * Runs a tween that writes a rising or falling number into two labels while the plain number is
 * hidden. `begin` ends an earlier count of the same kind, swaps the objects and starts the tween;
 * `end` undoes this, whether the count finishes, is stopped or the component is disabled.
 */
#include "game/ui/economy_ui.h"

using namespace engine;

void economyUI::begin(Effect effect, int from, int to) {
    if (effect.tween) effect.tween->kill();
    auto write = [top = effect.top, base = effect.base](int value) {
        for (auto& label : {top, base})
            if (label) label->setText(std::to_string(value));
    };
    write(from);
    if (effect.plain) effect.plain->setActive(false);
    if (effect.effect) effect.effect->setActive(true);
    if (effect.animator) {
        effect.animator->setEnabled(true);
        effect.animator->play("New Animation");
    }
    // The address of the tween member tells which counter this is, so that `finish` can ask for
    // its members again later.
    bool isCoin = &effect.tween == &coinTween;
    auto finish = [this, isCoin] { end(isCoin ? coin() : reputation()); };
    auto show = [write, finish, to](float value) {
        write(int(value));
        if (int(value) == to) finish(); // small numbers reach their end value early
    };
    auto tween = tweens::value([from] { return float(from); }, show, float(to), from == to ? 0 : varyDuration);
    tween->snapping = true;
    tween->unscaled = world().clock.scale == 0; // the player can also earn coins on the pause menu
    tween->target = Ref<Object>(this);
    // For example, 16777217 becomes 16777216 as a float, so the comparison in `show` never matches
    // and only completion ends the count.
    tween->onComplete.add(*this, finish); // needed because a float can't represent every large number
    effect.tween = tween;
}

void economyUI::end(Effect effect) {
    // The member is emptied before the tween is killed, so a second call of `end` finds nothing to
    // kill.
    if (auto tween = std::exchange(effect.tween, nullptr)) tween->kill();
    if (effect.animator) effect.animator->setEnabled(false);
    if (effect.effect) effect.effect->setActive(false);
    if (effect.plain) effect.plain->setActive(true);
}

void economyUI::onDisable() {
    // Only a running count is stopped, so the objects of an idle counter keep their state.
    if (coinTween) StopCoinEffect();
    if (reputationTween) StopReputationEffect();
}

DESCRIBE(economyUI, Component) {
    FIELDS(coinEffectNumber, coinEffectNumberTop, coinEffectNumberBase, coinTrueNumber, coinAnimator,
           reputationEffectNumber, reputationEffectNumberTop, reputationEffectNumberBase, reputationTrueNumber,
           reputationAnimator, varyDuration);
    METHODS(StartCoinEffect, StartReputationEffect, StopCoinEffect, StopReputationEffect);
}
