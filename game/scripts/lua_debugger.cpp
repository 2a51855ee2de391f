#include "game/scripts/lua_debugger.h"

#include "engine/core/files.h"
#include "engine/script/watch.h"
#include "game/base/logger.h"

using namespace engine;

namespace Varnholt::Framework {

static constexpr int32_t maxCommandLength = 1 << 20; // bytes; no debugger sends longer ones
static constexpr float sendTimeout = 1;              // seconds

// A connection that hasn't sent the password yet. The current client stays connected until a candidate has sent it.
struct Candidate {
    TcpSocket socket;
    Bytes received;
};
static constexpr size_t maxCandidates = 8; // above that, the oldest connection is closed
static PerWorld<std::vector<std::shared_ptr<Candidate>>> candidates;

static const char usageTips[] = "\r\n"
                                "        打印变量:               p <var>\r\n"
                                "        加断点:                 b(bt) <filename>:<lineno>\r\n"
                                "        删除断点:               del(delete) <filename>:<lineno>\r\n"
                                "        列出断点:               list\r\n"
                                "        退出:                   quit\r\n"
                                "        ";

void LuaDebugger::Logger::Log(const std::string& text) {
    Varnholt::Logger::Log(text);
    LogDelegate->raise(text);
}

void LuaDebugger::Logger::Warning(const std::string& text) {
    Varnholt::Logger::Warning(text);
    WarningDelegate->raise(text);
}

void LuaDebugger::Logger::Error(const std::string& text) {
    Varnholt::Logger::LogError(text);
    ErrorDelegate->raise(text);
}

LuaDebugger::LuaDebugger(Vm& L) : machine(L) {
    L.isDebugged = true;
    if (Ref<LuaDebugger> former = *Instance) former->CloseConnect();
    *Instance = this;
    StartConnect();
    StartNetLdbDebugOnce();
}

// --- the connection

// Clients can run any code. So by default only this machine can connect, and the password is in a file that only the
// player can read.
void LuaDebugger::StartConnect() {
    std::string address = deployment().text("scriptDebuggerAddress", "127.0.0.1");
    try {
        auto file = World::current().dataFolder / "debugger.txt";
        password = hexText(randomBytes(16));
        files::write(file, "");
        std::filesystem::permissions(file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        files::append(file, password);
        server.emplace(std::stoi(deployment().text("scriptDebuggerPort", "10240")), address);
        Logger::Log("opened lua ldb debugger at " + address + ":" + std::to_string(port()));
    } catch (const std::exception& failure) {
        Logger::Error(std::string("ldblua listened failed for reason:") + failure.what());
    }
}

void LuaDebugger::StartNetLdbDebugOnce() {
    if (isModuleLoaded) return;
    try {
        machine.run("require 'base.utils.ldb'", "chunk");
        isModuleLoaded = true;
    } catch (const std::exception& failure) {
        Logger::Error(failure.what());
    }
}

static bool receiveUpTo(Candidate& candidate, size_t count) {
    size_t had = candidate.received.size();
    if (had >= count) return true;
    candidate.received.resize(count);
    auto got = candidate.socket.receive(std::span(candidate.received).subspan(had));
    if (got.state == Socket::State::Ended) throw Error("the connection was closed");
    candidate.received.resize(had + (got.state == Socket::State::Got ? got.count : 0));
    return candidate.received.size() == count;
}

// Returns the candidate's first message, or null while it is incomplete. Reads no further: a command may follow.
static std::optional<std::string> firstMessage(Candidate& candidate) {
    if (!receiveUpTo(candidate, 4)) return {};
    size_t length = 0;
    for (size_t i = 0; i < 4; ++i) length |= size_t(candidate.received[i]) << 8 * i;
    if (length > 100) throw Error("the first message is too long for a password");
    if (!receiveUpTo(candidate, 4 + length)) return {};
    return trimmed(textOf(ByteView(candidate.received).subspan(4)));
}

static std::optional<TcpSocket> acceptClient(const std::string& password, const TcpListener& listener) {
    while (auto socket = listener.accept()) {
        candidates->push_back(std::make_shared<Candidate>(Candidate{std::move(*socket), {}}));
        if (candidates->size() > maxCandidates) candidates->erase(candidates->begin());
    }
    std::optional<TcpSocket> developer;
    std::erase_if(*candidates, [&](auto& candidate) {
        if (developer) return false; // the other candidates are checked in the next frame
        try {
            auto received = firstMessage(*candidate);
            if (received == password) developer = std::move(candidate->socket);
            return received.has_value();
        } catch (const Error&) { // closed without an answer
            return true;
        }
    });
    return developer;
}

void LuaDebugger::OnClientConnect(TcpSocket client) {
    OnClientDisConnect();
    connection = std::move(client);
    commandLength = 0;
    receivedBytes = 0;
    welcome();
}

void LuaDebugger::welcome() {
    isAuthenticated = true;
    Logger::LogDelegate->add(*this, &LuaDebugger::AddLog);
    Logger::WarningDelegate->add(*this, &LuaDebugger::AddWarning);
    Logger::ErrorDelegate->add(*this, &LuaDebugger::AddError);
    Logger::Log("new debug session connected! " + connection.peer());
    Send("ret ok");
}

void LuaDebugger::unsubscribe() {
    Logger::LogDelegate->remove(*this, &LuaDebugger::AddLog);
    Logger::WarningDelegate->remove(*this, &LuaDebugger::AddWarning);
    Logger::ErrorDelegate->remove(*this, &LuaDebugger::AddError);
}

void LuaDebugger::OnClientDisConnect() {
    unsubscribe();
    connection.close();
    isAuthenticated = false;
}

void LuaDebugger::CloseConnect() {
    if (!server && !connection.isOpen()) return;
    OnClientDisConnect();
    candidates->clear();
    server.reset();
    Logger::Log("Closed lua debugger.");
}

void LuaDebugger::Send(const std::string& text) {
    if (!IsConnected()) return;
    Bytes message;
    for (int shift = 0; shift < 32; shift += 8) message.push_back(uint8_t(text.size() >> shift));
    message.insert(message.end(), text.begin(), text.end());
    try {
        connection.send(message, sendTimeout);
    } catch (const std::exception& failure) {
        OnClientDisConnect(); // before logging, because the log line would be sent, too
        Logger::Error(failure.what());
    }
}

void LuaDebugger::wait(float seconds) const {
    if (connection.isOpen()) connection.waitToReceive(seconds);
    else if (!candidates->empty()) candidates->back()->socket.waitToReceive(seconds);
}

// --- commands of the client

void LuaDebugger::Tick() {
    Ref<LuaDebugger> self = this; // a command may end the scripts, and this debugger with them
    if (auto developer = server ? acceptClient(password, *server) : std::nullopt)
        OnClientConnect(std::move(*developer));
    while (self && connection.isOpen()) {
        AtBreakpoint pause; // time at a breakpoint doesn't count for the limit of a script's running time
        std::optional<std::string> command;
        try {
            command = RecvCmd();
        } catch (const std::exception& failure) {
            Logger::Error(failure.what());
            OnClientDisConnect();
        }
        if (!command) return;
        try {
            bool isDone = DoCommand(trimmed(*command));
            if (self) Send(isDone ? "ret ok" : "ret not ok");
        } catch (const std::exception& failure) {
            Logger::Error(failure.what());
        }
    }
}

bool LuaDebugger::receive(size_t length) {
    auto got = connection.receive(std::span(receiveBuffer).subspan(receivedBytes, length - receivedBytes));
    if (got.state == Socket::State::Ended)
        throw Error("{0}", got.why.empty() ? "the debugger's client has disconnected" : got.why);
    if (got.state == Socket::State::Got) receivedBytes += got.count;
    if (receivedBytes < length) return false;
    receivedBytes = 0;
    return true;
}

// Reads at most one command per frame, so that a busy client doesn't slow the game down.
std::optional<std::string> LuaDebugger::RecvCmd() {
    if (commandLength == 0) {
        if (!receive(4)) return {};
        for (size_t i = 0; i < 4; ++i) commandLength |= int32_t(uint32_t(receiveBuffer[i]) << 8 * i);
        if (commandLength < 0 || commandLength > maxCommandLength) throw Error("Invalid packaged received.");
        if (receiveBuffer.size() < size_t(commandLength)) receiveBuffer.resize(size_t(commandLength));
        return {};
    }
    if (!receive(size_t(commandLength))) return {};
    return std::string(textOf(ByteView(receiveBuffer).first(size_t(std::exchange(commandLength, 0)))));
}

// --- the commands; a call of the scripts may destroy this debugger

static constexpr const char *watch = "watch", *showBreakPointList = "showBreakPointList",
                            *clearBreakPoint = "clearBreakPoint", *bt = "bt", *goOn = "continue", *stepIn = "stepIn",
                            *stepOver = "stepOver";
const LuaDebugger::Command LuaDebugger::commands[] = {
    {"p", &LuaDebugger::cmdp},
    {"watch", &LuaDebugger::tell<watch>},
    {"b", &LuaDebugger::cmdb},
    {"del", &LuaDebugger::cmddel},
    {"delete", &LuaDebugger::cmddel},
    {"list", &LuaDebugger::tell<showBreakPointList>},
    {"clear", &LuaDebugger::tell<clearBreakPoint>},
    {"bt", &LuaDebugger::tell<bt>},
    {"c", &LuaDebugger::tell<goOn>},
    {"s", &LuaDebugger::tell<stepIn>},
    {"n", &LuaDebugger::tell<stepOver>},
    {"fs", &LuaDebugger::cmdfs},
    {"help", &LuaDebugger::cmdhelp},
    {"quit", &LuaDebugger::cmdquit},
};

bool LuaDebugger::DoCommand(const std::string& text) {
    std::string name = text, argument;
    if (size_t blank = text.find(' ', 1); blank != text.npos) {
        name = lowered(trimmed(text.substr(0, blank)));
        argument = text.substr(blank + 1);
    }
    for (auto& command : commands)
        if (command.name == name) return (this->*command.run)(argument);
    return !text.empty() && cmdp(text);
}

Keep<Function> LuaDebugger::find(const char* operation) {
    if (!debugModule) {
        Value host = machine.global("ldbhost");
        if (host.table()) debugModule = host.table()->get("ldb").table();
    }
    return debugModule ? debugModule->get(operation).function() : nullptr;
}

std::array<Value, 3> LuaDebugger::ask(const char* operation, std::initializer_list<Value> arguments) {
    Keep<Function> function = find(operation);
    if (!function) throw Error("the Lua module \"ldb\" has no function \"{0}\"", operation);
    std::array<Value, 4> results; // the first one is the coroutine's state
    // A breakpoint stops scripts in a debug hook, where an endless loop couldn't be ended. A coroutine avoids that.
    if (machine.isRunning()) function->coroutine()->invoke(arguments.begin(), arguments.size(), results.data(), 4);
    else function->invoke(arguments.begin(), arguments.size(), &results[1], 3);
    return {results[1], results[2], results[3]};
}

bool LuaDebugger::cmdp(const std::string& expression) {
    auto answer = ask("printExpr", {expression});
    Output(answer[2].text());
    return answer[0].text() == "True";
}

// Splits a position such as "main:10:7", without empty parts.
static std::vector<std::string> partsOf(const std::string& place) {
    auto parts = split(place, ':');
    std::erase(parts, "");
    return parts;
}

static int numberIn(const std::vector<std::string>& parts, size_t index) {
    double number = 0;
    if (index >= parts.size() || !parseNumber(parts[index], number) || !(std::abs(number) <= 1e9))
        throw Error("a line's number is missing");
    return int(number);
}

bool LuaDebugger::cmdb(const std::string& place) {
    auto parts = partsOf(place);
    if (parts.empty()) {
        Logger::Error("no arg");
        return false;
    }
    std::string file = trimmed(parts[0]);
    if (file.ends_with(".lua")) file.resize(file.size() - 4);
    int line = numberIn(parts, 1);
    Value number = ask("addBreakPoint", {file, line})[0];
    Output(format("set break point #{0} at {1}.lua:{2}", number.whole(), file, line));
    fetchLuaSource(file, line - 1, defaultRange);
    Output(file);
    return true;
}

bool LuaDebugger::cmddel(const std::string& number) {
    if (trimmed(number).empty()) {
        Logger::Error("no arg!");
        return false;
    }
    if (find("delBreakPoint")) ask("delBreakPoint", {numberIn({number}, 0)});
    return true;
}

bool LuaDebugger::cmdfs(const std::string& place) {
    auto parts = partsOf(place);
    if (parts.empty()) return false;
    fetchLuaSource(trimmed(parts[0]), parts.size() > 1 ? numberIn(parts, 1) : -1,
                   parts.size() > 2 ? numberIn(parts, 2) : defaultRange);
    return true;
}

bool LuaDebugger::cmdhelp(const std::string&) {
    Print(usageTips);
    return true;
}

bool LuaDebugger::cmdquit(const std::string&) {
    OnClientDisConnect();
    return true;
}

void LuaDebugger::fetchLuaSource(const std::string& file, int index, int range) {
    Logger::Log("fetchLuaS:" + file);
    guarded("showing a script's source", [&] {
        std::string module = replaceAll(file, ".", "/");
        // The loader returns the text that runs, which may come from a plain file.
        auto text = machine.loader ? machine.loader(module) : std::nullopt;
        if (!text) throw Error("there is no script {0}", file);
        auto lines = split(*text, '\n');
        int first = index < 0 ? 0 : std::max(0, index - range),
            end = index < 0 ? int(lines.size()) : std::min(int(lines.size()), index + range);
        std::string shown;
        for (int i = first; i < end; ++i)
            shown += std::to_string(i + 1) + (i == index ? ">" : "") + "\t" + lines[size_t(i)] + "\n";
        Print(shown);
    });
}

// --- for the Lua module

void LuaDebugger::Output(const std::string& text) {
    if (Ref<LuaDebugger> debugger = *Instance) debugger->Print(text);
}
void LuaDebugger::OnBreak(const std::string& source, int line, const std::string&) {
    Output(format("break at {0}:{1}", source, line));
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::LuaDebugger, Object) {
    readOnly<&Self::Instance>("Instance");
    property<&Self::Open, &Self::SetOpen>("Open");
    METHODS(Tick);
    method<&Self::wait>("Wait");
    METHODS(IsConnected, Output);
    method<&Self::OnBreak>("OnBreak").defaults("");
    METHODS(MD5);
}

DESCRIBE(Varnholt::Framework::LuaDebugger::Logger, Record) {
    EVENTS(LogDelegate, WarningDelegate, ErrorDelegate);
    METHODS(Log, Warning, Error);
}
