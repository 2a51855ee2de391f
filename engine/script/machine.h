#pragma once

#include "engine/script/vm.h"

namespace engine {

// A script machine as a value that scripts can pass on. It becomes nil when the machine is closed.
class ScriptMachine : public Counted {
public:
    explicit ScriptMachine(Vm& vm) : vm(vm) {}
    Vm& vm;
    static Keep<ScriptMachine> of(Vm& vm); // always the same object while it is referenced; null if `vm` is closed
};

}
