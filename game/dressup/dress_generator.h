#pragma once

#include "game/dressup/rect_packer.h"
#include "game/dressup/texture_merge.h"

namespace Vestiary {

class DressData;

// Large pictures come first.
struct MaterialDefinitionComparer {
    int Compare(const MaterialFragment& a, const MaterialFragment& b) const { return b.size - a.size; }
};

// Puts the pictures of all that an avatar wears onto a few atlases: one generator for each level of detail.
class DressGenerator : public engine::Counted {
public:
    enum class FitMethod { DecreaseResolution, BestFitSquare };
    struct PackSize {
        int Width = 0, Height = 0; // of the last one that was placed, or that found no room
        bool success = true;
        int xMax = 0, yMax = 0;
    };

    explicit DressGenerator(int lodLevel = 0, int atlasResolution = 1024)
        : atlasResolution(atlasResolution), lodLevel(lodLevel) {}

    bool fitAtlas = false; // all find room, at a lower resolution if need be; else some are left without a picture
    engine::Keep<TextureMerge> textureMerge; // none: "Atlas/TextureMerge"
    bool convertToTexture = false, convertMipMaps = false;
    int atlasResolution, editorAtlasResolution = 1024; // pixels a side
    FitMethod AtlasOverflowFitMethod = FitMethod::DecreaseResolution;
    bool SharperFitTextures = true;
    float FitPercentageDecrease = 0.5f; // of the resolution, after each try
    bool fastGeneration = true;
    bool sharedMaterials = true, useSharedMaterials = true;
    bool hasInit = false; // its atlases are drawn: only what is worn is looked up anew
    int drawnFor = 0;     // the level whose record has them; others may share it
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

    std::vector<engine::Keep<engine::Texture>> backUpTexture; // of the former look, until the new one is drawn
    std::vector<engine::Keep<GeneratedMaterial>> generatedMaterials, atlassedMaterials;
    std::vector<engine::Keep<DressRendererAsset>> uniqueRenderers;

private:
    engine::Keep<GeneratedMaterial> FindOrCreateGeneratedMaterial(DressMaterial& definition,
                                                                  DressRendererAsset* rendererAsset);
    engine::Keep<MaterialFragment> fragmentOf(DressSlotData& slot, DressMaterial& definition,
                                              const Overlays& overlays) const;
    void wear(DressSlotData& slot);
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
