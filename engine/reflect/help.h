#pragma once

#include "engine/reflect/class.h"

namespace engine {

// The comment on a class or a member in the code, collected by tools/remarks.py.
struct Remark {
    const char *owner, *member; // without a member, the remark is about the class
    const char* text;           // one line per overload if their comments differ
    const char* more; // the class's source file, or the parameter names of each overload: "hand;hand,amplitude"
};
struct Remarks {
    explicit Remarks(std::span<const Remark> remarks);
};

// Returns the help for script authors: the fields, events and operations of a class, or the values of an enumeration.
// Without a name, lists all classes by folder. For an unknown name, throws an Error that suggests similar ones.
std::string describe(std::string_view name);

// Returns the end of a message about an unknown name, which suggests similar ones: ", but OnSnapEvent". Empty if there
// are none.
std::string similarNames(const std::vector<std::string>& names, std::string_view wanted);
std::string similarNames(const Class& type, std::string_view wanted); // among the members of a class

std::string withArticle(std::string_view name); // "an engine.Body", "a Hestan.Grabbable"

}
