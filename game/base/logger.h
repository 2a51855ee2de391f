#pragma once

#include "game/base/mono_singleton.h"

#include <mutex>

namespace Varnholt {

struct ErrorReports {
    std::vector<std::string> m_errorList; // errors for the next report
    bool m_canTakeError = true;           // false while a report is being sent
    int counter = 0;                      // checks since the last report
};

// Logging for the game and its scripts. Formats messages, adds the time, and respects the launcher's logger flag.
class Logger {
public:
    static inline engine::PerWorld<bool> isEnabled; // the logger flag; off until the launcher sets it
    static bool flag() { return engine::World::exists() && *isEnabled; }

    static void Log(const std::string& message);
    static void Info(const std::string& message); // logged as a warning, but with arguments as info
    static void Warning(const std::string& message);
    static void LogError(const std::string& message);
    static void Assert(bool condition, const std::string& message);
    static void LogStackTrace(const std::string& message);
    static void LogToMainThread(const std::string& message); // can be called from any thread
    static void LogErrorToMainThread(const std::string& message);

    template <class... Words>
    requires(sizeof...(Words) > 0) static void Log(std::string_view format, const Words&... words) {
        logTimed(engine::format(format, words...));
    }
    template <class... Words>
    requires(sizeof...(Words) > 0) static void Info(std::string_view format, const Words&... words) {
        logColored(engine::format(format, words...));
    }
    template <class... Words>
    requires(sizeof...(Words) > 0) static void Warning(std::string_view format, const Words&... words) {
        Warning(engine::format(format, words...));
    }
    template <class... Words>
    requires(sizeof...(Words) > 0) static void LogError(std::string_view format, const Words&... words) {
        LogError(engine::format(format, words...));
    }

    static void AddError(const std::string& text); // adds an error to the next report
    static void CheckReportError();                // sends the report when it is due; called once per second
    static void Watch() {}
    static int useTime() { return 0; }
    static std::string useMemory();

    static inline std::string clientVerstion, loginUid, localIP, platName,
        sceneName = "Launch", DEBUG_BUILD_VER = "1.0", platChannel = "outnet";

    static inline engine::PerWorld<ErrorReports> reports;

private:
    static void logTimed(const std::string& text);
    static void logColored(const std::string& text);
    static void DealWithReportError();
    static void SendToHttpSvr(std::string text);
};

// The first service that is started. Writes the session's log file, logs messages of other threads, and sends error
// reports.
class LoggerHelper : public Framework::MonoSingleton<LoggerHelper>, public Framework::IInitializable {
public:
    struct log_info {
        int type = 0; // 0 info, 1 error
        std::string msg;
    };
    std::string logFileName = "log.txt";

    static LoggerHelper* reachable(); // for other threads; null while there is no instance

    void Init() override;
    void Startup() override;
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
    void Dispose() override;
    void onFrame() override;
    void onDestroy() override;

    void LogToMainThread(int type, const std::string& msg); // can be called from any thread
    void LogHandler(const std::string& condition, const std::string& stackTrace, int type);
    void WriteFile(const std::string& text);
    void CheckReport();

private:
    std::vector<log_info> backList, frontList; // lines from other threads; lines that are being logged
    std::mutex lock;
    int tap = 0; // handle of the listener on the engine's log
};

// Writes each line to a file, and passes it on to the previous handler.
class LoggerFileHandler : public engine::LogHandler {
public:
    explicit LoggerFileHandler(const std::string& filePath);
    void write(const engine::LogLine& line) override;

private:
    std::string path;
    std::shared_ptr<engine::LogHandler> defaultLogHandler;
};

}
