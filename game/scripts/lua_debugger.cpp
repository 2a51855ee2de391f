#include "game/scripts/lua_debugger.h"

#include "engine/core/files.h"
#include "engine/script/watch.h"
#include "game/base/logger.h"

using namespace engine;

namespace Varnholt::Framework {

static constexpr int32_t longestCommand = 1 << 20; // who announces more is no debugger's client
static constexpr float patience = 1;               // seconds for a client that takes nothing

// Those who have not said the word yet. They wait beside the developer: nobody else puts him out.
struct Caller {
    TcpSocket socket;
    Bytes said;
};
static constexpr size_t mostCallers = 8; // the oldest has to go
static PerWorld<std::vector<std::shared_ptr<Caller>>> callers;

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

LuaDebugger::LuaDebugger(Vm& L) : m_LuaEnv(L) {
    L.isDebugged = true;
    if (Ref<LuaDebugger> former = *Instance) former->CloseConnect();
    *Instance = this;
    StartConnect();
    StartNetLdbDebugOnce();
}

// --- the connection

// It runs whatever a client sends, so only this machine is heard unless a setting says otherwise, and only who can read
// the player's own files.
void LuaDebugger::StartConnect() {
    std::string address = deployment().text("scriptDebuggerAddress", "127.0.0.1");
    try {
        auto file = World::current().dataFolder / "debugger.txt";
        m_Word = hexText(randomBytes(16));
        files::write(file, "");
        std::filesystem::permissions(file, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
        files::append(file, m_Word);
        m_Server.emplace(std::stoi(deployment().text("scriptDebuggerPort", "10240")), address);
        Logger::Log("opened lua ldb debugger at " + address + ":" + std::to_string(port()));
    } catch (const std::exception& failure) {
        Logger::Error(std::string("ldblua listened failed for reason:") + failure.what());
    }
}
void LuaDebugger::StartNetLdbDebugOnce() {
    if (m_Open) return;
    try {
        m_LuaEnv.run("require 'base.utils.ldb'", "chunk");
        m_Open = true;
    } catch (const std::exception& failure) {
        Logger::Error(failure.what());
    }
}

static bool hearTo(Caller& caller, size_t count) {
    size_t had = caller.said.size();
    if (had >= count) return true;
    caller.said.resize(count);
    auto got = caller.socket.receive(std::span(caller.said).subspan(had));
    if (got.state == Socket::State::Ended) throw Error("a caller has gone");
    caller.said.resize(had + (got.state == Socket::State::Got ? got.count : 0));
    return caller.said.size() == count;
}
// None while he has not finished. Nothing past it is read: that is his first command.
static std::optional<std::string> firstWord(Caller& caller) {
    if (!hearTo(caller, 4)) return {};
    size_t length = 0;
    for (size_t i = 0; i < 4; ++i) length |= size_t(caller.said[i]) << 8 * i;
    if (length > 100) throw Error("a caller says too much");
    if (!hearTo(caller, 4 + length)) return {};
    return trimmed(textOf(ByteView(caller.said).subspan(4)));
}
static std::optional<TcpSocket> whoSays(const std::string& word, const TcpListener& door) {
    while (auto socket = door.accept()) {
        callers->push_back(std::make_shared<Caller>(Caller{std::move(*socket), {}}));
        if (callers->size() > mostCallers) callers->erase(callers->begin());
    }
    std::optional<TcpSocket> developer;
    std::erase_if(*callers, [&](auto& caller) {
        if (developer) return false; // the others have their turn in the next frame
        try {
            auto said = firstWord(*caller);
            if (said == word) developer = std::move(caller->socket);
            return said.has_value();
        } catch (const Error&) { // let go without an answer
            return true;
        }
    });
    return developer;
}

void LuaDebugger::OnClientConnect(TcpSocket client) {
    OnClientDisConnect();
    m_Client = std::move(client);
    m_PackageLen = 0;
    m_NReadBytes = 0;
    welcome();
}
void LuaDebugger::welcome() {
    m_IsKnown = true;
    Logger::LogDelegate->add(*this, &LuaDebugger::AddLog);
    Logger::WarningDelegate->add(*this, &LuaDebugger::AddWarning);
    Logger::ErrorDelegate->add(*this, &LuaDebugger::AddError);
    Logger::Log("new debug session connected! " + m_Client.peer());
    Send("ret ok");
}
void LuaDebugger::unsubscribe() {
    Logger::LogDelegate->remove(*this, &LuaDebugger::AddLog);
    Logger::WarningDelegate->remove(*this, &LuaDebugger::AddWarning);
    Logger::ErrorDelegate->remove(*this, &LuaDebugger::AddError);
}
void LuaDebugger::OnClientDisConnect() {
    unsubscribe();
    m_Client.close();
    m_IsKnown = false;
}
void LuaDebugger::CloseConnect() {
    if (!m_Server && !m_Client.isOpen()) return;
    OnClientDisConnect();
    callers->clear();
    m_Server.reset();
    Logger::Log("Closed lua debugger.");
}

void LuaDebugger::Send(const std::string& text) {
    if (!IsConnected()) return;
    Bytes message;
    for (int shift = 0; shift < 32; shift += 8) message.push_back(uint8_t(text.size() >> shift));
    message.insert(message.end(), text.begin(), text.end());
    try {
        m_Client.send(message, patience);
    } catch (const std::exception& failure) {
        OnClientDisConnect(); // ahead of the line, which would be sent too
        Logger::Error(failure.what());
    }
}
void LuaDebugger::wait(float seconds) const {
    if (m_Client.isOpen()) m_Client.waitToReceive(seconds);
    else if (!callers->empty()) callers->back()->socket.waitToReceive(seconds);
}

// --- serving the client

void LuaDebugger::Tick() {
    Ref<LuaDebugger> self = this; // a command may end the scripts, and this with them
    if (auto developer = m_Server ? whoSays(m_Word, *m_Server) : std::nullopt) OnClientConnect(std::move(*developer));
    while (self && m_Client.isOpen()) {
        AtBreakpoint pause; // a stopped function waits as long as the developer likes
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
    auto got = m_Client.receive(std::span(m_RecvBuffer).subspan(m_NReadBytes, length - m_NReadBytes));
    if (got.state == Socket::State::Ended)
        throw Error("{0}", got.why.empty() ? "the debugger's client has gone" : got.why);
    if (got.state == Socket::State::Got) m_NReadBytes += got.count;
    if (m_NReadBytes < length) return false;
    m_NReadBytes = 0;
    return true;
}
// A frame reads a length or a command, so that a busy client leaves the game its time.
std::optional<std::string> LuaDebugger::RecvCmd() {
    if (m_PackageLen == 0) {
        if (!receive(4)) return {};
        for (size_t i = 0; i < 4; ++i) m_PackageLen |= int32_t(uint32_t(m_RecvBuffer[i]) << 8 * i);
        if (m_PackageLen < 0 || m_PackageLen > longestCommand) throw Error("Invalid packaged received.");
        if (m_RecvBuffer.size() < size_t(m_PackageLen)) m_RecvBuffer.resize(size_t(m_PackageLen));
        return {};
    }
    if (!receive(size_t(m_PackageLen))) return {};
    return std::string(textOf(ByteView(m_RecvBuffer).first(size_t(std::exchange(m_PackageLen, 0)))));
}

// --- commands; after one has asked the scripts, this debugger may be gone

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
    if (!m_Ldbtable) {
        Value host = m_LuaEnv.global("ldbhost");
        if (host.table()) m_Ldbtable = host.table()->get("ldb").table();
    }
    return m_Ldbtable ? m_Ldbtable->get(operation).function() : nullptr;
}
std::array<Value, 3> LuaDebugger::ask(const char* operation, std::initializer_list<Value> arguments) {
    Keep<Function> function = find(operation);
    if (!function) throw Error("the scripts have no debugger that knows \"{0}\"", operation);
    std::array<Value, 4> results; // behind whether it still runs
    // A stopped function stands in a hook, where nothing could end an endless loop: there it runs on a thread of its
    // own.
    if (m_LuaEnv.isRunning()) function->coroutine()->invoke(arguments.begin(), arguments.size(), results.data(), 4);
    else function->invoke(arguments.begin(), arguments.size(), &results[1], 3);
    return {results[1], results[2], results[3]};
}

bool LuaDebugger::cmdp(const std::string& expression) {
    auto answer = ask("printExpr", {expression});
    Output(answer[2].text());
    return answer[0].text() == "True";
}

// "main:10:7", without its empty parts.
static std::vector<std::string> partsOf(const std::string& place) {
    auto parts = split(place, ':');
    std::erase(parts, "");
    return parts;
}
static int numberIn(const std::vector<std::string>& parts, size_t index) {
    double number = 0;
    if (index >= parts.size() || !parseNumber(parts[index], number) || std::abs(number) > 1e9)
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
    fetchLuaSource(file, line - 1, m_DefaultRange);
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
                   parts.size() > 2 ? numberIn(parts, 2) : m_DefaultRange);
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
    guarded("a look at a script's source", [&] {
        std::string module = replaceAll(file, ".", "/");
        auto text =
            m_LuaEnv.loader ? m_LuaEnv.loader(module) : std::nullopt; // what runs, also where a plain file counts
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

// --- for the module

void LuaDebugger::Output(const std::string& text) {
    if (Ref<LuaDebugger> debugger = *Instance) debugger->Print(text);
}
void LuaDebugger::OnBreak(const std::string& source, int line, const std::string&) {
    Output(format("break at {0}:{1}", source, line));
}
std::optional<std::string> LuaDebugger::MD5(const std::string& f) {
    auto found = MD5Source->find(f);
    return found == MD5Source->end() ? std::nullopt : std::optional(found->second);
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::LuaDebugger, Object) {
    readOnly<&Self::Instance>("Instance");
    property<&Self::Open, &Self::SetOpen>("Open");
    method<&Self::Tick>("Tick");
    method<&Self::wait>("Wait");
    method<&Self::IsConnected>("IsConnected");
    method<&Self::Output>("Output");
    method<&Self::OnBreak>("OnBreak").defaults("");
    method<&Self::MD5>("MD5");
}
DESCRIBE(Varnholt::Framework::LuaDebugger::Logger, Record) {
    event<&Self::LogDelegate>("LogDelegate");
    event<&Self::WarningDelegate>("WarningDelegate");
    event<&Self::ErrorDelegate>("ErrorDelegate");
    method<&Self::Log>("Log");
    method<&Self::Warning>("Warning");
    method<&Self::Error>("Error");
}
