#pragma once

#include "engine/graphics/material.h"
#include "engine/scene/component.h"

namespace Hestan {

// Merges the meshes below its object into one when it starts.
class StaticBatch : public engine::Component {
public:
    engine::Keep<engine::Material> CombineMaterial;
    void onStart() override;
};

}
