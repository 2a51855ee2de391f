/*
 * Goes through the renderers below an object and puts a copy of one invisible material in the
 * place of each material that a condition chooses. The two public methods differ just in that
 * condition: an enabled keyword or a certain shader.
 */
#include "game/render/switch_material_invisible.h"

#include "engine/graphics/companion.h"

using namespace engine;

template <class Condition> static void replaceWhere(SceneObject& object, const Condition& isChosen) {
    // A reference, so that the material created at the first call is kept for later calls in the
    // same world.
    Keep<Material>& invisible = *SwitchMaterialInvisible::inVisibleMaterial;
    if (!invisible) invisible = Material::of(SwitchMaterialInvisible::invisibleShaderPath);
    for (Renderer* renderer : object.allInChildren<Renderer>()) {
        if (isCompanion(*renderer)) continue; // an outline has no materials of its own
        auto materials = renderer->materials();
        for (auto& material : materials)
            if (material && isChosen(*material)) material = invisible->copy();
        // The replacements were made in a local list and reach the renderer through this call.
        renderer->setMaterials(std::move(materials));
    }
}

void SwitchMaterialInvisible::MakeRendererInVisible(SceneObject& object, const std::string& keyword) {
    replaceWhere(object, [&](Material& material) { return material.isKeywordOn(keyword); });
}
void SwitchMaterialInvisible::MakeRendererInVisible(SceneObject& object, Shader& shader) {
    replaceWhere(object, [&](Material& material) { return material.shader() == &shader; });
}
