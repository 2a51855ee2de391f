#pragma once

#include "engine/script/vm.h"

#include "engine/reflect/describe.h"
#include "engine/script/lua_api.h"
#include "engine/script/watch.h"

// Converts between the Lua stack and C++ values. Only files in engine/script include this header.
namespace engine {

struct Box { // the start of our userdata; `mark` identifies it
    static constexpr uint32_t mark = 0x56b0c5e1;
    enum class Kind : uint32_t { Object, Place, Vector, Class };
    uint32_t magic = mark;
    Kind kind;
};
struct ObjectBox : Box {
    Life* life;
    Object* target;
    const Class* type;
    bool isCounted;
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
    static void open(Vm& vm, lua_State* L); // creates globals and metatables
    static int indexNamespace(lua_State* L);
    static void restoreHook(lua_State* L);
    static void noteMissing(lua_State* L, std::string what, std::string object = {});
    // Returns a hint for error messages if the nil that caused the error came from a misspelt name.
    static std::string whatWasMissing(lua_State* L);
    static void pushPlace(lua_State* L); // "rooms/shelf:12: ", the line of the calling script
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
    // Calls the function that lies below its arguments on the stack. If it fails, throws a ScriptError with the Lua
    // stack trace.
    static void call(lua_State* L, int arguments, int results);
    static int withTrace(lua_State* L); // message handler for `call`: adds the stack trace
    // Throws the error on top of the stack as a ScriptError. `status` is the result of `lua_pcall`.
    [[noreturn]] static void fail(lua_State* L, int status);
    static void* allocate(void* vm, void* previous, size_t oldSize, size_t size);
    static void noteGrowth(lua_State* L, lua_Debug*); // a hook that stores where a script uses more memory

    // Wraps every C++ function that Lua calls. Exceptions become Lua errors after all destructors have run; Lua's own
    // errors pass through.
    template <int (*function)(lua_State*)> static int guard(lua_State* L) {
        struct Call { // active until the error is pushed, because that can run out of memory too
            explicit Call(lua_State* L) : vm(vmOf(L)), previous(std::exchange(vm.running, L)) {}
            ~Call() { vm.running = previous; }
            Vm& vm;
            lua_State* previous;
        } call(L);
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
