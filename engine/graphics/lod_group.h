#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

struct LodLevel {
    float screenHeight = 0; // fraction of the screen's height below which the next level is shown
    std::vector<Ref<Renderer>> renderers;
};

// Shows one of several sets of renderers, depending on the group's height on the screen.
class LodGroup : public Component {
public:
    std::vector<LodLevel> levels; // most detailed first
    float size = 1;               // largest dimension, metres; computed by `recalculateBounds`
    Vector3 center{0};            // centre of the group, in the object's space
    bool hidesWhenSmall = true;   // false: the last level is shown even below its screenHeight
    static inline float bias = 1; // above 1 shows detailed levels from further away

    void setLevels(std::vector<LodLevel> levels) { this->levels = std::move(levels); }
    void recalculateBounds();
    void force(int level) { forced = level; } // shows this level permanently; -1: chooses by size again
    int levelAt(float screenHeight) const;    // -1 when too small to be shown
    int levelFor(const class Camera& camera) const;

private:
    int forced = -1;
};

}
