#pragma once

#include "engine/scene/object.h"

// Whether they pass through each other, until this is called anew.
void letPass(engine::SceneObject& one, engine::SceneObject& other, bool passes);

// Two things that pass through each other as long as this lives: a tool and the body that wears it, a hand and a rope.
class Passing {
public:
    using SceneObject = engine::SceneObject;
    Passing() = default;
    Passing(engine::Ref<SceneObject> one, engine::Ref<SceneObject> other);
    Passing(Passing&& from) noexcept
        : one(std::exchange(from.one, nullptr)), other(std::exchange(from.other, nullptr)) {}
    Passing& operator=(Passing&& from);
    ~Passing() { end(); }

    void end();           // they collide again
    void renew();         // somebody else may have let them collide
    bool isApart() const; // nothing of one reaches into the other
    explicit operator bool() const { return one && other; }

private:
    engine::Ref<SceneObject> one, other;
};
