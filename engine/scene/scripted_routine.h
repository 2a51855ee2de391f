#pragma once

#include "engine/scene/routine.h"

namespace engine {

// What a script gives back in place of an operation that takes its time: a coroutine, or nothing when it is done already.
//
//     Routine Bell::Ring() {
//         HOTFIX(ScriptedRoutine, Ring);
struct ScriptedRoutine {
    Value answer;
    operator Routine() const { return answer.isNone() ? done() : TypeOf<Routine>::from(answer); }
    static Routine done() { co_return; }
};
template <> struct TypeOf<ScriptedRoutine> {
    static ScriptedRoutine from(const Value& answer) { return {answer}; }
};

}
