/*
 * Turns a failed dereference into an exception that names the type.
 */
#include "engine/core/object.h"

namespace engine {

void throwNullReference(const std::type_info& type) {
    throw Error("this {0} is missing: the reference is null, or the object was destroyed", typeName(type));
}

}
