#pragma once

#include "engine/scene/world.h"

// One object of a class that needs no place in the scene, made at first use.
template <class T> class Singleton : public engine::Counted {
public:
    static T& instance() {
        engine::Keep<T>& present = *m_instance;
        if (!present) {
            present = engine::make<T>();
            present->Init();
        }
        return *present;
    }
    static void Release() { m_instance = engine::Keep<T>(); }
    virtual void Init() {}

private:
    static inline engine::PerWorld<engine::Keep<T>> m_instance;
};
