#pragma once

#include "engine/core/text.h"

#include <exception>
#include <stdexcept>
#include <typeinfo>

namespace engine {

// The base class of the exceptions of the engine and the game. Its message is written for script authors.
class Error : public std::runtime_error {
public:
    template <class... Words> explicit Error(std::string_view pattern, const Words&... words)
        : std::runtime_error(format(pattern, words...)) {}

    std::string trace; // a script's stack trace; if it is empty, the log shows the native one
};

std::string typeName(const std::type_info& type); // for example "Hestan::Grabbable"

// The current call stack without the calling function, one function per line, innermost first.
std::string callStack();
// The call stack at which the last exception of this thread was thrown.
std::string thrownFrom();
std::string message(const std::exception_ptr& failure);

}
