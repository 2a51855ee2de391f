#pragma once

#include "game/controls/vr_ui_system.h"
#include "game/states/object_state_manager.h"

namespace Hestan {

bool isOver(const engine::Rectangle* area, const engine::PointerEvent& data);

// A key of a panel, such as an on-screen keyboard. The panel itself finds the key under the pointer, so keys need no UI
// events. Each has the object states "Normal", "Highlighted" and "Pressed"; highlighting it vibrates the controller.
class PointedKey : public engine::Component {
public:
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<Varnholt::ObjectStateManager::ObjectStateManager> objectStateManager;

    void begin();
    void EnterState(const std::string& state);
    virtual void PlayClickSound() {}
    void onCreate() override;

protected:
    void play(const std::string& sound); // an event path, or empty
};

// Returns the first key under the pointer; null if there is none.
template <class Key> Key* keyUnder(const std::vector<engine::Ref<Key>>& keys, const engine::PointerEvent& data) {
    for (auto& key : keys)
        if (key && isOver(key->rectTransform, data)) return key;
    return nullptr;
}
// Returns the pointer's position on a panel; empty if the pointer hasn't moved.
std::optional<engine::Vector2> movedTo(engine::Vector2 before, const engine::Rectangle* panel,
                                       const engine::PointerEvent* data);

}
