#pragma once

#include "engine/reflect/json.h"

namespace engine {

// Reads a mask that is written as a list of layers' names: ["Surface", "Ragdoll"]. False where it is something else.
bool readLayerNames(JsonReader& reader, const Type& type, void* at, const Json& json);

}
