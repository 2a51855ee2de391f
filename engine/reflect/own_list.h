#pragma once

#include "engine/reflect/types.h"

namespace engine {

// An event argument that passes an object's list. Scripts get the list itself and may keep and change it, as if they
// had read the field; C++ listeners can only read it.
template <class List> struct OwnList {
    OwnList(List& list, Object& owner) : list(list), own(Keep<Place>(new Place(typeOf<List>(), &list, &owner))) {}
    OwnList(const List& list, Value own) : list(list), own(std::move(own)) {}
    operator const List&() const { return list; }
    operator Value() const { return own; }
    const List& list;
    Value own;
};
template <class List> struct TypeOf<OwnList<List>> : TypeOf<List> {};
template <class List> struct Passed<OwnList<List>, false, false> { // used when a script raises the event
    Value own;
    List list;
    explicit Passed(const Value* v) : own(*v), list(TypeOf<List>::from(*v)) {}
    OwnList<List> get() { return {list, own}; }
};

}
