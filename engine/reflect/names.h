#pragma once

#include "engine/reflect/class.h"

namespace engine {

// The name of a described enumeration's value, as content and scripts write it: "SmoothLocomotion".
template <class E>
requires std::is_enum_v<E> std::string nameOf(E value) { return enumerationOf(typeid(E))->nameOf(int64_t(value)); }

}
