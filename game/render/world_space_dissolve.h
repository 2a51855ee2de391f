#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

class WorldSpaceDissolveRenderPass;

// Dissolves everything beyond a distance from a centre.
class WorldSpaceDissolveRenderFeature : public engine::RenderFeature {
public:
    struct PassSettings {
        bool enable = true;
        engine::Vector3 dissolveCenter{0};
        float dissolveDistance = 100; // metres
        float dissolveLerp = 10;      // width of the edge, in metres
        engine::Color backgroundColor{0, 0, 0, 1}, dissolveColor{0, 1, 1, 1};
        std::string passTag = "WorldSpaceDissolveRenderer";
        engine::PassPoint passEvent = engine::PassPoint::AfterTransparent;
        engine::Keep<engine::Shader> worldDissolveShader;
        engine::Keep<engine::Texture> noiseTexture2D;
        float noiseTilling = 0.05f, noiseIntensity = 20;
    };
    PassSettings settings;

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;

private:
    engine::Keep<WorldSpaceDissolveRenderPass> pass;
};

class WorldSpaceDissolveRenderPass : public engine::RenderPass {
public:
    // The pass that was created last.
    static inline engine::PerWorld<engine::Ref<WorldSpaceDissolveRenderPass>> instance;
    explicit WorldSpaceDissolveRenderPass(WorldSpaceDissolveRenderFeature& feature);
    WorldSpaceDissolveRenderFeature::PassSettings* settings() const { return feature ? &feature->settings : nullptr; }
    void draw(engine::PassContext& context) override;

private:
    engine::Ref<WorldSpaceDissolveRenderFeature> feature;
    engine::Keep<engine::Material> material;
};

// Controls the effect from a scene, and switches it on while the component is enabled.
class WorldSpaceDissolveController : public engine::Component {
public:
    engine::Vector3 dissolveCenter{0};
    float dissolveDistance = 100, dissolveLerp = 10;
    bool originDepthEnable = false; // the pipeline's previous setting for depth textures

    void applySettings(); // passes the current values to the effect; called for each frame

    void onEnable() override;
    void onDisable() override;

private:
    bool isOn = false;
};
