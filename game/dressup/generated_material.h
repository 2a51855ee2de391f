#pragma once

#include "game/dressup/dress_item.h"

namespace Vestiary {

// The textures of one overlay.
struct textureData {
    std::vector<engine::Keep<engine::Texture>> textureList; // one for each channel
    engine::Keep<engine::Texture> alphaTexture;
    OverlayDataAsset::OverlayType overlayType = OverlayDataAsset::OverlayType::Normal;
};

// An item's part of a generated material: its textures and their region in the atlas.
class MaterialFragment : public engine::Counted {
public:
    int size = 0; // pixels of the base texture; large fragments are packed first
    engine::Color baseColor{1, 1, 1, 1};
    engine::Keep<DressMaterial> dressMaterial;
    std::vector<engine::Rect> rects; // areas of the other overlays on the base texture
    std::vector<textureData> overlays;
    std::vector<engine::Color> overlayColors;
    std::vector<std::vector<engine::Color>> channelMask, channelAdditiveMask; // colours of all overlays, the base first
    engine::Keep<DressDataAsset> dressDataAsset;
    Overlays overlayData;
    engine::Rect atlasRegion; // pixels
    bool isRectShared = false, isNoTextures = false, usePrefab = false;
    engine::Ref<MaterialFragment> rectFragment; // the fragment whose region this one shares
    textureData baseOverlay;
    engine::Keep<DressSlotData> slotData;

    bool hasRegion() const { return atlasRegion.width > 0 && atlasRegion.height > 0; }
    engine::Color GetMultiplier(int overlay, int textureType) const; // colour that multiplies the texture
    engine::Color GetAdditive(int overlay, int textureType) const;   // colour that is added to the texture
    bool OverlayDatasEqual(MaterialFragment& other) const;           // true if both look the same in the atlas
};

// A material that several items share, and the atlases drawn for it.
class GeneratedMaterial : public engine::Counted {
public:
    engine::Keep<DressMaterial> dressMaterial;
    engine::Keep<engine::Material> material;
    engine::PropertyBlock propertyBlock;
    std::vector<engine::Keep<MaterialFragment>> materialFragments;
    std::vector<engine::Keep<engine::Texture>> resultingAtlasList; // one for each channel
    engine::Vector2 cropResolution{0}, resolutionScale{1};
    std::vector<std::string> textureNameList;
    engine::Keep<DressRendererAsset> rendererAsset;
    engine::Ref<engine::SkinnedMeshRenderer> skinnedRenderer;
    int materialIndex = 0;
    void UpdateMateria() { material = dressMaterial ? dressMaterial->material.get() : nullptr; }
};

class GeneratedMaterials : public engine::Counted {
public:
    explicit GeneratedMaterials(int lodLevel = 0) : lodLevel(lodLevel) {}
    bool sharedMaterials = true, useSharedMaterials = true;
    int lodLevel;
    std::vector<engine::Keep<GeneratedMaterial>> materials;
    std::vector<engine::Keep<DressRendererAsset>> rendererAssets;
    std::vector<engine::Keep<engine::Texture>> GetTextures(DressMaterial* dressMaterial, int textureChannel) const;
};

}
