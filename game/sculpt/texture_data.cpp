/*
 * Stores a texture as a palette of its distinct colors plus one palette index per pixel, and reads
 * it back as single pixels, samples or whole textures. SetTextureData fills the data and the other
 * methods rely on it; many of them first ask IsDataValid. The utilities work on unpacked pixels:
 * they resize, tile or recolor them, put them into a temporary texture and compress that again
 * through CreateTextureData.
 */
#include "game/sculpt/texture_data.h"

#include "engine/core/log.h"
#include "engine/reflect/names.h"

#include <numeric>

using namespace engine;

// Stands for any pixel or color that can't be found.
static constexpr Color nothing{0, 0, 0, 0};

// --- compressing

namespace {
struct ColorHash {
    size_t operator()(const Color& c) const {
        size_t hash = 0;
        // Multiplying before each addition makes the order of the channels count, so colors with
        // swapped channels don't collide by design.
        for (float part : {c.r, c.g, c.b, c.a}) hash = hash * 0x9E3779B97F4A7C15u + std::hash<float>()(part);
        return hash;
    }
};
}

// Reads and checks everything before it assigns a field, so a failure leaves the earlier data as
// it was.
void Plastrel_TextureData::SetTextureData(Texture* texture) {
    if (!texture) return logError("Texture is null!");
    std::vector<Color> pixels;
    try {
        // Thrown only to reach the handler below, which gives all failures to read the pixels one
        // common message.
        if (!texture->isReadable) throw Error("{0} is not readable", texture->name);
        pixels = texture->pixels();
        if (pixels.size() != size_t(texture->width()) * size_t(texture->height()))
            throw Error("{0} has no pixels here", texture->name);
    } catch (const std::exception& failure) {
        return logError("Failed to get pixel data from texture: {0}", failure.what());
    }
    originalTextureName = texture->name;
    width = texture->width(), height = texture->height();
    format = texture->format();
    creationTime = timeText(unixTime());
    originalPixelCount = int(pixels.size());
    compress(pixels);
    logInfo(
        "Texture data compressed successfully: {0}x{1}, Original: {2} pixels, Unique colors: {3}, Compression ratio: {4:F2}%",
        width, height, originalPixelCount, uniqueColorCount, compressionRatio);
}

// Numbers the colors in the order of their first appearance: red, blue, red gives the palette
// {red, blue} and the indices 0, 1, 0.
void Plastrel_TextureData::compress(const std::vector<Color>& pixels) {
    std::unordered_map<Color, int, ColorHash> known;
    uniqueColors.clear();
    pixelIndices.clear();
    pixelIndices.reserve(pixels.size());
    for (const Color& pixel : pixels) {
        // The proposed index is the next free place in the palette. A known color ignores it and
        // keeps its old one.
        auto [place, isNew] = known.try_emplace(pixel, int(uniqueColors.size()));
        if (isNew) uniqueColors.push_back(pixel);
        pixelIndices.push_back(place->second);
    }
    uniqueColorCount = int(uniqueColors.size());
    // The share of memory saved, in percent, against 16 bytes per pixel for four floats. 75 means
    // that a quarter remains; the value is negative when palette and indices take more than the
    // raw pixels.
    compressionRatio = pixels.empty() ? 0 : (1 - float(bytes()) / float(pixels.size() * 16)) * 100;
}

void Plastrel_TextureData::ClearData() {
    originalTextureName.clear(), creationTime.clear(), sourceFilePath.clear();
    uniqueColors.clear(), pixelIndices.clear();
    width = height = originalPixelCount = uniqueColorCount = 0;
    compressionRatio = 0;
}

// Checks sizes only. Indices outside the palette pass, which is why the reading methods test each
// index themselves.
bool Plastrel_TextureData::IsDataValid() const {
    return !uniqueColors.empty() && !pixelIndices.empty() && width > 0 && height > 0 &&
           pixelIndices.size() == size_t(width) * size_t(height);
}

// --- reading

std::vector<Color> Plastrel_TextureData::PixelData() const {
    std::vector<Color> pixels;
    if (uniqueColors.empty()) return pixels;
    pixels.reserve(pixelIndices.size());
    // The conversion to size_t turns a negative index into a huge one, so a single comparison
    // catches both ends.
    for (int index : pixelIndices)
        pixels.push_back(size_t(index) < uniqueColors.size() ? uniqueColors[size_t(index)] : nothing);
    return pixels;
}

Color Plastrel_TextureData::GetPixel(int x, int y) const {
    if (x < 0 || y < 0 || x >= width || y >= height) return nothing;
    // Pixels lie row by row: with a width of 4, the pixel (1, 2) is at index 9.
    size_t place = size_t(y) * size_t(width) + size_t(x);
    if (place >= pixelIndices.size() || size_t(pixelIndices[place]) >= uniqueColors.size()) return nothing;
    return uniqueColors[size_t(pixelIndices[place])];
}

Color Plastrel_TextureData::GetPixelUV(float u, float v) const {
    // Covers 0 up to but not including 1: with a width of 4, 0.5 gives column 2, while 1 gives
    // column 4, which is outside. Rounding down keeps slightly negative values outside, where a
    // plain conversion would give column 0.
    return GetPixel(int(std::floor(float(width) * u)), int(std::floor(float(height) * v)));
}

// Blends the four pixels around the place. Scaling by the width less one puts 1 on the last
// column: with a width of 5, 0.6 gives 2.4, so columns 2 and 3 mix with the weights 0.6 and 0.4.
// Neighbors outside the picture count as transparent black.
Color Plastrel_TextureData::BilinearSample(float u, float v) const {
    float x = float(width - 1) * u, y = float(height - 1) * v;
    // Very large and non-finite coordinates are turned away first, because converting them to int
    // would be undefined.
    if (uniqueColors.empty() || pixelIndices.empty() || !isFinite(x) || !isFinite(y) || std::abs(x) > 1e6f ||
        std::abs(y) > 1e6f)
        return nothing;
    int x0 = int(std::floor(x)), x1 = int(std::ceil(x)), y0 = int(std::floor(y)), y1 = int(std::ceil(y));
    float fx = x - float(x0), fy = y - float(y0);
    return lerp(lerp(GetPixel(x0, y0), GetPixel(x1, y0), fx), lerp(GetPixel(x0, y1), GetPixel(x1, y1), fx), fy);
}

// --- textures and statistics

static Keep<Texture> pictureOf(const std::string& name, int width, int height, const std::vector<Color>& pixels) {
    // The new texture is RGBA8 whatever `format` says, so channels are rounded to 8 bits.
    auto picture = make<Texture>(width, height, PixelFormat::RGBA8, false);
    picture->name = name;
    picture->setPixels(pixels);
    return picture;
}

Keep<Texture> Plastrel_TextureData::CreateTexture() const {
    if (uniqueColors.empty() || pixelIndices.empty()) {
        logError("No compressed pixel data available!");
        return nullptr;
    }
    std::vector<Color> pixels = PixelData();
    // Pads or cuts the list to the exact size of the picture in case the stored indices don't
    // match it.
    pixels.resize(size_t(width) * size_t(height), nothing);
    return pictureOf(originalTextureName + "_Restored", width, height, pixels);
}

Keep<Texture> Plastrel_TextureData::CreatePaletteTexture(int paletteWidth, int paletteHeight) const {
    if (!IsDataValid() || paletteWidth <= 0 || paletteHeight <= 0) return nullptr;
    std::vector<Color> pixels = uniqueColors;
    // Colors beyond the area are dropped and free places become transparent. The default 256 by 16
    // holds 4096 colors.
    pixels.resize(size_t(paletteWidth) * size_t(paletteHeight), nothing);
    return pictureOf(originalTextureName + "_Palette", paletteWidth, paletteHeight, pixels);
}

static float kilobytes(size_t bytes) { return float(bytes) / 1024; }
std::string Plastrel_TextureData::GetInfo() const {
    return engine::format(
        "Texture: {0}\nSize: {1}x{2}\nFormat: {3}\nOriginal Pixels: {4}\nUnique Colors: {5}\nCompression: {6:F1}%\nCreated: {7}",
        originalTextureName, width, height, nameOf(format), originalPixelCount, uniqueColorCount, compressionRatio,
        creationTime);
}

std::string Plastrel_TextureData::GetMemoryInfo() const {
    if (!IsDataValid()) return "Invalid data";
    float before = kilobytes(size_t(originalPixelCount) * 16), after = kilobytes(bytes());
    return engine::format("Original: {0:F1} KB\nCompressed: {1:F1} KB\nSaved: {2:F1} KB ({3:F1}%)", before, after,
                          before - after, compressionRatio);
}

CompressionStats Plastrel_TextureData::GetCompressionStats() const {
    if (!IsDataValid()) return {};
    // The saving is in bytes; ToString turns it into kilobytes.
    return {originalPixelCount, uniqueColorCount, compressionRatio, originalPixelCount * 16 - int(bytes())};
}

std::string CompressionStats::ToString() const {
    return format("Original: {0} pixels, Unique: {1} colors, Ratio: {2:F1}%, Saved: {3:F1} KB", originalPixelCount,
                  uniqueColorCount, compressionRatio, float(memoryReduction) / 1024);
}

std::vector<FrequentColor> Plastrel_TextureData::GetMostFrequentColors(int topCount) const {
    if (!IsDataValid()) return {};
    std::vector<FrequentColor> colors;
    // Maps a palette index to its entry in `colors`, which is filled in the order of first
    // appearance.
    std::unordered_map<int, size_t> places;
    for (int index : pixelIndices) {
        auto [place, isNew] = places.try_emplace(index, colors.size());
        if (isNew) colors.push_back({size_t(index) < uniqueColors.size() ? uniqueColors[size_t(index)] : nothing});
        ++colors[place->second].count;
    }
    // A stable sort, so equally frequent colors stay in the order in which they appear in the
    // picture.
    std::stable_sort(colors.begin(), colors.end(), [](auto& a, auto& b) { return a.count > b.count; });
    // A negative count is treated as 0 and gives an empty list.
    colors.resize(std::min(colors.size(), size_t(std::max(topCount, 0))));
    // Relative to all pixels, not just the listed colors, so the sum can be below 100. A color
    // with 3 of 12 pixels gets 25.
    for (FrequentColor& color : colors) color.percentage = float(color.count) / float(pixelIndices.size()) * 100;
    return colors;
}

// --- utilities

using Utility = Plastrel_TextureDataUtility;

Utility::Data Utility::CreateTextureData(Texture* texture, const std::string&) {
    if (!texture) {
        logError("Source texture is null!");
        return nullptr;
    }
    auto data = make<Plastrel_TextureData>();
    // The result isn't null even if the texture can't be read; IsDataValid tells whether it holds
    // pixels.
    data->SetTextureData(texture);
    return data;
}

Utility::Data Utility::LoadTextureData(const std::string& resourcePath) {
    return content().resource<Plastrel_TextureData>(resourcePath);
}

// Null textures are skipped, so the result can be shorter than the input and its positions needn't
// match.
std::vector<Utility::Data> Utility::CreateTextureDataBatch(const std::vector<Keep<Texture>>& textures,
                                                           const std::string&) {
    std::vector<Data> made;
    if (textures.empty()) logError("No textures provided!");
    for (auto& texture : textures)
        if (texture) made.push_back(CreateTextureData(texture));
    return made;
}

// Takes the nearest lower source pixel without blending. Going from 4 to 2 columns picks 0 and 2;
// from 2 to 4 it picks 0, 0, 1, 1. Sizes that aren't positive or a source that is too short give
// an empty list.
std::vector<Color> Utility::ResizePixels(const std::vector<Color>& source, int sourceWidth, int sourceHeight,
                                         int targetWidth, int targetHeight) {
    std::vector<Color> result;
    if (sourceWidth <= 0 || sourceHeight <= 0 || targetWidth <= 0 || targetHeight <= 0 ||
        source.size() < size_t(sourceWidth) * size_t(sourceHeight))
        return result;
    auto nearest = [](int i, int from, int to) {
        // The upper limit keeps a rounding error of the float arithmetic from reaching past the
        // last pixel.
        return size_t(std::clamp(int(std::floor(float(from) / float(to) * float(i))), 0, from - 1));
    };
    for (int i = 0; i < targetHeight; ++i)
        for (int j = 0; j < targetWidth; ++j)
            result.push_back(source[nearest(i, sourceHeight, targetHeight) * size_t(sourceWidth) +
                                    nearest(j, sourceWidth, targetWidth)]);
    return result;
}

Utility::Data Utility::MergeTextureData(const std::vector<Data>& parts, int targetWidth, int targetHeight) {
    if (parts.empty()) {
        logError("No texture data to merge!");
        return nullptr;
    }
    // A nearly square grid, with the rows rounded up: 5 parts give 3 columns and 2 rows, so a
    // target of 300 by 200 has tiles of 100 by 100.
    int columns = int(std::ceil(std::sqrt(float(parts.size())))), rows = (int(parts.size()) + columns - 1) / columns;
    int tileWidth = targetWidth / columns, tileHeight = targetHeight / rows;
    auto target = make<Texture>(targetWidth, targetHeight, PixelFormat::RGBA8, false);
    for (int i = 0; i < int(parts.size()); ++i) {
        const Data& part = parts[size_t(i)];
        // A missing or invalid part keeps its cell, so the others don't move up.
        if (!part || !part->IsDataValid()) continue;
        auto tile = ResizePixels(part->PixelData(), part->width, part->height, tileWidth, tileHeight);
        if (!tile.empty())
            target->setPixels(i % columns * tileWidth, i / columns * tileHeight, tileWidth, tileHeight, tile);
    }
    Data merged = CreateTextureData(target);
    // Set last, because SetTextureData takes over the name of the temporary texture.
    merged->originalTextureName = "MergedTexture";
    return merged;
}

// Applies a function to each pixel and compresses the result as new data; the source stays
// unchanged. Callers check IsDataValid first, so the pixels fill the picture exactly.
static Utility::Data changed(const Plastrel_TextureData& source, const std::string& ending,
                             const std::function<Color(const Color&)>& change) {
    std::vector<Color> pixels = source.PixelData();
    for (Color& pixel : pixels) pixel = change(pixel);
    Utility::Data result = Utility::CreateTextureData(pictureOf({}, source.width, source.height, pixels));
    result->originalTextureName = source.originalTextureName + ending;
    return result;
}

Utility::Data Utility::ExtractFromHeightMap(Plastrel_TextureData* heightMapData, float threshold) {
    if (heightMapData && heightMapData->IsDataValid())
        return changed(*heightMapData, "_Filtered", [&](const Color& c) {
            // Pixels exactly at the threshold are blackened too. The black is opaque, unlike
            // `nothing`.
            return threshold < lightnessOf(c) ? c : Color{0, 0, 0, 1};
        });
    logError("Invalid height map data!");
    return nullptr;
}

Utility::Data Utility::ConvertToChannelMask(Plastrel_TextureData* textureData, MaskChannel channelMask) {
    if (textureData && textureData->IsDataValid())
        return changed(*textureData, "_" + nameOf(channelMask), [&](const Color& c) {
            float m = maskValueOf(c, channelMask);
            // The mask goes into all three color channels, so it shows as gray, and alpha is kept.
            return Color{m, m, m, c.a};
        });
    logError("Invalid texture data!");
    return nullptr;
}

std::vector<Utility::Data> Utility::FindAllTextureDataAssets() {
    logWarning("FindAllTextureDataAssets is only available in Editor!");
    return {};
}

DESCRIBE(CompressionStats, Record) {
    FIELDS(originalPixelCount, uniqueColorCount, compressionRatio, memoryReduction);
    METHODS(ToString);
}
DESCRIBE(FrequentColor, Record) { FIELDS(color, count, percentage); }
DESCRIBE(Plastrel_TextureData, StoredAsset) {
    FIELDS(originalTextureName, width, height, format, uniqueColors, pixelIndices, originalPixelCount, uniqueColorCount,
           compressionRatio, creationTime, sourceFilePath);
    PROPERTIES(PixelData, UniqueColors, PixelIndices);
    METHODS(SetTextureData, ClearData, IsDataValid, GetPixel, GetPixelUV, BilinearSample, GetPixelBilinear,
            CreateTexture);
    method<&Self::CreatePaletteTexture>("CreatePaletteTexture").defaults(256, 16);
    METHODS(GetInfo, GetMemoryInfo, GetCompressionStats);
    method<&Self::GetMostFrequentColors>("GetMostFrequentColors").defaults(5);
}
DESCRIBE(Plastrel_TextureDataUtility, Record) {
    method<&Self::CreateTextureData>("CreateTextureData").defaults("");
    METHODS(LoadTextureData);
    method<&Self::CreateTextureDataBatch>("CreateTextureDataBatch").defaults("");
    METHODS(MergeTextureData, ResizePixels);
    method<&Self::ExtractFromHeightMap>("ExtractFromHeightMap").defaults(0.5f);
    METHODS(ConvertToChannelMask, FindAllTextureDataAssets);
}
