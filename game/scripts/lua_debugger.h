#pragma once

#include "engine/net/socket.h"
#include "engine/script/vm.h"
#include "game/base/mono_singleton.h"

namespace Varnholt::Framework {

// Lets a developer debug the running scripts from another program. Takes commands from one client at a time, and passes
// them to the Lua module "base.utils.ldb", which implements breakpoints and steps. The owner of the Lua machine calls
// `Tick` once per frame, and closes the debugger before the machine.
// A message in either direction is a length (4 bytes, little-endian) and a UTF-8 text of that length. A client's first
// message is the password, which is in "debugger.txt" in the data folder.
class LuaDebugger : public engine::Object {
public:
    explicit LuaDebugger(engine::Vm& L);
    ~LuaDebugger() override { CloseConnect(); }
    static inline engine::PerWorld<engine::Ref<LuaDebugger>> Instance;

    // Writes to the game's log and to the client.
    struct Logger {
        static inline engine::PerWorld<engine::Event<const std::string&>> LogDelegate, WarningDelegate, ErrorDelegate;
        static void Log(const std::string& text);
        static void Warning(const std::string& text);
        static void Error(const std::string& text);
    };

    void Tick(); // runs the client's commands; never blocks
    bool IsConnected() const { return isAuthenticated && connection.isOpen(); }
    bool Open() const { return isModuleLoaded; } // the Lua module is loaded
    void SetOpen(bool open) { isModuleLoaded = open; }
    int port() const { return server ? server->port() : 0; }
    void wait(float seconds) const; // waits until the client sends something, or the time is up

    void Send(const std::string& text);
    void Print(const std::string& text) { Send("print " + text); }
    void CloseConnect();
    void OnClientDisConnect();

    // --- for the Lua module; these have no effect without a client
    static void Output(const std::string& text);
    static void OnBreak(const std::string& source, int line, const std::string& lastmd5);
    static std::optional<std::string> MD5(const std::string&) { return {}; } // always null: sources have no digests

private:
    void StartConnect();
    void StartNetLdbDebugOnce();
    void OnClientConnect(engine::TcpSocket client);
    void AddLog(const std::string& text) { Print(text); }
    void AddWarning(const std::string& text) { Print(text); }
    void AddError(const std::string& text) { Print(text); }
    void welcome(); // called once the client has sent the password
    void unsubscribe();
    std::optional<std::string> RecvCmd(); // throws when the connection has ended
    bool receive(size_t length);          // false until `length` bytes have arrived
    bool DoCommand(const std::string& text);
    engine::Keep<engine::Function> find(const char* operation); // a function of the Lua module
    std::array<engine::Value, 3> ask(const char* operation, std::initializer_list<engine::Value> arguments = {});
    void fetchLuaSource(const std::string& file, int index, int range);

    struct Command {
        const char* name;
        bool (LuaDebugger::*run)(const std::string& argument);
    };
    static const Command commands[];
    bool cmdp(const std::string& expression);
    bool cmdb(const std::string& place);
    bool cmddel(const std::string& number);
    bool cmdfs(const std::string& place);
    bool cmdhelp(const std::string&);
    bool cmdquit(const std::string&);
    template <const char* const& operation> bool tell(const std::string&) { return ask(operation), true; }

    engine::Vm& machine;
    std::optional<engine::TcpListener> server;
    engine::TcpSocket connection;
    std::string password; // also in "debugger.txt" in the data folder
    bool isAuthenticated = false;
    engine::Bytes receiveBuffer = engine::Bytes(1024);
    int32_t commandLength = 0; // of the command that is being received; 0 before its length has arrived
    size_t receivedBytes = 0;
    int defaultRange = 7; // lines shown before and after the requested one
    bool isModuleLoaded = false;
    engine::Keep<engine::Table> debugModule;
};

}
