#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

// Fast approximate anti-aliasing as a post-processing pass, for pipelines without multisampling.
class CustomFXAA : public engine::RenderFeature {
public:
    enum class FXAATime { None, Once, Twice };
    static inline engine::PerWorld<FXAATime> s_FXAATime; // for all cameras

    engine::Keep<engine::Shader> m_Shader;

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;
    void dispose() override;

private:
    engine::Keep<engine::Material> material;
    engine::Keep<engine::RenderPass> pass;
};
