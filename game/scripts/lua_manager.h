#pragma once

#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "game/scripts/lua_debugger.h"

namespace Varnholt {

// Runs the game's scripts: owns the Lua machine, loads modules and hot fixes, and calls the scripts' app each frame.
class LuaManager : public Framework::MonoSingleton<LuaManager>, public Framework::IInitializable {
public:
    using Texts = std::map<std::string, engine::Keep<engine::TextAsset>>; // module path -> encrypted text

    std::unique_ptr<engine::Vm> luaEnv;
    engine::Keep<engine::Table> App;
    engine::Keep<engine::Function> AppUpdate, AppLateUpdate, AppInit, AppTimerTick, AppDispose;
    bool isStartApp = true;
    bool HasGameStart = false;
    std::string AssetbundleName;
    static inline engine::PerWorld<std::shared_ptr<Texts>> frameTextContents; // the table that HotUpdateLua fills

    LuaManager() { isRequired = true; }
    static engine::Vm* LuaEnv(); // null while there is no Lua machine
    static bool IsDebugMode();   // true for a day after debug mode was turned on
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

    void StartApp(); // throws if the scripts have no app
    void OnTimerTick();
    void StartGame();
    void Restart();
    void Dispose() override;

    void onFrame() override;
    void onAfterFrame() override;

private:
    void callApp(engine::Keep<engine::Function> function, float passed);
    void closeMachine();

    std::unique_ptr<Framework::LuaDebugger> ldb; // null unless in debug mode
    // Machines that were closed by their own scripts. They are destroyed once these have returned.
    std::vector<std::pair<std::unique_ptr<engine::Vm>, std::unique_ptr<Framework::LuaDebugger>>> closing;
};

}
