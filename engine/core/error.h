#pragma once

#include "engine/core/text.h"

#include <exception>
#include <stdexcept>
#include <typeinfo>

namespace engine {

// What goes wrong inside the engine and the game, with a message that a script author understands.
class Error : public std::runtime_error {
public:
    template <class... Words> explicit Error(std::string_view pattern, const Words&... words)
        : std::runtime_error(format(pattern, words...)) {}

    std::string trace; // where it went wrong, if somebody knows better than the stack: a script's lines
};

std::string typeName(const std::type_info& type); // "Hestan::Grabbable"

// The functions that are running now, innermost first, one a line.
std::string callStack(int skip = 1);
// Where the last exception of this thread was thrown.
std::string thrownFrom();
std::string message(const std::exception_ptr& failure);

}
