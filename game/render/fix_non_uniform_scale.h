#pragma once

#include "engine/scene/world.h"

// Editor tool: moves an object's non-uniform scale to a new child with its mesh, so that the object's other children
// are no longer skewed.
class FixNonUniformScale : public engine::Component {
public:
    bool running = false;
    void Run(); // calls MakeUniform, then removes this component
    void MakeUniform();
};
