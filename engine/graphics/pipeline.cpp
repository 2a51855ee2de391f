#include "engine/graphics/pipeline.h"

#include "engine/content/content.h"
#include "engine/scene/world.h"

namespace engine {

CameraRenderer& PipelineAsset::renderer(int index) {
    constexpr const char* usual = "settings/renderer";
    if (renderers.empty())
        renderers.push_back(content().has(usual) ? content().load<CameraRenderer>(usual) : make<CameraRenderer>());
    if (index < 0 || size_t(index) >= renderers.size())
        index = std::clamp(defaultRenderer, 0, int(renderers.size()) - 1);
    if (!renderers[size_t(index)]) renderers[size_t(index)] = make<CameraRenderer>();
    return *renderers[size_t(index)];
}

static PerWorld<Keep<Quality>> quality;
static Keep<Quality> defaultLevels() {
    auto made = make<Quality>();
    auto add = [&](const char* name, float scale, int samples, int shadowMap) {
        auto pipeline = make<PipelineAsset>();
        pipeline->name = name;
        pipeline->renderScale = scale, pipeline->msaaSamples = samples, pipeline->shadowMapSize = shadowMap;
        pipeline->ambientOcclusion = pipeline->fineShadows = samples > 2;
        made->levels.push_back({name, pipeline});
    };
    add("High", 1, 8, 2048);
    add("Medium", 1, 4, 1536);
    add("Low", 0.6f, 2, 1024); // less than 0.7, to which the game may reduce the resolution of "Medium"
    made->defaultPipeline = made->levels[size_t(made->level())].pipeline;
    return made;
}

Quality& Quality::current() {
    if (!*quality) *quality = defaultLevels();
    return **quality;
}

void Quality::setLevel(int index, bool) {
    if (index < 0 || size_t(index) >= levels.size()) throw Error("there is no quality level {0}", index);
    chosen = index;
}

PipelineAsset& Quality::pipeline() {
    if (size_t(chosen) < levels.size() && levels[size_t(chosen)].pipeline) return *levels[size_t(chosen)].pipeline;
    if (!defaultPipeline) defaultPipeline = make<PipelineAsset>();
    return *defaultPipeline;
}

static PerWorld<Vector2> bufferScale{Vector2(1)};
void ScalableBuffers::resize(float width, float height) {
    *bufferScale = {clamp(width, 0.5f, 1), clamp(height, 0.5f, 1)};
}
Vector2 ScalableBuffers::factor() { return *bufferScale; }

}

using namespace engine;
static std::vector<std::string> levelNames(Quality& q) {
    std::vector<std::string> names;
    for (auto& level : q.levels) names.push_back(level.name);
    return names;
}
DESCRIBE_ENUM(engine::PassPoint, BeforeAll, AfterShadows, BeforeOpaque, AfterOpaque, AfterSky, BeforeTransparent,
              AfterTransparent, BeforePostProcessing, AfterPostProcessing, AfterAll);
DESCRIBE(engine::RenderFeature, engine::Asset) { field<&Self::isActive>("isActive"); }
DESCRIBE(engine::CameraRenderer, engine::Asset) { FIELDS(features, drawsScene, override); }
DESCRIBE(engine::PipelineAsset, engine::Asset) {
    FIELDS(renderScale);
    field<&Self::msaaSamples>("msaaSampleCount");
    field<&Self::hdr>("supportsHDR");
    field<&Self::depthTexture>("supportsCameraDepthTexture");
    field<&Self::opaqueTexture>("supportsCameraOpaqueTexture");
    field<&Self::dynamicBatching>("supportsDynamicBatching");
    field<&Self::batcher>("useBatcher");
    field<&Self::shadows>("supportsMainLightShadows");
    field<&Self::softShadows>("supportsSoftShadows");
    field<&Self::shadowMapSize>("mainLightShadowmapResolution");
    FIELDS(shadowDistance, fineShadows, ambientOcclusion);
    field<&Self::lightsPerPixel>("maxAdditionalLightsCount");
    FIELDS(renderers, defaultRenderer);
}
DESCRIBE(engine::QualityLevel, engine::Record) { FIELDS(name, pipeline); }
static void chooseLevel(Quality& q, int index) { q.setLevel(index); }
DESCRIBE(engine::Quality, engine::Asset) {
    FIELDS(levels, defaultPipeline, antiAliasing, targetFrameRate, debugPanel);
    PROPERTIES(level, pipeline, current);
    extension<levelNames>("GetNames");
    extension<chooseLevel>("SetLevel");
    method<&Self::setLevel>("SetLevel");
}
DESCRIBE(engine::ScalableBuffers, engine::Record) {
    method<&Self::resize>("ResizeBuffers");
    PROPERTIES(factor);
}
