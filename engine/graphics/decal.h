#pragma once

#include "engine/graphics/mark_sheet.h"

namespace engine {

// Projects its material along its forward axis onto the surfaces in its box that share a rendering layer. A decal
// attached to a limb is a mark on that limb's skin: it bends with the skin and doesn't show on others.
class DecalProjector : public Component {
public:
    Keep<Material> material;
    Vector3 size{1, 1, 1};     // width, height, depth
    Vector3 pivot{0, 0, 0.5f}; // centre of the box in the object's space, metres
    float fadeFactor = 1;
    float drawDistance = 1000;
    // Degrees by which a surface is turned away from the projector when the decal starts to fade, and when it is gone.
    // Surfaces beyond 90 degrees are never covered.
    float startAngleFade = 180, endAngleFade = 180;
    uint32_t renderingLayers = 1;
    Vector2 uvScale{1}, uvOffset{0};

    Matrix boxMatrix() const;      // from a unit cube to world space
    const PropertyBlock& values(); // the shader properties of this decal
    // The part of each skin that the decal covers, in the order of `skins`; empty if it is attached to none of them.
    const std::vector<SkinPatch::Cutting>& coverOn(std::span<SkinnedMeshRenderer* const> skins);
    // Whether an object hangs from the bones of the body that `coverOn` has found, as hair and glasses do.
    bool isOnSameBody(const SceneObject& thing) const;

private:
    SkinPatch& patchOn(SkinnedMeshRenderer& skin);
    bool attach(std::span<SkinnedMeshRenderer* const> skins); // false if the decal is on none of them
    RestBox restBox;                                          // the decal's place on the body
    Ref<SkinnedMeshRenderer> body;                            // its most detailed skin
    Ref<SceneObject> limb;
    Matrix boxInLimb{0};                           // the decal's box on `limb` when `restBox` was found
    std::vector<SkinPatch> patches;                // one for each skin seen so far
    std::vector<SkinPatch::Cutting> pieces;        // for each skin, the part that the decal covers
    std::vector<SkinPatch::Cutting> visiblePieces; // `pieces` without the triangles that other skins hide
    PropertyBlock block;
};

}
