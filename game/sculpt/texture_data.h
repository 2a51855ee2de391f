#pragma once

#include "game/sculpt/sculpting_assets.h"

// The effect of the compression of a picture.
struct CompressionStats {
    int originalPixelCount = 0, uniqueColorCount = 0;
    float compressionRatio = 0; // percent
    int memoryReduction = 0;    // bytes
    std::string ToString() const;
};

struct FrequentColor {
    engine::Color color;
    int count = 0;
    float percentage = 0;
};

// A picture that is stored as a palette and an index for each pixel. Its colours can be read without a texture.
class Plastrel_TextureData : public engine::StoredAsset {
public:
    using Color = engine::Color;
    using Texture = engine::Texture;

    std::string originalTextureName;
    int width = 0, height = 0;
    engine::PixelFormat format = engine::PixelFormat::RGBA8; // format of the source picture
    std::vector<Color> uniqueColors;                         // sorted by their first use
    Indices pixelIndices;                                    // row by row, from the bottom
    int originalPixelCount = 0, uniqueColorCount = 0;
    float compressionRatio = 0; // percent
    std::string creationTime, sourceFilePath;

    void SetTextureData(Texture* texture);
    void ClearData();
    bool IsDataValid() const;
    std::vector<Color> PixelData() const;
    const std::vector<Color>& UniqueColors() const { return uniqueColors; }
    const Indices& PixelIndices() const { return pixelIndices; }

    // Returns the colour at a position, or transparent black outside the picture.
    Color GetPixel(int x, int y) const;
    Color GetPixelUV(float u, float v) const;
    Color BilinearSample(float u, float v) const;
    Color GetPixelBilinear(float u, float v) const { return BilinearSample(u, v); }

    engine::Keep<Texture> CreateTexture() const;
    engine::Keep<Texture> CreatePaletteTexture(int paletteWidth = 256, int paletteHeight = 16) const;
    std::string GetInfo() const;
    std::string GetMemoryInfo() const;
    CompressionStats GetCompressionStats() const;
    std::vector<FrequentColor> GetMostFrequentColors(int topCount = 5) const;

private:
    void compress(const std::vector<Color>& pixels);
    size_t bytes() const { return pixelIndices.size() * 4 + uniqueColors.size() * 16; }
};

struct Plastrel_TextureDataUtility {
    using Data = engine::Keep<Plastrel_TextureData>;
    using Texture = engine::Texture;
    static Data CreateTextureData(Texture* texture, const std::string& assetPath = {});
    static Data LoadTextureData(const std::string& resourcePath);
    static std::vector<Data> CreateTextureDataBatch(const std::vector<engine::Keep<Texture>>& textures,
                                                    const std::string& basePath = {});
    // Arranges the pictures as tiles of a single picture.
    static Data MergeTextureData(const std::vector<Data>& textureDataArray, int targetWidth, int targetHeight);
    static std::vector<engine::Color> ResizePixels(const std::vector<engine::Color>& sourcePixels, int sourceWidth,
                                                   int sourceHeight, int targetWidth, int targetHeight);
    // Keeps only pixels that are lighter than the threshold.
    static Data ExtractFromHeightMap(Plastrel_TextureData* heightMapData, float threshold = 0.5f);
    static Data ConvertToChannelMask(Plastrel_TextureData* textureData, MaskChannel channelMask);
    static std::vector<Data> FindAllTextureDataAssets();
};
