#pragma once

#include "engine/graphics/mark_sheet.h"

namespace engine {

// Throws a picture along its forward axis onto whatever lies in its box and has a common rendering layer. One that
// hangs on a limb is a mark on that limb's skin: it bends with it, and shows on no other skin.
class DecalProjector : public Component {
public:
    Keep<Material> material;
    Vector3 size{1, 1, 1};     // width, height, depth
    Vector3 pivot{0, 0, 0.5f}; // where the middle of the box lies, in the space of its object, metres
    float fadeFactor = 1;
    float drawDistance = 1000, startAngleFade = 180, endAngleFade = 180;
    uint32_t renderingLayers = 1;
    Vector2 uvScale{1}, uvOffset{0};

    Matrix boxMatrix() const;      // a unit cube to the world
    const PropertyBlock& values(); // what its shader wants to know
    // What it covers of these skins, one after another. Empty: it hangs on none of them.
    const std::vector<SkinPatch::Cutting>& coverOn(std::span<SkinnedMeshRenderer* const> skins);

private:
    SkinPatch& patchOn(SkinnedMeshRenderer& skin);
    std::vector<SkinPatch> patches;               // of each skin that it came across
    std::vector<SkinPatch::Cutting> pieces, seen; // of the skins that were shown last, and what of them lies on top
    PropertyBlock block;
};

}
