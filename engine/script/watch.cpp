#include "engine/script/watch.h"

#include <condition_variable>
#include <csignal>
#include <mutex>
#include <thread>

#include <lua.hpp>
#include <pthread.h>

namespace engine {

using std::memory_order_relaxed;

// A count hook would cost every step of every script. Instead a second thread looks at the clock, and when a call is late
// it interrupts the main one, as only there a hook can be set at any moment.
struct Watch {
    static constexpr int interruption = SIGURG; // ignored by whoever knows nothing of it
    static constexpr std::chrono::milliseconds tick{100};

    std::atomic<Running*> innermost{nullptr};
    std::atomic<unsigned> calls{0}; // odd while one runs
    std::atomic<unsigned> late{0};  // the one that is to end
    std::atomic<float> longest{0};
    pthread_t scripts = pthread_self();
    std::mutex mutex;
    std::condition_variable_any ending;
    std::jthread clock;

    Watch() {
        struct sigaction action {};
        action.sa_handler = interrupt;
        action.sa_flags = SA_RESTART;
        sigaction(interruption, &action, nullptr);
        clock = std::jthread([this](std::stop_token stop) { lookOut(stop); });
    }
    bool isLate() const { return late.load(memory_order_relaxed) == calls.load(memory_order_relaxed); }

    void lookOut(std::stop_token stop) {
        unsigned call = 0, operations = 0;
        float passed = 0;
        std::unique_lock lock(mutex);
        while (!ending.wait_for(lock, stop, tick, [&] { return stop.stop_requested(); }) && !stop.stop_requested()) {
            unsigned now = calls.load(memory_order_relaxed), done = InGame::count.load(memory_order_relaxed);
            bool isSame = now == call, waits = InGame::isHere.load(memory_order_relaxed) && done == operations;
            call = now, operations = done;
            if (now % 2 == 0 || !isSame) passed = 0;
            else if (!waits) passed += std::chrono::duration<float>(tick).count();
            float most = longest.load(memory_order_relaxed);
            if (most <= 0 || passed < most) continue;
            late = call;
            pthread_kill(scripts, interruption);
        }
    }
    static void interrupt(int);
    static void stop(lua_State* L, lua_Debug*);
};

static Watch& watch() {
    static Watch watch;
    return watch;
}
static std::atomic<Watch*> known{nullptr}; // for the interruption, which must not make one

void Watch::interrupt(int) {
    Watch* here = known;
    if (!here || !here->isLate()) return; // it has just returned
    for (Running* one = here->innermost; one; one = one->outer) lua_sethook(one->thread, stop, LUA_MASKCOUNT, 1);
}
void Watch::stop(lua_State* L, lua_Debug*) {
    if (!watch().isLate()) return lua_sethook(L, nullptr, 0, 0); // left over from a call that has ended
    luaL_where(L, 0);
    lua_pushfstring(L, "this call took longer than %f seconds and was ended", lua_Number(watch().longest));
    lua_concat(L, 2);
    lua_error(L);
}

Running::Running(lua_State* thread) : Running(thread, 0) {}
Running::Running(lua_State* thread, float longest) : thread(thread), wasInGame(InGame::isHere.load(memory_order_relaxed)) {
    Watch& here = watch();
    outer = here.innermost.load(memory_order_relaxed);
    if (!outer) {
        known.store(&here, memory_order_relaxed);
        here.longest.store(longest, memory_order_relaxed);
        here.calls.store(here.calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
    }
    InGame::isHere.store(false, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    here.innermost.store(this, memory_order_relaxed);
}
Running::~Running() {
    Watch& here = watch();
    here.innermost.store(outer, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    InGame::isHere.store(wasInGame, memory_order_relaxed);
    if (!outer) here.calls.store(here.calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
}

}
