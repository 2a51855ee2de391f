/*
 * Defines one adapter type per kind of control, each built from two parts. `RawAdapterFor` holds
 * the names and the typed control, and the role classes add what a view-model uses: `ConsumerOf`
 * for values written to the control, and `ProducerOf` or an emitter for events that come from it.
 * Data flows in through `setValue` and out through a private `notify`, which the constructor
 * subscribes to the control.
 */
#pragma once

#include "engine/ui/button.h"
#include "engine/ui/dropdown.h"
#include "engine/ui/input_field.h"
#include "engine/ui/scroll_bar.h"
#include "engine/ui/toggle.h"
#include "game/ui/roles.h"
#include "game/ui/zer_arur_slider.h"

// Adapters that a `ViewBinding` creates for the controls in its list. An adapter receives the events of its control as
// long as the scripts or the binding hold it.
namespace Orvane {

// Independent of the type of the control, so that adapters of different kinds can be held through
// one type.
class RawAdapterBase : public engine::Counted {
public:
    std::string name, bindTo;
    std::string staticID; // id of a text that never changes; stored for scripts
    // Of the constructors here, only that of `RawToggleAdapter` fills it; an empty name means no
    // sound.
    std::string eventName;
};

// Adds the typed control. It subscribes to nothing, so adapters that report events do that in
// their own constructors.
template <class Control> class RawAdapterFor : public RawAdapterBase {
public:
    RawAdapterFor(const std::string& name, Control& control, const std::string& bindTo,
                  const std::string& staticID = {})
        : target(control) {
        // The parameters hide the members of the same name, hence `this->`.
        this->name = name;
        this->bindTo = bindTo;
        this->staticID = staticID;
    }

    // Can become null when the control is destroyed, which is why `RawToggleAdapter` tests it
    // after calling its listeners.
    engine::Ref<Control> target;
};

namespace UiAdapter {

// --- texts and pictures

class LabelAdapter : public RawAdapterFor<engine::Label>, public ConsumerOf<std::string> {
public:
    using RawAdapterFor::RawAdapterFor;
    void setValue(const std::string& text) override { target->setText(text); }
};
// Adds nothing but a type of its own, under which it is registered for scripts. The inherited
// constructor is public although it is named in the private part, because C++ takes its access
// from the base class.
class RawTextAdapter : public LabelAdapter {
    using LabelAdapter::LabelAdapter;
};
class RichTextAdapter : public LabelAdapter {
    using LabelAdapter::LabelAdapter;
};
class ToolkitRichTextAdapter : public LabelAdapter { // adapter of a `BoardLabel`
public:
    // Narrows the parameter, so that an ordinary `Label` is rejected at compile time. The base
    // class then treats the control as a plain label.
    ToolkitRichTextAdapter(const std::string& name, engine::BoardLabel& label, const std::string& bindTo,
                           const std::string& staticID);
};

class RawImageAdapter : public RawAdapterFor<engine::Image>, public ConsumerOf<engine::Keep<engine::Sprite>> {
public:
    using RawAdapterFor::RawAdapterFor;
    void setValue(const engine::Keep<engine::Sprite>& sprite) override { target->setSprite(sprite); }
};
class RawRawImageAdapter : public RawAdapterFor<engine::RawImage>, public ConsumerOf<engine::Keep<engine::Texture>> {
public:
    using RawAdapterFor::RawAdapterFor;
    void setValue(const engine::Keep<engine::Texture>& texture) override { target->setTexture(texture); }
};

// --- values that the player enters

class FieldAdapter : public RawAdapterFor<engine::InputField>,
                     public ConsumerOf<std::string>,
                     public ProducerOf<std::string> {
public:
    // Declared here and inherited by both input field adapters, so each of them is subscribed
    // exactly once.
    FieldAdapter(const std::string& name, engine::InputField& field, const std::string& bindTo,
                 const std::string& staticID);
    void setValue(const std::string& text) override { target->setText(text); }

private:
    // Takes the text by value so that it can be moved on without another copy.
    void notify(std::string text) { OnValueChange(std::move(text)); }
};
class RawInputFieldAdapter : public FieldAdapter {
    using FieldAdapter::FieldAdapter;
};
class RichInputFieldAdapter : public FieldAdapter {
    using FieldAdapter::FieldAdapter;
};

class RawDropdownAdapter : public RawAdapterFor<engine::Dropdown>, public ConsumerOf<int>, public ProducerOf<int> {
public:
    RawDropdownAdapter(const std::string& name, engine::Dropdown& dropdown, const std::string& bindTo,
                       const std::string& staticID);
    // The parameter is a reference because `ConsumerOf` declares it that way for all types, even
    // for a plain number.
    void setValue(const int& option) override { target->setValue(option); }

private:
    void notify(int option) { OnValueChange(option); }
};

// --- actions of the player

class RawButtonAdapter : public RawAdapterFor<engine::Button>, public ClickEmitter {
public:
    RawButtonAdapter(const std::string& name, engine::Button& button, const std::string& bindTo);

private:
    // A click carries no value, so the listeners are called without arguments.
    void notify() { OnAction(); }
};

// Adapter of sliders and scroll bars.
template <class Control> class ValueAdapter : public RawAdapterFor<Control>, public ProcessEmitter {
public:
    // Works for any control with an `onValueChanged` event that passes a number, so a new kind of
    // slider needs just a short class like those below.
    ValueAdapter(const std::string& name, Control& control, const std::string& bindTo)
        : RawAdapterFor<Control>(name, control, bindTo) {
        control.onValueChanged.add(*this, &ValueAdapter::notify);
    }

private:
    // Passes the number on as the control reports it, without scaling or limits.
    void notify(float value) { OnAction(value); }
};
class RawScrollBarAdapter : public ValueAdapter<engine::ScrollBar> {
    using ValueAdapter::ValueAdapter;
};
class RawSliderAdapter : public ValueAdapter<engine::Slider> {
    using ValueAdapter::ValueAdapter;
};
// The game's own slider fits the same template, though it isn't one of the engine's controls.
class RawDoubleSideSliderAdapter : public ValueAdapter<ZerArurSlider> {
    using ValueAdapter::ValueAdapter;
};

class RawToggleAdapter : public RawAdapterFor<engine::Toggle>, public ToggleEmitter {
public:
    // The sound's name comes before `bindTo`. Both are strings, so swapped arguments would compile
    // and bind the toggle to the wrong name.
    RawToggleAdapter(const std::string& name, engine::Toggle& toggle, const std::string& eventName,
                     const std::string& bindTo);
    // Read each time a sound plays, so it can still be changed after construction.
    std::string EventPath = "event:/ui/common/"; // path of its sound, before `eventName`
    // Tells whether the sound for the current on state has been played, not whether the toggle is
    // on. It starts as false even for a toggle that is already on, and stays false while
    // `eventName` is empty.
    bool last_isOn = false;

private:
    void notify(bool isOn);
};
class RawToolkitToggleAdapter : public RawAdapterFor<engine::BoardToggle>, public ToggleEmitter {
public:
    // Takes no name for a sound, so `eventName` stays empty after construction.
    RawToolkitToggleAdapter(const std::string& name, engine::BoardToggle& toggle, const std::string& bindTo);

private:
    void notify(bool isOn);
};

}

}
