#include "game/dressup/generated_material.h"

using namespace engine;

namespace Vestiary {

// Applies the overlay's adjusters, and rounds to steps of 1/255.
static Color adjusted(Color color, OverlayData* overlay, int channel, bool additive) {
    float* parts = &color.r;
    for (int i = 0; i < 4; ++i) {
        float change = overlay ? overlay->GetComponentAdjustmentsForChannel(parts[i], channel, i, additive) : 0;
        parts[i] = float(roundEven(clamp01(parts[i] + change) * 255)) / 255;
    }
    return color;
}

Color MaterialFragment::GetMultiplier(int overlay, int textureType) const {
    constexpr Color white{1, 1, 1, 1};
    if (overlay < 0 || size_t(overlay) >= overlayData.size()) return white;
    const auto& mask = channelMask[size_t(overlay)];
    if (!mask.empty() && size_t(textureType) >= mask.size()) return white;
    Color color = !mask.empty()     ? mask[size_t(textureType)]
                  : textureType > 0 ? white
                  : overlay > 0     ? overlayColors[size_t(overlay - 1)]
                                    : baseColor;
    return adjusted(color, overlayData[size_t(overlay)], textureType, false);
}

Color MaterialFragment::GetAdditive(int overlay, int textureType) const {
    if (overlay < 0 || size_t(overlay) >= overlayData.size()) return {0, 0, 0, 0};
    const auto& mask = channelAdditiveMask[size_t(overlay)];
    if (size_t(textureType) >= mask.size()) return {0, 0, 0, 0};
    return adjusted(mask[size_t(textureType)], overlayData[size_t(overlay)], textureType, true);
}

// Overlays with different colours are different.
bool MaterialFragment::OverlayDatasEqual(MaterialFragment& other) const {
    if (overlayData.empty() || overlayData.size() != other.overlayData.size()) return false;
    for (size_t i = 0; i < overlayData.size(); ++i) {
        OverlayData *own = overlayData[i], *its = other.overlayData[i];
        if (!OverlayData::EquivalentAssetAndUse(own, its) || !OverlayColorData::Same(own->colorData, its->colorData))
            return false;
        if (own->instanceTransformed != its->instanceTransformed ||
            (own->instanceTransformed && own->Rotation != its->Rotation))
            return false;
        if (own != its && (!own->colorComponentAdjusters.empty() || !its->colorComponentAdjusters.empty()))
            return false;
    }
    return true;
}

std::vector<Keep<Texture>> GeneratedMaterials::GetTextures(DressMaterial* dressMaterial, int textureChannel) const {
    std::vector<Keep<Texture>> found;
    if (!dressMaterial || textureChannel < 0 || size_t(textureChannel) >= dressMaterial->channels.size()) return found;
    for (auto& made : materials)
        if (made && dressMaterial->Equals(made->dressMaterial) &&
            size_t(textureChannel) < made->resultingAtlasList.size())
            found.push_back(made->resultingAtlasList[size_t(textureChannel)]);
    return found;
}

}

DESCRIBE(Vestiary::textureData, Record) {
    field<&Self::textureList>("textureList");
    field<&Self::alphaTexture>("alphaTexture");
    field<&Self::overlayType>("overlayType");
}

DESCRIBE(Vestiary::MaterialFragment, Object) {
    field<&Self::size>("size");
    field<&Self::baseColor>("baseColor");
    field<&Self::dressMaterial>("dressMaterial");
    field<&Self::rects>("rects");
    field<&Self::overlayColors>("overlayColors");
    field<&Self::dressDataAsset>("dressDataAsset");
    field<&Self::overlayData>("overlayData");
    field<&Self::atlasRegion>("atlasRegion");
    field<&Self::isRectShared>("isRectShared");
    field<&Self::isNoTextures>("isNoTextures");
    field<&Self::slotData>("slotData");
    method<&Self::GetMultiplier>("GetMultiplier");
    method<&Self::GetAdditive>("GetAdditive");
}

DESCRIBE(Vestiary::GeneratedMaterial, Object) {
    field<&Self::dressMaterial>("dressMaterial");
    field<&Self::material>("material");
    field<&Self::materialFragments>("materialFragments");
    field<&Self::resultingAtlasList>("resultingAtlasList");
    field<&Self::cropResolution>("cropResolution");
    field<&Self::resolutionScale>("resolutionScale");
    field<&Self::rendererAsset>("rendererAsset");
    field<&Self::skinnedRenderer>("skinnedRenderer");
    field<&Self::materialIndex>("materialIndex");
}

DESCRIBE(Vestiary::GeneratedMaterials, Object) {
    field<&Self::sharedMaterials>("sharedMaterials");
    field<&Self::useSharedMaterials>("useSharedMaterials");
    field<&Self::lodLevel>("lodLevel");
    field<&Self::materials>("materials");
    field<&Self::rendererAssets>("rendererAssets");
    method<&Self::GetTextures>("GetTextures");
}
