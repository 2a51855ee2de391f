/*
 * Switches the player's visible hands between pairs of models, one child of each holder, matched
 * by index. Start-up, the toggle input and the trigger regions all end in `ChangeHandsModel`,
 * which hides the previous pair, shows the new one and then adapts the hand animators, the IK body
 * and the UI pointer to it. These adaptations are chosen by the name of the left model, so
 * renaming a model can change how the hands behave.
 */
#include "game/hands/hand_model_selector.h"

#include "game/controls/extension_methods.h"
#include "game/grab/grabbable.h"
#include "game/hands/hand_controller.h"

using namespace engine;

namespace Hestan {

static constexpr const char* selectionSetting = "HandSelection";

// The pointer and the model lists must be in place before the first selection, which uses both.
// Nothing is saved here, because the index comes from the settings or is the default.
void HandModelSelector::onStart() {
    uiPoint = object().inChildren<UIPointer>();
    CacheHandModels();
    ChangeHandsModel(LoadHandSelectionFromPrefs ? int(world().settings->whole(selectionSetting, DefaultHandsModel))
                                                : DefaultHandsModel,
                     false);
}

void HandModelSelector::onFrame() {
    if (ExtensionMethods::GetDown(ToggleHandsInput)) ChangeHandsModel(selectedModel + 1, LoadHandSelectionFromPrefs);
}

void HandModelSelector::CacheHandModels() {
    auto modelsIn = [](SceneObject* holder) {
        return holder ? std::vector<Ref<SceneObject>>{holder->children().begin(), holder->children().end()}
                      : std::vector<Ref<SceneObject>>();
    };
    leftHandModels = modelsIn(LeftHandGFXHolder);
    rightHandModels = modelsIn(RightHandGFXHolder);
}

void HandModelSelector::ChangeHandsModel(int childIndex, bool save) {
    for (auto* model : {&activatedLeftModel, &activatedRightModel})
        if (*model) (*model)->setActive(false);
    // The shorter list sets the limit, so that both hands get a model. With 4 left and 3 right
    // models, index 3 becomes 0; this also makes the toggle input start over after the last pair.
    bool isKnown = childIndex >= 0 && size_t(childIndex) < std::min(leftHandModels.size(), rightHandModels.size());
    selectedModel = isKnown ? childIndex : 0;
    auto activate = [this](const std::vector<Ref<SceneObject>>& models) {
        Ref<SceneObject> chosen = models.empty() ? nullptr : models[size_t(selectedModel)];
        if (chosen) chosen->setActive(true);
        return chosen;
    };
    activatedLeftModel = activate(leftHandModels);
    activatedRightModel = activate(rightHandModels);
    // Stores the corrected index, not the requested one.
    if (save) world().settings->set(selectionSetting, int64_t(selectedModel));
    // `bindAnimators` relies on this check, as it uses the left model without testing it.
    if (!activatedLeftModel) return;

    const std::string& name = activatedLeftModel->name();
    bindAnimators(lowered(name).find("physical") != std::string::npos);
    if (IKBody) IKBody->object().setActive(name.find("IK") != std::string::npos);
    bool isController = name.starts_with("TrackedControllerModel") || name.starts_with("ControllerReferences");
    if (uiPoint && (isController || selectedModel))
        uiPoint->object().setLocalPose(isController ? Vector3(0, 0, 0.0462f) : Vector3(0.0392f, 0.0033f, 0.0988f),
                                       noRotation);
}

void HandModelSelector::bindAnimators(bool isPhysical) { // physical hands have no animator
    auto controllerOf = [](SceneObject* holder) {
        return holder && holder->parent() ? holder->parent()->get<HandController>() : nullptr;
    };
    HandController *left = controllerOf(LeftHandGFXHolder), *right = controllerOf(RightHandGFXHolder);
    // Animators are assigned only if both controllers exist, but a physical model clears whichever
    // is found.
    if (!isPhysical && !(left && right)) return;
    if (left) left->HandAnimator = isPhysical ? nullptr : activatedLeftModel->inChildren<Animator>(true);
    if (right)
        right->HandAnimator =
            isPhysical || !activatedRightModel ? nullptr : activatedRightModel->inChildren<Animator>(true);
}

void HandModelSwitcher::onStart() {
    if (!hms) hms = world().first<HandModelSelector>();
    if (!hms) logInfo("No Hand Model Selector Found in Scene. Will not be able to switch hand models");
}
// Reacts only to a collider whose own object has a `Grabber`. The choice isn't saved, so the
// stored selection stays as it was.
void HandModelSwitcher::onTriggerEnter(Collider& other) {
    if (hms && other.object().get<Grabber>()) hms->ChangeHandsModel(HandModelId, false);
}

}

using namespace Hestan;
DESCRIBE(Hestan::HandModelSelector, Component) {
    FIELDS(DefaultHandsModel, LoadHandSelectionFromPrefs, ToggleHandsInput, LeftHandGFXHolder, RightHandGFXHolder,
           IKBody);
    METHODS(ChangeHandsModel);
}
DESCRIBE(Hestan::HandModelSwitcher, Component) { FIELDS(HandModelId, hms); }
