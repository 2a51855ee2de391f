#pragma once

#include "engine/graphics/renderer.h"
#include "game/sculpt/model_data.h"

// Copies the colours of the finest mesh, which is sculpted, to the coarser meshes that are shown from a distance. Each
// vertex gets the colour of the nearest vertex in the finest mesh.
class CoarserLevels : public engine::Counted {
public:
    explicit CoarserLevels(engine::SkinnedMeshRenderer& finest);
    void paint(); // does nothing until the nearest vertices have been found

private:
    struct Level {
        engine::Ref<engine::SkinnedMeshRenderer> renderer;
        Indices vertices;   // the skin's vertices in this mesh
        Indices nearest;    // for each entry of `vertices`, the nearest vertex in the finest mesh
        bool isOwn = false; // true: the renderer has its own copy of the mesh
    };
    void find(size_t level);
    engine::Ref<engine::SkinnedMeshRenderer> finest;
    std::vector<Level> levels;
};
