/*
 * Fills the stored sculpting assets from models, masks and heightmaps, and describes their fields
 * and methods to the engine. The two ApplyMask methods take their model as a one-time input and
 * clear it after use, so it must be assigned again for another run. Baked vertices come from
 * comparing a model's working data with its initial data or from explicit lists, and Merge
 * averages several such assets into one.
 */
#include "game/sculpt/sculpting_assets.h"

#include "game/sculpt/plastrel_model.h"

#include <map>

using namespace engine;

// The line reads "Class [object]: message". Without a sender, the placeholder stands for both
// names.
void Plastrel_Debug::Debug(const Component* Sender, const std::string& Message, DebugType DType) {
    std::string unknown = "(Unknown sender)";
    std::string line = (Sender ? std::string(classOf(*Sender).shortName()) : unknown) + " [" +
                       (Sender ? Sender->object().name() : unknown) + "]: " + Message;
    if (DType == DebugType::Error) logError("{0}", line);
    else if (DType == DebugType::Warning) logWarning("{0}", line);
    else logInfo("{0}", line);
}

void Plastrel_SculptingWeights::ApplyMask() {
    if (!model) return logError("Model or SubMesh is not valid.");
    // If sampling gives no result, the old weights stay, but the mask and the model are cleared
    // all the same.
    if (auto sampled = model->SampleSculptingWeights(maskTex, isReversed)) weights = std::move(*sampled);
    maskTex = nullptr;
    model = nullptr;
}

void Plastrel_SubMesh::ApplyMask() {
    if (!model) return logError("Model or SubMesh is not valid.");
    // The old selection is replaced before the check, so a failure leaves subMesh without indices.
    // The model is then kept, and the call can be repeated.
    subMesh = model->DivideMeshByMask(maskTex, channelMask, maskArea);
    if (!subMesh.vertexIndices) return logError("Failed to divide mesh by mask. SubMesh data is empty.");
    model = nullptr;
}

// Throws before it clears anything, so a failed call keeps the earlier entries.
void Plastrel_BakeVertices::SetVerticesData(Plastrel_Model* model) {
    if (!model || !model->workingModelData || !model->initialModelData) throw Error("Model or its data is null.");
    const ModelData &working = *model->workingModelData, &initial = *model->initialModelData;
    m_vertices.clear();
    // The shortest of the three lists sets the end, so no index runs past any of them.
    for (size_t j = 0; j < std::min({working.m_vertices.size(), initial.m_vertices.size(), working.m_normals.size()});
         ++j)
        if (distance(initial.m_vertices[j], working.m_vertices[j]) > 1e-4f)
            m_vertices.push_back({int(j), working.m_vertices[j], working.m_normals[j]});
}

static constexpr const char* listsDiffer = "Input lists must be non-null and of the same length.";
void Plastrel_BakeVertices::SetVerticesData(const Indices& idxs, const Vertices& positions, const Vertices& normals) {
    if (idxs.size() != positions.size() || idxs.size() != normals.size()) throw Error(listsDiffer);
    m_vertices.clear();
    for (size_t k = 0; k < idxs.size(); ++k) m_vertices.push_back({idxs[k], positions[k], normals[k]});
}

// Vertices keep the order in which they first appear. Entries of the list must not be null.
Keep<Plastrel_BakeVertices> Plastrel_BakeVertices::Merge(const std::vector<Keep<Plastrel_BakeVertices>>& list) {
    auto merged = make<Plastrel_BakeVertices>();
    // For each vertex: index of its entry in `merged`, and number of merged entries.
    std::map<int, std::pair<size_t, int>> places;
    for (auto& asset : list)
        for (const VertexData& record : asset->m_vertices) {
            // The size is the index that a new record is about to get. For a vertex already known,
            // try_emplace changes nothing and returns the existing place.
            auto [place, isNew] = places.try_emplace(record.vertexIndex, merged->m_vertices.size(), 1);
            if (isNew) {
                merged->m_vertices.push_back(record);
                continue;
            }
            VertexData& kept = merged->m_vertices[place->second.first];
            kept.vertexPosition += record.vertexPosition;
            kept.vertexNormal += record.vertexNormal;
            ++place->second.second;
        }
    // Turns the sums into means: a vertex at y = 1 in one asset and y = 3 in another has the sum 4
    // and the count 2, which gives 2. A vertex found once is divided by 1.
    for (auto& [vertex, place] : places) {
        VertexData& kept = merged->m_vertices[place.first];
        kept.vertexPosition /= float(place.second);
        kept.vertexNormal /= float(place.second);
    }
    return merged;
}

void Plastrel_HeightmapBrushSrc::HeightmapBrushSrc_CalculateHeightmapPixelData() {
    // If no pixel data can be calculated, the list becomes empty instead of keeping values from an
    // earlier heightmap.
    pixelData = GeometryModification::CalculateHeightmapPixelData(heightmapTexture, inverseHeightmap)
                    .value_or(std::vector<HeightmapPixelData>());
    // Records which inputs pixelData was made from, so a later change of texture or inversion can
    // be told by comparison.
    registeredHeightmap = heightmapTexture;
    registeredInverseHeightmap = inverseHeightmap;
}

DESCRIBE(Plastrel_SculptingWeights, StoredAsset) {
    FIELDS(weights, isReversed, maskTex, model);
    METHODS(ApplyMask);
}
DESCRIBE(Plastrel_SubMesh, StoredAsset) {
    FIELDS(subname, index, maskTex, channelMask, maskArea, subMesh, model);
    METHODS(ApplyMask);
}
DESCRIBE(VertexData, Record) { FIELDS(vertexIndex, vertexPosition, vertexNormal); }

// Replaces the stored vertices. All three lists are required.
static void setVerticesData(Plastrel_BakeVertices& baked, const std::optional<Indices>& idxs,
                            const std::optional<Vertices>& positions, const std::optional<Vertices>& normals) {
    // A missing list gives the same error as lists of different lengths, and the stored vertices
    // stay untouched.
    if (!idxs || !positions || !normals) throw Error(listsDiffer);
    baked.SetVerticesData(*idxs, *positions, *normals);
}

DESCRIBE(Plastrel_BakeVertices, StoredAsset) {
    FIELDS(m_vertices);
    // SetVerticesData is overloaded, so the argument type picks the version that takes a model.
    // The one with lists is registered under the same name through the helper above, which accepts
    // missing lists.
    method<Args<Plastrel_Model*>::of(&Self::SetVerticesData)>("SetVerticesData");
    extension<setVerticesData>("SetVerticesData");
    METHODS(Merge);
}
DESCRIBE(Plastrel_BakeModelNormals, StoredAsset) { field<&Self::m_normals>("m_normals"); }
DESCRIBE(HeightmapPixelData, Record) { FIELDS(lightness, pos); }
DESCRIBE(Plastrel_HeightmapBrushSrc, StoredAsset) {
    FIELDS(heightmapTexture, inverseHeightmap, registeredHeightmap, registeredInverseHeightmap, pixelData);
    METHODS(HeightmapBrushSrc_CalculateHeightmapPixelData);
}
