/*
 * Moves sculpted vertices from the model's working data to the displayed mesh and keeps what is
 * derived from the triangles. Two paths lead to the mesh: RefreshVertices() and
 * RefreshEntireMesh() copy the working data at once, while look() takes a snapshot that shade()
 * completes, since() and add() shrink and merge, and take() writes. Both paths share `version`, by
 * which take() recognises a snapshot that a direct refresh has overtaken. Neighbours, shading and
 * swelling limits are built on first use from the shape at rest, and stay until forgetTriangles().
 * The descriptions at the end expose all this to scripts.
 */
#include "game/sculpt/plastrel_model.h"

#include "engine/physics/async_shapes.h"
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/plastrel_thread.h"
#include "game/sculpt/synchronized_list.h"
#include "game/sculpt/texture_data.h"

#include <numeric>

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

// A mesh filter wins if both components are set. The result is null without either component, so
// callers check it.
Mesh* Plastrel_Model::mesh() const {
    return meshFilter            ? meshFilter->sharedMesh.get()
           : skinnedMeshRenderer ? skinnedMeshRenderer->sharedMesh.get()
                                 : nullptr;
}

// Returns the vertices for scripts. Each access waits for the running pass.
static Value ownVertices(ModelData* data) {
    return data ? Value(make<Place>(synchronizedList<Vertices>(), &data->m_vertices, data)) : Value();
}

// Copies positions and colours but no normals, bounds or triangles. Listeners are told even if
// there is no mesh to display.
void Plastrel_Model::RefreshVertices() {
    if (!workingModelData) return;
    SculptingPause pause(world());
    // Increased during the pause, so that take() drops a look made from the former data instead of
    // writing it over this update.
    ++version;
    if (Mesh* shown = mesh()) {
        shown->vertices = workingModelData->m_vertices;
        shown->colors = workingModelData->m_colors;
    }
    if (coarserLevels) coarserLevels->paint();
    Keep<ModelData> data = workingModelData; // a listener may replace the model's data
    UpdateVertices.raise({data->m_vertices, ownVertices(data.get())});
}

// Chooses one of three ways: angle-based normals, the cached shading, or the mesh's own
// calculation. `force` overrides `recalculateNormals` but not the choice of the way.
void Plastrel_Model::RecalculateNormals(bool force) {
    Mesh* shown = mesh();
    if (!shown || !(force || recalculateNormals)) return;
    if (alternativeNormalsRecalculation) return AlternativeNormals::RecalculateNormals(*shown, normalsAngle);
    SculptingPause pause(world());
    // The cached shading has one entry per working vertex. If the mesh displays another number,
    // for example 100 while the data already has 400, the mesh calculates its normals itself.
    if (workingModelData && shading()->vertexCount() == shown->vertices.size())
        shown->normals = shading()->normalsOf(shown->vertices);
    else shown->recalculateNormals();
}

// --- results of the worker

SculptedLook Plastrel_Model::look() {
    // The caller makes sure that there is working data. The snapshot holds copies, so later
    // strokes don't change it.
    const ModelData& data = *workingModelData;
    SculptedLook look{this, version, data.m_vertices, {}, data.m_colors};
    // With `shading` set, the costly calculation is left to shade(), which can run on any thread.
    // Angle-based normals are copied instead, up to 9999 of them; with 10000 the list stays empty
    // and take() keeps the displayed normals.
    if (recalculateNormals && !alternativeNormalsRecalculation) look.shading = shading();
    else if (recalculateNormals && data.m_normals.size() <= maxNormalsInPass) look.normals = data.m_normals;
    return look;
}

// Has to run before since(), which compares the normals and passes on the bounds but not
// `shading`. Without vertices the bounds stay as they were.
void SculptedLook::shade() {
    if (shading) normals = shading->normalsOf(vertices);
    if (vertices.empty()) return;
    Vector3 low = vertices[0], high = low;
    for (const Vector3& v : vertices) low = glm::min(low, v), high = glm::max(high, v);
    bounds = Bounds::between(low, high);
}

// Example: if only vertex 2 of 4 differs, `changed` is {2} and the lists hold one entry each, in
// the same order as `changed`. If the two looks can't be compared index by index, the whole look
// is returned, with `changed` not set.
SculptedLook SculptedLook::since(const SculptedLook& former) const {
    size_t count = vertices.size();
    bool isComparable = former.version == version && former.vertices.size() == count &&
                        former.normals.size() == normals.size() && (normals.empty() || normals.size() == count) &&
                        former.colors.size() == count && colors.size() == count;
    if (!isComparable) return *this;
    SculptedLook news{model, version, {}, {}, {}, bounds};
    // Set even if no vertex differs: an empty list means that nothing changed, while an unset one
    // would mean that all vertices are included.
    news.changed.emplace();
    for (size_t i = 0; i < count; ++i) {
        // The comparison is exact, so even the smallest movement is passed on.
        if (vertices[i] == former.vertices[i] && colors[i] == former.colors[i] &&
            (normals.empty() || normals[i] == former.normals[i]))
            continue;
        news.changed->push_back(uint32_t(i));
        news.vertices.push_back(vertices[i]);
        news.colors.push_back(colors[i]);
        if (!normals.empty()) news.normals.push_back(normals[i]);
    }
    return news;
}

// Writes from[k] to into[places[k]]. With places {2, 5} and a target of 4 entries, only entry 2 is
// written.
template <class List> static void put(const std::vector<uint32_t>& places, const List& from, List& into) {
    // The shorter length counts because `from` may be empty, as normals are when the displayed
    // ones are to stay.
    for (size_t k = 0; k < std::min(places.size(), from.size()); ++k)
        if (places[k] < into.size()) into[places[k]] = from[k]; // the mesh may have been replaced by a smaller one
}

// Merges in one of three ways: a complete later look, or one of another version, replaces this
// one; changes are written into a complete look; changes are appended to other changes.
void SculptedLook::add(SculptedLook later) {
    if (!later.changed || later.version != version) {
        *this = std::move(later);
        return;
    }
    // Replaced rather than united: a look with only changes still carries the bounds of the whole
    // shape, which may have shrunk.
    bounds = later.bounds;
    if (!changed) {
        put(*later.changed, later.vertices, vertices);
        put(*later.changed, later.normals, normals);
        put(*later.changed, later.colors, colors);
        return;
    }
    auto append = [](auto& list, const auto& more) { list.insert(list.end(), more.begin(), more.end()); };
    // An index may now occur twice: {2, 5} and {5, 7} give {2, 5, 5, 7}. put() goes through the
    // list in order, so the later value of vertex 5 wins. Sorting `changed` alone would break its
    // match with the other lists.
    append(*changed, *later.changed);
    append(vertices, later.vertices);
    append(normals, later.normals);
    append(colors, later.colors);
}

// Displays a look on the mesh. It has to be complete or contain the changes since what the mesh
// shows now, because the other vertices keep their displayed values.
void Plastrel_Model::take(SculptedLook look) {
    Keep<Mesh> shown = mesh(); // a listener may replace the model's mesh
    // After a direct refresh the versions differ, and the mesh already shows newer data than this
    // look.
    if (!shown || look.version != version) return;
    if (look.changed) {
        put(*look.changed, look.vertices, shown->vertices.write());
        put(*look.changed, look.colors, shown->colors.write());
        if (!look.normals.empty()) put(*look.changed, look.normals, shown->normals.write());
    } else {
        // A complete look has to match the mesh vertex for vertex, since the triangles are not
        // touched here.
        if (shown->vertices.size() != look.vertices.size()) return;
        shown->vertices = std::move(look.vertices);
        shown->colors = std::move(look.colors);
        if (!look.normals.empty()) shown->normals = std::move(look.normals);
    }
    shown->bounds = look.bounds;
    UpdateVertices.raise({shown->vertices.list(), ownVertices(workingModelData.get())});
    if (!look.isHit) BakeDeformation();
    if (!skinnedMeshRenderer) return;
    // Created with the first look that arrives. Until then RefreshVertices() has no coarser levels
    // to paint.
    if (!coarserLevels) coarserLevels = make<CoarserLevels>(*skinnedMeshRenderer);
    coarserLevels->paint();
}

// Bends the vertices once per stroke: the exchange returns the former flag while setting it, so
// further calls with the same stroke change nothing. A stroke without a pose keeps its flag and
// leaves `bakeVertices` alone. Working data must exist.
void Plastrel_Model::bendFor(SculptingInputData& stroke) {
    if (stroke.pose && !std::exchange(stroke.isPosed, true))
        bakeVertices = stroke.pose->bend(workingModelData->m_vertices);
}

void Plastrel_Model::RecalculateBounds() {
    if (Mesh* shown = mesh()) shown->recalculateBounds();
}

// Removes the data of vertices that a subdivision had added, after it was undone.
static void removeFormerVertices(Mesh& mesh) {
    size_t count = mesh.vertices.size();
    // Only shortens. A list that is empty or already short enough stays as it is.
    auto cut = [&](auto& list) {
        if (list.size() > count) list.write().resize(count);
    };
    for (auto& channel : mesh.uv) cut(channel);
    for (BlendShape& shape : mesh.blendShapes)
        for (BlendShapeFrame& frame : shape.frames)
            for (auto* deltas : {&frame.positions, &frame.normals, &frame.tangents})
                if (deltas->size() > count) deltas->resize(count);
    if (mesh.bonesPerVertex.size() <= count) return;
    cut(mesh.bonesPerVertex);
    // Weights lie one after another, with a varying number per vertex, so their count is the sum
    // of the remaining entries. With {2, 1, 4} cut to two vertices, 3 weights remain. The list of
    // counts therefore has to be cut first.
    mesh.boneWeights.write().resize(std::accumulate(mesh.bonesPerVertex.begin(), mesh.bonesPerVertex.end(), size_t(0)));
}

// Brings the whole mesh in line with the working data. `trisGoFirst` suits a shrinking mesh, where
// old triangles would point past the shorter vertex list. For a growing mesh pass false, so that
// the vertices exist before triangles refer to them.
void Plastrel_Model::RefreshEntireMesh(bool trisGoFirst) {
    Keep<Mesh> shown = mesh(); // a listener may replace the model's mesh and data
    if (!shown) return log("The mesh is not available. Can't refresh the mesh", DebugType::Error);
    const Keep<ModelData> current = workingModelData;
    const ModelData& data = *current;
    if (trisGoFirst) setTrianglesOf(*shown, data.m_triangles);
    // Listeners run inside this call, before normals and texture coordinates are updated. The data
    // and mesh held above stay in use for the rest of the method.
    RefreshVertices();
    if (!trisGoFirst) setTrianglesOf(*shown, data.m_triangles);
    removeFormerVertices(*shown);
    size_t count = shown->vertices.size();
    // Lists whose length differs from the vertex count are skipped, so the mesh keeps what it had
    // there. The second and third set of coordinates are also skipped when the mesh is empty.
    if (count == data.m_normals.size()) shown->normals = data.m_normals;
    if (count == data.m_uvs.size()) shown->uv[0] = data.m_uvs;
    if (count == data.m_uvs2.size() && count) shown->uv[1] = data.m_uvs2;
    if (count == data.m_uvs3.size() && count) shown->uv[2] = data.m_uvs3;
    RefreshMeshCollider();
    RecalculateBounds();
    // Comes after the stored normals were assigned, and replaces them if the model recalculates
    // normals. Tangents depend on normals, so they follow.
    RecalculateNormals(false);
    // The number of vertices has changed.
    if (!shown->tangents.empty() && shown->tangents.size() != count) shown->recalculateTangents();
}

void Plastrel_Model::RefreshMeshCollider() {
    if (meshCollider) setMeshAsync(*meshCollider, mesh());
}

// Stores the skin's current pose in `bakeVertices` and `bakeNormals`, with as many entries as the
// working data. If that has 400 vertices and the posed mesh 100, entries 100 to 399 are zero;
// surplus posed vertices are ignored.
void Plastrel_Model::UpdateBakeVertices() {
    if (!skinnedMeshRenderer || !workingModelData) return;
    auto posed = make<Mesh>();
    skinnedMeshRenderer->bake(*posed, true); // with the scale, because a stroke's transform includes it
    SculptingPause pause(world());
    bakeVertices.assign(workingModelData->m_vertices.size(), Vector3(0));
    bakeNormals.assign(workingModelData->m_normals.size(), Vector3(0));
    for (size_t i = 0; i < std::min(bakeVertices.size(), posed->vertices.size()); ++i)
        bakeVertices[i] = posed->vertices[i];
    for (size_t i = 0; i < std::min(bakeNormals.size(), posed->normals.size()); ++i) bakeNormals[i] = posed->normals[i];
}

// Requests a bake from the component, which is looked up once and then remembered. True means that
// the request was made, not that the bake is finished.
bool Plastrel_Model::BakeDeformation() {
    if (!bakeHeightmapComp) bakeHeightmapComp = object().get<Plastrel_BakeHeightmap>();
    if (!bakeHeightmapComp) {
        logError("No Plastrel_BakeHeightmap component found on the object.");
        return false;
    }
    bakeHeightmapComp->requestBake();
    return true;
}

Routine Plastrel_Model::BakeDeformationAsync() {
    isBakingDeformation = true;
    BakeDeformation();
    isBakingDeformation = false;
    co_await nextFrame();
}

// Both values are stored because the collider may not exist yet; ignoreRagdoll() does nothing
// without it.
void Plastrel_Model::RegisterRagdollHelper(SceneObject* go, bool ignoredCollision) {
    ragdollRoot = go;
    ignoreRagdollCollision = ignoredCollision;
    ignoreRagdoll();
}

void Plastrel_Model::ignoreRagdoll() { // called again when the model gets its collider
    if (!ragdollRoot || !ignoreRagdollCollision || !meshCollider) return;
    for (Collider* collider : ragdollRoot->all<Collider>()) collider->ignore(*meshCollider);
}

// --- the shape at rest and its offsets

bool Plastrel_Model::fits(const char* who) {
    if (!workingModelData || !initialModelData) {
        logError("{0}: Missing required model data", who);
        return false;
    }
    size_t working = workingModelData->m_vertices.size(), initial = initialModelData->m_vertices.size();
    if (working == initial) return true;
    logError("{0}: Vertex count mismatch - working: {1}, initial: {2}", who, working, initial);
    return false;
}

// Rebuilds each working vertex from its parts: (1, 0, 0) at rest with a deformation of (0, 0.1, 0)
// and no hair gives (1, 0.1, 0). Only the data changes; RefreshVertices() brings it to the mesh.
void Plastrel_Model::ApplyDeformationAndHair() {
    if (!fits("ApplyDeformationAndHair")) return;
    // Offsets may be empty or too short; missing entries count as zero.
    auto at = [](const Vertices& offsets, size_t i) { return i < offsets.size() ? offsets[i] : Vector3(0); };
    for (size_t i = 0; i < workingModelData->m_vertices.size(); ++i)
        workingModelData->m_vertices[i] =
            initialModelData->m_vertices[i] + at(deformationData, i) + at(hairModelData, i);
}

// Gives the four offset lists one entry per vertex. A list of another length is reset to zeros,
// because its entries no longer belong to the same vertices; a matching one keeps its content.
// Afterwards an empty list no longer marks missing hair or deformation.
bool Plastrel_Model::ValidateAndInitializeDataArrays() {
    if (!fits("ValidateAndInitializeDataArrays")) return false;
    size_t count = workingModelData->m_vertices.size();
    auto prepare = [&](Vertices& offsets, const char* name) {
        if (offsets.size() == count) return;
        if (name) logInfo("ValidateAndInitializeDataArrays: Initializing {0} with {1} vertices", name, count);
        offsets.assign(count, Vector3(0));
    };
    prepare(deformationData, "deformationData");
    prepare(hairModelData, "hairModelData");
    prepare(backupDeformationData, nullptr);
    prepare(backupHairModelData, nullptr);
    return true;
}

// Prefers the initial data. If its vertex count differs, for example 100 against 400 after a
// subdivision, a copy of the stored data serves if that has 400 vertices, otherwise a copy of the
// working data. Working data must exist.
ModelData& Plastrel_Model::atRest() {
    size_t count = workingModelData->m_vertices.size();
    auto fits = [&](const Keep<ModelData>& set) { return set && set->m_vertices.size() == count; };
    if (fits(initialModelData)) return *initialModelData;
    // The copy is kept while the count matches, so later strokes don't shift the shape at rest.
    if (!fits(subdividedRest))
        subdividedRest = make<ModelData>(fits(storedModelData) ? *storedModelData : *workingModelData);
    return *subdividedRest;
}

// Combines positions at rest with the working triangles, which fit together because atRest()
// matches the working vertex count. The reference is valid until forgetTriangles().
const Neighbours& Plastrel_Model::neighbours() {
    if (!cachedNeighbours)
        cachedNeighbours = std::make_shared<Neighbours>(atRest().m_vertices, workingModelData->m_triangles);
    return *cachedNeighbours;
}

// Shared ownership lets a look on another thread go on using the shading after forgetTriangles()
// has dropped it here.
const std::shared_ptr<const Shading>& Plastrel_Model::shading() {
    if (!cachedShading)
        cachedShading =
            std::make_shared<Shading>(atRest().m_vertices, atRest().m_normals, workingModelData->m_triangles);
    return cachedShading;
}

// The result is empty if the shape at rest lacks a normal for each vertex, so callers check before
// using an index. An empty result is not remembered as such: the next call tries again.
const std::vector<float>& Plastrel_Model::swellingLimits() {
    const ModelData& rest = atRest();
    if (cachedSwellingLimits.empty() && rest.m_normals.size() == rest.m_vertices.size())
        cachedSwellingLimits = foldLimits(rest.m_vertices, rest.m_normals, workingModelData->m_triangles, neighbours());
    return cachedSwellingLimits;
}

// Call it after any change of the triangles, even if the vertex count stays the same: the caches
// don't notice that themselves. `subdividedRest` goes too, since atRest() compares nothing but the
// count.
void Plastrel_Model::forgetTriangles() {
    cachedNeighbours = nullptr;
    cachedSwellingLimits.clear();
    cachedShading = nullptr;
    subdividedRest = nullptr;
}

DESCRIBE(Plastrel_Model::SubMesh, Record) {
    // Stored as a plain list, but null stays different from an empty list.
    Field& list = field<&Self::vertexIndices>("vertexIndices");
    // The member is an optional list while the declared type is the plain list, hence the
    // conversions in `get` and `set`.
    list.type = &typeOf<Indices>();
    list.isProperty = true;
    list.get = [](void* self) { return toValue(static_cast<SubMesh*>(self)->vertexIndices); };
    list.set = [](void* self, const Value& value) {
        static_cast<SubMesh*>(self)->vertexIndices = TypeOf<std::optional<Indices>>::from(value);
    };
    METHODS(IsContains);
}
DESCRIBE_ENUM(Plastrel_Model::MaskChannel, All, ChannelR, ChannelG, ChannelB, ChannelA, OneMinusChannelR,
              OneMinusChannelG, OneMinusChannelB, OneMinusChannelA);
DESCRIBE_ENUM(Plastrel_Model::MaskArea, All, Positive, Negative);
// Both members are atomic, so scripts read them through functions that return a plain bool and
// float.
DESCRIBE(Plastrel_Model::SeamThread, Object) {
    property<&Self::isRunning>("isActive");
    property<&Self::percent>("progress");
}
DESCRIBE(Plastrel_Model::HistoryRecord, Record) { FIELDS(vertices, triangles, normals, uvs, restore); }
DESCRIBE(Plastrel_Model::MaskData, Record) { FIELDS(maskValue, x, y); }

// Lets scripts change the offsets in place. Empty offsets are null for them.
template <Vertices Plastrel_Model::*offsets> static void readInPlace(Field& field) {
    // The place refers to the model's own list, so a script's changes reach the model without
    // being assigned back.
    field.type = &synchronizedList<Vertices>();
    field.get = [](void* self) {
        auto& model = *static_cast<Plastrel_Model*>(self);
        return (model.*offsets).empty() ? Value()
                                        : Value(make<Place>(synchronizedList<Vertices>(), &(model.*offsets), &model));
    };
}
// Lets scripts replace a set of vertices. The running pass still changes the former set, so this waits for its end.
template <Keep<ModelData> Plastrel_Model::*data> static void replaceBetweenPasses(Field& field) {
    field.set = [](void* self, const Value& value) {
        auto& model = *static_cast<Plastrel_Model*>(self);
        SculptingPause pause(model.world());
        typeOf<Keep<ModelData>>().write(&(model.*data), value);
        // Neighbours, shading and limits come from these sets. They are cleared before the pause
        // ends, so the next pass can't combine them with the new set.
        model.forgetTriangles();
    };
}
// Lists that scripts share with the running pass get a synchronized type. Defaults are repeated
// here because a pointer to a method doesn't carry its default arguments; change them together
// with the header.
DESCRIBE(Plastrel_Model, Component) {
    replaceBetweenPasses<&Self::workingModelData>(field<&Self::workingModelData>("workingModelData"));
    readInPlace<&Self::hairModelData>(field<&Self::hairModelData>("hairModelData"));
    readInPlace<&Self::backupHairModelData>(field<&Self::backupHairModelData>("backupHairModelData"));
    replaceBetweenPasses<&Self::storedModelData>(field<&Self::storedModelData>("storedModelData"));
    replaceBetweenPasses<&Self::initialModelData>(field<&Self::initialModelData>("initialModelData"));
    FIELDS(bakeOriVerticesData, bakeModelNormalData, bakeHeightmapComp, raiseLimitCollider, lowerLimitCollider,
           enableRaiseLimit, enableLowerLimit, is_sculpting, highMap, highMapScale, maskTex, channelMask, maskArea,
           maskDatas, subMeshes);
    field<&Self::sculptingWeights>("sculptingWeights").type = &synchronizedList<std::vector<float>>();
    FIELDS(subMeshList, subMeshMask);
    field<&Self::verticesMask>("verticesMask").type = &synchronizedList<std::vector<bool>>();
    FIELDS(limitLower, pivot);
    // The undo records last only as long as the running model, like the seam worker and
    // `TextureDataToPower` below.
    field<&Self::historyRecords>("historyRecords").isStored = false;
    FIELDS(meshFilter, skinnedMeshRenderer);
    field<&Self::bakeVertices>("bakeVertices").type = &synchronizedList<Vertices>();
    FIELDS(bakeNormals, bindBone, meshCollider, recalculateNormals, alternativeNormalsRecalculation, normalsAngle,
           createNewReference, registerSeams, deepSeamsHandler, hasMaskTex, ragdollRoot, ignoreRagdollCollision,
           deformationGradient, hitDeformationLimit, storedDeformationLimit, createCollider, colliderIntensity,
           useBakeVertices, isInitialized);
    EVENTS(OnModelInitialized);
    readInPlace<&Self::deformationData>(field<&Self::deformationData>("deformationData"));
    readInPlace<&Self::backupDeformationData>(field<&Self::backupDeformationData>("backupDeformationData"));
    readOnly<&Self::seamThreadWorker>("seamThreadWorker").isStored = false;
    EVENTS(UpdateVertices);
    FIELDS(isBakingDeformation);
    METHODS(RegisterRagdollHelper, SampleSculptingWeights);
    field<&Self::TextureDataToPower>("TextureDataToPower").isStored = false;
    method<&Self::DivideMeshesByMask>("DivideMeshesByMask").defaults(MaskChannel::All);
    method<&Self::DivideMeshByMask>("DivideMeshByMask").defaults(MaskChannel::All, MaskArea::Positive);
    METHODS(ExchangeHightMap2BakeVertices);
    method<&Self::ExchangeHightMap2BakeVerticesAsync>("ExchangeHightMap2BakeVerticesAsync").defaults(nullptr);
    method<&Self::ExchangeHightMaps2BakeVerticesListAsync>("ExchangeHightMaps2BakeVerticesListAsync").defaults(nullptr);
    method<&Self::ExchangeTextureData2BakeVerticesListAsync>("ExchangeTextureData2BakeVerticesListAsync")
        .defaults(nullptr);
    method<&Self::ExchangeTextureData2BakeVerticesListWithMaskAsync>(
        "ExchangeTextureData2BakeVerticesListWithMaskAsync")
        .defaults(nullptr);
    METHODS(TestApplyHighMapAsync, LoadBakeVertices, LoadBakeVerticesList);
    method<&Self::ApplyHigMapAsync>("ApplyHigMapAsync").defaults(1.0f, nullptr);
    method<&Self::ApplyHighMap>("ApplyHighMap").defaults(1.0f);
    method<&Self::ApplyHighMapJop>("ApplyHighMapJop").defaults(1.0f);
    METHODS(SaveDeformationMap, FreshFiredHairLength, ClearHairKeepDeformation, ApplyHairOnly, IsSubMeshHasDeformation,
            DivideMeshByMaskAsync, UpdateBakeVertices, ManuallyResetComponent);
    method<&Self::RegisterModel>("RegisterModel").defaults(false);
    method<&Self::RegisterModelAsync>("RegisterModelAsync").defaults(false);
    method<&Self::RegisterSeams>("RegisterSeams").defaults(false);
    // By default a record is not deep, so it has no triangles and can't undo a subdivision by
    // itself.
    method<&Self::RecordHistory>("RecordHistory").defaults(false, false);
    METHODS(UndoHistory, ClearHistory, RefreshVertices, RecalculateBounds);
    // With the default, a script's call does nothing while `recalculateNormals` is off.
    method<&Self::RecalculateNormals>("RecalculateNormals").defaults(false);
    method<&Self::RefreshEntireMesh>("RefreshEntireMesh").defaults(true);
    METHODS(RefreshMeshCollider, RestoreOriginalMesh, CombineMesh, CombineSkinnedMesh, BakeDeformation,
            BakeDeformationAsync, SetSubmeshMask);
}
