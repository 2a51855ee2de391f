#pragma once

#include "engine/ui/button.h"
#include "engine/ui/dropdown.h"
#include "engine/ui/input_field.h"
#include "game/ui/roles.h"

// Adapters that are components on the controls themselves. They bind a panel without a `ViewBinding` to its view-model.
namespace Orvane {

class AdapterBase : public engine::Component {
public:
    std::string BindTo; // a field or function of the view-model, for example "settings.volume"
};

template <class Control> class AdapterOn : public AdapterBase {
public:
    engine::Ref<Control>& target() { // the control on the same object, unless content names another one
        if (!Target) Target = object().template get<Control>();
        return Target;
    }

    void setTarget(Control* control) { Target = control; }

protected:
    engine::Ref<Control> Target;
};

namespace UiAdapter {

class ButtonAdapter : public AdapterOn<engine::Button>, public ClickEmitter {
public:
    void onStart() override;

private:
    void notify() { OnAction(); }
};

class DropdownAdapter : public AdapterOn<engine::Dropdown>, public ConsumerOf<int>, public ProducerOf<int> {
public:
    void setValue(const int& option) override { target()->setValue(lastValue = option); }
    void restoreValue() { target()->SetValueWithoutNotify(lastValue); } // after the options were replaced
    void onStart() override;

private:
    void notify(int option) { OnValueChange(lastValue = option); }
    int lastValue = 0;
};

// Sets the options of a dropdown from a table of texts.
class DropdownOptionsAdapter : public AdapterOn<engine::Dropdown>, public ConsumerOf<engine::Keep<engine::Table>> {
public:
    void setValue(const engine::Keep<engine::Table>& texts) override;
};

class InputFieldAdapter : public AdapterOn<engine::InputField>,
                          public ConsumerOf<std::string>,
                          public ProducerOf<std::string> {
public:
    void setValue(const std::string& text) override { target()->setText(text); }
    void onStart() override;

private:
    void notify(std::string text) { OnValueChange(std::move(text)); }
};

class TextAdapter : public AdapterOn<engine::Label>, public ConsumerOf<std::string> {
public:
    void setValue(const std::string& text) override { target()->setText(text); }
};

}

}
