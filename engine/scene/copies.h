#pragma once

#include "engine/core/object.h"

namespace engine {

// Returns the object or component of which this one is a copy. Only during the copy's `onCreate`; otherwise null.
Object* originalOf(const Object& copy);

}
