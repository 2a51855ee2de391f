/*
 * Writes messages to the engine's log, copies that log into a text file and posts collected errors
 * to a server. Messages from other threads wait in `backList` until `onFrame` writes them. Lines
 * of the engine's log come back through the tap set in `Init`, pass a filter for repeats and reach
 * the file through `LogHandler`. A timer calls `CheckReport`, which sends what `AddError` has
 * gathered. The functions near the end let scripts pass a format with arguments.
 */
#include "game/base/logger.h"

#include "engine/core/files.h"
#include "engine/core/repeats.h"
#include "engine/net/http.h"
#include "game/base/url_setting.h"

#include <malloc.h>

using namespace engine;

namespace Varnholt {

static void write(LogLevel level, const std::string& text, std::string trace = {}) {
    theLog().write(level, text, std::move(trace));
}

void Logger::Log(const std::string& message) {
    if (flag()) write(LogLevel::Info, message);
}
void Logger::logTimed(const std::string& text) { Log(timeText(unixTime()) + " -- " + text); }
// Written whatever `flag()` says, but `LogHandler` keeps it out of the file while the flag is off.
void Logger::logColored(const std::string& text) { write(LogLevel::Info, "<color=#00f5fc>" + text + "</color>"); }
// Uses the warning level, so these messages reach the file even while `flag()` is off.
void Logger::Info(const std::string& message) { write(LogLevel::Warning, "<color=#00f5fc>" + message + "</color>"); }
void Logger::Warning(const std::string& message) { write(LogLevel::Warning, message); }
void Logger::LogError(const std::string& message) { write(LogLevel::Error, message, callStack()); }
void Logger::Assert(bool condition, const std::string& message) {
    if (!condition) LogError("Assert failed! Message:\n" + message);
}
// The call stack is put into the text as well, because `LogHandler` writes only the text to the
// file and not the trace.
void Logger::LogStackTrace(const std::string& message) { LogError(message + "\n" + callStack()); }

// Without a `LoggerHelper`, at the game's start and end, messages go directly to the engine's log.
static void queue(int type, const std::string& message) {
    if (LoggerHelper* helper = LoggerHelper::reachable()) helper->LogToMainThread(type, message);
    else write(type == 1 ? LogLevel::Error : LogLevel::Info, message);
}

void Logger::LogToMainThread(const std::string& message) { queue(0, message); }
void Logger::LogErrorToMainThread(const std::string& message) { queue(1, message); }

std::string Logger::useMemory() {
    auto heap = mallinfo2();
    return std::to_string((heap.uordblks + heap.hblkhd) / 1048576) + " mb"; // small and large allocations
}

// --- error reports

void Logger::AddError(const std::string& text) {
    if (!text.empty()) reports->m_errorList.push_back(text);
}

void Logger::CheckReportError() {
    int& counter = reports->counter;
    ++counter;
    // Acts on every fifth check and skips it while an upload is running.
    if (counter % 5 != 0 || !reports->m_canTakeError) return;
    DealWithReportError();
    // Reached only at multiples of five, so without any upload the counter runs to 1005 before it
    // starts again.
    if (counter > 1000) counter = 0;
}

void Logger::DealWithReportError() {
    auto& errors = reports->m_errorList;
    if (URLSetting::REPORT_ERROR_URL->empty()) { // keep the newest errors until there is an address
        constexpr size_t limit = 100;
        // Of 130 errors, the first 30 are dropped.
        if (errors.size() > limit) errors.erase(errors.begin(), errors.end() - limit);
        return;
    }
    if (errors.empty()) return;
    // Leaves at least five checks between two reports.
    reports->counter = 0;
    std::string text;
    // The list is emptied before sending, so errors added during the upload go into the next
    // report.
    for (auto& error : std::exchange(errors, {})) text += error + " | \n";
    SendToHttpSvr(text);
}

static Task<void> upload(std::string text) {
    try {
        HttpRequest request{.url = *URLSetting::REPORT_ERROR_URL,
                            .method = "POST",
                            .body = Bytes(text.begin(), text.end()),
                            .timeout = 60};
        co_await http::send(std::move(request)).task();
    } catch (const Error&) { // invalid address
    }
    // The world may have ended during the upload, and then the reports must not be touched.
    if (World::exists()) Logger::reports->m_canTakeError = true; // also after a failure
}

void Logger::SendToHttpSvr(std::string text) {
    // Has to come before the flag is cleared, because only an upload sets it again.
    if (text.empty()) return;
    // Cleared before the upload begins. In the other order, an upload that ends immediately would
    // set the flag first, and reporting would stay blocked.
    reports->m_canTakeError = false;
    upload(std::move(text));
}

// --- the service

static std::atomic<LoggerHelper*> liveHelper;
// The pointer is atomic, so other threads may ask for it. It is null before `Init` and after
// `onDestroy`.
LoggerHelper* LoggerHelper::reachable() { return liveHelper; }

// Keeps several sessions, because players who report a problem have often restarted the game.
static void deleteOldLogs(const std::filesystem::path& folder) {
    constexpr size_t kept = 10; // including the current session
    std::vector<std::filesystem::path> logs;
    for (auto& file : files::list(folder, ".txt", false))
        if (file.filename().string().starts_with("log_")) logs.push_back(file); // the oldest first
    std::error_code none;
    // With 12 logs, the indices 0 to 2 are removed. The remaining nine and the new session's file
    // make ten. Fewer than ten logs are all kept.
    for (size_t i = 0; i + kept <= logs.size(); ++i) std::filesystem::remove(logs[i], none);
}

void LoggerHelper::Init() {
    liveHelper = this;
    backList.reserve(100);
    frontList.reserve(100);
    guarded("clearing up old logs", [&] { deleteOldLogs(world().dataFolder); });
    // Named after the cleanup, which counts on this file not existing yet. The order of the time's
    // parts makes names sort by age.
    logFileName = (world().dataFolder / ("log_" + timeText(unixTime(), "yyyyMMdd_HHmmss") + ".txt")).string();
    if (tap) return; // a script has called this to begin a new file
    // The filter's state belongs to the lambda and lasts as long as the tap. One incoming line may
    // lead to any number of lines in the file.
    tap = theLog().tap([this, repeats = std::make_shared<Repeats>()](const LogLine& line) {
        for (LogLine& shown : repeats->pass(line)) LogHandler(shown.text, shown.trace, int(shown.level));
    });
    callEvery(
        1, 1, [this] { CheckReport(); }, "CheckReport");
}

void LoggerHelper::Startup() {
    HOTFIX(void, Startup);
    initState = Framework::InitState::Inited;
}

void LoggerHelper::onDestroy() { // not in `Dispose`, which may be called several times
    // The tap holds a pointer to this object and must not outlast it.
    if (tap) theLog().untap(tap);
    // Another helper may have registered itself meanwhile, and its pointer has to stay.
    if (liveHelper == this) liveHelper = nullptr;
}

void LoggerHelper::Dispose() {
    HOTFIX(void, Dispose);
    {
        // Other threads add to `backList`, so it needs the lock. `frontList` is used only by the
        // thread that runs the frames.
        std::lock_guard guard(lock);
        backList.clear();
    }
    frontList.clear();
    ServiceBase::Dispose();
}

void LoggerHelper::LogToMainThread(int type, const std::string& msg) {
    std::lock_guard guard(lock);
    backList.push_back({type, msg});
}

void LoggerHelper::onFrame() {
    {
        std::lock_guard guard(lock);
        if (backList.empty()) return;
        // `frontList` was cleared after the previous batch, so the swap hands an empty list back
        // to the writers. The messages are then written without holding the lock.
        backList.swap(frontList); // other threads only wait for the swap
    }
    for (auto& line : frontList) {
        // Type 1 is an error and type 0 plain information; other types are dropped. The "{0}"
        // keeps braces in the message from being read as placeholders.
        if (line.type == 1) Logger::LogError(line.msg);
        else if (line.type == 0) Logger::Log("{0}", line.msg);
    }
    frontList.clear();
}

void LoggerHelper::LogHandler(const std::string& condition, const std::string& stackTrace, int type) {
    HOTFIX(void, LogHandler, condition, stackTrace, type);
    // Warnings and errors go to the file regardless of the flag.
    if (type != int(LogLevel::Info) || Logger::flag()) WriteFile(condition);
}

void LoggerHelper::WriteFile(const std::string& text) {
    HOTFIX(void, WriteFile, text);
    try {
        // Logging a failure from here would come back through the tap into this method, so it is
        // swallowed.
        files::append(logFileName, text + "\n");
    } catch (const Error&) { // on a full disk, the line is lost
    }
}

void LoggerHelper::CheckReport() {
    HOTFIX(void, CheckReport);
    Logger::CheckReportError();
}

// Remembers the handler in force at construction, to which `write` passes each line before
// appending it to the file.
LoggerFileHandler::LoggerFileHandler(const std::string& filePath)
    : path(filePath), defaultLogHandler(theLog().handler()) {}

void LoggerFileHandler::write(const LogLine& line) {
    if (defaultLogHandler) defaultLogHandler->write(line);
    files::append(path, line.text + "\n");
}

// --- functions for scripts, with a format and its arguments or a plain text

static std::string formatted(const std::string& pattern, const Rest& rest) {
    std::vector<std::string> texts;
    for (const Value& value : rest)
        texts.push_back(value.kind() == Value::Kind::Text   ? value.text()
                        : value.kind() == Value::Kind::Flag ? (value.flag() ? "True" : "False")
                        : value.isNumber()                  ? TypeOf<std::string>::from(value)
                                                            : value.describe());
    std::vector<Word> words(texts.begin(), texts.end());
    // Numbers are passed on as numbers, so that a pattern such as "{0:0.00}" can format them.
    // Other values appear as text: "{0} is {1}" with "door" and true gives "door is True".
    for (size_t i = 0; i < rest.size(); ++i) {
        if (rest[i].kind() == Value::Kind::Whole) words[i] = Word(rest[i].whole());
        else if (rest[i].kind() == Value::Kind::Number) words[i] = Word(rest[i].number());
    }
    return formatWords(pattern, words.data(), words.size());
}

static void scriptLog(const std::string& pattern, const Rest& rest) {
    // Without arguments, the pattern is the message itself. A formatted text goes through "{0}",
    // so that braces brought in by an argument aren't read as placeholders again.
    rest.empty() ? Logger::Log(pattern) : Logger::Log("{0}", formatted(pattern, rest));
}
static void info(const std::string& pattern, const Rest& rest) {
    rest.empty() ? Logger::Info(pattern) : Logger::Info("{0}", formatted(pattern, rest));
}
static void warning(const std::string& pattern, const Rest& rest) { Logger::Warning(formatted(pattern, rest)); }
static void scriptLogError(const std::string& pattern, const Rest& rest) { Logger::LogError(formatted(pattern, rest)); }
static void assertThat(bool condition, const std::string& pattern, const Rest& rest) {
    Logger::Assert(condition, formatted(pattern, rest));
}
static void logToMainThread(const std::string& pattern, const Rest& rest) {
    Logger::LogToMainThread(formatted(pattern, rest));
}
static void logErrorToMainThread(const std::string& pattern, const Rest& rest) {
    Logger::LogErrorToMainThread(formatted(pattern, rest));
}

}

using namespace Varnholt;
DESCRIBE(Varnholt::Logger, Record) {
    // Scripts reach the wrappers above under these names, while the methods listed after them are
    // registered directly.
    method<&scriptLog>("Log");
    method<&info>("Info");
    method<&warning>("Warning");
    method<&scriptLogError>("LogError");
    method<&assertThat>("Assert");
    method<&logToMainThread>("LogToMainThread");
    method<&logErrorToMainThread>("LogErrorToMainThread");
    METHODS(LogStackTrace, AddError, CheckReportError, Watch);
    PROPERTIES(useTime, useMemory);
    FIELDS(clientVerstion, loginUid, localIP, platName, sceneName, DEBUG_BUILD_VER, platChannel);
}

DESCRIBE(Varnholt::LoggerHelper, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    readOnly<&Self::logFileName>("logFileName");
    METHODS(Startup, WriteFile, LogToMainThread, LogHandler, CheckReport);
}
