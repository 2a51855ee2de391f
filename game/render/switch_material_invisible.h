#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/world.h"

// Hides parts of an object: chosen materials give way to one that shows nothing.
struct SwitchMaterialInvisible {
    static constexpr const char* invisibleShaderPath = "Pipeline/Effect/inVisible";
    static inline engine::PerWorld<engine::Keep<engine::Material>> inVisibleMaterial;

    static void MakeRendererInVisible(engine::SceneObject& object,
                                      const std::string& keyword); // those with the keyword on
    static void MakeRendererInVisible(engine::SceneObject& object, engine::Shader& shader);
};
