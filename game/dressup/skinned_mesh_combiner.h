#pragma once

#include "game/dressup/dress_data.h"
#include "game/dressup/dress_generator.h"

namespace Vestiary {

// One thing that goes into a merged mesh.
struct CombineInstance {
    engine::Keep<DressMeshData> meshData;
    std::vector<int> targetSubmeshIndices; // where each of its parts goes; below 0: nowhere
    std::vector<std::vector<bool>> triangleMasks;
    std::vector<engine::Color> colors32; // as painted on this avatar; none: its own
    std::vector<engine::Rect>
        regions; // of each part in its atlas, in pixels; empty ones keep their place on the picture
};

struct BlendShapeData {
    float value = 0;
    bool isBaked = false; // it is part of the mesh already
};
struct BlendShapeSettings {
    bool ignoreBlendShapes = false;
    bool loadAllBlendShapes = true; // else those named here
    std::map<std::string, BlendShapeData> blendShapes;
};

// The merged bones that share a name: mostly one.
struct BoneIndexEntry {
    int index = -1; // -1: they stand in the list
    std::vector<int> indices;
    int Count() const { return index >= 0 ? 1 : int(indices.size()); }
    int Item(int i) const;
    void AddIndex(int idx);
};

// Makes renderers of what an avatar wears: one for each renderer asset, or one for each thing. What is shown changes at
// once, when all of the new look is there; if anything fails, the avatar stays as it was.
class SkinnedMeshCombiner : public engine::Component {
public:
    SkinnedMeshCombiner();
    ~SkinnedMeshCombiner() override;

    engine::Keep<DressGenerator> lod0Generator, lod1Generator, lod2Generator, lod3Generator;
    bool useLOD = false; // all levels that the quality asks for; else the first of them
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

    // --- where pictures lie, and painted colours
    void RecalculateUV(DressMeshData& dressMesh) const; // of the present instances, one after another
    static void MoveToRegions(DressMeshData& dressMesh, size_t firstVertex, const DressMeshData& item,
                              const std::vector<engine::Rect>& regions, float atlasResolution);
    using PaintedColors = std::map<const DressMeshData*, std::vector<engine::Color>>;
    PaintedColors SyncCurrentMeshColorsToMeshData(GeneratedMaterials* generatedMaterials,
                                                  DressRendererAsset* rendererAsset, int rendererIndex = -1);
    std::optional<std::vector<engine::SkinnedMeshRenderer*>> GetOriginalRenderers() const;
    static engine::SkinnedMeshRenderer*
    FindOriginalRendererForMeshData(const std::vector<engine::SkinnedMeshRenderer*>& originalRenderers,
                                    DressMeshData* meshData);
    static int GetTriangleCount(const DressMeshData& meshData);

private:
    template <class Call> void change(DressData& data, Call&& call);
    bool accepts(DressData& data, int lodLevel);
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

    static inline std::unordered_map<int, BoneIndexEntry> bonesCollection; // kept for the next merge
    std::vector<engine::Ref<engine::SceneObject>> made;                    // renderers of the look that is being built
    bool isChanging = false;
};

}
