/*
 * Finds places for rectangles in a bin of fixed size. The free space is held as rectangles that
 * may overlap each other, and each candidate place is the lower corner of one of them. Both Insert
 * methods let find score the candidates and pass the winner to occupy, which records it and cuts
 * it out of the free space. Init has to run first, which the constructor sees to, and a later Init
 * empties the bin again.
 */
#include "game/dressup/rect_packer.h"

#include <algorithm>

using namespace engine;

namespace Vestiary {

void RectPacker::Init(int width, int height, bool rotations) {
    binWidth = width, binHeight = height, allowRotations = rotations;
    usedRectangles.clear();
    freeRectangles = {{0, 0, float(width), float(height)}};
}

// Returns the length of the rectangle's border that touches the bin's edge or other rectangles.
float RectPacker::touchingLength(const Rect& rect) const {
    auto shared = [](float a, float aEnd, float b, float bEnd) {
        return std::max(0.0f, std::min(aEnd, bEnd) - std::max(a, b));
    };
    float right = rect.x + rect.width, top = rect.y + rect.height, sum = 0;
    if (rect.x == 0 || right == float(binWidth)) sum += rect.height;
    if (rect.y == 0 || top == float(binHeight)) sum += rect.width;
    for (const Rect& other : usedRectangles) {
        if (other.x == right || other.x + other.width == rect.x)
            sum += shared(other.y, other.y + other.height, rect.y, top);
        if (other.y == top || other.y + other.height == rect.y)
            sum += shared(other.x, other.x + other.width, rect.x, right);
    }
    return sum;
}

RectPacker::Fit RectPacker::find(float width, float height, RectFitRule method) const {
    Fit best;
    auto look = [&](float w, float h) {
        for (const Rect& free : freeRectangles) {
            if (free.width < w || free.height < h) continue;
            float spareWidth = free.width - w, spareHeight = free.height - h;
            Fit fit{{free.x, free.y, w, h}};
            switch (method) {
            case RectFitRule::RectBestShortSideFit:
                // A 10 x 6 piece in a free 15 x 8 rectangle leaves 5 and 2, so the score is 2 and
                // the tie-breaker 5.
                fit.score = std::min(spareWidth, spareHeight), fit.tieBreaker = std::max(spareWidth, spareHeight);
                break;
            case RectFitRule::RectBestLongSideFit:
                fit.score = std::max(spareWidth, spareHeight), fit.tieBreaker = 0;
                break; // the first of several equal fits is kept
            case RectFitRule::RectBestAreaFit:
                fit.score = free.width * free.height - w * h, fit.tieBreaker = std::min(spareWidth, spareHeight);
                break;
            case RectFitRule::RectBottomLeftRule: fit.score = free.y + h, fit.tieBreaker = free.x; break;
            case RectFitRule::RectContactPointRule: fit.score = -touchingLength(fit.rect), fit.tieBreaker = 0; break;
            }
            if (fit.isBetterThan(best)) best = fit;
        }
    };
    look(width, height);
    // Runs second, so a rotated fit replaces an upright one only if it is strictly better.
    if (allowRotations && width != height) look(height, width);
    return best;
}

Rect RectPacker::Insert(int width, int height, RectFitRule method) {
    Rect rect = find(float(width), float(height), method).rect;
    // A zero height means that nothing fitted. With rotations allowed, a 10 x 6 request can come
    // back as 6 x 10.
    if (rect.height > 0) occupy(rect);
    return rect;
}

std::vector<Rect> RectPacker::Insert(std::vector<Vector2>& sizes, RectFitRule method) {
    std::vector<Rect> placed;
    while (!sizes.empty()) {
        Fit best;
        size_t chosen = 0;
        // All remaining sizes are scored again in each round, because the last placement has
        // changed the free space. The result is therefore in the order of placement, not in the
        // order of the input.
        for (size_t i = 0; i < sizes.size(); ++i)
            if (Fit fit = find(sizes[i].x, sizes[i].y, method); fit.isBetterThan(best)) best = fit, chosen = i;
        if (best.rect.height <= 0) break;
        occupy(best.rect);
        placed.push_back(best.rect);
        sizes.erase(sizes.begin() + ptrdiff_t(chosen));
    }
    return placed;
}

void RectPacker::occupy(const Rect& rect) {
    usedRectangles.push_back(rect);
    float right = rect.x + rect.width, top = rect.y + rect.height;
    std::vector<Rect> left, cut; // untouched free rectangles; remains of the others
    for (const Rect& free : freeRectangles) {
        float freeRight = free.x + free.width, freeTop = free.y + free.height;
        if (rect.x >= freeRight || right <= free.x || rect.y >= freeTop || top <= free.y) {
            left.push_back(free);
            continue;
        }
        // Each strip spans the full width or height of the free rectangle, so strips can overlap.
        // A 4 x 3 piece at the origin of a free 10 x 10 leaves (0, 3, 10, 7) and (4, 0, 6, 10),
        // which share a corner of 6 x 7.
        if (rect.y > free.y) cut.push_back({free.x, free.y, free.width, rect.y - free.y});
        if (top < freeTop) cut.push_back({free.x, top, free.width, freeTop - top});
        if (rect.x > free.x) cut.push_back({free.x, free.y, rect.x - free.x, free.height});
        if (right < freeRight) cut.push_back({right, free.y, freeRight - right, free.height});
    }
    auto holds = [](const Rect& a, const Rect& b) {
        return b.x >= a.x && b.y >= a.y && b.x + b.width <= a.x + a.width && b.y + b.height <= a.y + a.height;
    };
    for (size_t i = 0; i < cut.size(); ++i) { // only new rectangles can lie within others
        bool isWithin = std::any_of(left.begin(), left.end(), [&](auto& other) { return holds(other, cut[i]); });
        // Of two identical remains the earlier one stays; without the index test each would rule
        // out the other and the space would be lost.
        for (size_t k = 0; k < cut.size() && !isWithin; ++k)
            isWithin = k != i && holds(cut[k], cut[i]) && (k < i || !holds(cut[i], cut[k]));
        if (!isWithin) left.push_back(cut[i]);
    }
    freeRectangles = std::move(left);
}

float RectPacker::Occupancy() const {
    float used = 0;
    for (const Rect& one : usedRectangles) used += one.width * one.height;
    // A bin without area counts as empty, which avoids a division by zero.
    return binWidth && binHeight ? used / (float(binWidth) * float(binHeight)) : 0;
}

}
