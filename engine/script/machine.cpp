#include "engine/script/machine.h"

#include "engine/script/binding.h"

namespace engine {

Keep<ScriptMachine> Binding::machineOf(Vm& vm) {
    if (!vm.isOpen()) return nullptr;
    Ref<Counted>& known =
        vm.held[0]; // no table or function has this number, and all that is held ends with the machine
    if (auto* present = static_cast<ScriptMachine*>(known.get())) return present;
    auto made = make<ScriptMachine>(vm);
    known = Ref<Counted>(made.get());
    return made;
}
Keep<ScriptMachine> ScriptMachine::of(Vm& vm) { return Binding::machineOf(vm); }

}

DESCRIBE(engine::ScriptMachine, engine::Object) {}
