/*
 * Runs a cabinet whose cells are opened and restored by index and whose level buttons show whether
 * the reputation suffices. Cabinet::onStart gives each button its index, which comes back through
 * AfterPress: a cell's press goes out as AfterGridButtonPressed, a level's press goes to the
 * scripts. Calls such as HideGrid and SetGridTips are checked by Cabinet::grid and forwarded to
 * the CabinetGrid, which switches its glass, label and button parts. The reputation decides the
 * state of the last pressed level button and the fill of the bars, which onFrame moves gradually.
 */
#include "game/ui/cabinet.h"

#include "engine/animation/timeline.h"
#include "engine/graphics/renderer.h"
#include "engine/ui/canvas.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/patient/extensions_behaviour_tree.h"

using namespace engine;

// --- the glass

void GlassCover::BreakGlass(bool playEffect) {
    // Without the effect the glass disappears at once; with it the object has to stay active so
    // that its timeline can play.
    object().setActive(playEffect);
    auto* timeline = object().get<TimelinePlayer>();
    if (playEffect && timeline) timeline->play();
}

void GlassCover::RecoverGlass() {
    object().setActive(true);
    auto* timeline = object().get<TimelinePlayer>();
    if (!timeline) return;
    timeline->stop(); // the glass may still be breaking
    timeline->setTime(0);
    // A stopped timeline doesn't move the glass by itself, so the pose at time 0 is applied
    // explicitly.
    timeline->evaluate();
}

// --- a cell

// Called before each use of the parts, because scripts may set up a cabinet that was never active.
void CabinetGrid::findParts() {
    if (std::exchange(hasParts, true)) return;
    auto find = [this]<class T>(Ref<T>& part) {
        if (!part) part = object().inChildren<T>(true);
    };
    find(button);
    if (!buttonRoot && button) buttonRoot = button->object().parent();
    find(glass);
    find(unlockTips);
    if (!buttonRoot) return;
    for (Collider* collider : buttonRoot->allInChildren<Collider>(true)) parts.push_back(collider);
    for (Renderer* renderer : buttonRoot->allInChildren<Renderer>(true)) parts.push_back(renderer);
}

void CabinetGrid::onCreate() {
    findParts();
    if (!pushHelper) pushHelper = object().inChildren<RigidMoveHelper>(true);
    if (pushHelper) pushHelper->afterMove.add(*this, &CabinetGrid::RecoverGrid);
    constrainBodies();
}

// Lets the bodies of the cell move only along the button's axis, without rotation. Constraints exist only for the
// world's axes; if none of them matches, the button's joint restricts the movement.
void CabinetGrid::constrainBodies() {
    movementAxis = button ? button->object().up() : object().forward();
    int frozen = int(Freeze::Rotation);
    // 0.9999 allows a tilt of about 0.8 degrees. The axis (0, 1, 0) freezes X and Z and leaves Y
    // free; (0.7, 0.7, 0) matches no world axis, so only the rotation is frozen.
    bool isAligned = std::max({std::abs(movementAxis.x), std::abs(movementAxis.y), std::abs(movementAxis.z)}) > 0.9999f;
    for (int i = 0; isAligned && i < 3; ++i)
        if (std::abs(movementAxis[i]) < 0.5f) frozen |= int(Freeze::PositionX) << i;
    for (Body* body : object().allInChildren<Body>(true)) body->setConstraints(Freeze(frozen));
}

void CabinetGrid::onStep() { // updates the constraints after the cabinet was turned
    // For small angles the distance is nearly the angle in radians, so 0.005 is about 0.3 degrees.
    // The comparison is with the axis of the last update, so a slow turn adds up instead of being
    // missed.
    if (distance(movementAxis, button ? button->object().up() : object().forward()) > 0.005f) constrainBodies();
}

// Switches components rather than objects, so ShowButton alone doesn't bring back the button of a
// broken cell: its renderers and colliders stay off until RecoverGrid.
void CabinetGrid::setPartsEnabled(bool on) {
    if (unlockTips) unlockTips->setEnabled(on);
    for (auto& part : parts)
        if (part) part->setEnabled(on);
    isGlassBroken = !on;
}

void CabinetGrid::BreakGrid(bool playEffect) {
    findParts();
    // Comes before the glass is broken: should the helper raise afterMove during this call,
    // RecoverGrid would otherwise undo the break.
    if (pushHelper) pushHelper->Recover();
    if (glass) glass->BreakGlass(playEffect);
    setPartsEnabled(false);
    HideButton();
}

// Doesn't activate the button's root, which BreakGrid has hidden; ShowButton or SetTip does that.
void CabinetGrid::RecoverGrid() {
    findParts();
    if (glass) glass->RecoverGlass();
    setPartsEnabled(true);
}

void CabinetGrid::GrabItem(SceneObject* t) {
    if (!t || !snapZone) return;
    Ref<SceneObject> target(t);
    Ref<Hestan::Grabbable> item(t->get<Hestan::Grabbable>());
    // Iterates over a copy, because dropping the item may change the list of hands.
    for (auto& hand : item ? std::vector(item->HeldByGrabbers()) : std::vector<Ref<Hestan::Grabber>>())
        if (item && hand) item->DropItem(hand); // otherwise the hand would take the item back immediately
    // Dropping may run callbacks that destroy the item or the zone; the Refs would show it, the
    // raw pointer `t` wouldn't.
    if (!target || !snapZone) return;
    t->setParent(snapZone);
    t->setLocalPose(Vector3(0), noRotation);
}

void CabinetGrid::SetTip(const std::string& tip, int fontSize) {
    findParts();
    if (unlockTips) {
        unlockTips->setText(tip);
        unlockTips->setFontSize(float(fontSize));
    }
    ShowButton();
}

void CabinetGrid::show(bool shows) {
    findParts();
    if (buttonRoot) buttonRoot->setActive(shows);
}

// --- the cabinet

void Cabinet::setUp(PressableButton& button, int index, float travel) {
    button.ResetButton(index, buttonMass, travel, connectedRb, {travel, pressBounciness, 0},
                       {pressSpring, pressDamper, jointMaxForce});
    if (auto* haptics = object().get<Hestan::GrabbableHaptics>()) button.haptics = haptics;
    if (cabinetCollider && button.pressCollider) cabinetCollider->ignore(*button.pressCollider);
}

void Cabinet::onStart() {
    for (int i = 0; i < int(cabinetGrids.size()); ++i) {
        // Empty cells are skipped but keep their place, so the index a button reports is valid for
        // cabinetGrids.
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
    // fillStep is per frame, not per second: at 0.01, going from empty to full takes 100 frames.
    shownFill = moveTowards(shownFill, targetFill, fillStep);
    for (auto& icon : ReputationIcons)
        if (icon) icon->setFillAmount(shownFill);
}

// --- reputation

PressableButtonState Cabinet::stateOfLevel(int index) const {
    // Reaching the limit is enough: with the default limits, a reputation of 500 gives Success for
    // level 1 and Fail for level 2. The caller must keep the index below starsLimit.size().
    return reputation < starsLimit[size_t(index)] ? PressableButtonState::Fail : PressableButtonState::Success;
}

void Cabinet::setReputation(int value) {
    reputation = value;
    targetFill = StarStages{bothEndsGap, middleGap, starsLimit}.filled(value);
    // Updates a level button that already shows a result: level 2 pressed at 1500 shows Fail and
    // turns to Success when the reputation reaches 2000. pressedLevel was checked against
    // starsLimit when it was set.
    if (pressedLevelButton && pressedLevelButton->state() != PressableButtonState::Normal &&
        pressedLevelButton->state() != stateOfLevel(pressedLevel))
        pressedLevelButton->SetButtonState(stateOfLevel(pressedLevel));
}

void Cabinet::OnReputationButtonPressed(int index, int) {
    if (index < 0 || size_t(index) >= std::min(starsLimit.size(), propLevelButtons.size()))
        return logError("the cabinet {0} has no level {1}", object().name(), index);
    pressedLevel = index;
    pressedLevelButton = propLevelButtons[size_t(index)];
    for (auto& button : propLevelButtons)
        if (button && button != pressedLevelButton) button->SetButtonState(PressableButtonState::Normal);
    if (pressedLevelButton) pressedLevelButton->SetButtonState(stateOfLevel(index));
    // Called for Fail and Success alike; the scripts receive only the index.
    if (auto* scripts = object().get<ExtensionsBehaviourTree>()) scripts->callRequired("create_item_in_grid", index);
}

void Cabinet::ReputationButtonSimulatePress(int index) {
    if (index >= 0 && size_t(index) < propLevelButtons.size() && propLevelButtons[size_t(index)])
        propLevelButtons[size_t(index)]->SimulatePress();
}

// --- cells

CabinetGrid* Cabinet::grid(int index) const {
    // An index that is out of range or names an empty cell makes the methods below do nothing, and
    // IsGridShow return false.
    return index >= 0 && size_t(index) < cabinetGrids.size() ? cabinetGrids[size_t(index)].get() : nullptr;
}
void Cabinet::OnGridButtonPressed(int index, int) {
    // Listeners count cells from 1, while the other methods take indices from 0: the first cell
    // reports 1 but is hidden with HideGrid(0).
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

DESCRIBE(GlassCover, Component) { METHODS(BreakGlass, RecoverGlass); }

DESCRIBE(CabinetGrid, Component) {
    FIELDS(snapZone, buttonRoot, button, glass, unlockTips, pushHelper);
    PROPERTIES(IsGlassBroken);
    METHODS(BreakGrid, RecoverGrid, GrabItem, SetTip, ShowButton, HideButton);
}

DESCRIBE(Cabinet, Component) {
    FIELDS(cabinetGrids, propLevelButtons, cabinetCollider, connectedRb, gridPressLimit, reputationPressLimit,
           pressBounciness, pressSpring, pressDamper, jointMaxForce, buttonMass, ReputationIcons, bothEndsGap,
           middleGap, starsLimit);
    EVENTS(AfterGridButtonPressed);
    property<&Self::Reputation, &Self::setReputation>("Reputation").isStored = false;
    METHODS(IsGridShow, HideGrid, ShowGrid, ReputationButtonSimulatePress, OnReputationButtonPressed, GridSnapItems,
            SetGridTips, ShowGridTips, HideGridTips);
}
