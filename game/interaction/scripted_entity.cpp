/*
 * Registers ScriptedEntity as a component, with no fields or methods described.
 */
#include "game/interaction/scripted_entity.h"

using namespace engine;

DESCRIBE(ScriptedEntity, Component) {}
