#pragma once

#include "engine/scene/world.h"

namespace engine {

// The one component of its class that serves the world: static inline TheOne<ScreenFader> Instance;
// Who waits for its end no longer counts, so that the next one takes over in the same frame.
template <class T> class TheOne {
public:
    Ref<T>& get() const {
        Ref<T>& one = *held;
        if (one && one->isEnding()) one = nullptr;
        return one;
    }
    Ref<T>& operator*() const { return get(); }
    TheOne& operator=(Ref<T> value) {
        *held = std::move(value);
        return *this;
    }

    // Whether a newcomer serves. Ask at its creation and again at its start: whoever made it may have ended the former
    // one only afterwards.
    bool take(T& newcomer) const {
        Ref<T>& one = get();
        if (!one) one = newcomer;
        return one == &newcomer;
    }
    // One that is in the scene already, though it has not entered itself.
    Ref<T>& look() const {
        Ref<T>& one = get();
        if (!one)
            World::current().each<T>([&](T& c) {
                if (!one && c.object().isActive() && !c.isEnding()) one = c;
            });
        return one;
    }

private:
    PerWorld<Ref<T>> held;
};
template <class T> inline constexpr bool isPerWorld<TheOne<T>> = true;

}
