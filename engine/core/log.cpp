#include "engine/core/log.h"

#include "engine/core/thread.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <mutex>

namespace engine {

namespace {
class Terminal : public LogHandler {
    void write(const LogLine& line) override {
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
// What fails each frame would fill the log: an error that comes again at once is told after a second, then after two,
// four and so on up to a minute, with how often it came.
class Repeats {
    using Time = std::chrono::steady_clock::time_point;
    struct Known {
        LogLine line;
        Time told, last;
        std::chrono::seconds patience{1};
        int again = 0;
        LogLine summary() {
            LogLine told = line;
            told.text += format(" ({0} times more)", std::exchange(again, 0));
            return told;
        }
    };
    static constexpr size_t most = 32;
    std::mutex mutex;
    std::vector<Known> list;

public:
    void forget() { // a new handler has heard nothing yet
        std::lock_guard lock(mutex);
        list.clear();
    }
    // The lines to write in place of this one; also of others that have come to rest meanwhile.
    std::vector<LogLine> pass(LogLine line) {
        using namespace std::chrono;
        std::lock_guard lock(mutex);
        Time now = steady_clock::now();
        std::vector<LogLine> lines;
        std::erase_if(list, [&](Known& known) {
            if (now - known.last <= 1s) return false;
            if (known.again) lines.push_back(known.summary());
            return true;
        });
        if (line.level == LogLevel::Error || line.level == LogLevel::Exception) {
            auto found = std::find_if(list.begin(), list.end(), [&](auto& k) { return k.line.level == line.level && k.line.text == line.text; });
            if (found != list.end()) {
                found->last = now;
                ++found->again;
                if (now - found->told < found->patience) return lines;
                found->told = now;
                found->patience = std::min(found->patience * 2, std::chrono::seconds(60));
                lines.push_back(found->summary());
                return lines;
            }
            if (list.size() < most) list.push_back({line, now, now});
        }
        lines.push_back(std::move(line));
        return lines;
    }
};

struct State {
    std::mutex mutex; // guards the handler
    std::shared_ptr<LogHandler> handler = std::make_shared<Terminal>();
    std::vector<Tap> taps; // main thread only
    int lastTap = 0, depth = 0;
    Repeats repeats;
};
State& state() {
    static State state;
    return state;
}
}

Log& theLog() {
    static Log log;
    return log;
}

static void tellTaps(const LogLine& line) {
    State& s = state();
    if (s.depth > 3) return; // a tap that logs hears itself, but not without end
    ++s.depth;
    auto taps = s.taps;
    for (Tap& tap : taps) {
        try {
            tap.listener(line);
        } catch (...) { // nobody is left to tell
        }
    }
    --s.depth;
}

static bool passes(LogLevel level, LogLevel filter) {
    auto rank = [](LogLevel l) {
        return l == LogLevel::Info ? 3 : l == LogLevel::Warning ? 2 : l == LogLevel::Assert ? 1 : 0;
    };
    return rank(level) <= rank(filter);
}

void Log::write(LogLevel level, std::string text, std::string trace) {
    if (enabled) write({level, std::move(text), std::move(trace)});
}
void Log::write(LogLine line) {
    if (passes(line.level, filter)) {
        auto target = handler();
        static std::recursive_mutex oneAtATime; // a handler may pass the line on to the former one
        std::lock_guard lock(oneAtATime);
        for (LogLine& shown : state().repeats.pass(line)) {
            if (!traces[int(shown.level)]) shown.trace.clear();
            if (target) target->write(shown);
        }
    }
    if (mainThread().isHere()) tellTaps(line);
    else mainThread().post([line = std::move(line)] { tellTaps(line); });
}

int Log::tap(std::function<void(const LogLine&)> listener) {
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
        throw;
    } catch (const Error& error) {
        where = error.trace;
    } catch (...) {
    }
    theLog().write(LogLevel::Exception, during.empty() ? why : why + " (in " + std::string(during) + ")",
                   where.empty() ? thrownFrom() : where);
}

}
