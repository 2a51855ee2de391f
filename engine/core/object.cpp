#include "engine/core/object.h"

namespace engine {

void throwNullReference(const std::type_info& type) {
    throw Error("there is no {0} here (none, or already destroyed)", typeName(type));
}

}
