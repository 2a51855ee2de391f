#pragma once

#include "engine/scene/world.h"

// A tool for whoever builds scenes: moves an object's uneven scale to a child that carries its mesh, so that what hangs
// on the object is no longer skewed.
class FixNonUniformScale : public engine::Component {
public:
    bool running = false;
    void Run(); // once, then it removes itself
    void MakeUniform();
};
