/*
 * Runs Lua scripts for the game and carries values between Lua's stack and C++. A Vm owns one Lua
 * state; compile turns text into a Function, whose invoke pushes the arguments, makes a protected
 * call and reads the results back. Lua functions, coroutines and tables reach C++ as Held objects
 * that name a slot in Lua's registry, and two weak tables let a value that crosses again find its
 * earlier counterpart. Held destructors only queue their slot and tick frees it, so tick has to be
 * called regularly. Script errors become ScriptError exceptions, with a trace where there is one.
 */
#include "engine/script/vm.h"

#include "engine/core/log.h"
#include "engine/core/small_allocator.h"
#include "engine/core/thread.h"
#include "engine/script/binding.h"

namespace engine {

// A reference to a C++ object that a script's finalizer receives while the VM closes. Lua no longer finalizes such
// references, so they are released afterwards.
struct LateReference {
    Life* life;
    Object* target;
    bool isCounted, refers;
    // Undoes what push did for the box: one owner if it added one, and one refer() if it made one.
    // forget() comes last, because the life is still needed for the count before that.
    void release() const {
        if (isCounted && life->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) delete target;
        if (refers) life->forget();
    }
};
static thread_local std::vector<LateReference>* lateReferences = nullptr; // set while a VM closes

// --- C++ references to Lua values

template <class Base> class Held : public Base {
public:
    Held(Vm& vm, int reference) : vm(&vm), reference(reference) {}
    // May run on any thread, so it touches no Lua state and only queues the slot for tick, under
    // the mutex. After close() the object is no longer alive and vm may dangle, so that check
    // comes first.
    ~Held() override {
        if (!this->isAlive()) return; // the VM closed first
        std::lock_guard lock(vm->droppedMutex);
        vm->dropped.push_back(reference);
    }

    // The derived classes call this before they touch Lua. It prefers the Lua thread that is
    // running, so that a script called by the game on behalf of another script continues on that
    // one's stack. The 40 slots are for the caller's pushes; the check fails when nested calls
    // reach Lua's stack limit.
    lua_State* enter() const {
        if (!this->isAlive()) throw Error("this script has ended");
        if (!mainThread().isHere()) throw Error("scripts run on the main thread only");
        lua_State* L = vm->running ? vm->running : vm->state;
        if (!lua_checkstack(L, 40)) throw Error("too many calls between scripts and the game");
        return L;
    }
    Vm* vm;
    // Slot in Lua's registry, from luaL_ref. It keeps the Lua value from being collected until
    // tick releases it.
    int reference;
};

namespace {
struct KeepTop { // restores the height of the stack
    explicit KeepTop(lua_State* L) : L(L), top(lua_gettop(L)) {}
    // Also runs when an exception leaves the method, so a failure between two pushes leaves
    // nothing behind.
    ~KeepTop() { lua_settop(L, top); }
    lua_State* L;
    int top;
};
}

class LuaFunction : public Held<Function> {
public:
    using Held::Held;
    // With a stack height of 3, the handler goes to slot 4 and the function to slot 5. lua_pcall
    // replaces the function and its arguments with the results, which therefore start at 5, that
    // is top.top + 2. Lua fills missing results with nil and drops surplus ones, so the count is
    // wanted whatever the script returns.
    size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) override {
        lua_State* L = enter();
        KeepTop top(L);
        Running running(L, vm->maxCallTime);
        lua_pushcfunction(L, Binding::withTrace);
        lua_rawgeti(L, LUA_REGISTRYINDEX, reference);
        for (size_t i = 0; i < count; ++i) Binding::push(L, arguments[i]);
        int status = lua_pcall(L, int(count), int(wanted), top.top + 1);
        if (status != LUA_OK) Binding::fail(L, status);
        for (size_t i = 0; i < wanted; ++i) results[i] = Binding::get(L, top.top + 2 + int(i));
        return wanted;
    }
    Keep<Function> coroutine() override;
};

// Resumes a Lua coroutine. Returns whether it continues, and the yielded values.
class LuaCoroutine : public Held<Function> {
public:
    using Held::Held;
    size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) override {
        lua_State* L = enter();
        KeepTop top(L);
        lua_rawgeti(L, LUA_REGISTRYINDEX, reference);
        lua_State* thread = lua_tothread(L, -1);
        // LUA_OK is the status of a coroutine that has not started, has finished or is active
        // right now; a suspended one has LUA_YIELD. A call frame marks the active one and an empty
        // stack the finished one, since one that has not started still holds its function.
        bool fresh = lua_status(thread) == LUA_OK;
        lua_Debug frame;
        if (thread == vm->raw() || (fresh && lua_getstack(thread, 0, &frame)))
            throw Error("this coroutine runs already");
        // enter() made room on L only, but the arguments go onto the coroutine's own stack.
        if (!lua_checkstack(thread, int(count) + 1)) throw Error("too many arguments for a coroutine");
        if (fresh && lua_gettop(thread) == 0) { // it has finished
            if (wanted) results[0] = Value(false);
            return 1;
        }
        for (size_t i = 0; i < count; ++i) Binding::push(thread, arguments[i]);
        int given = 0;
        Running running(thread, vm->maxCallTime);
        int status = lua_resume(thread, L, int(count), &given);
        if (status != LUA_OK && status != LUA_YIELD) {
            // Lua does not unwind a failed coroutine, so its calls can still be traced without a
            // message handler. The message is copied into the error before lua_settop drops the
            // string.
            luaL_traceback(L, thread, nullptr, 0);
            const char* why = lua_tostring(thread, -1);
            ScriptError error("{0}", why ? why : "a coroutine failed");
            error.trace = lua_tostring(L, -1);
            lua_settop(thread, 0);
            throw error;
        }
        // If 2 values were yielded and the caller wants 6, given is 2 and answers is 3: the flag
        // and both values. If it wants 2, the second value is dropped.
        size_t answers = std::min<size_t>(wanted, size_t(given) + 1);
        if (answers) results[0] = Value(status == LUA_YIELD);
        for (size_t i = 1; i < answers; ++i) results[i] = Binding::get(thread, lua_gettop(thread) - given + int(i));
        // A finished coroutine must end with an empty stack, or the next invoke would take it for
        // one that has not started.
        lua_pop(thread, given);
        return answers;
    }
};

// Each call makes an independent coroutine. The function waits on the new thread's stack for the
// first invoke, and luaL_ref moves the thread from L into the registry, which keeps it alive.
Keep<Function> LuaFunction::coroutine() {
    lua_State* L = enter();
    KeepTop top(L);
    lua_State* thread = lua_newthread(L);
    lua_rawgeti(thread, LUA_REGISTRYINDEX, reference);
    int held = luaL_ref(L, LUA_REGISTRYINDEX);
    Keep<Function> made(new LuaCoroutine(*vm, held));
    vm->held[held] = Ref<Counted>(made.get());
    return made;
}

// A C function, so that lua_pcall can protect the lookup itself. It gets the table in slot 1 and
// the key on top; writeEntry also gets the value above the key.
static int readEntry(lua_State* L) {
    lua_gettable(L, 1);
    return 1;
}
static int writeEntry(lua_State* L) {
    lua_settable(L, 1);
    return 0;
}

class LuaTable : public Held<Table> {
public:
    using Held::Held;
    Value get(const Value& key) override {
        lua_State* L = enter();
        KeepTop top(L);
        push(L);
        Binding::push(L, key);
        lua_pushcfunction(L, readEntry);
        // Moves the function below the table and the key, the order that a call needs.
        lua_insert(L, -3);
        Binding::call(L, 2, 1); // a metamethod may fail
        return Binding::get(L, -1);
    }

    // A value of None removes the entry, as assigning nil does in a script.
    void set(const Value& key, const Value& value) override {
        if (key.isNone()) throw Error("nil cannot be the key of a table's entry");
        lua_State* L = enter();
        KeepTop top(L);
        lua_pushcfunction(L, writeEntry);
        push(L);
        Binding::push(L, key);
        Binding::push(L, value);
        Binding::call(L, 3, 0);
    }
    // Ignores __len. For a table with gaps, Lua may answer with any index that is followed by nil.
    size_t length() override {
        lua_State* L = enter();
        KeepTop top(L);
        push(L);
        return size_t(lua_rawlen(L, -1));
    }
    // Takes a snapshot in no particular order and ignores __pairs. lua_next needs the key
    // unchanged on the stack; Binding::get asks for the exact type first, so it does not turn a
    // number key into text there, which would upset the traversal.
    std::vector<std::pair<Value, Value>> pairs() override {
        lua_State* L = enter();
        KeepTop top(L);
        push(L);
        std::vector<std::pair<Value, Value>> found;
        for (lua_pushnil(L); lua_next(L, -2); lua_pop(L, 1))
            found.emplace_back(Binding::get(L, -2), Binding::get(L, -1));
        return found;
    }
    void push(lua_State* L) const { lua_rawgeti(L, LUA_REGISTRYINDEX, reference); }
};

// --- values to and from the stack

static const char identityKey = 0, objectsKey = 0;

// Calls the C++ function in the closure's upvalue.
static int callNative(lua_State* L) {
    Value function = Binding::get(L, lua_upvalueindex(1));
    if (!function.function()) throw Error("this function of the game no longer exists");
    std::vector<Value> arguments;
    for (int i = 1, count = lua_gettop(L); i <= count; ++i) arguments.push_back(Binding::get(L, i));
    // A script gets at most six results from a native function. The count is limited again below
    // in case invoke reports more than it had room for.
    Value results[6];
    size_t count = function.function()->invoke(arguments.data(), arguments.size(), results, std::size(results));
    for (size_t i = 0; i < std::min(count, std::size(results)); ++i) Binding::push(L, results[i]);
    return int(std::min(count, std::size(results)));
}

// Pushes one value or throws. Functions and tables that came from this VM go back as themselves,
// from their registry slot; other objects are wrapped in userdata.
void Binding::push(lua_State* L, const Value& value) {
    switch (value.kind()) {
    case Value::Kind::None: return lua_pushnil(L);
    case Value::Kind::Flag: return lua_pushboolean(L, value.flag());
    case Value::Kind::Whole: return lua_pushinteger(L, value.whole());
    case Value::Kind::Number: return lua_pushnumber(L, value.number());
    case Value::Kind::Text: lua_pushlstring(L, value.text().data(), value.text().size()); return;
    case Value::Kind::Class: return pushClass(L, *value.type());
    case Value::Kind::Object:
    case Value::Kind::Function:
    case Value::Kind::Table:
    case Value::Kind::Place: break;
    default: return pushVector(L, value.kind(), value.vector());
    }
    Object* object = value.object();
    if (!object) return lua_pushnil(L);
    Vm& vm = vmOf(L);
    if (value.kind() == Value::Kind::Table) {
        if (auto* table = dynamic_cast<LuaTable*>(object); table && table->vm == &vm) return table->push(L);
        throw Error("a table belongs to another script machine");
    }
    // A function of another VM is not refused as a table is. It goes on to the code below and is
    // wrapped with callNative, which runs it through invoke. A LuaCoroutine takes the same way, so
    // scripts can call it like a function.
    if (auto* function = value.kind() == Value::Kind::Function ? dynamic_cast<LuaFunction*>(object) : nullptr;
        function && function->vm == &vm) {
        lua_rawgeti(L, LUA_REGISTRYINDEX, function->reference);
        return;
    }
    if (value.kind() == Value::Kind::Place) {
        auto* box = static_cast<PlaceBox*>(lua_newuserdatauv(L, sizeof(PlaceBox), 0));
        new (box) PlaceBox{{Box::mark, Box::Kind::Place}, Keep<Place>(value.place())};
        // The Keep in the box is an owner, but no refer() was made for it, so only the count is
        // given back later.
        if (lateReferences) lateReferences->push_back({object->life(), object, true, false});
        luaL_setmetatable(L, "place");
        return;
    }
    // An object always has the same userdata while scripts refer to it.
    lua_rawgetp(L, LUA_REGISTRYINDEX, &objectsKey);
    // The key is the life and not the object's address, which a new object may get after this one
    // is deleted.
    if (lua_rawgetp(L, -1, object->life()) != LUA_TNIL) return lua_remove(L, -2);
    lua_pop(L, 1);
    auto* box = static_cast<ObjectBox*>(lua_newuserdatauv(L, sizeof(ObjectBox), 0));
    const Class& type = classOf(*object);
    bool isCounted = dynamic_cast<Counted*>(object);
    new (box) ObjectBox{{Box::mark, Box::Kind::Object}, object->life(), object, &type, isCounted};
    box->life->refer();
    if (isCounted) box->life->owners.fetch_add(1, std::memory_order_relaxed);
    if (lateReferences) lateReferences->push_back({object->life(), object, isCounted, true});
    // The metatable follows once the box and its counts are complete, so a finalizer cannot meet a
    // half-built box.
    pushObjectMetatable(L, type);
    lua_setmetatable(L, -2);
    // Wrap native functions, so that scripts can call them like any other.
    if (value.kind() == Value::Kind::Function) lua_pushcclosure(L, guard<callNative>, 1);
    // For a function this remembers the closure and not the userdata inside, so a native function
    // that is pushed twice is equal to itself in scripts.
    lua_pushvalue(L, -1);
    lua_rawsetp(L, -3, object->life());
    lua_remove(L, -2);
}

// Returns the C++ reference to a Lua function or table: always the same object while C++ holds it.
template <class T>
static Value heldValue(Vm& vm, std::unordered_map<int, Ref<Counted>>& held, lua_State* L, int index) {
    // The pushes below would shift a relative index such as -1.
    index = lua_absindex(L, index);
    lua_rawgetp(L, LUA_REGISTRYINDEX, &identityKey);
    lua_pushvalue(L, index);
    if (lua_rawget(L, -2) == LUA_TNUMBER) {
        // A number without a living object is left from one that C++ dropped before tick ran. The
        // value then gets a new slot: if it had 7 and gets 8 here, tick later frees 7 but finds 8
        // in the table and leaves that entry alone.
        auto found = held.find(int(lua_tointeger(L, -1)));
        if (Counted* known = found == held.end() ? nullptr : found->second.get()) {
            lua_pop(L, 2);
            return Value(known);
        }
    }
    lua_pop(L, 1);
    lua_pushvalue(L, index);
    int reference = luaL_ref(L, LUA_REGISTRYINDEX);
    lua_pushvalue(L, index);
    lua_pushinteger(L, reference);
    lua_rawset(L, -3);
    lua_pop(L, 1);
    Keep<T> made(new T(vm, reference));
    // The Ref does not keep the object alive. It lets the next lookup find the object and close()
    // destroy it.
    held[reference] = Ref<Counted>(made.get());
    return Value(made);
}

// Leaves the stack as it was. Integers and floats stay apart, so 2 and 2.0 arrive as different
// kinds. A type without a case here, such as light userdata, becomes None.
Value Binding::get(lua_State* L, int index) {
    switch (lua_type(L, index)) {
    case LUA_TBOOLEAN: return Value(bool(lua_toboolean(L, index)));
    case LUA_TNUMBER:
        return lua_isinteger(L, index) ? Value(int64_t(lua_tointeger(L, index)))
                                       : Value(double(lua_tonumber(L, index)));
    case LUA_TSTRING: {
        size_t length = 0;
        const char* text = lua_tolstring(L, index, &length);
        return Value(std::string(text, length));
    }
    case LUA_TTABLE: return heldValue<LuaTable>(vmOf(L), vmOf(L).held, L, index);
    case LUA_TFUNCTION:
        // A C++ function that was passed to Lua.
        if (lua_tocfunction(L, index) == guard<callNative> && lua_getupvalue(L, index, 1)) {
            // Unwraps what push made, so a native function that passes through a script returns as
            // itself and does not gain another wrapper on each trip.
            Value native = get(L, -1);
            lua_pop(L, 1);
            return native;
        }
        return heldValue<LuaFunction>(vmOf(L), vmOf(L).held, L, index);
    case LUA_TTHREAD: return heldValue<LuaCoroutine>(vmOf(L), vmOf(L).held, L, index);
    case LUA_TUSERDATA: {
        Box* found = box(L, index);
        if (!found) break;
        switch (found->kind) {
        case Box::Kind::Object: return Value(static_cast<ObjectBox*>(found)->alive());
        case Box::Kind::Place: return Value(static_cast<PlaceBox*>(found)->place);
        case Box::Kind::Class: return Value(*static_cast<ClassBox*>(found)->type);
        case Box::Kind::Vector: {
            auto* v = static_cast<VectorBox*>(found);
            // The value is rebuilt in its own C++ type, because a plain Vector4 would lose the
            // kind.
            switch (v->valueKind) {
            case Value::Kind::Vector2: return Value(Vector2(v->v[0], v->v[1]));
            case Value::Kind::Vector3: return Value(Vector3(v->v[0], v->v[1], v->v[2]));
            case Value::Kind::Quaternion: return Value(Quaternion(v->v[3], v->v[0], v->v[1], v->v[2]));
            case Value::Kind::Color: return Value(Color{v->v[0], v->v[1], v->v[2], v->v[3]});
            default: return Value(Vector4(v->v[0], v->v[1], v->v[2], v->v[3]));
            }
        }
        }
        break;
    }
    default: break;
    }
    return {};
}

// --- calls

int Binding::withTrace(lua_State* L) {
    std::string text = luaL_tolstring(L, 1, nullptr);
    if (text.find("a nil value") != text.npos) text += whatWasMissing(L);
    luaL_traceback(L, L, nullptr, 1);
    lua_createtable(L, 2, 0);
    lua_pushlstring(L, text.data(), text.size());
    lua_rawseti(L, -2, 1);
    lua_pushvalue(L, -2);
    lua_rawseti(L, -2, 2);
    return 1;
}

// Expects the function and its arguments on top, as lua_pcall does. With a height of 5 and 2
// arguments, the function is at 3; the handler goes in there and moves it to 4. Removing slot 3
// afterwards leaves the results, or the error for fail, where a plain call would put them.
void Binding::call(lua_State* L, int arguments, int results) {
    Running running(L, vmOf(L).maxCallTime);
    int handler = lua_gettop(L) - arguments;
    lua_pushcfunction(L, withTrace);
    lua_insert(L, handler);
    int status = lua_pcall(L, arguments, results, handler);
    lua_remove(L, handler);
    if (status != LUA_OK) fail(L, status);
}

// Takes the error value off the stack and always throws, so callers need no code for the case that
// it returns. The texts are copied first, because Lua may free its strings after the pop.
void Binding::fail(lua_State* L, int status) {
    std::string text = "a script failed", trace;
    if (lua_istable(L, -1)) {
        lua_rawgeti(L, -1, 1);
        lua_rawgeti(L, -2, 2);
        if (const char* t = lua_tostring(L, -2)) text = t;
        if (const char* t = lua_tostring(L, -1)) trace = t;
        lua_pop(L, 2);
    } else if (const char* t = lua_tostring(L, -1)) { // the message handler failed too: no memory, or a full stack
        text = t;
    }
    lua_pop(L, 1);
    // Lua runs no message handler when memory runs out, so that error has no trace of its own. The
    // place that noteGrowth recorded is reported instead.
    if (Vm& vm = vmOf(L); status == LUA_ERRMEM && !vm.grownAt.empty()) {
        text += " (last large increase at " + vm.grownAt + ")";
        trace = vm.grownTrace;
    }
    ScriptError error("{0}", text);
    error.trace = trace;
    throw error;
}

// --- the machine

// Lua's allocator. The limit keeps a script from using up the game's memory.
void* Binding::allocate(void* of, void* previous, size_t oldSize, size_t size) {
    Vm& vm = *static_cast<Vm*>(of);
    if (!previous) oldSize = 0; // for new blocks, Lua passes the kind of object instead
    // Only growth is checked, so shrinking and freeing work even at the limit. When it gets null,
    // Lua collects garbage and tries again before it raises a memory error.
    if (size > oldSize && size - oldSize + vm.memory > vm.maxMemory) return nullptr;
    void* made = reallocateSmall(previous, oldSize, size);
    // Null is the normal answer for size 0, which frees the block.
    if (size && !made) return nullptr;
    // The unsigned difference also works for shrinking: with 1000 bytes in use, going from 64 to
    // 16 wraps around and ends at 952.
    vm.memory += size - oldSize;
    if (vm.memory > vm.nextGrowth) {
        vm.nextGrowth = vm.memory + vm.growthStep();
        // Lua cannot be entered from its own allocator, so the trace is left to a hook that fires
        // at the next instruction. The innermost call may belong to another VM, whose stack would
        // say nothing about this growth.
        lua_State* L = Running::innermost();
        if (L && &vmOf(L) == &vm) lua_sethook(L, noteGrowth, LUA_MASKCOUNT, 1); // allowed at any moment
    }
    return made;
}

void Binding::noteGrowth(lua_State* L, lua_Debug*) {
    // The hook is meant for one use. If it stayed, it would run again at each instruction.
    restoreHook(L);
    luaL_where(L, 0); // "rooms/shelf:12: "
    luaL_traceback(L, L, nullptr, 0);
    Vm& vm = vmOf(L);
    std::string place = lua_tostring(L, -2);
    // Cuts at the last colon, so "rooms/shelf:12: " becomes "rooms/shelf:12".
    vm.grownAt = place.substr(0, place.rfind(':'));
    vm.grownTrace = lua_tostring(L, -1);
    lua_pop(L, 2);
}

// Handles an error outside protected calls, for example when memory runs out while arguments are pushed.
static int panic(lua_State* L) {
    const char* why = lua_tostring(L, -1);
    throw ScriptError("{0}", why ? why : "a script failed");
}

// lua_newstate already calls Binding::allocate with this, so the memory counters need their values
// before the body starts. Lua copies the extra space of the main thread to each new coroutine, so
// the Vm pointer stored there is available from those too.
Vm::Vm() {
    state = lua_newstate(Binding::allocate, this);
    if (!state) throw Error("there is no memory for another script machine");
    lua_atpanic(state, panic);
    // Collect a little garbage after each KB. By default Lua does eight times as much after 8 KB, all in one frame,
    // which is then late.
    lua_gc(state, LUA_GCINC, 0, 12, 10);
    *static_cast<Vm**>(lua_getextraspace(state)) = this;
    lua_State* L = state;
    lua_newtable(L); // Lua function or table -> reference number
    lua_createtable(L, 0, 1);
    // Weak keys, because this table must not keep a function or table alive. The registry slot
    // does that, as long as C++ needs it.
    lua_pushliteral(L, "k");
    lua_setfield(L, -2, "__mode");
    lua_setmetatable(L, -2);
    lua_rawsetp(L, LUA_REGISTRYINDEX, &identityKey);
    lua_newtable(L); // life -> userdata
    lua_createtable(L, 0, 1);
    // Weak values let Lua collect a userdata that no script refers to any more; push makes a new
    // one when needed.
    lua_pushliteral(L, "v");
    lua_setfield(L, -2, "__mode");
    lua_setmetatable(L, -2);
    lua_rawsetp(L, LUA_REGISTRYINDEX, &objectsKey);
    Binding::open(*this, L);
    lua_settop(L, 0);
}

// Destroys the C++ references first, so that their destructors no longer reach for this Vm.
// lua_close then runs finalizers, which can still call the game and create new references: late
// gathers those to C++ objects, and the second forget() ends those to Lua values. Closing twice
// does nothing, because state is null by then.
void Vm::close() {
    if (!state) return;
    auto forget = [this] {
        // Loops over a detached map, so code that destroy() runs cannot disturb the loop by
        // changing held.
        for (auto& [reference, object] : std::exchange(held, {}))
            if (object) object->destroy(); // becomes null for its owners
    };
    forget();
    {
        Running last(state, maxCallTime); // finalizers are script functions
        std::vector<LateReference> late;
        // Keeps the list of an outer close(), in case one VM is closed while another is closing.
        auto* outer = std::exchange(lateReferences, &late);
        lua_close(state);
        lateReferences = outer;
        for (auto& one : late) one.release();
    }
    forget(); // references that the finalizers have passed to C++
    state = running = nullptr;
    // Objects deleted above may have queued slots, which mean nothing without the state.
    dropped.clear();
}

static void needOpen(lua_State* state) {
    if (!state) throw Error("the script machine is closed");
}

// Only compiles; the script runs when the returned function is invoked. The @ tells Lua that the
// name is a file name, so messages begin with it and not with a quoted piece of the source.
Keep<Function> Vm::compile(std::string_view text, const std::string& chunkName) {
    needOpen(state);
    lua_State* L = running ? running : state;
    KeepTop top(L);
    // Accept only source text, because damaged bytecode could do anything.
    if (luaL_loadbufferx(L, text.data(), text.size(), ("@" + chunkName).c_str(), "t") != LUA_OK)
        throw ScriptError("{0}", lua_tostring(L, -1));
    return Keep<Function>(Binding::get(L, -1).function());
}
// A script that returns nothing gives None, and results after the first are dropped.
Value Vm::run(std::string_view text, const std::string& chunkName) {
    Value result;
    compile(text, chunkName)->invoke(nullptr, 0, &result, 1);
    return result;
}

// Raw access, so a metatable on the globals is not asked and a missing name gives None.
Value Vm::global(const std::string& name) {
    needOpen(state);
    KeepTop top(state);
    lua_pushglobaltable(state);
    lua_pushlstring(state, name.data(), name.size());
    lua_rawget(state, -2);
    return Binding::get(state, -1);
}

// Setting None removes the global.
void Vm::setGlobal(const std::string& name, const Value& value) {
    needOpen(state);
    KeepTop top(state);
    lua_pushglobaltable(state);
    lua_pushlstring(state, name.data(), name.size());
    Binding::push(state, value);
    lua_rawset(state, -3);
}
// Binding::get takes a registry slot for the table, which keeps it alive after KeepTop has removed
// it from the stack.
Keep<Table> Vm::newTable() {
    needOpen(state);
    KeepTop top(state);
    lua_newtable(state);
    return Keep<Table>(Binding::get(state, -1).table());
}

void Vm::tick() {
    if (!state) return;
    // If memory fell to 30 with a step of 10, a mark of 100 comes down to 40, so the next large
    // increase is noticed again.
    nextGrowth = std::min(nextGrowth, memory + growthStep()); // lower after garbage was collected
    std::vector<int> gone;
    {
        // The lock covers only the swap, so destructors on other threads do not wait for the Lua
        // work.
        std::lock_guard lock(droppedMutex);
        if (dropped.empty()) return;
        gone.swap(dropped);
    }
    for (int reference : gone) {
        // The entry must go before luaL_unref, after which Lua may hand out the same number again.
        auto found = held.find(reference);
        if (found != held.end() && !found->second) held.erase(found);
        // Forget the value's number, because another value may get the same one next.
        KeepTop top(state);
        lua_rawgetp(state, LUA_REGISTRYINDEX, &identityKey);
        lua_rawgeti(state, LUA_REGISTRYINDEX, reference);
        lua_pushvalue(state, -1);
        if (lua_rawget(state, -3) == LUA_TNUMBER && lua_tointeger(state, -1) == reference) {
            lua_pop(state, 1);
            lua_pushnil(state);
            lua_rawset(state, -3);
        }
        luaL_unref(state, LUA_REGISTRYINDEX, reference);
    }
}
// Lua reports whole KB and the remaining bytes separately: 3 and 100 give 3172.
size_t Vm::memoryInUse() const {
    return state ? size_t(lua_gc(state, LUA_GCCOUNT)) * 1024 + size_t(lua_gc(state, LUA_GCCOUNTB)) : 0;
}
// tick comes first, so that values which C++ has dropped are garbage in this collection and not
// just in the next.
void Vm::collect() {
    if (!state) return;
    tick();
    Running running(state, maxCallTime); // runs the scripts' finalizers
    lua_gc(state, LUA_GCCOLLECT);
}

}
