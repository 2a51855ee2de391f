#pragma once

#include "engine/scene/world.h"

// A single instance of a class that isn't part of the scene, created at first use.
template <class T> class Singleton : public engine::Counted {
public:
    static T& instance() {
        engine::Keep<T>& present = *stored;
        if (!present) {
            present = engine::make<T>();
            present->Init();
        }
        return *present;
    }
    static void Release() { stored = engine::Keep<T>(); }
    virtual void Init() {}

private:
    static inline engine::PerWorld<engine::Keep<T>> stored;
};
