#include "engine/script/watch.h"

#include "engine/core/text.h"
#include "engine/script/binding.h"

#include <condition_variable>
#include <csignal>
#include <mutex>
#include <thread>

#include <pthread.h>

namespace engine {

using std::memory_order_relaxed;

// A count hook would slow down all scripts. Instead, a second thread checks the time, and sends a signal to the main
// thread when a call takes too long. Only the signal handler can set a hook at any moment.
struct Watch {
    static constexpr int interruption = SIGURG; // ignored by default, so it doesn't disturb other code
    static constexpr std::chrono::milliseconds tick{100};

    static inline std::atomic<Running*> innermost{nullptr};
    static inline std::atomic<unsigned> calls{0}; // odd while a call is running
    static inline std::atomic<unsigned> late{0};  // number of the call to abort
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
        clock = std::jthread([this](std::stop_token stop) { checkTime(stop); });
    }
    static bool isLate() { return late.load(memory_order_relaxed) == calls.load(memory_order_relaxed); }

    // The CPU time of the scripts' thread, in seconds. On a busy machine, real time would include much waiting for the
    // processor.
    double cpuTime() const {
        clockid_t clock;
        timespec time{};
        if (pthread_getcpuclockid(scripts, &clock) == 0) clock_gettime(clock, &time);
        return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
    }

    void checkTime(std::stop_token stop) {
        unsigned call = 0, operation = 0;
        double passed = 0, before = cpuTime();
        std::unique_lock lock(mutex);
        while (!ending.wait_for(lock, stop, tick, [&] { return stop.stop_requested(); }) && !stop.stop_requested()) {
            unsigned nowCall = calls.load(memory_order_relaxed),
                     nowOperation = InGame::operation.load(memory_order_relaxed);
            bool isSame = nowCall == call, waits = nowOperation && nowOperation == operation;
            double now = cpuTime(), step = now - std::exchange(before, now);
            call = nowCall, operation = nowOperation;
            if (call % 2 == 0 || !isSame) passed = 0;
            else if (!waits) passed += step;
            double most = longest.load(memory_order_relaxed);
            if (most <= 0 || passed < most) continue;
            late = call;
            pthread_kill(scripts, interruption);
        }
    }

    static void interrupt(int) {
        if (!isLate()) return; // the call has just returned
        for (Running* one = innermost; one; one = one->outer) lua_sethook(one->thread, stop, LUA_MASKCOUNT, 1);
    }
    struct Ended {};
    static void stop(lua_State* L, lua_Debug*) {
        if (!isLate()) return Binding::restoreHook(L); // the hook is left over from an earlier call
        end(L, 0);
    }

    [[noreturn]] static void end(lua_State* L, int level) {
        // A script that catches the error gets another one at its next instruction. Repeat the first message, because
        // it names the line of the endless loop.
        static unsigned reported = 0;
        static std::string text;
        if (std::exchange(reported, late.load(memory_order_relaxed)) != late) {
            luaL_where(L, level);
            text = lua_tostring(L, -1) +
                   format("this call took longer than {0} seconds and was ended", longest.load(memory_order_relaxed));
        }
        lua_pushstring(L, text.c_str());
        // The message is on top of the stack. `lua_error` would call the script's own message handler, which may never
        // return.
        throw Ended{};
    }
};

void endIfLate(lua_State* L) {
    if (!Watch::isLate()) return;
    int level = 1; // skip the library's functions to find the script's line
    for (lua_Debug info; lua_getstack(L, level, &info) && lua_getinfo(L, "l", &info) && info.currentline < 0;) ++level;
    Watch::end(L, level);
}

Running::Running(lua_State* thread) : Running(thread, 0) {}
Running::Running(lua_State* thread, float longest)
    : thread(thread), outer(Watch::innermost.load(memory_order_relaxed)),
      operation(InGame::operation.load(memory_order_relaxed)) {
    if (!outer) {
        static Watch watch;
        Watch::longest.store(longest, memory_order_relaxed);
        Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
    }
    InGame::operation.store(0, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst); // the signal handler must only see complete entries
    Watch::innermost.store(this, memory_order_relaxed);
}
lua_State* Running::innermost() {
    Running* running = Watch::innermost.load(memory_order_relaxed);
    return running ? running->thread : nullptr;
}
Running::~Running() {
    Watch::innermost.store(outer, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    InGame::operation.store(operation, memory_order_relaxed);
    if (!outer) Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
}

AtBreakpoint::AtBreakpoint() : running(Watch::innermost.load(memory_order_relaxed)) {
    if (!running) return;
    Watch::innermost.store(nullptr, memory_order_relaxed);
    Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
}
AtBreakpoint::~AtBreakpoint() {
    if (!running) return;
    Watch::calls.store(Watch::calls.load(memory_order_relaxed) + 1, memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    Watch::innermost.store(running, memory_order_relaxed);
}

}
