/*
 * Draws the pieces of an outfit's materials into one atlas texture for each drawn channel and
 * hands the results to the materials' property blocks. ProcessTexture walks through materials and
 * channels; for a channel that must be drawn, drawChannel resets the shared TextureMerge, lets
 * SetupModule turn the fragments into records, and then runs DrawAllRects and PostProcess. The
 * records are reused from channel to channel, so there must be enough of them before setup begins.
 * Other channels only pass on a colour or the items' own textures.
 */
#include "game/dressup/texture_merge.h"

#include "game/dressup/dress_data.h"
#include "game/dressup/dress_generator.h"
#include "game/dressup/dress_utils.h"

using namespace engine;

namespace Vestiary {

using ChannelType = DressMaterial::ChannelType;

// --- what to draw

static Keep<Material> copyOf(const Keep<Material>& material) { return material ? material->copy() : make<Material>(); }

// Each record needs a material of its own: setup writes shader, textures and colours into it, but
// drawing starts only when all records are set up. A shared material would show the last record's
// values everywhere.
void TextureMerge::RefreshMaterials() {
    for (auto& record : textureMergeRects)
        if (!record.mat) record.mat = copyOf(material);
}

// Replaces the list when it might be too short. Rectangles and textures of the old records are
// lost, so this must run before setup, as ProcessTexture does.
void TextureMerge::EnsureCapacity(int moduleCount) {
    if (int(textureMergeRects.size()) > moduleCount) return;
    // Doubles from 100 until the count fits: 250 records give 100, 200, 400.
    size_t size = 100;
    while (int(size) < moduleCount) size *= 2;
    // The materials already made move over to the new list, and only the added records get new
    // copies.
    std::vector<TextureMergeRect> larger(size);
    for (size_t i = 0; i < size; ++i)
        larger[i].mat = i < textureMergeRects.size() ? textureMergeRects[i].mat : copyOf(material);
    textureMergeRects = std::move(larger);
}

// The order matters: setupBase needs the height to flip the region and leaves atlasRect for the
// overlays, which also use resolutionScale. An index outside the fragment list throws.
void TextureMerge::SetupModule(GeneratedMaterial& atlas, int idx, int textureType) {
    MaterialFragment& fragment = *atlas.materialFragments.at(size_t(idx));
    if (fragment.isRectShared) return;
    height = int(std::floor(atlas.cropResolution.y));
    setupBase(fragment, textureType);
    resolutionScale = atlas.resolutionScale;
    for (size_t k = 0; k < fragment.overlays.size(); ++k) setupOverlay(fragment, int(k), textureType);
}

static ChannelType typeOf(const MaterialFragment& fragment, int textureType) {
    return fragment.dressMaterial->channels.at(size_t(textureType)).channelType;
}
// Null when the layer has fewer textures than the material has channels. The base then falls back
// to the channel's usual texture, while an overlay is left out.
static Texture* pictureOf(const textureData& from, int textureType) {
    return size_t(textureType) < from.textureList.size() ? from.textureList[size_t(textureType)].get() : nullptr;
}

// The colours of diffuse textures are sRGB; those of other textures are plain numbers.
void TextureMerge::setColors(TextureMergeRect& record, const MaterialFragment& fragment, int overlay, int textureType) {
    ChannelType type = typeOf(fragment, textureType);
    Color multiplier = fragment.GetMultiplier(overlay, textureType),
          additive = fragment.GetAdditive(overlay, textureType);
    if (type == ChannelType::DiffuseTexture) {
        record.mat->setColor("_Color", multiplier);
        record.mat->setColor("_AdditiveColor", additive);
    } else {
        record.mat->setVector("_Color", {multiplier.r, multiplier.g, multiplier.b, multiplier.a});
        record.mat->setVector("_AdditiveColor", {additive.r, additive.g, additive.b, additive.a});
    }
}

// Fills the first record of a fragment, which covers its whole region; the overlays are drawn over
// it.
void TextureMerge::setupBase(MaterialFragment& fragment, int textureType) {
    if (fragment.isNoTextures) return;
    TextureMergeRect& record = next();
    Rect region = fragment.atlasRegion;
    // Regions count y from the top, drawing counts from the bottom. In an atlas 1024 high, a
    // region at y = 0 with height 256 starts at 1024 - 0 - 256 = 768.
    record.rect = atlasRect = {region.x, float(height) - region.y - region.height, region.width, region.height};
    record.transform = false, record.rotation = 0;
    // Each fragment overwrites this, so after setup it holds the multiplier of the last textured
    // one. drawChannel may use it for the background.
    camBackgroundColor = fragment.GetMultiplier(0, textureType);
    camBackgroundColor.a = 0;
    record.tex = pictureOf(fragment.baseOverlay, textureType);
    if (!record.tex) record.tex = fragment.dressMaterial->usualData(size_t(textureType)); // for example, flat normals
    switch (typeOf(fragment, textureType)) {
    case ChannelType::Texture: record.mat->setShader(dataShader); break;
    case ChannelType::NormalMap: record.mat->setShader(normalShader); break;
    case ChannelType::DiffuseTexture: record.mat->setShader(diffuseShader); break;
    case ChannelType::DetailNormalMap: record.mat->setShader(detailNormalShader); break;
    default: break;
    }
    record.mat->setTexture("_MainTex", record.tex);
    record.mat->setTexture("_ExtraTex", fragment.baseOverlay.alphaTexture);
    record.mat->setFloat("_Surface", 0); // opaque: replaces the region, including transparent parts
    setColors(record, fragment, 0, textureType);
}

// Adds a record only if the layer has a picture for this channel, so a fragment can use fewer
// records than ProcessTexture counted, but not more.
void TextureMerge::setupOverlay(MaterialFragment& fragment, int overlay, int textureType) {
    const textureData& layer = fragment.overlays[size_t(overlay)];
    Texture* picture = pictureOf(layer, textureType);
    if (!picture || fragment.isNoTextures) return;
    Rect r = fragment.rects[size_t(overlay)];
    Vector2 scale = resolutionScale;
    TextureMergeRect& record = next();
    // A width of 0 means the whole region. Otherwise the rectangle is relative to the region's top
    // and is scaled with the atlas: with atlasRect {0, 768, 256, 256} and scale 0.5, {10, 20, 50,
    // 30} becomes x = 5, y = 768 + 256 - 50 * 0.5 = 999, width 25 and height 15.
    record.rect = r.width == 0
                      ? atlasRect
                      : Rect{atlasRect.x + r.x * scale.x, atlasRect.y + atlasRect.height - (r.y + r.height) * scale.y,
                             r.width * scale.x, r.height * scale.y};
    record.tex = picture;
    // Entry 0 belongs to the base, so overlay 0 uses entry 1; the colours below are shifted in the
    // same way. Without an entry the overlay is not rotated.
    OverlayData* use =
        size_t(overlay + 1) < fragment.overlayData.size() ? fragment.overlayData[size_t(overlay + 1)].get() : nullptr;
    record.transform = use && use->instanceTransformed;
    record.rotation = record.transform ? use->Rotation : 0;
    // A cutout uses its own shader whatever the channel; other overlays use the shader of the
    // channel type.
    if (layer.overlayType == OverlayDataAsset::OverlayType::Cutout) record.mat->setShader(cutoutShader);
    else if (ChannelType type = typeOf(fragment, textureType); type == ChannelType::Texture)
        record.mat->setShader(dataShader);
    else if (type == ChannelType::NormalMap) record.mat->setShader(normalShader);
    else if (type == ChannelType::DiffuseTexture) record.mat->setShader(diffuseShader);
    else if (type == ChannelType::DetailNormalMap) record.mat->setShader(detailNormalShader);
    record.mat->setTexture("_MainTex", picture);
    record.mat->setTexture("_ExtraTex", layer.alphaTexture);
    record.mat->setFloat("_Surface", 1);
    setColors(record, fragment, overlay + 1, textureType);
}

// --- drawing

void TextureMerge::DrawAllRects(RenderTexture& target, int width, int height, const Color& background,
                                bool sharperFitTextures) {
    if (textureMergeRects.empty()) return;
    Drawing& drawing = Drawing::current();
    RenderTexture* previous = drawing.target();
    drawing.setTarget(&target);
    drawing.clear(true, true, background);
    drawing.pushView();
    // The view is measured in atlas pixels even if the target is smaller. A 1024 pixel atlas drawn
    // into a 512 pixel target is scaled by the view, so the rectangles need no change.
    drawing.setPixelView(float(width), float(height));
    // List order is drawing order, so later overlays cover earlier ones. Records beyond the count
    // are left over from larger materials and must not be drawn.
    for (int i = 0; i < textureMergeRectCount; ++i) drawRect(textureMergeRects[size_t(i)], sharperFitTextures);
    drawing.popView();
    drawing.setTarget(previous);
}

// The matrices act from right to left: move the pivot to the origin, rotate, move back. With pivot
// (100, 50) and 180 degrees, (110, 50) becomes (10, 0), then (-10, 0), then (90, 50). The caller
// must save the view first, since this changes it.
void TextureMerge::rotateAroundPivot(float degrees) {
    Drawing& drawing = Drawing::current();
    Vector3 pivot(pivotPoint, 0);
    Matrix there = placement(pivot, angleAxis(degrees, forward), Vector3(1)),
           back = placement(-pivot, noRotation, Vector3(1));
    drawing.setView(drawing.view * there * back, drawing.projection);
}

void TextureMerge::drawRect(const TextureMergeRect& record, bool sharperFitTextures) {
    if (!record.tex) return;
    Drawing& drawing = Drawing::current();
    // The saved view keeps the rotation from reaching the records that follow.
    if (record.transform) {
        drawing.pushView();
        pivotPoint = {record.rect.x + record.rect.width / 2, record.rect.y + record.rect.height / 2};
        rotateAroundPivot(record.rotation);
    }
    // Restored below, because others may use the texture.
    float bias = std::exchange(record.tex->mipBias, sharperFitTextures ? -1.0f : 0.0f);
    drawing.drawRect(record.rect, record.tex, record.mat);
    record.tex->mipBias = bias;
    if (record.transform) drawing.popView();
}

// Runs the passes for the channel type one after another, each on the result of the one before.
// Types without a list of their own use the detail normal passes.
void TextureMerge::PostProcess(RenderTexture& destination, ChannelType channelType) {
    auto& passes = channelType == ChannelType::DiffuseTexture ? diffusePostProcesses
                   : channelType == ChannelType::NormalMap    ? normalPostProcesses
                   : channelType == ChannelType::Texture      ? dataPostProcesses
                                                              : detailNormalPostProcesses;
    if (passes.empty()) return;
    Drawing& drawing = Drawing::current();
    RenderTexture* previous = drawing.target();
    // Gives the temporary texture back even if a pass throws.
    struct Borrowed {
        Drawing& drawing;
        Keep<RenderTexture> copy;
        ~Borrowed() { drawing.releaseTemporary(copy); }
    } borrowed{drawing, drawing.borrow(destination.width(), destination.height(), 0, destination.format(),
                                       destination.isLinear())};
    for (auto& pass : passes) {
        // A pass cannot read the texture it is writing to, so it reads a fresh copy of the current
        // state.
        drawing.blit(&destination, borrowed.copy);
        pass->Process(*borrowed.copy, destination);
    }
    drawing.setTarget(previous);
}

// --- all channels of all materials

Keep<RenderTexture> TextureProcess::ResizeRenderTexture(RenderTexture& source, int newWidth, int newHeight,
                                                        FilterMode filter) {
    // The filter decides how the source is sampled while it is scaled, and the source keeps it
    // afterwards.
    source.filter = filter;
    auto resized = make<RenderTexture>(newWidth, newHeight, 0, source.format(), true);
    resized->filter = FilterMode::Point;
    Drawing::current().blit(&source, resized);
    return resized;
}

static void setTexture(GeneratedMaterial& material, const std::string& property, Texture* texture) {
    material.propertyBlock.setTexture(
        material.dressMaterial->translateSRP ? DressUtils::TranslatedSRPTextureName(property) : property, texture);
}

// Draws one channel's atlas, converts it to a plain texture if asked, and stores it under the
// channel's index. An atlas without width or height leaves that entry null and sets no property.
void TextureProcess::drawChannel(GeneratedMaterial& material, int index, DressGenerator& generator) {
    const DressMaterial& definition = *material.dressMaterial;
    const DressMaterial::MaterialChannel& channel = definition.channels[size_t(index)];
    TextureMerge& merge = *generator.textureMerge;
    bool fast = fastPath && SupportsRTToTexture2D();
    // Must come before SetupModule, or the records of the previous channel would be drawn again.
    merge.Reset();
    for (size_t i = 0; i < material.materialFragments.size(); ++i) merge.SetupModule(material, int(i), index);
    int width = int(std::floor(material.cropResolution.x)), height = int(std::floor(material.cropResolution.y));
    if (!width || !height) return;

    // A DownSample of 0 counts as 1. An atlas of 2048 with DownSample 2 and an avatar scale of 0.5
    // gets 2048 * 0.25 = 512 pixels. Very small results are raised to 1 pixel below.
    float scale = (channel.DownSample ? 1 / float(channel.DownSample) : 1) * dressData->atlasResolutionScale;
    // Colours are stored as sRGB; otherwise dark cloth would show bands.
    bool holdsColors = channel.channelType == ChannelType::DiffuseTexture;
    destinationTexture = make<RenderTexture>(std::max(1, int(material.cropResolution.x * scale)),
                                             std::max(1, int(material.cropResolution.y * scale)), 0,
                                             channel.textureFormat, !holdsColors, fast && generator.convertMipMaps);
    RenderTexture& drawn = *destinationTexture;
    drawn.name = format("{0} Chan {1} frame: {2}", definition.name, index, World::current().clock.frame);
    drawn.filter = FilterMode::Point;
    Color background = DressMaterial::GetBackgroundColor(channel.channelType);
    // Fills the gaps between regions with a tint of the last fragment's colour. Its alpha was set
    // to 0 in setupBase, so the product is transparent too.
    if (definition.MaskWithCurrentColor && (channel.channelType == ChannelType::Texture || holdsColors)) {
        Color multiplier = definition.maskMultiplier, last = merge.camBackgroundColor;
        background = {multiplier.r * last.r, multiplier.g * last.g, multiplier.b * last.b, multiplier.a * last.a};
    }
    merge.DrawAllRects(drawn, width, height, background, generator.SharperFitTextures);
    merge.PostProcess(drawn, channel.channelType);

    Keep<Texture> result = destinationTexture;
    if (generator.convertToTexture || channel.ConvertToTexture) {
        result =
            make<Texture>(drawn.width(), drawn.height(), PixelFormat::RGBA8, generator.convertMipMaps, !holdsColors);
        result->name = drawn.name;
        // The direct copy is tried first on the fast path; if it is refused, the pixels are read
        // back instead.
        if (!fast || !Drawing::current().copy(drawn, *result)) Drawing::current().read(&drawn, *result);
        drawn.release();
    } else if (drawn.mipCount() > 1) {
        Drawing::current().makeMipMaps(drawn);
    }
    // Without conversion, result is the same render texture and keeps it alive; the member is
    // needed only while drawing.
    destinationTexture = nullptr;
    result->anisotropy = definition.AnisoLevel;
    result->mipBias = definition.MipMapBias;
    result->filter = definition.MatFilterMode;
    result->setWrap(WrapMode::Repeat);
    resultingTextures[size_t(index)] = result;
    // Such a texture can still be found in resultingAtlasList, but the material's shader does not
    // get it.
    if (channel.NonShaderTexture) return;
    setTexture(material, channel.materialPropertyName, result);
    bool wasReadBack = (generator.convertToTexture || channel.ConvertToTexture) && !fast;
    if (wasReadBack) // also set the texture under the current pipeline's name for it
        material.propertyBlock.setTexture(DressUtils::TranslatedSRPTextureName(channel.materialPropertyName), result);
}

// Shows the items' own textures instead of an atlas; if there are several, the last one counts.
void TextureProcess::takeTextures(GeneratedMaterial& material, bool isShown) {
    auto& channels = material.dressMaterial->channels;
    for (auto& fragment : material.materialFragments) {
        if (fragment->isRectShared || fragment->isNoTextures || !isShown) continue;
        auto take = [&](const textureData& from) {
            // The lists may differ in length, so only indices present in both are used. A null
            // entry leaves the texture set by an earlier layer in place.
            for (size_t i = 0; i < std::min(from.textureList.size(), channels.size()); ++i)
                if (from.textureList[i]) setTexture(material, channels[i].materialPropertyName, from.textureList[i]);
        };
        take(fragment->baseOverlay);
        for (auto& overlay : fragment->overlays) take(overlay);
        material.propertyBlock.setColor("_BaseColor", fragment->baseColor);
    }
}

// The generated materials for this level must already exist. An avatar scale of 0 or less is
// changed to 1 in the avatar itself, since the atlas sizes are multiplied by it.
void TextureProcess::ProcessTexture(DressData& avatar, DressGenerator& generator, int lodLevel) {
    dressData = avatar;
    fastPath = generator.fastGeneration;
    if (avatar.atlasResolutionScale <= 0) avatar.atlasResolutionScale = 1;
    if (!generator.textureMerge) generator.textureMerge = content().resource<TextureMerge>("Atlas/TextureMerge");
    if (!generator.textureMerge) throw Error("there is no Atlas/TextureMerge to draw with");
    generator.textureMerge->RefreshMaterials();
    // Leaves no render target set on return, and also when a pass or a setup step throws before
    // the previous target is restored.
    struct NoTarget {
        ~NoTarget() { Drawing::current().setTarget(nullptr); }
    } atLast;
    auto& materials = avatar.GetGeneratedMaterials(lodLevel)->materials;
    for (size_t i = materials.size(); i-- > 0;) {
        GeneratedMaterial& material = *materials[i];
        // One record for each base and one for each overlay: fragments with 2 and 0 overlays need
        // 3 + 1 = 4. The number holds for all channels, because drawChannel resets the records
        // each time.
        int count = 0;
        for (auto& fragment : material.materialFragments)
            if (!fragment->isRectShared && !fragment->isNoTextures) count += int(fragment->overlays.size()) + 1;
        generator.textureMerge->EnsureCapacity(count);
        // Sized before the channels run, because drawChannel writes by index. Channels that only
        // pass on a colour or the items' textures stay null in the material's list.
        resultingTextures.assign(material.dressMaterial->channels.size(), nullptr);
        for (size_t k = resultingTextures.size(); k-- > 0;) {
            const auto& channel = material.dressMaterial->channels[k];
            if (channel.channelType == ChannelType::MaterialColor) {
                if (!channel.NonShaderTexture && !material.materialFragments.empty())
                    material.propertyBlock.setColor(channel.materialPropertyName,
                                                    material.materialFragments.front()->baseColor);
            } else if (channel.channelType == ChannelType::TintedTexture) {
                takeTextures(material, !channel.NonShaderTexture);
            } else {
                drawChannel(material, int(k), generator);
            }
        }
        material.resultingAtlasList = resultingTextures;
    }
}

}

using namespace Vestiary;
// Lists the template material, the shaders and the passes; the records and other working values
// are filled in again during setup.
DESCRIBE(Vestiary::TextureMerge, StoredAsset) {
    FIELDS(material, normalShader, diffuseShader, dataShader, cutoutShader, detailNormalShader, diffusePostProcesses,
           normalPostProcesses, dataPostProcesses, detailNormalPostProcesses);
}
