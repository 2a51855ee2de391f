/*
 * Registers the script connection as a component type without described members.
 */
#include "game/grab/scripted_entity.h"

using namespace engine;

DESCRIBE(ScriptedEntity, Component) {}
