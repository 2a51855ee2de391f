#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// The loose items that lie on a held item, and on each other. They move together with it when the player is moved or
// turned, so that a crate doesn't lose its load.
class Cargo {
public:
    void find(engine::SceneObject& carrier);
    void attach(); // makes the items children of the held item
    void moveAlong(const engine::Vector3& offset);
    void release();

private:
    void addWhatLiesOn(engine::SceneObject& object);
    struct Item {
        engine::Ref<engine::SceneObject> object, parent;
    };
    engine::Ref<engine::SceneObject> carrier;
    std::vector<Item> items;
};

}
