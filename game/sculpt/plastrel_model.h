#pragma once

#include "engine/graphics/renderer.h"
#include "engine/graphics/skin_place.h"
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

// What a pass made of a model, ready to be seen.
struct SculptedLook {
    engine::Ref<Plastrel_Model> model;
    uint32_t number = 0;        // older ones than what is shown are of no use
    Vertices vertices, normals; // without normals, those stay as they are
    std::vector<engine::Color> colors;
    engine::Bounds bounds;
    std::shared_ptr<const Shading> shading;       // none: the normals stand already
    std::optional<std::vector<uint32_t>> changed; // which vertices these are; none: all of them
    bool isHit = false;

    // --- any thread
    void shade();
    SculptedLook since(const SculptedLook& former) const; // only what is new
    void add(SculptedLook later);
};

// Makes the mesh of its object sculptable. Its shape is the shape at rest, plus what strokes did, plus what was laid
// on: working = initial + deformation + hair, vertex by vertex.
class Plastrel_Model : public engine::Component {
public:
    // As scripts call them: Plastrel_Model.MaskArea.Positive
    using MaskChannel = ::MaskChannel;
    using MaskArea = ::MaskArea;
    using SubMesh = ::SubMesh;
    using Transform = engine::SceneObject;
    // Finds vertices of one place, on a thread of its own.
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
    using Lift =
        std::function<std::optional<float>(const engine::Vector2& uv)>; // how far out a vertex goes, if it does
    struct HistoryRecord {
        Vertices vertices;
        std::optional<Indices> triangles; // only a deep one has these three
        Vertices normals;
        std::vector<engine::Vector2> uvs;
        bool restore = false;
    };

    static constexpr size_t mostNormalsInPass = 9999; // a larger model's angle-based ones are found once a stroke

    engine::Keep<ModelData> workingModelData, storedModelData, initialModelData;
    Vertices hairModelData, backupHairModelData; // empty: none
    engine::Keep<Plastrel_BakeVertices> bakeOriVerticesData;
    engine::Keep<Plastrel_BakeModelNormals> bakeModelNormalData;
    engine::Ref<Plastrel_BakeHeightmap> bakeHeightmapComp;
    engine::Ref<engine::Collider> raiseLimitCollider, lowerLimitCollider;
    bool enableRaiseLimit = false, enableLowerLimit = false;
    bool is_sculpting = false; // a shape has just moved something
    engine::Keep<engine::Texture> highMap;
    float highMapScale = 1;
    engine::Keep<engine::Texture> maskTex;
    MaskChannel channelMask = MaskChannel::All;
    MaskArea maskArea = MaskArea::All; // which side of the mask strokes may move
    std::vector<SubMesh> subMeshes;    // what the mask covers, and the rest
    std::vector<float> sculptingWeights;
    std::vector<engine::Keep<Plastrel_SubMesh>> subMeshList;
    int subMeshMask = 0;
    std::vector<bool> verticesMask; // set: stays where it is
    bool limitLower = false;        // nothing sinks below the shape at rest
    engine::Ref<Transform> pivot;
    std::vector<HistoryRecord> historyRecords; // the oldest first
    engine::Ref<engine::MeshFilter> meshFilter;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedMeshRenderer;
    Vertices bakeVertices, bakeNormals; // of the skin in its present pose
    engine::Ref<Transform> bindBone;
    engine::Ref<engine::MeshCollider> meshCollider;
    bool recalculateNormals = true, alternativeNormalsRecalculation = false;
    float normalsAngle = 90;
    bool createNewReference = true, registerSeams = true, deepSeamsHandler = false, hasMaskTex = true;
    engine::Ref<engine::SceneObject> ragdollRoot;
    bool ignoreRagdollCollision = false;
    engine::Gradient deformationGradient; // bruises, by how bad they are
    float hitDeformationLimit = 0.1f;     // how far the worst one swells
    bool storedDeformationLimit = false, createCollider = true;
    float colliderIntensity = 1;  // of blows
    bool useBakeVertices = false; // the brush finds the skin where it is, not where it was modelled
    bool isInitialized = false;
    engine::Event<Plastrel_Model*> OnModelInitialized;
    Vertices deformationData, backupDeformationData; // empty: none
    engine::Keep<SeamThread> seamThreadWorker;
    engine::Event<engine::OwnList<Vertices>> UpdateVertices; // after each upload
    bool isBakingDeformation = false;
    // For each texture data that was laid on below a mask: how far it lifted each vertex.
    std::unordered_map<engine::Ref<Plastrel_TextureData>, std::vector<float>, engine::SameObject<Plastrel_TextureData>,
                       engine::SameObject<Plastrel_TextureData>>
        TextureDataToPower;

    // --- what is seen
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

    // --- how it comes to life
    void RegisterModel(bool includeInitialData = false);
    engine::Routine RegisterModelAsync(bool includeInitialData = false);
    engine::Routine DivideMeshByMaskAsync();
    std::optional<std::vector<SubMesh>>
    DivideMeshesByMask(engine::Texture* mask, MaskChannel channelMask = MaskChannel::All) const; // inside, outside
    SubMesh DivideMeshByMask(engine::Texture* mask, MaskChannel channelMask = MaskChannel::All,
                             MaskArea maskArea = MaskArea::Positive) const;
    std::optional<std::vector<float>> SampleSculptingWeights(engine::Texture* tex, bool revert) const;
    void SetSubmeshMask(int mask);
    void RegisterSeams(bool includeInitialData = false);
    void ManuallyResetComponent();
    bool findsSeams() const { return seamThreadWorker && seamThreadWorker->isActive; }

    // --- back again
    void RecordHistory(bool deepHistory = false, bool restore = false);
    void UndoHistory();
    void ClearHistory() { historyRecords.clear(); }
    void RestoreOriginalMesh();
    void CombineMesh();
    void CombineSkinnedMesh() {}

    // --- shapes that were prepared ahead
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

    // --- hair, and what is bruised
    void FreshFiredHairLength(float hairLength);
    void ClearHairKeepDeformation();
    void ApplyHairOnly();
    void RestoreToInitialModelData();
    bool IsSubMeshHasDeformation(int subMeshIndex);

    // The shape at rest of the mesh as it is now: a finer one has more vertices than the initial set.
    ModelData& atRest();
    const Neighbours& neighbours();                  // of the working vertices; found once for a mesh
    const std::shared_ptr<const Shading>& shading(); // the same
    const std::vector<float>& room();                // how far each vertex can swell; the same
    void forgetTriangles();                          // they are others now
    void bendFor(SculptingInputData& stroke);        // the posed vertices are those of its pose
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
    // What a registration takes from a mesh. Any thread can read it.
    struct MeshReading {
        engine::Keep<engine::Mesh> mesh;
        bool makesCopy = true, isFilter = false, withNormals = false, includesInitial = false;
        engine::Keep<ModelData> working, stored, initial;
        Vertices hair;
        std::shared_ptr<engine::SkinMap> places;
        MeshReading done() const;
    };
    void takeReading(MeshReading& reading);
    void takeCollider();
    void pairWithRagdoll();
    bool takesAction(); // no seams are being found
    void cancelSeams();
    bool fits(const char* who);
    void takeDeformation(); // what strokes did is what the offsets don't explain
    void showOffsets();
    Indices verticesOf(const Plastrel_SubMesh& part) const;
    bool isLiftable(const engine::Object* picture) const;
    engine::Routine liftAside(Lift lift, BakedCallback completeCallback);
    engine::Routine _ApplyHighMapAsync(float scale, std::function<void()> completeCallback);

    engine::RoutineHandle starting;
    engine::Keep<ModelData> finerRest;
    engine::Keep<CoarserLevels> coarserLevels;
    std::shared_ptr<const Neighbours> theNeighbours;
    std::shared_ptr<const Shading> theShading;
    std::vector<float> theRoom;
    uint32_t shownNumber = 0; // how often the main thread itself has shown the working vertices
};
