#pragma once

#include "engine/reflect/types.h"

namespace engine {

// An enumeration parameter that accepts any number, for operations that handle undefined values themselves.
template <class E> struct AnyNumber { E value; };
template <class E> struct TypeOf<AnyNumber<E>> : TypeOf<E> {
    static AnyNumber<E> from(const Value& v) {
        return {v.kind() == Value::Kind::Text ? TypeOf<E>::from(v) : E(wholeWithin(v, INT32_MIN, INT32_MAX))};
    }
};

}
