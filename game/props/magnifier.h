#pragma once

#include "engine/graphics/camera.h"
#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

// Gives lenses a picture of all that is solid, while anybody looks through one.
class MagnifierOpaqueTexture : public engine::RenderFeature {
public:
    static inline engine::PerWorld<int> users; // magnifiers that are in use
    static bool IsEnabled() { return *users > 0; }
    static void SetIsEnabled(bool enabled) { users = enabled ? std::max(*users, 1) : 0; }

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;

private:
    engine::Keep<engine::RenderPass> m_Pass;
};

// Tells the material of a lens where its middle is on the screen.
class MagnifierController : public engine::Component {
public:
    engine::Ref<engine::SceneObject> targetWorldPoint; // the lens's middle
    engine::Keep<engine::Material> magnifierMaterial;

    void EnableMagnifierOpaqueTexture() { use(true); }
    void DisableMagnifierOpaqueTexture() { use(false); }

    void onStart() override;
    void onBeforeRender() override;
    void onEnable() override { count(isUsed); }
    void onDisable() override { count(false); }

private:
    DESCRIBED;
    void use(bool on);
    void takeOwnLens();
    void count(bool counts);
    engine::Ref<engine::Camera> xrCamera;
    bool isUsed = false, isCounted = false; // whoever put it away looks through none
};
