#pragma once

#include "engine/reflect/types.h"

namespace engine {

// Add or remove a script's function as a listener, for classes with their own operations for this.
template <class List> void join(List& event, const Keep<Function>& listener) {
    TypeOf<List>::add(&event, nullptr, listener, false);
}
template <class List> void leave(List& event, const Keep<Function>& listener) {
    event.removeKey(TypeOf<List>::key(listener));
}

}
