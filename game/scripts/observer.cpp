#include "game/scripts/observer.h"

#include "game/base/logger.h"
#include "game/scripts/lua_manager.h"

using namespace engine;

void Observer::OnInit() {
    HOTFIX(void, OnInit);
    luaObserver = nullptr;
    luaAddListener = luaRemoveListener = luaDispatch = nullptr;
    Vm* vm = Varnholt::LuaManager::LuaEnv();
    Keep<Table> app(vm ? vm->global("app").table() : nullptr);
    if (app) luaObserver = Keep<Table>(app->get("observer").table());
    if (!luaObserver) return;
    auto function = [this](const char* name) { return Keep<Function>(luaObserver->get(name).function()); };
    luaAddListener = function("add_listener");
    luaRemoveListener = function("remove_listener");
    luaDispatch = function("cs_dispatch");
}

bool Observer::IsValid() {
    HOTFIX(bool, IsValid);
    return bool(luaObserver);
}

Value Observer::AddListener(int64_t eventId, std::function<void()> listener) {
    HOTFIX(Value, AddListener, eventId, listener);
    return luaAddListener ? luaAddListener->call(luaObserver, eventId, toValue(listener)) : Value();
}

Value Observer::AddListener(int64_t eventId, std::function<void(bool)> listener) {
    HOTFIX(Value, AddListener, eventId, listener);
    return luaAddListener ? luaAddListener->call(luaObserver, eventId, toValue(listener)) : Value();
}

void Observer::RemoveListener(const Value& listenerId) {
    HOTFIX(void, RemoveListener, listenerId);
    // Listeners that were added before there was an event table have no handle.
    if (luaRemoveListener && !listenerId.isNone())
        luaRemoveListener->call(luaObserver, TypeOf<int32_t>::from(listenerId));
}

void Observer::Dispatch(int64_t eventId, const std::vector<Value>& values) {
    HOTFIX(void, Dispatch, eventId, values);
    Vm* vm = Varnholt::LuaManager::LuaEnv();
    if (!vm || !luaDispatch) return;
    Keep<Table> arguments = vm->newTable();
    for (size_t i = 0; i < values.size(); ++i) arguments->set(Value(i + 1), values[i]);
    luaDispatch->call(luaObserver, eventId, arguments);
}

void Observer::TextObserver() {
    HOTFIX(void, TextObserver);
    Value handle = AddListener(1, std::function<void()>([] { Varnholt::Logger::Log("hello world"); }));
    Dispatch(1);
    RemoveListener(handle);
}

DESCRIBE(Observer, Varnholt::Framework::ServiceBase) {}
