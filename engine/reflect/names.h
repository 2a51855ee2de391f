#pragma once

#include "engine/reflect/class.h"

namespace engine {

// As content and scripts write it: "SmoothLocomotion". For described enumerations.
template <class E>
requires std::is_enum_v<E> std::string nameOf(E value) { return enumerationOf(typeid(E))->nameOf(int64_t(value)); }

}
