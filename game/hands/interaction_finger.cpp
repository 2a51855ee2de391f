/*
 * Tells from the name of a fingertip which hand it belongs to, and passes a touched bubble on to a
 * script function.
 */
#include "game/hands/interaction_finger.h"

using namespace engine;

namespace Hestan {

// Replaces any stored value.
void InteractionFinger::onCreate() { IsRightHand = object().name().starts_with("Bip001 R"); }
void InteractionFinger::RunLuaOnHitSleepyBubble(SceneObject* transform) {
    if (luaOnHitSleepyBubble) luaOnHitSleepyBubble->call(luaObject, transform);
}

}

DESCRIBE(Hestan::InteractionFinger, Component) {
    FIELDS(IsRightHand, luaOnHitSleepyBubble, luaObject);
    METHODS(RunLuaOnHitSleepyBubble);
}
