/*
 * Sends each enabled line along two routes: through the filter and the repeat check to the
 * handler, and unfiltered to the taps. The handler runs on the logging thread under a lock, while
 * taps run on the main thread, directly or through a posted task. One shared state holds the
 * handler, the taps and the repeat check.
 */
#include "engine/core/log.h"

#include "engine/core/repeats.h"
#include "engine/core/thread.h"

#include <cstdio>

namespace engine {

namespace {
class Terminal : public LogHandler {
    void write(const LogLine& line) override {
        // Indexed by the value of LogLevel, so the order must match the enum and a new level needs
        // an entry.
        static constexpr const char* marks[] = {"error: ", "assert: ", "warning: ", "", "exception: "};
        std::string text = marks[int(line.level)] + line.text + "\n";
        if (!line.trace.empty()) text += line.trace + "\n";
        std::fwrite(text.data(), 1, text.size(), stderr);
    }
};

struct Tap {
    int number;
    std::function<void(const LogLine&)> listener;
};

struct State {
    std::mutex mutex; // guards the handler
    std::shared_ptr<LogHandler> handler = std::make_shared<Terminal>();
    std::vector<Tap> taps; // main thread only
    int lastTap = 0, depth = 0;
    Repeats repeats;
};
State& state() {
    // Created on first use, so code that runs during static initialization can log too.
    static State state;
    return state;
}
}

Log& theLog() {
    static Log log;
    return log;
}

static void callTaps(const LogLine& line) {
    State& s = state();
    if (s.depth > 3) return; // a tap that logs calls itself, so limit the depth
    ++s.depth;
    // Loop over a copy, because a listener may add or remove taps and so invalidate iterators. A
    // tap removed meanwhile still gets this line.
    auto taps = s.taps;
    for (Tap& tap : taps) {
        try {
            tap.listener(line);
        } catch (...) { // logging it would call the tap again
        }
    }
    --s.depth;
}

static bool passes(LogLevel level, LogLevel filter) {
    // Ranks are needed because the enum is not ordered by severity: Exception comes after Info but
    // must pass even the Error filter, so both get 0.
    auto rank = [](LogLevel l) {
        return l == LogLevel::Info ? 3 : l == LogLevel::Warning ? 2 : l == LogLevel::Assert ? 1 : 0;
    };
    return rank(level) <= rank(filter);
}

// Reads a setting that the main thread may change while other threads log.
template <class T> static T atomicValue(T& setting) { return std::atomic_ref(setting); }

void Log::write(LogLevel level, std::string text, std::string trace) {
    if (atomicValue(enabled)) write({level, std::move(text), std::move(trace)});
}
void Log::write(LogLine line) {
    if (passes(line.level, atomicValue(filter))) {
        // This shared pointer keeps the handler alive if another thread replaces it during the
        // call.
        auto target = handler();
        static std::recursive_mutex oneAtATime; // recursive, because a handler may forward lines to the previous one
        std::lock_guard lock(oneAtATime);
        for (LogLine& shown : state().repeats.pass(line)) {
            if (!atomicValue(traces[int(shown.level)])) shown.trace.clear();
            if (target) target->write(shown);
        }
    }
    // Taps run outside the lock. Another thread's line is moved into the task, after the handler
    // is done with it.
    if (mainThread().isHere()) callTaps(line);
    else mainThread().post([line = std::move(line)] { callTaps(line); });
}

int Log::tap(std::function<void(const LogLine&)> listener) {
    // Numbers start at 1 and are not reused, so an old number passed to `untap` removes nothing.
    state().taps.push_back({++state().lastTap, std::move(listener)});
    return state().lastTap;
}
void Log::untap(int number) {
    std::erase_if(state().taps, [number](const Tap& tap) { return tap.number == number; });
}
std::shared_ptr<LogHandler> Log::handler() {
    std::lock_guard lock(state().mutex);
    return state().handler;
}
void Log::setHandler(std::shared_ptr<LogHandler> handler) {
    std::lock_guard lock(state().mutex);
    state().handler = std::move(handler);
    state().repeats.forget();
}

void logException(std::string_view during) {
    std::string why = message(std::current_exception()), where;
    try {
        // Rethrows to find out whether it is an Error, which carries its own trace. Without a
        // current exception this would end the program.
        throw;
    } catch (const Error& error) {
        where = error.trace;
    } catch (...) {}
    theLog().write(LogLevel::Exception, during.empty() ? why : why + " (in " + std::string(during) + ")",
                   where.empty() ? thrownFrom() : where);
}

}
