#pragma once

#include "engine/reflect/value.h"

// Calls a function that scripts have put into a component's slot, most often with the component's own table first. An
// empty slot answers none.
template <class... Arguments>
engine::Value ask(const engine::Keep<engine::Function>& slot, const Arguments&... arguments) {
    engine::Keep<engine::Function> function = slot; // the script may exchange it meanwhile
    return function ? function->call(arguments...) : engine::Value();
}
