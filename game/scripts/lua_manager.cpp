#include "game/scripts/lua_manager.h"

#include "engine/core/files.h"
#include "engine/script/machine.h"
#include "game/base/launcher.h"
#include "game/base/logger.h"
#include "game/scripts/encryption_helper.h"
#include "game/scripts/hot_update_lua.h"
#include "game/scripts/observer.h"

using namespace engine;

namespace Varnholt {

Vm* LuaManager::LuaEnv() { return Exists() ? (*mInstance)->luaEnv.get() : nullptr; }

static void logFailure(const std::exception& failure) {
    auto* error = dynamic_cast<const Error*>(&failure);
    Logger::LogError("Lua exception : {0}\n {1}", failure.what(), error ? error->trace : std::string());
}

int64_t LuaManager::GetCurrentTimestamp() {
    HOTFIX_STATIC(LuaManager, int64_t, GetCurrentTimestamp);
    return unixTime();
}

bool LuaManager::IsDebugMode() {
    HOTFIX_STATIC(LuaManager, bool, IsDebugMode);
    Launcher* launch = *Launcher::running;
    if (!launch) return false;
    StoredSettings& settings = *launch->world().settings;
    if (!settings.has(launch->cacheDebugTimeStampsKey)) return false;
    int64_t passed = GetCurrentTimestamp() - settings.whole(launch->cacheDebugTimeStampsKey);
    return passed > 0 && passed < 86400;
}

// --- the machine

void LuaManager::Startup() {
    HOTFIX(void, Startup);
    InitLuaEnv();
    HotUpdateLua::Instance();
    SetLuaScript(HotUpdateLua::frameTextContents());
    StartHotfix(false);
    initState = Framework::InitState::Inited;
}

void LuaManager::InitLuaEnv() {
    HOTFIX(void, InitLuaEnv);
    closeMachine(); // a machine whose own script has called this is destroyed later
    luaEnv = std::make_unique<Vm>();
    luaEnv->setGlobal("IsAndroid", true);
    luaEnv->setGlobal("IsDebug", IsDebugMode());
    HasGameStart = false;
    luaEnv->loader = CustomLoader;
}

TextAsset* LuaManager::GetLuaScript(const std::string& path) {
    HOTFIX_STATIC(LuaManager, TextAsset*, GetLuaScript, path);
    if (!*frameTextContents) return nullptr;
    auto found = (*frameTextContents)->find(path);
    return found == (*frameTextContents)->end() ? nullptr : found->second.get();
}

std::optional<std::string> LuaManager::CustomLoader(std::string& path) {
    HOTFIX_STATIC(LuaManager, std::string, CustomLoader, path);
    path = replaceAll(path, ".", "/");
    if (IsDebugMode()) {
        auto folder = World::current().dataFolder / "Lua";
        Logger::Log("scriptFolder: " + folder.string());
        if (auto file = files::inside(folder, path + ".lua"))
            if (auto text = files::tryReadText(*file)) return text;
    }
    Keep<TextAsset> script(GetLuaScript(path));
    if (!script) script = content().load<TextAsset>(path);
    return script->text.empty() ? "" : EncryptionHelper::DecryptToString(script->text);
}

// --- running scripts

void LuaManager::StartHotfix(bool restart) {
    HOTFIX(void, StartHotfix, restart);
    if (!luaEnv) return;
    if (restart) {
        StopHotfix();
        ReloadScript("hotfix.hotfixmain");
    } else {
        LoadScript("hotfix.hotfixmain");
    }
    SafeDoString("HotfixMain.start()");
}

void LuaManager::StopHotfix() {
    HOTFIX(void, StopHotfix);
    SafeDoString("HotfixMain.stop()");
}

void LuaManager::LoadScript(const std::string& name) {
    HOTFIX(void, LoadScript, name);
    SafeDoString(format("require('{0}')", name));
}

void LuaManager::ReloadScript(const std::string& name) {
    HOTFIX(void, ReloadScript, name);
    SafeDoString(format("package.loaded['{0}'] = nil", name));
    LoadScript(name);
}

void LuaManager::SafeDoString(const std::string& text) {
    HOTFIX(void, SafeDoString, text);
    if (!luaEnv) return;
    try {
        luaEnv->run(text, "chunk");
    } catch (const std::exception& failure) {
        logFailure(failure);
    }
}

Keep<Table> LuaManager::GetLuaTable(const std::string& name) {
    HOTFIX(Keep<Table>, GetLuaTable, name);
    if (!luaEnv) return nullptr;
    try {
        return Keep<Table>(luaEnv->global(name).table());
    } catch (const std::exception& failure) {
        logFailure(failure);
        return nullptr;
    }
}

Keep<Table> LuaManager::GetClassTable(const std::string& name) {
    HOTFIX(Keep<Table>, GetClassTable, name);
    return GetLuaTable(name);
}

Keep<Function> LuaManager::GetLuaFunction(Table* table, const std::string& name) {
    HOTFIX(Keep<Function>, GetLuaFunction, table, name);
    if (!table) return nullptr;
    try {
        return Keep<Function>(table->get(name).function());
    } catch (const std::exception& failure) {
        logFailure(failure);
        return nullptr;
    }
}

void LuaManager::CallLuaFunction(Table* table, const std::string& name, const Rest& args) {
    HOTFIX(void, CallLuaFunction, table, name, static_cast<const std::vector<Value>&>(args));
    if (!table) return Logger::LogError("table is invalid.");
    try {
        Keep<Function> function(table->get(name).function());
        if (!function) throw Error("there is no function {0}", name);
        function->invoke(args.data(), args.size(), nullptr, 0);
    } catch (const std::exception& failure) {
        logFailure(failure);
    }
}

// --- the app

void LuaManager::StartApp() {
    HOTFIX(void, StartApp);
    if (!isStartApp) return;
    if (luaEnv) {
        if (IsDebugMode()) ldb = std::make_unique<Framework::LuaDebugger>(*luaEnv);
        LoadScript("gameplay.app");
    }
    Observer::Instance().OnInit();
    App = GetLuaTable("app");
    if (!App) throw Error("\"gameplay.app\" has not created the table \"app\"");
    AppUpdate = GetLuaFunction(App.get(), "update");
    AppLateUpdate = GetLuaFunction(App.get(), "late_update");
    AppInit = GetLuaFunction(App.get(), "init_app");
    AppTimerTick = GetLuaFunction(App.get(), "on_timer_tick");
    AppDispose = GetLuaFunction(App.get(), "dispose");
    if (!AppInit) throw Error("the table \"app\" has no function \"init_app\"");
    AppInit->call(App);
    cancelCalls("OnTimerTick"); // there must be only one timer
    callEvery(
        0, 0.1f, [this] { OnTimerTick(); }, "OnTimerTick");
}

void LuaManager::OnTimerTick() {
    HOTFIX(void, OnTimerTick);
    callApp(AppTimerTick, 0.1f);
}

// Takes the function by value, because the script may close its own machine.
void LuaManager::callApp(Keep<Function> function, float passed) {
    if (App && function) function->call(App, passed);
}

void LuaManager::onFrame() {
    std::erase_if(closing, [](auto& machine) { return !machine.first->isRunning(); });
    if (luaEnv) {
        luaEnv->tick();
        constexpr size_t megabyte = 1024 * 1024;
        if (world().clock.frame % 500 == 0 && luaEnv->memoryInUse() > 50 * megabyte) {
            Logger::Log("luaEnv.Memroy: " + std::to_string(luaEnv->memoryInUse() / megabyte) + "M");
            luaEnv->collect();
        }
    }
    guarded("the app's update", [&] { callApp(AppUpdate, world().clock.frameTime); });
    if (ldb) ldb->Tick();
}

void LuaManager::onAfterFrame() { callApp(AppLateUpdate, world().clock.frameTime); }

void LuaManager::StartGame() {
    HOTFIX(void, StartGame);
    if (!luaEnv) return;
    LoadScript("GameMain");
    SafeDoString("GameMain.Start()");
    HasGameStart = true;
}

// --- shutting down

void LuaManager::Dispose() {
    HOTFIX(void, Dispose);
    ServiceBase::Dispose();
    if (!luaEnv) return;
    try {
        if (App && AppDispose) AppDispose->call(App);
    } catch (const std::exception& failure) {
        logFailure(failure);
    }
    cancelCalls("OnTimerTick");
    AppInit = AppUpdate = AppLateUpdate = AppTimerTick = AppDispose = nullptr;
    App = nullptr;
    closeMachine();
}

void LuaManager::closeMachine() {
    if (ldb) ldb->CloseConnect();
    clearHotfixes();
    if (!luaEnv) return; // already closed by the app's "dispose"
    if (luaEnv->isRunning()) closing.emplace_back(std::move(luaEnv), std::move(ldb));
    ldb = nullptr;
    luaEnv = nullptr;
}

void LuaManager::Restart() {
    HOTFIX(void, Restart);
    StopHotfix();
    Dispose();
    InitLuaEnv();
    StartHotfix(false);
    StartApp();
}

// --- functions for scripts, which get the Lua machine as a handle, or false if there is none

static Value handleOf(Vm* machine) { return machine ? Value(ScriptMachine::of(*machine)) : Value(false); }
static Value openMachine() { return handleOf(LuaManager::LuaEnv()); }
static Value machineOf(LuaManager& host) { return handleOf(host.GetLuaEnv()); }

static Value texts() { // returns the table itself, not a copy
    auto& shared = *LuaManager::frameTextContents;
    if (!shared) shared = std::make_shared<LuaManager::Texts>();
    return Value(make<Place>(typeOf<LuaManager::Texts>(), std::shared_ptr<void>(shared)));
}

static void setTexts(const LuaManager::Texts& texts) {
    LuaManager::frameTextContents = std::make_shared<LuaManager::Texts>(texts);
}
static void setTextsOf(LuaManager&, const LuaManager::Texts& texts) { setTexts(texts); }
static std::string loadText(std::string path) { return LuaManager::CustomLoader(path).value_or(""); }

}

using namespace Varnholt;
DESCRIBE(Varnholt::LuaManager, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    property<&openMachine>("LuaEnv");
    property<&texts, &setTexts>("frameTextContents");
    readOnly<&Self::HasGameStart>("HasGameStart");
    readOnly<&Self::AssetbundleName>("AssetbundleName");
    FIELDS(isStartApp);
    METHODS(GetCurrentTimestamp, IsDebugMode);
    method<&loadText>("CustomLoader");
    METHODS(Startup);
    extension<machineOf>("GetLuaEnv");
    extension<setTextsOf>("SetLuaScript");
    METHODS(GetLuaTable, GetClassTable, GetLuaFunction, CallLuaFunction, SafeDoString, StartHotfix, StopHotfix,
            ReloadScript, StartApp, StartGame, Restart);
}
