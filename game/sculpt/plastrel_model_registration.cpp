/*
 * Registers a mesh for sculpting and looks after the data sets behind it. A reading of the mesh
 * yields a working set that strokes change, a stored set and, on request, an initial set for
 * restoring. startUp waits for the registration and the mask division before it raises
 * OnModelInitialized. Readings, seam results, undo and restore replace data under a
 * SculptingPause, because a blow may be using them at that moment. The seam search runs on a
 * thread of its own with a copy of the vertices, and undo, restore and combining are refused until
 * it has ended.
 */
#include "engine/core/task.h"
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/plastrel_thread.h"
#include "game/sculpt/procedural_primitives.h"

#include <unordered_map>

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

// Takes one of two ways. A model without filled working data is registered from its mesh, while
// one that arrives with data, such as a copied model, gets at most a mesh of its own. Both ways
// meet at the heightmap component and the event.
Routine Plastrel_Model::startUp() {
    if (!workingModelData || !workingModelData->m_set) {
        if (auto* primitives = object().get<Plastrel_ProceduralPrimitives>()) primitives->setModel(*this);
        if (auto* former = object().get<Collider>()) SceneObject::destroy(*former);
        // RegisterModelAsync reads these four settings, so they must be in place before it starts.
        // With createCollider off, the registration leaves out takeCollider.
        createNewReference = true;
        createCollider = false;
        recalculateNormals = Plastrel_Preferences::pref_RecalculateNormalsAsDefault;
        alternativeNormalsRecalculation = !Plastrel_Preferences::pref_RecalculateNormalsOptimized;
        auto registering = start(RegisterModelAsync(true));
        co_await registering;
        if (!workingModelData) co_return;               // there is nothing to sculpt
        auto dividing = start(DivideMeshByMaskAsync()); // needs the registered data
        co_await dividing;
        SculptingPause pause(world()); // a blow may already be changing the model
        size_t count = workingModelData->m_vertices.size();
        // Weights that already fit the mesh are kept. takeReading doesn't resize them before
        // isInitialized is set, so the first registration depends on this line.
        if (sculptingWeights.size() != count) sculptingWeights.assign(count, 1);
    } else if (createNewReference && mesh()) { // a copied model still displays the original's mesh
        MeshReference::CreateNewMeshReference(meshFilter ? static_cast<Object*>(meshFilter.get()) : skinnedMeshRenderer,
                                              false, false, false);
        RefreshMeshCollider();
    }
    bakeHeightmapComp = object().get<Plastrel_BakeHeightmap>();
    if (!bakeHeightmapComp) bakeHeightmapComp = object().add<Plastrel_BakeHeightmap>();
    // Set after the registration, because RegisterModelAsync and takeReading use it to tell the
    // first registration from later ones. Listeners of the event already find it true.
    isInitialized = true;
    OnModelInitialized.raise(this);
}

void Plastrel_Model::onStart() { starting = start(startUp()); }
void Plastrel_Model::onEnable() {
    // Before the first start there is nothing to resume, and a start that is still running
    // finishes by itself.
    if (!starting || starting->isRunning()) return;
    if (!isInitialized || !workingModelData) { // disabled during its initialization, or reset while it was inactive
        // Without this, startUp could find filled data and take the short way meant for copied
        // models.
        workingModelData = nullptr;
        starting = start(startUp());
    } else if (!workingModelData->m_seams && !findsSeams()) {
        RegisterSeams(true); // restarts the search that disabling the model cancelled
    }
}

// Dropping the working data sends startUp through the full registration. That one includes the
// initial data, so the mesh as it is then becomes the shape that RestoreOriginalMesh returns to.
void Plastrel_Model::ManuallyResetComponent() {
    SculptingPause pause(world());
    workingModelData = nullptr;
    starting = start(startUp());
    RefreshMeshCollider();
}

void Plastrel_Model::RegisterModel(bool includeInitialData) { start(RegisterModelAsync(includeInitialData)); }
// Reads the mesh, exchanges the data sets and starts a new seam search. With includeInitialData
// false the earlier initial set stays, so a restore still leads back to the shape before a
// subdivision.
Routine Plastrel_Model::RegisterModelAsync(bool includeInitialData) {
    meshFilter = object().get<MeshFilter>();
    skinnedMeshRenderer = object().get<SkinnedMeshRenderer>();
    if (!meshFilter && !skinnedMeshRenderer) {
        log("Object doesn't contain a mesh filter and a skinned mesh renderer. Plastrel_Model will be destroyed",
            DebugType::Error);
        SceneObject::destroy(*this);
        co_return;
    }
    // This is a reference to the component's own field, so an empty mesh made on the next line is
    // also assigned to the component.
    Keep<Mesh>& shared = meshFilter ? meshFilter->sharedMesh : skinnedMeshRenderer->sharedMesh;
    if (!shared) shared = make<Mesh>();
    // Gathers what the reading needs in one value. The pool works on its own copy of it and
    // doesn't touch the model.
    MeshReading reading{shared, createNewReference, bool(meshFilter), meshFilter && recalculateNormals,
                        includeInitialData};
    // Meshes with more vertices are read on another thread, so that the arrival of a patient doesn't stall the game.
    constexpr size_t maxAtOnce = 5000;
    // With a copy to make, 5000 vertices are still read at once on the first registration and 5001
    // go to the pool. After initialization the reading doesn't suspend, so the new sets are in
    // place before the routine's first wait.
    if (!isInitialized && createNewReference && shared->vertices.size() > maxAtOnce) {
        auto aside = inPool([reading] {
            MeshReading made = reading.read();
            if (!made.isFilter) made.skinMap = indexSkin(*made.mesh); // otherwise the first blow would wait for it
            return made;
        });
        reading = co_await aside;
    } else {
        reading = reading.read();
    }
    // The old search has to end first, because RegisterSeams refuses to start while one is
    // running.
    cancelSeams(); // of the old data
    {
        SculptingPause pause(world()); // keeps strokes from using the old data
        takeReading(reading);
    }
    RegisterSeams(true);
    if (createCollider) takeCollider();
    co_await nextFrame();
}

// Works on the reading alone, which is why it may run in the pool. Normals are brought to the
// vertex count with zeros and missing colours are filled with white, but texture coordinates keep
// their own length: a mesh of 8 vertices without any gets 8 normals, 8 colours and no coordinates.
Plastrel_Model::MeshReading Plastrel_Model::MeshReading::read() const {
    MeshReading made = *this;
    if (makesCopy) made.mesh = MeshReference::CreateNewMeshReference(*mesh, isFilter, withNormals, true);
    const Mesh& source = *made.mesh;
    made.working = make<ModelData>();
    ModelData& data = *made.working;
    size_t count = source.vertices.size();
    data.m_name = source.name;
    data.m_vertices = source.vertices;
    data.m_triangles = trianglesOf(source);
    data.m_normals = source.normals;
    data.m_normals.resize(count, Vector3(0));
    data.m_uvs = source.uv[0];
    data.m_uvs2 = source.uv[1];
    data.m_uvs3 = source.uv[2];
    data.m_colors = source.colors;
    if (data.m_colors.size() < count) data.m_colors.resize(count, Color{1, 1, 1, 1});
    data.m_vertColIncreases.assign(count, 0);
    data.m_set = true;
    made.stored = data.Copy(data);
    if (includesInitial) made.initial = data.Copy(data);
    made.hair = Vertices(count, Vector3(0));
    return made;
}

// Moves a finished reading into the model. It assigns meshes to components and replaces sets that
// strokes use, so the caller holds a SculptingPause.
void Plastrel_Model::takeReading(MeshReading& reading) {
    ++version;
    if (reading.makesCopy) {
        reading.mesh->name = reading.working->m_name = format("SculptingMesh{0}", chance().range(999, 999999));
        if (meshFilter) meshFilter->sharedMesh = reading.mesh;
        else if (skinnedMeshRenderer) skinnedMeshRenderer->sharedMesh = reading.mesh;
    }
    if (reading.skinMap) keepMap(*reading.mesh, reading.skinMap);
    workingModelData = reading.working;
    storedModelData = reading.stored;
    // A reading without initial data leaves the previous initial set in place.
    if (reading.initial) initialModelData = reading.initial;
    hairModelData = std::move(reading.hair);
    forgetTriangles();
    size_t count = workingModelData->m_vertices.size();
    // If a mesh grows from 100 to 400 vertices, the first 100 weights stay and 300 new ones are
    // added. The mask is divided again because its lists don't contain the new vertices.
    if (isInitialized && sculptingWeights.size() < count) { // the mesh has been subdivided
        sculptingWeights.resize(count, 1);                  // blows have their full effect on the new vertices
        if (auto parts = DivideMeshesByMask(maskTex, channelMask)) subMeshes = std::move(*parts);
    }
    // Setting the same mask again rebuilds verticesMask for the new vertex count.
    SetSubmeshMask(subMeshMask);
}

void Plastrel_Model::takeCollider() {
    if (!meshCollider) meshCollider = object().get<MeshCollider>();
    if (!meshCollider) meshCollider = object().add<MeshCollider>();
    RefreshMeshCollider();
    ignoreRagdoll();
}

// --- masks

float maskValueOf(const Color& c, MaskChannel channel) {
    switch (channel) {
    case MaskChannel::All: return lightnessOf(c);
    case MaskChannel::ChannelR: return c.r;
    case MaskChannel::ChannelG: return c.g;
    case MaskChannel::ChannelB: return c.b;
    case MaskChannel::ChannelA: return c.a;
    // The OneMinus channels invert the mask: a red of 0.2 becomes 0.8, which `divide` counts as
    // inside.
    case MaskChannel::OneMinusChannelR: return 1 - c.r;
    case MaskChannel::OneMinusChannelG: return 1 - c.g;
    case MaskChannel::OneMinusChannelB: return 1 - c.b;
    case MaskChannel::OneMinusChannelA: return 1 - c.a;
    }
    // A value outside the enumeration gives 0 and so counts as outside the mask.
    return 0;
}

// Returns the vertices inside and outside the mask.
static std::pair<Indices, Indices> divide(const ModelData& data, const Texture& mask, MaskChannel channel) {
    std::vector<Color> pixels = mask.pixels();
    std::pair<Indices, Indices> parts;
    // Goes by texture coordinates, so a mesh without them yields two empty lists. A value of
    // exactly 0.5 is outside.
    for (size_t i = 0; i < data.m_uvs.size(); ++i) {
        bool isInside =
            maskValueOf(BilinearSampler(pixels, data.m_uvs[i], mask.width(), mask.height()), channel) > 0.5f;
        (isInside ? parts.first : parts.second).push_back(int(i));
    }
    return parts;
}

Routine Plastrel_Model::DivideMeshByMaskAsync() {
    if (!maskTex) co_return;
    auto parts = DivideMeshesByMask(maskTex, channelMask);
    if (!parts) co_return;
    // The sampling is done by now. Strokes have to wait just for the exchange of the lists.
    SculptingPause pause(world());
    subMeshes = std::move(*parts);
}

// The result has two parts, the inside first and the outside second, and either may be empty.
// Without a mask or working data it is nullopt, which lets callers keep the division they have.
std::optional<std::vector<SubMesh>> Plastrel_Model::DivideMeshesByMask(Texture* mask, MaskChannel channel) const {
    if (!mask || !workingModelData) return std::nullopt;
    auto [inside, outside] = divide(*workingModelData, *mask, channel);
    return std::vector{SubMesh{std::move(inside)}, SubMesh{std::move(outside)}};
}

SubMesh Plastrel_Model::DivideMeshByMask(Texture* mask, MaskChannel channel, MaskArea area) const {
    auto parts = DivideMeshesByMask(mask, channel);
    // The comparison serves as the index: Negative gives 1, the outside, and other areas give 0,
    // the inside.
    return parts ? parts->at(area == MaskArea::Negative) : SubMesh{};
}

// Gives one weight for each texture coordinate, taken from the red channel; with `revert`, a red
// of 0.25 becomes 0.75. Without working data the list is empty, which differs from the nullopt for
// a missing texture.
std::optional<std::vector<float>> Plastrel_Model::SampleSculptingWeights(Texture* tex, bool revert) const {
    if (!tex) {
        logError("Texture is not valid.");
        return std::nullopt;
    }
    std::vector<Color> pixels = tex->pixels();
    std::vector<float> weights;
    if (workingModelData)
        for (const Vector2& uv : workingModelData->m_uvs) {
            float red = BilinearSampler(pixels, uv, tex->width(), tex->height()).r;
            weights.push_back(revert ? 1 - red : red);
        }
    return weights;
}

void Plastrel_Model::SetSubmeshMask(int mask) {
    SculptingPause pause(world());
    subMeshMask = mask;
    // Here -1 selects the whole mesh and 0 selects nothing, so neither needs the submesh lists
    // below.
    verticesMask.assign(workingModelData ? workingModelData->m_vertices.size() : 0, mask == -1);
    if (mask == 0 || mask == -1) return;
    for (size_t k = 0; k < subMeshList.size(); ++k) {
        // Bit k stands for submesh k: a mask of 5 selects submeshes 0 and 2. The remainder keeps
        // the shift below 32, so submesh 32 shares its bit with submesh 0.
        if (!(uint32_t(mask) >> (k % 32) & 1) || !subMeshList[k]) continue;
        // A list may hold indices that don't fit the current mesh; these are skipped.
        for (int i : verticesOf(*subMeshList[k]))
            if (i >= 0 && size_t(i) < verticesMask.size()) verticesMask[size_t(i)] = true;
    }
}

// Returns the vertices of a submesh. Without a list, submeshes 1 and 2 (the skin under clothes) consist of the vertices
// with a positive x or y in the second texture coordinates.
Indices Plastrel_Model::verticesOf(const Plastrel_SubMesh& part) const {
    if (part.subMesh.vertexIndices) return *part.subMesh.vertexIndices;
    Indices vertices;
    if (!workingModelData || part.index < 1 || part.index > 2) return vertices;
    const auto& marks = workingModelData->m_uvs2;
    for (size_t i = 0; i < marks.size(); ++i)
        if (marks[i][part.index - 1] > 0) vertices.push_back(int(i));
    return vertices;
}

// --- seams

struct PlaceHash {
    // Vectors that compare equal must have equal hashes, or the map would miss vertices at the
    // same place. 0 and -0 compare equal but differ in their bits.
    size_t operator()(const Vector3& p) const {
        auto bits = [](float f) { return size_t(std::bit_cast<uint32_t>(f + 0.0f)); }; // turns -0 into 0
        return bits(p.x) * 73856093u ^ bits(p.y) * 19349663u ^ bits(p.z) * 83492791u;
    }
};

// Finds pairs of vertices at the same place, either by exact position through a map or, with
// byDistance, by comparing each vertex with the others, which takes quadratic time. A requested
// stop ends the search with an incomplete list that the caller has to drop.
static std::vector<SeamPair> seamsOf(const Vertices& vertices, bool byDistance, std::stop_token stop,
                                     std::atomic<float>& progress) {
    std::vector<SeamPair> seams;
    std::unordered_map<Vector3, Indices, PlaceHash> places;
    for (size_t i = 0; i < vertices.size() && !stop.stop_requested(); ++i) {
        progress = float(i) / float(vertices.size()) * 100;
        if (byDistance) {
            // The limit applies to the squared distance, so vertices less than 1e-5 apart form a
            // pair. Each pair is listed twice here, as (i, j) and as (j, i).
            for (size_t j = 0; j < vertices.size(); ++j)
                if (Vector3 apart = vertices[i] - vertices[j]; j != i && dot(apart, apart) < 1e-10f)
                    seams.push_back({int(i), int(j)});
        } else {
            Indices& here = places[vertices[i]];
            // Pairs the vertex with the earlier ones at its place: vertices 2, 5 and 7 together
            // give (5, 2), (7, 2) and (7, 5).
            for (int earlier : here) seams.push_back({int(i), earlier});
            here.push_back(int(i));
        }
    }
    return seams;
}

void Plastrel_Model::RegisterSeams(bool) {
    if (findsSeams())
        return log(format("You can't register vertex seams. The process is already running. Progress report: {0:F1}%",
                          seamThreadWorker->progress.load()),
                   DebugType::Information);
    SculptingPause pause(world());
    std::vector<Keep<ModelData>> sets{workingModelData, storedModelData, initialModelData};
    // An empty m_seams means that the seams are unknown, unlike a list without pairs. onEnable and
    // RestoreOriginalMesh start a search when they find it empty.
    for (auto& set : sets)
        if (set) set->m_seams = std::nullopt;
    if (!registerSeams || !workingModelData) return;
    if (workingModelData->m_vertices.size() > 20000)
        log("The mesh has more than 20k vertices so the seams generation may take a while... The generation will process in a background thread.",
            DebugType::Information);
    seamThreadWorker = make<SeamThread>();
    seamThreadWorker->isActive = true;
    // The thread gets a copy, because strokes may move the vertices during the search. The result is dropped if another
    // search has started.
    seamThreadWorker->threadSrc =
        std::jthread([self = Ref(this), search = Ref(seamThreadWorker.get()), progress = &seamThreadWorker->progress,
                      vertices = workingModelData->m_vertices, deep = deepSeamsHandler](std::stop_token stop) {
            auto found = std::make_shared<std::vector<SeamPair>>(seamsOf(vertices, deep, stop, *progress));
            // A stopped search has an incomplete list, which must not reach the data sets.
            if (stop.stop_requested()) return;
            mainThread().post([self, search, found, count = vertices.size()] {
                // This runs later on the main thread, when the model or the search may be gone.
                if (!self || !search || self->seamThreadWorker != search.get()) return;
                SculptingPause pause(self->world());
                // The pairs are vertex indices and fit sets of the same size only. After a
                // subdivision the initial set has fewer vertices, so it is left without seams.
                for (auto& set : {self->workingModelData, self->storedModelData, self->initialModelData})
                    if (set && set->m_vertices.size() == count) set->m_seams = *found;
                search->isActive = false;
            });
        });
}

void Plastrel_Model::cancelSeams() {
    if (!seamThreadWorker) return;
    // The exchange tells an interrupted search from a finished one, whose seams are kept.
    bool wasActive = seamThreadWorker->isActive.exchange(false);
    seamThreadWorker->threadSrc = {}; // requests a stop, and waits
    if (!wasActive) return;
    SculptingPause pause(world());
    for (auto& set : {workingModelData, storedModelData, initialModelData})
        if (set) set->m_seams = std::nullopt;
}

void Plastrel_Model::onDisable() {
    cancelSeams();
    Plastrel_Thread::forget(*this);
}

void Plastrel_Model::onDestroy() {
    cancelSeams();
    Plastrel_Thread::forget(*this);
}

// --- history

bool Plastrel_Model::canChange() {
    // UndoHistory, RestoreOriginalMesh and CombineMesh ask this first and do nothing if it fails.
    if (!findsSeams()) return true;
    log("You can't process this action. Seams generation is in progress...", DebugType::Information);
    return false;
}

// A plain record holds the vertices alone. A deep one adds triangles, normals and texture
// coordinates, and is needed before changes to the mesh's structure. UndoHistory tells them apart
// by whether `triangles` is set.
void Plastrel_Model::RecordHistory(bool deepHistory, bool restore) {
    if (!workingModelData) return;
    SculptingPause pause(world());
    HistoryRecord record{workingModelData->m_vertices, {}, {}, {}, false};
    if (deepHistory)
        record = {record.vertices, workingModelData->m_triangles, workingModelData->m_normals, workingModelData->m_uvs,
                  restore};
    historyRecords.push_back(std::move(record));
    // Drops the oldest record: with a limit of 10, the eleventh record pushes out the first.
    if (historyRecords.size() > Plastrel_Preferences::pref_MaxHistoryRecords)
        historyRecords.erase(historyRecords.begin());
}

void Plastrel_Model::UndoHistory() {
    if (!canChange()) return;
    SculptingPause pause(world());
    Plastrel_Thread::takeBack(*this);
    size_t count = workingModelData ? workingModelData->m_vertices.size() : 0;
    // A plain record of 100 vertices can't be applied to a mesh that now has 400. A deep record
    // brings its own triangles and so ends the loop whatever its size.
    while (!historyRecords.empty() && !historyRecords.back().triangles &&
           historyRecords.back().vertices.size() != count)
        historyRecords.pop_back(); // recorded before the number of vertices changed
    if (historyRecords.empty()) return;
    HistoryRecord record = std::move(historyRecords.back());
    historyRecords.pop_back();
    workingModelData->m_vertices = std::move(record.vertices);
    if (!record.triangles) return RefreshEntireMesh(true);
    workingModelData->m_triangles = std::move(*record.triangles);
    forgetTriangles();
    workingModelData->m_normals = std::move(record.normals);
    workingModelData->m_uvs = std::move(record.uvs);
    bool isSame = count == workingModelData->m_vertices.size();
    // Colours aren't recorded, so they are cut or filled with white to match the restored
    // vertices.
    workingModelData->m_colors.resize(workingModelData->m_vertices.size(), Color{1, 1, 1, 1});
    RefreshEntireMesh(isSame || !record.restore);
    // Weights, masks and seams depend on the vertex count and have to be renewed. The initial set
    // stays as it was.
    if (!isSame) RegisterModel(false);
}

void Plastrel_Model::RestoreOriginalMesh() {
    if (!canChange() || !initialModelData) return;
    SculptingPause pause(world());
    // Both sets are copies, so that later strokes leave the initial shape intact for the next
    // restore.
    workingModelData = initialModelData->Copy(*initialModelData);
    storedModelData = initialModelData->Copy(*initialModelData);
    hairModelData.assign(workingModelData->m_vertices.size(), Vector3(0));
    BakeDeformation();
    forgetTriangles();
    RefreshEntireMesh(true);
    if (!workingModelData->m_seams) RegisterSeams(true); // the latest search was for a subdivided mesh
}

void Plastrel_Model::CombineMesh() {
    if (canChange()) GeometryModification::CombineChildren(meshFilter.get(), this);
}
