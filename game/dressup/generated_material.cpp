/*
 * Works out the multiplying and additive colours for an overlay and texture channel, compares
 * fragments and finds finished atlas textures. A colour comes from the channel mask or a default,
 * and then passes through the overlay's adjusters. Fragments are compared overlay by overlay, in
 * order.
 */
#include "game/dressup/generated_material.h"

using namespace engine;

namespace Vestiary {

// Applies the overlay's adjusters, and rounds to steps of 1/255.
static Color adjusted(Color color, OverlayData* overlay, int channel, bool additive) {
    // Relies on the colour's four parts being adjacent floats in memory.
    float* parts = &color.r;
    for (int i = 0; i < 4; ++i) {
        float change = overlay ? overlay->GetComponentAdjustmentsForChannel(parts[i], channel, i, additive) : 0;
        // Clamped before rounding, so the result stays within 0 and 1: 0.9 with a change of 0.3
        // gives 1, and 0.5 unchanged becomes 128/255.
        parts[i] = float(roundEven(clamp01(parts[i] + change) * 255)) / 255;
    }
    return color;
}

Color MaterialFragment::GetMultiplier(int overlay, int textureType) const {
    constexpr Color white{1, 1, 1, 1};
    // White leaves a multiplied texture as it is. GetAdditive returns zeros for the same reason.
    if (overlay < 0 || size_t(overlay) >= overlayData.size()) return white;
    const auto& mask = channelMask[size_t(overlay)];
    if (!mask.empty() && size_t(textureType) >= mask.size()) return white;
    // Without a mask, channel 0 alone is tinted: overlay 0 takes baseColor and overlay 2 takes
    // overlayColors[1].
    Color color = !mask.empty()     ? mask[size_t(textureType)]
                  : textureType > 0 ? white
                  : overlay > 0     ? overlayColors[size_t(overlay - 1)]
                                    : baseColor;
    return adjusted(color, overlayData[size_t(overlay)], textureType, false);
}

Color MaterialFragment::GetAdditive(int overlay, int textureType) const {
    if (overlay < 0 || size_t(overlay) >= overlayData.size()) return {0, 0, 0, 0};
    const auto& mask = channelAdditiveMask[size_t(overlay)];
    // An empty mask ends here too, before the adjusters, while GetMultiplier still adjusts its
    // default colour.
    if (size_t(textureType) >= mask.size()) return {0, 0, 0, 0};
    return adjusted(mask[size_t(textureType)], overlayData[size_t(overlay)], textureType, true);
}

bool MaterialFragment::OverlayDatasEqual(MaterialFragment& other) const {
    // Two fragments without overlays don't count as equal.
    if (overlayData.empty() || overlayData.size() != other.overlayData.size()) return false;
    for (size_t i = 0; i < overlayData.size(); ++i) {
        OverlayData *own = overlayData[i], *its = other.overlayData[i];
        if (!OverlayData::EquivalentAssetAndUse(own, its) || !OverlayColorData::Same(own->colorData, its->colorData))
            return false;
        if (own->instanceTransformed != its->instanceTransformed ||
            (own->instanceTransformed && own->Rotation != its->Rotation))
            return false;
        // Adjusters are not compared with each other: two distinct overlays differ as soon as one
        // has an adjuster, but an overlay matches itself.
        if (own != its && (!own->colorComponentAdjusters.empty() || !its->colorComponentAdjusters.empty()))
            return false;
    }
    return true;
}

std::vector<Keep<Texture>> GeneratedMaterials::GetTextures(DressMaterial* dressMaterial, int textureChannel) const {
    std::vector<Keep<Texture>> found;
    if (!dressMaterial || textureChannel < 0 || size_t(textureChannel) >= dressMaterial->channels.size()) return found;
    // The result follows the order of materials and has no gaps, so its positions need not match
    // theirs.
    for (auto& material : materials)
        if (material && dressMaterial->Equals(material->dressMaterial) &&
            size_t(textureChannel) < material->resultingAtlasList.size())
            found.push_back(material->resultingAtlasList[size_t(textureChannel)]);
    return found;
}

}

DESCRIBE(Vestiary::textureData, Record) { FIELDS(textureList, alphaTexture, overlayType); }

DESCRIBE(Vestiary::MaterialFragment, Object) {
    FIELDS(size, baseColor, dressMaterial, rects, overlayColors, dressDataAsset, overlayData, atlasRegion, isRectShared,
           isNoTextures, slotData);
    METHODS(GetMultiplier, GetAdditive);
}

DESCRIBE(Vestiary::GeneratedMaterial, Object) {
    FIELDS(dressMaterial, material, materialFragments, resultingAtlasList, cropResolution, resolutionScale,
           rendererAsset, skinnedRenderer, materialIndex);
}

DESCRIBE(Vestiary::GeneratedMaterials, Object) {
    FIELDS(sharedMaterials, useSharedMaterials, lodLevel, materials, rendererAssets);
    METHODS(GetTextures);
}
