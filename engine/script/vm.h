#pragma once

#include "engine/reflect/value.h"

#include <functional>
#include <optional>
#include <string_view>
#include <unordered_map>

struct lua_State;

namespace engine {

// What a script did wrong; `trace` holds its lines.
class ScriptError : public Error {
public:
    using Error::Error;
};

// A Lua machine that knows every described class. Several may run side by side. What C++ holds of its tables and
// functions reads as none once it is closed.
class Vm {
public:
    Vm();
    ~Vm() { close(); }
    Vm(const Vm&) = delete;
    void close();
    bool isOpen() const { return state; }
    bool isRunning() const { return running; } // a script waits for what it called: this is no time to close

    // Runs a text; its first results come back. Failures are ScriptErrors.
    Value run(std::string_view text, const std::string& chunkName = "chunk");
    // The text as a function that has not run yet.
    Keep<Function> compile(std::string_view text, const std::string& chunkName);

    Value global(const std::string& name);
    void setGlobal(const std::string& name, const Value& value);
    Keep<Table> newTable();

    // Finds the text of a module for `require`. It may rewrite the name, which then names the chunk.
    std::function<std::optional<std::string>(std::string& module)> loader;

    static constexpr float usualLongestCall = 5;
    float longestCall = usualLongestCall; // seconds until one that does not return is ended; 0: never
    size_t mostMemory = 1ull << 30;       // bytes; who wants more gets an error
    bool isDebugged = false;              // scripts may set hooks, which nothing could end

    void tick();                // lets go of what C++ dropped since the last frame
    size_t memoryInUse() const; // in bytes
    void collect();             // a full garbage collection

    lua_State* raw() const { return state; } // for the script room only

private:
    friend struct Binding;
    friend class LuaFunction;
    template <class Base> friend class Held;
    lua_State* state = nullptr;
    lua_State* running = nullptr; // the coroutine that called into C++ last
    std::string missing; // what a script named last that there is not, and where: "Hestan.SnapZon", "gameplay/app:12"
    std::string missingAt;
    size_t memory = 0; // bytes in use
    std::unordered_map<int, Ref<Counted>> held;
    std::vector<int> dropped;
    std::mutex droppedMutex;
};

}
