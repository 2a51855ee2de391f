/*
 * Maps the texture coordinates of combined clothing into their atlas regions, and collects vertex
 * colours from an avatar's original meshes. RecalculateUV walks the combined items in order and
 * passes each one's first vertex to MoveToRegions. The colour part gathers the original renderers
 * beside this object, matches each to a mesh by its counts, and returns the colours by mesh. It
 * writes nothing into the mesh data itself.
 */
#include "game/dressup/skinned_mesh_combiner.h"

using namespace engine;

// Texture coordinates within an atlas, and the vertex colours that were painted on an avatar's original meshes.
namespace Vestiary {

void SkinnedMeshCombiner::MoveToRegions(DressMeshData& dressMesh, size_t firstVertex, const DressMeshData& item,
                                        const std::vector<Rect>& regions, float resolution) {
    std::vector<bool> isMoved(item.vertices.size()); // triangles share vertices
    // Submeshes without a region of their own keep their coordinates.
    for (size_t part = 0; part < std::min(item.submeshes.size(), regions.size()); ++part) {
        const Rect& r = regions[part];
        // Leaves the part unmoved if its region is empty, and prevents a division by zero.
        if (r.width <= 0 || r.height <= 0 || resolution <= 0) continue;
        // Turns pixels into fractions of the atlas: x = 512 and width = 256 at a resolution of
        // 1024 give 0.5 and 0.25.
        Vector2 low = Vector2(r.x, r.y) / resolution, size = Vector2(r.width, r.height) / resolution;
        for (uint32_t corner : item.submeshes[part].triangles) {
            // Moving a vertex twice would shrink it into the region again: with the numbers above,
            // u = 0.5 becomes 0.625, and a second pass would make it 0.656. A vertex shared by two
            // parts stays in the region of the first. Corners must be valid indices into
            // item.vertices.
            if (isMoved[corner] || firstVertex + corner >= dressMesh.uv.size()) continue;
            isMoved[corner] = true;
            Vector2& uv = dressMesh.uv[firstVertex + corner];
            uv = low + size * uv;
        }
    }
}

// Changes the coordinates in place, so they must still be the items' own on entry; a second call
// on the same mesh would map them again.
void SkinnedMeshCombiner::RecalculateUV(DressMeshData& dressMesh) const {
    size_t first = 0;
    for (const CombineInstance& instance : combineMeshInstances) {
        MoveToRegions(dressMesh, first, *instance.meshData, instance.regions, float(atlasResolution));
        // dressMesh must hold the items' vertices in the order of combineMeshInstances. After an
        // item of 100 vertices, the next starts at 100, even if nothing of the first was moved.
        first += instance.meshData->vertices.size();
    }
}

// The result is keyed by the address of the mesh data, so it is only useful while those meshes
// exist. It is empty if there are no materials or original renderers.
SkinnedMeshCombiner::PaintedColors SkinnedMeshCombiner::SyncCurrentMeshColorsToMeshData(GeneratedMaterials* generated,
                                                                                        DressRendererAsset* asset,
                                                                                        int rendererIndex) {
    PaintedColors painted;
    if (!generated) return painted;
    auto originals = GetOriginalRenderers();
    if (!originals || originals->empty()) return painted;
    logInfo("[SyncCurrentMeshColorsToMeshData] 开始同步顶点色，original renderers count: {0}, rendererIndex: {1}",
            originals->size(), rendererIndex);
    for (auto& material : generated->materials) {
        // rendererIndex is only a switch here: a negative value takes the materials of all
        // renderers, any other only those that belong to `asset`.
        if (!material || material->materialFragments.empty() ||
            (rendererIndex >= 0 && material->rendererAsset != asset))
            continue;
        logInfo("[SyncCurrentMeshColorsToMeshData] 处理材质: {0}",
                material->dressMaterial ? material->dressMaterial->name : "");
        for (auto& fragment : material->materialFragments) {
            if (!fragment->dressDataAsset || !fragment->dressDataAsset->meshData) continue;
            const std::string& name = fragment->dressDataAsset->slotName;
            DressMeshData& mesh = *fragment->dressDataAsset->meshData;
            // A mesh without a match or without colours is skipped and gets no entry, so callers
            // must expect gaps.
            SkinnedMeshRenderer* original = FindOriginalRendererForMeshData(*originals, &mesh);
            if (!original || !original->sharedMesh) {
                logWarning("[SyncCurrentMeshColorsToMeshData] 未找到对应的原始renderer for {0}", name);
                continue;
            }
            const auto& colors = original->sharedMesh->colors;
            logInfo("[SyncCurrentMeshColorsToMeshData] 找到原始渲染器 {0}，顶点数: {1}, 颜色数: {2}",
                    original->object().name(), original->sharedMesh->vertexCount(), colors.size());
            if (colors.empty()) {
                logWarning("[SyncCurrentMeshColorsToMeshData] 原始Renderer {0} 没有顶点色数据",
                           original->object().name());
                continue;
            }
            // The match requires equal vertex counts, which lets the colours be used with the
            // mesh's vertices by index.
            painted[&mesh] = colors;
            logInfo("[SyncCurrentMeshColorsToMeshData] 已同步 {0} 个顶点色到 DressMeshData: {1}", colors.size(), name);
        }
    }
    return painted;
}

// The avatar's original renderers are siblings of this object.
std::optional<std::vector<SkinnedMeshRenderer*>> SkinnedMeshCombiner::GetOriginalRenderers() const {
    // No parent gives an empty optional, while a parent without suitable children gives an empty
    // list. SyncCurrentMeshColorsToMeshData treats both alike.
    SceneObject* parent = object().parent();
    if (!parent) {
        logWarning("[GetOriginalRenderers] 无法找到NPC父级Transform");
        return {};
    }
    std::vector<SkinnedMeshRenderer*> found;
    for (SceneObject* child : parent->children()) {
        // Skipped by the start of the name, so the renderers of such nodes can't be taken for
        // originals.
        if (child->name().starts_with("LOD")) {
            logInfo("[GetOriginalRenderers] 跳过LOD节点: {0}", child->name());
            continue;
        }
        auto* renderer = child->get<SkinnedMeshRenderer>();
        if (!renderer) continue;
        // Renderers without a mesh are kept too, so users of the list must check sharedMesh.
        found.push_back(renderer);
        logInfo("[GetOriginalRenderers] 找到原始renderer: {0}, 顶点数: {1}", child->name(),
                renderer->sharedMesh ? std::to_string(renderer->sharedMesh->vertexCount()) : "");
    }
    return found;
}

// Counts the entries of the triangle lists, which are corners: 200 triangles give 600. The match
// below compares this with the length of the index list, so it must not be divided by three.
int SkinnedMeshCombiner::GetTriangleCount(const DressMeshData& meshData) {
    size_t count = 0;
    for (auto& part : meshData.submeshes) count += part.triangles.size();
    return int(count);
}

SkinnedMeshRenderer*
SkinnedMeshCombiner::FindOriginalRendererForMeshData(const std::vector<SkinnedMeshRenderer*>& originalRenderers,
                                                     DressMeshData* meshData) {
    if (!meshData) return nullptr;
    int vertices = meshData->vertexCount, triangles = GetTriangleCount(*meshData);
    logInfo("[FindOriginalRendererForMeshData] 查找匹配 vertices: {0}, triangles: {1}", vertices, triangles);
    // The counts are the only criterion, names play no part. If several renderers fit, the first
    // one in the list wins.
    for (SkinnedMeshRenderer* renderer : originalRenderers) {
        if (!renderer->sharedMesh) continue;
        int own = renderer->sharedMesh->vertexCount(), corners = int(renderer->sharedMesh->indices().size());
        logInfo("[FindOriginalRendererForMeshData] 检查 {0}: vertices {1} vs {2} ({3}), triangles {4} vs {5} ({6})",
                renderer->object().name(), own, vertices, own == vertices, corners, triangles, corners == triangles);
        if (own != vertices || corners != triangles) continue;
        logInfo("[FindOriginalRendererForMeshData] 匹配成功: {0}", renderer->object().name());
        return renderer;
    }
    logWarning("[FindOriginalRendererForMeshData] 未找到匹配的renderer for meshData (vertices: {0}, triangles: {1})",
               vertices, triangles);
    return nullptr;
}

}
