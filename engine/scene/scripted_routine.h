#pragma once

#include "engine/scene/routine.h"

namespace engine {

// An empty routine, for operations that do nothing until a script replaces them.
inline Routine nothing() { co_return; }

// The result of a script function that replaces a routine: a coroutine, or nil if it has finished already.
//
//     Routine Bell::Ring() {
//         HOTFIX(ScriptedRoutine, Ring);
struct ScriptedRoutine {
    Value answer;
    operator Routine() const { return answer.isNone() ? nothing() : TypeOf<Routine>::from(answer); }
};
template <> struct TypeOf<ScriptedRoutine> {
    static ScriptedRoutine from(const Value& answer) { return {answer}; }
};

}
