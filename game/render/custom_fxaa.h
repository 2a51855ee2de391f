#pragma once

#include "engine/graphics/pipeline.h"
#include "engine/scene/world.h"

// Smooths stairs along edges, for pipelines without samples to spare.
class CustomFXAA : public engine::RenderFeature {
public:
    enum class FXAATime { None, Once, Twice };
    static inline engine::PerWorld<FXAATime> s_FXAATime; // for all cameras

    engine::Keep<engine::Shader> m_Shader;

    void create() override;
    void addPasses(engine::PassList& passes, engine::Camera& camera) override;
    void dispose() override;

private:
    engine::Keep<engine::Material> m_Material;
    engine::Keep<engine::RenderPass> m_Pass;
};
