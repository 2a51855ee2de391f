/*
 * Compresses a readable texture through Plastrel_TextureDataUtility and shows the outcome in two
 * on-screen components. The first measures a compression: its run stores the compressed data,
 * builds a text report from it and rebuilds a texture to compare random pixels with the source.
 * The second walks through typical uses, such as creating data, sampling it, masking it and
 * putting it on a renderer. Both can start by themselves in onStart or from buttons in onGui, and
 * both share isUsable as the test before compressed data is read. The DESCRIBE blocks at the end
 * register fields and methods with the engine.
 */
#include "engine/core/files.h"
#include "engine/graphics/renderer.h"
#include "engine/ui/on_screen.h"
#include "game/sculpt/texture_data.h"

using namespace engine;

// Panels for developers that show the effect of the compression of pictures.
namespace {
using Data = Keep<Plastrel_TextureData>;
bool isUsable(const Data& data) { return data && data->IsDataValid(); }

class Plastrel_TextureDataCompressionTest : public Component {
public:
    // Must have readable pixels, because both the compression and the quality test read them.
    Keep<Texture> testTexture;
    bool runTestOnStart = true, showGUI = true;
    Rect guiRect{10, 10, 400, 300};
    Data compressedData;
    // Holds either the last report or the last error message; onGui shows whichever it is.
    std::string testResults;

    void RunCompressionTest();
    void GenerateTestResults();
    bool TestImageQuality();
    // The comparison is strict and works per channel. One step of an 8-bit channel is 1/255, about
    // 0.0039, so the default tolerance of 0.001 still notices a change of a single step.
    static bool ColorsEqual(const Color& a, const Color& b, float tolerance = 0.001f);
    static std::string ColorToString(const Color& c) {
        return format("RGBA({0:F2}, {1:F2}, {2:F2}, {3:F2})", c.r, c.g, c.b, c.a);
    }
    void CreatePaletteTexture();
    void onStart() override {
        if (runTestOnStart && testTexture) RunCompressionTest();
    }
    void onGui() override;
};

void Plastrel_TextureDataCompressionTest::RunCompressionTest() {
    // An empty text stands for "no error" here, which the next statement tests. The assignment
    // also drops the report of an earlier run.
    testResults = !testTexture               ? "No test texture assigned!"
                  : !testTexture->isReadable ? "Test texture must be readable! Make its pixels readable."
                                             : "";
    if (!testResults.empty()) return logError("{0}", testResults);
    compressedData = Plastrel_TextureDataUtility::CreateTextureData(testTexture);
    GenerateTestResults();
    logInfo("Compression test completed:\n{0}", testResults);
}

void Plastrel_TextureDataCompressionTest::GenerateTestResults() {
    // Set first, so that the early return leaves this message as the result.
    testResults = "Invalid compressed data!";
    if (!isUsable(compressedData)) return;
    testResults = "=== Texture Compression Test Results ===\n\nBasic Info:\n" + compressedData->GetInfo() +
                  "\n\nMemory Usage:\n" + compressedData->GetMemoryInfo() + "\n\nCompression Stats:\n" +
                  compressedData->GetCompressionStats().ToString() + "\n\nMost Frequent Colors:\n";
    int rank = 0;
    for (const FrequentColor& one : compressedData->GetMostFrequentColors(3))
        testResults +=
            format("{0}. {1} - {2} pixels ({3:F1}%)\n", ++rank, ColorToString(one.color), one.count, one.percentage);
    // TestImageQuality needs both compressedData and the source texture, so it comes after the
    // check for usable data.
    testResults += std::string("\nQuality Test:\n") +
                   (TestImageQuality() ? "✓ Image quality preserved" : "✗ Image quality degraded");
}

bool Plastrel_TextureDataCompressionTest::ColorsEqual(const Color& a, const Color& b, float tolerance) {
    auto near = [&](float x, float y) { return std::abs(x - y) < tolerance; };
    return near(a.r, b.r) && near(a.g, b.g) && near(a.b, b.b) && near(a.a, b.a);
}

// Rebuilds a texture from the compressed data and compares it with the source at up to 100 random
// positions. It is a sample, not a proof: positions may repeat, and in a picture of 1,000,000
// pixels at most 0.01 % are looked at. Pictures with different pixel counts fail at once, which
// also keeps the shared index valid for both lists.
bool Plastrel_TextureDataCompressionTest::TestImageQuality() {
    auto again = compressedData ? compressedData->CreateTexture() : nullptr;
    if (!again || !testTexture) return false;
    std::vector<Color> before = testTexture->pixels(), after = again->pixels();
    if (before.size() != after.size()) return false;
    for (size_t n = 0; n < std::min<size_t>(100, before.size()); ++n)
        if (size_t i = size_t(chance().range(0, int(before.size()))); !ColorsEqual(before[i], after[i])) return false;
    return true;
}

void Plastrel_TextureDataCompressionTest::CreatePaletteTexture() {
    if (!isUsable(compressedData)) return logError("No valid compressed data available!");
    auto palette = compressedData->CreatePaletteTexture(256, 16);
    if (!palette) return;
    logInfo("Created palette texture with {0} unique colors", compressedData->uniqueColors.size());
    // Works on a copy of the name, so the stored one keeps its separators. A name such as
    // "faces/red" becomes "palette_faces_red.png"; with the slash left in, the path would point
    // into a subfolder.
    std::string name = compressedData->originalTextureName;
    for (char& c : name)
        if (c == '/' || c == '\\') c = '_';
    auto path = world().dataFolder / ("palette_" + name + ".png");
    files::write(path, palette->toPng());
    logInfo("Palette saved to: {0}", path.string());
}

void Plastrel_TextureDataCompressionTest::onGui() {
    if (!showGUI) return;
    OnScreen::Column panel(world().part<OnScreen>(), guiRect);
    panel.label("Texture Data Compression Test");
    // The run finishes before the next test, so data from a first run already shows its statistics
    // in this same pass.
    if (panel.button("Run Compression Test")) RunCompressionTest();
    if (compressedData) {
        if (panel.button("Create Palette Texture")) CreatePaletteTexture();
        panel.space(10);
        CompressionStats stats = compressedData->GetCompressionStats();
        panel.label(format("Unique Colors: {0}", stats.uniqueColorCount));
        panel.label(format("Compression: {0:F1}%", stats.compressionRatio));
        // The conversion to float comes before the division to keep the fraction: 1536 bytes give
        // 1.5 KB, where integer division would give 1.
        panel.label(format("Memory Saved: {0:F1} KB", float(stats.memoryReduction) / 1024));
    }
    panel.space(10);
    if (testResults.empty()) return;
    panel.label("Results:");
    panel.label(testResults);
}

// Holds two sources of compressed data: one made at run time and one assigned as an asset. The
// actions that need data get it through currentOrError, so they agree on which source is used.
class Plastrel_TextureDataExample : public Component {
public:
    Keep<Texture> sourceTexture;
    Data textureDataAsset;
    Ref<MeshRenderer> targetRenderer;
    bool autoCreateOnStart = false, showGUI = true;
    Keep<Material> previewMaterial;
    Data runtimeTextureData;

    void CreateTextureDataFromSource();
    void LoadTextureDataFromAsset();
    void ApplyToTargetRenderer();
    Color SamplePixelAtUV(float u, float v);
    void CreateHeightMask(float threshold = 0.5f);
    void BatchProcessExample();
    void onStart() override {
        if (autoCreateOnStart && sourceTexture) CreateTextureDataFromSource();
    }
    void onGui() override;

private:
    // Run-time data wins whenever it is present, even if it is not valid; the asset is used only
    // while there is none.
    Data current() const { return runtimeTextureData ? runtimeTextureData : textureDataAsset; }
    // Logs the error itself, so callers only need to stop on null.
    Data currentOrError() const {
        if (isUsable(current())) return current();
        logError("No valid texture data available!");
        return nullptr;
    }
};

void Plastrel_TextureDataExample::CreateTextureDataFromSource() {
    if (!sourceTexture) return logError("Source texture is not assigned!");
    if (!sourceTexture->isReadable)
        return logError("Source texture must be readable! Please make its pixels readable.");
    runtimeTextureData = Plastrel_TextureDataUtility::CreateTextureData(sourceTexture);
    logInfo("Created texture data: {0}", runtimeTextureData->GetInfo());
}

// Checks the assigned asset and logs its details without changing a field. The asset takes effect
// through current(), as long as no run-time data has been created.
void Plastrel_TextureDataExample::LoadTextureDataFromAsset() {
    if (!textureDataAsset) return logError("Texture data asset is not assigned!");
    if (!textureDataAsset->IsDataValid()) return logError("Texture data asset contains invalid data!");
    logInfo("Loaded texture data: {0}", textureDataAsset->GetInfo());
}

void Plastrel_TextureDataExample::ApplyToTargetRenderer() {
    Data data = currentOrError();
    if (!data) return;
    if (!targetRenderer) return logError("Target renderer is not assigned!");
    // A copy is assigned, so that setting the main texture below does not alter the preview
    // material itself. Without a preview material, the texture goes to the material that the
    // renderer already has.
    if (previewMaterial) targetRenderer->setSharedMaterial(previewMaterial->copy());
    if (Material* material = targetRenderer->material()) material->setMainTexture(data->CreateTexture());
    logInfo("Texture data applied to target renderer!");
}

Color Plastrel_TextureDataExample::SamplePixelAtUV(float u, float v) {
    Data data = currentOrError();
    // Opaque magenta marks missing data, and so differs from the transparent black that stands for
    // positions outside a picture.
    return data ? data->GetPixelBilinear(u, v) : Color{1, 0, 1, 1};
}

// The mask is not stored in runtimeTextureData, so a second call starts again from the same source
// and not from the previous mask. Without a target renderer the mask is only logged.
void Plastrel_TextureDataExample::CreateHeightMask(float threshold) {
    Data data = currentOrError();
    auto mask = data ? Plastrel_TextureDataUtility::ExtractFromHeightMap(data, threshold) : nullptr;
    if (!mask) return;
    logInfo("Created height mask with threshold {0}: {1}", threshold, mask->GetInfo());
    if (Material* material = targetRenderer ? targetRenderer->material() : nullptr)
        material->setMainTexture(mask->CreateTexture());
}

void Plastrel_TextureDataExample::BatchProcessExample() {
    if (!sourceTexture) return logError("Source texture is not assigned!");
    auto made = Plastrel_TextureDataUtility::CreateTextureDataBatch({sourceTexture});
    logInfo("Batch processed {0} textures", made.size());
    for (auto& one : made) logInfo("- {0}", one->GetInfo());
}

void Plastrel_TextureDataExample::onGui() {
    if (!showGUI) return;
    OnScreen::Column panel(world().part<OnScreen>(), {10, 10, 300, 400});
    panel.label("Texture Data Example");
    if (panel.button("Create from Source")) CreateTextureDataFromSource();
    if (panel.button("Load from Asset")) LoadTextureDataFromAsset();
    if (panel.button("Apply to Renderer")) ApplyToTargetRenderer();
    if (panel.button("Create Height Mask (0.5)")) CreateHeightMask(0.5f);
    if (panel.button("Batch Process")) BatchProcessExample();
    panel.space(10);
    // Tested after the buttons, so data created by a click in this pass is already described
    // below.
    if (!isUsable(current())) return panel.label("No valid texture data");
    panel.label("Current Data Info:");
    panel.label(current()->GetInfo());
}
}

DESCRIBE(Plastrel_TextureDataCompressionTest, Component) {
    FIELDS(testTexture, runTestOnStart, showGUI, guiRect, compressedData, testResults);
    METHODS(RunCompressionTest, GenerateTestResults, TestImageQuality);
    // Default arguments are not part of a function pointer's type, so the value is given again
    // here and must match the one in the class. The same holds for CreateHeightMask below.
    method<&Self::ColorsEqual>("ColorsEqual").defaults(0.001f);
    METHODS(ColorToString, CreatePaletteTexture);
}
DESCRIBE(Plastrel_TextureDataExample, Component) {
    FIELDS(sourceTexture, textureDataAsset, targetRenderer, autoCreateOnStart, showGUI, previewMaterial,
           runtimeTextureData);
    METHODS(CreateTextureDataFromSource, LoadTextureDataFromAsset, ApplyToTargetRenderer, SamplePixelAtUV);
    method<&Self::CreateHeightMask>("CreateHeightMask").defaults(0.5f);
    METHODS(BatchProcessExample);
}
