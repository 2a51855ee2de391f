/*
 * Replaces the camera's normal picture with two passes that draw with one material each: render
 * queues 0 to 2500, then 2501 to 5000 from back to front.
 */
#include "game/render/over_draw_renderer.h"

using namespace engine;

OverDrawRenderPass::OverDrawRenderPass(int queueFrom, int queueTo, bool backToFront, Material* material)
    : material(material) {
    filter.queueFrom = queueFrom, filter.queueTo = queueTo;
    filter.backToFront = backToFront;
}

void OverDrawRenderPass::draw(PassContext& context) {
    filter.material = material;
    if (material) context.drawRenderers(filter);
}

OverDrawRenderer::OverDrawRenderer(Material* overDrawQuad, Material* overDrawTransparent)
    : opaque(make<OverDrawRenderPass>(0, 2500, false, overDrawQuad)),
      transparent(make<OverDrawRenderPass>(2501, 5000, true, overDrawTransparent)) {}
void OverDrawRenderer::Setup(PassList& passes) {
    passes.add(*opaque);
    passes.add(*transparent);
}

void OverDrawRendererData::addPasses(PassList& passes, Camera&) {
    // Made once and then kept, so materials assigned after the first call do not reach the passes.
    if (!renderer) renderer = Create();
    renderer->Setup(passes);
}

DESCRIBE(OverDrawRendererData, CameraRenderer) { FIELDS(overDrawQuad, overDrawTransparent); }
