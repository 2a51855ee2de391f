#pragma once

#include "engine/reflect/types.h"
#include "game/ui/roles.h"

namespace Orvane {

class RawAdapterBase;

namespace EventTrigger {

// Describes a `GameObjectBinding` to the scripts, which then add the trigger for it.
class RawEventTriggerInfo : public engine::Counted {
public:
    std::string name;
    engine::Ref<engine::SceneObject> obj;
    int type = 0; // a value of `UiAdapter::EventType`
    std::string bindTo, eventName;
    bool vibration = false;
};

}

namespace UiAdapter {

enum class ComponentType {
    Text,
    InputField,
    Dropdown,
    Scrollbar,
    Slider,
    Toggle,
    Button,
    RichText,
    RichInputField,
    ToolkitRichText,
    ToolkitToggle,
    Image,
    RawImage,
    ZerArurSlider
};
enum class EventType {
    None,
    Click,
    DoubleClick,
    Down,
    Up,
    Enter,
    Exit,
    Drag,
    BeginDrag,
    EndDrag,
    LongPress,
    LongPressEnd
};

// Binds a control of a panel to a field or function of the view-model.
struct UIBinding {
    std::string Name;
    ComponentType Type{}; // only for the panel editor; the adapter depends on the control's class
    engine::Ref<engine::Component> Component;
    std::string BindTo;    // for example "settings.volume"
    std::string EventName; // for toggles: the sound when switched on
    std::string StaticID;
    bool ActiveFlag = false;
};

// Binds a pointer event of an object on a panel to the view-model.
struct GameObjectBinding {
    std::string Name;
    engine::Ref<engine::SceneObject> Object;
    EventType Type{};
    std::string EventName; // the sound of the event
    std::string BindTo;
    bool Vibration = false;
};

// Lists the controls of a panel that are bound to a view-model. It belongs on the root of the panel.
class ViewBinding : public engine::Component {
public:
    // Three groups: consumers, producers and emitters. Empty if the panel lists no controls.
    using Groups = std::vector<std::vector<engine::Value>>;
    using Triggers = std::vector<engine::Keep<EventTrigger::RawEventTriggerInfo>>;

    std::vector<GameObjectBinding> objectBindings;
    std::vector<UIBinding> uiBindings;
    Groups cacheAdapters; // the last result of `GetAdapters`; keeps these adapters connected to their controls
    Triggers cacheObjects;

    Groups GetAdapters(); // creates new adapters with each call
    Triggers GetBindGameObjectBindings();
    static engine::Keep<RawAdapterBase> createAdapter(const std::string& name, engine::Component* component,
                                                      const std::string& eventName, const std::string& bindTo,
                                                      const std::string& staticID);
};

// The entry point for the scripts' side of the binding.
struct Collector {
    static ViewBinding::Groups Collect(engine::SceneObject& go);
    static ViewBinding::Triggers CollectObjectBinding(engine::SceneObject& go);
};

}

}
