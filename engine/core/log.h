#pragma once

#include "engine/core/error.h"

#include <functional>
#include <memory>

namespace engine {

enum class LogLevel { Error, Assert, Warning, Info, Exception };

struct LogLine {
    LogLevel level = LogLevel::Info;
    std::string text, trace;
};

// Where lines go in the end: a terminal, unless somebody puts another one in front.
class LogHandler {
public:
    virtual ~LogHandler() = default;
    virtual void write(const LogLine& line) = 0; // any thread, one at a time
};

// The engine's log. Taps hear each line on the main thread, before the filter; the handler gets what the filter lets
// through, at once and from any thread.
class Log {
public:
    void write(LogLevel level, std::string text, std::string trace = {});
    int tap(std::function<void(const LogLine&)> listener); // returns a number for `untap`
    void untap(int number);

    std::shared_ptr<LogHandler> handler(); // the present one
    void setHandler(std::shared_ptr<LogHandler> handler);

    bool enabled = true;
    // With a filter of Error, only errors and exceptions reach the handler; Warning adds those and asserts; Info all.
    LogLevel filter = LogLevel::Info;
    bool traces[5] = {true, true, false, false, true}; // which levels show their trace

private:
    void write(LogLine line);
};
Log& theLog();

template <class... Words> void logInfo(std::string_view pattern, const Words&... words) {
    theLog().write(LogLevel::Info, format(pattern, words...));
}
template <class... Words> void logWarning(std::string_view pattern, const Words&... words) {
    theLog().write(LogLevel::Warning, format(pattern, words...));
}
template <class... Words> void logError(std::string_view pattern, const Words&... words) {
    theLog().write(LogLevel::Error, format(pattern, words...), callStack());
}
// Call it while handling an exception: one line with what failed, why and where.
void logException(std::string_view during);

// Runs a callback of the game at the engine's edge: what it throws is logged, and the frame goes on.
template <class Call> bool guarded(std::string_view during, Call&& call) {
    try {
        call();
        return true;
    } catch (...) {
        logException(during);
        return false;
    }
}

}
