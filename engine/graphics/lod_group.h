#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

struct LodLevel {
    float screenHeight = 0; // the share of the screen's height below which the next level takes over
    std::vector<Ref<Renderer>> renderers;
};

// Shows one of several sets of renderers, by how large the group looks.
class LodGroup : public Component {
public:
    std::vector<LodLevel> levels; // finest first
    float size = 1;               // metres across; `recalculateBounds` measures it
    Vector3 center{0};            // local
    static inline float bias = 1; // above 1 keeps fine levels longer

    void setLevels(std::vector<LodLevel> levels) { this->levels = std::move(levels); }
    void recalculateBounds();
    void force(int level) { forced = level; } // -1: it chooses by itself
    int levelAt(float screenHeight) const;    // -1: too small to be shown
    int levelFor(const class Camera& camera) const;

private:
    int forced = -1;
};

}
