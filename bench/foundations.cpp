/*
 * Measures what the engine adds to basic operations: calls between C++ and Lua in both directions,
 * raising an event, and running a frame over many components. The bare versions do the same work
 * with the plain Lua API, `std::function` or virtual calls. Preparation such as compiling scripts,
 * creating objects and adding listeners is done before the timed loops. The small components at
 * the top serve as the objects that scripts, events and frames act on.
 */
#include "engine/core/event.h"
#include "engine/scene/world.h"
#include "engine/script/lua_api.h"
#include "engine/script/vm.h"

#include <benchmark/benchmark.h>

// Scripting, events and frames of the engine, each compared with a bare implementation in the same run.
using namespace engine;

namespace {
struct Lamp : Component {
    float power = 1;
    float Dim(float by) { return power -= by; }
};
struct Idle : Component {};
// Overrides `onFrame` where `Idle` doesn't, so comparing the two in `frame_ours` shows the cost of
// the calls.
struct Busy : Component {
    int frames = 0;
    void onFrame() override { ++frames; }
};
}
// The Lua loops below use these two names, `power` and `Dim`.
DESCRIBE(Lamp, Component) {
    FIELDS(power);
    METHODS(Dim);
}
DESCRIBE(Idle, Component) {}
DESCRIBE(Busy, Component) {}

// --- C++ calls Lua

static const char* sumText = "function sum(a, b) return a + b end";

static void callLua_bare(benchmark::State& state) {
    lua_State* L = luaL_newstate();
    luaL_openlibs(L);
    luaL_dostring(L, sumText);
    lua_getglobal(L, "sum");
    // `luaL_ref` takes the function off the stack, so the loop starts with an empty stack and
    // fetches the function by number, without a search by name.
    int function = luaL_ref(L, LUA_REGISTRYINDEX);
    // The traceback is pushed onto the stack, and the 1 after the comma tells Lua to return that
    // one value.
    auto handler = [](lua_State* l) { return luaL_traceback(l, l, lua_tostring(l, 1), 1), 1; };
    for (auto _ : state) {
        lua_pushcfunction(L, handler);
        lua_rawgeti(L, LUA_REGISTRYINDEX, function);
        lua_pushnumber(L, 1);
        lua_pushnumber(L, 2);
        // The stack holds the handler, the function and two arguments, so the handler is at -4.
        lua_pcall(L, 2, 1, -4);
        benchmark::DoNotOptimize(lua_tonumber(L, -1));
        // Removes the result and the handler. Otherwise the stack would grow by two values in each
        // pass.
        lua_settop(L, 0);
    }
    lua_close(L);
}
BENCHMARK(callLua_bare);

static void callLua_ours(benchmark::State& state) {
    World world;
    Vm vm;
    vm.run(sumText);
    // Looked up once before the loop, like the registry reference in the bare version.
    Keep<Function> sum(vm.global("sum").function());
    for (auto _ : state) benchmark::DoNotOptimize(sum->call(1.0, 2.0).number());
}
BENCHMARK(callLua_ours);

// --- Lua calls C++: a hand-written binding that checks its types, and ours

static Lamp* checkLamp(lua_State* L) { return *static_cast<Lamp**>(luaL_checkudata(L, 1, "Lamp")); }
static int bareIndex(lua_State* L) {
    Lamp* lamp = checkLamp(L);
    const char* name = luaL_checkstring(L, 2);
    if (std::strcmp(name, "power") == 0) return lua_pushnumber(L, lamp->power), 1;
    // Names other than `power` are looked up in the metatable, where `bareLoop` stores `Dim`. An
    // unknown name gives nil.
    lua_getmetatable(L, 1);
    lua_getfield(L, -1, name);
    return 1;
}
static int bareDim(lua_State* L) {
    lua_pushnumber(L, checkLamp(L)->Dim(float(luaL_checknumber(L, 2))));
    return 1;
}
// The lamp arrives as the chunk's argument through `...`. One benchmark iteration makes 1,000
// accesses, so the cost of calling the chunk itself hardly counts.
static const char* fieldLoop = "local lamp = ... local s = 0 for i = 1, 1000 do s = s + lamp.power end return s";
static const char* methodLoop = "local lamp = ... for i = 1, 1000 do lamp:Dim(0.001) end";

static void bareLoop(benchmark::State& state, const char* text) {
    lua_State* L = luaL_newstate();
    luaL_openlibs(L);
    Lamp lamp;
    luaL_newmetatable(L, "Lamp");
    lua_pushcfunction(L, bareIndex);
    lua_setfield(L, -2, "__index");
    lua_pushcfunction(L, bareDim);
    lua_setfield(L, -2, "Dim");
    *static_cast<Lamp**>(lua_newuserdatauv(L, sizeof(Lamp*), 0)) = &lamp;
    luaL_setmetatable(L, "Lamp");
    luaL_loadstring(L, text);
    for (auto _ : state) {
        // The stack holds the metatable, the userdata and the compiled chunk. `lua_pcall` consumes
        // what it calls, so the chunk is copied first. After that copy, the userdata is at -3.
        lua_pushvalue(L, -1);
        lua_pushvalue(L, -3);
        lua_pcall(L, 1, 0, 0);
    }
    lua_close(L);
}
static void ourLoop(benchmark::State& state, const char* text) {
    World world;
    Vm vm;
    Lamp& lamp = world.create().add<Lamp>();
    auto loop = vm.compile(text, "loop");
    for (auto _ : state) loop->call(Value(lamp));
}
BENCHMARK_CAPTURE(bareLoop, field, fieldLoop);
BENCHMARK_CAPTURE(ourLoop, field, fieldLoop);
BENCHMARK_CAPTURE(bareLoop, method, methodLoop);
BENCHMARK_CAPTURE(ourLoop, method, methodLoop);

// --- events

static void event_bare(benchmark::State& state) {
    int sum = 0;
    // The four copies of the lambda refer to the same `sum`, so one pass adds 4.
    std::vector<std::function<void(int)>> calls(4, [&sum](int by) { sum += by; });
    for (auto _ : state) {
        for (auto& call : calls) call(1);
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(event_bare);
static void event_ours(benchmark::State& state) {
    World world;
    Lamp& lamp = world.create().add<Lamp>();
    int sum = 0;
    Event<int> event;
    for (int i = 0; i < 4; ++i) event.add(lamp, [&sum](int by) { sum += by; });
    for (auto _ : state) {
        event.raise(1);
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(event_ours);

// --- frames of 10,000 objects

struct Virtual {
    virtual ~Virtual() = default;
    virtual void frame() { ++frames; }
    int frames = 0;
};
static void frame_bareVirtualCalls(benchmark::State& state) {
    std::vector<std::unique_ptr<Virtual>> all;
    // Each object is allocated separately and called through its pointer, as components of
    // different types would be.
    for (int i = 0; i < 10000; ++i) all.push_back(std::make_unique<Virtual>());
    for (auto _ : state)
        for (auto& one : all) one->frame();
}
BENCHMARK(frame_bareVirtualCalls);
template <class T> static void frame_ours(benchmark::State& state) {
    World world;
    for (int i = 0; i < 10000; ++i) world.create().add<T>();
    // An untimed frame first, so that work done once for new components isn't measured.
    world.frame(0.001f);
    for (auto _ : state) world.frame(0.001f);
}
BENCHMARK(frame_ours<Busy>);
BENCHMARK(frame_ours<Idle>);
// Shows the fixed cost of a frame, to be subtracted from the results with 10,000 objects.
static void frame_ofAnEmptyWorld(benchmark::State& state) {
    World world;
    for (auto _ : state) world.frame(0.001f);
}
BENCHMARK(frame_ofAnEmptyWorld);
