#pragma once

#include "engine/core/maths.h"

#include <vector>

namespace Vestiary {

// Packs rectangles into a larger one. Keeps a list of the maximal free rectangles (MaxRects algorithm).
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
    engine::Rect Insert(int width, int height, RectFitRule method); // all zero if it does not fit
    // Inserts all sizes of the list, always the best fitting one next. Sizes that do not fit stay in the list.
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
