#pragma once

#include "engine/graphics/skin_patch.h"

namespace engine {

// Removes the triangles that another skin hides: a sticker on a shirt doesn't show on the back below, and one on the
// mouth doesn't show on the tongue. `depth` is that of the mark's box in metres.
std::vector<SkinPatch::Cutting> removeHidden(const std::vector<SkinPatch::Cutting>& pieces, float depth);

// Combines the marks on one skin into one mesh that bends with the skin.
class MarkSheet {
public:
    Keep<Mesh> mesh = make<Mesh>();
    void restart() { cuttings.clear(); }
    void add(const SkinPatch::Cutting& cutting) { cuttings.push_back(cutting); }
    bool mayOverlap(const SkinCutting& other) const; // whether any mark may touch `other`
    void bend(const Mesh& skin);                     // moves the vertices to the current shape of `skin`

private:
    void join();
    std::vector<SkinPatch::Cutting> cuttings, joined;
    const Mesh* lastSkin = nullptr; // never dereferenced
    uint32_t lastVersion = 0;
};

}
