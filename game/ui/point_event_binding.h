#pragma once

#include "engine/reflect/types.h"
#include "engine/scene/component.h"

namespace Varnholt::Framework {

enum class EventType {
    None,
    Click,
    Down,
    Up,
    Enter,
    Exit,
    Drag,
    LongPress,
    LongPressEnd,
    BeGrab = 21,
    BeRelease,
    PullOff,
    BeGrabRemote,
    TriggerEnter = 31,
    TriggerExit,
    TriggerStay,
    CollisionEnter,
    CollisionExit,
    CollisionStay
};

// Binds an event of an object on a prop or a panel to a field or function of its script.
struct GameObjectBinding {
    std::string Name;
    engine::Ref<engine::SceneObject> Object;
    EventType Type{};
    std::string BindTo;
    bool Vibrable = false;
};

class PointEventTriggerInfo : public engine::Counted {
public:
    std::string name;
    engine::Ref<engine::SceneObject> obj;
    int type = 0; // a value of `EventType`
    std::string bindTo;
    bool vibrable = false;
    std::string ToString() const;
};

// Lists the objects of a prop or a panel that react to pointers, hands and touches. Scripts read the list and handle
// the events.
class PointEventBinding : public engine::Component {
public:
    using Triggers = std::vector<engine::Keep<PointEventTriggerInfo>>;
    std::vector<GameObjectBinding> objectBindings;
    Triggers cacheObjects; // the last result of `GetBindGameObjectBindings`

    Triggers GetBindGameObjectBindings();
    static Triggers CollectObjectBinding(engine::SceneObject& go);
};

}
