/*
 * Groups the materials of an avatar's worn items, packs their textures into atlases and assigns
 * the results to the renderers. Initialize has to run first: it turns each item's material
 * definitions into fragments, collects them under generated materials and records these in the
 * avatar's GeneratedMaterials. ProcessTexture then packs and crops the atlases, passes them to
 * TextureProcess, converts the regions for texture coordinates and sets the renderers' materials.
 * The steps communicate through the generated materials, mainly through each fragment's
 * atlasRegion, so their order matters. Once hasInit is set, both methods reuse what was built for
 * the level in drawnFor.
 */
#include "game/dressup/dress_generator.h"

#include "engine/scene/lists.h"
#include "game/dressup/dress_data.h"
#include "game/dressup/dress_utils.h"

using namespace engine;

namespace Vestiary {

// --- collecting materials and textures of the worn items

void DressGenerator::Initialize(DressData& avatar, int level) {
    // With hasInit set, nothing is collected or packed again. The existing fragments are only
    // pointed at the slot data worn now, so their atlas regions stay valid.
    if (hasInit) {
        if (level != drawnFor)
            avatar.SetRendererAssets(avatar.GetRendererAssets(drawnFor), level); // this level shares the atlases
        return FreshSlotDataAsset(avatar, level);
    }
    drawnFor = level;
    dressData = avatar;
    materialOrder = avatar.materialOrder;
    Keep<GeneratedMaterials> generated = avatar.GetGeneratedMaterials(level);
    if (!generated) {
        generated = make<GeneratedMaterials>(level);
        avatar.SetGeneratedMaterials(generated, level);
    }
    // These defaults remain if the level has no slot data list, because of the early return below.
    // Otherwise uniqueRenderers replaces them.
    generated->rendererAssets = defaultRendererAssets;
    generated->sharedMaterials = sharedMaterials;
    generated->useSharedMaterials = useSharedMaterials;
    bool isLevel = level >= 0 && level < 4;
    // The backup has to be taken before CleanTextures. ProcessTexture destroys it once
    // TextureProcess has run.
    backUpTexture = isLevel ? avatar.backUpTextures(level) : std::vector<Keep<Texture>>();
    if (isLevel) avatar.CleanTextures(level);
    generatedMaterials.clear(), atlassedMaterials.clear(), uniqueRenderers.clear();
    packTexture.Init(atlasResolution, atlasResolution);
    auto worn = avatar.GetSlotDataList(level);
    if (!worn) return;
    for (auto& slot : *worn)
        if (slot && slot->asset) addItem(*slot);
    generated->rendererAssets = uniqueRenderers;
    generated->materials = generatedMaterials;
    avatar.SetRendererAssets(uniqueRenderers, level);
}

// Adds one fragment for each distinct material definition of the item and attaches it to a new or
// existing generated material. The order in which renderer assets first appear here is kept in
// uniqueRenderers, and ProcessTexture later pairs asset and renderer by that index.
void DressGenerator::addItem(DressSlotData& slot) {
    auto& definitions = slot.GetMaterials(materialOrder);
    if (definitions.empty()) return;
    addOnce(uniqueRenderers, slot.rendererAsset);
    for (size_t j = 0; j < definitions.size(); ++j) {
        DressMaterial* definition = definitions[j];
        if (!definition) {
            logError("material {0} is null", j);
            continue;
        }
        Overlays overlays = slot.GetOverlays(definition);
        if (overlays.empty()) {
            logError("overlays.Count == 0, material {0}", definition->material ? definition->material->name : "");
            continue;
        }
        auto here = definitions.begin() + ptrdiff_t(j);
        if (std::find(definitions.begin(), here, definition) != here)
            continue; // already added by another submesh with this material
        auto fragment = fragmentOf(slot, *definition, overlays);
        auto material = FindOrCreateGeneratedMaterial(*fragment);
        // The first look-alike wins, since the condition fails for the rest once isRectShared is
        // set. Only fragments that own their region qualify as a source, so there are no chains of
        // shared regions, and UpdateSharedRect can resolve all of them in one pass.
        for (auto& other : material->materialFragments)
            if (!other->isRectShared && !fragment->isRectShared && looksAlike(*fragment, *other))
                fragment->isRectShared = true, fragment->rectFragment = other.get();
        material->materialFragments.push_back(fragment);
    }
}

// True for a rectangle in UV coordinates, false for one in pixels.
static bool IsUVCoordinates(const Rect& r) {
    // Only the size is examined, not x and y. A size of exactly 1 by 1 counts as UV and means the
    // whole texture. An empty rectangle gives false like one in pixels, so the caller doesn't
    // multiply it by the texture's size.
    if (r.width == 0 || r.height == 0) {
        logError("Invalid UV coordinates, width or height is 0.");
        return false;
    }
    if (r.width > 1 || r.height > 1) {
        logError("Invalid UV coordinates, width or height is greater than 1.");
        return false;
    }
    return true;
}

// Gathers what is needed to draw one definition of an item: the first layer is the base, the
// others lie on top of it. `layers` must not be empty, which addItem checks before the call.
Keep<MaterialFragment> DressGenerator::fragmentOf(DressSlotData& slot, DressMaterial& definition,
                                                  const Overlays& layers) const {
    auto fragment = make<MaterialFragment>();
    fragment->dressMaterial = &definition;
    fragment->dressDataAsset = slot.asset;
    fragment->slotData = &slot;
    OverlayData& base = *layers.front();
    if (base.isEmpty()) {
        // CalculateRects skips such a fragment, so it takes no room in the atlas.
        fragment->isNoTextures = true;
        return fragment;
    }
    auto pictures = [](OverlayData& layer) {
        return textureData{layer.textureArray(), layer.alphaMask(), layer.overlayType()};
    };
    // overlayData, channelMask and channelAdditiveMask stay parallel, with the base at index 0; a
    // layer without colour data therefore adds empty masks. The lists rects, overlays and
    // overlayColors leave out the base, so their entry 0 belongs to entry 1 of the other three.
    auto add = [&](OverlayData& layer) {
        fragment->overlayData.push_back(&layer);
        fragment->channelMask.push_back(layer.colorData ? layer.colorData->channelMask : std::vector<Color>());
        fragment->channelAdditiveMask.push_back(layer.colorData ? layer.colorData->channelAdditiveMask
                                                                : std::vector<Color>());
    };
    base.Validate();
    fragment->baseOverlay = pictures(base);
    fragment->baseColor = base.colorData ? base.colorData->color() : Color{1, 1, 1, 1};
    fragment->size = base.pixelCount();
    add(base);
    Texture* first = base.textureArray().front();
    for (size_t i = 1; i < layers.size(); ++i) {
        OverlayData& layer = *layers[i];
        if (layer.isEmpty()) continue;
        Rect r = layer.rect();
        // Example with a slot scale of 0.5 and a base texture of 1024 by 1024: the UV rectangle
        // (0.25, 0.5, 0.5, 0.25) is multiplied by 512 and becomes (128, 256, 256, 128). A
        // rectangle in pixels is only halved.
        Vector2 size(scaleOf(slot)); // also for pixels, because the base texture is scaled, too
        if (IsUVCoordinates(r) && first) size *= Vector2(first->width(), first->height());
        r = {r.x * size.x, r.y * size.y, r.width * size.x, r.height * size.y};
        fragment->rects.push_back(r);
        fragment->overlays.push_back(pictures(layer));
        fragment->overlayColors.push_back(layer.GetColor(0));
        add(layer);
    }
    return fragment;
}

// The scale has to match as well, because CalculateRects multiplies the size of a region by it.
// Equal textures at different scales need regions of different sizes.
bool DressGenerator::looksAlike(const MaterialFragment& a, MaterialFragment& b) const {
    return scaleOf(*a.slotData) == scaleOf(*b.slotData) && a.OverlayDatasEqual(b);
}

// Items with equal definitions share an atlas. Without an atlas, only items that look alike share their textures,
// because their texture coordinates don't change.
Keep<GeneratedMaterial> DressGenerator::FindOrCreateGeneratedMaterial(const MaterialFragment& fragment) {
    DressMaterial& definition = *fragment.dressMaterial;
    bool isAtlas = definition.materialType == DressMaterial::MaterialType::Atlas;
    DressRendererAsset* rendererAsset = fragment.slotData->rendererAsset;
    // Materials are never shared between renderer assets, because ProcessTexture assigns them to
    // one renderer by that asset. Atlas definitions are compared by content, others by identity.
    // Comparing with the front fragment is enough without an atlas, since each later fragment had
    // to look like the front one to get in.
    for (auto& material : atlassedMaterials)
        if (material->rendererAsset == rendererAsset &&
            (isAtlas ? definition.Equals(material->dressMaterial)
                     : material->dressMaterial == &definition &&
                           (definition.IsEmpty() || looksAlike(fragment, *material->materialFragments.front()))))
            return material;
    auto material = make<GeneratedMaterial>();
    material->rendererAsset = rendererAsset;
    material->dressMaterial = &definition;
    material->UpdateMateria();
    atlassedMaterials.push_back(material);
    generatedMaterials.push_back(material);
    return material;
}

// Replaces the slot data in all fragments by the current one of the same slot type. Several items in a slot are matched
// in their order.
void DressGenerator::FreshSlotDataAsset(DressData& avatar, int level) {
    auto worn = avatar.GetSlotDataList(level);
    // Remembers each decision, so that all fragments of one old item get the same new item.
    // Example: old items A and B and new items X and Y have the same slot type. The first fragment
    // of A takes X, the first of B finds X taken and gets Y, and further fragments of A get X
    // again.
    std::vector<std::pair<Keep<DressSlotData>, Keep<DressSlotData>>> replacements; // (old, new)
    std::vector<Keep<DressSlotData>> taken;
    auto isTaken = [&](auto& slot) { return std::find(taken.begin(), taken.end(), slot) != taken.end(); };
    for (auto& material : generatedMaterials)
        for (auto& fragment : material->materialFragments) {
            if (!fragment) {
                logError("materialFragment is null");
                continue;
            }
            if (!fragment->slotData) {
                logError("slotData is null");
                continue;
            }
            auto known = std::find_if(replacements.begin(), replacements.end(),
                                      [&](auto& pair) { return pair.first == fragment->slotData; });
            if (known == replacements.end()) {
                // Without a matching item that is still free, the fragment keeps its old slot
                // data.
                Keep<DressSlotData> next = fragment->slotData;
                if (worn && fragment->slotData->asset)
                    for (auto& slot : *worn)
                        if (slot && slot->asset && slot->asset->slotType == fragment->slotData->asset->slotType &&
                            !isTaken(slot)) {
                            next = slot;
                            break;
                        }
                taken.push_back(next);
                replacements.emplace_back(fragment->slotData, next);
                // emplace_back may move the vector's storage, so the iterator has to be set anew.
                known = replacements.end() - 1;
            }
            fragment->slotData = known->second;
            fragment->dressDataAsset = known->second->asset;
        }
}

// Does the expensive packing only while hasInit is false; assigning materials to the renderers of
// `level` is possible in either case. An already initialized generator takes the materials from
// drawnFor, so several levels can show the same atlases.
void DressGenerator::ProcessTexture(DressData& avatar, bool updateMaterialList, int InitialScaleFactor, int level) {
    // At least 1, because GenerateAtlasData divides by it. A factor of 2 packs the textures at
    // half their size.
    scaleFactor = std::max(InitialScaleFactor, 1);
    Keep<GeneratedMaterials> generated = avatar.GetGeneratedMaterials(hasInit ? drawnFor : level);
    if (!generated) return;
    if (!hasInit) {
        // OptimizeAtlas needs the packed regions. UpdateUV comes last because it changes the
        // regions from pixels of the cropped atlas, as TextureProcess receives them, to the full
        // resolution.
        GenerateAtlasData();
        OptimizeAtlas();
        TextureProcess().ProcessTexture(avatar, *this, level);
        CleanBackUpTextures();
        UpdateUV(level);
    }
    if (!updateMaterialList) return;
    avatar.EnsureRenderers(level);
    for (int r = 0; r < avatar.GetRendererCount(level); ++r) {
        SkinnedMeshRenderer* renderer = avatar.GetRenderer(r, level);
        auto assets = avatar.GetRendererAssets(level);
        if (!renderer || size_t(r) >= assets.size()) continue;
        std::vector<Keep<Material>> shown(generated->materials.size());
        size_t next = 0;
        for (auto& material : generated->materials) {
            if (material->rendererAsset != assets[size_t(r)]) continue;
            material->skinnedRenderer = renderer;
            // Counts only the materials of this renderer asset. For materials of the assets A, B,
            // A, those of A get the indices 0 and 1.
            material->materialIndex = int(next);
            shown[next++] = material->material;
        }
        renderer->setSharedMaterials(std::move(shown));
    }
}

void DressGenerator::CleanBackUpTextures() {
    for (auto& texture : backUpTexture) DressUtils::DestroySceneObject(texture);
    backUpTexture.clear();
}

// --- packing

void DressGenerator::GenerateAtlasData() {
    // The factor by which the resolution is multiplied after each failed attempt, so 0.9 keeps 90
    // percent. Values outside the range between 0 and 1 become 0.5, since they would not shrink
    // anything or would shrink it to nothing; smaller ones than 0.1 are raised to 0.1.
    float decrease =
        FitPercentageDecrease >= 1 || FitPercentageDecrease <= 0 ? 0.5f : std::max(FitPercentageDecrease, 0.1f);
    for (auto& material : atlassedMaterials) {
        if (material->dressMaterial->IsEmpty()) continue;
        // The packer receives the textures in this order. Sorting moves only the handles, so the
        // rectFragment of shared fragments still refers to the right object.
        std::stable_sort(material->materialFragments.begin(), material->materialFragments.end(),
                         [](auto& a, auto& b) { return MaterialDefinitionComparer().Compare(*a, *b) < 0; });
        material->resolutionScale = Vector2(1 / float(scaleFactor));
        material->cropResolution = Vector2(float(atlasResolution));
        if (AtlasOverflowFitMethod == FitMethod::BestFitSquare) {
            Vector2 scale(1);
            bool grew = CalculateBestFitSquare(atlasResolution, atlasResolution, scale, *material);
            // Needed even if the area didn't grow, as CalculateRects skips shared fragments. After
            // growth, UpdateAtlasRects scales these copies together with their sources.
            UpdateSharedRect(*material);
            if (!grew) continue;
            material->resolutionScale *= scale;
            UpdateAtlasRects(*material, scale);
        } else {
            // Ends at the latest when the textures have shrunk below one pixel, because
            // CalculateRects then skips them.
            while (!CalculateRects(*material, atlasResolution, atlasResolution, 0).success)
                material->resolutionScale *= decrease;
            UpdateSharedRect(*material);
        }
    }
}

// Packs the base textures of one channel from scratch into an area of the given size. On failure
// it stops at once: xMax and yMax then tell how far the textures placed so far extend, Width and
// Height the size of the one that didn't fit. CalculateBestFitSquare enlarges the area by these
// numbers.
DressGenerator::PackSize DressGenerator::CalculateRects(GeneratedMaterial& material, int width, int height,
                                                        int channel) {
    packTexture.Init(width, height);
    PackSize size;
    for (auto& fragment : material.materialFragments) {
        if (fragment->isRectShared || fragment->isNoTextures) continue;
        auto& pictures = fragment->baseOverlay.textureList;
        Texture* texture = size_t(channel) < pictures.size() ? pictures[size_t(channel)].get() : nullptr;
        // Clears the result of an earlier attempt, so that a texture skipped below doesn't keep an
        // outdated region.
        fragment->atlasRegion = {};
        if (!texture) continue;
        float scale = scaleOf(*fragment->slotData);
        int w = int(std::floor(material.resolutionScale.x * float(texture->width()) * scale));
        int h = int(std::floor(material.resolutionScale.y * float(texture->height()) * scale));
        if (w <= 0 || h <= 0) continue;
        size.Width = w, size.Height = h;
        Rect region = packTexture.Insert(w, h, RectPacker::RectFitRule::RectBestLongSideFit);
        // A width of 0 means that the packer found no room. With fitAtlas this is a failure for
        // the caller to solve; without it, the error is logged, the region stays empty and packing
        // goes on.
        if (region.width == 0 && fitAtlas) {
            size.success = false;
            return size;
        }
        if (region.width == 0)
            logError("{0} does not fit into the atlas of {1}",
                     fragment->dressDataAsset ? fragment->dressDataAsset->slotName : "", material.dressMaterial->name);
        fragment->atlasRegion = region;
        size.xMax = std::max(size.xMax, int(region.x + region.width));
        size.yMax = std::max(size.yMax, int(region.y + region.height));
    }
    return size;
}

// Enlarges the area alternately in width and height until all textures fit, then computes the scale that fits it into
// the atlas.
bool DressGenerator::CalculateBestFitSquare(int area, int atlasRes, Vector2& scale, GeneratedMaterial& material) {
    int width = area, height = area;
    bool wasFitting = std::exchange(fitAtlas, true); // makes CalculateRects report textures that do not fit
    PackSize size = CalculateRects(material, width, height, 0);
    // Makes room for the missing texture beyond the used part, or beyond the whole side if that
    // part was not the limit. With a side of 1024 and 512 missing, 800 used gives 1312, but 300
    // used gives 1536. The side grows in both cases, so the search makes progress.
    auto grown = [](int side, int used, int missing) {
        return used + missing > side ? used + missing : side + missing;
    };
    while (!size.success) {
        // The area starts as a square, so the height grows first; then the width grows until it
        // has caught up.
        while (!size.success && width < height) {
            width = grown(width, size.xMax, size.Width);
            size = CalculateRects(material, width, height, 0);
        }
        if (size.success) break;
        height = grown(height, size.yMax, size.Height);
        size = CalculateRects(material, width, height, 0);
    }
    fitAtlas = wasFitting;
    // No scaling is needed if everything fitted at once. If nothing was packed, the extents are 0
    // and must not be divided by.
    if ((width == atlasResolution && height == atlasResolution) || !size.xMax || !size.yMax) return false;
    // Each axis has its own scale: for an atlas of 1024 and used extents of 1024 by 2048, it is
    // (1, 0.5).
    scale = Vector2(float(atlasRes)) / Vector2(size.xMax, size.yMax);
    return true;
}

void DressGenerator::UpdateAtlasRects(GeneratedMaterial& material, Vector2 scale) {
    for (auto& fragment : material.materialFragments) {
        Rect& r = fragment->atlasRegion;
        // Positions are rounded up and sizes down, which keeps neighbours apart. At scale 0.5, a
        // region at 3 with width 5 becomes 2 with width 2 and ends at 4, just where a neighbour
        // from 8 now begins.
        r = {std::ceil(r.x * scale.x), std::ceil(r.y * scale.y), std::floor(r.width * scale.x),
             std::floor(r.height * scale.y)};
    }
}

void DressGenerator::UpdateSharedRect(GeneratedMaterial& material) {
    for (auto& fragment : material.materialFragments)
        if (fragment->isRectShared && fragment->rectFragment)
            fragment->atlasRegion = fragment->rectFragment->atlasRegion;
}

// Determines how much of each atlas is really used. GenerateAtlasData has to be finished,
// including the shared regions.
void DressGenerator::OptimizeAtlas() {
    for (auto& material : atlassedMaterials) {
        if (material->dressMaterial->IsEmpty()) continue;
        Vector2 used(0);
        for (auto& fragment : material->materialFragments) {
            const Rect& r = fragment->atlasRegion;
            used = glm::max(used, Vector2(r.x + r.width, r.y + r.height));
        }
        if (nearlyEqual(used.x, 0) || nearlyEqual(used.y, 0)) {
            // UpdateUV skips materials with this value, which would otherwise be a divisor of 0.
            material->cropResolution = Vector2(0);
            continue;
        }
        if (material->dressMaterial->materialType != DressMaterial::MaterialType::Atlas) {
            material->cropResolution = used; // the items' texture coordinates span the whole texture
            continue;
        }
        // Halves each side as long as the used part still fits. With an atlas of 2048 and 700 by
        // 300 used, the width stops at 1024 and the height at 512. The loop ends because both
        // extents are above 0 here.
        for (int axis = 0; axis < 2; ++axis)
            for (float& side = material->cropResolution[axis] = float(atlasResolution); side / 2 >= used[axis];)
                side /= 2;
    }
}

// Scales the regions from the cropped atlas to the full resolution, by which texture coordinates are divided later.
void DressGenerator::UpdateUV(int level) {
    Keep<GeneratedMaterials> generated = dressData ? dressData->GetGeneratedMaterials(level) : nullptr;
    if (!generated) return;
    for (auto& material : generated->materials) {
        Vector2 crop = material->cropResolution;
        if (material->dressMaterial->materialType != DressMaterial::MaterialType::Atlas || crop.x <= 0 || crop.y <= 0)
            continue;
        // For an atlas of 2048 cropped to 1024 by 512, the scale is (2, 4), and the region (256,
        // 128, 512, 256) becomes (512, 512, 1024, 1024). Divided by 2048, it starts at 0.25 in
        // both directions, just as 256/1024 and 128/512 do. Running this twice on the same regions
        // would scale them twice.
        Vector2 scale = Vector2(float(atlasResolution)) / crop;
        for (auto& fragment : material->materialFragments) {
            Rect& r = fragment->atlasRegion;
            r = {r.x * scale.x, r.y * scale.y, r.width * scale.x, r.height * scale.y};
        }
    }
}

}

using namespace Vestiary;
DESCRIBE_ENUM(Vestiary::DressGenerator::FitMethod, DecreaseResolution, BestFitSquare);
DESCRIBE(Vestiary::DressGenerator, Object) {
    constructor<>();
    FIELDS(fitAtlas, textureMerge, convertToTexture, convertMipMaps, atlasResolution, editorAtlasResolution,
           AtlasOverflowFitMethod, SharperFitTextures, FitPercentageDecrease, fastGeneration, sharedMaterials,
           useSharedMaterials);
    field<&Self::hasInit>("hasInit").isStored = false; // the atlases are not stored either
    FIELDS(lodLevel, materialOrder, defaultRendererAssets, qualityLevelMask);
    // Initialize fills this list. It has to stay unstored together with hasInit: a loaded object
    // with hasInit set but no materials would skip collecting and have nothing to refresh.
    field<&Self::generatedMaterials>("generatedMaterials").isStored = false;
}
