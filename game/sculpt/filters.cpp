/*
 * Smooths a mesh by pulling vertices towards the mean of their neighbours. Overloads without
 * attributes select the whole mesh, and those that take triangles build a Neighbours from them;
 * both lead to the overload that does the work. The input stays as it is and a new list is
 * returned, so the order of the vertices doesn't affect the result.
 */
#include "game/sculpt/geometry.h"

using namespace engine;

static constexpr size_t progressThreshold = 20000; // number of vertices from which progress is reported
static const SculptingAttributes everywhere{.includeWholeMesh = true};

// The radius is measured after the model's transform, and a vertex exactly on it counts.
static bool isSelected(const Vector3& vertex, const SculptingAttributes& atr) {
    return atr.includeWholeMesh ||
           distance(Transformations::TransformPoint(atr.transformModelData, vertex), atr.worldPoint) <= atr.radius;
}

static void reportProgress(size_t done, size_t count) {
    if (count >= progressThreshold) sculptingProgress = float(done) / float(count);
}

Vertices LaplacianFilterSmoothing::LaplacianFilter(const Vertices& vertices, const Indices& triangles,
                                                   float intensity) {
    return LaplacianFilter(vertices, triangles, intensity, everywhere);
}

Vertices LaplacianFilterSmoothing::LaplacianFilter(const Vertices& vertices, const Indices& triangles, float intensity,
                                                   const SculptingAttributes& atr) {
    return LaplacianFilter(vertices, Neighbours(vertices, triangles), intensity, atr);
}

Vertices LaplacianFilterSmoothing::LaplacianFilter(const Vertices& origin, const Neighbours& neighbours,
                                                   float intensity, const SculptingAttributes& atr) {
    Vertices result = origin;
    // At full intensity a vertex goes 15% of the way: from 0, with its neighbours' mean at 1, it
    // ends at 0.15.
    float fraction = clamp(intensity, 0, 1) * 0.15f;
    for (size_t k = 0; k < origin.size(); ++k) {
        auto others = neighbours.ofVertex(k);
        if (others.empty() || !isSelected(origin[k], atr)) continue;
        Vector3 sum(0);
        for (int other : others) sum += origin[size_t(other)];
        result[k] = origin[k] + (sum / float(others.size()) - origin[k]) * fraction;
        reportProgress(k, origin.size());
    }
    sculptingProgress = 0;
    return result;
}

Vertices HCFilterSmoothing::HCFilter(const Vertices& inVerts, const Indices& inTris, float intensity) {
    return HCFilter(inVerts, inTris, everywhere, intensity);
}

Vertices HCFilterSmoothing::HCFilter(const Vertices& inVerts, const Indices& inTris, const SculptingAttributes& atr,
                                     float intensity) {
    return HCFilter(inVerts, Neighbours(inVerts, inTris), atr, intensity);
}

Vertices HCFilterSmoothing::HCFilter(const Vertices& origin, const Neighbours& neighbours,
                                     const SculptingAttributes& atr, float intensity) {
    size_t groups = neighbours.groupCount();
    // One entry for each group of vertices at the same position. `offsets` leads to the mean of the neighbours.
    Vertices original(groups), moved(groups), offsets(groups, Vector3(0));
    // Runs backwards so that the vertex with the lowest index in a group is written last and
    // decides its position.
    for (size_t i = origin.size(); i-- > 0;) original[size_t(neighbours.groupOf(i))] = origin[i];
    std::vector<char> selected(groups);
    for (size_t g = 0; g < groups; ++g) {
        moved[g] = original[g];
        auto others = neighbours.ofGroup(g);
        // Decided once for a group, so that copies along a seam move together or not at all.
        // Unselected groups keep an offset of 0, which still counts in their neighbours' means.
        selected[g] = !others.empty() && isSelected(original[g], atr);
        if (!selected[g]) continue;
        Vector3 sum(0);
        for (int other : others) sum += original[size_t(other)];
        moved[g] = sum / float(others.size());
        offsets[g] = moved[g] - original[g];
    }
    float back = clamp(intensity, 0, 1);
    Vertices result = origin;
    for (size_t i = 0; i < origin.size(); ++i) {
        size_t g = size_t(neighbours.groupOf(i));
        if (!selected[g]) continue;
        auto others = neighbours.ofGroup(g);
        Vector3 around(0);
        for (int other : others) around += offsets[size_t(other)];
        // With `back` at 0 the vertex stays at the mean; higher values return it further. If its
        // group has moved by 1 and the neighbours by 0, a `back` of 1 leaves it 1 - 0.94 = 0.06
        // from its start. This needs the offsets of all neighbours, hence the separate loop.
        result[i] = moved[g] - (offsets[g] * 0.94f + around * (0.06f / float(others.size()))) * back;
        reportProgress(i, origin.size());
    }
    sculptingProgress = 0;
    return result;
}
