#pragma once

#include "engine/ui/selectable.h"

namespace engine {

class Toggle;

// Keeps at most one of its toggles on.
class ToggleGroup : public Component {
public:
    bool allowSwitchOff = false;
    bool AnyTogglesOn() const;
    std::vector<Ref<Toggle>> ActiveToggles() const;
    void SetAllTogglesOff(bool tell = true);
    void onStart() override; // without `allowSwitchOff`, switches the first toggle on if all are off

private:
    friend class Toggle;
    void turnedOn(Toggle& toggle, bool tell);
    std::vector<Ref<Toggle>> toggles;
};

// A control that is on or off.
class Toggle : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    Event<bool> onValueChanged;
    Ref<Graphic> graphic; // the check mark
    float fadeDuration = 0.1f;

    bool isOn() const { return on; }
    void setIsOn(bool on) { set(on, true); }
    void SetIsOnWithoutNotify(bool on) { set(on, false); }
    ToggleGroup* group() const { return theGroup; }
    void setGroup(ToggleGroup* group);

    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    friend class ToggleGroup;
    void set(bool on, bool tell);
    void showCheckMark(bool atOnce);
    bool on = false;
    Ref<ToggleGroup> theGroup;
};

// Behaves like `Toggle`; content and scripts distinguish the two.
class BoardToggle : public Toggle {};

}
