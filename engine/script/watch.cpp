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

    static inline std::atomic<Running*> innermost{nullptr};
    static inline std::atomic<unsigned> calls{0}; // odd while one runs
    static inline std::atomic<unsigned> late{0};  // the one that is to end
    static inline std::atomic<float> longest{0};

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
    double worked() const { // seconds that the scripts' thread had a processor: on a busy machine a call takes long and does little
        clockid_t own;
        timespec time{};
        if (pthread_getcpuclockid(scripts, &own) == 0) clock_gettime(own, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }
    static bool isLate() { return late.load(memory_order_relaxed) == calls.load(memory_order_relaxed); }

    void lookOut(std::stop_token stop) {
        unsigned call = 0, operation = 0;
        double passed = 0, before = worked();
        std::unique_lock lock(mutex);
        while (!ending.wait_for(lock, stop, tick, [&] { return stop.stop_requested(); }) && !stop.stop_requested()) {
            unsigned nowCall = calls.load(memory_order_relaxed), nowOperation = InGame::operation.load(memory_order_relaxed);
            bool isSame = nowCall == call, waits = nowOperation && nowOperation == operation;
            double now = worked(), done = now - std::exchange(before, now);
            call = nowCall, operation = nowOperation;
            if (call % 2 == 0 || !isSame) passed = 0;
            else if (!waits) passed += done;
            float most = longest.load(memory_order_relaxed);
            if (most <= 0 || passed < double(most)) continue;
            late = call;
            pthread_kill(scripts, interruption);
        }
    }

    static void interrupt(int) {
        if (!isLate()) return; // it has just returned
        for (Running* one = innermost; one; one = one->outer) lua_sethook(one->thread, stop, LUA_MASKCOUNT, 1);
    }
    struct Ended {};
    static void stop(lua_State* L, lua_Debug*) {
        if (!isLate()) return lua_sethook(L, nullptr, 0, 0); // left over from a call that has ended
        luaL_where(L, 0);
        lua_pushfstring(L, "this call took longer than %f seconds and was ended", lua_Number(longest));
        lua_concat(L, 2);
        throw Ended{}; // the message stays on top; `lua_error` would ask the script's own handler first, which may never return
    }
};

Running::Running(lua_State* thread) : Running(thread, 0) {}
Running::Running(lua_State* thread, float longest)
    : thread(thread), outer(Watch::innermost.load(memory_order_relaxed)), operation(InGame::operation.load(memory_order_relaxed)) {
    if (!outer) {
        static Watch watch;
        Watch::longest.store(longest, memory_order_relaxed);
        Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
    }
    InGame::operation.store(0, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst); // the interruption finds this one whole or not at all
    Watch::innermost.store(this, memory_order_relaxed);
}
Running::~Running() {
    Watch::innermost.store(outer, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    InGame::operation.store(operation, memory_order_relaxed);
    if (!outer) Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
}

}
