/*
 * Connects UI controls with bound data. On start, the adapters for buttons, dropdowns and input
 * fields subscribe their notify method to the control's event; in the other direction, data comes
 * in through setValue. The descriptions at the end expose targets, values and actions by name.
 */
#include "game/ui/adapters.h"

using namespace engine;

namespace Orvane::UiAdapter {

void ButtonAdapter::onStart() { target()->onClick.add(*this, &ButtonAdapter::notify); }
void DropdownAdapter::onStart() { target()->onValueChanged.add(*this, &DropdownAdapter::notify); }
void InputFieldAdapter::onStart() { target()->onValueChanged.add(*this, &InputFieldAdapter::notify); }

// Sorts the texts by their keys, because a table has no order.
void DropdownOptionsAdapter::setValue(const Keep<Table>& texts) {
    // Only the sequence of the keys survives: 7 = "b" and 3 = "a" become the options "a", "b"
    // without a gap. If two keys convert to the same number, the later one wins. A null table
    // empties the dropdown.
    std::map<int64_t, std::string> options;
    if (texts)
        for (auto& [key, text] : texts->pairs())
            options[wholeWithin(key, INT64_MIN, INT64_MAX)] = TypeOf<std::string>::from(text);
    std::vector<std::string> inOrder;
    for (auto& [key, text] : options) inOrder.push_back(text);
    target()->ClearOptions();
    target()->AddOptions(inOrder);
    // Has to follow AddOptions, since a choice can only be restored among options that exist.
    if (auto* chosen = object().get<DropdownAdapter>()) chosen->restoreValue();
}

}

using namespace Orvane::UiAdapter;
DESCRIBE(Orvane::AdapterBase, Component) { field<&Self::BindTo>("BindTo"); }
DESCRIBE(Orvane::UiAdapter::ButtonAdapter, Orvane::AdapterBase) {
    property<&Self::target, &Self::setTarget>("Target").isStored = true;
    FIELDS(OnAction);
}

DESCRIBE(Orvane::UiAdapter::DropdownAdapter, Orvane::AdapterBase) {
    property<&Self::target, &Self::setTarget>("Target").isStored = true;
    property<&Self::writeOnly, &Self::setValue>("Value");
    FIELDS(OnValueChange);
}

DESCRIBE(Orvane::UiAdapter::DropdownOptionsAdapter, Orvane::AdapterBase) {
    property<&Self::target, &Self::setTarget>("Target").isStored = true;
    // Setting this replaces the whole list of options.
    property<&Self::writeOnly, &Self::setValue>("Value");
}

DESCRIBE(Orvane::UiAdapter::InputFieldAdapter, Orvane::AdapterBase) {
    property<&Self::target, &Self::setTarget>("Target").isStored = true;
    property<&Self::writeOnly, &Self::setValue>("Value");
    FIELDS(OnValueChange);
}

DESCRIBE(Orvane::UiAdapter::TextAdapter, Orvane::AdapterBase) {
    property<&Self::target, &Self::setTarget>("Target").isStored = true;
    property<&Self::writeOnly, &Self::setValue>("Value");
}
