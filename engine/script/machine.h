#pragma once

#include "engine/script/vm.h"

namespace engine {

// A machine in a script's hands, to be handed on. It reads as none once that is closed.
class ScriptMachine : public Counted {
public:
    explicit ScriptMachine(Vm& vm) : vm(vm) {}
    Vm& vm;
    static Keep<ScriptMachine> of(Vm& vm); // the same one while somebody holds it; none of a closed one
};

}
