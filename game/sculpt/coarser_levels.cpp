/*
 * Carries vertex colours from the finest mesh of a LOD group to its coarser meshes. The
 * constructor collects the coarser levels and starts a pool job for each, which pairs the level's
 * skin vertices with their nearest vertices in the finest mesh. The pairs go back to the main
 * thread, which stores them and calls paint. Later calls of paint reuse the pairs, so the costly
 * search runs once per level. Jobs address their level by index, so the order of `levels` must not
 * change after construction.
 */
#include "game/sculpt/coarser_levels.h"

#include "engine/core/thread.h"
#include "engine/graphics/lod_group.h"

#include <numeric>

using namespace engine;

// Returns the vertices of all submeshes whose material the finest mesh has, too. This leaves out hair and clothes.
static Indices skinOf(const SkinnedMeshRenderer& coarse, const Renderer& finest) {
    Indices vertices;
    for (int i = 0; i < coarse.sharedMesh->submeshCount(); ++i) {
        Material* material = coarse.sharedMaterial(i);
        // Compares names, not pointers, so a coarse level may use a material object of its own.
        bool isSkin = material && std::ranges::any_of(finest.sharedMaterials(),
                                                      [&](auto& own) { return own && own->name == material->name; });
        if (!isSkin) continue;
        for (uint32_t corner : coarse.sharedMesh->triangles(i)) vertices.push_back(int(corner));
    }
    // Triangles share vertices, and std::unique removes only adjacent duplicates, hence the sort:
    // corners 5, 2, 5 become 2, 5.
    std::ranges::sort(vertices);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

CoarserLevels::CoarserLevels(SkinnedMeshRenderer& finest) : finest(finest) {
    auto* group = finest.object().inParents<LodGroup>();
    if (!group) return;
    for (const LodLevel& level : group->levels)
        for (auto& renderer : level.renderers) {
            auto* coarse = dynamic_cast<SkinnedMeshRenderer*>(renderer.get());
            if (!coarse || coarse == &finest || !coarse->sharedMesh || &level == &group->levels[0]) continue;
            levels.push_back({coarse, skinOf(*coarse, finest), {}});
        }
    for (size_t i = 0; i < levels.size(); ++i) find(i);
}

void CoarserLevels::find(size_t index) {
    const Mesh& fine = *finest->sharedMesh;
    auto found = std::make_shared<Indices>();
    Vertices wanted;
    // Keeps the order of `vertices`, so entry i of the result belongs to entry i there.
    for (int v : levels[index].vertices) wanted.push_back(levels[index].renderer->sharedMesh->vertices[size_t(v)]);
    runInPool([self = Ref(this), index, found, wanted = std::move(wanted), all = fine.vertices.list()] {
        std::vector<int> order(all.size()); // sorted by height, because only vertices of a similar height can be near
        std::iota(order.begin(), order.end(), 0);
        auto height = [&](int v) { return all[size_t(v)].y; };
        std::ranges::sort(order, {}, height);
        for (const Vector3& place : wanted) {
            auto middle = std::ranges::lower_bound(order, place.y, {}, height);
            float least = std::numeric_limits<float>::infinity();
            int nearest = 0;
            auto look = [&](int v) { // returns false if all vertices after it are farther away
                Vector3 apart = all[size_t(v)] - place;
                float square = apart.x * apart.x + apart.y * apart.y + apart.z * apart.z;
                if (square < least) least = square, nearest = v;
                // The list is sorted by height, so once the height difference alone is too large,
                // the rest can't be nearer. With the best at 0.2 (square 0.04), a vertex 0.3
                // higher gives 0.09 and ends the walk.
                return apart.y * apart.y < least;
            };
            for (auto up = middle; up != order.end() && look(*up);) ++up;
            // `middle` was already looked at on the way up. `least` carries over, so this walk
            // often ends sooner.
            for (auto down = middle; down != order.begin() && look(*std::prev(down));) --down;
            found->push_back(nearest);
        }
        // `levels` is changed only on the main thread, and the object may be gone by the time the
        // job ends.
        mainThread().post([self, index, found] {
            if (!self) return;
            self->levels[index].nearest = std::move(*found);
            self->paint();
        });
    });
}

void CoarserLevels::paint() {
    if (!finest || !finest->sharedMesh) return;
    const std::vector<Color>& from = finest->sharedMesh->colors;
    for (Level& level : levels) {
        if (!level.renderer || level.nearest.empty()) continue;
        Keep<Mesh>& mesh = level.renderer->sharedMesh;
        // Copy the shared mesh, so that other characters with it keep their colours.
        if (!std::exchange(level.isOwn, true)) mesh = mesh->copy();
        auto& colors = mesh->colors.write();
        // Vertices without a colour start white; those outside the skin keep what they have.
        colors.resize(mesh->vertices.size(), Color{1, 1, 1, 1});
        for (size_t i = 0; i < level.nearest.size(); ++i)
            if (size_t(level.nearest[i]) < from.size() && size_t(level.vertices[i]) < colors.size())
                colors[size_t(level.vertices[i])] = from[size_t(level.nearest[i])];
    }
}
