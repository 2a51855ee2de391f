#pragma once

#include "engine/reflect/types.h"
#include "game/ui/roles.h"

namespace Orvane {

class RawAdapterBase;

namespace EventTrigger {

// What scripts read of a `GameObjectBinding`, to add the trigger that it wants.
class RawEventTriggerInfo : public engine::Counted {
public:
    std::string name;
    engine::Ref<engine::SceneObject> obj;
    int type = 0; // of `UiAdapter::EventType`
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

// One control of a panel, and the field or function of the view-model that it belongs to.
struct UIBinding {
    std::string Name;
    ComponentType Type{}; // for whoever edits the panel: what counts is the control itself
    engine::Ref<engine::Component> Component;
    std::string BindTo;    // "settings.volume"
    std::string EventName; // of toggles: the sound when they are switched on
    std::string StaticID;
    bool ActiveFlag = false;
};

// One object of a panel that reacts to a pointer.
struct GameObjectBinding {
    std::string Name;
    engine::Ref<engine::SceneObject> Object;
    EventType Type{};
    std::string EventName; // its sound
    std::string BindTo;
    bool Vibration = false;
};

// On the root of a panel: which of its controls a view-model has to do with.
class ViewBinding : public engine::Component {
public:
    using Groups =
        std::vector<std::vector<engine::Value>>; // consumers, producers, emitters; none at all without controls
    using Triggers = std::vector<engine::Keep<EventTrigger::RawEventTriggerInfo>>;

    std::vector<GameObjectBinding> objectBindings;
    std::vector<UIBinding> uiBindings;
    Groups cacheAdapters; // the latest ones: they hear their controls until there are others
    Triggers cacheObjects;

    Groups GetAdapters(); // new ones each time
    Triggers GetBindGameObjectBindings();
    static engine::Keep<RawAdapterBase> createAdapter(const std::string& name, engine::Component* component,
                                                      const std::string& eventName, const std::string& bindTo,
                                                      const std::string& staticID);
};

// Where the scripts' side of the binding begins.
struct Collector {
    static ViewBinding::Groups Collect(engine::SceneObject& go);
    static ViewBinding::Triggers CollectObjectBinding(engine::SceneObject& go);
};

}

}
