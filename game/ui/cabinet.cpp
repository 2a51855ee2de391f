#include "game/ui/cabinet.h"

#include "engine/graphics/renderer.h"
#include "engine/ui/canvas.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

// --- the glass

void GlassCover::BreakGlass(bool playEffect) {
    object().setActive(playEffect);
    if (playEffect && _playable) _playable->play();
}
void GlassCover::RecoverGlass() {
    object().setActive(true);
    if (!_playable) return;
    _playable->stop(); // it may still be breaking
    _playable->setTime(0);
    _playable->evaluate();
}

// --- a cell

void CabinetGrid::onCreate() {
    auto find = [this]<class T>(Ref<T>& part) {
        if (!part) part = object().inChildren<T>(true);
    };
    find(button);
    if (!buttonRoot && button) buttonRoot = button->object().parent();
    find(glass);
    find(unlockTips);
    find(pushHelper);
    if (pushHelper) pushHelper->afterMove.add(*this, &CabinetGrid::RecoverGrid);
    if (buttonRoot) {
        for (Collider* collider : buttonRoot->allInChildren<Collider>(true)) parts.push_back(collider);
        for (Renderer* renderer : buttonRoot->allInChildren<Renderer>(true)) parts.push_back(renderer);
    }
    freeBodies();
}
// Its bodies move to and fro only, along the button's own axis. Constraints know the world's axes alone: where none of
// them is it, the button's joint holds the others.
void CabinetGrid::freeBodies() {
    freeWay = button ? button->object().up() : object().forward();
    int frozen = int(Freeze::Rotation);
    bool isAligned = std::max({std::abs(freeWay.x), std::abs(freeWay.y), std::abs(freeWay.z)}) > 0.9999f;
    for (int i = 0; isAligned && i < 3; ++i)
        if (std::abs(freeWay[i]) < 0.5f) frozen |= int(Freeze::PositionX) << i;
    for (Body* body : object().allInChildren<Body>(true)) body->setConstraints(Freeze(frozen));
}
void CabinetGrid::onStep() { // the cabinet may have been turned
    if (distance(freeWay, button ? button->object().up() : object().forward()) > 0.005f) freeBodies();
}
void CabinetGrid::switchOn(bool on) {
    if (unlockTips) unlockTips->setEnabled(on);
    for (auto& part : parts)
        if (part) part->setEnabled(on);
    isGlassBroken = !on;
}
void CabinetGrid::BreakGrid(bool playEffect) {
    if (pushHelper) pushHelper->Recover();
    if (glass) glass->BreakGlass(playEffect);
    switchOn(false);
    HideButton();
}
void CabinetGrid::RecoverGrid() {
    if (glass) glass->RecoverGlass();
    switchOn(true);
}
void CabinetGrid::GrabItem(SceneObject* t) {
    if (!t || !snapZone) return;
    Ref<SceneObject> thing(t);
    Ref<Hestan::Grabbable> item(t->get<Hestan::Grabbable>());
    for (auto& hand : item ? std::vector(item->HeldByGrabbers()) : std::vector<Ref<Hestan::Grabber>>())
        if (item && hand) item->DropItem(hand); // or it would have the thing back at once
    if (!thing || !snapZone) return;
    t->setParent(snapZone);
    t->setLocalPose(Vector3(0), noRotation);
}
void CabinetGrid::SetTip(const std::string& tip, int fontSize) {
    if (unlockTips) {
        unlockTips->setText(tip);
        unlockTips->setFontSize(float(fontSize));
    }
    ShowButton();
}
void CabinetGrid::show(bool shows) {
    if (buttonRoot) buttonRoot->setActive(shows);
}

// --- the cabinet

void Cabinet::onCreate() {
    enc = object().get<ExtensionsBehaviourTree>();
    haptics = object().get<Hestan::GrabbableHaptics>();
}
void Cabinet::setUp(PressableButton& button, int index, float travel) {
    button.ResetButton(index, buttonMass, travel, connectedRb, {travel, pressBounciness, 0},
                       {pressSpring, pressDamper, jointMaxForce});
    if (haptics) button.haptics = haptics;
    if (cabinetCollider && button.pressCollider) cabinetCollider->ignore(*button.pressCollider);
}
void Cabinet::onStart() {
    for (int i = 0; i < int(cabinetGrids.size()); ++i) {
        PressableButton* button = cabinetGrids[size_t(i)] ? cabinetGrids[size_t(i)]->button.get() : nullptr;
        if (!button) continue;
        setUp(*button, i, gridPressLimit);
        button->AfterPress.add(*this, &Cabinet::OnGridButtonPressed);
    }
    for (int i = 0; i < int(propLevelButtons.size()); ++i) {
        PressableButton* button = propLevelButtons[size_t(i)];
        if (!button) continue;
        setUp(*button, i, reputationPressLimit);
        button->AfterPress.add(*this, &Cabinet::OnReputationButtonPressed);
    }
    for (Canvas* canvas : object().allInChildren<Canvas>(true)) canvas->sortingOrder = 1;
}
void Cabinet::onFrame() {
    _process = steppedTo(_process, _finalProcess, _processStep);
    for (auto& icon : ReputationIcons)
        if (icon) icon->setFillAmount(_process);
}

// --- reputation

PressableButtonState Cabinet::judge(int index) const {
    return _reputation < starsLimit[size_t(index)] ? PressableButtonState::Fail : PressableButtonState::Success;
}
void Cabinet::setReputation(int value) {
    _reputation = value;
    _finalProcess = StarStages{bothEndsGap, middleGap, starsLimit}.filled(value);
    if (_pressedButton && _pressedButton->state() != PressableButtonState::Normal &&
        _pressedButton->state() != judge(_pressedButton->index))
        _pressedButton->SetButtonState(judge(_pressedButton->index));
}
void Cabinet::OnReputationButtonPressed(int index, int) {
    if (index < 0 || size_t(index) >= std::min(starsLimit.size(), propLevelButtons.size()))
        return logError("the cabinet {0} has no level {1}", object().name(), index);
    for (auto& button : propLevelButtons)
        if (button && button->index != index) button->SetButtonState(PressableButtonState::Normal);
    _pressedButton = propLevelButtons[size_t(index)];
    if (_pressedButton) _pressedButton->SetButtonState(judge(index));
    if (enc) enc->demand("create_item_in_grid", index);
}
void Cabinet::ReputationButtonSimulatePress(int index) {
    if (index >= 0 && size_t(index) < propLevelButtons.size() && propLevelButtons[size_t(index)])
        propLevelButtons[size_t(index)]->SimulatePress();
}

// --- cells

CabinetGrid* Cabinet::grid(int index) const {
    return index >= 0 && size_t(index) < cabinetGrids.size() ? cabinetGrids[size_t(index)].get() : nullptr;
}
void Cabinet::OnGridButtonPressed(int index, int) {
    if (grid(index)) AfterGridButtonPressed(index + 1);
}
bool Cabinet::IsGridShow(int index) const { return grid(index) && !grid(index)->IsGlassBroken(); }
void Cabinet::HideGrid(int index, bool playEffect) {
    if (grid(index)) grid(index)->BreakGrid(playEffect);
}
void Cabinet::ShowGrid(int index) {
    if (grid(index)) grid(index)->RecoverGrid();
}
void Cabinet::GridSnapItems(int gridIndex, SceneObject* t) {
    if (grid(gridIndex)) grid(gridIndex)->GrabItem(t);
}
void Cabinet::SetGridTips(int gridIndex, const std::string& tip, int fontSize) {
    if (grid(gridIndex)) grid(gridIndex)->SetTip(tip, fontSize);
}
void Cabinet::ShowGridTips(int gridIndex) {
    if (grid(gridIndex)) grid(gridIndex)->ShowButton();
}
void Cabinet::HideGridTips(int gridIndex) {
    if (grid(gridIndex)) grid(gridIndex)->HideButton();
}

DESCRIBE(GlassCover, Component) {
    method<&Self::BreakGlass>("BreakGlass");
    method<&Self::RecoverGlass>("RecoverGlass");
}
DESCRIBE(CabinetGrid, Component) {
    field<&Self::snapZone>("snapZone");
    field<&Self::buttonRoot>("buttonRoot");
    field<&Self::button>("button");
    field<&Self::glass>("glass");
    field<&Self::unlockTips>("unlockTips");
    field<&Self::pushHelper>("pushHelper");
    property<&Self::IsGlassBroken>("IsGlassBroken");
    method<&Self::BreakGrid>("BreakGrid");
    method<&Self::RecoverGrid>("RecoverGrid");
    method<&Self::GrabItem>("GrabItem");
    method<&Self::SetTip>("SetTip");
    method<&Self::ShowButton>("ShowButton");
    method<&Self::HideButton>("HideButton");
}
DESCRIBE(Cabinet, Component) {
    field<&Self::cabinetGrids>("cabinetGrids");
    field<&Self::propLevelButtons>("propLevelButtons");
    field<&Self::cabinetCollider>("cabinetCollider");
    field<&Self::connectedRb>("connectedRb");
    field<&Self::gridPressLimit>("gridPressLimit");
    field<&Self::reputationPressLimit>("reputationPressLimit");
    field<&Self::pressBounciness>("pressBounciness");
    field<&Self::pressSpring>("pressSpring");
    field<&Self::pressDamper>("pressDamper");
    field<&Self::jointMaxForce>("jointMaxForce");
    field<&Self::buttonMass>("buttonMass");
    field<&Self::ReputationIcons>("ReputationIcons");
    field<&Self::bothEndsGap>("bothEndsGap");
    field<&Self::middleGap>("middleGap");
    field<&Self::starsLimit>("starsLimit");
    event<&Self::AfterGridButtonPressed>("AfterGridButtonPressed");
    property<&Self::Reputation, &Self::setReputation>("Reputation").isStored = false;
    method<&Self::IsGridShow>("IsGridShow");
    method<&Self::HideGrid>("HideGrid");
    method<&Self::ShowGrid>("ShowGrid");
    method<&Self::ReputationButtonSimulatePress>("ReputationButtonSimulatePress");
    method<&Self::OnReputationButtonPressed>("OnReputationButtonPressed");
    method<&Self::GridSnapItems>("GridSnapItems");
    method<&Self::SetGridTips>("SetGridTips");
    method<&Self::ShowGridTips>("ShowGridTips");
    method<&Self::HideGridTips>("HideGridTips");
}
