#pragma once

#include "engine/graphics/skin_patch.h"

namespace engine {

// What is left of each piece where another skin lies over it: a sticker on a shirt is not on the back below, and one on
// a mouth is not on the tongue. `depth`: of the mark's box, metres.
std::vector<SkinPatch::Cutting> uppermost(const std::vector<SkinPatch::Cutting>& pieces, float depth);

// Marks on one skin as one mesh, which bends with it.
class MarkSheet {
public:
    Keep<Mesh> mesh = make<Mesh>();
    void restart() { cuttings.clear(); }
    void add(const SkinPatch::Cutting& cutting) { cuttings.push_back(cutting); }
    bool isUnder(const SkinCutting& other) const; // one of them
    void bend(const Mesh& skin);                  // as it is shown now

private:
    void join();
    std::vector<SkinPatch::Cutting> cuttings, joined;
    const Mesh* takenFrom = nullptr; // only compared
    uint32_t takenVersion = 0;
};

}
