#pragma once

#include "engine/reflect/class.h"

namespace engine {

// What the code says of a class or a member, as tools/remarks.py has collected it.
struct Remark {
    const char *owner, *member; // without a member it is of the class
    const char* text;           // of overloads that differ a line each
    const char* more; // the class's file, or the names of the parameters: "hand;hand,amplitude" of two overloads
};
struct Remarks {
    explicit Remarks(std::span<const Remark> remarks);
};

// What script authors read of a class: its fields, events and operations, and what may replace them; of an enumeration
// its values. Without a name: all classes by room. Throws an Error that names the nearest where there is none.
std::string describe(std::string_view name);

// For messages about a member that there is not: ", but OnSnapEvent"; empty where none is near.
std::string butHas(const Class& type, std::string_view wanted);

}
