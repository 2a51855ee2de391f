/*
 * Filters the image of cameras that draw to the screen, after transparent objects, by sending it
 * through a temporary texture and back. A setting shared by the cameras decides whether it is
 * filtered once, twice or not at all.
 */
#include "game/render/custom_fxaa.h"

using namespace engine;

namespace {
class CustomFXAARenderPass : public RenderPass {
public:
    explicit CustomFXAARenderPass(Material* material) : material(material) {
        point = PassPoint::AfterTransparent;
        readsColor = true;
    }

    void draw(PassContext& context) override {
        RenderTexture& copy = context.temporary("_TempRT");
        // The image is read from a copy while the target is written. Once copies it unchanged and
        // filters on the way back; Twice filters in both directions.
        if (*CustomFXAA::s_FXAATime == CustomFXAA::FXAATime::Once) context.copyColorTo(copy);
        else context.drawing->blit(context.colorTarget, &copy, material);
        context.drawing->blit(&copy, context.colorTarget, material);
    }

    Keep<Material> material;
};
}

void CustomFXAA::create() {
    // Without a shader the material stays null, and `addPasses` then leaves the pass out.
    if (m_Shader) material = make<Material>(m_Shader.get());
    pass = make<CustomFXAARenderPass>(material.get());
}

void CustomFXAA::addPasses(PassList& passes, Camera& camera) {
    bool drawsToScreen = !camera.target; // mirrors and previews draw into textures
    if (drawsToScreen && material && *s_FXAATime != FXAATime::None) passes.add(*pass);
}

void CustomFXAA::dispose() { material = nullptr, pass = nullptr; }

DESCRIBE_ENUM(CustomFXAA::FXAATime, None, Once, Twice);
DESCRIBE(CustomFXAA, RenderFeature) { FIELDS(m_Shader, s_FXAATime); }
