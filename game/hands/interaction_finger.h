#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// Marks a fingertip, so that buttons and bubbles can identify it when it touches them.
class InteractionFinger : public engine::Component {
public:
    bool IsRightHand = false;
    engine::Keep<engine::Function> luaOnHitSleepyBubble;
    engine::Keep<engine::Table> luaObject;
    void RunLuaOnHitSleepyBubble(engine::SceneObject* transform);
    void onCreate() override;
};

}
