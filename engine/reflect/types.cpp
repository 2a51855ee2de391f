/*
 * Converts the loosely typed values of scripts into C++ ones, and throws an Error that says what
 * was wanted and what came instead. The templates in types.h do the part that depends on the C++
 * type and leave ranges, names, vectors, classes and tables to the functions here. Lists, maps and
 * records are filled through the access functions and fields that their `Type` holds, so one loop
 * serves different element types, and nested values come back here through `TypeOf`. The core
 * types described at the end are converted by the same route.
 */
#include "engine/reflect/types.h"

#include "engine/core/surface.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/help.h"

#include <charconv>
#include <cmath>

namespace engine {

// Doesn't return, so callers go on after a check without an else. A text that begins with "a "
// goes to `withArticle` without those two characters, so a caller can put "a " before a class name
// whatever its first letter; others, such as "true or false", are shown as they are.
void wants(std::string_view wanted, const Value& got) {
    bool hasArticle = wanted.starts_with("a "); // of the name of a class, for example
    throw Error("wants {0}, got {1}", hasArticle ? withArticle(wanted.substr(2)) : std::string(wanted), got.describe());
}

std::string classNameOr(const std::type_info& info) {
    const Class* known = Class::of(info);
    return known ? known->name : replaceAll(typeName(info), "::", ".");
}

// Accepts 3 and 3.0 but not 3.5, and both limits are included. Callers cast the result to a
// narrower type, so this check is what keeps 300 from wrapping to 44 in a uint8_t.
int64_t wholeWithin(const Value& from, int64_t min, int64_t max) {
    if (from.kind() == Value::Kind::Number) {
        double number = from.number();
        // NaN fails the first test, as it equals nothing, and the infinities fail the second. The
        // bound lies a little below 2^63, about 9.22e18, so the conversion to int64_t can't
        // overflow.
        if (number != std::floor(number) || std::abs(number) > 9.2e18) wants("a whole number", from);
    } else if (from.kind() != Value::Kind::Whole) {
        wants("a whole number", from);
    }
    int64_t whole = from.whole();
    if (min == 0 && max == UINT32_MAX)
        min = INT32_MIN; // masks may be negative: -1 is all layers, ~(1 << 8) all but one
    if (whole < min || whole > max) throw Error("wants a whole number from {0} to {1}, got {2}", min, max, whole);
    return whole;
}

// Refuses numbers that the enumeration doesn't have, because operations use them as indices. Flags can be combined.
int64_t enumerationFrom(const Value& from, const std::type_info& info) {
    const Enumeration* names = enumerationOf(info);
    if (!from.isNumber()) { // a misspelt Hestan.Side.Upp is nil
        if (auto value = names && from.kind() == Value::Kind::Text ? names->find(from.text()) : nullptr) return *value;
        std::string known;
        if (names && names->values.size() <= 12)
            for (auto& [name, number] : names->values) known += (known.empty() ? " (" : ", ") + name;
        wants("a value of " + (names ? names->name : typeName(info)) + (known.empty() ? "" : known + ")"), from);
    }
    if (!names) return wholeWithin(from, INT32_MIN, UINT32_MAX);
    // Values 0, 1, 2 give size 3 and max 2, so they aren't flags and the range is 0 to 2. Values
    // 1, 2, 4 give size 3 and max 4, so they count as flags; `all` becomes 7, and the range 0 to 7
    // admits each combination. Negative values lower `min` but stay out of `all`, because their
    // sign bits would spoil the mask.
    int64_t min = 0, max = 0, all = 0;
    for (auto& [name, number] : names->values)
        min = std::min(min, number), max = std::max(max, number), all |= std::max<int64_t>(number, 0);
    bool areFlags = int64_t(names->values.size()) <= max; // there are gaps between the numbers
    return wholeWithin(from, min, areFlags ? std::max(max, all) : max);
}

double numberFrom(const Value& from) {
    if (!from.isNumber()) wants("a number", from);
    return from.number();
}

// Also accepts other types of vectors, and tables {x=, y=, …} or {1, 2, …}.
Vector4 vectorFrom(const Value& from, Value::Kind kind, int parts) {
    if (from.kind() == kind) return from.vector();
    auto isVector = [](Value::Kind k) { return k >= Value::Kind::Vector2 && k <= Value::Kind::Vector4; };
    if (isVector(kind) && isVector(from.kind())) return from.vector();
    if (Table* table = from.table()) {
        static constexpr const char* names[2][4] = {{"x", "y", "z", "w"}, {"r", "g", "b", "a"}};
        // Parts that the table leaves out keep these defaults: the alpha of a colour and the w of
        // a rotation are 1, the rest 0. So {1, 0.5, 0} as a colour has alpha 1.
        Vector4 result(0, 0, 0, kind == Value::Kind::Color || kind == Value::Kind::Quaternion ? 1 : 0);
        bool any = false;
        for (int i = 0; i < parts; ++i) {
            Value part = table->get(Value(names[kind == Value::Kind::Color][i]));
            // The name is tried before the position, so a table may mix both: {5, y=2} gives x=5
            // and y=2.
            if (part.isNone()) part = table->get(Value(i + 1));
            if (part.isNone()) continue;
            result[i] = float(numberFrom(part));
            any = true;
        }
        if (any) return result;
    }
    wants(kind == Value::Kind::Quaternion ? "a rotation" : kind == Value::Kind::Color ? "a colour" : "a vector", from);
}

// Compares the `type_info` objects, not the addresses of the `Type`s. A mismatch isn't an error
// here: callers take null as the sign to try a table or another form.
void* placeFrom(const Value& from, const Type& type) {
    Place* place = from.place();
    return place && *place->type.info == *type.info ? place->at() : nullptr;
}

// Nil becomes a null pointer; `passObject`, which can't take null, tests for it itself. An object
// of a derived class passes, and this check is what makes the `static_cast` in
// `TypeOfReference::find` valid.
Object* objectFrom(const Value& from, const Class& wanted) {
    if (from.isNone()) return nullptr;
    if (from.kind() != Value::Kind::Object || !classOf(*from.object()).isA(wanted)) wants("a " + wanted.name, from);
    return from.object();
}
// Follows the scale of the `fits` functions: 2 for a value of the wanted kind, 1 for one that can
// be converted, such as nil to a null pointer, and 0 for one that can't.
int fitsObject(const Value& from, const Class& wanted) {
    if (from.isNone()) return 1;
    return from.kind() == Value::Kind::Object && classOf(*from.object()).isA(wanted) ? 2 : 0;
}
Value placeOf(const Type& type, std::shared_ptr<void> box) {
    return Value(Keep<Place>(new Place(type, std::move(box))));
}

// Rounds to 15 digits, so that a label that a script sets to 100 * 1.1 shows 110 and not 110.00000000000001.
static std::string shownNumber(double value) {
    // Precision 14 in scientific form means one digit before the point and 14 after it.
    // 110.00000000000001 becomes 1.10000000000000e+02, which reads back as 110.
    char digits[32];
    char* end = std::to_chars(digits, digits + sizeof digits, value, std::chars_format::scientific, 14).ptr;
    std::from_chars(digits, end, value);
    return numberText(value);
}

std::string TypeOf<std::string>::from(const Value& v) {
    if (v.isNone()) return {};
    // Must come before the general number branch: a double holds whole numbers exactly only up to
    // 2^53, and `shownNumber` would round longer ones to 15 digits.
    if (v.kind() == Value::Kind::Whole) return std::to_string(v.whole());
    if (v.isNumber()) return shownNumber(v.number());
    if (v.kind() != Value::Kind::Text) wants("a text", v);
    return v.text();
}

const Type& TypeOf<std::string>::type() {
    static const Type type{Type::Kind::Text,
                           sizeof(std::string),
                           &typeid(std::string),
                           readAs<std::string>,
                           [](void* at, const Value& v) { *static_cast<std::string*>(at) = from(v); },
                           fits,
                           makeOne<std::string>};
    return type;
}
const Type& TypeOf<Value>::type() {
    static const Type type{Type::Kind::Any, sizeof(Value), &typeid(Value), readAs<Value>, write, fits, makeOne<Value>};
    return type;
}
const Type& TypeOf<Rest>::type() {
    static const Type type{
        Type::Kind::Any, sizeof(Rest), &typeid(Rest), nullptr, nullptr, [](const Value&) { return 1; }, nullptr};
    return type;
}
const Class* TypeOf<const Class*>::from(const Value& v) {
    if (v.isNone()) return nullptr;
    const Class* found = v.kind() == Value::Kind::Text ? Class::find(v.text()) : v.type();
    // Similar names are sought just for a name that wasn't found. Other values that are no class
    // get the plain message below.
    std::string near = found || v.text().empty() ? "" : nearestNames(v.text(), Class::allNames());
    if (!near.empty()) throw Error("there is no class {0}, but {1}", v.text(), near);
    if (!found) wants("a class", v);
    return found;
}

const Type& TypeOf<const Class*>::type() {
    static const Type type{Type::Kind::Class,
                           sizeof(const Class*),
                           &typeid(const Class*),
                           [](void* at) {
                               auto held = *static_cast<const Class**>(at);
                               return held ? Value(*held) : Value();
                           },
                           [](void* at, const Value& v) { *static_cast<const Class**>(at) = from(v); },
                           [](const Value& v) {
                               return v.type() ? 2 : v.kind() == Value::Kind::Text || v.isNone() ? 1 : 0;
                           },
                           makeOne<const Class*>};
    return type;
}

void writeList(const Type& type, void* list, const Value& from) {
    // Clears before it reads, so `from` must not be the same list; `TypeOf<std::vector<T>>::write`
    // deals with lists of the same type before it calls this. Nil leaves the list empty, and after
    // an error it holds the entries before the one that failed.
    type.list->clear(list);
    auto put = [&](size_t index, const Value& value) {
        try {
            type.list->insert(list, index, value);
        } catch (const Error& error) {
            // Counts from 1, as the table does. Lists within lists add a position each: "entry 2:
            // entry 1: wants a number, got …".
            throw Error("entry {0}: {1}", index + 1, error.what());
        }
    };
    if (from.isNone()) return;
    if (Table* table = from.table()) {
        size_t count = table->length();
        for (size_t i = 0; i < count; ++i) put(i, table->get(Value(i + 1)));
    } else if (Place* place = from.place(); place && place->type.list) { // another kind of list
        size_t count = place->type.list->length(place->at());
        for (size_t i = 0; i < count; ++i) put(i, place->type.list->get(place->at(), i));
    } else {
        wants("a " + type.describe(), from);
    }
}

void writeMap(const Type& type, void* map, const Value& from) {
    // As with lists, the old contents go first and nil means empty. `set` converts each key and
    // value and throws on one of the wrong type.
    type.map->clear(map);
    if (from.isNone()) return;
    Table* table = from.table();
    if (!table) wants("a " + type.describe(), from);
    for (auto& [key, value] : table->pairs()) type.map->set(map, key, value);
}

// Changes just the fields that the table names: {width=2} written to a Rect keeps x, y and height.
// An unknown key throws, but fields written before it keep their new values.
void writeRecordFields(const Type& type, void* record, const Value& from) {
    Table* table = from.table();
    const Class& known = *type.objectClass();
    if (!table) wants("a " + known.name, from);
    for (auto& [key, value] : table->pairs()) {
        const Field* field = known.field(key.text());
        if (!field)
            throw Error("{0} has no field {1}", known.name,
                        key.kind() == Value::Kind::Text ? key.text() : key.describe());
        field->write(record, value);
    }
}

// Gives the words for error messages without an article, and calls itself for elements: a vector
// of vectors of float is a "list of list of number".
std::string Type::describe() const {
    switch (kind) {
    case Kind::Flag: return "flag";
    case Kind::Whole: return "whole number";
    case Kind::Number: return "number";
    case Kind::Text: return "text";
    case Kind::Vector2:
    case Kind::Vector3:
    case Kind::Vector4: return "vector";
    case Kind::Quaternion: return "rotation";
    case Kind::Color: return "colour";
    case Kind::Any: return "value";
    case Kind::Class: return "class";
    case Kind::Function: return "function";
    case Kind::Table: return "table";
    case Kind::Enumeration: return enumerationOf(*info) ? enumerationOf(*info)->name : "enumeration";
    case Kind::Object:
    case Kind::Record: return objectClass && objectClass() ? objectClass()->name : "object";
    case Kind::List: return "list of " + list->element().describe();
    case Kind::Map: return "map of " + map->element().describe();
    case Kind::Event: return "event";
    }
    return {};
}

}

// Descriptions of the types in engine/core.
using namespace engine;
DESCRIBE(engine::Surface, engine::Asset) {}
DESCRIBE(engine::Keyframe, engine::Record) {
    constructor<>();
    constructor<float, float>();
    constructor<float, float, float, float>();
    FIELDS(time, value, inTangent, outTangent);
}
// The second constructor takes its list through `TypeOf<std::vector<Keyframe>>`, so plain tables
// will do: in {{time=0, value=0}, {time=1, value=1}} each inner table becomes a Keyframe through
// `writeRecordFields`.
DESCRIBE(engine::Curve, engine::Record) {
    constructor<>();
    constructor<std::vector<Keyframe>>();
    FIELDS(keys);
    METHODS(evaluate, addKey, endTime, linear, easeInOut, constant);
}
DESCRIBE(engine::GradientKey, engine::Record) { FIELDS(time, color); }
DESCRIBE(engine::Gradient, engine::Record) {
    constructor<>();
    FIELDS(keys);
    METHODS(evaluate);
}
DESCRIBE(engine::Rect, engine::Record) {
    constructor<>();
    constructor<float, float, float, float>();
    FIELDS(x, y, width, height);
}
DESCRIBE(engine::Bounds, engine::Record) {
    constructor<>();
    constructor<Vector3, Vector3>();
    FIELDS(center, extents);
    METHODS(contains);
}
DESCRIBE(engine::Ray, engine::Record) {
    constructor<>();
    constructor<Vector3, Vector3>();
    FIELDS(origin, direction);
    METHODS(at);
}
