#pragma once

#include "engine/reflect/json.h"

namespace engine {

// Reads a layer mask from a list of names such as ["Surface", "Ragdoll"]. Returns false for other JSON.
bool readLayerNames(JsonReader& reader, const Type& type, void* at, const Json& json);

}
