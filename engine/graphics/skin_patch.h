#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// The piece of a skin that a mark covers, cut out of the skin at rest along the edges of the mark's box. Skins of one
// body share that rest.
struct SkinCutting {
    struct Corner { // somewhere in a triangle of the skin
        std::array<uint32_t, 3> vertices{};
        Vector3 shares{0};
    };
    std::vector<Corner> corners;
    std::vector<Vector2> at,
        depth; // where each lies in the box; its depth there, and how straight it looks at the mark's eye
    std::vector<uint32_t> triangles;
    Bounds bounds; // on the resting skin
};

// Finds what lies under a mark. That is decided once, on the skin at rest: whatever the body does then, the mark stays
// on its spot, and never falls on a belly behind the hand that it is on.
class SkinPatch {
public:
    using Cutting = std::shared_ptr<const SkinCutting>;
    SkinPatch(SkinnedMeshRenderer& skin, SceneObject* holder); // what the mark hangs on
    bool isOf(const SkinnedMeshRenderer& other, const SceneObject* holder) const {
        return skin == &other && this->holder == holder;
    }
    bool isOld(const SceneObject* present) const { return !skin || holder != present; }
    bool isOnSkin() const { return limb; } // it hangs on one of the skin's bones

    // `box`: a unit cube to the world, `point`: where the mark is. None: it lies beside the skin.
    const Cutting& cover(const Matrix& box, const Vector3& point);

private:
    struct Corner {
        Vector3 place{0}, at{0}; // on the resting skin, in the cube
        float facing = 0;        // 1: straight towards the mark's eye
    };
    void choose(const Matrix& box, const Vector3& point); // on the resting skin
    std::vector<uint32_t> facingTriangles(const std::vector<Corner>& corners, const Vector3& along) const;
    void keepConnected(std::vector<uint32_t>& triangles, const Vector3& point) const;
    static Cutting cut(const Mesh& rest, const std::vector<uint32_t>& triangles, const std::vector<Corner>& corners);

    Ref<SkinnedMeshRenderer> skin;
    Ref<SceneObject> holder, limb;
    size_t bone = 0;
    Matrix chosenAt{0}; // the cube, as seen from the limb
    uint32_t form = 0;
    Cutting cutting;
};

}
