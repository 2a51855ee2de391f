#pragma once

#include "engine/reflect/value.h"

// Calls a function that a script has assigned to a component's field, usually with the component's table as the first
// argument. Returns an empty value if none is assigned.
template <class... Arguments>
engine::Value callIfSet(const engine::Keep<engine::Function>& slot, const Arguments&... arguments) {
    engine::Keep<engine::Function> function = slot; // the script may replace it during the call
    return function ? function->call(arguments...) : engine::Value();
}
