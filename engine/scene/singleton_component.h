#pragma once

#include "engine/scene/world.h"

namespace engine {

// The singleton component of a class: static inline SingletonComponent<ScreenFader> Instance;
// A component that is about to be destroyed no longer counts, so that the next one takes over in the same frame.
template <class T> class SingletonComponent {
public:
    Ref<T>& get() const {
        Ref<T>& one = *held;
        if (one && one->isBeingDestroyed()) one = nullptr;
        return one;
    }
    Ref<T>& operator*() const { return get(); }
    SingletonComponent& operator=(Ref<T> value) {
        *held = std::move(value);
        return *this;
    }

    // Makes a new component the singleton unless there is one; returns whether it is. Call it in `onCreate` and again
    // in `onStart`, because the previous one may be destroyed in between.
    bool take(T& newcomer) const {
        Ref<T>& one = get();
        if (!one) one = newcomer;
        return one == &newcomer;
    }
    // Also finds an active component in the scene that has not called `take` yet.
    Ref<T>& look() const {
        Ref<T>& one = get();
        if (!one)
            World::current().each<T>([&](T& c) {
                if (!one && c.object().isActive() && !c.isBeingDestroyed()) one = c;
            });
        return one;
    }

private:
    PerWorld<Ref<T>> held;
};
template <class T> inline constexpr bool isPerWorld<SingletonComponent<T>> = true;

}
