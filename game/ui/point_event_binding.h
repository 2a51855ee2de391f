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

// One object of a prop or a panel that reacts to something, and the script's field or function for it.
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
    int type = 0; // of `EventType`
    std::string bindTo;
    bool vibrable = false;
    std::string ToString() const;
};

// On a prop or a panel: what of it reacts to pointers, hands and touches. Scripts read it and do the rest.
class PointEventBinding : public engine::Component {
public:
    using Triggers = std::vector<engine::Keep<PointEventTriggerInfo>>;
    std::vector<GameObjectBinding> objectBindings;
    Triggers cacheObjects; // the latest answer

    Triggers GetBindGameObjectBindings();
    static Triggers CollectObjectBinding(engine::SceneObject& go);
};

}
