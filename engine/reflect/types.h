/*
 * Ties C++ types to their conversions from and to `Value` through specialisations of `TypeOf`. The
 * `Type` that `type()` returns holds these conversions as plain function pointers, so code that
 * doesn't know the C++ type can use them too. For calls, `Passed` converts an argument and holds
 * it while a C++ function runs, `toValue` converts results, `ScriptCall` lets C++ call a script's
 * function, and `NativeFunction` does the reverse. Lists, maps, records and events first look for
 * a `Place` of their own type, which they copy directly, and otherwise take a table or a function.
 * Nested types work because each conversion calls the `TypeOf` of its elements.
 */
#pragma once

#include "engine/core/event.h"
#include "engine/reflect/class.h"

// Conversions between C++ types and `Value`. To make another type available to scripts, specialise `TypeOf` for it.
namespace engine {

// Declared ahead of the specialisations, because the general definition, for records, comes after
// them. A type that matches no specialisation ends there, and a `static_assert` refuses it if it
// isn't a class.
template <class T> struct TypeOf;
// Drops const and references, so `const std::string&` and `std::string` share one `Type`.
template <class T> const Type& typeOf() { return TypeOf<std::remove_cvref_t<T>>::type(); }

[[noreturn]] void wants(std::string_view wanted, const Value& got);
int64_t wholeWithin(const Value& from, int64_t min, int64_t max);
// Accepts a name or a number; throws if the enumeration has no such value.
int64_t enumerationFrom(const Value& from, const std::type_info& info);
double numberFrom(const Value& from);
Vector4 vectorFrom(const Value& from, Value::Kind kind, int parts);
void* placeFrom(const Value& from, const Type& type); // null unless `from` is a `Place` of this type
Object* objectFrom(const Value& from, const Class& wanted);
int fitsObject(const Value& from, const Class& wanted);
Value placeOf(const Type& type, std::shared_ptr<void> box);
std::string classNameOr(const std::type_info& info);

// The shared pointer remembers the deleter of T, so the box can be destroyed as void. T needs a
// default constructor.
template <class T> std::shared_ptr<void> makeOne() { return std::make_shared<T>(); }

template <class T> Value readAs(void* at) { return Value(*static_cast<T*>(at)); }

template <class T>
requires std::is_arithmetic_v<T>
struct TypeOf<T> {
    static constexpr bool flag = std::is_same_v<T, bool>, whole = std::is_integral_v<T> && !flag;
    static T from(const Value& v) {
        if constexpr (flag) {
            if (v.kind() != Value::Kind::Flag) wants("true or false", v);
            return v.flag();
        } else if constexpr (whole) {
            // Eight-byte types can't use the general branch: the largest uint64_t becomes -1 as an
            // int64_t, and a range from 0 to -1 would refuse each number. The limits of uint32_t
            // are the pair that `wholeWithin` treats as a mask, so -1 arrives as 0xFFFFFFFF.
            if constexpr (sizeof(T) == 8) return T(wholeWithin(v, INT64_MIN, INT64_MAX));
            else
                return T(
                    wholeWithin(v, int64_t(std::numeric_limits<T>::min()), int64_t(std::numeric_limits<T>::max())));
        } else {
            return T(numberFrom(v));
        }
    }
    static void write(void* at, const Value& v) { *static_cast<T*>(at) = from(v); }
    static int fits(const Value& v) {
        if (flag) return v.kind() == Value::Kind::Flag ? 2 : 0;
        if (v.kind() == (whole ? Value::Kind::Whole : Value::Kind::Number)) return 2;
        // A whole parameter takes 3.0 with score 1 and refuses 3.5; a float parameter takes the
        // whole number 3 with 1. The range isn't looked at: a whole 300 scores 2 for a uint8_t,
        // and `from` throws on it.
        return v.isNumber() && (!whole || v.number() == double(v.whole())) ? 1 : 0;
    }
    // One object for each T, built on the first call and kept until the program ends, so callers
    // may hold on to the reference. The other `type()` functions work in the same way.
    static const Type& type() {
        static const Type type{flag    ? Type::Kind::Flag
                               : whole ? Type::Kind::Whole
                                       : Type::Kind::Number,
                               sizeof(T),
                               &typeid(T),
                               readAs<T>,
                               write,
                               fits,
                               makeOne<T>};
        return type;
    }
};

template <class T>
requires std::is_enum_v<T>
struct TypeOf<T> {
    static T from(const Value& v) { return T(enumerationFrom(v, typeid(T))); }
    // Scripts receive the number, not the name; `from` accepts either for a described enumeration.
    static Value read(void* at) { return Value(int64_t(*static_cast<T*>(at))); }
    static void write(void* at, const Value& v) { *static_cast<T*>(at) = from(v); }
    static int fits(const Value& v) {
        // Judges by the kind alone: a misspelt name still scores 1, and `enumerationFrom` throws
        // on it later.
        return v.kind() == Value::Kind::Whole ? 2 : v.isNumber() || !v.text().empty() ? 1 : 0;
    }
    static const Type& type() {
        static const Type type{Type::Kind::Enumeration, sizeof(T), &typeid(T), read, write, fits, makeOne<T>};
        return type;
    }
};

template <> struct TypeOf<std::string> {
    static std::string from(const Value& v);
    static int fits(const Value& v) { return v.kind() == Value::Kind::Text ? 2 : v.isNone() || v.isNumber() ? 1 : 0; }
    static const Type& type();
};
// `from` returns a std::string for these two as well, since a view or a pointer owns no
// characters. Whoever calls it must keep the string while the view is in use, as `Passed` does.
template <> struct TypeOf<std::string_view> : TypeOf<std::string> {};
template <> struct TypeOf<const char*> : TypeOf<std::string> {};

template <class T, Type::Kind kind, Value::Kind valueKind, int parts> struct TypeOfVector {
    static T from(const Value& v) {
        Vector4 four = vectorFrom(v, valueKind, parts);
        // `vectorFrom` delivers x, y, z, w in this order, but the constructor of Quaternion wants
        // w first, hence a branch of its own. A script's {0, 0, 0, 1} becomes T(1, 0, 0, 0), the
        // identity.
        if constexpr (parts == 2) return T(four.x, four.y);
        else if constexpr (parts == 3) return T(four.x, four.y, four.z);
        else if constexpr (valueKind == Value::Kind::Quaternion) return T(four.w, four.x, four.y, four.z);
        else return T{four.x, four.y, four.z, four.w};
    }
    static void write(void* at, const Value& v) { *static_cast<T*>(at) = from(v); }
    static int fits(const Value& v) {
        // A Vector3 parameter scores 2 for a Vector3 and 1 for a Vector2, a Vector4 or a table,
        // whose contents `vectorFrom` tests later. The comparisons rely on the order in
        // `Value::Kind`: the three vector kinds must stay together and before Quaternion.
        return v.kind() == valueKind ? 2
               : v.kind() == Value::Kind::Table ||
                       (v.kind() >= Value::Kind::Vector2 && v.kind() <= Value::Kind::Vector4 && parts <= 4 &&
                        valueKind < Value::Kind::Quaternion)
                   ? 1
                   : 0;
    }
    static const Type& type() {
        static const Type type{kind, sizeof(T), &typeid(T), readAs<T>, write, fits, makeOne<T>};
        return type;
    }
};
template <> struct TypeOf<Vector2> : TypeOfVector<Vector2, Type::Kind::Vector2, Value::Kind::Vector2, 2> {};
template <> struct TypeOf<Vector3> : TypeOfVector<Vector3, Type::Kind::Vector3, Value::Kind::Vector3, 3> {};
template <> struct TypeOf<Vector4> : TypeOfVector<Vector4, Type::Kind::Vector4, Value::Kind::Vector4, 4> {};
template <> struct TypeOf<Quaternion> : TypeOfVector<Quaternion, Type::Kind::Quaternion, Value::Kind::Quaternion, 4> {};
template <> struct TypeOf<Color> : TypeOfVector<Color, Type::Kind::Color, Value::Kind::Color, 4> {};

template <> struct TypeOf<Value> {
    static Value from(const Value& v) { return v; }
    static void write(void* at, const Value& v) { *static_cast<Value*>(at) = v; }
    // Scores 1 and not 2, so a parameter of the exact type ranks above one that takes anything.
    static int fits(const Value&) { return 1; }
    static const Type& type();
};

template <> struct TypeOf<const Class*> { // a class as an argument, for example the type of the components to find
    static const Class* from(const Value& v);
    static const Type& type();
};

// For parameters of type `const Class&`, where null is an error.
template <> struct TypeOf<Class> : TypeOf<const Class*> {};

// References: T*, Ref<T> and Keep<T>.
template <class T> struct TypeOfReference {
    using Target = std::remove_cvref_t<T>;
    // Nil gives null for all three kinds of target, and other values that don't match throw.
    // Function and Table are tested through `Value` itself, because they have no class to ask for:
    // `target` returns null for them.
    static Target* find(const Value& v) {
        if constexpr (std::is_same_v<Target, Function>) {
            if (!v.isNone() && !v.function()) wants("a function", v);
            return v.function();
        } else if constexpr (std::is_same_v<Target, Table>) {
            if (!v.isNone() && !v.table()) wants("a table", v);
            return v.table();
        } else {
            return static_cast<Target*>(objectFrom(v, classOf<Target>()));
        }
    }
    static int fits(const Value& v) {
        if constexpr (std::is_same_v<Target, Function>) return v.function() ? 2 : v.isNone();
        else if constexpr (std::is_same_v<Target, Table>) return v.table() ? 2 : v.isNone();
        else return fitsObject(v, classOf<Target>());
    }
    static const Class* target() {
        if constexpr (std::is_same_v<Target, Function> || std::is_same_v<Target, Table>) return nullptr;
        else return &classOf<Target>();
    }
    // `info` names the target, while the size, the reader and the writer are those of the
    // reference. So Ref<T>, Keep<T> and T* share `info` but have separate `Type`s, and the `Type`
    // of one must not be used on memory that holds another. `target` is handed over as a function,
    // so the class is looked up when asked for and not while this object is built.
    template <class Reference> static const Type& typeFor() {
        static const Type type{std::is_same_v<Target, Function> ? Type::Kind::Function
                               : std::is_same_v<Target, Table>  ? Type::Kind::Table
                                                                : Type::Kind::Object,
                               sizeof(Reference),
                               &typeid(Target),
                               [](void* at) { return Value(*static_cast<Reference*>(at)); },
                               [](void* at, const Value& v) { *static_cast<Reference*>(at) = Reference(find(v)); },
                               fits,
                               makeOne<Reference>,
                               target};
        return type;
    }
};
template <class T> struct TypeOf<Ref<T>> : TypeOfReference<T> {
    static Ref<T> from(const Value& v) { return Ref<T>(TypeOfReference<T>::find(v)); }
    static const Type& type() { return TypeOfReference<T>::template typeFor<Ref<T>>(); }
};
template <class T> struct TypeOf<Keep<T>> : TypeOfReference<T> {
    static Keep<T> from(const Value& v) { return Keep<T>(TypeOfReference<T>::find(v)); }
    static const Type& type() { return TypeOfReference<T>::template typeFor<Keep<T>>(); }
};
template <class T>
requires std::is_base_of_v<Object, T>
struct TypeOf<T*> : TypeOfReference<T> {
    static T* from(const Value& v) { return TypeOfReference<T>::find(v); }
    static const Type& type() { return TypeOfReference<T>::template typeFor<T*>(); }
};

// Fill a list or a map from a script's table; lists also accept other kinds of lists.
void writeList(const Type& type, void* list, const Value& from);
void writeMap(const Type& type, void* map, const Value& from);

template <class T> struct TypeOf<std::vector<T>> {
    using List = std::vector<T>;
    static List& of(void* at) { return *static_cast<List*>(at); }
    static void write(void* at, const Value& v) {
        // Must come before `writeList`, which clears its target first: a list assigned to itself
        // would lose its entries.
        if (auto same = static_cast<List*>(placeFrom(v, type()))) {
            if (same != at) of(at) = *same;
        } else {
            writeList(type(), at, v);
        }
    }
    static List from(const Value& v) {
        List list;
        write(&list, v);
        return list;
    }
    // Any `Place` scores 1, even one that holds no list; `writeList` throws on that later.
    static int fits(const Value& v) { return placeFrom(v, type()) ? 2 : v.isNone() || v.table() || v.place() ? 1 : 0; }
    static const Type& type() {
        static const Type::ListAccess access{
            typeOf<T>,
            [](void* l) { return of(l).size(); },
            [](void* l, size_t i) -> void* {
                // std::vector<bool> packs its entries into bits, which have no address, so callers
                // must expect null here and go through the copying functions below.
                if constexpr (std::is_same_v<T, bool>) return (void)l, (void)i, nullptr;
                else return &of(l)[i];
            },
            [](void* l, size_t i) {
                // The copy turns the proxy of std::vector<bool> into a real bool and gives `read`
                // something to point at. Records, lists and maps have no reader, so they go out as
                // a `Place` around the copy, and changes to it don't reach this list. The index
                // isn't checked: it must be below the length, or at most equal to it for an
                // insert.
                T copy = of(l)[i];
                const Type& element = typeOf<T>();
                return element.inPlace() ? placeOf(element, std::make_shared<T>(std::move(copy))) : element.read(&copy);
            },
            [](void* l, size_t i, const Value& v) { of(l)[i] = TypeOf<T>::from(v); },
            [](void* l, size_t i, const Value& v) { of(l).insert(of(l).begin() + ptrdiff_t(i), TypeOf<T>::from(v)); },
            [](void* l, size_t i) { of(l).erase(of(l).begin() + ptrdiff_t(i)); },
            [](void* l) { of(l).clear(); }};
        static const Type type{Type::Kind::List, sizeof(List), &typeid(List), nullptr, write, fits,
                               makeOne<List>,    nullptr,      &access};
        return type;
    }
};

template <> struct TypeOf<Rest> {
    static Rest from(const Value& v) {
        // A `Rest` that a `Place` carries is copied as a whole; another value is wrapped in a new
        // `Rest`.
        auto rest = static_cast<Rest*>(placeFrom(v, type()));
        return rest ? *rest : Rest{v};
    }
    static const Type& type();
};

template <class Map, class K, class V> struct TypeOfMap {
    static Map& of(void* at) { return *static_cast<Map*>(at); }
    static void write(void* at, const Value& v) {
        if (auto same = static_cast<Map*>(placeFrom(v, type()))) {
            if (same != at) of(at) = *same;
        } else {
            writeMap(type(), at, v);
        }
    }
    static Map from(const Value& v) {
        Map map;
        write(&map, v);
        return map;
    }
    // Unlike a list, a map refuses a `Place` of another map type, because `writeMap` reads tables
    // only.
    static int fits(const Value& v) { return placeFrom(v, type()) ? 2 : v.isNone() || v.table() ? 1 : 0; }
    // Takes the entry as a copy, so changing a boxed record or list afterwards leaves the map as
    // it was.
    static Value wrap(V value) {
        const Type& element = typeOf<V>();
        return element.inPlace() ? placeOf(element, std::make_shared<V>(std::move(value))) : element.read(&value);
    }

    static const Type& type() {
        static const Type::MapAccess access{typeOf<K>,
                                            typeOf<V>,
                                            [](void* m) { return of(m).size(); },
                                            [](void* m, const Value& key) {
                                                // Uses `find` and not [], so that asking for an
                                                // absent key gives nil and adds no entry.
                                                auto found = of(m).find(TypeOf<K>::from(key));
                                                return found == of(m).end() ? Value() : wrap(found->second);
                                            },
                                            [](void* m, const Value& key, const Value& v) {
                                                // Nil removes the entry. In the other branch C++
                                                // evaluates the right side of the assignment first,
                                                // so a value that can't be converted throws before
                                                // [] has added an empty entry.
                                                if (v.isNone()) of(m).erase(TypeOf<K>::from(key));
                                                else of(m)[TypeOf<K>::from(key)] = TypeOf<V>::from(v);
                                            },
                                            [](void* m) {
                                                std::vector<Value> keys;
                                                for (auto& [key, value] : of(m)) {
                                                    // Keys in a map are const, but readers take a plain
                                                    // void*. The returned list is a snapshot, so the map
                                                    // may change while a caller goes through it.
                                                    K copy = key;
                                                    keys.push_back(typeOf<K>().read(&copy));
                                                }
                                                return keys;
                                            },
                                            [](void* m) { of(m).clear(); }};
        static const Type type{Type::Kind::Map, sizeof(Map), &typeid(Map), nullptr, write, fits,
                               makeOne<Map>,    nullptr,     nullptr,      &access};
        return type;
    }
};
template <class K, class V> struct TypeOf<std::map<K, V>> : TypeOfMap<std::map<K, V>, K, V> {};
template <class K, class V, class H, class E> struct TypeOf<std::unordered_map<K, V, H, E>>
    : TypeOfMap<std::unordered_map<K, V, H, E>, K, V> {};

template <class T> Value toValue(T&& value, Object* owner = nullptr);

template <class T> struct TypeOf<std::optional<T>> {
    static std::optional<T> from(const Value& v) {
        // Nil is tested before T sees it, so it gives an empty optional even where T accepts nil:
        // for std::optional<std::string> the result isn't an empty text.
        return v.isNone() ? std::nullopt : std::optional<T>(TypeOf<T>::from(v));
    }
    static const Type& type() {
        static const Type type{Type::Kind::Any,
                               sizeof(std::optional<T>),
                               &typeid(std::optional<T>),
                               [](void* at) {
                                   auto& value = *static_cast<std::optional<T>*>(at);
                                   // Hands over a copy, so the result doesn't point into the
                                   // optional, which may be reset later.
                                   return value ? toValue(T(*value)) : Value();
                               },
                               [](void* at, const Value& v) { *static_cast<std::optional<T>*>(at) = from(v); },
                               [](const Value& v) { return v.isNone() ? 1 : typeOf<T>().fits(v); },
                               makeOne<std::optional<T>>};
        return type;
    }
};

// --- calls between C++ and scripts

template <class T> Value toValue(T&& value, Object* owner) {
    using Plain = std::remove_cvref_t<T>;
    // The order of the branches matters: a `Value` goes through untouched, an object goes by its
    // address without being copied, and an enumeration goes as its number. What `Value` can't be
    // built from is read or boxed through its `Type`.
    if constexpr (std::is_same_v<Plain, Value>) {
        return std::forward<T>(value);
    } else if constexpr (std::is_base_of_v<Object, Plain>) {
        return Value(&value);
    } else if constexpr (std::is_enum_v<Plain>) {
        return Value(int64_t(value));
    } else if constexpr (std::is_constructible_v<Value, Plain> && !std::is_same_v<Plain, const Class*>) {
        // A const Class* is kept out of this branch, because the next one turns null into nil and
        // passes the class itself by reference.
        return Value(std::forward<T>(value));
    } else if constexpr (std::is_same_v<Plain, const Class*>) {
        return value ? Value(*value) : Value();
    } else {
        const Type& type = typeOf<Plain>();
        if (!type.inPlace()) {
            Plain copy(std::forward<T>(value));
            return type.read(&copy);
        }
        // With an owner, a variable that isn't const goes out as a `Place` that points to it, so a
        // script's changes reach the C++ value. Constants, temporaries and variables without an
        // owner are boxed as copies below.
        if constexpr (std::is_lvalue_reference_v<T> && !std::is_const_v<std::remove_reference_t<T>>) {
            if (owner) return Value(Keep<Place>(new Place(type, &value, owner)));
        }
        if constexpr (std::is_copy_constructible_v<Plain>)
            return placeOf(type, std::make_shared<Plain>(std::forward<T>(value)));
        else return Value();
    }
}

// A record that is described with DESCRIBE(X, Record).
template <class T> struct TypeOf {
    static_assert(std::is_class_v<T>, "this type has no place in scripts and content");
    static T from(const Value& v) {
        if constexpr (std::is_base_of_v<Object, T>) {
            return T(*TypeOfReference<T>::find(v));
        } else {
            // Value-initialised, so fields that the table leaves out have their defaults and not
            // chance contents.
            T record{};
            write(&record, v);
            return record;
        }
    }

    static void write(void* at, const Value& v) {
        // A `Place` of the same type replaces the whole record, a table just the fields it names:
        // writing {x=1} to a stored Rect keeps its width.
        if (auto same = static_cast<T*>(placeFrom(v, type()))) {
            if (same != at) *static_cast<T*>(at) = *same;
        } else {
            writeRecord(type(), at, v);
        }
    }
    static void writeRecord(const Type& type, void* record, const Value& from);
    static int fits(const Value& v) { return placeFrom(v, type()) ? 2 : v.table() ? 1 : 0; }
    static const Type& type() {
        static const Type type{Type::Kind::Record,          sizeof(T), &typeid(T), nullptr, write, fits, makeOne<T>,
                               [] { return &classOf<T>(); }};
        return type;
    }
};
void writeRecordFields(const Type& type, void* record, const Value& from);
// Forwards to a function that isn't a template, so the loop over the fields exists once for all
// record types.
template <class T> void TypeOf<T>::writeRecord(const Type& type, void* record, const Value& from) {
    writeRecordFields(type, record, from);
}

// One parameter of a described operation.
template <class P> struct Argument {
    using Plain = std::remove_cvref_t<P>;
    // An object taken as `T&` is an input although the reference isn't const: the script passes
    // the object, and the operation may change it.
    static constexpr bool isObject = std::is_base_of_v<Object, Plain> && !std::is_pointer_v<Plain>;
    // For `bool& hit`, scripts pass no argument and receive an additional result.
    static constexpr bool isOutput =
        std::is_lvalue_reference_v<P> && !std::is_const_v<std::remove_reference_t<P>> && !isObject;
};
template <class T> inline constexpr bool isList = false;
template <class T> inline constexpr bool isList<std::vector<T>> = true;

template <class P> decltype(auto) passObject(const Value& v) {
    using Plain = std::remove_cvref_t<P>;
    Plain* object = TypeOfReference<Plain>::find(v);
    // A reference can't be null, so nil is refused here, whereas a parameter of type T* receives a
    // null pointer.
    if (!object) wants("a " + classNameOr(typeid(Plain)), v);
    return static_cast<P>(*object);
}

// Holds the converted argument while the operation runs.
template <class P, bool = Argument<P>::isObject, bool = Argument<P>::isOutput> struct Passed {
    using Plain = std::remove_cvref_t<P>;
    // Views and C strings point into this std::string, so they are valid as long as the `Passed`
    // exists. An operation that keeps the text must copy it.
    std::conditional_t<std::is_same_v<Plain, std::string_view> || std::is_same_v<Plain, const char*>, std::string,
                       Plain>
        value;
    explicit Passed(const Value* v) : value(TypeOf<Plain>::from(*v)) {}
    // A parameter taken by value is moved out of `value`, so this may be called once for each
    // `Passed`.
    P get() {
        if constexpr (std::is_same_v<Plain, const char*>) return value.c_str();
        else if constexpr (std::is_reference_v<P>) return static_cast<P>(value);
        else return std::move(value);
    }
    void finish(Call&) {}
};
template <> struct Passed<const Class&, false, false> {
    const Class* type;
    explicit Passed(const Value* v) : type(TypeOf<const Class*>::from(*v)) {
        if (!type) wants("a class", *v);
    }
    const Class& get() { return *type; }
    void finish(Call&) {}
};
template <class P> struct Passed<P, true, false> {
    using Target = std::remove_cvref_t<P>;
    Target* object;
    explicit Passed(const Value* v) : object(&passObject<Target&>(*v)) {}
    P get() { return static_cast<P>(*object); }
    void finish(Call&) {}
};
// For `bool& hit`, `value` starts as false and `get` lends it to the operation. `finish` must run
// after the operation, because it moves what was written there to the script as a result. The
// argument pointer is ignored.
template <class P> struct Passed<P, false, true> {
    std::remove_cvref_t<P> value{};
    explicit Passed(const Value*) {}
    P get() { return value; }
    void finish(Call& call) { call.give(toValue(std::move(value))); }
};

// Calls a script's function with a C++ signature.
template <class Signature> struct ScriptCall;
template <class R, class... A> struct ScriptCall<R(A...)> {
    Keep<Function> function;
    R operator()(A... arguments) const {
        if constexpr (std::is_void_v<R>) {
            // The arguments are passed on without an owner, so records and lists reach the script
            // as copies, while objects go by address. Without a function the call does nothing.
            if (function) function->call(toValue(arguments)...);
        } else {
            if (!function) return R{};
            Value result = function->call(toValue(arguments)...);
            // A function that returns nil counts as returning the default, false for bool and 0
            // for a number, the same as when there is no function.
            return result.isNone() ? R{} : TypeOf<R>::from(result);
        }
    }
};

// A C++ function that scripts can call.
template <class Signature> class NativeFunction;
template <class R, class... A> class NativeFunction<R(A...)> : public Function {
public:
    explicit NativeFunction(std::function<R(A...)> call) : native(std::move(call)) {}
    // Too few arguments throw, so nil must be passed explicitly where a parameter accepts it;
    // surplus arguments are ignored.
    size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) override {
        if (count < sizeof...(A)) throw Error("this function wants {0} arguments, got {1}", sizeof...(A), count);
        return run(arguments, results, wanted, std::index_sequence_for<A...>());
    }

private:
    template <size_t... I>
    size_t run([[maybe_unused]] const Value* a, Value* results, size_t wanted, std::index_sequence<I...>) {
        if constexpr (std::is_void_v<R>) {
            // The `Passed` temporaries last until the end of this full expression, so the
            // references and views that they lend stay valid during the call.
            native(Passed<A>(a + I).get()...);
            return 0;
        } else {
            // Converts in the same expression as the call, so a returned reference or view into an
            // argument becomes a `Value` before the arguments are destroyed.
            Value result = toValue(native(Passed<A>(a + I).get()...));
            if (wanted) results[0] = std::move(result);
            return 1;
        }
    }
    std::function<R(A...)> native;
};

template <class R, class... A> struct TypeOf<std::function<R(A...)>> {
    static std::function<R(A...)> from(const Value& v) {
        if (v.isNone()) return nullptr;
        if (!v.function()) wants("a function", v);
        return ScriptCall<R(A...)>{Keep<Function>(v.function())};
    }
    static Value read(void* at) {
        auto& call = *static_cast<std::function<R(A...)>*>(at);
        if (!call) return {};
        // A script's function comes back as it was, recognised by the exact type that `from`
        // stored. Without this, reading a field and writing it back would add a layer of wrapping
        // each time.
        if (auto script = call.template target<ScriptCall<R(A...)>>()) return Value(script->function);
        // C++ callables are wrapped anew on each read, so two reads give two different function
        // objects.
        return Value(Keep<Function>(new NativeFunction<R(A...)>(call)));
    }
    static void write(void* at, const Value& v) { *static_cast<std::function<R(A...)>*>(at) = from(v); }
    static const Type& type() {
        static const Type type{Type::Kind::Function,
                               sizeof(std::function<R(A...)>),
                               &typeid(std::function<R(A...)>),
                               read,
                               write,
                               [](const Value& v) { return v.function() ? 2
                                                           : v.isNone() ? 1
                                                                        : 0; },
                               makeOne<std::function<R(A...)>>};
        return type;
    }
};

// Events and callbacks. Assigning a function replaces all listeners that were added at run time.
template <class List, class R, class... A> struct TypeOfListeners {
    static List& of(void* at) { return *static_cast<List*>(at); }
    // Made from the function's address, so the same `Function` can be removed later without a
    // handle from `add`.
    static ListenerKey key(const Keep<Function>& function) { return {uintptr_t(function.get()), 0, 2}; }
    static void add(void* at, Life* owner, const Keep<Function>& function, bool stored) {
        // Without an owner the listener is tied to the life of the function itself. A null
        // function is skipped, which lets `write` pass nil on without a test.
        if (function)
            of(at).insert(owner ? owner : function->life(), ScriptCall<R(A...)>{function}, key(function), stored);
    }
    static void write(void* at, const Value& v) {
        if (auto same = static_cast<List*>(placeFrom(v, type()))) {
            if (same != at) of(at) = *same;
            return;
        }
        // Tested before `removeAll`, so a wrong value leaves the listeners as they were. Nil
        // removes them and adds none.
        if (!v.isNone() && !v.function()) wants("a function", v);
        of(at).removeAll();
        add(at, nullptr, Keep<Function>(v.function()), false);
    }
    static List from(const Value& v) {
        List list;
        write(&list, v);
        return list;
    }
    template <size_t... I> static Value callWith(void* at, [[maybe_unused]] const Value* a, std::index_sequence<I...>) {
        if constexpr (std::is_void_v<R>) {
            of(at)(Passed<A>(a + I).get()...);
            return {};
        } else {
            return toValue(of(at)(Passed<A>(a + I).get()...));
        }
    }

    static const Type& type() {
        static const Type::EventAccess access{
            sizeof...(A),
            [](size_t index) -> const Type* {
                // The null at the end keeps the array from having size zero for an event without
                // arguments, which C++ doesn't allow. The index may be at most the number of
                // arguments.
                const Type* types[] = {&typeOf<A>()..., nullptr};
                return types[index];
            },
            add,
            [](void* at, const Keep<Function>& function) { of(at).removeKey(key(function)); },
            [](void* at) { of(at).removeAll(); },
            [](void* at, const Value* arguments, size_t count) {
                if (count < sizeof...(A)) throw Error("this event wants {0} arguments, got {1}", sizeof...(A), count);
                return callWith(at, arguments, std::index_sequence_for<A...>());
            },
            [](void* at) {
                std::vector<Keep<Function>> list;
                of(at).eachStored([&](const auto& call) {
                    // `target` gives null for listeners that aren't a `ScriptCall`, so C++
                    // listeners are left out of the list.
                    if (auto script = call.template target<ScriptCall<R(A...)>>()) list.push_back(script->function);
                });
                return list;
            }};
        static const Type type{Type::Kind::Event,
                               sizeof(List),
                               &typeid(List),
                               nullptr,
                               write,
                               [](const Value& v) { return v.function() ? 2 : v.isNone() || v.place() ? 1 : 0; },
                               makeOne<List>,
                               nullptr,
                               nullptr,
                               nullptr,
                               &access};
        return type;
    }
};
// An event has no result, so `callWith` gives nil for it; for a callback it converts the result of
// type R.
template <class... A> struct TypeOf<Event<A...>> : TypeOfListeners<Event<A...>, void, A...> {};
template <class R, class... A> struct TypeOf<Callback<R(A...)>> : TypeOfListeners<Callback<R(A...)>, R, A...> {};

}
