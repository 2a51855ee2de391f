/*
 * Keeps the draw records for texture atlases and the textures that one run over a level of detail
 * produces. TextureMerge holds the records in a list that outlives the single atlas, with a
 * counter for those in use: Reset puts the counter back to 0, and next hands the records out in
 * order. The list must be long enough beforehand, because next doesn't add to it. TextureProcess
 * works on one material and one channel at a time.
 */
#pragma once

#include "game/dressup/generated_material.h"

namespace Vestiary {

// A texture to draw into an atlas.
struct TextureMergeRect {
    engine::Keep<engine::Material> mat;
    engine::Keep<engine::Texture> tex;
    engine::Rect rect; // pixels; y is measured from the top
    bool transform = false;
    float rotation = 0; // degrees
};

// Draws atlases with its shaders. The next atlas reuses the records in textureMergeRects and their materials, so that a
// change of clothes creates no new ones.
class TextureMerge : public engine::StoredAsset {
public:
    engine::Keep<engine::Material> material;
    engine::Keep<engine::Shader> normalShader, diffuseShader, dataShader, cutoutShader, detailNormalShader;
    std::vector<engine::Keep<DressPostProcess>> diffusePostProcesses, normalPostProcesses, dataPostProcesses,
        detailNormalPostProcesses;
    std::vector<TextureMergeRect> textureMergeRects;

    engine::Vector2 pivotPoint{0};
    engine::Color camBackgroundColor{0, 0, 0, 0};
    // Records below this index belong to the current atlas, those from it on are left over from an
    // earlier one.
    int textureMergeRectCount = 0;
    engine::Rect atlasRect;
    engine::Vector2 resolutionScale{1};
    int height = 0;

    void RefreshMaterials();
    // Only the counter changes. A record still has its last texture, rectangle and rotation when
    // next returns it, so each of them must be set again.
    void Reset() { textureMergeRectCount = 0; }
    void EnsureCapacity(int moduleCount);
    void SetupModule(GeneratedMaterial& atlas, int idx, int textureType);
    void DrawAllRects(engine::RenderTexture& target, int width, int height, const engine::Color& background,
                      bool sharperFitTextures);
    void PostProcess(engine::RenderTexture& destination, DressMaterial::ChannelType channelType);

private:
    void setupBase(MaterialFragment& fragment, int textureType);
    void setupOverlay(MaterialFragment& fragment, int overlay, int textureType);
    void setColors(TextureMergeRect& record, const MaterialFragment& fragment, int overlay, int textureType);
    void drawRect(const TextureMergeRect& record, bool sharperFitTextures);
    void rotateAroundPivot(float degrees);
    // After Reset the first call returns record 0 and leaves the counter at 1. With no record
    // left, at() throws std::out_of_range. The reference is valid only until the vector grows.
    TextureMergeRect& next() { return textureMergeRects.at(size_t(textureMergeRectCount++)); }
};

class DressData;
class DressGenerator;
// Draws the atlases of all materials of one level of detail.
class TextureProcess {
public:
    void ProcessTexture(DressData& dressData, DressGenerator& dressGenerator, int lodLevel);
    static bool SupportsRTToTexture2D() { return engine::Drawing::current().works(); }
    static engine::Keep<engine::RenderTexture> ResizeRenderTexture(engine::RenderTexture& source, int newWidth,
                                                                   int newHeight, engine::FilterMode filter);
    static bool IsOpenGL() { return true; }

    engine::Ref<DressData> dressData;
    engine::Keep<engine::RenderTexture> destinationTexture;
    std::vector<engine::Keep<engine::Texture>> resultingTextures;
    bool fastPath = false;

private:
    void drawChannel(GeneratedMaterial& material, int channel, DressGenerator& generator);
    void takeTextures(GeneratedMaterial& material, bool isShown);
};

}
