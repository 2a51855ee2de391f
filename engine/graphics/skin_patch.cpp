#include "engine/graphics/skin_patch.h"

#include "engine/graphics/skin_point.h"

#include <algorithm>
#include <unordered_map>

namespace engine {

// Finds the limb at or above `holder`. The object that physics moves has the same name as the visible bone.
SkinPatch::SkinPatch(SkinnedMeshRenderer& skin, SceneObject* holder)
    : skin(skin), mesh(skin.sharedMesh), holder(holder) {
    constexpr float nearby = 0.5f; // metres; excludes other patients, whose bones have the same names
    for (SceneObject* part = holder; part && !limb; part = part->parent())
        for (const auto& shown : skin.bones)
            if (shown && shown->name() == part->name() && distance(shown->position(), part->position()) <= nearby) {
                limb = part;
                break;
            }
}

// Finds the place nearest to `point` where the line through it meets skin that faces against `along`.
static SkinPoint skinUnder(const Mesh& shown, const Vector3& point, const Vector3& along) {
    SkinPoint best;
    best.distance = 0.15f; // metres; farther skin belongs to another part of the body
    auto triangles = shown.triangles();
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        Vector3 a = shown.vertices[triangles[t]] - point, b = shown.vertices[triangles[t + 1]] - point,
                c = shown.vertices[triangles[t + 2]] - point;
        Vector3 shares(dot(along, cross(c, b)), dot(along, cross(a, c)), dot(along, cross(b, a)));
        float sum = shares.x + shares.y + shares.z;
        if (shares.x < 0 || shares.y < 0 || shares.z < 0 || sum <= 0) continue;
        shares /= sum;
        float away = length(a * shares.x + b * shares.y + c * shares.z);
        if (away < best.distance) best.triangle = int(t / 3), best.shares = shares, best.distance = away;
    }
    return best;
}

// Near a joint, several bones move the skin, so the limb's own bone alone would lead to another place.
RestBox SkinPatch::toRest(const Matrix& box, const Vector3& point) const {
    Matrix toLimb = limb->inverseMatrix(), toVisible = visibleMatrix(*skin, *limb) * toLimb;
    const Mesh& shown = *skin->shownMesh();
    Vector3 along = normalized(Vector3((toVisible * box)[2]));
    if (skin->isMirrored()) along = -along; // its triangles are wound the other way
    SkinPoint place = skinUnder(shown, transformPoint(toVisible, point), along);
    if (place.triangle < 0) place = nearestSkinPoint(*skin, *limb, transformPoint(toLimb, point));
    if (place.triangle < 0) return {};
    Matrix toRest = glm::inverse(deformationAt(*skin, place)) * toVisible;
    return {toRest * box, transformPoint(toRest, point)};
}

const SkinPatch::Cutting& SkinPatch::cover(const RestBox& mark) {
    static const Cutting none;
    if (!skin || !limb || !skin->sharedMesh) return none;
    const Mesh& rest = *skin->sharedMesh;
    uint32_t newForm = rest.indices().version + rest.bonesPerVertex.version;
    if (meshVersion != newForm || mark != covered) {
        meshVersion = newForm, covered = mark;
        findCovered(mark.box, mark.point);
    }
    return cutting;
}

void SkinPatch::findCovered(const Matrix& box, const Vector3& point) {
    const Mesh& rest = *skin->sharedMesh;
    Matrix toBox = glm::inverse(box);
    Vector3 along = normalized(Vector3(box[2]));
    std::vector<Corner> corners(rest.vertices.size());
    bool hasNormals = rest.normals.size() == corners.size();
    for (size_t i = 0; i < corners.size(); ++i) {
        corners[i].place = rest.vertices[i];
        corners[i].at = transformPoint(toBox, rest.vertices[i]);
        corners[i].facing = hasNormals ? -dot(along, rest.normals[i]) : 1;
    }
    std::vector<uint32_t> triangles = facingTriangles(corners, along);
    keepConnected(triangles, point);
    cutting = cut(rest, triangles, corners);
}

// Returns the first index of each triangle that reaches into the cube and faces the projector.
std::vector<uint32_t> SkinPatch::facingTriangles(const std::vector<Corner>& corners, const Vector3& along) const {
    auto indices = skin->sharedMesh->triangles();
    std::vector<uint32_t> found;
    for (uint32_t t = 0; t + 2 < indices.size(); t += 3) {
        const Corner &a = corners[indices[t]], &b = corners[indices[t + 1]], &c = corners[indices[t + 2]];
        Vector3 low = glm::min(a.at, glm::min(b.at, c.at)), high = glm::max(a.at, glm::max(b.at, c.at));
        if (glm::any(glm::greaterThan(low, Vector3(0.5f))) || glm::any(glm::lessThan(high, Vector3(-0.5f)))) continue;
        if (dot(cross(b.place - a.place, c.place - a.place), along) < 0) found.push_back(t);
    }
    return found;
}

// Keeps only what is connected to the triangle nearest to `point`: not the other leg, which may face the projector too.
void SkinPatch::keepConnected(std::vector<uint32_t>& triangles, const Vector3& point) const {
    if (triangles.empty()) return;
    const Mesh& rest = *skin->sharedMesh;
    auto indices = rest.triangles();
    auto positionOf = [&](uint32_t index) -> const Vector3& { return rest.vertices[indices[index]]; };

    // At a seam of the texture, vertices have the same position but different indices, so number the positions.
    std::vector<uint32_t> sorted;
    for (uint32_t t : triangles) sorted.insert(sorted.end(), {t, t + 1, t + 2});
    std::sort(sorted.begin(), sorted.end(), [&](uint32_t i, uint32_t k) {
        const Vector3 &a = positionOf(i), &b = positionOf(k);
        return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
    });
    std::vector<std::pair<uint32_t, uint32_t>> positionIds; // an index, and the number of its position
    for (size_t i = 0, number = 0; i < sorted.size(); ++i) {
        if (i && positionOf(sorted[i]) != positionOf(sorted[i - 1])) ++number;
        positionIds.emplace_back(sorted[i], uint32_t(number));
    }
    std::sort(positionIds.begin(), positionIds.end()); // in the order of `triangles`
    std::vector<bool> isReached(sorted.size()), isKept(triangles.size());
    auto keep = [&](size_t t) {
        isKept[t] = true;
        for (size_t i = 0; i < 3; ++i) isReached[positionIds[t * 3 + i].second] = true;
    };
    auto away = [&](uint32_t t) {
        return distance((positionOf(t) + positionOf(t + 1) + positionOf(t + 2)) / 3.0f, point);
    };
    keep(size_t(std::ranges::min_element(triangles, {}, away) - triangles.begin()));
    for (bool hasGrown = true; std::exchange(hasGrown, false);)
        for (size_t t = 0; t < triangles.size(); ++t) {
            if (isKept[t]) continue;
            if (!isReached[positionIds[t * 3].second] && !isReached[positionIds[t * 3 + 1].second] &&
                !isReached[positionIds[t * 3 + 2].second])
                continue;
            keep(t);
            hasGrown = true;
        }
    size_t kept = 0;
    for (size_t t = 0; t < triangles.size(); ++t)
        if (isKept[t]) triangles[kept++] = triangles[t];
    triangles.resize(kept);
}

// --- cutting

namespace {
struct CutPoint {
    Vector3 at{0}; // position in the cube
    float facing = 0;
    Vector3 weights{0}; // barycentric weights of the triangle's corners
};
}

static CutPoint between(const CutPoint& a, const CutPoint& b, int axis, float edge) {
    // Sorts the ends, so that neighbouring triangles get exactly the same point.
    if (a.at[axis] > b.at[axis]) return between(b, a, axis, edge);
    float part = (edge - a.at[axis]) / (b.at[axis] - a.at[axis]);
    CutPoint cut{a.at + (b.at - a.at) * part, a.facing + (b.facing - a.facing) * part,
                 a.weights + (b.weights - a.weights) * part};
    cut.at[axis] = edge;
    return cut;
}

// Clips a polygon to the cube.
static void cutToCube(std::vector<CutPoint>& shape) {
    static thread_local std::vector<CutPoint> whole;
    for (int axis = 0; axis < 3; ++axis)
        for (float side : {-1.0f, 1.0f}) {
            auto isIn = [&](const CutPoint& point) { return point.at[axis] * side <= 0.5f; };
            if (std::ranges::all_of(shape, isIn)) continue;
            whole.swap(shape);
            shape.clear();
            for (size_t i = 0; i < whole.size(); ++i) {
                const CutPoint &from = whole[i], &to = whole[(i + 1) % whole.size()];
                if (isIn(from)) shape.push_back(from);
                if (isIn(from) != isIn(to)) shape.push_back(between(from, to, axis, side * 0.5f));
            }
        }
}

SkinPatch::Cutting SkinPatch::cut(const Mesh& rest, const std::vector<uint32_t>& triangles,
                                  const std::vector<Corner>& corners) {
    auto made = std::make_shared<SkinCutting>();
    auto add = [&](const SkinCutting::Corner& corner, const CutPoint& point, const Vector3& place) {
        made->corners.push_back(corner);
        made->at.emplace_back(point.at);
        made->depth.emplace_back(point.at.z, point.facing);
        if (made->corners.size() == 1) made->bounds = {place, Vector3(0)};
        made->bounds.include(place);
        return uint32_t(made->corners.size() - 1);
    };
    std::unordered_map<uint32_t, uint32_t> known; // original vertices that were already added, with their new indices
    std::vector<CutPoint> shape;
    auto indices = rest.triangles();
    for (uint32_t t : triangles) {
        std::array<uint32_t, 3> vertices{indices[t], indices[t + 1], indices[t + 2]};
        shape.clear();
        for (int i = 0; i < 3; ++i) {
            CutPoint& point =
                shape.emplace_back(CutPoint{corners[vertices[size_t(i)]].at, corners[vertices[size_t(i)]].facing});
            point.weights[i] = 1;
        }
        cutToCube(shape);
        std::vector<uint32_t> numbers;
        for (const CutPoint& point : shape) {
            Vector3 place(0);
            for (int i = 0; i < 3; ++i) place += corners[vertices[size_t(i)]].place * point.weights[i];
            int whole = point.weights.x == 1 ? 0 : point.weights.y == 1 ? 1 : point.weights.z == 1 ? 2 : -1;
            if (whole < 0) {
                numbers.push_back(add({vertices, point.weights}, point, place));
                continue;
            }
            uint32_t vertex = vertices[size_t(whole)];
            auto [at, isNew] = known.try_emplace(vertex, 0);
            if (isNew) at->second = add({{vertex, vertex, vertex}, {1, 0, 0}}, point, place);
            numbers.push_back(at->second);
        }
        for (size_t i = 2; i < numbers.size(); ++i)
            made->triangles.insert(made->triangles.end(), {numbers[0], numbers[i - 1], numbers[i]});
    }
    return made->triangles.empty() ? nullptr : made;
}

}
