#pragma once

#include <atomic>

struct lua_State;

namespace engine {

// Aborts script calls that never return and would hang the game. Once a call has run for its Vm's `maxCallTime`, each
// further Lua instruction raises an error, so that the script can't catch it and continue. A long C++ operation that
// the script waits for, such as a download, doesn't count.
//
// Create one on the C++ stack for each Lua thread that runs; they nest. Main thread only.
class Running {
public:
    Running(lua_State* thread, float longest); // limit in seconds, used for the outermost thread; 0: none
    explicit Running(lua_State* thread);       // for a thread that a running one resumes
    ~Running();
    Running(const Running&) = delete;
    static lua_State* innermost(); // the running Lua thread; null if none

private:
    friend struct Watch;
    lua_State* thread;
    Running* outer;
    unsigned operation; // the C++ operation that called the script
};

// Suspends the limit while a script is stopped at a breakpoint. Scripts that the developer runs at the breakpoint
// have their own limit. Afterwards the time of the stopped script starts again from 0.
class AtBreakpoint {
public:
    AtBreakpoint();
    ~AtBreakpoint();
    AtBreakpoint(const AtBreakpoint&) = delete;

private:
    Running* running;
};

// Raises the error if the running script call has exceeded its limit. For C++ loops whose length a script determines.
void endIfLate(lua_State* L);

// Marks a C++ operation while a script waits for it.
class InGame {
public:
    InGame() : outer(operation.load(std::memory_order_relaxed)) {
        if (!++last) ++last; // 0 means none
        operation.store(last, std::memory_order_relaxed);
    }
    ~InGame() { operation.store(outer, std::memory_order_relaxed); }
    InGame(const InGame&) = delete;

private:
    friend struct Watch;
    friend class Running;
    static inline std::atomic<unsigned> operation{0}; // number of the current operation; each one gets a new number
    static inline unsigned last = 0;
    unsigned outer;
};

}
