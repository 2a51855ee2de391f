#pragma once

#include "engine/scene/object.h"

// Makes two objects pass through each other or collide again, until the next call.
void setPassThrough(engine::SceneObject& one, engine::SceneObject& other, bool passes);

// Lets two objects pass through each other while it exists, such as a worn tool and the body, or a hand and a rope.
class PassThrough {
public:
    using SceneObject = engine::SceneObject;
    PassThrough() = default;
    PassThrough(engine::Ref<SceneObject> one, engine::Ref<SceneObject> other);
    PassThrough(PassThrough&& from) noexcept
        : one(std::exchange(from.one, nullptr)), other(std::exchange(from.other, nullptr)) {}
    PassThrough& operator=(PassThrough&& from);
    ~PassThrough() { end(); }

    void end();            // makes them collide again
    void renew();          // disables the collisions again, in case other code has enabled them
    bool areApart() const; // true when no collider's bounds overlap with the other object's
    explicit operator bool() const { return one && other; }

private:
    engine::Ref<SceneObject> one, other;
};
