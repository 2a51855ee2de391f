#pragma once

#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"
#include "game/sculpt/sculpting_assets.h"

#include <mutex>
#include <thread>

class Plastrel_BakeHeightmap;

// Makes the mesh of its object sculptable. Its shape is the shape at rest, plus what strokes did, plus what was laid on:
// working = initial + deformation + hair, vertex by vertex.
class Plastrel_Model : public engine::Component {
public:
    using Transform = engine::SceneObject;
    // Finds vertices of one place, on a thread of its own.
    struct SeamThread : engine::Counted {
        bool includeInitialData = false;
        std::atomic<bool> isActive{false};
        std::atomic<float> progress{0}; // percent
        std::jthread threadSrc;
    };
    struct HistoryRecord {
        Vertices vertices;
        std::optional<Indices> triangles; // only a deep one has these three
        Vertices normals;
        std::vector<engine::Vector2> uvs;
        bool restore = false;
    };

    engine::Keep<ModelData> workingModelData, storedModelData, initialModelData;
    std::optional<Vertices> hairModelData, backupHairModelData;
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
    std::vector<uint8_t> verticesMask; // 1: stays where it is
    bool limitLower = false;           // nothing sinks below the shape at rest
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
    float colliderIntensity = 1; // of blows
    bool useBakeVertices = false; // the brush finds the skin where it is, not where it was modelled
    bool isInitialized = false;
    engine::Event<Plastrel_Model*> OnModelInitialized;
    std::optional<Vertices> deformationData, backupDeformationData;
    engine::Keep<SeamThread> seamThreadWorker;
    engine::Event<const Vertices&> UpdateVertices; // after each upload
    bool isBakingDeformation = false;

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
    SubMesh DivideMeshByMask(engine::Texture* mask, MaskChannel channel, MaskArea area) const;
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

    // The shape at rest of the mesh as it is now: a finer one has more vertices than the initial set.
    ModelData& atRest();
    const Neighbours& neighbours(); // of the working vertices; found once for a mesh
    void log(const std::string& message, Plastrel_Debug::DebugType type) const { Plastrel_Debug::Debug(this, message, type); }

    void onStart() override { start(startUp()); }
    void onDisable() override;
    void onDestroy() override;

private:
    engine::Routine startUp();
    void readMesh(bool includeInitialData);
    void takeCollider();
    void pairWithRagdoll();
    bool takesAction(); // no seams are being found
    void cancelSeams();
    bool fits(const char* who);

    engine::Keep<ModelData> finerRest;
    std::shared_ptr<Neighbours> theNeighbours;
    size_t neighboursOf = 0; // how many triangles they were found for
};
