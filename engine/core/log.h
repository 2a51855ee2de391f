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

// Writes the lines of the log. The default handler writes to the terminal.
class LogHandler {
public:
    virtual ~LogHandler() = default;
    virtual void write(const LogLine& line) = 0; // called from any thread, one call at a time
};

// The engine's log. Taps receive every line, on the main thread. The handler receives the lines that pass the filter,
// immediately and on the thread that logs.
class Log {
public:
    void write(LogLevel level, std::string text, std::string trace = {});
    int tap(std::function<void(const LogLine&)> listener); // returns a number for `untap`
    void untap(int number);

    std::shared_ptr<LogHandler> handler();
    void setHandler(std::shared_ptr<LogHandler> handler);

    bool enabled = true;
    // Error passes errors and exceptions to the handler; Warning also passes warnings and asserts; Info passes all
    // lines.
    LogLevel filter = LogLevel::Info;
    bool traces[5] = {true, true, false, false, true}; // for each level, whether its lines include a stack trace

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
// Logs the current exception with its message and stack trace. Call it in a catch block.
void logException(std::string_view during);

// Runs a callback of the game and logs its exceptions, so that the frame continues. False after an exception.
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
