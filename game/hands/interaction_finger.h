#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Marks the tip of a finger, so that buttons and bubbles know what touches them.
class InteractionFinger : public engine::Component {
public:
    bool IsRightHand = false;
    engine::Keep<engine::Function> luaOnHitSleepyBubble;
    engine::Keep<engine::Table> luaObject;
    void RunLuaOnHitSleepyBubble(engine::SceneObject* transform);
    void onCreate() override;
};

}
