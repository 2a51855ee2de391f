#pragma once

#include "engine/script/vm.h"

#include "engine/reflect/describe.h"
#include "engine/script/lua_api.h"
#include "engine/script/watch.h"

// Between the Lua stack and C++ values. Only the script room includes this.
namespace engine {

struct Box { // what a userdata holds; foreign ones lack the mark
    static constexpr uint32_t mark = 0x56b0c5e1;
    enum class Kind : uint32_t { Object, Place, Vector, Class };
    uint32_t magic = mark;
    Kind kind;
};
struct ObjectBox : Box {
    Life* life;
    Object* target;
    const Class* type;
    bool kept;
    Object* alive() const { return life->object.load(std::memory_order_relaxed) ? target : nullptr; }
};
struct PlaceBox : Box {
    Keep<Place> place;
};
struct VectorBox : Box {
    Value::Kind valueKind;
    float v[4];
};
struct ClassBox : Box {
    const Class* type;
};

class ScriptMachine;

struct Binding {
    static Keep<ScriptMachine> machineOf(Vm& vm);
    static Vm& vmOf(lua_State* L) { return **static_cast<Vm**>(lua_getextraspace(L)); }
    static void push(lua_State* L, const Value& value);
    static Value get(lua_State* L, int index);
    static void open(Vm& vm, lua_State* L); // globals, metatables
    static int indexNamespace(lua_State* L);
    static void restoreHook(lua_State* L);
    static void noteMissing(lua_State* L, std::string what);
    static std::string whatWasMissing(lua_State* L); // where a misspelt name gave the none that a call now fails with
    static void pushPlace(lua_State* L);             // "rooms/shelf:12: " of the script that called
    static void openVectors(lua_State* L);
    static void openPatterns(lua_State* L);
    static void pushObjectMetatable(lua_State* L, const Class& type);
    static void pushClass(lua_State* L, const Class& type);
    static void pushVector(lua_State* L, Value::Kind kind, const Vector4& v);
    static Box* box(lua_State* L, int index) {
        if (lua_type(L, index) != LUA_TUSERDATA || lua_rawlen(L, index) < sizeof(Box)) return nullptr;
        auto* found = static_cast<Box*>(lua_touserdata(L, index));
        return found->magic == Box::mark ? found : nullptr;
    }
    // Calls the function below its arguments; a failure becomes a ScriptError with the script's lines.
    static void call(lua_State* L, int arguments, int results);
    static int withTrace(lua_State* L);          // the handler of such a call
    [[noreturn]] static void fail(lua_State* L); // with what it left on the stack
    static void* allocate(void* vm, void* former, size_t oldSize, size_t size);

    // Every C++ function that Lua calls stands in here: exceptions become Lua errors once all destructors have run,
    // and Lua's own errors pass.
    template <int (*function)(lua_State*)> static int guard(lua_State* L) {
        struct Now { // until the end: the error's own text may want more memory than there is
            explicit Now(lua_State* L) : vm(vmOf(L)), former(std::exchange(vm.running, L)) {}
            ~Now() { vm.running = former; }
            Vm& vm;
            lua_State* former;
        } now(L);
        InGame inGame;
        try {
            return function(L);
        } catch (const std::exception& error) {
            pushPlace(L);
            lua_pushstring(L, error.what());
            lua_concat(L, 2);
        }
        return lua_error(L);
    }
};

}
