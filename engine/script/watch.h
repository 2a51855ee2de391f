#pragma once

#include <atomic>

struct lua_State;

namespace engine {

// A call into the scripts that never returns would hang the game for good: once it has run for as long as its machine
// allows, each further step of it is an error, whatever it catches. Time that the game itself needs for one thing, such as
// a download, does not count.
//
// One of these stands on the stack for each Lua thread that runs, the innermost last. Main thread only.
class Running {
public:
    Running(lua_State* thread, float longest); // seconds, for the outermost; 0: as long as it likes
    explicit Running(lua_State* thread); // started by one that runs
    ~Running();
    Running(const Running&) = delete;

private:
    friend struct Watch;
    lua_State* thread;
    Running* outer;
    bool wasInGame;
};

// While a script waits for an operation of the game.
class InGame {
public:
    InGame() : was(isHere.load(std::memory_order_relaxed)) {
        isHere.store(true, std::memory_order_relaxed);
        count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    }
    ~InGame() { isHere.store(was, std::memory_order_relaxed); }
    InGame(const InGame&) = delete;

private:
    friend struct Watch;
    friend class Running;
    static inline std::atomic<bool> isHere{false};
    static inline std::atomic<unsigned> count{0};
    bool was;
};

}
