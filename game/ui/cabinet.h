#pragma once

#include "engine/ui/image.h"
#include "engine/ui/label.h"
#include "game/props/rigid_move_helper.h"
#include "game/ui/pressable_button.h"
#include "game/ui/star_stages.h"

// The glass in front of a cabinet cell. Its timeline shows how the glass breaks.
class GlassCover : public engine::Component {
public:
    void BreakGlass(bool playEffect);
    void RecoverGlass();
};

// A cell of the cabinet with its button, glass and label.
class CabinetGrid : public engine::Component {
public:
    engine::Ref<engine::SceneObject> snapZone; // the parent of the cell's items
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
    void findParts();
    void constrainBodies();
    void show(bool shows);
    void setPartsEnabled(bool on);
    std::vector<engine::Ref<engine::Component>> parts; // colliders and renderers of the button
    engine::Vector3 movementAxis{0};
    bool hasParts = false, isGlassBroken = false;
};

// A cabinet with items behind glass. The button of a cell requests its content from the scripts. The button of a level
// requests better items, which need enough reputation.
class Cabinet : public engine::Component {
public:
    std::vector<engine::Ref<CabinetGrid>> cabinetGrids;
    std::vector<engine::Ref<PressableButton>> propLevelButtons;
    engine::Ref<engine::Collider> cabinetCollider; // the cabinet's own collider; it doesn't collide with the buttons
    engine::Ref<engine::Body> connectedRb;
    float gridPressLimit = 0.004f, reputationPressLimit = 0.004f; // travel of the buttons in metres
    float pressBounciness = 0.1f, pressSpring = 40, pressDamper = 8, jointMaxForce = 100;
    float buttonMass = 0.1f;                                 // kg
    std::vector<engine::Ref<engine::Image>> ReputationIcons; // bars that all show the same reputation
    float bothEndsGap = 0.02f, middleGap = 0.06f;
    // Reputation at the start of the first stage and at the end of each one. A level button requires the value at its
    // index.
    std::vector<int> starsLimit{0, 500, 2000, 5000};
    engine::Callback<void(int number)> AfterGridButtonPressed; // receives the number of the cell, from 1

    int Reputation() const { return reputation; }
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

    void onStart() override;
    void onFrame() override;

private:
    CabinetGrid* grid(int index) const; // null if there is no such cell
    void setUp(PressableButton& button, int index, float travel);
    void OnGridButtonPressed(int index, int value);
    PressableButtonState stateOfLevel(int index) const;

    engine::Ref<PressableButton> pressedLevelButton; // the level button that was pressed last
    int pressedLevel = 0;                            // its index
    float fillStep = 0.01f, targetFill = 0, shownFill = 0;
    int reputation = 0;
};
