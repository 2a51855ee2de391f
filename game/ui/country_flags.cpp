/*
 * Follows a pointer over rows of flags and switches each flag between the states "Normal",
 * "Highlighted" and "Pressed". On start the panel collects the flags that its rows have gathered
 * and links them to itself. While the pointer is inside, each frame looks up the flag below it. A
 * press marks that flag and sends its key code through the panel to the listeners of `OnPress`.
 */
#include "game/ui/country_flags.h"

using namespace engine;

void CountryFlagsItem::EnterState(const std::string& state) {
    HOTFIX(void, EnterState, state);
    PointedKey::EnterState(state);
}

void CountryFlagsItem::PlayClickSound() {
    HOTFIX(void, PlayClickSound);
    if (panel) play(panel->KeyEnterSound);
}

void CountryFlagsItem::OnKeyHit(const std::string& key) {
    HOTFIX(void, OnKeyHit, key);
    if (panel) panel->PressKey(key);
    else logInfo("Pressed key {0}, but no keyboard was found", key);
}

// The panel reads `items` in its `onStart`, so the row has to be created by then.
void CountryFlagsRow::onCreate() {
    rectTransform = object().get<Rectangle>();
    for (CountryFlagsItem* item : object().allInChildren<CountryFlagsItem>()) items.push_back(item);
}

bool CountryFlagsRow::IsInRect(PointerEvent& data) {
    HOTFIX(bool, IsInRect, &data);
    return Hestan::isOver(rectTransform, data);
}

CountryFlagsItem* CountryFlagsRow::GetKey(PointerEvent& data) {
    HOTFIX(CountryFlagsItem*, GetKey, &data);
    return Hestan::keyUnder(items, data);
}

void CountryFlagsPanel::onStart() {
    if (!vrUISystem) vrUISystem = world().first<Hestan::VRUISystem>();
    rectTransform = object().get<Rectangle>();
    for (CountryFlagsRow* row : object().allInChildren<CountryFlagsRow>()) {
        Rows.push_back(row);
        for (auto& item : row->items) {
            if (!item) continue;
            // Without this link a flag plays no click sound, and its key is only logged.
            item->panel = this;
            Items.push_back(item);
            item->begin();
        }
    }
    instance = Ref<CountryFlagsPanel>(this);
}

void CountryFlagsPanel::onFrame() {
    if (inHover) OnMoveKeyBorder();
}

void CountryFlagsPanel::onDisable() { // a disabled panel isn't notified when the pointer is released
    inHover = false;
    // Forgets the press, since a flag that still counts as pressed would ignore the next one.
    pressedItem = nullptr;
    // Must run before `hoveredItem` is cleared, because it resets the flag found there.
    removeHighlight();
    if (hoveredItem != lastPressedItem) hoveredItem = nullptr;
}

void CountryFlagsPanel::Init(Callback<void(std::string)> action) {
    HOTFIX(void, Init, action);
    // Adds a listener and keeps earlier ones, so two calls with the same action run it twice per
    // press.
    OnPress.add([action](std::string key) { action(std::move(key)); });
}

void CountryFlagsPanel::PressKey(const std::string& key) {
    HOTFIX(void, PressKey, key);
    OnPress(key);
}

// --- the pointer

// Shows the hovered flag as normal, unless it is the marked one.
void CountryFlagsPanel::removeHighlight() {
    if (hoveredItem && hoveredItem != lastPressedItem) hoveredItem->EnterState("Normal");
}

void CountryFlagsPanel::OnEnterKeyBorder(PointerEvent* by) {
    HOTFIX(void, OnEnterKeyBorder, by);
    inHover = true;
    pointer = by;
}

void CountryFlagsPanel::OnExitKeyBorder() {
    HOTFIX(void, OnExitKeyBorder);
    inHover = false;
    // The marked flag stays the hovered one after the pointer has left, so it keeps its look.
    if (hoveredItem == lastPressedItem) return;
    removeHighlight();
    hoveredItem = nullptr;
}

void CountryFlagsPanel::OnMoveKeyBorder() {
    HOTFIX(void, OnMoveKeyBorder);
    // A pointer passed in with an event takes precedence over the hand's. If there is neither,
    // `data` is null, and the code below relies on `movedTo` returning no point then.
    PointerEvent* data = pointer ? pointer.get() : vrUISystem ? vrUISystem->EventData() : nullptr;
    auto point = Hestan::movedTo(RayLocalPoint, rectTransform, data);
    if (!point) return;
    RayLocalPoint = *point;
    CountryFlagsItem* found = nullptr;
    for (auto& row : Rows)
        if (!found && row && row->IsInRect(*data)) found = row->GetKey(*data);
    // Over a gap between flags, a marked flag stays hovered, while another one goes back to
    // normal.
    if (hoveredItem == found || (!found && hoveredItem == lastPressedItem)) return;
    removeHighlight();
    hoveredItem = found;
    // A flag that is still held down keeps its pressed look when the pointer returns to it.
    if (found && found != pressedItem) found->EnterState("Highlighted");
}

void CountryFlagsPanel::OnPressDownKeyBorder(PointerEvent* by) {
    HOTFIX(void, OnPressDownKeyBorder, by);
    pointer = by;
    if (inHover || by) OnMoveKeyBorder(); // a fast pointer may have reached another flag since the last frame
    // A second press without a release in between is ignored. After a release, the marked flag can
    // be pressed again and sends its key again.
    if (!hoveredItem || hoveredItem == pressedItem) return;
    pressedItem = hoveredItem;
    if (lastPressedItem && lastPressedItem != pressedItem) lastPressedItem->EnterState("Normal");
    lastPressedItem = pressedItem;
    pressedItem->EnterState("Pressed");
    // Comes last, so listeners that look at the panel find the new flag already marked.
    pressedItem->OnKeyHit();
}

void CountryFlagsPanel::OnPressUpKeyBorder() {
    HOTFIX(void, OnPressUpKeyBorder);
    Ref<CountryFlagsItem> released = std::exchange(pressedItem, nullptr);
    // If A is pressed and the pointer slides to B before the release, A keeps "Pressed" as the
    // marked flag and B stays "Highlighted".
    if (released && released == hoveredItem) released->EnterState("Highlighted");
}

DESCRIBE(CountryFlagsItem, Hestan::PointedKey) {
    FIELDS(panel, Keycode);
    METHODS(EnterState, PlayClickSound);
    // Both overloads share one name, so the argument list selects which one is registered.
    method<Args<>::of(&Self::OnKeyHit)>("OnKeyHit");
    method<Args<const std::string&>::of(&Self::OnKeyHit)>("OnKeyHit");
}

DESCRIBE(CountryFlagsRow, Component) { METHODS(IsInRect, GetKey); }
DESCRIBE(CountryFlagsPanel, Component) {
    FIELDS(instance, KeyPressSound, KeyEnterSound);
    field<&Self::inHover>("inHover").isStored = false;
    EVENTS(OnPress);
    field<&Self::RayLocalPoint>("RayLocalPoint").isStored = false;
    FIELDS(vrUISystem, rectTransform);
    field<&Self::hoveredItem>("hoveredItem").isStored = false;
    field<&Self::pressedItem>("pressedItem").isStored = false;
    field<&Self::lastPressedItem>("lastPressedItem").isStored = false;
    METHODS(Init, PressKey);
    method<&Self::OnEnterKeyBorder>("OnEnterKeyBorder").defaults(nullptr);
    METHODS(OnExitKeyBorder, OnMoveKeyBorder);
    method<&Self::OnPressDownKeyBorder>("OnPressDownKeyBorder").defaults(nullptr);
    METHODS(OnPressUpKeyBorder);
}
