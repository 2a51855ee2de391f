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
    std::string nameOf(int64_t value) const; // the number as text if it has no name
};

// Describes how values of a C++ type are read, written and created, for code that knows the type only at run time.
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
        Table, // Object, Function and Table are references
        List,
        Map,
        Record,
        Event // these four are accessed in place
    };
    Kind kind;
    size_t size;
    const std::type_info* info;
    Value (*read)(void* at);                    // returns a copy; a null pointer for kinds that are accessed in place
    void (*write)(void* at, const Value& from); // throws an Error that names the expected type
    int (*fits)(const Value& from);             // 0: no; 1: after a conversion; 2: exactly
    std::shared_ptr<void> (*make)();

    const Class* (*objectClass)() = nullptr; // of an object reference or a record
    struct ListAccess {
        const Type& (*element)();
        size_t (*length)(void* list);
        void* (*at)(void* list, size_t index); // null for lists of flags: use `get` and `set`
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
        void (*set)(void* map, const Value& key, const Value& value); // None erases the entry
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
        std::vector<Keep<Function>> (*stored)(void* event); // the functions connected in content
    };
    const EventAccess* event = nullptr;

    bool inPlace() const { return kind >= Kind::List; }
    std::string describe() const; // "whole number", "list of texts", "Hestan.Grabbable"
};

struct Field {
    std::string name;
    const Type* type = nullptr;
    ptrdiff_t offset = 0;        // from the object's address; unused with accessors
    void* address = nullptr;     // of a static field
    void* (*locate)() = nullptr; // of a static field that each world has its own copy of
    Value (*get)(void* self) = nullptr;
    void (*set)(void* self, const Value& value) = nullptr;
    bool isProperty = false, isStatic = false, canWrite = true;
    std::string column;                      // the database column, if its name differs
    bool isKey = false, isAutomatic = false; // primary key; assigned by the database
    bool isStored = true; // included in copies of an object and in JSON; by default false for properties

    void* at(void* self) const {
        if (isStatic) return locate ? locate() : address;
        return isProperty ? nullptr : static_cast<char*>(self) + offset;
    }
    // `owner` is the object to which a returned `Place` belongs.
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
    std::vector<const Type*> parameters; // without output parameters
    std::vector<Value> defaults;         // of the last parameters
    void (*invoke)(Call& call) = nullptr;
    bool isStatic = false, hasResult = false;
    const Type& (*result)() = nullptr;
    bool takesRest = false;           // the last parameter receives all further arguments
    std::unique_ptr<Method> overload; // the next method of the same name

    // Selects the overload by the number and type of the arguments, adds default values, and calls it.
    void call(Call& call) const;
    size_t minArguments() const { return parameters.size() - defaults.size() - takesRest; }
};

struct Class {
    std::string name; // as scripts and content write it: "Hestan.Grabbable"
    const std::type_info* info = nullptr;
    const Class* base = nullptr;
    size_t size = 0;
    bool isRecord = false, isComponent = false;
    uint32_t callbacks = 0;        // bit mask of the engine callbacks that a component overrides
    Object* (*create)() = nullptr; // null for abstract classes
    std::shared_ptr<void> (*makeRecord)() = nullptr;
    const Type* recordType = nullptr;
    std::vector<std::unique_ptr<Field>> fields; // in the order of their description, without those of the base
    std::vector<std::unique_ptr<Method>> methods;
    std::string table; // the database table, if its name isn't the class's short name
    std::unique_ptr<Method> constructor;
    std::vector<std::pair<std::string, Value>> constants;
    std::vector<const Class*> lineage; // this class and its bases, the root first

    bool isA(const Class& other) const {
        return lineage.size() >= other.lineage.size() && lineage[other.lineage.size() - 1] == &other;
    }
    std::string_view shortName() const;

    // Search this class first, then its bases.
    const Field* field(std::string_view name) const;
    const Method* method(std::string_view name) const;
    std::vector<const Field*> allFields() const; // the bases' first

    // Finds a class by its full name, or by its short name if that is unique. Null if there is none.
    static const Class* find(std::string_view name);
    static const Class* of(const std::type_info& info);
    static const Class& require(const std::type_info& info); // throws when it is not described
    static std::vector<const Class*> all();
    static std::vector<std::string> allNames(); // faster than `all`, which describes every class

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
// The class of the object; `Object` if that class is not described.
const Class& classOf(const Object& object);

// Access to described members by name, for example from graph nodes and animations.
Value readMember(Object& object, std::string_view name);
Value callMember(Object& object, std::string_view name, std::span<const Value> arguments = {});

// Returns the most similar names for messages: "SnapZone or SnapZones". Empty if there are none.
std::string nearestNames(std::string_view wanted, const std::vector<std::string>& names);

// --- hot fixes: a script's function replaces the body of an operation

struct HotfixSlot {
    HotfixSlot(const std::type_info& owner, const char* operation);
    const std::type_info& owner;
    const char* operation;
    std::atomic<bool> isFilled{false}; // any thread may read this; the rest is for the main thread
    Keep<Function> function;
    // The objects whose hotfix is running. A hotfix that calls the operation itself reaches the original.
    std::vector<const void*> running;
    HotfixSlot* next;
};
// Throws if the operation can't be replaced.
void setHotfix(const Class& type, std::string_view operation, Keep<Function> function);
void clearHotfixes();
// Returns whether the hotfix replaces this call: only on the main thread, while the VM is open, and not when the hotfix
// itself makes the call.
bool hotfixApplies(const HotfixSlot& slot, const void* self = nullptr);
std::vector<std::string> hotfixesOf(const Class& type); // the operations that can be replaced, sorted

}
