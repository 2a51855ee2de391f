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
        if (*CustomFXAA::s_FXAATime == CustomFXAA::FXAATime::Once) context.copyColorTo(copy);
        else context.drawing->blit(context.colorTarget, &copy, material);
        context.drawing->blit(&copy, context.colorTarget, material);
    }
    Keep<Material> material;
};
}

void CustomFXAA::create() {
    if (m_Shader) m_Material = make<Material>(m_Shader.get());
    m_Pass = make<CustomFXAARenderPass>(m_Material.get());
}
void CustomFXAA::addPasses(PassList& passes, Camera& camera) {
    bool isOfGame = !camera.target; // not of a mirror or a preview
    if (isOfGame && m_Material && *s_FXAATime != FXAATime::None) passes.add(*m_Pass);
}
void CustomFXAA::dispose() { m_Material = nullptr, m_Pass = nullptr; }

DESCRIBE_ENUM(CustomFXAA::FXAATime, None, Once, Twice);
DESCRIBE(CustomFXAA, RenderFeature) {
    field<&Self::m_Shader>("m_Shader");
    field<&Self::s_FXAATime>("s_FXAATime");
}
