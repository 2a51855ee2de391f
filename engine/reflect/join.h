#pragma once

#include "engine/reflect/types.h"

namespace engine {

// For classes with operations of their own by which scripts join and leave an event.
template <class List> void join(List& event, const Keep<Function>& listener) {
    TypeOf<List>::add(&event, nullptr, listener, false);
}
template <class List> void leave(List& event, const Keep<Function>& listener) {
    event.removeKey(TypeOf<List>::key(listener));
}

}
