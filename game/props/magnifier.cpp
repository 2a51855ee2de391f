#include "game/props/magnifier.h"

using namespace engine;

namespace {
class OpaqueCopyPass : public RenderPass {
public:
    void draw(PassContext& context) override {
        static const std::string name = "_MagnifierOpaqueTexture";
        static const Property property(name);
        RenderTexture& copy = context.temporary(name);
        context.copyColorTo(copy);
        Shader::globals().setTexture(property, &copy);
    }
};
}

void MagnifierOpaqueTexture::create() { m_Pass = make<OpaqueCopyPass>(); }
void MagnifierOpaqueTexture::addPasses(PassList& passes, Camera&) {
    if (IsEnabled()) passes.add(*m_Pass);
}

void MagnifierController::onStart() {
    if (!xrCamera) xrCamera = Camera::main();
}
void MagnifierController::use(bool on) {
    if (std::exchange(isUsed, on) != on) *MagnifierOpaqueTexture::users = std::max(*MagnifierOpaqueTexture::users + (on ? 1 : -1), 0);
    if (magnifierMaterial) magnifierMaterial->setFloat("_EnableMagnifierOpaqueTexture", on);
}

// Each eye sees the lens elsewhere.
void MagnifierController::onBeforeRender() {
    if (!targetWorldPoint || !xrCamera || !magnifierMaterial) return;
    static const Property left("_CenterL"), right("_CenterR");
    auto tell = [&](const Property& property, Eye eye) {
        Vector4 seen = xrCamera->projectionMatrix() * xrCamera->eyeViewMatrix(eye) * Vector4(targetWorldPoint->position(), 1);
        if (seen.w > 0) magnifierMaterial->setVector(property, {seen.x / seen.w / 2 + 0.5f, seen.y / seen.w / 2 + 0.5f, 0, 0});
    };
    tell(left, Eye::Left);
    tell(right, Eye::Right);
}

DESCRIBE(MagnifierOpaqueTexture, RenderFeature) { property<&Self::IsEnabled, &Self::SetIsEnabled>("IsEnabled"); }
DESCRIBE(MagnifierController, Component) {
    field<&Self::targetWorldPoint>("targetWorldPoint");
    field<&Self::magnifierMaterial>("magnifierMaterial");
    field<&Self::xrCamera>("xrCamera");
    method<&Self::EnableMagnifierOpaqueTexture>("EnableMagnifierOpaqueTexture");
    method<&Self::DisableMagnifierOpaqueTexture>("DisableMagnifierOpaqueTexture");
}
