#pragma once

#include "engine/ui/panels.h"

#include <optional>

namespace engine {

// The rectangle that a canvas covers in the world, for comparing which of two canvases is in front.
struct PanelPlace {
    const CanvasDrawing* drawing = nullptr;
    int sortingOrder = 0;
    Vector3 middle{0}, right{0}, up{0}; // `right`, `up`: from the middle to the edges
    Vector3 normal{0};
    float distance = 0; // metres; smaller ones are in front
    // The cone from the viewer's eye around the rectangle: its axis, and the sine and cosine of half its angle.
    Vector3 axis{0};
    float sine = 1, cosine = 0;

    static PanelPlace of(const CanvasDrawing& drawing);
    // Returns on which side of this plane the other rectangle is: 1 or -1 along the normal, 0 if it is in the plane.
    // Not set if the plane cuts it.
    std::optional<int> sideOf(const PanelPlace& other) const;
    bool isLaterThan(const PanelPlace& other) const { return drawing->number > other.drawing->number; }
    bool isDrawnAfter(const PanelPlace& other) const {
        return distance != other.distance ? distance < other.distance : isLaterThan(other);
    }
    bool intersects(const PanelPlace& other) const { return !sideOf(other) && !other.sideOf(*this); }
    void setCone(const Vector3& eye);
    bool mayOverlap(const PanelPlace& other) const {
        return dot(axis, other.axis) > cosine * other.cosine - sine * other.sine;
    }
    bool isInPlaneOf(const PanelPlace& other) const { return sideOf(other) == 0 || other.sideOf(*this) == 0; }
    bool isInFrontOf(const PanelPlace& other, const Vector3& eye) const; // false if neither can cover the other
    bool hides(const Vector3& point, const Vector3& eye) const;          // also if the point is in front of the plane
};

// Reduces the distance of each canvas that must be in front of another one, but isn't. `isInFront` compares two places;
// its result must not depend on their distances.
template <class Place, class Compare> void bringForward(std::vector<Place>& places, Compare isInFront) {
    constexpr int maxRounds = 4; // three canvases can cover one another, which no order can show
    enum Result : uint8_t { Unknown, Behind, InFront };
    static thread_local std::vector<Result> results; // of each pair, because a comparison is slow
    results.assign(places.size() * places.size(), Unknown);
    bool isSorted = false;
    for (int round = 0; round < maxRounds && !isSorted; ++round) {
        isSorted = true;
        Result* result = results.data();
        for (Place& a : places)
            for (const Place& b : places) {
                Result& known = *result++;
                if (known == Behind || &a == &b || a.distance < b.distance || a.sortingOrder != b.sortingOrder)
                    continue;
                if (known == Unknown) known = isInFront(a, b) ? InFront : Behind;
                if (known == InFront) a.distance = b.distance * 0.99999f, isSorted = false;
            }
    }
}

}
