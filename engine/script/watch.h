#pragma once

#include <atomic>

struct lua_State;

namespace engine {

// A call into the scripts that never returns would hang the game for good: once it has run for as long as its machine
// allows, each further step of it is an error, whatever it catches. Time that the game itself needs for one thing, such
// as a download, does not count.
//
// One of these stands on the stack for each Lua thread that runs, the innermost last. Main thread only.
class Running {
public:
    Running(lua_State* thread, float longest); // seconds, for the outermost; 0: as long as it likes
    explicit Running(lua_State* thread);       // started by one that runs
    ~Running();
    Running(const Running&) = delete;

private:
    friend struct Watch;
    lua_State* thread;
    Running* outer;
    unsigned operation; // of the game, that called the script
};

// While a script stands still for a developer: what he asks for has a time of its own, and afterwards the script's
// begins anew.
class AtBreakpoint {
public:
    AtBreakpoint();
    ~AtBreakpoint();
    AtBreakpoint(const AtBreakpoint&) = delete;

private:
    Running* running;
};

// For loops of our own that are as long as a script likes: the call ends here if it is late.
void endIfLate(lua_State* L);

// While a script waits for an operation of the game.
class InGame {
public:
    InGame() : outer(operation.load(std::memory_order_relaxed)) {
        if (!++last) ++last; // 0 stands for none
        operation.store(last, std::memory_order_relaxed);
    }
    ~InGame() { operation.store(outer, std::memory_order_relaxed); }
    InGame(const InGame&) = delete;

private:
    friend struct Watch;
    friend class Running;
    static inline std::atomic<unsigned> operation{0}; // the one that runs now, a new number each time
    static inline unsigned last = 0;
    unsigned outer;
};

}
