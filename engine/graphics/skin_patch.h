#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// The part of a skin that a mark covers, cut out of the undeformed mesh along the edges of the mark's box. All skins of
// a body share one rest pose.
struct SkinCutting {
    struct Corner { // a point in a triangle of the skin
        std::array<uint32_t, 3> vertices{};
        Vector3 weights{0};
    };
    std::vector<Corner> corners;
    std::vector<Vector2> at;    // position of each corner in the box, seen along the projection
    std::vector<Vector2> depth; // x: depth in the box; y: how directly the surface faces the projector, up to 1
    std::vector<uint32_t> triangles;
    Bounds bounds; // in the rest pose
};

// A mark's box and position in the rest pose, which all skins of a body share.
struct RestBox {
    Matrix box{0};
    Vector3 point{0};
    bool operator==(const RestBox&) const = default;
};

// Finds the part of a skin under a mark. It is determined once, in the rest pose, so that the mark keeps its place
// however the body moves, and never shows on the belly behind a marked hand.
class SkinPatch {
public:
    using Cutting = std::shared_ptr<const SkinCutting>;
    SkinPatch(SkinnedMeshRenderer& skin, SceneObject* holder); // `holder`: the object to which the mark is attached
    bool matches(const SkinnedMeshRenderer& other, const SceneObject* holder) const {
        return skin == &other && this->holder == holder && mesh == other.sharedMesh.get();
    }
    bool isOutdated(const SceneObject* currentHolder) const { return !skin || !matches(*skin, currentHolder); }
    bool isOnSkin() const { return limb; } // attached to one of the skin's bones

    SceneObject* attachedLimb() const { return limb; }
    // Returns where the mark is in the rest pose, given the current pose. `box` transforms a unit cube to world space;
    // `point` is the mark's position.
    RestBox toRest(const Matrix& box, const Vector3& point) const;
    // Returns the part under the mark, or null if it lies beside the skin.
    const Cutting& cover(const RestBox& mark);

private:
    struct Corner {
        Vector3 place{0}, at{0}; // `place` is in the rest pose, `at` in the cube
        float facing = 0;        // 1: directly towards the projector
    };
    void findCovered(const Matrix& box, const Vector3& point); // in the rest pose
    std::vector<uint32_t> facingTriangles(const std::vector<Corner>& corners, const Vector3& along) const;
    void keepConnected(std::vector<uint32_t>& triangles, const Vector3& point) const;
    static Cutting cut(const Mesh& rest, const std::vector<uint32_t>& triangles, const std::vector<Corner>& corners);

    Ref<SkinnedMeshRenderer> skin;
    Ref<Mesh> mesh; // other clothes replace the skin's mesh and bones
    Ref<SceneObject> holder, limb;
    RestBox covered; // for which `cutting` was made
    uint32_t meshVersion = 0;
    Cutting cutting;
};

}
