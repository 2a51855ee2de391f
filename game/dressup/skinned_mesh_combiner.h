#pragma once

#include "game/dressup/dress_data.h"
#include "game/dressup/dress_generator.h"

namespace Vestiary {

// An item that goes into a merged mesh.
struct CombineInstance {
    engine::Keep<DressMeshData> meshData;
    std::vector<int> targetSubmeshIndices;        // index in the merged mesh for each submesh; negative: left out
    std::vector<std::vector<bool>> triangleMasks; // not used by `CombineMeshes`
    std::vector<engine::Color> colors32;          // vertex colours painted on this avatar; empty: the mesh's own
    // The atlas region of each submesh, in pixels. An empty region leaves the texture coordinates unchanged.
    std::vector<engine::Rect> regions;
};

struct BlendShapeData {
    float value = 0;
    bool isBaked = false; // true: the vertices already include the shape
};
struct BlendShapeSettings {
    bool ignoreBlendShapes = false;
    bool loadAllBlendShapes = true; // false: only those in blendShapes
    std::map<std::string, BlendShapeData> blendShapes;
};

// Indices of the merged bones that share a name; usually one.
struct BoneIndexEntry {
    int index = -1; // -1: there are several, in `indices`
    std::vector<int> indices;
    int Count() const { return index >= 0 ? 1 : int(indices.size()); }
    int Item(int i) const;
    void AddIndex(int idx);
};

// Builds the renderers of an avatar's outfit: one for each renderer asset, or one for each item. The old outfit is
// replaced when the new one is complete; if anything fails, the avatar keeps the old one.
class SkinnedMeshCombiner : public engine::Component {
public:
    SkinnedMeshCombiner();
    ~SkinnedMeshCombiner() override;

    engine::Keep<DressGenerator> lod0Generator, lod1Generator, lod2Generator, lod3Generator;
    bool useLOD = false; // true: builds all levels that the quality setting uses; false: only the first one
    int defaultLOD = 1, firstLOD = 0;
    MaterialOrder materialOrder = MaterialOrder::Material;
    bool useIndependentRenderers = true;
    engine::Ref<engine::SceneObject> rootBone;
    BlendShapeSettings blendShapeSettings;
    engine::Ref<DressData> dressData;
    int currentRendererIndex = 0, atlasResolution = 0;
    std::vector<CombineInstance> combineMeshInstances;
    std::vector<engine::Keep<GeneratedMaterial>> combinedMaterialList;

    void CombineSkinMesh(DressData* dressData = nullptr, bool updateAtlas = true, int useDefault = -1,
                         bool useDissolve = false);
    void CombineLODSkinMesh(DressData* dressData, int lodLevel = 0, bool updateAtlas = true);
    int GetDefaultLOD(int defaultLOD = -1) const;
    DressGenerator* GetGenerator(int lodLevel) const;
    DressGenerator* GetValidGenerator(int lodLevel) const;

    static engine::Keep<DressMeshData> ShallowInstanceMesh(DressMeshData& source);
    static void CombineMeshes(DressMeshData& target, const std::vector<CombineInstance>& sources,
                              const BlendShapeSettings& blendShapeSettings = {});
    static void CleanupNativeBuffers() { bonesCollection.clear(); }

    // --- texture coordinates and painted colours
    // Moves the texture coordinates of all combineMeshInstances into their atlas regions.
    void RecalculateUV(DressMeshData& dressMesh) const;
    static void MoveToRegions(DressMeshData& dressMesh, size_t firstVertex, const DressMeshData& item,
                              const std::vector<engine::Rect>& regions, float atlasResolution);
    using PaintedColors = std::map<const DressMeshData*, std::vector<engine::Color>>;
    PaintedColors SyncCurrentMeshColorsToMeshData(GeneratedMaterials* generatedMaterials,
                                                  DressRendererAsset* rendererAsset, int rendererIndex = -1);
    std::optional<std::vector<engine::SkinnedMeshRenderer*>> GetOriginalRenderers() const;
    static engine::SkinnedMeshRenderer*
    FindOriginalRendererForMeshData(const std::vector<engine::SkinnedMeshRenderer*>& originalRenderers,
                                    DressMeshData* meshData);
    static int GetTriangleCount(const DressMeshData& meshData); // counts corners, despite the name

private:
    template <class Call> void changeOutfit(DressData& data, Call&& call);
    bool removeUnwearable(DressData& data, int lodLevel);
    void combineLevel(DressData& data, int lodLevel, bool updateAtlas);
    void EnsureDressDataSetup(DressData& data, int lodLevel);
    engine::SkinnedMeshRenderer& MakeRenderer(int i, engine::SceneObject* root, DressRendererAsset* rendererAsset,
                                              int lodLevel);
    void BuildCombineInstances(const GeneratedMaterials& materials, DressRendererAsset* rendererAsset,
                               const PaintedColors& painted);
    void BuildMergedRenderers(DressData& data, GeneratedMaterials& generated, int lodLevel, bool updateAtlas);
    void BuildIndependentRenderers(DressData& data, GeneratedMaterials& generated, int lodLevel, bool updateAtlas);
    static void show(DressData& data, DressMeshData& mesh, engine::SkinnedMeshRenderer& renderer);
    static int TranslateBoneIndex(int hash, const engine::Matrix& pose, DressMeshData& target);

    static inline std::unordered_map<int, BoneIndexEntry> bonesCollection; // by name hash; static to reuse its memory
    std::vector<engine::Ref<engine::SceneObject>> newRenderers; // renderers of the outfit that is being built
};

}
