#pragma once

#include "game/controls/ui_pointer.h"
#include "game/hands/character_ik.h"

namespace Hestan {

// Selects the models of the player's hands, and stores the selection in the settings.
class HandModelSelector : public engine::Component {
public:
    using Transform = engine::SceneObject;
    int DefaultHandsModel = 1;
    bool LoadHandSelectionFromPrefs = false;
    ControllerBinding ToggleHandsInput = ControllerBinding::RightThumbstickDown;
    engine::Ref<Transform> LeftHandGFXHolder, RightHandGFXHolder; // parents of the models to choose from
    engine::Ref<CharacterIK> IKBody;

    void ChangeHandsModel(int childIndex, bool save);
    void CacheHandModels();
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void bindAnimators(bool isPhysical);
    int selectedModel = 0;
    std::vector<engine::Ref<Transform>> leftHandModels, rightHandModels;
    engine::Ref<Transform> activatedLeftModel, activatedRightModel;
    engine::Ref<UIPointer> uiPoint;
};

// A trigger region that selects `HandModelId` when a hand enters it.
class HandModelSwitcher : public engine::Component {
public:
    int HandModelId = 1;
    engine::Ref<HandModelSelector> hms;
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;
};

}
