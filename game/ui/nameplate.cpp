#include "game/ui/nameplate.h"

#include "game/scripts/observer.h"

using namespace engine;

static constexpr const char* countingState = "New Animation"; // the animation state of all counting numbers

void NameplateController::onCreate() {
    SmileFaceGap = StarStages{BothEndsGap, MiddleGap, {}}.stage();
    enc = object().get<ExtensionsBehaviourTree>();
}

void NameplateController::setReputation(int value) {
    reputation.setGoal(value);
    targetFill = StarStages{BothEndsGap, MiddleGap, StarsLimit}.filled(value);
}

void NameplateController::callScripts(const char* function, int value) {
    if (enc) enc->callRequired(function, value);
}
void NameplateController::RefreshGoldCoinAndReputation() {
    for (int64_t id : {80001, 80002}) Observer::Instance().Dispatch(id);
}

void NameplateController::onFrame() {
    shownFill = steppedTo(shownFill, targetFill, fillStep);
    if (ReputationIcon) ReputationIcon->setFillAmount(shownFill);
    count(reputation);
    count(coins);
}

void NameplateController::count(Count& number) {
    float step = MaxUpdateDuration > 0 ? world().clock.frameTime * float(number.distance) / MaxUpdateDuration
                                       : float(number.distance);
    step = std::max(step, float(MinUpdateStep));
    int left = number.goal - number.shown;
    show(number, step > float(std::abs(left)) ? number.goal : number.shown + (left > 0 ? int(step) : -int(step)));
}

void NameplateController::show(Count& number, int value) {
    bool isMoving = number.shown != value;
    auto& animator = this->*number.animator;
    auto& copy = this->*number.moving;
    if (copy) copy->setEnabled(isMoving);
    if (animator) {
        animator->setEnabled(isMoving);
        // Start the animation only once, otherwise it would restart in each frame.
        if (isMoving && !number.isMoving) animator->play(countingState);
    }
    number.isMoving = isMoving;
    if (!isMoving && number.isWritten) return;
    number.isWritten = true;
    number.shown = value;
    for (auto& label : {this->*number.still, copy})
        if (label) label->setText(std::to_string(value));
}

// --- counting in place of the plain number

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
        effect.animator->play(countingState);
    }
    bool isCoin = &effect.tween == &coinTween;
    auto finish = [this, isCoin] { end(isCoin ? coin() : reputation()); };
    auto show = [write, finish, to](float value) {
        write(int(value));
        if (int(value) == to) finish(); // small numbers reach their end value early
    };
    auto tween = tweens::value([from] { return float(from); }, show, float(to), from == to ? 0 : varyDuration);
    tween->snapping = true;
    tween->target = Ref<Object>(this);
    tween->onComplete.add(*this, finish); // needed because a float can't represent every large number
    effect.tween = tween;
}

void economyUI::end(Effect effect) {
    if (auto tween = std::exchange(effect.tween, nullptr)) tween->kill();
    if (effect.animator) effect.animator->setEnabled(false);
    if (effect.effect) effect.effect->setActive(false);
    if (effect.plain) effect.plain->setActive(true);
}

void economyUI::onDisable() {
    if (coinTween) StopCoinEffect();
    if (reputationTween) StopReputationEffect();
}

DESCRIBE(NameplateController, Component) {
    FIELDS(ReputationIcon, ReputationText1, ReputationText2, ReputationAnimator, BothEndsGap, MiddleGap);
    field<&Self::SmileFaceGap>("SmileFaceGap").isStored = false;
    FIELDS(StarsLimit, GoldCoinText1, GoldCoinText2, GoldCoinAnimator, MaxUpdateDuration, MinUpdateStep);
    property<&Self::Reputation, &Self::setReputation>("Reputation").isStored = false;
    property<&Self::GoldCoin, &Self::setGoldCoin>("GoldCoin").isStored = false;
    property<&Self::ShowReputation, &Self::setShowReputation>("ShowReputation").isStored = false;
    property<&Self::ShowGoldCoin, &Self::setShowGoldCoin>("ShowGoldCoin").isStored = false;
    METHODS(SetReputation, SetGoldCoin, RefreshGoldCoinAndReputation);
}

DESCRIBE(economyUI, Component) {
    FIELDS(coinEffectNumber, coinEffectNumberTop, coinEffectNumberBase, coinTrueNumber, coinAnimator,
           reputationEffectNumber, reputationEffectNumberTop, reputationEffectNumberBase, reputationTrueNumber,
           reputationAnimator, varyDuration);
    METHODS(StartCoinEffect, StartReputationEffect, StopCoinEffect, StopReputationEffect);
}
