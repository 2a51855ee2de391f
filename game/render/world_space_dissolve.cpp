/*
 * Draws a screen-wide dissolve and feeds it from components in the scene. The feature first lets
 * active controllers copy their centre, distance and edge width into its settings, then queues the
 * pass, which loads the settings into a material and blits the image through it. Controllers reach
 * the settings through the pass that registered itself last, so they change nothing until one
 * exists.
 */
#include "game/render/world_space_dissolve.h"

using namespace engine;

void WorldSpaceDissolveRenderFeature::create() { pass = make<WorldSpaceDissolveRenderPass>(*this); }

void WorldSpaceDissolveRenderFeature::addPasses(PassList& passes, Camera& camera) {
    camera.world().each<WorldSpaceDissolveController>([](auto& controller) {
        // This runs before the test of `enable` below, because a controller's first successful
        // call sets that flag and the pass can then be queued in the same frame. If several
        // controllers are active, the last one visited wins.
        if (controller.isActive()) controller.applySettings();
    });
    if (!settings.enable || !settings.worldDissolveShader) return;
    pass->point = settings.passEvent;
    passes.add(*pass);
}

WorldSpaceDissolveRenderPass::WorldSpaceDissolveRenderPass(WorldSpaceDissolveRenderFeature& feature)
    : feature(feature) {
    instance = Ref<WorldSpaceDissolveRenderPass>(this);
    readsDepth = true;
}

void WorldSpaceDissolveRenderPass::draw(PassContext& context) {
    if (!feature || !feature->settings.enable || !feature->settings.worldDissolveShader) return;
    const auto& from = feature->settings;
    // A changed shader needs a new material. It starts out complete, because each draw sets all
    // the properties again.
    if (!material || material->shader() != from.worldDissolveShader)
        material = make<Material>(from.worldDissolveShader.get());
    static const Property center("_DissolveCenter"), distance("_DissolveDistance"), lerp("_DissolveLerp"),
        background("_BackgroundColor"), color("_DissolveColor"), noise("_NoiseTex"), tiling("_NoiseTilling"),
        intensity("_NoiseIntensity"), toWorld("_ScreenToWorld"), toScreen("_WorldToScreen");
    material->setVector(center, Vector4(from.dissolveCenter, 0));
    material->setFloat(distance, from.dissolveDistance);
    material->setFloat(lerp, from.dissolveLerp);
    material->setColor(background, from.backgroundColor);
    material->setColor(color, from.dissolveColor);
    material->setTexture(noise, from.noiseTexture2D);
    material->setFloat(tiling, from.noiseTilling);
    material->setFloat(intensity, from.noiseIntensity);
    material->setMatrix(toScreen, context.projection * context.view);
    material->setMatrix(toWorld, glm::inverse(context.projection * context.view));
    // The blit reads the image and writes to the same target, so it has to read from a copy.
    RenderTexture& copy = context.temporary("_TempRT");
    context.copyColorTo(copy);
    context.drawing->blit(&copy, context.colorTarget, material);
    if (int wall = material->shader()->pass("Wall"); wall >= 0)
        context.drawing->blit(nullptr, context.colorTarget, material, wall);
}

static WorldSpaceDissolveRenderFeature::PassSettings* passSettings() {
    auto& pass = *WorldSpaceDissolveRenderPass::instance;
    return pass ? pass->settings() : nullptr;
}

void WorldSpaceDissolveController::onEnable() {
    if (PipelineAsset* pipeline = Quality::current().defaultPipeline)
        originDepthEnable = std::exchange(pipeline->depthTexture, true);
    // Makes the next `applySettings` that finds a pass set `enable` once. Later calls leave the
    // flag alone, so the effect can be switched off elsewhere while the controller stays enabled.
    isOn = false;
    applySettings();
}

void WorldSpaceDissolveController::applySettings() {
    auto* settings = passSettings();
    if (!settings) return; // the pass is created for the first frame
    if (!std::exchange(isOn, true)) settings->enable = true;
    settings->dissolveCenter = dissolveCenter;
    settings->dissolveDistance = dissolveDistance;
    settings->dissolveLerp = dissolveLerp;
}

void WorldSpaceDissolveController::onDisable() {
    WorldSpaceDissolveController* other = nullptr; // for example the next scene's controller
    world().each<WorldSpaceDissolveController>([&](auto& one) {
        if (&one != this && one.isActive()) other = &one;
    });
    if (other) {
        // Example: depth textures were off, so A stored false, and B, enabled later, stored true.
        // If A goes first, B gets true && false = false, and B's own `onDisable` turns them off
        // again.
        other->originDepthEnable = other->originDepthEnable && originDepthEnable;
        return;
    }
    if (PipelineAsset* pipeline = Quality::current().defaultPipeline) pipeline->depthTexture = originDepthEnable;
    if (auto* settings = passSettings()) settings->enable = false;
}

DESCRIBE(WorldSpaceDissolveRenderFeature::PassSettings, Record) {
    FIELDS(enable, dissolveCenter, dissolveDistance, dissolveLerp, backgroundColor, dissolveColor, passTag, passEvent,
           worldDissolveShader, noiseTexture2D, noiseTilling, noiseIntensity);
}

DESCRIBE(WorldSpaceDissolveRenderFeature, RenderFeature) { field<&Self::settings>("settings"); }
DESCRIBE(WorldSpaceDissolveController, Component) {
    FIELDS(dissolveCenter, dissolveDistance, dissolveLerp);
    readOnly<&Self::originDepthEnable>("originDepthEnable");
}
