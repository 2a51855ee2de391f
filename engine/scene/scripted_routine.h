#pragma once

#include "engine/scene/routine.h"

namespace engine {

// For operations that do nothing until a script replaces them.
inline Routine nothing() { co_return; }

// What a script gives back in place of an operation that takes its time: a coroutine, or nothing when it is done
// already.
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
