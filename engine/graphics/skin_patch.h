#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// The piece of a skin that lies under a mark, and bends with it. What it covers is decided once, on the skin at rest:
// whatever the body does then, the mark stays on its spot, and never falls on a belly behind the hand that it is on.
class SkinPatch {
public:
    SkinPatch(SkinnedMeshRenderer& skin, SceneObject* holder); // what the mark hangs on
    bool isOf(const SkinnedMeshRenderer& other, const SceneObject* holder) const { return skin == &other && this->holder == holder; }
    bool isOld(const SceneObject* present) const { return !skin || holder != present; }
    bool isOnSkin() const { return limb; } // it hangs on one of the skin's bones

    // `box`: a unit cube to the world, `point`: where the mark is. `bent`: the skin in the world, as it is shown now.
    // Texture coordinates are places in the cube. None: it lies beside the skin.
    Mesh* cover(const Matrix& box, const Vector3& point, const Mesh& bent);

private:
    struct Corner {
        Vector3 place{0}, at{0}; // on the resting skin, in the cube
        float facing = 0;        // 1: straight towards the mark's eye
    };
    void choose(const Matrix& box, const Vector3& point); // on the resting skin
    std::vector<uint32_t> facingTriangles(const std::vector<Corner>& corners, const Vector3& along) const;
    void keepConnected(std::vector<uint32_t>& triangles, const Vector3& point) const;
    void build(const std::vector<uint32_t>& triangles, const std::vector<Corner>& corners);

    Ref<SkinnedMeshRenderer> skin;
    Ref<SceneObject> holder, limb;
    size_t bone = 0;
    Matrix chosenAt{0}; // the cube, as seen from the limb
    uint32_t form = 0, takenVersion = 0;
    const Mesh* takenFrom = nullptr; // only compared
    std::vector<uint32_t> vertices; // of the skin
    Keep<Mesh> mesh;
};

}
