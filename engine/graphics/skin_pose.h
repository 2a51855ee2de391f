#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// A snapshot of a skin's bones and blend shapes, with which another thread can deform the mesh.
struct SkinPose {
    Keep<Mesh> mesh;
    std::vector<Matrix> bones;                 // from mesh space to the renderer's object
    std::vector<std::pair<int, float>> shapes; // index and weight of each active blend shape
    // Deforms the mesh's vertices; they may have been edited since the snapshot.
    std::vector<Vector3> bend(std::vector<Vector3> vertices) const;
};
SkinPose currentPose(SkinnedMeshRenderer& skin);

}
