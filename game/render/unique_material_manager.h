/*
 * Declares the data and the manager for merging materials. MaterialSignature decides what may be
 * merged, a UniqueMaterialGroup holds the common material and one RendererMaterialInfo for each
 * slot, and a report sums up the groups. The manager owns the groups and takes them through
 * analysis or loading, application and restoration. The Serializable types are flat copies of the
 * groups that refer to renderers by path instead of by reference.
 */
#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/world.h"

// Merges materials that differ only in colours and textures, which can be set for each renderer instead.
namespace MaterialMonitor {

// The properties in which two materials must agree to be merged.
struct MaterialSignature {
    std::string shaderName;
    int renderQueue = 0;
    float surface = -1, cull = -1, zWrite = -1; // -1: not a property of the shader
    bool hasEmission = false;

    MaterialSignature() = default;
    // Reads the values once; later changes to the material do not alter the signature.
    explicit MaterialSignature(const engine::Material& material);
    bool operator==(const MaterialSignature& other) const;
    int GetHashCode() const;
    std::string ToString() const;
};

// A renderer's material slot, with the colours and textures of its original material.
class RendererMaterialInfo {
public:
    RendererMaterialInfo() = default;
    RendererMaterialInfo(engine::Renderer* renderer, int materialIndex, engine::Material* material);

    // Can become null while the record lives on, so it is tested before each use in the group.
    engine::Ref<engine::Renderer> renderer;
    int materialIndex = 0;
    engine::Keep<engine::Material> originalMaterial;
    // The block as ApplyToRenderers set it; its version is compared before the original is put
    // back.
    engine::PropertyBlock propertyBlock;
    engine::PropertyBlock originalBlock; // the block before the merge
    // All zero stands for no value and is not written to a block or material.
    engine::Color baseColor{0, 0, 0, 0}, emissionColor{0, 0, 0, 0}, mainColor{0, 0, 0, 0};
    engine::Keep<engine::Texture> baseMap, emissionMap, mainTexture;

    void ApplyPropertiesToBlock();
    void ApplyProperttiesToMaterial(engine::Material& material) const;
};

// The slots whose materials have equal signatures, with all that is needed to swap their materials
// and to undo it. Applying it twice without restoring would overwrite the saved blocks.
class UniqueMaterialGroup : public engine::Asset {
public:
    UniqueMaterialGroup() = default;
    UniqueMaterialGroup(MaterialSignature signature, const engine::Material* reference);

    MaterialSignature signature;
    // Stays null if the group was made without a reference, until createUniqueMaterial is called.
    engine::Keep<engine::Material> uniqueMaterial; // replaces all other materials of the group
    std::vector<RendererMaterialInfo> rendererInfos;
    std::vector<engine::Keep<engine::Material>> originalMaterials;
    // Kept apart from the list size, because a loaded group takes the count from its record.
    int originalMaterialCount = 0;

    void takeReference(const engine::Material& reference);
    void AddRenderer(engine::Renderer* renderer, int materialIndex, engine::Material* material);
    void ApplyToRenderers();
    void RestoreOriginalMaterials();
    std::string GetRendererStatistics() const;
    std::vector<engine::Ref<engine::SceneObject>> GetUsingObjects() const;
    std::map<std::string, int> GetPropertyVariations() const;
};
using MaterialGroups = std::vector<engine::Keep<UniqueMaterialGroup>>; // in the order of their creation

// The totals of one analysis or load. They are computed by count and do not follow later changes
// of the groups.
class UniqueMaterialOptimizationReport : public engine::Asset {
public:
    explicit UniqueMaterialOptimizationReport(std::string sceneName = {}) : sceneName(std::move(sceneName)) {}
    std::string sceneName;
    // Taken when the report object is made.
    int64_t analysisTime = engine::unixTime();
    int totalRenderers = 0, originalMaterialCount = 0, uniqueMaterialCount = 0, savedMaterialCount = 0;
    float optimizationRatio = 0; // 0 to 1
    // A copy of the list, so it keeps its entries when the manager clears its own; the groups
    // themselves are shared.
    MaterialGroups optimizationGroups;
    void count(const MaterialGroups& groups, int renderers);
    std::string GetSummary() const;
};

// --- stored with the component; the identifiers of assets (GUIDs) stay empty
struct SerializableRendererMaterialInfo {
    // Empty if the renderer was gone when saving. Several renderers may have the same path, so it
    // can match more than one.
    std::string rendererPath;
    int materialIndex = 0;
    std::string originalMaterialGUID;
    engine::Color baseColor{0, 0, 0, 0};
    std::string baseMapGUID;
    engine::Color emissionColor{0, 0, 0, 0};
    std::string emissionMapGUID;
    engine::Color mainColor{0, 0, 0, 0};
    std::string mainTextureGUID;

    SerializableRendererMaterialInfo() = default;
    explicit SerializableRendererMaterialInfo(const RendererMaterialInfo& info);
};
struct SerializableUniqueMaterialGroup {
    MaterialSignature signature;
    std::string uniqueMaterialGUID;
    std::vector<SerializableRendererMaterialInfo> rendererInfos;
    std::vector<std::string> originalMaterialGUIDs;
    int originalMaterialCount = 0;

    SerializableUniqueMaterialGroup() = default;
    explicit SerializableUniqueMaterialGroup(const UniqueMaterialGroup& group);
};

// Runs the merge for a scene. An analysis or stored records fill the groups, ApplyOptimization
// changes the renderers, and RestoreOriginalMaterials must take that back before the groups go;
// Clear does both in this order.
class UniqueMaterialManager : public engine::Component {
public:
    using Report = engine::Keep<UniqueMaterialOptimizationReport>;
    bool autoOptimizeOnStart = false, debugMode = false, enablePersistence = true;
    MaterialGroups uniqueGroups;
    // Each renderer is listed once, even if it has several slots.
    std::vector<engine::Ref<engine::Renderer>> processedRenderers;
    engine::Event<Report> OnOptimizationCompleted;

    static UniqueMaterialManager* GetOrCreateInstance();
    Report AnalyzeCurrentScene();
    Report AnalyzeScene(const std::string& scene);
    void RefreshAnalysis();
    void ApplyOptimization();
    void RestoreOriginalMaterials();
    void Clear();
    // Returns a copy of the list, but its groups are the manager's own.
    MaterialGroups GetOptimizationGroups() const { return uniqueGroups; }
    std::string GetStatusSummary() const;
    bool IsOptimized() const { return isOptimized; }
    int TotalGroups() const { return totalGroups; }
    int SavedMaterials() const { return savedMaterials; }
    Report LastReport() const { return lastReport; }

    // Says nothing about the scene: the records may belong to another one, which LoadPersistedData
    // checks.
    bool hasPersistedData() const { return enablePersistence && !serializedGroups.empty(); }
    std::string GetPersistenceInfo() const;
    void CleanPersistedData();
    void ForceSaveData();

    void onStart() override;

private:
    DESCRIBED;
    // Ignore stored values: only the state of this run counts.
    void wasOptimized(bool) {}
    void hadCount(int) {}
    UniqueMaterialGroup& groupFor(const engine::Material& material);
    void SaveData();
    void LoadPersistedData();
    void rebuildGroups();
    void removeInvalidGroups();
    void reportLoaded();
    // The message is formatted just in debug mode, but the arguments are evaluated by the caller
    // in any case.
    template <class... Words> void debug(std::string_view pattern, const Words&... words) const {
        if (debugMode) engine::logInfo(pattern, words...);
    }

    // True from ApplyOptimization until RestoreOriginalMaterials; while it is set, the groups hold
    // the records needed to undo the merge.
    bool isOptimized = false;
    // Both are set to zero by a restore, although the groups remain.
    int totalGroups = 0, savedMaterials = 0;
    std::vector<SerializableUniqueMaterialGroup> serializedGroups;
    std::string lastSceneName;
    int64_t lastAnalysisTime = 0; // seconds since 1970; 0: never
    // Null before the first analysis or load and after Clear.
    Report lastReport;
};

}
