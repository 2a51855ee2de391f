/*
 * Gathers the materials below a target once at the start, then drives their dissolve height from
 * the world clock every frame and switches the effect off when disabled. The second component
 * makes a single call when enabled and keeps no state.
 */
#include "engine/graphics/companion.h"
#include "engine/scene/world.h"
#include "game/render/switch_material_invisible.h"

using namespace engine;

// Demonstrates the dissolve effect: dissolves an object from top to bottom, again and again.
class DissolveExample : public Component {
public:
    Ref<SceneObject> target; // null: the component's own object
    float fadetime = 3;      // seconds
    float highest = 2, lowest = 0;

    void onStart() override {
        if (!target) target = object();
        for (Renderer* renderer : target->allInChildren<Renderer>())
            if (!isCompanion(*renderer))
                for (auto& material : renderer->materials())
                    if (material) materials.push_back(material);
    }

    void onFrame() override {
        // The remainder restarts the sweep every fadetime seconds. At clock time 7.5 with a
        // fadetime of 3 it is 1.5, so progress is 0.5 and the height lies midway between 2 and 0,
        // at 1. A fadetime of zero or less avoids the division and holds the end state.
        float progress = fadetime > 0 ? float(std::fmod(world().clock.time, fadetime) / fadetime) : 1;
        for (auto& material : materials) {
            material->setFloat("_UseDissolve", 1);
            material->setKeyword("_USEDISSOLVE_ON", true);
            material->setFloat("_DissolveHeight", lerp(highest, lowest, progress));
            material->setFloat("_DissolveVertexColorIncrement", progress);
        }
    }

    void onDisable() override {
        for (auto& material : materials) {
            material->setFloat("_UseDissolve", 0);
            material->setKeyword("_USEDISSOLVE_ON", false);
        }
    }

private:
    std::vector<Keep<Material>> materials;
};

// Demonstrates SwitchMaterialInvisible: hides the skin of its object.
class TestwitchMaterialInvisible : public Component {
public:
    void onEnable() override { SwitchMaterialInvisible::MakeRendererInVisible(object(), "_SKIN"); }
};

DESCRIBE(DissolveExample, Component) { FIELDS(target, fadetime, highest, lowest); }

DESCRIBE(TestwitchMaterialInvisible, Component) {}
