#pragma once

#include "engine/animation/timeline.h"
#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/movers.h"
#include "game/ui/pressable_button.h"
#include "game/ui/star_stages.h"

// The glass before a cell of the cabinet. Its time line shows how it breaks.
class GlassCover : public engine::Component {
public:
    void BreakGlass(bool playEffect);
    void RecoverGlass();
    void onCreate() override { _playable = object().get<engine::TimelinePlayer>(); }

private:
    engine::Ref<engine::TimelinePlayer> _playable;
};

// A cell of the cabinet with its button, glass and label.
class CabinetGrid : public engine::Component {
public:
    engine::Ref<engine::SceneObject> snapZone; // where its things lie
    engine::Ref<engine::SceneObject> buttonRoot;
    engine::Ref<PressableButton> button;
    engine::Ref<GlassCover> glass;
    engine::Ref<engine::Label> unlockTips;
    engine::Ref<RigidMoveHelper> pushHelper;

    bool IsGlassBroken() const { return isGlassBroken; }
    void BreakGrid(bool playEffect);
    void RecoverGrid();
    void GrabItem(engine::SceneObject* t);
    void SetTip(const std::string& tip, int fontSize);
    void ShowButton() { show(true); }
    void HideButton() { show(false); }
    void onCreate() override;
    void onStep() override;

private:
    void freeBodies();
    void show(bool shows);
    void switchOn(bool on);
    std::vector<engine::Ref<engine::Component>> parts; // colliders and renderers of the button
    engine::Vector3 freeWay{0};
    bool isGlassBroken = false;
};

// A cabinet of things behind glass. A cell's button asks the scripts for what is in it, a level's button for a better
// one, which wants a reputation.
class Cabinet : public engine::Component {
public:
    std::vector<engine::Ref<CabinetGrid>> cabinetGrids;
    std::vector<engine::Ref<PressableButton>> propLevelButtons;
    engine::Ref<engine::Collider> cabinetCollider; // lets the buttons through
    engine::Ref<engine::Body> connectedRb;
    float gridPressLimit = 0.004f, reputationPressLimit = 0.004f; // metres that a button goes in
    float pressBounciness = 0.1f, pressSpring = 40, pressDamper = 8, jointMaxForce = 100;
    float buttonMass = 0.1f;                                 // kg
    std::vector<engine::Ref<engine::Image>> ReputationIcons; // bars, all the same
    float bothEndsGap = 0.02f, middleGap = 0.06f;
    std::vector<int> starsLimit{0, 500, 2000, 5000};           // also what each level's button wants
    engine::Callback<void(int number)> AfterGridButtonPressed; // from 1 on

    int Reputation() const { return _reputation; }
    void setReputation(int value);
    bool IsGridShow(int index) const;
    void HideGrid(int index, bool playEffect);
    void ShowGrid(int index);
    void ReputationButtonSimulatePress(int index);
    void OnReputationButtonPressed(int index, int value);
    void GridSnapItems(int gridIndex, engine::SceneObject* t);
    void SetGridTips(int gridIndex, const std::string& tip, int fontSize);
    void ShowGridTips(int gridIndex);
    void HideGridTips(int gridIndex);

    void onCreate() override;
    void onStart() override;
    void onFrame() override;

private:
    CabinetGrid* grid(int index) const; // none where there is none
    void setUp(PressableButton& button, int index, float travel);
    void OnGridButtonPressed(int index, int value);
    PressableButtonState judge(int index) const;

    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<Hestan::GrabbableHaptics> haptics;
    engine::Ref<PressableButton> _pressedButton; // the level's, last
    float _processStep = 0.01f, _finalProcess = 0, _process = 0;
    int _reputation = 0;
};
