#pragma once

#include "engine/reflect/value.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <typeindex>
#include <unordered_map>

namespace engine {

struct Enumeration {
    std::string name; // "Hestan.GrabType"
    std::vector<std::pair<std::string, int64_t>> values;
    const int64_t* find(std::string_view value) const;
    std::string nameOf(int64_t value) const; // the number as text where it has no name
};

// How values of one C++ type are read, written and made, for all who know them only by name.
struct Type {
    enum class Kind : uint8_t {
        Flag,
        Whole,
        Number,
        Text,
        Vector2,
        Vector3,
        Vector4,
        Quaternion,
        Color,
        Enumeration,
        Any,
        Class,
        Object,
        Function,
        Table, // references
        List,
        Map,
        Record,
        Event // reached in place
    };
    Kind kind;
    size_t size;
    const std::type_info* info;
    Value (*read)(void* at);                    // a copy; lists, maps, records and events are read with `place`
    void (*write)(void* at, const Value& from); // throws an Error that says what it wants
    int (*fits)(const Value& from);             // 0 no, 1 after conversion, 2 as it is
    std::shared_ptr<void> (*make)();

    const Class* (*objectClass)() = nullptr; // of an object reference or a record
    struct ListAccess {
        const Type& (*element)();
        size_t (*length)(void* list);
        void* (*at)(void* list, size_t index); // none for lists of flags, which `get` and `set` serve
        Value (*get)(void* list, size_t index);
        void (*set)(void* list, size_t index, const Value& value);
        void (*insert)(void* list, size_t index, const Value& value);
        void (*erase)(void* list, size_t index);
        void (*clear)(void* list);
    };
    const ListAccess* list = nullptr;
    struct MapAccess {
        const Type& (*key)();
        const Type& (*element)();
        size_t (*length)(void* map);
        Value (*get)(void* map, const Value& key);
        void (*set)(void* map, const Value& key, const Value& value); // none erases
        std::vector<Value> (*keys)(void* map);
        void (*clear)(void* map);
    };
    const MapAccess* map = nullptr;
    struct EventAccess {
        size_t argumentCount;
        const Type* (*argument)(size_t index);
        void (*add)(void* event, Life* owner, const Keep<Function>& function, bool stored);
        void (*remove)(void* event, const Keep<Function>& function);
        void (*removeAll)(void* event);
        Value (*call)(void* event, const Value* arguments, size_t count);
        std::vector<Keep<Function>> (*stored)(void* event); // those wired in content
    };
    const EventAccess* event = nullptr;

    bool inPlace() const { return kind >= Kind::List; }
    std::string describe() const; // "whole number", "list of texts", "Hestan.Grabbable"
};

struct Field {
    std::string name;
    const Type* type = nullptr;
    ptrdiff_t offset = 0;        // from the object, where it has no accessors
    void* address = nullptr;     // of a static one
    void* (*locate)() = nullptr; // of a static one that each world has anew
    Value (*get)(void* self) = nullptr;
    void (*set)(void* self, const Value& value) = nullptr;
    bool isProperty = false, isStatic = false, canWrite = true;
    std::string column;                      // in a database, where it is not called by its name
    bool isKey = false, isAutomatic = false; // a primary key; one that the database assigns
    bool isStored = true;                    // copies of an object take it over; properties only where they say so

    void* at(void* self) const {
        if (isStatic) return locate ? locate() : address;
        return isProperty ? nullptr : static_cast<char*>(self) + offset;
    }
    // `owner` is who the place that this gives belongs to.
    Value read(void* self, Object* owner) const;
    void write(void* self, const Value& value) const;
};

struct Call {
    void* self = nullptr;
    Object* owner = nullptr;
    const Value* arguments = nullptr;
    size_t count = 0;
    Value results[6];
    size_t resultCount = 0;
    void give(Value value) {
        if (resultCount < std::size(results)) results[resultCount++] = std::move(value);
    }
};

struct Method {
    std::string name;
    std::vector<const Type*> parameters; // without those that only give results
    std::vector<Value> defaults;         // of the last parameters
    void (*invoke)(Call& call) = nullptr;
    bool isStatic = false, hasResult = false;
    const Type& (*result)() = nullptr;
    bool takesRest = false;           // the last parameter gathers all further arguments
    std::unique_ptr<Method> overload; // the next of the same name

    // Picks the overload by the number and kind of the arguments, fills in defaults, and calls it.
    void call(Call& call) const;
    size_t least() const { return parameters.size() - defaults.size() - takesRest; }
};

struct Class {
    std::string name; // as scripts and content say it: "Hestan.Grabbable"
    const std::type_info* info = nullptr;
    const Class* base = nullptr;
    size_t size = 0;
    bool isRecord = false, isComponent = false;
    uint32_t callbacks = 0;        // which engine callbacks a component overrides
    Object* (*create)() = nullptr; // none for abstract classes
    std::shared_ptr<void> (*makeRecord)() = nullptr;
    const Type* recordType = nullptr;
    std::vector<std::unique_ptr<Field>> fields; // in declaration order, without the base's
    std::vector<std::unique_ptr<Method>> methods;
    std::string table; // in a database, where it is not called by the short name
    std::unique_ptr<Method> constructor;
    std::vector<std::pair<std::string, Value>> constants;
    std::vector<const Class*> line;              // this class and its bases, the root first
    mutable std::vector<const void*> extensions; // what upper rooms keep for a class, by their own number

    bool isA(const Class& other) const {
        return line.size() >= other.line.size() && line[other.line.size() - 1] == &other;
    }
    std::string_view shortName() const;

    // Own members first, then those of the bases.
    const Field* field(std::string_view name) const;
    const Method* method(std::string_view name) const;
    std::vector<const Field*> allFields() const; // the bases' first

    // By full name, or by the short one where only one class bears it. None when there is none.
    static const Class* find(std::string_view name);
    static const Class* of(const std::type_info& info);
    static const Class& require(const std::type_info& info); // throws when it is not described
    static std::vector<const Class*> all();
    static std::vector<std::string> allNames(); // without describing them

private:
    friend struct Registration;
    friend class Registry;
    std::unordered_map<std::string_view, const Field*> fieldsByName;
    std::unordered_map<std::string_view, Method*> methodsByName;
    template <class, class> friend class Builder;
    friend class ClassEditor;
};

const Enumeration* enumerationOf(const std::type_info& info);
const Enumeration* findEnumeration(std::string_view name);
std::vector<const Enumeration*> allEnumerations();

template <class T> const Class& classOf() {
    static const Class& found = Class::require(typeid(T));
    return found;
}
// The class of the object itself, or the nearest described one when its own is not.
const Class& classOf(const Object& object);

// Anything described, by name. For object states, graph nodes, clip events and the like.
Value readMember(Object& object, std::string_view name);
void writeMember(Object& object, std::string_view name, const Value& value);
Value callMember(Object& object, std::string_view name, std::span<const Value> arguments = {});

// The names that are written most like this one, for messages: "SnapZone or SnapZones"; empty when none is near.
std::string nearestNames(std::string_view wanted, const std::vector<std::string>& names);

// --- hot fixes: a script's function in an operation's slot replaces its body

struct HotfixSlot {
    HotfixSlot(const std::type_info& owner, const char* operation);
    const std::type_info& owner;
    const char* operation;
    std::atomic<bool> isFilled{false}; // any thread may ask this, the rest is the main thread's
    Keep<Function> function;
    std::vector<const void*> asked; // whose fix runs: what it calls there is the operation itself
    HotfixSlot* next;
};
void setHotfix(const Class& type, std::string_view operation, Keep<Function> function); // throws where there is no slot
void clearHotfixes();
bool hotfixApplies(const HotfixSlot& slot,
                   const void* self = nullptr);         // on the main thread, its VM open, and not from within
std::vector<std::string> hotfixesOf(const Class& type); // the operations that can be replaced, sorted

}
