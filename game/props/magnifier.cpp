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

void MagnifierOpaqueTexture::create() { copyPass = make<OpaqueCopyPass>(); }
void MagnifierOpaqueTexture::addPasses(PassList& passes, Camera&) {
    if (IsEnabled()) passes.add(*copyPass);
}

void MagnifierController::onStart() {
    if (!xrCamera) xrCamera = Camera::main();
    copyMaterial();
}

// Gives the lens its own copy of the material. Magnifiers share one, but each has its own position on the screen.
void MagnifierController::copyMaterial() {
    Keep<Material> shared = magnifierMaterial;
    if (!shared) return;
    for (Renderer* part : object().allInChildren<Renderer>(true))
        for (int slot = 0; slot < int(part->sharedMaterials().size()); ++slot) {
            if (part->sharedMaterial(slot) != shared) continue;
            if (magnifierMaterial == shared) magnifierMaterial = part->material(slot);
            else part->setSharedMaterial(magnifierMaterial, slot);
        }
    if (magnifierMaterial != shared) magnifierMaterial->setFloat("_EnableMagnifierOpaqueTexture", isUsed);
}

void MagnifierController::setUsed(bool on) {
    isUsed = on;
    if (!on) releaseTexture();
    else if (isActive()) MagnifierOpaqueTexture::SetIsEnabled(true);
    if (magnifierMaterial) magnifierMaterial->setFloat("_EnableMagnifierOpaqueTexture", on);
}

void MagnifierController::onEnable() {
    if (isUsed) MagnifierOpaqueTexture::SetIsEnabled(true);
}

void MagnifierController::onDisable() {
    if (isUsed) releaseTexture();
}

// Disables the texture unless another magnifier uses it.
void MagnifierController::releaseTexture() {
    bool isNeeded = false;
    world().each<MagnifierController>(
        [&](const MagnifierController& other) { isNeeded |= &other != this && other.isUsed && other.isActive(); });
    MagnifierOpaqueTexture::SetIsEnabled(isNeeded);
}

// Both eyes enlarge around the same direction, from the middle of the head to the lens. If each used its own direction,
// they would have to turn apart to look at a distant object.
void MagnifierController::onBeforeRender() {
    if (!targetWorldPoint || !xrCamera || !magnifierMaterial) return;
    static const Property left("_CenterL"), right("_CenterR");
    Vector3 direction = targetWorldPoint->position() - xrCamera->object().position();
    auto setCentre = [&](const Property& property, Eye eye) {
        Vector4 seen = xrCamera->eyeProjectionMatrix(eye) * xrCamera->eyeViewMatrix(eye) *
                       Vector4(xrCamera->eyePose(eye).position + direction, 1);
        if (seen.w > 0)
            magnifierMaterial->setVector(property, {seen.x / seen.w / 2 + 0.5f, seen.y / seen.w / 2 + 0.5f, 0, 0});
    };
    setCentre(left, Eye::Left);
    setCentre(right, Eye::Right);
}

DESCRIBE(MagnifierOpaqueTexture, RenderFeature) { property<&Self::IsEnabled, &Self::SetIsEnabled>("IsEnabled"); }
DESCRIBE(MagnifierController, Component) {
    FIELDS(targetWorldPoint, magnifierMaterial, xrCamera);
    METHODS(EnableMagnifierOpaqueTexture, DisableMagnifierOpaqueTexture);
}
