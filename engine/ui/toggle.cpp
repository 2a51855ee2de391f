#include "engine/ui/toggle.h"

namespace engine {

// --- groups

bool ToggleGroup::AnyTogglesOn() const {
    for (auto& toggle : toggles)
        if (toggle && toggle->isOn()) return true;
    return false;
}

std::vector<Ref<Toggle>> ToggleGroup::ActiveToggles() const {
    std::vector<Ref<Toggle>> on;
    for (auto& toggle : toggles)
        if (toggle && toggle->isOn()) on.push_back(toggle);
    return on;
}

void ToggleGroup::SetAllTogglesOff(bool tell) {
    bool former = std::exchange(allowSwitchOff, true);
    auto all = toggles;
    for (auto& toggle : all)
        if (toggle) toggle->set(false, tell);
    allowSwitchOff = former;
}

void ToggleGroup::onStart() {
    if (allowSwitchOff || AnyTogglesOn()) return;
    auto first = std::find_if(toggles.begin(), toggles.end(), [](auto& toggle) { return bool(toggle); });
    if (first != toggles.end()) (*first)->setIsOn(true);
}

void ToggleGroup::turnedOn(Toggle& chosen, bool tell) {
    auto all = toggles;
    for (auto& toggle : all) {
        if (!chosen.isOn()) return; // a listener has turned on another toggle
        if (toggle && toggle != &chosen) toggle->set(false, tell);
    }
}

// --- toggles

void Toggle::set(bool now, bool tell) {
    if (on == now) return;
    on = now;
    if (theGroup && theGroup->isActive() && isActive()) {
        if (!on && !theGroup->AnyTogglesOn() && !theGroup->allowSwitchOff) on = true; // the last toggle stays on
        if (on) theGroup->turnedOn(*this, tell);
        if (on != now) return;
    }
    showCheckMark(fadeDuration <= 0);
    if (tell && reportsChanges()) onValueChanged.raise(on);
}

void Toggle::showCheckMark(bool atOnce) {
    if (graphic) graphic->fadeAlphaTo(on ? 1 : 0, atOnce ? 0 : fadeDuration);
}

void Toggle::setGroup(ToggleGroup* group) {
    if (theGroup) std::erase(theGroup->toggles, Ref<Toggle>(this));
    theGroup = group;
    if (!group || !isActive()) return;
    group->toggles.push_back(this);
    if (on) group->turnedOn(*this, true);
}

void Toggle::OnPointerClick(PointerEvent& data) {
    if (mayBePressed(data)) setIsOn(!on);
}
void Toggle::OnSubmit(UiEvent&) {
    if (isActive() && IsInteractable()) setIsOn(!on);
}

void Toggle::onEnable() {
    Selectable::onEnable();
    setGroup(theGroup);
    showCheckMark(true);
}

void Toggle::onDisable() {
    if (theGroup) std::erase(theGroup->toggles, Ref<Toggle>(this));
    Selectable::onDisable();
}

}

DESCRIBE(engine::ToggleGroup, engine::Component) {
    FIELDS(allowSwitchOff);
    METHODS(AnyTogglesOn, ActiveToggles);
    method<&Self::SetAllTogglesOff>("SetAllTogglesOff").defaults(true);
}

DESCRIBE(engine::Toggle, engine::Selectable) {
    EVENTS(onValueChanged);
    FIELDS(graphic, fadeDuration);
    property<&Self::group, &Self::setGroup>("group").isStored = true;
    property<&Self::isOn, &Self::setIsOn>("isOn").isStored = true;
    METHODS(SetIsOnWithoutNotify);
}

DESCRIBE(engine::BoardToggle, engine::Toggle) {}
