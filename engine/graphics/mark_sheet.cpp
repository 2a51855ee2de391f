/*
 * Removes the parts of a mark that another skin covers and joins the remaining pieces into one
 * mesh that follows the skin. `removeHidden` draws each piece into a coarse grid of nearest depths
 * and compares its triangles with the grids of the other pieces. A `MarkSheet` collects cuttings
 * after `restart`; `bend` rebuilds the mesh if the list has changed and then computes places and
 * normals from the skin's current vertices.
 */
#include "engine/graphics/mark_sheet.h"

#include <algorithm>

namespace engine {

// --- hidden parts

namespace {
// A grid of depths: how close a piece comes to the projector in each cell.
class DepthGrid {
public:
    static constexpr int cells = 32;
    static constexpr float nothing = 1e9f;
    explicit DepthGrid(const SkinCutting& piece) {
        heights.fill(nothing);
        for (size_t t = 0; t < piece.triangles.size(); t += 3)
            eachCell(piece, t, [&](size_t cell, float height) {
                heights[cell] = std::min(heights[cell], height);
                // False lets `eachCell` continue through the whole triangle.
                return false;
            });
    }
    float at(size_t cell) const { return heights[cell]; }

    // Calls `see` for each cell whose centre lies in a triangle, until it returns true.
    template <class See> static bool eachCell(const SkinCutting& piece, size_t t, const See& see) {
        Vector2 corners[3];
        float height[3];
        for (size_t i = 0; i < 3; ++i) {
            uint32_t corner = piece.triangles[t + i];
            // Places are centred on zero: -0.5 to 0.5 becomes 0 to 32, so 0.25 lands at 24.
            corners[i] = (piece.at[corner] + 0.5f) * float(cells), height[i] = piece.depth[corner].x;
        }
        Vector2 ab = corners[1] - corners[0], ac = corners[2] - corners[0];
        // Twice the signed area. Its sign cancels out in `b` and `c`, so both windings work, and
        // triangles with almost no area are skipped before the division.
        float area = ab.x * ac.y - ab.y * ac.x;
        if (std::abs(area) < 1e-9f) return false;
        Vector2 low = glm::min(corners[0], glm::min(corners[1], corners[2])),
                high = glm::max(corners[0], glm::max(corners[1], corners[2]));
        auto cellOf = [](float place) { return std::clamp(int(place), 0, cells - 1); };
        for (int y = cellOf(low.y); y <= cellOf(high.y); ++y)
            for (int x = cellOf(low.x); x <= cellOf(high.x); ++x) {
                Vector2 p = Vector2(x, y) + 0.5f - corners[0];
                // Weights of the second and third corner at the cell's centre; the first has the
                // rest. The same weights interpolate the height below.
                float b = (p.x * ac.y - p.y * ac.x) / area, c = (ab.x * p.y - ab.y * p.x) / area;
                if (b < 0 || c < 0 || b + c > 1) continue;
                if (see(size_t(y * cells + x), height[0] + (height[1] - height[0]) * b + (height[2] - height[0]) * c))
                    return true;
            }
        return false;
    }

private:
    std::array<float, size_t(cells) * cells> heights;
};
}

// Copies only the corners that the given triangles use, numbered by first use: 7, 4, 9, 4, 9, 2
// becomes 0, 1, 2, 1, 2, 3. `~0u` marks a corner not copied yet. Returns null if no triangle is
// left.
static SkinPatch::Cutting keep(const SkinCutting& from, const std::vector<uint32_t>& triangles) {
    if (triangles.empty()) return nullptr;
    auto kept = std::make_shared<SkinCutting>();
    kept->bounds = from.bounds;
    std::vector<uint32_t> numbers(from.corners.size(), ~0u);
    for (uint32_t corner : triangles) {
        if (numbers[corner] == ~0u) {
            numbers[corner] = uint32_t(kept->corners.size());
            kept->corners.push_back(from.corners[corner]);
            kept->at.push_back(from.at[corner]);
            kept->depth.push_back(from.depth[corner]);
        }
        kept->triangles.push_back(numbers[corner]);
    }
    return kept;
}

std::vector<SkinPatch::Cutting> removeHidden(const std::vector<SkinPatch::Cutting>& pieces, float depth) {
    auto isThere = [](auto& piece) { return piece != nullptr; };
    if (std::ranges::count_if(pieces, isThere) < 2) return pieces;
    // All grids must exist before the first test, since each piece is compared with the others.
    // Indices match `pieces`, and absent pieces stay absent in the result.
    std::vector<std::optional<DepthGrid>> depthGrids(pieces.size());
    for (size_t i = 0; i < pieces.size(); ++i)
        if (pieces[i]) depthGrids[i].emplace(*pieces[i]);
    // 3 mm, as a fraction of the box's depth. A skin hides another one only at a larger distance.
    float minGap = 0.003f / std::max(depth, 0.003f);
    std::vector<SkinPatch::Cutting> seen(pieces.size());
    for (size_t i = 0; i < pieces.size(); ++i) {
        if (!pieces[i]) continue;
        auto isSeen = [&](size_t cell, float height) {
            // A cell that the other piece doesn't reach holds `nothing`, which is too far away to
            // hide anything.
            for (size_t other = 0; other < depthGrids.size(); ++other)
                if (other != i && depthGrids[other] && depthGrids[other]->at(cell) < height - minGap) return false;
            return true;
        };
        const SkinCutting& piece = *pieces[i];
        std::vector<uint32_t> kept;
        for (size_t t = 0; t < piece.triangles.size(); t += 3) {
            // Corners are tested too because a small triangle may contain no cell's centre. One
            // visible sample keeps the entire triangle.
            auto isCornerSeen = [&](uint32_t corner) {
                constexpr int cells = DepthGrid::cells;
                auto cellOf = [](float place) { return std::clamp(int((place + 0.5f) * float(cells)), 0, cells - 1); };
                return isSeen(size_t(cellOf(piece.at[corner].y) * cells + cellOf(piece.at[corner].x)),
                              piece.depth[corner].x);
            };
            auto corners = std::span(piece.triangles).subspan(t, 3);
            if (std::ranges::any_of(corners, isCornerSeen) || DepthGrid::eachCell(piece, t, isSeen))
                kept.insert(kept.end(), corners.begin(), corners.end());
        }
        // An untouched piece keeps its pointer, so a sheet that receives it again finds its list
        // unchanged and needn't be joined anew.
        seen[i] = kept.size() == piece.triangles.size() ? pieces[i] : keep(piece, kept);
    }
    return seen;
}

// --- combined marks

bool MarkSheet::mayOverlap(const SkinCutting& other) const {
    // Dereferences each cutting, as `join` does, so the null entries that `removeHidden` can
    // return must not be added.
    return std::ranges::any_of(cuttings, [&](auto& cutting) { return cutting->bounds.intersects(other.bounds); });
}

void MarkSheet::join() {
    mesh->isDynamic = true;
    auto &at = mesh->uv[0].write(), &depth = mesh->uv[1].write();
    at.clear(), depth.clear();
    std::vector<uint32_t> triangles;
    for (auto& cutting : cuttings) {
        // Shifts the indices by the corners joined so far, hence before `at` grows. After a piece
        // with 5 corners, corner 2 of the next one becomes 7.
        for (uint32_t corner : cutting->triangles) triangles.push_back(corner + uint32_t(at.size()));
        at.insert(at.end(), cutting->at.begin(), cutting->at.end());
        depth.insert(depth.end(), cutting->depth.begin(), cutting->depth.end());
    }
    // Only makes room. The places are filled in by `bend`, which can't return early because
    // `lastSkin` is reset here.
    mesh->vertices.write().resize(at.size());
    mesh->setTriangles(triangles);
    joined = cuttings;
    lastSkin = nullptr;
}

void MarkSheet::bend(const Mesh& skin) {
    if (cuttings != joined) join();
    uint32_t version = skin.vertices.version;
    // The exchange comes first so that the skin is remembered in either case. The same skin with
    // the same vertex version needs no work.
    if (std::exchange(lastSkin, &skin) == &skin && lastVersion == version) return;
    lastVersion = version;
    auto &places = mesh->vertices.write(), &normals = mesh->normals.write();
    bool hasNormals = skin.normals.size() == skin.vertices.size();
    normals.resize(hasNormals ? places.size() : 0);
    auto blend = [](const std::vector<Vector3>& list, const SkinCutting::Corner& corner) {
        // A weight of 1 means that the corner coincides with a vertex of the skin, so the other
        // two needn't be read.
        if (corner.weights.x == 1) return list[corner.vertices[0]];
        return list[corner.vertices[0]] * corner.weights.x + list[corner.vertices[1]] * corner.weights.y +
               list[corner.vertices[2]] * corner.weights.z;
    };
    // Runs through cuttings and corners in the same order as `join`, so that each place meets its
    // own texture coordinates.
    size_t i = 0;
    for (auto& cutting : cuttings)
        for (const SkinCutting::Corner& corner : cutting->corners) {
            places[i] = blend(skin.vertices, corner);
            if (hasNormals) normals[i] = blend(skin.normals, corner);
            ++i;
        }
}

}
