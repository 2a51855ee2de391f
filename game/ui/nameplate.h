#pragma once

#include "engine/animation/animator.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/ui/star_stages.h"

// Shows the player's reputation as a bar and a number, and the coins as a number. Both numbers count up or down to the
// values that scripts set.
class NameplateController : public engine::Component {
public:
    engine::Ref<engine::Image> ReputationIcon; // the reputation bar
    // The second label of each pair is animated while the number changes.
    engine::Ref<engine::Label> ReputationText1, ReputationText2, GoldCoinText1, GoldCoinText2;
    engine::Ref<engine::Animator> ReputationAnimator, GoldCoinAnimator;
    float BothEndsGap = 0.02f, MiddleGap = 0.06f; // gaps at both ends and between the stages, as fractions of the bar
    float SmileFaceGap = 0;                       // length of a stage, as a fraction of the bar
    std::vector<int> StarsLimit{0, 500, 2000, 5000};
    float MaxUpdateDuration = 2.8f; // maximum seconds until a number reaches its new value
    int MinUpdateStep = 10;         // minimum change of a number in a frame

    int Reputation() const { return reputation.goal; }
    void setReputation(int value);
    int GoldCoin() const { return coins.goal; }
    void setGoldCoin(int value) { coins.setGoal(value); }
    int ShowReputation() const { return reputation.shown; }
    void setShowReputation(int value) { show(reputation, value); }
    int ShowGoldCoin() const { return coins.shown; }
    void setShowGoldCoin(int value) { show(coins, value); }
    float Process() const { return shownFill; }
    void SetReputation(int v) { callScripts("set_reputation", v); }
    void SetGoldCoin(int v) { callScripts("set_gold_coin", v); }
    void RefreshGoldCoinAndReputation();

    void onCreate() override;
    void onFrame() override;

private:
    struct Count {
        engine::Ref<engine::Label> NameplateController::*still, NameplateController::*moving;
        engine::Ref<engine::Animator> NameplateController::*animator;
        int goal = 0, shown = 0, distance = 0;
        bool isWritten = false, isMoving = false;
        void setGoal(int value) { goal = value, distance = std::abs(value - shown); }
    };
    void count(Count& number);
    void show(Count& number, int value);
    void callScripts(const char* function, int value);

    Count reputation{&NameplateController::ReputationText1, &NameplateController::ReputationText2,
                     &NameplateController::ReputationAnimator};
    Count coins{&NameplateController::GoldCoinText1, &NameplateController::GoldCoinText2,
                &NameplateController::GoldCoinAnimator};
    engine::Ref<ExtensionsBehaviourTree> enc;
    float fillStep = 0.01f, targetFill = 0, shownFill = 0;
};
