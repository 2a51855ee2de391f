#pragma once

#include "engine/net/socket.h"
#include "engine/script/vm.h"
#include "game/base/mono_singleton.h"

namespace Varnholt::Framework {

// Lets a developer stop and question the running scripts from another program: it takes commands from one client at a
// time and hands them to the module "base.utils.ldb", which knows of breakpoints and steps. Whoever owns the scripts'
// machine owns this too, calls `Tick` once a frame, and closes it ahead of the machine.
//
// Each message, both ways, is a length (4 bytes, the lowest first) and as many bytes of UTF-8. The first one that a
// client sends is the word that stands in "debugger.txt" of the data folder.
class LuaDebugger : public engine::Object {
public:
    explicit LuaDebugger(engine::Vm& L);
    ~LuaDebugger() override { CloseConnect(); }
    static inline engine::PerWorld<engine::Ref<LuaDebugger>> Instance;

    // What is written here reaches the game's log and the client.
    struct Logger {
        static inline engine::PerWorld<engine::Event<const std::string&>> LogDelegate, WarningDelegate, ErrorDelegate;
        static void Log(const std::string& text);
        static void Warning(const std::string& text);
        static void Error(const std::string& text);
    };

    void Tick(); // serves the client, without waiting
    bool IsConnected() const { return m_IsKnown && m_Client.isOpen(); }
    bool Open() const { return m_Open; } // the module is there
    void SetOpen(bool open) { m_Open = open; }
    int port() const { return m_Server ? m_Server->port() : 0; }
    void wait(float seconds) const; // until the client says something

    void Send(const std::string& text);
    void Print(const std::string& text) { Send("print " + text); }
    void CloseConnect();
    void OnClientDisConnect();

    // --- for the module; without a client they do nothing
    static void Output(const std::string& text);
    static void OnBreak(const std::string& source, int line, const std::string& lastmd5);
    static std::optional<std::string> MD5(const std::string& f);
    static inline engine::PerWorld<std::map<std::string, std::string>> SourceMd5, MD5Source;

private:
    void StartConnect();
    void StartNetLdbDebugOnce();
    void OnClientConnect(engine::TcpSocket client);
    void AddLog(const std::string& text) { Print(text); }
    void AddWarning(const std::string& text) { Print(text); }
    void AddError(const std::string& text) { Print(text); }
    void welcome(); // it has said the word
    void unsubscribe();
    std::optional<std::string> RecvCmd(); // throws when the connection has ended
    bool receive(size_t length);          // the rest of so many bytes
    bool DoCommand(const std::string& text);
    engine::Keep<engine::Function> find(const char* operation); // of the module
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

    engine::Vm& m_LuaEnv;
    std::optional<engine::TcpListener> m_Server;
    engine::TcpSocket m_Client;
    std::string m_Word; // what a client has to say first; it stands in "debugger.txt" of the data folder
    bool m_IsKnown = false;
    engine::Bytes m_RecvBuffer = engine::Bytes(1024);
    int32_t m_PackageLen = 0; // of the command that arrives; 0 while its length does
    size_t m_NReadBytes = 0;
    int m_DefaultRange = 7; // lines shown around one
    bool m_Open = false;
    engine::Keep<engine::Table> m_Ldbtable;
};

}
