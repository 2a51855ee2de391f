#include "game/sculpt/plastrel_model.h"

#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/plastrel_thread.h"

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

Mesh* Plastrel_Model::mesh() const {
    return meshFilter ? meshFilter->sharedMesh.get() : skinnedMeshRenderer ? skinnedMeshRenderer->sharedMesh.get() : nullptr;
}

void Plastrel_Model::RefreshVertices() {
    if (!workingModelData) return;
    if (Mesh* shown = mesh()) {
        shown->vertices = workingModelData->m_vertices;
        shown->colors = workingModelData->m_colors;
    }
    UpdateVertices.raise(workingModelData->m_vertices);
}
void Plastrel_Model::RecalculateNormals(bool force) {
    Mesh* shown = mesh();
    if (!shown || !(force || recalculateNormals)) return;
    if (alternativeNormalsRecalculation) return AlternativeNormals::RecalculateNormals(*shown, normalsAngle);
    shown->recalculateNormals();
    auto& seams = workingModelData ? workingModelData->m_seams : storedModelData->m_seams;
    if (!seams || seams->empty()) return;
    Vertices& normals = shown->normals.write(); // copies along the texture's seams are shaded alike
    Vertices sums = normals;
    for (auto [a, b] : *seams)
        if (size_t(std::max(a, b)) < normals.size()) sums[size_t(a)] += normals[size_t(b)], sums[size_t(b)] += normals[size_t(a)];
    for (auto [a, b] : *seams)
        if (size_t(std::max(a, b)) < normals.size()) normals[size_t(a)] = normalized(sums[size_t(a)]), normals[size_t(b)] = normalized(sums[size_t(b)]);
}
void Plastrel_Model::RecalculateBounds() {
    if (Mesh* shown = mesh()) shown->recalculateBounds();
}
void Plastrel_Model::RefreshEntireMesh(bool trisGoFirst) {
    Mesh* shown = mesh();
    if (!shown) return log("The mesh is not available. Can't refresh the mesh", DebugType::Error);
    const ModelData& data = *workingModelData;
    if (trisGoFirst) setTrianglesOf(*shown, data.m_triangles);
    RefreshVertices();
    if (!trisGoFirst) setTrianglesOf(*shown, data.m_triangles);
    size_t count = shown->vertices.size();
    if (count == data.m_normals.size()) shown->normals = data.m_normals;
    if (count == data.m_uvs.size()) shown->uv[0] = data.m_uvs;
    if (count == data.m_uvs2.size() && count) shown->uv[1] = data.m_uvs2;
    if (count == data.m_uvs3.size() && count) shown->uv[2] = data.m_uvs3;
    RefreshMeshCollider();
    RecalculateBounds();
    RecalculateNormals(false);
    if (!shown->tangents.empty() && shown->tangents.size() != count) shown->recalculateTangents(); // it was finer or coarser
}
void Plastrel_Model::RefreshMeshCollider() {
    if (meshCollider) meshCollider->setMesh(mesh());
}

void Plastrel_Model::UpdateBakeVertices() {
    if (!skinnedMeshRenderer || !workingModelData) return;
    auto posed = make<Mesh>();
    skinnedMeshRenderer->bake(*posed, true); // a stroke's placement has the scale
    bakeVertices.assign(workingModelData->m_vertices.size(), Vector3(0));
    bakeNormals.assign(workingModelData->m_normals.size(), Vector3(0));
    for (size_t i = 0; i < std::min(bakeVertices.size(), posed->vertices.size()); ++i) bakeVertices[i] = posed->vertices[i];
    for (size_t i = 0; i < std::min(bakeNormals.size(), posed->normals.size()); ++i) bakeNormals[i] = posed->normals[i];
}

bool Plastrel_Model::BakeDeformation() {
    if (!bakeHeightmapComp) bakeHeightmapComp = object().get<Plastrel_BakeHeightmap>();
    if (!bakeHeightmapComp) {
        logError("No Plastrel_BakeHeightmap component found on the object.");
        return false;
    }
    bakeHeightmapComp->bakeSoon();
    return true;
}
Routine Plastrel_Model::BakeDeformationAsync() {
    isBakingDeformation = true;
    BakeDeformation();
    isBakingDeformation = false;
    co_await nextFrame();
}

void Plastrel_Model::RegisterRagdollHelper(SceneObject* go, bool ignoredCollision) {
    ragdollRoot = go;
    ignoreRagdollCollision = ignoredCollision;
    pairWithRagdoll();
}
void Plastrel_Model::pairWithRagdoll() { // again when the model's collider comes
    if (!ragdollRoot || !ignoreRagdollCollision || !meshCollider) return;
    for (Collider* collider : ragdollRoot->all<Collider>()) collider->ignore(*meshCollider);
}

// --- the shape at rest, and what lies on it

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
void Plastrel_Model::ApplyDeformationAndHair() {
    if (!fits("ApplyDeformationAndHair")) return;
    auto at = [](const std::optional<Vertices>& offsets, size_t i) { return offsets && i < offsets->size() ? (*offsets)[i] : Vector3(0); };
    for (size_t i = 0; i < workingModelData->m_vertices.size(); ++i)
        workingModelData->m_vertices[i] = initialModelData->m_vertices[i] + at(deformationData, i) + at(hairModelData, i);
}
bool Plastrel_Model::ValidateAndInitializeDataArrays() {
    if (!fits("ValidateAndInitializeDataArrays")) return false;
    size_t count = workingModelData->m_vertices.size();
    auto prepare = [&](std::optional<Vertices>& offsets, const char* name) {
        if (offsets && offsets->size() == count) return;
        if (name) logInfo("ValidateAndInitializeDataArrays: Initializing {0} with {1} vertices", name, count);
        offsets = Vertices(count, Vector3(0));
    };
    prepare(deformationData, "deformationData");
    prepare(hairModelData, "hairModelData");
    prepare(backupDeformationData, nullptr);
    prepare(backupHairModelData, nullptr);
    return true;
}

ModelData& Plastrel_Model::atRest() {
    size_t count = workingModelData->m_vertices.size();
    auto fits = [&](const Keep<ModelData>& set) { return set && set->m_vertices.size() == count; };
    if (fits(initialModelData)) return *initialModelData;
    if (!fits(finerRest)) finerRest = make<ModelData>(fits(storedModelData) ? *storedModelData : *workingModelData);
    return *finerRest;
}
const Neighbours& Plastrel_Model::neighbours() {
    const ModelData& data = *workingModelData;
    if (!theNeighbours || neighboursOf != data.m_triangles.size())
        theNeighbours = std::make_shared<Neighbours>(initialModelData && initialModelData->m_vertices.size() == data.m_vertices.size()
                                                         ? initialModelData->m_vertices : data.m_vertices, data.m_triangles);
    neighboursOf = data.m_triangles.size();
    return *theNeighbours;
}

DESCRIBE(SubMesh, Record) {
    field<&Self::vertexIndices>("vertexIndices");
    method<&Self::IsContains>("IsContains");
}
DESCRIBE_ENUM(MaskChannel, All, ChannelR, ChannelG, ChannelB, ChannelA, OneMinusChannelR, OneMinusChannelG, OneMinusChannelB,
              OneMinusChannelA);
DESCRIBE_ENUM(MaskArea, All, Positive, Negative);
DESCRIBE(Plastrel_Model, Component) {
    field<&Self::workingModelData>("workingModelData");
    field<&Self::hairModelData>("hairModelData");
    field<&Self::backupHairModelData>("backupHairModelData");
    field<&Self::storedModelData>("storedModelData");
    field<&Self::initialModelData>("initialModelData");
    field<&Self::bakeOriVerticesData>("bakeOriVerticesData");
    field<&Self::bakeModelNormalData>("bakeModelNormalData");
    field<&Self::bakeHeightmapComp>("bakeHeightmapComp");
    field<&Self::raiseLimitCollider>("raiseLimitCollider");
    field<&Self::lowerLimitCollider>("lowerLimitCollider");
    field<&Self::enableRaiseLimit>("enableRaiseLimit");
    field<&Self::enableLowerLimit>("enableLowerLimit");
    field<&Self::is_sculpting>("is_sculpting");
    field<&Self::highMap>("highMap");
    field<&Self::highMapScale>("highMapScale");
    field<&Self::maskTex>("maskTex");
    field<&Self::channelMask>("channelMask");
    field<&Self::maskArea>("maskArea");
    field<&Self::subMeshes>("subMeshes");
    field<&Self::sculptingWeights>("sculptingWeights");
    field<&Self::subMeshList>("subMeshList");
    field<&Self::subMeshMask>("subMeshMask");
    field<&Self::verticesMask>("verticesMask");
    field<&Self::limitLower>("limitLower");
    field<&Self::pivot>("pivot");
    field<&Self::meshFilter>("meshFilter");
    field<&Self::skinnedMeshRenderer>("skinnedMeshRenderer");
    field<&Self::bakeVertices>("bakeVertices");
    field<&Self::bakeNormals>("bakeNormals");
    field<&Self::bindBone>("bindBone");
    field<&Self::meshCollider>("meshCollider");
    field<&Self::recalculateNormals>("recalculateNormals");
    field<&Self::alternativeNormalsRecalculation>("alternativeNormalsRecalculation");
    field<&Self::normalsAngle>("normalsAngle");
    field<&Self::createNewReference>("createNewReference");
    field<&Self::registerSeams>("registerSeams");
    field<&Self::deepSeamsHandler>("deepSeamsHandler");
    field<&Self::hasMaskTex>("hasMaskTex");
    field<&Self::ragdollRoot>("ragdollRoot");
    field<&Self::ignoreRagdollCollision>("ignoreRagdollCollision");
    field<&Self::deformationGradient>("deformationGradient");
    field<&Self::hitDeformationLimit>("hitDeformationLimit");
    field<&Self::storedDeformationLimit>("storedDeformationLimit");
    field<&Self::createCollider>("createCollider");
    field<&Self::colliderIntensity>("colliderIntensity");
    field<&Self::useBakeVertices>("useBakeVertices");
    field<&Self::isInitialized>("isInitialized");
    event<&Self::OnModelInitialized>("OnModelInitialized");
    field<&Self::deformationData>("deformationData");
    field<&Self::backupDeformationData>("backupDeformationData");
    event<&Self::UpdateVertices>("UpdateVertices");
    field<&Self::isBakingDeformation>("isBakingDeformation");
    method<&Self::RegisterRagdollHelper>("RegisterRagdollHelper");
    method<&Self::SampleSculptingWeights>("SampleSculptingWeights");
    method<&Self::DivideMeshByMask>("DivideMeshByMask");
    method<&Self::DivideMeshByMaskAsync>("DivideMeshByMaskAsync");
    method<&Self::UpdateBakeVertices>("UpdateBakeVertices");
    method<&Self::ManuallyResetComponent>("ManuallyResetComponent");
    method<&Self::RegisterModel>("RegisterModel").defaults(false);
    method<&Self::RegisterModelAsync>("RegisterModelAsync").defaults(false);
    method<&Self::RegisterSeams>("RegisterSeams").defaults(false);
    method<&Self::RecordHistory>("RecordHistory").defaults(false, false);
    method<&Self::UndoHistory>("UndoHistory");
    method<&Self::ClearHistory>("ClearHistory");
    method<&Self::RefreshVertices>("RefreshVertices");
    method<&Self::RecalculateBounds>("RecalculateBounds");
    method<&Self::RecalculateNormals>("RecalculateNormals").defaults(false);
    method<&Self::RefreshEntireMesh>("RefreshEntireMesh").defaults(true);
    method<&Self::RefreshMeshCollider>("RefreshMeshCollider");
    method<&Self::RestoreOriginalMesh>("RestoreOriginalMesh");
    method<&Self::CombineMesh>("CombineMesh");
    method<&Self::CombineSkinnedMesh>("CombineSkinnedMesh");
    method<&Self::BakeDeformation>("BakeDeformation");
    method<&Self::BakeDeformationAsync>("BakeDeformationAsync");
    method<&Self::SetSubmeshMask>("SetSubmeshMask");
}
