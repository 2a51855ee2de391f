/*
 * Connects controls to the callbacks that view-models listen to, and registers the adapters for
 * reflection. Each constructor that handles input subscribes a `notify` method to its control, and
 * `notify` passes the value on to `OnAction` or `OnValueChange`. The macros at the end decide what
 * scripts can reach: a writable `Value`, an event, or both.
 */
#include "game/ui/raw_adapters.h"

#include "game/base/logger.h"
#include "game/sound/audio_manager.h"

using namespace engine;
using Varnholt::Logger;

namespace Orvane::UiAdapter {

ToolkitRichTextAdapter::ToolkitRichTextAdapter(const std::string& name, BoardLabel& label, const std::string& bindTo,
                                               const std::string& staticID)
    : LabelAdapter(name, label, bindTo, staticID) {
    // Such a label is logged but otherwise works like the others.
    if (staticID == "0") Logger::Log("{0} has the static id 0", label.object().name());
}

FieldAdapter::FieldAdapter(const std::string& name, InputField& field, const std::string& bindTo,
                           const std::string& staticID)
    : RawAdapterFor(name, field, bindTo, staticID) {
    // The base class has already stored the names and the target, so an event that arrives from
    // now on finds a complete adapter.
    field.onValueChanged.add(*this, &FieldAdapter::notify);
}

RawDropdownAdapter::RawDropdownAdapter(const std::string& name, Dropdown& dropdown, const std::string& bindTo,
                                       const std::string& staticID)
    : RawAdapterFor(name, dropdown, bindTo, staticID) {
    dropdown.onValueChanged.add(*this, &RawDropdownAdapter::notify);
}

RawButtonAdapter::RawButtonAdapter(const std::string& name, Button& button, const std::string& bindTo)
    : RawAdapterFor(name, button, bindTo) {
    button.onClick.add(*this, &RawButtonAdapter::notify);
}

RawToggleAdapter::RawToggleAdapter(const std::string& name, Toggle& toggle, const std::string& eventName,
                                   const std::string& bindTo)
    : RawAdapterFor(name, toggle, bindTo) {
    // `this->` is needed because the parameter has the same name. The base constructor doesn't
    // take this value.
    this->eventName = eventName;
    toggle.onValueChanged.add(*this, &RawToggleAdapter::notify);
}

void RawToggleAdapter::notify(bool isOn) {
    // Without a listener there is no sound either, and `last_isOn` keeps its value.
    if (OnAction.empty()) return;
    Keep<RawToggleAdapter> held(this); // the view-model may release this adapter
    // Runs before the sound, so changes that a listener makes to `eventName`, `EventPath` or
    // `last_isOn` already apply to it.
    OnAction(isOn);
    // Plays once per switch to on. The events on, on, off, on give a sound for the first and the
    // last, because the off event clears `last_isOn`.
    if (!eventName.empty() && isOn && !last_isOn) {
        last_isOn = true;
        // An `eventName` of "click" gives "event:/ui/common/click" with the default path. The
        // listener may have destroyed the control, in which case the sound plays without an
        // object.
        AudioManager::Instance().Play(EventPath + eventName, target ? &target->object() : nullptr,
                                      AudioManager::PlayMode::Single);
    }
    if (!isOn) last_isOn = false;
}

RawToolkitToggleAdapter::RawToolkitToggleAdapter(const std::string& name, BoardToggle& toggle,
                                                 const std::string& bindTo)
    : RawAdapterFor(name, toggle, bindTo) {
    toggle.onValueChanged.add(*this, &RawToolkitToggleAdapter::notify);
}

void RawToolkitToggleAdapter::notify(bool isOn) {
    Logger::Log("toggle {0}, {1}", bindTo, isOn);
    // Unlike `RawToggleAdapter`, this adapter plays no sound and touches none of its own members
    // after the listeners have run.
    OnAction(isOn);
}

}

using namespace Orvane::UiAdapter;
DESCRIBE(Orvane::RawAdapterBase, Object) { FIELDS(name, bindTo, staticID, eventName); }
// For adapters that only show something. `Value` goes through `setValue`, so writing it updates
// the control at once; `writeOnly` stands in for a getter.
#define DESCRIBE_TEXT(T)                                      \
    DESCRIBE(T, Orvane::RawAdapterBase) {                     \
        field<&Self::target>("target");                       \
        property<&Self::writeOnly, &Self::setValue>("Value"); \
    }
// For adapters that work in both directions: scripts write `Value` and listen to `OnValueChange`.
#define DESCRIBE_ENTRY(T)                                     \
    DESCRIBE(T, Orvane::RawAdapterBase) {                     \
        field<&Self::target>("target");                       \
        property<&Self::writeOnly, &Self::setValue>("Value"); \
        field<&Self::OnValueChange>("OnValueChange");         \
    }
// For adapters that only report. They have no `Value`, so scripts can't set the control through
// it.
#define DESCRIBE_ACTION(T)                  \
    DESCRIBE(T, Orvane::RawAdapterBase) {   \
        field<&Self::target>("target");     \
        field<&Self::OnAction>("OnAction"); \
    }
// Each concrete adapter is registered directly under `RawAdapterBase`, so shared classes in
// between, such as `LabelAdapter`, don't appear as its base. A new adapter needs a line here too.
DESCRIBE_TEXT(Orvane::UiAdapter::RawTextAdapter)
DESCRIBE_TEXT(Orvane::UiAdapter::RichTextAdapter)
DESCRIBE_TEXT(Orvane::UiAdapter::ToolkitRichTextAdapter)
DESCRIBE_TEXT(Orvane::UiAdapter::RawImageAdapter)
DESCRIBE_TEXT(Orvane::UiAdapter::RawRawImageAdapter)
DESCRIBE_ENTRY(Orvane::UiAdapter::RawInputFieldAdapter)
DESCRIBE_ENTRY(Orvane::UiAdapter::RichInputFieldAdapter)
DESCRIBE_ENTRY(Orvane::UiAdapter::RawDropdownAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawButtonAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawScrollBarAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawSliderAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawDoubleSideSliderAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawToggleAdapter)
DESCRIBE_ACTION(Orvane::UiAdapter::RawToolkitToggleAdapter)
