#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/tween.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/ui/star_stages.h"

// The player's reputation, as a bar and a number, and coins. Both count towards what the scripts set.
class NameplateController : public engine::Component {
public:
    engine::Ref<engine::Image> ReputationIcon; // the bar
    engine::Ref<engine::Label> ReputationText1, ReputationText2, GoldCoinText1,
        GoldCoinText2; // the second ones move while they count
    engine::Ref<engine::Animator> ReputationAnimator, GoldCoinAnimator;
    float BothEndsGap = 0.02f, MiddleGap = 0.06f, SmileFaceGap = 0; // parts of the bar; the last: of a stage
    std::vector<int> StarsLimit{0, 500, 2000, 5000};
    float MaxUpdateDuration = 2.8f; // seconds of a count
    int MinUpdateStep = 10;         // a frame, at least

    int Reputation() const { return reputation.goal; }
    void setReputation(int value);
    int GoldCoin() const { return coins.goal; }
    void setGoldCoin(int value) { coins.aim(value); }
    int ShowReputation() const { return reputation.shown; }
    void setShowReputation(int value) { show(reputation, value); }
    int ShowGoldCoin() const { return coins.shown; }
    void setShowGoldCoin(int value) { show(coins, value); }
    float Process() const { return _process; }
    void SetReputation(int v) { tell("set_reputation", v); }
    void SetGoldCoin(int v) { tell("set_gold_coin", v); }
    void RefreshGoldCoinAndReputation();

    void onCreate() override;
    void onFrame() override;

private:
    struct Count {
        engine::Ref<engine::Label> NameplateController::*still, NameplateController::*moving;
        engine::Ref<engine::Animator> NameplateController::*animator;
        int goal = 0, shown = 0, way = 0;
        bool isWritten = false, isMoving = false;
        void aim(int value) { goal = value, way = std::abs(value - shown); }
    };
    void count(Count& number);
    void show(Count& number, int value);
    void tell(const char* function, int value);

    Count reputation{&NameplateController::ReputationText1, &NameplateController::ReputationText2,
                     &NameplateController::ReputationAnimator};
    Count coins{&NameplateController::GoldCoinText1, &NameplateController::GoldCoinText2,
                &NameplateController::GoldCoinAnimator};
    engine::Ref<ExtensionsBehaviourTree> enc;
    float _processStep = 0.01f, _finalProcess = 0, _process = 0;
};

// A number that counts up once, before the plain one comes back.
class economyUI : public engine::Component {
public:
    engine::Ref<engine::SceneObject> coinEffectNumber, coinTrueNumber, reputationEffectNumber, reputationTrueNumber;
    engine::Ref<engine::Label> coinEffectNumberTop, coinEffectNumberBase, reputationEffectNumberTop,
        reputationEffectNumberBase;
    engine::Ref<engine::Animator> coinAnimator, reputationAnimator;
    float varyDuration = 2.8f; // seconds

    void StartCoinEffect(int startValue, int endValue) { begin(coin(), startValue, endValue); }
    void StartReputationEffect(int startValue, int endValue) { begin(reputation(), startValue, endValue); }
    void StopCoinEffect() { end(coin()); }
    void StopReputationEffect() { end(reputation()); }
    void onDisable() override;

private:
    struct Effect {
        engine::Ref<engine::SceneObject>&effect, &plain;
        engine::Ref<engine::Label>&top, &base;
        engine::Ref<engine::Animator>& animator;
        engine::Keep<engine::Tween>& tween;
    };
    Effect coin() {
        return {coinEffectNumber, coinTrueNumber, coinEffectNumberTop, coinEffectNumberBase, coinAnimator, coinTween};
    }
    Effect reputation() {
        return {reputationEffectNumber,     reputationTrueNumber, reputationEffectNumberTop,
                reputationEffectNumberBase, reputationAnimator,   reputationTween};
    }
    void begin(Effect effect, int from, int to);
    void end(Effect effect);
    engine::Keep<engine::Tween> coinTween, reputationTween;
};
