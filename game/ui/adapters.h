#pragma once

#include "engine/ui/button.h"
#include "engine/ui/dropdown.h"
#include "engine/ui/input_field.h"
#include "game/ui/roles.h"

// Adapters that stand on the controls themselves: a panel without a `ViewBinding` is bound by them.
namespace Orvane {

class AdapterBase : public engine::Component {
public:
    std::string BindTo; // "settings.volume": a field or a function of the view-model
};

template <class Control> class AdapterOn : public AdapterBase {
public:
    engine::Ref<Control>& target() { // the one on its own object, unless content names another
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
    void tell() { OnAction(); }
};

class DropdownAdapter : public AdapterOn<engine::Dropdown>, public Shows<int>, public Gives<int> {
public:
    void setValue(const int& option) override { target()->setValue(option); }
    void onStart() override;

private:
    void tell(int option) { OnValueChange(option); }
};

// Fills the list of choices from a table of texts.
class DropdownOptionsAdapter : public AdapterOn<engine::Dropdown>, public Shows<engine::Keep<engine::Table>> {
public:
    void setValue(const engine::Keep<engine::Table>& texts) override;
};

class InputFieldAdapter : public AdapterOn<engine::InputField>, public Shows<std::string>, public Gives<std::string> {
public:
    void setValue(const std::string& text) override { target()->setText(text); }
    void onStart() override;

private:
    void tell(std::string text) { OnValueChange(std::move(text)); }
};

class TextAdapter : public AdapterOn<engine::Label>, public Shows<std::string> {
public:
    void setValue(const std::string& text) override { target()->setText(text); }
};

}

}
