#pragma once

#include "engine/core/error.h"

#include <atomic>
#include <cstddef>
#include <functional>
#include <type_traits>
#include <utility>

namespace engine {

class Object;

// The control block of an object, shared by all references to it. It outlives the object.
struct Life {
    explicit Life(Object* object) : object(object) {}
    std::atomic<Object*> object; // null once destroyed
    std::atomic<int> references{1};
    std::atomic<int> owners{0};
    const void* description = nullptr; // the reflected class; null until the first call of `classOf`

    void refer() { references.fetch_add(1, std::memory_order_relaxed); }
    void forget() {
        if (references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
};

// The base class of everything that can be referenced: scene objects, components, assets.
class Object {
public:
    Object() : theLife(new Life(this)) {}
    Object(const Object&) : Object() {}
    Object& operator=(const Object&) { return *this; }
    virtual ~Object() {
        die();
        theLife->forget();
    }

    bool isAlive() const { return theLife->object.load(std::memory_order_relaxed) != nullptr; }
    Life* life() const { return theLife; }

protected:
    void die() { theLife->object.store(nullptr, std::memory_order_release); } // every reference becomes null

private:
    Life* const theLife;
};

[[noreturn]] void throwNullReference(const std::type_info& type);

// A weak reference: it doesn't own the object and becomes null once that is destroyed.
template <class T> class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* target) : target(target), life(target ? static_cast<const Object*>(target)->life() : nullptr) {
        if (life) life->refer();
    }
    Ref(T& target) : Ref(&target) {}
    // For an interface that doesn't derive from Object: `life` is that of the object which implements it.
    Ref(T* target, Life* life) : target(target), life(target ? life : nullptr) {
        if (this->life) this->life->refer();
    }
    Ref(const Ref& other) : target(other.target), life(other.life) {
        if (life) life->refer();
    }
    Ref(Ref&& other) noexcept
        : target(std::exchange(other.target, nullptr)), life(std::exchange(other.life, nullptr)) {}
    template <class U>
    requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) Ref(const Ref<U>& other)
        : Ref(other.get(), other.identityOrNull()) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(target, other.target);
        std::swap(life, other.life);
        return *this;
    }
    ~Ref() {
        if (life) life->forget();
    }

    T* get() const { return life && life->object.load(std::memory_order_relaxed) ? target : nullptr; }
    T* operator->() const {
        if (T* alive = get()) return alive;
        throwNullReference(typeid(T));
    }
    T& operator*() const { return *operator->(); }
    explicit operator bool() const { return get() != nullptr; }
    operator T*() const { return get(); }
    Life* identityOrNull() const { return life; }

    // Null references are equal, whatever they referred to before.
    friend bool operator==(const Ref& a, const Ref& b) { return a.get() == b.get(); }
    friend bool operator==(const Ref& a, std::nullptr_t) { return a.get() == nullptr; }
    friend bool operator==(const Ref& a, T* b) { return a.get() == b; }
    friend bool operator==(const Ref& a, const T* b) requires(!std::is_const_v<T>) { return a.get() == b; }

private:
    T* target = nullptr;
    Life* life = nullptr;
};

// Hash and equality for maps with references as keys. They don't change when the object is destroyed.
template <class T> struct SameObject {
    size_t operator()(const Ref<T>& ref) const { return std::hash<const void*>()(ref.identityOrNull()); }
    bool operator()(const Ref<T>& a, const Ref<T>& b) const { return a.identityOrNull() == b.identityOrNull(); }
};

// An object with shared ownership, such as an asset: it is deleted together with its last `Keep`.
class Counted : public Object {
public:
    // Makes all references null immediately. The memory is freed with the last `Keep`.
    void destroy() { die(); }
};

template <class T> class Keep {
public:
    Keep() = default;
    Keep(std::nullptr_t) {}
    Keep(T* target) : target(target), life(target ? target->life() : nullptr) { take(); }
    Keep(const Ref<T>& ref) : Keep(ref.get()) {}
    Keep(const Keep& other) : target(other.target), life(other.life) { take(); }
    Keep(Keep&& other) noexcept
        : target(std::exchange(other.target, nullptr)), life(std::exchange(other.life, nullptr)) {}
    template <class U>
    requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) Keep(const Keep<U>& other) : Keep(other.get()) {}
    Keep& operator=(Keep other) noexcept {
        std::swap(target, other.target);
        std::swap(life, other.life);
        return *this;
    }
    ~Keep() {
        if (life && life->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) delete target;
    }

    T* get() const { return life && life->object.load(std::memory_order_relaxed) ? target : nullptr; }
    T* operator->() const {
        if (T* alive = get()) return alive;
        throwNullReference(typeid(T));
    }
    T& operator*() const { return *operator->(); }
    explicit operator bool() const { return get() != nullptr; }
    operator T*() const { return get(); }
    operator Ref<T>() const { return Ref<T>(get()); }

    friend bool operator==(const Keep& a, const Keep& b) { return a.get() == b.get(); }
    friend bool operator==(const Keep& a, std::nullptr_t) { return a.get() == nullptr; }
    friend bool operator==(const Keep& a, T* b) { return a.get() == b; }
    friend bool operator==(const Keep& a, const T* b) requires(!std::is_const_v<T>) { return a.get() == b; }

private:
    void take() {
        if (life) life->owners.fetch_add(1, std::memory_order_relaxed);
    }
    T* target = nullptr;
    Life* life = nullptr;
};

template <class T, class... Arguments> Keep<T> make(Arguments&&... arguments) {
    return Keep<T>(new T(std::forward<Arguments>(arguments)...));
}

// A shared resource, loaded from content or created at run time: a mesh, a material, a settings record.
class Asset : public Counted {
public:
    std::string name;
};

}
