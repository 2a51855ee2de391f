#pragma once

#include "engine/reflect/value.h"

#include <functional>
#include <optional>
#include <string_view>
#include <unordered_map>

struct lua_State;

namespace engine {

// An error in a script. `trace` is the Lua stack trace.
class ScriptError : public Error {
public:
    using Error::Error;
};

// A Lua state with all described classes. There can be several. After `close`, C++ references to its tables and
// functions are null.
class Vm {
public:
    Vm();
    ~Vm() { close(); }
    Vm(const Vm&) = delete;
    void close();
    bool isOpen() const { return state; }
    bool isRunning() const { return running; } // a script is waiting for a call into C++; don't call `close` now

    // Runs Lua source and returns its first result. Throws a ScriptError if it fails.
    Value run(std::string_view text, const std::string& chunkName = "chunk");
    // Compiles Lua source into a function without running it.
    Keep<Function> compile(std::string_view text, const std::string& chunkName);

    Value global(const std::string& name);
    void setGlobal(const std::string& name, const Value& value);
    Keep<Table> newTable();

    // Returns the source of a module for `require`. It may change the module's name, which also names the chunk.
    std::function<std::optional<std::string>(std::string& module)> loader;

    float maxCallTime = 5;         // seconds after which a script call is aborted; 0: never
    size_t maxMemory = 1ull << 30; // bytes; beyond this limit, allocations are Lua errors
    bool isDebugged = false;       // allows scripts to set hooks; a hook that never returns can't be aborted

    void tick();                // releases Lua values that C++ no longer references; call it each frame
    size_t memoryInUse() const; // in bytes
    void collect();             // a full garbage collection

    lua_State* raw() const { return state; } // only for engine/script

private:
    friend struct Binding;
    friend class LuaFunction;
    template <class Base> friend class Held;
    lua_State* state = nullptr;
    lua_State* running = nullptr; // the coroutine that is calling C++; null if none
    // The last unknown name that a script used, and the line: "Hestan.SnapZon", "gameplay/app:12".
    std::string missing;
    std::string missingAt;
    std::string missingObject; // the name or path, if it was searched for with `Find`; otherwise empty
    size_t memory = 0;         // bytes in use
    // When memory runs out, Lua reports no line. Therefore the script's position is stored whenever much more is in
    // use.
    size_t nextGrowth = 0; // value of `memory` at which the position is stored again
    size_t growthStep() const { return maxMemory / 64; }
    std::string grownAt, grownTrace;            // "gameplay/app:12", and its stack trace
    std::unordered_map<int, Ref<Counted>> held; // C++ references to Lua values, by the value's number in the registry
    std::vector<int> dropped;                   // numbers of values that C++ no longer references; any thread adds them
    std::mutex droppedMutex;
};

}
