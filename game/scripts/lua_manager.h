#pragma once

#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "game/scripts/lua_debugger.h"

namespace Varnholt {

// Hosts the game's rules: the Lua machine, its loader, the hot-fix module, and the app's calls each frame.
class LuaManager : public Framework::MonoSingleton<LuaManager>, public Framework::IInitializable {
public:
    using Texts = std::map<std::string, engine::Keep<engine::TextAsset>>; // module path -> enciphered text

    std::unique_ptr<engine::Vm> luaEnv;
    engine::Keep<engine::Table> App;
    engine::Keep<engine::Function> AppUpdate, AppLateUpdate, AppInit, AppTimerTick, AppDispose;
    bool isStartApp = true;
    bool HasGameStart = false;
    std::string AssetbundleName;
    static inline engine::PerWorld<std::shared_ptr<Texts>> frameTextContents; // the table that HotUpdateLua fills

    LuaManager() { isRequired = true; }
    static engine::Vm* LuaEnv(); // none while there is no open machine
    static bool IsDebugMode();   // for a day after the stored moment
    static int64_t GetCurrentTimestamp();
    static std::optional<std::string> CustomLoader(std::string& path);
    static engine::TextAsset* GetLuaScript(const std::string& path);

    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
    void Startup() override;
    void InitLuaEnv();
    void SetLuaScript(std::shared_ptr<Texts> table) { frameTextContents = std::move(table); }
    void StartHotfix(bool restart);
    void StopHotfix();
    void LoadScript(const std::string& name);
    void ReloadScript(const std::string& name);
    void SafeDoString(const std::string& text);
    engine::Vm* GetLuaEnv() { return luaEnv.get(); }
    engine::Keep<engine::Table> GetLuaTable(const std::string& name);
    engine::Keep<engine::Table> GetClassTable(const std::string& name);
    engine::Keep<engine::Function> GetLuaFunction(engine::Table* table, const std::string& name);
    void CallLuaFunction(engine::Table* table, const std::string& name, const engine::Rest& args);

    void StartApp(); // throws when there is no app to start
    void OnTimerTick();
    void StartGame();
    void Restart();
    void Dispose() override;

    void onFrame() override;
    void onAfterFrame() override;

private:
    void tell(engine::Keep<engine::Function> function, float passed);
    void closeMachine();

    std::unique_ptr<Framework::LuaDebugger> ldb; // in debug mode
    // A script asked for their end, and has yet to return.
    std::vector<std::pair<std::unique_ptr<engine::Vm>, std::unique_ptr<Framework::LuaDebugger>>> ending;
};

}
