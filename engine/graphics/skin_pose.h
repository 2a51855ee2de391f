#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// How a skin is bent at one moment, so that another thread can bend it.
struct SkinPose {
    Keep<Mesh> mesh;
    std::vector<Matrix> bones;                                      // from the mesh to the renderer's object
    std::vector<std::pair<int, float>> shapes;                      // the blend shapes that count, and their weights
    std::vector<Vector3> bend(std::vector<Vector3> vertices) const; // the mesh's own ones, wherever they are by now
};
SkinPose poseNow(SkinnedMeshRenderer& skin);

}
