#pragma once

#include "game/dressup/dress_item.h"

namespace Vestiary {

// The pictures of one layer.
struct textureData {
    std::vector<engine::Keep<engine::Texture>> textureList; // by channel
    engine::Keep<engine::Texture> alphaTexture;
    OverlayDataAsset::OverlayType overlayType = OverlayDataAsset::OverlayType::Normal;
};

// One item's part of a material: its pictures, and where they lie in the atlas.
class MaterialFragment : public engine::Counted {
public:
    int size = 0; // pixels of its base picture: large ones are placed first
    engine::Color baseColor{1, 1, 1, 1};
    engine::Keep<DressMaterial> dressMaterial;
    std::vector<engine::Rect> rects; // of the layers above the base, on its picture
    std::vector<textureData> overlays;
    std::vector<engine::Color> overlayColors;
    std::vector<std::vector<engine::Color>> channelMask, channelAdditiveMask; // of all layers, the base first
    engine::Keep<DressDataAsset> dressDataAsset;
    Overlays overlayData;
    engine::Rect atlasRegion; // pixels
    bool isRectShared = false, isNoTextures = false, usePrefab = false;
    engine::Ref<MaterialFragment> rectFragment; // whose place it shares
    textureData baseOverlay;
    engine::Keep<DressSlotData> slotData;

    bool hasRegion() const { return atlasRegion.width > 0 && atlasRegion.height > 0; }
    // What a picture is multiplied with, and what is added to it.
    engine::Color GetMultiplier(int overlay, int textureType) const;
    engine::Color GetAdditive(int overlay, int textureType) const;
    bool OverlayDatasEqual(MaterialFragment& other) const; // both look the same on the atlas
};

// What several items share: a material, and the pictures drawn for it.
class GeneratedMaterial : public engine::Counted {
public:
    engine::Keep<DressMaterial> dressMaterial;
    engine::Keep<engine::Material> material;
    engine::PropertyBlock propertyBlock;
    std::vector<engine::Keep<MaterialFragment>> materialFragments;
    std::vector<engine::Keep<engine::Texture>> resultingAtlasList; // by channel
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
