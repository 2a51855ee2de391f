/*
 * Samples heightmaps at the vertices' texture coordinates and moves the vertices along their
 * normals. A `Lift` turns a texture coordinate into a height or nothing. `Lifted` collects the
 * raised vertices into a Plastrel_BakeVertices asset, at once or spread over frames, and in the
 * latter case a callback receives it. LoadBakeVertices() turns the asset's positions into
 * `hairModelData`, the offsets from the shape at rest. The functions that apply `highMap` directly
 * skip the asset and compute complete vertex lists.
 */
#include "engine/core/thread.h"
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/plastrel_thread.h"
#include "game/sculpt/texture_data.h"

// Prepared shapes: heightmaps are converted to offsets from the shape at rest. The deformation by strokes is added on
// top.
using namespace engine;

static constexpr float minHeight = 0.001f, maxUnderMask = 0.01f;
static constexpr size_t verticesPerFrame = 500;

// --- heightmaps

using HeightAt = std::function<float(const Vector2& uv)>;
static HeightAt heightsOf(const Texture& texture) {
    // The pixels are copied into the function, so sampling over several frames doesn't depend on
    // the texture.
    return [pixels = texture.pixels(), width = texture.width(), height = texture.height()](const Vector2& uv) {
        return lightnessOf(BilinearSampler(pixels, uv, width, height));
    };
}

static HeightAt heightsOf(const Keep<Plastrel_TextureData>& data) {
    return [data](const Vector2& uv) { return lightnessOf(data->GetPixelBilinear(uv.x, uv.y)); };
}

static Plastrel_Model::Lift liftBy(HeightAt heights, float scale) {
    return [heights = std::move(heights), scale](const Vector2& uv) {
        float height = heights(uv);
        // The threshold applies to the unscaled height. With scale 0.02, a height of 0.5 gives
        // 0.01, while 0.0005 gives nothing and the vertex is left out of the asset.
        return height > minHeight ? std::optional(height * scale) : std::nullopt;
    };
}

// Limits the heights under the mask to `maxUnderMask`.
static Plastrel_Model::Lift liftBelowMask(const Keep<Plastrel_TextureData>& data,
                                          const Keep<Plastrel_TextureData>& mask, float scale,
                                          std::vector<float>& powers) {
    Plastrel_Model::Lift lift =
        data->IsDataValid() ? liftBy(heightsOf(data), scale) : [](const Vector2&) { return std::optional<float>(); };
    // Without a usable mask nothing is covered, so no height is limited.
    HeightAt covered = mask && mask->IsDataValid() ? heightsOf(mask) : [](const Vector2&) { return 0.0f; };
    // `powers` is captured by reference and must outlive the returned function. It gets one entry
    // per call, which means in vertex order when liftGradually() makes the calls.
    return [lift, covered, &powers](const Vector2& uv) {
        std::optional<float> power = lift(uv);
        powers.push_back(power.value_or(0));
        // The recorded power stays unlimited. A height of 0.5 with scale 0.1 is recorded as 0.05,
        // but under the mask the vertex rises by 0.01 only.
        if (power && *power > maxUnderMask && covered(uv) > minHeight) power = maxUnderMask;
        return power;
    };
}

namespace {
// Collects the vertices that a heightmap raises.
struct Lifted {
    Keep<ModelData> rest;
    Indices indices;
    Vertices positions, normals;

    // The shortest list counts, so an index below it is valid in all three.
    size_t count() const { return std::min({rest->m_vertices.size(), rest->m_normals.size(), rest->m_uvs.size()}); }
    void take(size_t i, const Plastrel_Model::Lift& lift) {
        std::optional<float> height = lift(rest->m_uvs[i]);
        if (!height) return;
        // The index is stored with the position, because vertices that aren't raised leave gaps.
        indices.push_back(int(i));
        positions.push_back(rest->m_vertices[i] + rest->m_normals[i] * *height);
        normals.push_back(rest->m_normals[i]);
    }
    Keep<Plastrel_BakeVertices> baked() const {
        auto asset = make<Plastrel_BakeVertices>();
        asset->SetVerticesData(indices, positions, normals);
        return asset;
    }
};
}

// --- converting heightmaps to offsets

Keep<Plastrel_BakeVertices> Plastrel_Model::ExchangeHightMap2BakeVertices(Texture* texture, float scale) {
    if (!isLiftable(texture)) return nullptr;
    Lift lift = liftBy(heightsOf(*texture), scale);
    Lifted lifted{initialModelData};
    for (size_t i = 0; i < lifted.count(); ++i) lifted.take(i, lift);
    return lifted.baked();
}

bool Plastrel_Model::isLiftable(const Object* picture) const {
    if (!picture) logError("High map texture is not assigned.");
    return picture && initialModelData;
}

// Does the work of ExchangeHightMap2BakeVertices() in portions. `lifted` keeps the rest data it
// began with, even if the model gets another one meanwhile.
Routine Plastrel_Model::liftGradually(Lift lift, BakedCallback completeCallback) {
    Lifted lifted{initialModelData};
    for (size_t i = 0; i < lifted.count(); ++i) {
        lifted.take(i, lift);
        // Also waits at index 0: a mesh of 1200 vertices pauses after the indices 0, 500 and 1000.
        if (i % verticesPerFrame == 0) co_await nextFrame();
    }
    // The callback gets an asset even if no vertex was raised.
    if (completeCallback) completeCallback(lifted.baked());
}

Routine Plastrel_Model::ExchangeHightMap2BakeVerticesRoutine(Keep<Texture> texture, float scale,
                                                             BakedCallback completeCallback) {
    // Without a texture or rest data the routine ends and the callback isn't called.
    if (!isLiftable(texture)) co_return;
    auto lifting = start(liftGradually(liftBy(heightsOf(*texture), scale), completeCallback));
    co_await lifting;
}

void Plastrel_Model::ExchangeHightMap2BakeVerticesAsync(Texture* texture, float scale, BakedCallback completeCallback) {
    start(ExchangeHightMap2BakeVerticesRoutine(texture, scale, std::move(completeCallback)));
}

Routine Plastrel_Model::ExchangeTexturedata2BakeVerticesRoutine(TextureData textureData, float scale,
                                                                BakedCallback completeCallback) {
    if (!isLiftable(textureData)) co_return;
    auto lifting = start(liftGradually(liftBy(heightsOf(textureData), scale), completeCallback));
    co_await lifting;
}

Routine Plastrel_Model::ExchangeTexturedata2BakeVerticesRoutine(TextureData textureData, TextureData maskTextureData,
                                                                float scale, BakedCallback completeCallback) {
    if (!isLiftable(textureData)) co_return;
    // Lives in this routine, which waits for `lifting`, because the lift writes into it.
    std::vector<float> powers;
    auto lifting = start(liftGradually(liftBelowMask(textureData, maskTextureData, scale, powers), completeCallback));
    co_await lifting;
    auto& all = TextureDataToPower[textureData];
    // Further conversions of the same data append their powers behind the earlier ones.
    all.insert(all.end(), powers.begin(), powers.end());
}

// --- several heightmaps, one after another

Routine Plastrel_Model::ExchangeHightMaps2BakeVerticesListRoutine(std::vector<Keep<Texture>> textures, float scale,
                                                                  AllBakedCallback completeCallback) {
    BakedList all;
    // `take` refers to the local list. That works because each conversion is awaited before this
    // routine goes on, which also keeps the results in the order of the textures. Missing textures
    // leave no gap, so positions in the two lists can differ.
    BakedCallback take = [&all](Baked one) { all.push_back(one); };
    for (auto& texture : textures) {
        if (!texture) continue;
        auto one = start(ExchangeHightMap2BakeVerticesRoutine(texture, scale, take));
        co_await one;
    }
    if (completeCallback) completeCallback(all);
}

void Plastrel_Model::ExchangeHightMaps2BakeVerticesListAsync(std::vector<Keep<Texture>> textures, float scale,
                                                             AllBakedCallback completeCallback) {
    start(ExchangeHightMaps2BakeVerticesListRoutine(std::move(textures), scale, std::move(completeCallback)));
}

static bool hasScales(const std::vector<Plastrel_Model::TextureData>& textures, const std::vector<float>& scales) {
    // Surplus scales are ignored; too few stop the whole conversion, and the callback isn't
    // called.
    if (scales.size() >= textures.size()) return true;
    logError("{0} texture data have only {1} scales", textures.size(), scales.size());
    return false;
}

Routine Plastrel_Model::ExchangeTextures2BakeVerticesListRoutine(std::vector<TextureData> textures,
                                                                 std::vector<float> scales,
                                                                 AllBakedCallback completeCallback) {
    if (!hasScales(textures, scales)) co_return;
    BakedList all;
    BakedCallback take = [&all](Baked one) { all.push_back(one); };
    for (size_t a = 0; a < textures.size(); ++a) {
        // A skipped entry still uses up its scale: if the second of three is missing, the third
        // one is converted with `scales[2]`.
        if (!textures[a] || !textures[a]->IsDataValid()) continue;
        auto one = start(ExchangeTexturedata2BakeVerticesRoutine(textures[a], scales[a], take));
        co_await one;
    }
    if (completeCallback) completeCallback(all);
}

Routine Plastrel_Model::ExchangeTextures2BakeVerticesListRoutine(std::vector<TextureData> textures,
                                                                 TextureData maskTextureData, std::vector<float> scales,
                                                                 AllBakedCallback completeCallback) {
    std::string list;
    for (float scale : scales) list += (list.empty() ? "" : ", ") + format("{0}", scale);
    logInfo("Scales Values: {0}", list);
    if (!hasScales(textures, scales)) co_return;
    BakedList all;
    BakedCallback take = [&all](Baked one) { all.push_back(one); };
    for (size_t a = 0; a < textures.size(); ++a) {
        if (!textures[a] || !textures[a]->IsDataValid()) continue;
        auto one = start(ExchangeTexturedata2BakeVerticesRoutine(textures[a], maskTextureData, scales[a], take));
        co_await one;
    }
    if (completeCallback) completeCallback(all);
}

void Plastrel_Model::ExchangeTextureData2BakeVerticesListAsync(std::vector<TextureData> textureDatas,
                                                               std::vector<float> scales,
                                                               AllBakedCallback completeCallback) {
    start(ExchangeTextures2BakeVerticesListRoutine(std::move(textureDatas), std::move(scales),
                                                   std::move(completeCallback)));
}

void Plastrel_Model::ExchangeTextureData2BakeVerticesListWithMaskAsync(std::vector<TextureData> textureDatas,
                                                                       TextureData maskTextureData,
                                                                       std::vector<float> scales,
                                                                       AllBakedCallback completeCallback) {
    start(ExchangeTextures2BakeVerticesListRoutine(std::move(textureDatas), maskTextureData, std::move(scales),
                                                   std::move(completeCallback)));
}

void Plastrel_Model::TestApplyHighMapAsync() {
    // The conversion takes several frames, so the object may be gone when the callback runs.
    BakedCallback load = [self = Ref(this)](Baked baked) {
        logInfo("High map exchanged to bake vertices successfully.");
        if (self) self->LoadBakeVertices(baked);
    };
    ExchangeHightMap2BakeVerticesAsync(highMap, highMapScale, load);
}

// --- applying offsets to the model

// Replaces the offsets that were loaded before. The deformation by strokes is kept.
void Plastrel_Model::LoadBakeVertices(Plastrel_BakeVertices* bakeData) {
    if (!bakeData || !fits("LoadBakeVertices")) return;
    // Loading another asset destroys the one loaded before; loading the same asset again must not
    // destroy it.
    if (bakeOriVerticesData && bakeOriVerticesData != bakeData) bakeOriVerticesData->destroy();
    bakeOriVerticesData = bakeData;
    size_t count = workingModelData->m_vertices.size();
    // The indices are checked before an offset changes, so a bad record leaves the offsets alone.
    // A negative index becomes a huge size_t and fails as well.
    for (const VertexData& record : bakeData->m_vertices)
        if (size_t(record.vertexIndex) >= count)
            return logError(
                "Bake vertices data is not available or the length is not equal to the current mesh vertices length., index: {0}, vertexs length: {1}",
                record.vertexIndex, bakeData->m_vertices.size());
    SculptingPause pause(world());
    ValidateAndInitializeDataArrays();
    takeDeformation();
    backupDeformationData = deformationData;
    // Vertices without a record have to return to 0, or the former shape would remain there.
    std::fill(hairModelData.begin(), hairModelData.end(), Vector3(0));
    for (const VertexData& record : bakeData->m_vertices) {
        size_t i = size_t(record.vertexIndex);
        // Records hold positions, the model holds offsets: a vertex resting at x = 1 with a record
        // at 1.02 gets 0.02.
        hairModelData[i] = record.vertexPosition - initialModelData->m_vertices[i];
    }
    backupHairModelData = hairModelData;
    ApplyDeformationAndHair();
    showOffsets();
}

// The list is merged first, because loading its assets one by one would leave only the offsets of
// the last one.
void Plastrel_Model::LoadBakeVerticesList(const BakedList& bakeVerticesData) {
    LoadBakeVertices(Plastrel_BakeVertices::Merge(bakeVerticesData));
}

void Plastrel_Model::ApplyHigMapAsync(float scale, std::function<void()> completeCallback) {
    start(applyHighMapGradually(scale, std::move(completeCallback)));
}

Routine Plastrel_Model::applyHighMapGradually(float scale, std::function<void()> completeCallback) {
    highMapScale = scale;
    if (!isLiftable(highMap)) co_return;
    HeightAt heights = heightsOf(*highMap);
    Keep<ModelData> rest = initialModelData;
    // Works on a copy, so no half-raised mesh shows between the frames.
    Vertices finals = rest->m_vertices;
    for (size_t i = 0; i < std::min(finals.size(), rest->m_uvs.size()); ++i) {
        // Unlike liftBy(), this has no threshold, so small heights count too.
        finals[i] += rest->m_normals[i] * (heights(rest->m_uvs[i]) * scale);
        if (i % verticesPerFrame == 0) co_await nextFrame();
    }
    // The mesh may have been replaced while this routine waited for the next frames.
    if (!workingModelData || workingModelData->m_vertices.size() != finals.size()) co_return;
    {
        // Pauses the sculpting only for the exchange of the vertices, not for the frames spent on
        // computing them.
        SculptingPause pause(world());
        // These positions start from the shape at rest, so they replace whatever strokes had
        // changed in the working vertices.
        workingModelData->m_vertices = std::move(finals);
        showOffsets();
    }
    if (completeCallback) completeCallback();
}

Vertices Plastrel_Model::ApplyHighMap(float scale) {
    highMapScale = scale;
    return ApplyHighMapJop(scale);
}

Vertices Plastrel_Model::ApplyHighMapJop(float scale) {
    // The raised vertices are returned and storing them is left to the caller; without a map or
    // rest data the list is empty.
    if (!isLiftable(highMap)) return {};
    const ModelData& rest = *initialModelData;
    std::vector<Color> pixels = highMap->pixels();
    Vertices finals = rest.m_vertices;
    ApplyHighMapJob job{rest.m_vertices,  rest.m_uvs,        rest.m_normals, pixels,
                        highMap->width(), highMap->height(), scale,          finals};
    parallelFor(std::min(finals.size(), rest.m_uvs.size()), 64, [&](size_t first, size_t below) {
        for (size_t i = first; i < below; ++i) job.Execute(int(i));
    });
    return finals;
}

// The component is looked up once and kept. It saves the map as last baked, without a new bake.
void Plastrel_Model::SaveDeformationMap(const std::string& path) {
    if (!bakeHeightmapComp) bakeHeightmapComp = object().get<Plastrel_BakeHeightmap>();
    if (!bakeHeightmapComp) return logError("No Plastrel_BakeHeightmap component found on the object.");
    bakeHeightmapComp->SaveHeightmap(path);
}
