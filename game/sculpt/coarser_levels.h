#pragma once

#include "engine/graphics/renderer.h"
#include "game/sculpt/model_data.h"

// From afar a body is shown with coarser meshes. They take the colours of the finest one, which is sculpted: each
// vertex has the one of its nearest.
class CoarserLevels : public engine::Counted {
public:
    explicit CoarserLevels(engine::SkinnedMeshRenderer& finest);
    void paint(); // once it is known which ones are near

private:
    struct Level {
        engine::Ref<engine::SkinnedMeshRenderer> renderer;
        Indices vertices, nearest; // those that are skin, and of each the nearest in the finest mesh
        bool isOwn = false;        // it has a mesh of its own to be painted
    };
    void find(size_t level);
    engine::Ref<engine::SkinnedMeshRenderer> finest;
    std::vector<Level> levels;
};
