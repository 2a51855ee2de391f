#pragma once

#include "engine/graphics/camera.h"
#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

// Provides magnifiers with a picture of all opaque objects, while at least one magnifier is in use.
class MagnifierOpaqueTexture : public engine::RenderFeature {
public:
    static bool IsEnabled() { return *isEnabled; }
    static void SetIsEnabled(bool enabled) { isEnabled = enabled; }

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;

private:
    static inline engine::PerWorld<bool> isEnabled;
    engine::Keep<engine::RenderPass> copyPass;
};

// Passes the screen position of a lens's centre to the lens's material.
class MagnifierController : public engine::Component {
public:
    engine::Ref<engine::SceneObject> targetWorldPoint; // centre of the lens
    engine::Keep<engine::Material> magnifierMaterial;

    void EnableMagnifierOpaqueTexture() { setUsed(true); }
    void DisableMagnifierOpaqueTexture() { setUsed(false); }

    void onStart() override;
    void onBeforeRender() override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    void setUsed(bool on);
    void copyMaterial();
    void releaseTexture();
    engine::Ref<engine::Camera> xrCamera;
    bool isUsed = false;
};
