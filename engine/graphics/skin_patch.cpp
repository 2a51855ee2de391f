#include "engine/graphics/skin_patch.h"

#include <algorithm>

namespace engine {

// The limb that physics moves has the name of the bone that is shown.
SkinPatch::SkinPatch(SkinnedMeshRenderer& skin, SceneObject* holder) : skin(skin), holder(holder) {
    constexpr float nearby = 0.5f; // metres; another patient has bones of the same names
    for (SceneObject* part = holder; part && !limb; part = part->parent())
        for (size_t i = 0; i < skin.bones.size(); ++i) {
            const auto& shown = skin.bones[i];
            if (!shown || shown->name() != part->name() || distance(shown->position(), part->position()) > nearby) continue;
            limb = part, bone = i;
            break;
        }
}

static bool isSame(const Matrix& a, const Matrix& b) {
    for (int i = 0; i < 4; ++i)
        for (int k = 0; k < 4; ++k)
            if (std::abs(a[i][k] - b[i][k]) > 5e-4f) return false;
    return true;
}

Mesh* SkinPatch::cover(const Matrix& box, const Vector3& point, const Mesh& bent) {
    if (!skin || !limb || !skin->sharedMesh) return nullptr;
    const Mesh& rest = *skin->sharedMesh;
    if (bone >= rest.bindPoses.size() || bent.vertices.size() != rest.vertices.size()) return nullptr;
    Matrix toLimb = limb->inverseMatrix(), inLimb = toLimb * box;
    uint32_t newForm = rest.indices().version + rest.bonesPerVertex.version;
    if (!mesh || form != newForm || !isSame(inLimb, chosenAt)) {
        form = newForm, chosenAt = inLimb;
        Matrix toRest = glm::inverse(rest.bindPoses[bone]);
        choose(toRest * inLimb, transformPoint(toRest * toLimb, point));
        takenFrom = nullptr;
    }
    if (vertices.empty()) return nullptr;
    uint32_t version = bent.vertices.version;
    if (std::exchange(takenFrom, &bent) == &bent && takenVersion == version) return mesh;
    takenVersion = version;
    auto &places = mesh->vertices.write(), &normals = mesh->normals.write();
    bool hasNormals = bent.normals.size() == bent.vertices.size();
    normals.resize(hasNormals ? vertices.size() : 0);
    for (size_t i = 0; i < vertices.size(); ++i) {
        places[i] = bent.vertices[vertices[i]];
        if (hasNormals) normals[i] = bent.normals[vertices[i]];
    }
    return mesh;
}

void SkinPatch::choose(const Matrix& box, const Vector3& point) {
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
    build(triangles, corners);
}

// Of those that reach into the cube: each by its first index.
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

// Only what hangs together with the nearest one: not the other leg, which faces the mark too.
void SkinPatch::keepConnected(std::vector<uint32_t>& triangles, const Vector3& point) const {
    if (triangles.empty()) return;
    const Mesh& rest = *skin->sharedMesh;
    auto indices = rest.triangles();
    auto placeOf = [&](uint32_t index) -> const Vector3& { return rest.vertices[indices[index]]; };

    // Vertices at a seam of the texture share a place, but no number.
    std::vector<uint32_t> sorted;
    for (uint32_t t : triangles) sorted.insert(sorted.end(), {t, t + 1, t + 2});
    std::sort(sorted.begin(), sorted.end(), [&](uint32_t i, uint32_t k) {
        const Vector3 &a = placeOf(i), &b = placeOf(k);
        return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
    });
    std::vector<std::pair<uint32_t, uint32_t>> numbers; // an index, the number of its place
    for (size_t i = 0, number = 0; i < sorted.size(); ++i) {
        if (i && placeOf(sorted[i]) != placeOf(sorted[i - 1])) ++number;
        numbers.emplace_back(sorted[i], uint32_t(number));
    }
    std::sort(numbers.begin(), numbers.end()); // as `triangles` has them
    std::vector<bool> isReached(sorted.size()), isKept(triangles.size());
    auto keep = [&](size_t t) {
        isKept[t] = true;
        for (size_t i = 0; i < 3; ++i) isReached[numbers[t * 3 + i].second] = true;
    };
    auto away = [&](uint32_t t) { return distance((placeOf(t) + placeOf(t + 1) + placeOf(t + 2)) / 3.0f, point); };
    keep(size_t(std::ranges::min_element(triangles, {}, away) - triangles.begin()));
    for (bool hasGrown = true; std::exchange(hasGrown, false);)
        for (size_t t = 0; t < triangles.size(); ++t) {
            if (isKept[t]) continue;
            if (!isReached[numbers[t * 3].second] && !isReached[numbers[t * 3 + 1].second] && !isReached[numbers[t * 3 + 2].second]) continue;
            keep(t);
            hasGrown = true;
        }
    size_t kept = 0;
    for (size_t t = 0; t < triangles.size(); ++t)
        if (isKept[t]) triangles[kept++] = triangles[t];
    triangles.resize(kept);
}

void SkinPatch::build(const std::vector<uint32_t>& triangles, const std::vector<Corner>& corners) {
    auto indices = skin->sharedMesh->triangles();
    vertices.clear();
    for (uint32_t t : triangles) vertices.insert(vertices.end(), {indices[t], indices[t + 1], indices[t + 2]});
    std::vector<uint32_t> own = vertices;
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    for (uint32_t& vertex : own) vertex = uint32_t(std::lower_bound(vertices.begin(), vertices.end(), vertex) - vertices.begin());
    mesh = make<Mesh>();
    mesh->isDynamic = true;
    mesh->vertices.write().resize(vertices.size());
    auto &at = mesh->uv[0].write(), &depth = mesh->uv[1].write();
    for (uint32_t vertex : vertices) {
        const Corner& corner = corners[vertex];
        at.push_back(Vector2(corner.at));
        depth.emplace_back(corner.at.z, corner.facing);
    }
    mesh->setTriangles(own);
}

}
