#pragma once

#include "engine/core/maths.h"

#include <vector>

namespace Vestiary {

// Places rectangles in a larger one and remembers all the largest ones that are still free (MaxRects).
class RectPacker {
public:
    enum class RectFitRule {
        RectBestShortSideFit,
        RectBestLongSideFit,
        RectBestAreaFit,
        RectBottomLeftRule,
        RectContactPointRule
    };

    RectPacker(int width, int height, bool rotations = false) { Init(width, height, rotations); }
    void Init(int width, int height, bool rotations = false);
    engine::Rect Insert(int width, int height, RectFitRule method); // all zero when there is no room
    // All of a list, the best fitting one first each time; those without room are left in it.
    std::vector<engine::Rect> Insert(std::vector<engine::Vector2>& sizes, RectFitRule method);
    float Occupancy() const; // 0 to 1

    int binWidth = 0, binHeight = 0;
    bool allowRotations = false;
    std::vector<engine::Rect> usedRectangles, freeRectangles;

private:
    struct Fit {
        engine::Rect place;
        float first = 1e30f, second = 1e30f; // smaller is better
        bool isBetterThan(const Fit& other) const {
            return first < other.first || (first == other.first && second < other.second);
        }
    };
    Fit find(float width, float height, RectFitRule method) const;
    float touching(const engine::Rect& place) const;
    void take(const engine::Rect& place);
};

}
