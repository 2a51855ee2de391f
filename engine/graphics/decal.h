#pragma once

#include "engine/graphics/skin_patch.h"

namespace engine {

// Throws a picture along its forward axis onto whatever lies in its box and has a common rendering layer. One that hangs
// on a limb is a mark on that limb's skin: it bends with it, and shows on no other skin.
class DecalProjector : public Component {
public:
    Keep<Material> material;
    Vector3 size{1, 1, 1}; // width, height, depth
    Vector3 pivot{0, 0, 0.5f}; // where the middle of the box lies, in the space of its object, metres
    float fadeFactor = 1;
    float drawDistance = 1000, startAngleFade = 180, endAngleFade = 180;
    uint32_t renderingLayers = 1;
    Vector2 uvScale{1}, uvOffset{0};

    Matrix boxMatrix() const; // a unit cube to the world
    const PropertyBlock& values(); // what its shader wants to know
    SkinPatch& patchOn(SkinnedMeshRenderer& skin);

private:
    std::vector<SkinPatch> patches; // of each skin that it came across
    PropertyBlock block;
};

}
