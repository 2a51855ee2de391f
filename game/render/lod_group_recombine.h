#pragma once

#include "engine/graphics/lod_group.h"
#include "engine/scene/world.h"

namespace Varnholt::GamePlay {

// Combines the LOD groups of all child objects into one group with two levels. The graphics quality determines how fine
// the first level is.
class LODGroupRecombine : public engine::Component {
public:
    engine::Ref<engine::LodGroup> lODGroup;
    // Fractions of the screen's height at which a level ends.
    float Lod0TransitionHeight = 0.28f, Lod1TransitionHeight = 0.03f;
    float Lod2TransitionHeight = 0; // unused; kept for existing content

    void Recombine();
    void EnableLod(bool enable); // false: always shows the coarser level
};

}
