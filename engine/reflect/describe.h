/*
 * Turns C++ classes, enumerations and functions into run-time descriptions that scripts and
 * content can use by name. DESCRIBE defines a Builder subclass plus a static Registration, whose
 * function pointer fills in a Class later: first the basics such as size and creation, then the
 * members listed in the block. Templates take member pointers as arguments, so the code for each
 * signature is generated at compile time and reached through plain function pointers in Field and
 * Method. A call by name arrives in an `invoke` function, which converts the argument values, runs
 * the C++ function and gives back its results. The hotfix part works the other way: an operation
 * first looks at its slot and may hand the call to a script function.
 */
#pragma once

#include "engine/reflect/each_member.h"
#include "engine/reflect/types.h"

#include <algorithm>

// Describes a class for scripts and content. Put it into the source file of the class:
//
//     DESCRIBE(Oximeter, Component) {
//         FIELDS(beepVolume, beepInterval);
//         METHODS(PutOn, PullOff);
//         field<&Self::riskColours>("riskColors"); // when scripts use another name
//     }
//
// Use it outside of all namespaces. It can access private members if the class contains DESCRIBED;
namespace engine {

struct Record {}; // the base of plain structs: DESCRIBE(OximeterData, Record)

template <class T> class PerWorld;
// Lets `field` recognize a static member of type PerWorld<T>, which needs a lookup at each access
// instead of a fixed address.
template <class T> inline constexpr bool isPerWorld = false;
template <class T> inline constexpr bool isPerWorld<PerWorld<T>> = true;

// Declared without a body: DESCRIBE supplies a specialization per class. DESCRIBED befriends the
// whole template, so one line in a class covers its specialization.
template <class T> struct Description;
#define DESCRIBED template <class> friend struct ::engine::Description

// Selects an overload by its parameters: method<Args<int>::of(&T::ShowList)>("ShowList")
template <class... A> struct Args {
    // The address of an overloaded name can't be used as an `auto` template argument until one
    // overload is chosen. Naming the parameter types here picks it, while the return type and the
    // class are deduced.
    template <class R, class T> static constexpr auto of(R (T::*method)(A...)) { return method; }
    template <class R, class T> static constexpr auto of(R (T::*method)(A...) const) { return method; }
    template <class R> static constexpr auto of(R (*function)(A...)) { return function; }
};

class ClassEditor {
public:
    explicit ClassEditor(Class& target) : target(target) {}

protected:
    // A handle for refining a method that was just added. It refers to the Method itself, which
    // lives on the heap behind a unique_ptr, so moving that pointer to another place leaves the
    // handle valid.
    class MethodEditor {
    public:
        explicit MethodEditor(Method& method) : method(method) {}
        // The values belong to the last parameters. With three parameters and two defaults,
        // Method::minArguments gives 3 - 2 = 1; a trailing rest parameter lowers the minimum by
        // one more.
        template <class... Values> void defaults(const Values&... values) { set({toValue(values)...}); }

    private:
        void set(std::vector<Value> values);
        Method& method;
    };
    void constant(std::string_view name, Value value) { target.constants.emplace_back(name, std::move(value)); }
    Field& addField(std::string_view name, const Type& type);
    Method& addMethod(std::string_view name, std::unique_ptr<Method> method);
    Class& target;
};

template <class T, class Base> class Builder : public ClassEditor {
public:
    using Self = T;
    using ClassEditor::ClassEditor;

protected:
    // Picks one of three ways to find the value, by the type of the pointer: an offset for members
    // of an object, a `locate` function for PerWorld statics, and a fixed address for other
    // statics. Field::at follows the same distinction.
    template <auto member> Field& field(std::string_view name) {
        using Member = decltype(member);
        if constexpr (std::is_member_object_pointer_v<Member>) {
            using Value = std::remove_cvref_t<decltype(std::declval<T&>().*member)>;
            Field& field = addField(name, typeOf<Value>());
            // The inner cast accepts both const and non-const members and also moves an inherited
            // member to T: &T::x has the type `X Base::*` if Base declares x, and the conversion
            // makes its offset count from the start of T. The outer cast then removes the const
            // again.
            Value T::*own = const_cast<Value T::*>(static_cast<const Value T::*>(member));
            // Relies on the platform storing a pointer to a data member as a plain byte offset. A
            // member 16 bytes into T yields 16, which Field::at adds to the object's address. The
            // bit_cast doesn't compile if the sizes differ.
            field.offset = std::bit_cast<ptrdiff_t>(own);
            field.canWrite = !std::is_const_v<std::remove_reference_t<decltype(std::declval<T&>().*member)>>;
            return field;
        } else if constexpr (isPerWorld<std::remove_cvref_t<decltype(*member)>>) {
            Field& field = addField(name, typeOf<decltype(member->get())>());
            // Runs at each access, because the address differs between worlds and must not be
            // remembered. As `member` is a template argument, the lambda captures nothing and
            // converts to a function pointer.
            field.locate = []() -> void* { return &member->get(); };
            field.isStatic = true;
            return field;
        } else { // a static member
            using Value = std::remove_cvref_t<decltype(*member)>;
            Field& field = addField(name, typeOf<Value>());
            // The const has to go because the address is kept as a void*; `canWrite` below
            // preserves the information that the member is constant.
            field.address = const_cast<Value*>(member);
            field.isStatic = true;
            field.canWrite = !std::is_const_v<std::remove_pointer_t<Member>>;
            return field;
        }
    }

    template <auto member> Field& readOnly(std::string_view name) {
        Field& added = field<member>(name);
        added.canWrite = false;
        return added;
    }
    // Same as `field`; the separate name is what EVENTS passes on.
    template <auto member> Field& event(std::string_view name) { return field<member>(name); }

    // property<&T::isOpen>("isOpen"), property<&T::volume, &T::setVolume>("volume"); static functions work too
    template <auto getter, auto setter = nullptr> Field& property(std::string_view name) {
        using Result = ResultOf<decltype(getter)>;
        // A property has no address, so its type comes from the getter's result, and Field::at
        // returns null unless it is static.
        Field& field = addField(name, *parameterType<Result>());
        field.isProperty = true;
        field.isStored = false;
        field.isStatic = !std::is_member_function_pointer_v<decltype(getter)>;
        field.canWrite = !std::is_same_v<decltype(setter), std::nullptr_t>;
        // Passing the owner along ties a result that refers into the object to that object. Static
        // getters ignore `self` and have no owner.
        field.get = [](void* self) -> engine::Value {
            if constexpr (std::is_member_function_pointer_v<decltype(getter)>)
                return toValue((static_cast<T*>(self)->*getter)(), ownerOf(self));
            else return (void)self, toValue(getter());
        };
        // Without a setter `field.set` stays null, which matches `canWrite` being false. Getter
        // and setter are examined separately, so a setter may be a static function that receives
        // just the new value.
        if constexpr (!std::is_same_v<decltype(setter), std::nullptr_t>) {
            field.set = [](void* self, const engine::Value& value) {
                using Parameter = FirstOf<decltype(setter)>;
                if constexpr (std::is_member_function_pointer_v<decltype(setter)>)
                    (static_cast<T*>(self)->*setter)(Passed<Parameter>(&value).get());
                else (void)self, setter(Passed<Parameter>(&value).get());
            };
        }
        return field;
    }

    template <auto function> MethodEditor method(std::string_view name) {
        return MethodEditor(addMethod(name, Described<function, decltype(function)>::make()));
    }
    // Adds a free function as an operation of the object that is its first parameter.
    template <auto function> MethodEditor extension(std::string_view name) {
        // The object is not listed among the parameters, and the method counts as non-static, so
        // callers use it like a member of the class.
        return MethodEditor(addMethod(name, Extension<function, decltype(function)>::make()));
    }
    template <class... A> MethodEditor constructor() {
        auto made = std::make_unique<Method>();
        made->isStatic = true;
        made->parameters = {&typeOf<A>()...};
        made->invoke = [](Call& call) { construct<A...>(call, std::index_sequence_for<A...>()); };
        // Earlier constructors move down the chain: after constructor<int>() and then
        // constructor<int, float>(), the class points to the one with two parameters, and its
        // `overload` is the one with one.
        made->overload = std::move(target.constructor);
        target.constructor = std::move(made);
        return MethodEditor(*target.constructor);
    }

private:
    // Records are no Objects and can't own anything, hence null for them.
    static Object* ownerOf(void* self) {
        if constexpr (std::is_base_of_v<Object, T>) return static_cast<T*>(self);
        else return (void)self, nullptr;
    }
    template <class... A, size_t... I> static void construct(Call& call, std::index_sequence<I...>) {
        if constexpr (std::is_base_of_v<Object, T>)
            call.give(Value(Keep<T>(new T(Passed<A>(call.arguments + I).get()...))));
        else call.give(toValue(T(Passed<A>(call.arguments + I).get()...)));
    }

    // Takes a function type apart. The const form derives from the non-const one, and `First` of a
    // member function is found through the free function with the same parameters; it is void if
    // there are none.
    template <class F> struct Signature;
    template <class R, class C, class... P> struct Signature<R (C::*)(P...)> {
        using Result = R;
        using First = Signature<R (*)(P...)>::First;
    };
    template <class R, class C, class... P> struct Signature<R (C::*)(P...) const> : Signature<R (C::*)(P...)> {};
    template <class R> struct Signature<R (*)()> {
        using Result = R;
        using First = void;
    };
    template <class R, class P, class... More> struct Signature<R (*)(P, More...)> {
        using Result = R;
        using First = P;
    };
    template <class F> using ResultOf = Signature<F>::Result;
    template <class F> using FirstOf = Signature<F>::First;

    // Maps a C++ parameter to its place among the script's arguments, which omit outputs. For
    // (input, output, input) the results for indexes 0, 1 and 2 are 0, 1 and 1, so the third
    // parameter reads the second argument.
    template <class... P> static constexpr size_t inputsBefore(size_t index) {
        // The extra `false` keeps the array from having zero elements when the function takes no
        // parameters.
        constexpr bool isOutput[] = {Argument<P>::isOutput..., false};
        size_t inputs = 0;
        for (size_t i = 0; i < index; ++i) inputs += !isOutput[i];
        return inputs;
    }
    // Must skip the same parameters as `inputsBefore`, or types and arguments would no longer line
    // up. The comma fold runs from left to right and so keeps the declared order.
    template <class... P> static std::vector<const Type*> inputs() {
        std::vector<const Type*> types;
        ((Argument<P>::isOutput ? void() : types.push_back(parameterType<P>())), ...);
        return types;
    }
    // Object parameters are described as pointers, because scripts hold references to objects
    // rather than copies.
    template <class P> static const Type* parameterType() {
        if constexpr (Argument<P>::isObject) return &typeOf<std::remove_cvref_t<P>*>();
        else return &typeOf<P>();
    }

    // `Door*`, `const Door*` and `const Door&` all become the type of `Door*` if Door derives from
    // Object. Other results lose their reference and const and are described by value.
    template <class R> static const Type& resultType() {
        using Plain = std::remove_cvref_t<R>;
        using Target = std::remove_cv_t<std::remove_pointer_t<Plain>>; // without the pointer
        if constexpr (std::is_base_of_v<Object, Target>) return typeOf<Target*>();
        else return typeOf<Plain>();
    }

    // Creates the description of a function. Not inlined, so that functions of the same signature share this code.
    template <class R, class... P>
    [[gnu::noinline]] static std::unique_ptr<Method> shape(void (*invoke)(Call&), bool isStatic = false) {
        auto made = std::make_unique<Method>();
        made->parameters = inputs<P...>();
        // Over an empty parameter list this fold is false.
        made->takesRest = (std::is_same_v<std::remove_cvref_t<P>, Rest> || ...);
        made->hasResult = !std::is_void_v<R>;
        // Stores the function, not its result, so the type is looked up when someone asks for it.
        // For void it stays null.
        if constexpr (!std::is_void_v<R>) made->result = resultType<R>;
        made->isStatic = isStatic;
        made->invoke = invoke;
        return made;
    }
    // The common path of all described functions. The converted arguments are parameters of the
    // lambda, so they outlive the call to `target` and are still there for `finish`. The return
    // value is given first, so anything that `finish` gives comes after it in the results.
    template <class R, class... P, class Target, size_t... I>
    static void forward(Call& call, const Target& target, std::index_sequence<I...>) {
        [&](Passed<P>... passed) {
            if constexpr (std::is_void_v<R>) target(passed.get()...);
            else call.give(toValue<R>(target(passed.get()...), call.owner));
            (passed.finish(call), ...);
        }(Passed<P>(call.arguments + inputsBefore<P...>(I))...);
    }

    template <auto function, class F> struct Described;
    template <auto function, class R, class C, class... P> struct Described<function, R (C::*)(P...)> {
        static void invoke(Call& call) {
            // `self` has to be the address of a T. The cast goes to T and not to C, which may be a
            // base that declares the function; the call below then converts the pointer properly.
            T* self = static_cast<T*>(call.self);
            // The explicit `-> R` keeps a returned reference a reference; a deduced return type
            // would make a copy, and the owner would be pointless.
            forward<R, P...>(
                call, [=](auto&&... given) -> R { return (self->*function)(std::forward<decltype(given)>(given)...); },
                std::index_sequence_for<P...>());
        }
        static std::unique_ptr<Method> make() { return shape<R, P...>(invoke); }
    };
    template <auto function, class R, class C, class... P> struct Described<function, R (C::*)(P...) const>
        : Described<function, R (C::*)(P...)> {};
    // Free and static functions leave `call.self` unused and are marked static.
    template <auto function, class R, class... P> struct Described<function, R (*)(P...)> {
        static void invoke(Call& call) { forward<R, P...>(call, function, std::index_sequence_for<P...>()); }
        static std::unique_ptr<Method> make() { return shape<R, P...>(invoke, true); }
    };
    template <auto function, class F> struct Extension;
    template <auto function, class R, class Self, class... P> struct Extension<function, R (*)(Self&, P...)> {
        static void invoke(Call& call) {
            T& self = *static_cast<T*>(call.self);
            forward<R, P...>(
                call, [&](auto&&... given) -> R { return function(self, std::forward<decltype(given)>(given)...); },
                std::index_sequence_for<P...>());
        }
        static std::unique_ptr<Method> make() { return shape<R, P...>(invoke); }
    };
};

// The registration of a class or an enumeration at the program's start. A class is described when it is first used.
struct Registration {
    Registration(std::string_view name, const std::type_info& info, const std::type_info& base,
                 void (*describe)(Class&));
    // The names arrive as one text, as written in DESCRIBE_ENUM: "Snap, Precise, SnapThenPrecise".
    // The values have the same order, so the two must be matched by position.
    Registration(std::string_view name, const std::type_info& info, std::string_view names,
                 std::vector<int64_t> values);

    std::string name;
    const std::type_info& info;
    const std::type_info* base = nullptr;
    void (*describe)(Class&) = nullptr;
    std::string valueNames;
    std::vector<int64_t> values;
    Registration* next;
};

// The described base must be the first one, because fields are found by their offset from the object's address.
template <class T, class Base> void checkBase() {
    // Plain structs needn't derive from Record, so there is nothing to compare when the pointer
    // doesn't convert.
    if constexpr (std::is_convertible_v<T*, Base*>) {
        // The address must not be null, since a cast keeps null as null and would hide the offset.
        // If 16 bytes of another base come first, the cast gives 1048592 instead of 1048576, and
        // the description fails.
        auto* whole = reinterpret_cast<T*>(uintptr_t(1) << 20); // any address, because only the offset matters
        if (static_cast<void*>(static_cast<Base*>(whole)) != whole)
            throw Error("{0} has to name {1} before its other bases", typeName(typeid(T)), typeName(typeid(Base)));
    }
}

// Runs before the members are described, and checks the base before it changes the target.
template <class T, class Base> void describeBasics(Class& target) {
    checkBase<T, Base>();
    target.size = sizeof(T);
    if constexpr (std::is_base_of_v<Object, T>) {
        // Otherwise `create` stays null, so code that makes objects by class has to test for it.
        if constexpr (std::is_default_constructible_v<T> && !std::is_abstract_v<T>)
            target.create = []() -> Object* { return new T; };
        // A class counts as a component if it has a static `callbacksOf` template, its own or
        // inherited. Passing T lets that template examine the most derived class.
        if constexpr (requires { T::template callbacksOf<T>(); }) {
            target.callbacks = T::template callbacksOf<T>();
            target.isComponent = true;
        }
    } else {
        target.isRecord = true;
        target.recordType = &typeOf<T>();
        if constexpr (std::is_default_constructible_v<T>) target.makeRecord = makeOne<T>;
    }
}

// Two steps are needed so that __COUNTER__ is expanded before the names are joined; a direct ##
// would produce the same variable name each time.
#define ENGINE_JOIN2(a, b) a##b
#define ENGINE_JOIN(a, b) ENGINE_JOIN2(a, b)

// The block after the macro becomes the body of `members`, which runs when the class is described,
// not at the start. The base is taken as __VA_ARGS__ so that a template base containing commas
// works.
#define DESCRIBE(T, ...)                                                                                   \
    template <> struct engine::Description<T> : engine::Builder<T, __VA_ARGS__> {                          \
        using Builder::Builder;                                                                            \
        void members();                                                                                    \
        static void describe(engine::Class& target) {                                                      \
            engine::describeBasics<T, __VA_ARGS__>(target);                                                \
            Description(target).members();                                                                 \
        }                                                                                                  \
    };                                                                                                     \
    static engine::Registration ENGINE_JOIN(registration, __COUNTER__){#T, typeid(T), typeid(__VA_ARGS__), \
                                                                       &engine::Description<T>::describe}; \
    void engine::Description<T>::members()

// Describe members whose names scripts and content use unchanged: FIELDS(beepVolume, beepInterval)
#define FIELDS(...) ENGINE_EACH_MEMBER(field, __VA_ARGS__)
#define METHODS(...) ENGINE_EACH_MEMBER(method, __VA_ARGS__)
#define EVENTS(...) ENGINE_EACH_MEMBER(event, __VA_ARGS__)
#define PROPERTIES(...) ENGINE_EACH_MEMBER(property, __VA_ARGS__) // read-only

// DESCRIBE_ENUM(Hestan::GrabType, Snap, Precise, SnapThenPrecise)
#define DESCRIBE_ENUM(T, ...)                                                                                    \
    static engine::Registration ENGINE_JOIN(registration, __COUNTER__) {                                         \
#T, typeid(T), #__VA_ARGS__, [] {                                                                              \
            using enum T;                                                                                              \
            std::vector<int64_t> values;                                                                               \
            for (auto value : {__VA_ARGS__}) values.push_back(int64_t(value));                                         \
            return values;                                                                                             \
        }() \
    }

// The name of an operation that scripts can replace, as a template argument.
template <size_t size> struct OperationName {
    // Public, because a class type can be a template argument only if its members are. The size
    // includes the closing zero: "StartGame" takes 10 characters, so `text` is usable as a C
    // string.
    char text[size];
    constexpr OperationName(const char (&name)[size]) { std::copy_n(name, size, text); }
};
// The same owner and name share one slot across source files. `name.text` has static storage as a
// template argument, so the slot can keep the pointer.
template <class Owner, OperationName name> struct HotfixPoint {
    // Registered at the program's start. Never deleted, because other static objects may still use it.
    static inline HotfixSlot& slot = *new HotfixSlot(typeid(Owner), name.text);
};

// The first line of an operation that scripts can replace: HOTFIX(void, StartGame, first, second)
#define HOTFIX(Result, operation, ...)                                                                          \
    do {                                                                                                        \
        engine::HotfixSlot& slot = engine::HotfixPoint<std::remove_cvref_t<decltype(*this)>, #operation>::slot; \
        if (slot.isFilled.load(std::memory_order_relaxed) && engine::hotfixApplies(slot, this))                 \
            return engine::callHotfix<Result>(slot, this, this __VA_OPT__(, ) __VA_ARGS__);                     \
    } while (false)
// Without an object, the class has to be named and null stands for `self`, so a running hotfix of
// a static operation is noted under null. The relaxed load is a cheap first test; `hotfixApplies`
// then makes sure that this is the main thread before the function is read.
#define HOTFIX_STATIC(Class, Result, operation, ...)                                      \
    do {                                                                                  \
        engine::HotfixSlot& slot = engine::HotfixPoint<Class, #operation>::slot;          \
        if (slot.isFilled.load(std::memory_order_relaxed) && engine::hotfixApplies(slot)) \
            return engine::callHotfix<Result>(slot, nullptr __VA_OPT__(, ) __VA_ARGS__);  \
    } while (false)

// While this object exists, calls for `self` reach the original operation.
struct WithinHotfix {
    WithinHotfix(HotfixSlot& slot, const void* self) : slot(slot) { slot.running.push_back(self); }
    // Removing the last entry is right because these objects are locals that end in reverse order.
    // It also happens when the script throws, so the hotfix doesn't stay marked as running.
    ~WithinHotfix() { slot.running.pop_back(); }
    HotfixSlot& slot;
};

// For member operations HOTFIX passes `this` twice: once as `self` to mark the running object, and
// once as the script function's first argument.
template <class Result, class... Arguments>
Result callHotfix(HotfixSlot& slot, const void* self, Arguments&&... arguments) {
    Keep<Function> function = slot.function; // a copy, because the script may clear the slot meanwhile
    WithinHotfix within(slot, self);
    if constexpr (std::is_void_v<Result>) function->call(toValue(arguments)...);
    else return TypeOf<std::remove_cvref_t<Result>>::from(function->call(toValue(arguments)...));
}

}
