/*
 * Treats a sculpted model as the sum of its initial shape, hair and deformation, so that hair can
 * change while the deformation stays. takeDeformation works out the deformation, the hair is
 * edited, ApplyDeformationAndHair joins the parts again and showOffsets passes the result on. The
 * deformation has to be taken before the hair changes, because it's what remains after the current
 * hair is subtracted. Bruises are separate values for each vertex.
 */
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/plastrel_thread.h"

// Hair, which is stored as offsets, and the recognition of bruises.
using namespace engine;

static constexpr float minHair = 0.001f, minBruise = 0.15f;
static constexpr int minVertices = 80;

// Needs both sets of model data, with an initial position for each working vertex. Vertices past
// the end of the hair list count as bald. An initial height of 1, hair of 0.2 and a working height
// of 1.5 give a deformation of 0.3.
void Plastrel_Model::takeDeformation() {
    size_t count = workingModelData->m_vertices.size();
    if (deformationData.size() != count) deformationData.assign(count, Vector3(0));
    for (size_t i = 0; i < count; ++i)
        deformationData[i] = workingModelData->m_vertices[i] - initialModelData->m_vertices[i] -
                             (i < hairModelData.size() ? hairModelData[i] : Vector3(0));
}

void Plastrel_Model::showOffsets() {
    RefreshVertices();
    RecalculateNormals(true);
    RefreshMeshCollider();
    BakeDeformation();
}

void Plastrel_Model::FreshFiredHairLength(float hairLength) {
    SculptingPause pause(world());
    if (!ValidateAndInitializeDataArrays())
        return logError("FreshFiredHairLength: Failed to validate and initialize data arrays");
    takeDeformation();
    // Bald vertices stay bald. After a length of 0.001 or less, this method can't bring the hair
    // back.
    for (Vector3& hair : hairModelData) hair = hair.y > minHair ? Vector3(0, hairLength, 0) : Vector3(0);
    ApplyDeformationAndHair();
    try {
        showOffsets();
        logInfo("FreshFiredHairLength: Successfully applied hair length {0} to {1} vertices", hairLength,
                hairModelData.size());
    } catch (const std::exception& failure) {
        logError("FreshFiredHairLength: Error occurred - {0}\nStack trace: {1}", failure.what(), thrownFrom());
        // The hair keeps its new length. This attempt leaves out the normals, collider and baking,
        // and a second failure is only logged.
        try {
            ApplyDeformationAndHair();
            RefreshVertices();
            logInfo("FreshFiredHairLength: Successfully recovered to safe state");
        } catch (const std::exception& again) {
            logError("FreshFiredHairLength: Recovery failed - {0}", again.what());
        }
    }
}

void Plastrel_Model::ClearHairKeepDeformation() {
    if (!workingModelData || !initialModelData)
        return logError("ClearHairKeepDeformation: Missing required model data");
    if (!fits("ClearHairKeepDeformation")) return;
    SculptingPause pause(world());
    takeDeformation();
    std::fill(hairModelData.begin(), hairModelData.end(), Vector3(0));
    ApplyDeformationAndHair();
    showOffsets();
}

void Plastrel_Model::ApplyHairOnly() {
    if (!fits("ApplyHairOnly")) return;
    SculptingPause pause(world());
    takeDeformation();
    ApplyDeformationAndHair();
}

void Plastrel_Model::RestoreToInitialModelData() {
    if (!workingModelData || !initialModelData) return;
    SculptingPause pause(world());
    Vertices &working = workingModelData->m_vertices, &initial = initialModelData->m_vertices;
    // Copies as many vertices as both lists have. The hair and deformation lists stay as they are.
    std::copy_n(initial.begin(), std::min(working.size(), initial.size()), working.begin());
}

// True if the submesh is bruised. Also clears bruises that are too faint to count.
bool Plastrel_Model::IsSubMeshHasDeformation(int subMeshIndex) {
    if (subMeshIndex < 0 || size_t(subMeshIndex) >= subMeshList.size()) {
        logError("Submesh index out of range: {0}", subMeshIndex);
        return false;
    }
    if (!subMeshList[size_t(subMeshIndex)] || !workingModelData) return false;
    SculptingPause pause(world());
    std::vector<float>& bruises = workingModelData->m_vertColIncreases;
    Indices part = verticesOf(*subMeshList[size_t(subMeshIndex)]);
    std::string values;
    int found = 0;
    for (int v : part) {
        if (size_t(v) >= bruises.size()) continue;
        float& bruise = bruises[size_t(v)];
        // Values of 0.2 and -0.2 stay and count, while 0.1 becomes 0. Strong values stay even if
        // fewer than 80 are found and the answer is false.
        if (std::abs(bruise) > minBruise) values += (found++ ? ", " : "") + format("{0:F4}", bruise);
        else bruise = 0;
    }
    if (found)
        logInfo("Submesh {0} has {1}/{2} vertices exceeding deformation threshold (0.15). Values=[{3}]", subMeshIndex,
                found, part.size(), values);
    return found >= minVertices;
}
