#pragma once

#include "engine/script/vm.h"

namespace engine {

// A handle with which scripts can refer to a `Vm`. It becomes nil when the `Vm` is closed.
class ScriptMachine : public Counted {
public:
    explicit ScriptMachine(Vm& vm) : vm(vm) {}
    Vm& vm;
    static Keep<ScriptMachine> of(Vm& vm); // always the same object while it is referenced; null if `vm` is closed
};

}
