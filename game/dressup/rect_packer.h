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
        engine::Rect rect;
        float score = 1e30f, tieBreaker = 1e30f; // smaller is better
        bool isBetterThan(const Fit& other) const {
            return score < other.score || (score == other.score && tieBreaker < other.tieBreaker);
        }
    };
    Fit find(float width, float height, RectFitRule method) const;
    float touchingLength(const engine::Rect& rect) const;
    void occupy(const engine::Rect& rect);
};

}
