#pragma once

#include "game/dressup/rect_packer.h"
#include "game/dressup/texture_merge.h"

namespace Vestiary {

class DressData;

// Sorts fragments by the size of their base texture, the largest first.
struct MaterialDefinitionComparer {
    int Compare(const MaterialFragment& a, const MaterialFragment& b) const { return b.size - a.size; }
};

// Packs the textures of an avatar's items into a few atlases. Each level of detail has its own generator.
class DressGenerator : public engine::Counted {
public:
    enum class FitMethod { DecreaseResolution, BestFitSquare };
    struct PackSize {
        int Width = 0, Height = 0; // size of the last texture, even if it did not fit
        bool success = true;
        int xMax = 0, yMax = 0;
    };

    explicit DressGenerator(int lodLevel = 0, int atlasResolution = 1024)
        : atlasResolution(atlasResolution), lodLevel(lodLevel) {}

    // True: the resolution is lowered until all textures fit. False: textures that do not fit are left out.
    bool fitAtlas = false;
    engine::Keep<TextureMerge> textureMerge; // null: "Atlas/TextureMerge"
    bool convertToTexture = false, convertMipMaps = false;
    int atlasResolution, editorAtlasResolution = 1024; // pixels per side
    FitMethod AtlasOverflowFitMethod = FitMethod::DecreaseResolution;
    bool SharperFitTextures = true;
    float FitPercentageDecrease = 0.5f; // factor for the resolution after each failed attempt
    bool fastGeneration = true;
    bool sharedMaterials = true, useSharedMaterials = true;
    bool hasInit = false; // true: the atlases are drawn, and Initialize only updates the worn items
    int drawnFor = 0;     // level of detail whose `GeneratedMaterials` hold the atlases; other levels may share them
    int lodLevel;
    MaterialOrder materialOrder = MaterialOrder::Material;
    std::vector<engine::Keep<DressRendererAsset>> defaultRendererAssets;
    QualityLevelMask qualityLevelMask = QualityLevelMask::All;
    RectPacker packTexture{1, 1};
    int scaleFactor = 1;

    void Initialize(DressData& dressData, int lodLevel);
    void ProcessTexture(DressData& dressData, bool updateMaterialList, int InitialScaleFactor, int lodLevel);
    void FreshSlotDataAsset(DressData& dressData, int lodLevel);

    // --- packing
    void GenerateAtlasData();
    void OptimizeAtlas();
    void UpdateUV(int lodLevel);

    // Atlases of the previous outfit, kept until the new ones are drawn.
    std::vector<engine::Keep<engine::Texture>> backUpTexture;
    std::vector<engine::Keep<GeneratedMaterial>> generatedMaterials, atlassedMaterials;
    std::vector<engine::Keep<DressRendererAsset>> uniqueRenderers;

private:
    engine::Keep<GeneratedMaterial> FindOrCreateGeneratedMaterial(const MaterialFragment& fragment);
    bool looksAlike(const MaterialFragment& a, MaterialFragment& b) const;
    engine::Keep<MaterialFragment> fragmentOf(DressSlotData& slot, DressMaterial& definition,
                                              const Overlays& overlays) const;
    void addItem(DressSlotData& slot);
    void CleanBackUpTextures();
    float scaleOf(const DressSlotData& slot) const {
        return materialOrder == MaterialOrder::SecondaryMaterial ? slot.overlayScaleSecondary : slot.overlayScale;
    }
    PackSize CalculateRects(GeneratedMaterial& material, int width, int height, int channel);
    bool CalculateBestFitSquare(int area, int atlasRes, engine::Vector2& scale, GeneratedMaterial& material);
    static void UpdateAtlasRects(GeneratedMaterial& material, engine::Vector2 scale);
    static void UpdateSharedRect(GeneratedMaterial& material);
    engine::Ref<DressData> dressData;
};

}
