#pragma once

#include "engine/core/object.h"

#include <memory>
#include <string>
#include <vector>

namespace engine {

struct Type;
struct Class;
class Function;
class Table;
class Place;

// A value of any type that scripts, content and components exchange.
class Value {
public:
    enum class Kind : uint8_t {
        None,
        Flag,
        Whole,
        Number,
        Vector2,
        Vector3,
        Vector4,
        Quaternion,
        Color,
        Class,
        Text,
        Object,   // a scene object, a component, an asset
        Function, // of a script, or native
        Table,    // of a script
        Place,    // a reference to a list, map, record or event, or a copy that this value owns
    };

    Value() {}
    Value(std::nullptr_t) {}
    template <class Flag>
    requires std::is_same_v<Flag, bool> // prevents conversions from pointers
    Value(Flag flag) : kind_(Kind::Flag) {
        data.whole = flag;
    }
    template <class Integer>
    requires(std::is_integral_v<Integer> && !std::is_same_v<Integer, bool>) Value(Integer whole) : kind_(Kind::Whole) {
        data.whole = int64_t(whole);
    }
    Value(double number) : kind_(Kind::Number) { data.number = number; }
    Value(float number) : Value(double(number)) {}
    Value(const char* text) : Value(std::string(text)) {}
    Value(std::string_view text) : Value(std::string(text)) {}
    Value(std::string text) : kind_(Kind::Text) { new (&data.text) std::string(std::move(text)); }
    Value(const Vector2& v) : Value(Kind::Vector2, v.x, v.y, 0, 0) {}
    Value(const Vector3& v) : Value(Kind::Vector3, v.x, v.y, v.z, 0) {}
    Value(const Vector4& v) : Value(Kind::Vector4, v.x, v.y, v.z, v.w) {}
    Value(const Quaternion& q) : Value(Kind::Quaternion, q.x, q.y, q.z, q.w) {}
    Value(const Color& c) : Value(Kind::Color, c.r, c.g, c.b, c.a) {}
    Value(const engine::Class& type) : kind_(Kind::Class) { data.type = &type; }
    Value(engine::Object* object); // null becomes None
    template <class T>
    requires std::is_base_of_v<engine::Object, T> Value(T* object) : Value(static_cast<engine::Object*>(object)) {}
    template <class T>
    requires std::is_base_of_v<engine::Object, T> Value(T& object) : Value(static_cast<engine::Object*>(&object)) {}
    template <class T> Value(const Ref<T>& object) : Value(object.get()) {}
    template <class T> Value(const Keep<T>& object) : Value(object.get()) {}

    Value(const Value& other) { copy(other); }
    Value(Value&& other) noexcept { take(other); }
    Value& operator=(const Value& other) {
        if (this != &other) {
            clear();
            copy(other);
        }
        return *this;
    }

    Value& operator=(Value&& other) noexcept {
        if (this != &other) {
            clear();
            take(other);
        }
        return *this;
    }
    ~Value() {
        if (kind_ >= Kind::Text) clear();
    }

    Kind kind() const { return kind_; }
    bool isNone() const { return kind_ == Kind::None || (kind_ >= Kind::Object && !object()); }
    explicit operator bool() const { return !isNone(); }

    // The content. For a value of another kind, these functions return a default value.
    bool flag() const { return kind_ == Kind::Flag && data.whole; }
    bool isNumber() const { return kind_ == Kind::Whole || kind_ == Kind::Number; }
    double number() const {
        return kind_ == Kind::Whole ? double(data.whole) : kind_ == Kind::Number ? data.number : 0;
    }
    int64_t whole() const;
    const std::string& text() const;
    Vector4 vector() const { return kind_ >= Kind::Vector2 && kind_ <= Kind::Color ? data.vector.get() : Vector4(0); }
    engine::Object* object() const {
        return kind_ >= Kind::Object && data.object.life->object.load(std::memory_order_relaxed) ? data.object.target
                                                                                                 : nullptr;
    }
    template <class T> T* as() const { return dynamic_cast<T*>(object()); }
    engine::Function* function() const;
    engine::Table* table() const;
    engine::Place* place() const;
    const engine::Class* type() const { return kind_ == Kind::Class ? data.type : nullptr; }

    bool operator==(const Value& other) const; // integers equal floating-point numbers of the same value
    std::string describe() const;              // for messages: "the text \"abc\"", "a Hestan.Grabbable"

private:
    struct Floats {
        float x, y, z, w;
        Vector4 get() const { return {x, y, z, w}; }
    };
    struct Held {
        engine::Object* target;
        Life* life;
        bool isCounted;
    };
    union Data {
        Data() {}
        ~Data() {}
        int64_t whole;
        double number;
        Floats vector;
        const engine::Class* type;
        std::string text;
        Held object;
    };
    Value(Kind kind, float x, float y, float z, float w) : kind_(kind) { data.vector = {x, y, z, w}; }
    void copy(const Value& other);
    void take(Value& other) noexcept;
    void clear() noexcept;

    Data data;
    Kind kind_ = Kind::None;
};

// A script's function, or a native one that scripts can call. References to it become null when its VM closes.
class Function : public Counted {
public:
    // Returns the number of results and stores up to `wanted` of them. Throws if the function fails.
    virtual size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) = 0;

    // Returns the function as a coroutine: each call continues it and returns whether it still runs, and what it waits
    // for.
    virtual Keep<Function> coroutine() { return this; }

    template <class... Arguments> Value call(const Arguments&... arguments) {
        const Value list[sizeof...(Arguments) + 1] = {Value(arguments)...};
        Value result;
        invoke(list, sizeof...(Arguments), &result, 1);
        return result;
    }
};

// A script's table, such as the one that belongs to a prop. References to it become null when its VM closes.
class Table : public Counted {
public:
    virtual Value get(const Value& key) = 0;
    virtual void set(const Value& key, const Value& value) = 0;
    virtual size_t length() = 0;
    virtual std::vector<std::pair<Value, Value>> pairs() = 0;

    // Calls the table's function of this name with the table as its first argument. Returns None if there is no such
    // function.
    template <class... Arguments> Value call(std::string_view name, const Arguments&... arguments) {
        Value function = get(Value(name));
        return function.function() ? function.function()->call(Value(this), arguments...) : Value();
    }
    bool has(std::string_view name) { return !get(Value(name)).isNone(); }
};

// A reference to a value that scripts change in place: a list of a component, a record's field, an event.
class Place : public Counted {
public:
    // Refers to a part of an object and doesn't keep that object alive.
    Place(const Type& type, void* at, engine::Object* owner) : type(type), address(at), owner(owner), hasOwner(owner) {}
    // Owns a copy.
    Place(const Type& type, std::shared_ptr<void> box) : type(type), address(box.get()), box(std::move(box)) {}
    // Refers to a field of a record or an entry of a list. Each access computes its address, because the record or list
    // may move.
    static Keep<Place> field(const Type& type, Keep<Place> whole, ptrdiff_t offset);
    static Keep<Place> entry(const Type& type, Keep<Place> list, size_t index);

    const Type& type;
    void* at(); // throws if the value no longer exists

private:
    static constexpr size_t noIndex = size_t(-1);
    void* address;
    std::shared_ptr<void> box;
    Ref<engine::Object> owner;
    bool hasOwner = false;
    Keep<Place> whole;
    ptrdiff_t offset = 0;
    size_t index = noIndex;
};

// The last parameter of an operation with a variable number of arguments.
struct Rest : std::vector<Value> {
    using std::vector<Value>::vector;
};

}
