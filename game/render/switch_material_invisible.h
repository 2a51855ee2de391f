#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/world.h"

// Hides parts of an object by replacing some materials with an invisible one.
struct SwitchMaterialInvisible {
    static constexpr const char* invisibleShaderPath = "Pipeline/Effect/inVisible";
    static inline engine::PerWorld<engine::Keep<engine::Material>> inVisibleMaterial;

    // Replaces materials that have the keyword enabled.
    static void MakeRendererInVisible(engine::SceneObject& object, const std::string& keyword);
    // Replaces materials that have the shader.
    static void MakeRendererInVisible(engine::SceneObject& object, engine::Shader& shader);
};
