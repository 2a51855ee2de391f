/*
 * Turns the controls and objects listed on a panel into adapters and trigger descriptions for the
 * scripts. `Collector` asks the panel's `ViewBinding` if it has one, and otherwise gathers the
 * adapters that are already components below the object. `GetAdapters` creates an adapter for each
 * listed control by the control's class and sorts it into groups by role. Each getter replaces its
 * cache with the new result and returns a copy.
 */
#include "game/ui/view_binding.h"

#include "game/ui/adapters.h"
#include "game/ui/raw_adapters.h"

using namespace engine;

namespace Orvane::UiAdapter {

// Adds an adapter to the group of each of its roles.
template <class Adapter> static void addToGroups(ViewBinding::Groups& groups, Adapter& adapter) {
    // The tests are independent: an adapter with two roles goes into two groups, and one without a
    // role into none. The scripts get the groups by position, so their order matters.
    if (dynamic_cast<DataConsumer*>(&adapter)) groups[0].push_back(Value(&adapter));
    if (dynamic_cast<DataProducer*>(&adapter)) groups[1].push_back(Value(&adapter));
    if (dynamic_cast<EventEmitter*>(&adapter)) groups[2].push_back(Value(&adapter));
}

ViewBinding::Groups ViewBinding::GetAdapters() {
    // Returns no groups at all rather than three empty ones, so a caller has to check the size
    // before it uses an index.
    if (uiBindings.empty()) return cacheAdapters = {};
    // Filled apart from the cache, so that an error in one binding leaves the former adapters in
    // place.
    Groups groups(3);
    for (const UIBinding& binding : uiBindings) {
        engine::Component* control = binding.Component;
        Keep<RawAdapterBase> adapter =
            createAdapter(binding.Name, control, binding.EventName, binding.BindTo, binding.StaticID);
        // Also reached when the binding has no control; the message then contains an empty name.
        if (!adapter)
            throw Error("no adapter for {0}",
                        control ? control->object().name() + " (" + classOf(*control).name + ")" : "");
        addToGroups(groups, *adapter);
    }
    return cacheAdapters = std::move(groups);
}

// The first matching class decides, so derived classes come before their base classes.
Keep<RawAdapterBase> ViewBinding::createAdapter(const std::string& name, engine::Component* control,
                                                const std::string& eventName, const std::string& bindTo,
                                                const std::string& staticID) {
    // A null control fails this and every later cast, and so ends at the `nullptr` below.
    if (auto* label = dynamic_cast<PlainLabel*>(control)) return make<RawTextAdapter>(name, *label, bindTo, staticID);
    if (auto* field = dynamic_cast<PlainInputField*>(control))
        return make<RawInputFieldAdapter>(name, *field, bindTo, staticID);
    if (auto* dropdown = dynamic_cast<Dropdown*>(control))
        return make<RawDropdownAdapter>(name, *dropdown, bindTo, staticID);
    if (auto* button = dynamic_cast<Button*>(control)) return make<RawButtonAdapter>(name, *button, bindTo);
    if (auto* bar = dynamic_cast<ScrollBar*>(control)) return make<RawScrollBarAdapter>(name, *bar, bindTo);
    if (auto* slider = dynamic_cast<Slider*>(control)) return make<RawSliderAdapter>(name, *slider, bindTo);
    // This slider derives from `SliderBase` and needs a test of its own.
    if (auto* slider = dynamic_cast<::ZerArurSlider*>(control))
        return make<RawDoubleSideSliderAdapter>(name, *slider, bindTo);
    // Has to stand before the test for `Toggle`, which would also accept a class derived from it.
    if (auto* toggle = dynamic_cast<BoardToggle*>(control)) return make<RawToolkitToggleAdapter>(name, *toggle, bindTo);
    // Only this adapter receives `eventName`; for the other controls it has no effect.
    if (auto* toggle = dynamic_cast<Toggle*>(control)) return make<RawToggleAdapter>(name, *toggle, eventName, bindTo);
    if (auto* label = dynamic_cast<BoardLabel*>(control))
        return make<ToolkitRichTextAdapter>(name, *label, bindTo, staticID);
    if (auto* label = dynamic_cast<Label*>(control)) return make<RichTextAdapter>(name, *label, bindTo, staticID);
    if (auto* field = dynamic_cast<InputField*>(control))
        return make<RichInputFieldAdapter>(name, *field, bindTo, staticID);
    if (auto* image = dynamic_cast<Image*>(control)) return make<RawImageAdapter>(name, *image, bindTo, staticID);
    if (auto* image = dynamic_cast<RawImage*>(control)) return make<RawRawImageAdapter>(name, *image, bindTo, staticID);
    return nullptr;
}

ViewBinding::Triggers ViewBinding::GetBindGameObjectBindings() {
    Triggers triggers;
    for (const GameObjectBinding& binding : objectBindings) {
        auto info = make<EventTrigger::RawEventTriggerInfo>();
        info->name = binding.Name;
        info->obj = binding.Object;
        // The scripts get the enumerator's number, for example 1 for `Click` and 11 for
        // `LongPressEnd`, so reordering `EventType` changes what they receive.
        info->type = int(binding.Type);
        info->eventName = binding.EventName;
        info->bindTo = binding.BindTo;
        info->vibration = binding.Vibration;
        triggers.push_back(info);
    }
    return cacheObjects = std::move(triggers);
}

ViewBinding::Groups Collector::Collect(SceneObject& go) {
    // A `ViewBinding` decides alone: even if it lists no controls, the children aren't searched.
    if (auto* binding = go.get<ViewBinding>()) return binding->GetAdapters();
    // On this path there are always three groups, even if no adapter is found.
    ViewBinding::Groups groups(3);
    for (AdapterBase* adapter : go.allInChildren<AdapterBase>(true)) addToGroups(groups, *adapter);
    return groups;
}

// An object without a `ViewBinding` simply has no triggers.
ViewBinding::Triggers Collector::CollectObjectBinding(SceneObject& go) {
    auto* binding = go.get<ViewBinding>();
    return binding ? binding->GetBindGameObjectBindings() : ViewBinding::Triggers();
}

}

using namespace Orvane::UiAdapter;
DESCRIBE_ENUM(Orvane::UiAdapter::ComponentType, Text, InputField, Dropdown, Scrollbar, Slider, Toggle, Button, RichText,
              RichInputField, ToolkitRichText, ToolkitToggle, Image, RawImage, ZerArurSlider);
DESCRIBE_ENUM(Orvane::UiAdapter::EventType, None, Click, DoubleClick, Down, Up, Enter, Exit, Drag, BeginDrag, EndDrag,
              LongPress, LongPressEnd);
DESCRIBE(Orvane::UiAdapter::UIBinding, engine::Record) {
    FIELDS(Name, Type, Component, BindTo, EventName, StaticID, ActiveFlag);
}

DESCRIBE(Orvane::UiAdapter::GameObjectBinding, engine::Record) {
    FIELDS(Name, Object, Type, EventName, BindTo, Vibration);
}

DESCRIBE(Orvane::EventTrigger::RawEventTriggerInfo, engine::Object) {
    FIELDS(name, obj, type, bindTo, eventName, vibration);
}

DESCRIBE(Orvane::UiAdapter::ViewBinding, engine::Component) {
    FIELDS(objectBindings, uiBindings);
    // The caches can be read through the description but not replaced, since only the getters fill
    // them.
    readOnly<&Self::cacheAdapters>("cacheAdapters");
    readOnly<&Self::cacheObjects>("cacheObjects");
    METHODS(GetAdapters, GetBindGameObjectBindings, createAdapter);
}

DESCRIBE(Orvane::UiAdapter::Collector, engine::Record) { METHODS(Collect, CollectObjectBinding); }
