/*
 * Installs a small Lua event bus in the VM and hands its add and remove functions to the
 * `Observer` singleton, so game code registers its listeners here. Tests then raise events and
 * count the listeners.
 */
#pragma once

#include "engine/script/vm.h"
#include "game/scripts/observer.h"

// An event bus like the one in the game's scripts.
class ScriptBus {
public:
    explicit ScriptBus(engine::Vm& vm) : vm(vm) {
        // Handles count up from 1 and are not reused after a removal. `raise` walks the table with
        // `pairs`, so listeners run in no fixed order.
        vm.run(R"(bus = {heard = {}, last = 0}
            function bus:add_listener(id, f) self.last = self.last + 1 self.heard[self.last] = {id, f} return self.last end
            function bus:remove_listener(handle) self.heard[handle] = nil end
            function bus:raise(id) for _, l in pairs(self.heard) do if l[1] == id then l[2]() end end end
            function bus:count() local n = 0 for _ in pairs(self.heard) do n = n + 1 end return n end)");
        Observer& observer = Observer::Instance();
        observer.luaObserver = engine::Keep<engine::Table>(vm.global("bus").table());
        observer.luaAddListener = engine::Keep<engine::Function>(observer.luaObserver->get("add_listener").function());
        observer.luaRemoveListener =
            engine::Keep<engine::Function>(observer.luaObserver->get("remove_listener").function());
    }
    void raise(int64_t eventId) { vm.global("bus").table()->call("raise", eventId); }
    int listeners() { return int(vm.global("bus").table()->call("count").whole()); }

private:
    engine::Vm& vm;
};
