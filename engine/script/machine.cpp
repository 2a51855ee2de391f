#include "engine/script/machine.h"

#include "engine/script/binding.h"

namespace engine {

Keep<ScriptMachine> Binding::machineOf(Vm& vm) {
    if (!vm.isOpen()) return nullptr;
    // Lua references are never 0, so that number is free for the machine's own handle. Like other references, it is
    // destroyed when the machine is closed.
    Ref<Counted>& known = vm.held[0];
    if (auto* current = static_cast<ScriptMachine*>(known.get())) return current;
    auto made = make<ScriptMachine>(vm);
    known = Ref<Counted>(made.get());
    return made;
}
Keep<ScriptMachine> ScriptMachine::of(Vm& vm) { return Binding::machineOf(vm); }

}

DESCRIBE(engine::ScriptMachine, engine::Object) {}
