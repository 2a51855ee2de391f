#pragma once

#include "engine/graphics/pipeline.h"

// Draws a range of the render queue with a single material, to show how often each pixel is drawn.
class OverDrawRenderPass : public engine::RenderPass {
public:
    OverDrawRenderPass(int queueFrom, int queueTo, bool backToFront, engine::Material* material);
    void draw(engine::PassContext& context) override;

private:
    engine::PassContext::Filter filter;
    engine::Keep<engine::Material> material;
};
class OverDrawRenderer : public engine::Counted {
public:
    OverDrawRenderer(engine::Material* overDrawQuad, engine::Material* overDrawTransparent);
    void Setup(engine::PassList& passes);

private:
    engine::Keep<OverDrawRenderPass> opaque, transparent;
};

// A camera with this renderer shows overdraw instead of the scene.
class OverDrawRendererData : public engine::CameraRenderer {
public:
    OverDrawRendererData() { drawsScene = false; }
    engine::Keep<engine::Material> overDrawQuad, overDrawTransparent;
    engine::Keep<OverDrawRenderer> Create() {
        return engine::make<OverDrawRenderer>(overDrawQuad.get(), overDrawTransparent.get());
    }
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;

private:
    engine::Keep<OverDrawRenderer> renderer;
};
