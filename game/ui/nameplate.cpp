/*
 * Moves a reputation bar and two numbers towards their goals, a step in each frame. Setting a goal
 * changes nothing on screen; onFrame moves the bar and lets count work out the next value of each
 * number, which show writes to the labels. SetReputation and SetGoldCoin don't set goals
 * themselves but call functions of the behaviour tree.
 */
#include "game/ui/nameplate.h"

#include "game/scripts/observer.h"

using namespace engine;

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
    // The bar moves by a fixed step per frame, independently of the number: a full bar takes about
    // 100 frames.
    shownFill = moveTowards(shownFill, targetFill, fillStep);
    if (ReputationIcon) ReputationIcon->setFillAmount(shownFill);
    count(reputation);
    count(coins);
}

void NameplateController::count(Count& number) {
    // `distance` is fixed when the goal is set, so the speed stays constant. A distance of 2800 in
    // 2.8 seconds gives 20 for a frame of 0.02 seconds. A duration of zero jumps to the goal.
    float step = MaxUpdateDuration > 0 ? world().clock.frameTime * float(number.distance) / MaxUpdateDuration
                                       : float(number.distance);
    step = std::max(step, float(MinUpdateStep));
    int left = number.goal - number.shown;
    // A step longer than the rest lands on the goal. The next frame passes the goal again, and
    // this unchanged value makes show stop the animation.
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
        if (isMoving && !number.isMoving) animator->play("New Animation");
    }
    number.isMoving = isMoving;
    // `isWritten` lets the first call through, so that the labels also get an initial 0.
    if (!isMoving && number.isWritten) return;
    number.isWritten = true;
    number.shown = value;
    for (auto& label : {this->*number.still, copy})
        if (label) label->setText(std::to_string(value));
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
