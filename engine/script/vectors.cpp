/*
 * Gives Lua five small value types, each a VectorBox userdata with four floats and a kind that
 * picks the metatable. openVectors registers the metatables and fills the global engine table with
 * callable tables, so that a script's constructor call runs construct, then make, then pushVector.
 * Operators, field access and printing arrive as metamethods, which find the box with need or
 * vectorBox and push a fresh box for a vector result. Named functions come through reflection
 * instead: the DESCRIBE lists at the end supply them and openVectors copies them. Parts are stored
 * in the order x, y, z, w.
 */
#include "engine/reflect/help.h"
#include "engine/script/binding.h"

// engine.Vector2, Vector3, Vector4, Quaternion and Color in scripts. Scripts receive them as copies.
namespace engine {

using Kind = Value::Kind;

// The index is the distance from Vector2, so the enumerators must stay consecutive and in the
// order of this list: Vector3 gives 1 and Color 4. A kind outside these five would read beyond the
// array.
static const char* metatableOf(Kind kind) {
    static constexpr const char* names[] = {"engine.Vector2", "engine.Vector3", "engine.Vector4", "engine.Quaternion",
                                            "engine.Color"};
    return names[int(kind) - int(Kind::Vector2)];
}
static int partsOf(Kind kind) { return kind == Kind::Vector2 ? 2 : kind == Kind::Vector3 ? 3 : 4; }

// The metatables must already be registered by openVectors. They have no __gc, so Lua frees a
// VectorBox without running a destructor, and the box must not own anything.
void Binding::pushVector(lua_State* L, Kind kind, const Vector4& v) {
    auto* box = static_cast<VectorBox*>(lua_newuserdatauv(L, sizeof(VectorBox), 0));
    new (box) VectorBox{{Box::mark, Box::Kind::Vector}, kind, {v.x, v.y, v.z, v.w}};
    luaL_setmetatable(L, metatableOf(kind));
}

// Returns null for a value that is no vector, which lets the arithmetic tell numbers from vectors.
// Where only a vector will do, need throws instead.
static VectorBox* vectorBox(lua_State* L, int index) {
    Box* box = Binding::box(L, index);
    return box && box->kind == Box::Kind::Vector ? static_cast<VectorBox*>(box) : nullptr;
}
static VectorBox& need(lua_State* L, int index) {
    VectorBox* box = vectorBox(L, index);
    if (!box) wants("a vector", Binding::get(L, index));
    return *box;
}
static Vector4 four(const VectorBox& b) { return {b.v[0], b.v[1], b.v[2], b.v[3]}; }
static Vector3 three(const VectorBox& b) { return {b.v[0], b.v[1], b.v[2]}; }
// The box keeps w last, but the quaternion's constructor takes it first. Passing the parts in
// stored order would make x the real part.
static Quaternion turn(const VectorBox& b) { return {b.v[3], b.v[0], b.v[1], b.v[2]}; }
static int give(lua_State* L, const Quaternion& q) {
    return Binding::pushVector(L, Kind::Quaternion, {q.x, q.y, q.z, q.w}), 1;
}
static int give(lua_State* L, const Vector3& v) { return Binding::pushVector(L, Kind::Vector3, Vector4(v, 0)), 1; }

// Accepts exactly one letter, so "xy" or an empty name gives -1. The loop ends at partsOf, which
// hides the letters a kind lacks: "z" is part 2 of a Vector3 but -1 for a Vector2, and a Color
// answers to "r", not "x".
static int partIndex(Kind kind, const char* name) {
    if (!name || !name[0] || name[1]) return -1;
    const char* letters = kind == Kind::Color ? "rgba" : "xyzw";
    for (int i = 0; i < partsOf(kind); ++i)
        if (letters[i] == name[0]) return i;
    return -1;
}

static int index(lua_State* L) {
    VectorBox& box = need(L, 1);
    // The type is tested first because lua_tostring would also turn a number into text. A key such
    // as v[1] therefore ends in the error below.
    const char* name = lua_type(L, 2) == LUA_TSTRING ? lua_tostring(L, 2) : nullptr;
    int part = partIndex(box.valueKind, name);
    if (part >= 0) return lua_pushnumber(L, box.v[part]), 1;
    std::string_view wanted = name ? name : "";
    bool isTurn = box.valueKind == Kind::Quaternion;
    // This relies on zeros in the unused parts: a Vector2 of (3, 4) gives the root of 9 + 16 + 0 +
    // 0, which is 5.
    if (wanted == "length" && !isTurn) return lua_pushnumber(L, glm::length(four(box))), 1;
    if (wanted == "eulerAngles" && isTurn) return give(L, eulerAngles(turn(box)));
    if (wanted == "normalized") {
        if (isTurn) return give(L, normalized(turn(box)));
        // A vector of length 1e-5 or less becomes zero, because dividing by so small a length
        // would give huge or undefined parts.
        float size = glm::length(four(box));
        return Binding::pushVector(L, box.valueKind, size > 1e-5f ? four(box) / size : Vector4(0)), 1;
    }
    throw Error("{0} has no {1}", withArticle(metatableOf(box.valueKind)), name ? name : "such entry");
}

// Changes the userdata in place. After b = a in a script, both names share one box, so b.x = 1
// changes a too. Only the letters can be written; length, normalized and eulerAngles are computed
// in index and have no storage.
static int newIndex(lua_State* L) {
    VectorBox& box = need(L, 1);
    int part = partIndex(box.valueKind, lua_type(L, 2) == LUA_TSTRING ? lua_tostring(L, 2) : nullptr);
    if (part < 0) throw Error("{0} has no such part", withArticle(metatableOf(box.valueKind)));
    box.v[part] = float(numberFrom(Binding::get(L, 3)));
    return 0;
}

// Combines two vectors of one kind, or a vector and a number that stands for each part: 10 -
// Vector3(1, 2, 3) gives (9, 8, 7). Lua finds these metamethods through the operands, so at least
// one of them is a vector, and the result takes its kind.
template <class Operation> static int partwise(lua_State* L, Operation operation) {
    VectorBox *a = vectorBox(L, 1), *b = vectorBox(L, 2);
    if (a && b && a->valueKind != b->valueKind)
        throw Error("{0} and {1} cannot be combined", metatableOf(a->valueKind), metatableOf(b->valueKind));
    float x = a ? 0 : float(numberFrom(Binding::get(L, 1))), y = b ? 0 : float(numberFrom(Binding::get(L, 2)));
    Vector4 result(0);
    Kind kind = a ? a->valueKind : b->valueKind;
    // Stops at the kind's own parts, so that dividing two Vector2 does not compute 0 / 0 in the
    // unused ones.
    for (int i = 0; i < partsOf(kind); ++i) result[i] = operation(a ? a->v[i] : x, b ? b->v[i] : y);
    Binding::pushVector(L, kind, result);
    return 1;
}
static int add(lua_State* L) { return partwise(L, std::plus<float>()); }
static int subtract(lua_State* L) { return partwise(L, std::minus<float>()); }
static int divide(lua_State* L) { return partwise(L, std::divides<float>()); }
// Only a turn on the left is special: it combines with another turn or rotates a Vector3. The rest
// goes to partwise, so a turn times a number scales its parts, and a Vector3 times a turn is an
// error because the kinds differ.
static int multiply(lua_State* L) {
    VectorBox *a = vectorBox(L, 1), *b = vectorBox(L, 2);
    if (a && b && a->valueKind == Kind::Quaternion) {
        // Normalizing keeps rounding errors from growing over a long chain of products.
        if (b->valueKind == Kind::Quaternion) return give(L, normalized(turn(*a) * turn(*b)));
        if (b->valueKind == Kind::Vector3) return give(L, turn(*a) * three(*b));
    }
    return partwise(L, std::multiplies<float>());
}
static int negate(lua_State* L) { return Binding::pushVector(L, need(L, 1).valueKind, -four(need(L, 1))), 1; }
// Lets separate boxes with matching parts compare as equal. Different kinds give false, not the
// error that partwise throws. As table keys such boxes still count as different, because Lua does
// not use __eq there.
static int equal(lua_State* L) {
    VectorBox *a = vectorBox(L, 1), *b = vectorBox(L, 2);
    bool isTurn = a && a->valueKind == Kind::Quaternion;
    lua_pushboolean(L, a && b && a->valueKind == b->valueKind &&
                           (isTurn ? same(turn(*a), turn(*b)) : same(four(*a), four(*b))));
    return 1;
}

// Rebuilds a C++ type from the box, because format chooses the text by type.
static int name(lua_State* L) {
    VectorBox& box = need(L, 1);
    std::string text;
    if (box.valueKind == Kind::Vector2) text = format("{0}", Vector2(box.v[0], box.v[1]));
    else if (box.valueKind == Kind::Vector3) text = format("{0}", three(box));
    else if (box.valueKind == Kind::Color) text = format("{0}", Color{box.v[0], box.v[1], box.v[2], box.v[3]});
    else text = format("{0}", turn(box));
    lua_pushlstring(L, text.data(), text.size());
    return 1;
}

// Lua passes the called table as argument 1, so part i is argument i + 2. Missing or nil parts
// keep their defaults: Vector3(nil, 2) gives (0, 2, 0), Color(1, 0, 0) ends in 1, and Quaternion()
// is the turn that changes nothing. Surplus arguments are ignored.
static int make(lua_State* L, Kind kind) {
    Vector4 v(0, 0, 0, kind == Kind::Quaternion || kind == Kind::Color ? 1 : 0);
    for (int i = 0; i < partsOf(kind); ++i)
        if (!lua_isnoneornil(L, i + 2)) v[i] = float(numberFrom(Binding::get(L, i + 2)));
    Binding::pushVector(L, kind, v);
    return 1;
}
// A plain lua_CFunction carries no data, so each kind needs its own instance to tell make what to
// build.
template <Kind kind> static int construct(lua_State* L) { return make(L, kind); }

// Functions that scripts call by name: engine.Vector3.Distance(a, b).
struct VectorMaths {
    // The engine:: prefix is needed: a plain distance(a, b) would find this member and call itself
    // forever. The wrappers also give each name one signature, so that DESCRIBE can take its
    // address even where the engine has overloads, such as slerp for vectors and turns.
    static float distance(Vector3 a, Vector3 b) { return engine::distance(a, b); }
    static float angle(Vector3 a, Vector3 b) { return engine::angle(a, b); }
    static float dot(Vector3 a, Vector3 b) { return engine::dot(a, b); }
    static Vector3 cross(Vector3 a, Vector3 b) { return engine::cross(a, b); }
    static Vector3 lerp(Vector3 a, Vector3 b, float t) { return engine::lerp(a, b, t); }
    static Vector3 slerp(Vector3 a, Vector3 b, float t) { return engine::slerp(a, b, t); }
    static Vector3 moveTowards(Vector3 a, Vector3 b, float most) { return engine::moveTowards(a, b, most); }
    static Vector3 project(Vector3 a, Vector3 b) { return engine::project(a, b); }
    static Vector3 projectOnPlane(Vector3 a, Vector3 b) { return engine::projectOnPlane(a, b); }
    static float signedAngle(Vector3 a, Vector3 b, Vector3 axis) { return engine::signedAngle(a, b, axis); }
};
// Functions that scripts call by name: engine.Quaternion.Euler(x, y, z).
struct TurnMaths {
    static Quaternion euler(float x, float y, float z) { return engine::euler(x, y, z); }
    static Quaternion angleAxis(float degrees, Vector3 axis) { return engine::angleAxis(degrees, axis); }
    static Quaternion lookRotation(Vector3 forward, Vector3 up) { return engine::lookRotation(forward, up); }
    static Quaternion fromTo(Vector3 a, Vector3 b) { return engine::fromTo(a, b); }
    static Quaternion inverse(Quaternion q) { return engine::inverse(q); }
    static Quaternion slerp(Quaternion a, Quaternion b, float t) { return engine::slerp(a, b, t); }
    static Quaternion rotateTowards(Quaternion a, Quaternion b, float most) {
        return engine::rotateTowards(a, b, most);
    }
    static float angle(Quaternion a, Quaternion b) { return engine::angle(a, b); }
};

// Registers the metatables first, then adds the callable tables to the global engine, which must
// exist by now. Each pass of either outer loop leaves the stack as high as it found it.
void Binding::openVectors(lua_State* L) {
    for (Kind kind : {Kind::Vector2, Kind::Vector3, Kind::Vector4, Kind::Quaternion, Kind::Color}) {
        luaL_newmetatable(L, metatableOf(kind));
        for (auto [event, function] :
             std::initializer_list<std::pair<const char*, lua_CFunction>>{{"__index", guard<index>},
                                                                          {"__newindex", guard<newIndex>},
                                                                          {"__add", guard<add>},
                                                                          {"__sub", guard<subtract>},
                                                                          {"__mul", guard<multiply>},
                                                                          {"__div", guard<divide>},
                                                                          {"__unm", guard<negate>},
                                                                          {"__eq", guard<equal>},
                                                                          {"__tostring", guard<name>}}) {
            lua_pushcfunction(L, function);
            lua_setfield(L, -2, event);
        }
        // With this, getmetatable returns false for a vector, so a script does not get the
        // metatable that vectors of one kind share.
        lua_pushboolean(L, 0);
        lua_setfield(L, -2, "__metatable");
        lua_pop(L, 1);
    }
    // The constructors are in the namespace, like classes. Their functions come from `VectorMaths` and `TurnMaths`.
    lua_getglobal(L, "engine");
    static constexpr std::pair<Kind, lua_CFunction> makers[] = {{Kind::Vector2, guard<construct<Kind::Vector2>>},
                                                                {Kind::Vector3, guard<construct<Kind::Vector3>>},
                                                                {Kind::Vector4, guard<construct<Kind::Vector4>>},
                                                                {Kind::Quaternion, guard<construct<Kind::Quaternion>>},
                                                                {Kind::Color, guard<construct<Kind::Color>>}};
    for (auto [kind, maker] : makers) {
        lua_newtable(L);
        if (const Class* maths = kind == Kind::Vector3      ? &classOf<VectorMaths>()
                                 : kind == Kind::Quaternion ? &classOf<TurnMaths>()
                                                            : nullptr)
            for (auto& method : maths->methods) {
                pushClass(L, *maths);
                lua_getfield(L, -1, method->name.c_str());
                // The stack holds the new table, the class and the function, so -3 is the new
                // table.
                lua_setfield(L, -3, method->name.c_str());
                lua_pop(L, 1);
            }
        // A table can be called only through __call in its metatable. This makes engine.Vector3(1,
        // 2, 3) work next to engine.Vector3.Dot(a, b).
        lua_createtable(L, 0, 1);
        lua_pushcfunction(L, maker);
        lua_setfield(L, -2, "__call");
        lua_setmetatable(L, -2);
        lua_setfield(L, -2, metatableOf(kind) + 7); // without "engine."
    }
    lua_pop(L, 1);
}

}

using namespace engine;
// Scripts use the quoted names, so changing one breaks them, while the C++ names can change
// freely.
DESCRIBE(engine::VectorMaths, engine::Record) {
    method<&Self::distance>("Distance");
    method<&Self::angle>("Angle");
    method<&Self::dot>("Dot");
    method<&Self::cross>("Cross");
    method<&Self::lerp>("Lerp");
    method<&Self::slerp>("Slerp");
    method<&Self::moveTowards>("MoveTowards");
    method<&Self::project>("Project");
    method<&Self::projectOnPlane>("ProjectOnPlane");
    method<&Self::signedAngle>("SignedAngle");
}
// Slerp and Angle exist for vectors too. The table on which a script calls them decides which one
// runs.
DESCRIBE(engine::TurnMaths, engine::Record) {
    method<&Self::euler>("Euler");
    method<&Self::angleAxis>("AngleAxis");
    // The default fills the last parameter, so LookRotation(forward) takes (0, 1, 0) as up.
    method<&Self::lookRotation>("LookRotation").defaults(Vector3(0, 1, 0));
    method<&Self::fromTo>("FromToRotation");
    method<&Self::inverse>("Inverse");
    method<&Self::slerp>("Slerp");
    method<&Self::rotateTowards>("RotateTowards");
    method<&Self::angle>("Angle");
}
