#pragma once

#include "engine/core/log.h"
#include "engine/core/object.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <memory>
#include <vector>

namespace engine {

// Identifies a listener when it is removed.
using ListenerKey = std::array<uintptr_t, 3>;

template <class Signature> class Listeners;

// An ordered list of listeners. A listener is no longer called once its owner is destroyed. The list may change while
// an event is raised; that raise still uses the old list.
template <class Result, class... Arguments> class Listeners<Result(Arguments...)> {
public:
    using Function = std::function<Result(Arguments...)>;
    struct Listener {
        Life* owner = nullptr; // null: stays until it is removed
        Function call;
        ListenerKey key{};
        bool stored = false; // connected in content; `removeAll` keeps it
    };

    Listeners() = default;
    Listeners(const Listeners& other) { *this = other; }
    Listeners& operator=(const Listeners& other) {
        if (this == &other) return *this;
        clear();
        if (other.list)
            for (const Listener& l : other.list->items) insert(l.owner, l.call, l.key, l.stored);
        return *this;
    }
    ~Listeners() { clear(); }

    // event.add(*this, &Oximeter::OnPutOn);
    template <class T, class Base>
    requires std::is_base_of_v<Base, T>
    void add(T& owner, Result (Base::*method)(Arguments...)) {
        T* self = &owner;
        insert(
            owner.life(),
            [self, method](Arguments... arguments) -> Result {
                return (self->*method)(static_cast<Arguments>(arguments)...);
            },
            keyOf(self, method));
    }
    template <class T, class Base>
    requires std::is_base_of_v<Base, T>
    void remove(T& owner, Result (Base::*method)(Arguments...)) { removeKey(keyOf(&owner, method)); }
    // Adds a function, which stays until its owner is destroyed or `removeKey` is called with the returned key.
    ListenerKey add(const Object& owner, Function call) { return addUnder(owner.life(), std::move(call)); }
    ListenerKey add(Function call) { return addUnder(nullptr, std::move(call)); }

    void insert(Life* owner, Function call, ListenerKey key, bool stored = false) {
        if (owner) owner->refer();
        if (size() >= 16 && (size() & (size() - 1)) == 0)
            removeWhere([](const Listener&) { return false; }); // removes listeners whose owner is destroyed
        writable().push_back({owner, std::move(call), key, stored});
    }
    void removeKey(const ListenerKey& key) { // removes all listeners with this key
        removeWhere([&](const Listener& l) { return l.key == key; });
    }
    void removeAll() { // removes the listeners that were added at run time
        removeWhere([](const Listener& l) { return !l.stored; });
    }
    // `reset` makes `list` null before it destroys the listeners, whose destructors may use this event.
    void clear() { list.reset(); }

    template <class Call> void eachStored(Call&& call) const {
        if (!list) return;
        for (const Listener& l : list->items)
            if (l.stored && isOwnerAlive(l)) call(l.call);
    }

    bool empty() const { return !list || list->items.empty(); }
    size_t size() const { return list ? list->items.size() : 0; }
    explicit operator bool() const { return !empty(); }

protected:
    using List = std::vector<Listener>;

    static bool isOwnerAlive(const Listener& listener) {
        return !listener.owner || listener.owner->object.load(std::memory_order_relaxed);
    }

    struct Shared {
        List items;
        ~Shared() {
            for (Listener& l : items)
                if (l.owner) l.owner->forget();
        }
    };

    // The listeners at the start of a raise. Later changes of the list don't affect them.
    class Snapshot {
    public:
        explicit Snapshot(const Listeners& from) : list(from.list) {}
        auto begin() const { return list ? list->items.data() : nullptr; }
        auto end() const { return list ? list->items.data() + list->items.size() : nullptr; }

    private:
        std::shared_ptr<Shared> list;
    };

private:
    List& writable() {
        if (!list) {
            list = std::make_shared<Shared>();
        } else if (list.use_count() > 1) { // the event is being raised with this list, so change a copy
            auto copy = std::make_shared<Shared>();
            copy->items = list->items;
            for (Listener& l : copy->items)
                if (l.owner) l.owner->refer();
            list = std::move(copy);
        }
        return list->items;
    }

    template <class Condition> void removeWhere(Condition&& condition) {
        auto mustGo = [&](const Listener& l) { return condition(l) || !isOwnerAlive(l); };
        if (!list || std::none_of(list->items.begin(), list->items.end(), mustGo)) return;
        Shared removed; // destroyed last, because the destructor of a listener may change or clear this list
        List& items = writable();
        for (Listener& l : std::exchange(items, {})) (mustGo(l) ? removed.items : items).push_back(std::move(l));
    }

    ListenerKey addUnder(Life* owner, Function call) {
        static uintptr_t last = 0;
        ListenerKey key{++last, 0, 1};
        insert(owner, std::move(call), key);
        return key;
    }
    template <class Method> static ListenerKey keyOf(const void* owner, Method method) {
        ListenerKey key{uintptr_t(owner), 0, 0};
        static_assert(sizeof method <= 2 * sizeof(uintptr_t));
        std::memcpy(&key[1], &method, sizeof method);
        return key;
    }

    std::shared_ptr<Shared> list;
    friend class Snapshot;
};

// An event of a component: any number of listeners, called in order.
template <class... Arguments> class Event : public Listeners<void(Arguments...)> {
public:
    // An exception of a listener is logged and ends this raise; the caller continues.
    void raise(Arguments... arguments) const {
        if (this->empty()) return;
        try {
            raiseUnguarded(arguments...);
        } catch (...) {
            logException("an event's listener");
        }
    }
    void raiseUnguarded(Arguments... arguments) const {
        typename Event::Snapshot snapshot(*this);
        for (auto& listener : snapshot)
            if (this->isOwnerAlive(listener)) listener.call(arguments...);
    }
    void operator()(Arguments... arguments) const { raise(arguments...); }
};

// A callback that scripts or components provide. With several listeners, all are called and the last result counts.
// Without listeners, the result is the type's default value. Exceptions reach the caller.
template <class Signature> class Callback;
template <class Result, class... Arguments> class Callback<Result(Arguments...)>
    : public Listeners<Result(Arguments...)> {
public:
    Callback() = default;
    Callback(std::nullptr_t) {}
    template <class Call>
    requires(std::is_invocable_r_v<Result, Call, Arguments...> && !std::is_base_of_v<Callback, std::decay_t<Call>>)
        Callback(Call call) {
        this->add(typename Callback::Function(std::move(call)));
    }

    Result operator()(Arguments... arguments) const {
        typename Callback::Snapshot snapshot(*this);
        if constexpr (std::is_void_v<Result>) {
            for (auto& listener : snapshot)
                if (this->isOwnerAlive(listener)) listener.call(arguments...);
        } else {
            Result result{};
            for (auto& listener : snapshot)
                if (this->isOwnerAlive(listener)) result = listener.call(arguments...);
            return result;
        }
    }
};

}
