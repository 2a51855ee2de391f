#pragma once

#include "engine/graphics/lod_group.h"
#include "engine/scene/world.h"

namespace Varnholt::GamePlay {

// Takes the levels of detail of all parts together into two levels for the whole, as fine as the quality level allows.
class LODGroupRecombine : public engine::Component {
public:
    engine::Ref<engine::LodGroup> lODGroup;
    // Shares of the screen's height at which a level ends.
    float Lod0TransitionHeight = 0.28f, Lod1TransitionHeight = 0.03f, Lod2TransitionHeight = 0;

    void Recombine();
    void EnableLod(bool enable); // off: it stays at the coarse one
};

}
