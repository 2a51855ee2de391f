/*
 * Gives the game's layer numbers their names during static initialisation, through a lambda whose
 * result serves only to make it run.
 */
#include "game/base/layers.h"

#include "engine/scene/world.h"

using engine::Layers;

[[maybe_unused]] static const bool named = [] {
    Layers::setName(layers::player, "Player");
    Layers::setName(layers::interaction, "Interaction");
    Layers::setName(layers::grabbable, "Grabbable");
    Layers::setName(layers::marks, "Marks");
    Layers::setName(layers::surface, "Surface");
    Layers::setName(layers::tiny, "Tiny");
    Layers::setName(layers::ragdoll, "Ragdoll");
    return true;
}();
