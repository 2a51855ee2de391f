#pragma once

#include "engine/graphics/renderer.h"
#include "engine/graphics/skin_point.h"
#include "engine/physics/collider.h"
#include "engine/reflect/own_list.h"
#include "game/sculpt/coarser_levels.h"
#include "game/sculpt/sculpting_assets.h"

#include <mutex>
#include <thread>

class Plastrel_BakeHeightmap;
class Plastrel_TextureData;

class SculptingInputData;
class Plastrel_Model;

// The result of a sculpting pass, ready to be displayed.
struct SculptedLook {
    engine::Ref<Plastrel_Model> model;
    uint32_t version = 0;       // version of the model's data; results of older versions are dropped
    Vertices vertices, normals; // empty `normals`: the displayed ones don't change
    std::vector<engine::Color> colors;
    engine::Bounds bounds;
    std::shared_ptr<const Shading> shading;       // null: `normals` is complete
    std::optional<std::vector<uint32_t>> changed; // indices of the vertices in this result; not set: all
    bool isHit = false;

    // --- any thread
    void shade();                                         // calculates `normals` and `bounds`
    SculptedLook since(const SculptedLook& former) const; // returns only the vertices that differ from `former`
    void add(SculptedLook later);                         // merges the next result, which may contain only changes
};

// Makes the mesh of its object sculptable. Each vertex is the sum of its position at rest, the deformation by strokes,
// and the offset of hair or another prepared shape: working = initial + deformation + hair.
class Plastrel_Model : public engine::Component {
public:
    // The names that scripts use, for example Plastrel_Model.MaskArea.Positive.
    using MaskChannel = ::MaskChannel;
    using MaskArea = ::MaskArea;
    using SubMesh = ::SubMesh;
    using Transform = engine::SceneObject;
    // Searches for vertices at the same position, on its own thread.
    struct SeamThread : engine::Counted {
        bool includeInitialData = false;
        std::atomic<bool> isActive{false};
        std::atomic<float> progress{0}; // percent
        std::jthread threadSrc;
        bool isRunning() const { return isActive; }
        float percent() const { return progress; }
    };
    using TextureData = engine::Keep<Plastrel_TextureData>;
    using Baked = engine::Keep<Plastrel_BakeVertices>;
    using BakedList = std::vector<Baked>;
    using BakedCallback = std::function<void(Baked)>;
    using AllBakedCallback = std::function<void(BakedList)>;
    // Returns how far a vertex moves outwards; empty if it stays.
    using Lift = std::function<std::optional<float>(const engine::Vector2& uv)>;
    struct HistoryRecord {
        Vertices vertices;
        std::optional<Indices> triangles; // set only in a deep record, like `normals` and `uvs`
        Vertices normals;
        std::vector<engine::Vector2> uvs;
        bool restore = false;
    };
    struct MaskData {
        float maskValue = 0;
        int x = 0, y = 0;
    };

    // For larger models, angle-based normals are calculated only at the end of a stroke.
    static constexpr size_t maxNormalsInPass = 9999;

    engine::Keep<ModelData> workingModelData, storedModelData, initialModelData;
    Vertices hairModelData, backupHairModelData; // empty if there is no hair
    engine::Keep<Plastrel_BakeVertices> bakeOriVerticesData;
    engine::Keep<Plastrel_BakeModelNormals> bakeModelNormalData;
    engine::Ref<Plastrel_BakeHeightmap> bakeHeightmapComp;
    engine::Ref<engine::Collider> raiseLimitCollider, lowerLimitCollider;
    bool enableRaiseLimit = false, enableLowerLimit = false;
    bool is_sculpting = false; // true: the latest stroke with a volume (`ShapeBoundBase`) has moved vertices
    engine::Ref<Transform> sculptingBrush; // latest volume that moved vertices; null once another one has moved none
    engine::Keep<engine::Texture> highMap;
    float highMapScale = 1;
    engine::Keep<engine::Texture> maskTex;
    MaskChannel channelMask = MaskChannel::All;
    MaskArea maskArea = MaskArea::All;            // side of the mask that strokes may change
    std::vector<std::vector<MaskData>> maskDatas; // unused; kept for existing content
    std::vector<SubMesh> subMeshes;               // vertices inside and outside the mask
    std::vector<float> sculptingWeights;
    std::vector<engine::Keep<Plastrel_SubMesh>> subMeshList;
    int subMeshMask = 0;
    std::vector<bool> verticesMask; // true: strokes can't move the vertex
    bool limitLower = false;        // true: no vertex sinks below the shape at rest
    engine::Ref<Transform> pivot;
    std::vector<HistoryRecord> historyRecords; // oldest first
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    Vertices bakeVertices, bakeNormals; // vertices and normals of the skin in its current pose
    engine::Ref<Transform> bindBone;    // unused; kept for existing content
    engine::Ref<engine::MeshCollider> meshCollider;
    bool recalculateNormals = true, alternativeNormalsRecalculation = false;
    float normalsAngle = 90;
    bool createNewReference = true, registerSeams = true, deepSeamsHandler = false, hasMaskTex = true;
    engine::Ref<engine::SceneObject> ragdollRoot;
    bool ignoreRagdollCollision = false;
    engine::Gradient deformationGradient; // colours of bruises, by severity
    float hitDeformationLimit = 0.1f;     // maximum swelling of a bruise, metres
    bool storedDeformationLimit = false;
    // Brushes need a collider. The model's start resets this; set it in OnModelInitialized, then call RegisterModel.
    bool createCollider = true;
    float colliderIntensity = 1;  // factor for the strength of blows
    bool useBakeVertices = false; // true: brushes use the skin's current pose instead of the modelled one
    bool isInitialized = false;
    engine::Event<Plastrel_Model*> OnModelInitialized;
    Vertices deformationData, backupDeformationData; // empty if there is no deformation
    engine::Keep<SeamThread> seamThreadWorker;
    engine::Event<engine::OwnList<Vertices>> UpdateVertices; // raised after each update of the mesh
    bool isBakingDeformation = false;
    // For each texture data that was applied with a mask: how far it moved each vertex.
    std::unordered_map<engine::Ref<Plastrel_TextureData>, std::vector<float>, engine::SameObject<Plastrel_TextureData>,
                       engine::SameObject<Plastrel_TextureData>>
        TextureDataToPower;

    // --- display
    engine::Mesh* mesh() const;
    void RefreshVertices();
    void RecalculateNormals(bool forceRecalculateNormals = false);
    void RecalculateBounds();
    void RefreshEntireMesh(bool trisGoFirst = true);
    void RefreshMeshCollider();
    void UpdateBakeVertices();
    bool BakeDeformation();
    engine::Routine BakeDeformationAsync();
    void RegisterRagdollHelper(engine::SceneObject* go, bool ignoredCollision);
    void ApplyDeformationAndHair();
    bool ValidateAndInitializeDataArrays();

    // --- registration and masks
    void RegisterModel(bool includeInitialData = false);
    engine::Routine RegisterModelAsync(bool includeInitialData = false);
    engine::Routine DivideMeshByMaskAsync();
    // Returns the vertices inside and outside the mask.
    std::optional<std::vector<SubMesh>> DivideMeshesByMask(engine::Texture* mask,
                                                           MaskChannel channelMask = MaskChannel::All) const;
    SubMesh DivideMeshByMask(engine::Texture* mask, MaskChannel channelMask = MaskChannel::All,
                             MaskArea maskArea = MaskArea::Positive) const;
    std::optional<std::vector<float>> SampleSculptingWeights(engine::Texture* tex, bool revert) const;
    void SetSubmeshMask(int mask);
    void RegisterSeams(bool includeInitialData = false);
    void ManuallyResetComponent();
    bool findsSeams() const { return seamThreadWorker && seamThreadWorker->isActive; }

    // --- undoing and restoring
    void RecordHistory(bool deepHistory = false, bool restore = false);
    void UndoHistory();
    void ClearHistory() { historyRecords.clear(); }
    void RestoreOriginalMesh();
    void CombineMesh();
    void CombineSkinnedMesh() {}

    // --- prepared shapes
    Baked ExchangeHightMap2BakeVertices(engine::Texture* texture, float scale);
    engine::Routine ExchangeHightMap2BakeVerticesRoutine(engine::Keep<engine::Texture> texture, float scale,
                                                         BakedCallback completeCallback);
    engine::Routine ExchangeHightMaps2BakeVerticesListRoutine(std::vector<engine::Keep<engine::Texture>> textures,
                                                              float scale, AllBakedCallback completeCallback = {});
    engine::Routine ExchangeTexturedata2BakeVerticesRoutine(TextureData textureData, float scale,
                                                            BakedCallback completeCallback = {});
    engine::Routine ExchangeTexturedata2BakeVerticesRoutine(TextureData textureData, TextureData maskTextureData,
                                                            float scale, BakedCallback completeCallback);
    engine::Routine ExchangeTextures2BakeVerticesListRoutine(std::vector<TextureData> textures,
                                                             std::vector<float> scales,
                                                             AllBakedCallback completeCallback = {});
    engine::Routine ExchangeTextures2BakeVerticesListRoutine(std::vector<TextureData> textures,
                                                             TextureData maskTextureData, std::vector<float> scales,
                                                             AllBakedCallback completeCallback);
    void ExchangeHightMap2BakeVerticesAsync(engine::Texture* texture, float scale, BakedCallback completeCallback = {});
    void ExchangeHightMaps2BakeVerticesListAsync(std::vector<engine::Keep<engine::Texture>> textures, float scale,
                                                 AllBakedCallback completeCallback = {});
    void ExchangeTextureData2BakeVerticesListAsync(std::vector<TextureData> textureDatas, std::vector<float> scales,
                                                   AllBakedCallback completeCallback = {});
    void ExchangeTextureData2BakeVerticesListWithMaskAsync(std::vector<TextureData> textureDatas,
                                                           TextureData maskTextureData, std::vector<float> scales,
                                                           AllBakedCallback completeCallback = {});
    void TestApplyHighMapAsync();
    void LoadBakeVertices(Plastrel_BakeVertices* bakeData);
    void LoadBakeVerticesList(const BakedList& bakeVerticesData);
    void ApplyHigMapAsync(float scale = 1, std::function<void()> completeCallback = {});
    Vertices ApplyHighMap(float scale = 1);
    Vertices ApplyHighMapJop(float scale = 1);
    void SaveDeformationMap(const std::string& path);

    // --- hair and bruises
    void FreshFiredHairLength(float hairLength);
    void ClearHairKeepDeformation();
    void ApplyHairOnly();
    void RestoreToInitialModelData();
    bool IsSubMeshHasDeformation(int subMeshIndex);

    // The shape at rest with as many vertices as the current mesh, which may have been subdivided.
    ModelData& atRest();
    const Neighbours& neighbours();                  // neighbours of the working vertices, cached
    const std::shared_ptr<const Shading>& shading(); // cached
    const std::vector<float>& swellingLimits();      // maximum swelling of each vertex, cached
    void forgetTriangles();                          // clears the cached data after the triangles have changed
    void bendFor(SculptingInputData& stroke);        // updates `bakeVertices` to the pose of the stroke
    SculptedLook look();
    void take(SculptedLook look);
    void log(const std::string& message, Plastrel_Debug::DebugType type) const {
        Plastrel_Debug::Debug(this, message, type);
    }

    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;

private:
    engine::Routine startUp();
    // The data that a registration reads from a mesh. Any thread can read it.
    struct MeshReading {
        engine::Keep<engine::Mesh> mesh;
        bool makesCopy = true, isFilter = false, withNormals = false, includesInitial = false;
        engine::Keep<ModelData> working, stored, initial;
        Vertices hair;
        std::shared_ptr<engine::SkinMap> skinMap;
        MeshReading read() const;
    };
    void takeReading(MeshReading& reading);
    void takeCollider();
    void ignoreRagdoll();
    bool canChange(); // logs a message and returns false while seams are searched
    void cancelSeams();
    bool fits(const char* who);
    void takeDeformation(); // updates `deformationData` from the working vertices
    void showOffsets();
    Indices verticesOf(const Plastrel_SubMesh& part) const;
    bool isLiftable(const engine::Object* picture) const;
    engine::Routine liftGradually(Lift lift, BakedCallback completeCallback);
    engine::Routine applyHighMapGradually(float scale, std::function<void()> completeCallback);

    engine::RoutineHandle starting;
    engine::Keep<ModelData> subdividedRest;
    engine::Keep<CoarserLevels> coarserLevels;
    std::shared_ptr<const Neighbours> cachedNeighbours;
    std::shared_ptr<const Shading> cachedShading;
    std::vector<float> cachedSwellingLimits;
    uint32_t version = 0; // increased when the main thread updates the mesh; see `SculptedLook::version`
};
