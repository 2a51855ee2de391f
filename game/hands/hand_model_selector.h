#pragma once

#include "game/controls/ui_pointer.h"
#include "game/hands/character_ik.h"

namespace Hestan {

// The pair of models that the player's hands wear, remembered from one game to the next.
class HandModelSelector : public engine::Component {
public:
    using Transform = engine::SceneObject;
    int DefaultHandsModel = 1;
    bool LoadHandSelectionFromPrefs = false;
    ControllerBinding ToggleHandsInput = ControllerBinding::RightThumbstickDown;
    engine::Ref<Transform> LeftHandGFXHolder, RightHandGFXHolder; // below the hands, with the models in them
    engine::Ref<CharacterIK> IKBody;

    void ChangeHandsModel(int childIndex, bool save);
    void CacheHandModels();
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    void bindAnimators(bool isPhysical);
    int _selectedHandGFX = 0;
    std::vector<engine::Ref<Transform>> leftHandModels, rightHandModels;
    engine::Ref<Transform> activatedLeftModel, activatedRightModel;
    engine::Ref<UIPointer> uiPoint;
};

// A region that gives its model to hands that enter it.
class HandModelSwitcher : public engine::Component {
public:
    int HandModelId = 1;
    engine::Ref<HandModelSelector> hms;
    void onStart() override;
    void onTriggerEnter(engine::Collider& other) override;
};

}
