/*
 * Turns the bindings stored in a component into counted entries for scripts, and registers the
 * types for reflection. `CollectObjectBinding` finds the component on an object and passes control
 * to `GetBindGameObjectBindings`, which builds the list, keeps it in `cacheObjects` and returns
 * it.
 */
#include "game/ui/point_event_binding.h"

#include "engine/scene/object.h"

using namespace engine;

namespace Varnholt::Framework {

std::string PointEventTriggerInfo::ToString() const {
    return format("Name: {0}, Object: {1}, Type: {2}, BindTo: {3}, Vibrable: {4}", name, obj ? obj->name() : "", type,
                  bindTo, vibrable);
}

PointEventBinding::Triggers PointEventBinding::GetBindGameObjectBindings() {
    Triggers triggers;
    for (const GameObjectBinding& binding : objectBindings) {
        auto info = make<PointEventTriggerInfo>();
        info->name = binding.Name;
        info->obj = binding.Object;
        // Stored as the number behind the enum, which has gaps: `BeRelease` follows `BeGrab = 21`
        // and gives 22.
        info->type = int(binding.Type);
        info->bindTo = binding.BindTo;
        info->vibrable = binding.Vibrable;
        triggers.push_back(info);
    }
    // The list is rebuilt on each call. The caller gets a copy of the vector, but its entries are
    // the same objects as those in `cacheObjects`.
    return cacheObjects = std::move(triggers);
}

PointEventBinding::Triggers PointEventBinding::CollectObjectBinding(SceneObject& go) {
    auto* binding = go.get<PointEventBinding>();
    // An object without the component gives an empty list, so callers need no null check.
    return binding ? binding->GetBindGameObjectBindings() : Triggers();
}

}

using namespace Varnholt::Framework;
DESCRIBE_ENUM(Varnholt::Framework::EventType, None, Click, Down, Up, Enter, Exit, Drag, LongPress, LongPressEnd, BeGrab,
              BeRelease, PullOff, BeGrabRemote, TriggerEnter, TriggerExit, TriggerStay, CollisionEnter, CollisionExit,
              CollisionStay);
DESCRIBE(Varnholt::Framework::GameObjectBinding, engine::Record) {
    constructor<std::string, Ref<SceneObject>, EventType, std::string, bool>();
    FIELDS(Name, Object, Type, BindTo, Vibrable);
}

DESCRIBE(Varnholt::Framework::PointEventTriggerInfo, engine::Object) {
    FIELDS(name, obj, type, bindTo, vibrable);
    METHODS(ToString);
}

DESCRIBE(Varnholt::Framework::PointEventBinding, engine::Component) {
    FIELDS(objectBindings);
    readOnly<&Self::cacheObjects>("cacheObjects");
    METHODS(GetBindGameObjectBindings, CollectObjectBinding);
}
