#pragma once

#include "engine/graphics/renderer.h"

// Draws an outline around its object and all children while it is enabled, for example around an item within reach.
// Each mesh gets a companion that draws a copy of it with two materials.
class Outline : public engine::Component {
public:
    enum class Mode { OutlineAll, OutlineVisible, OutlineHidden, OutlineAndSilhouette, SilhouetteOnly };

    bool needsUpdate = false; // rebuilds all companions in the next frame
    bool debugStack = false;  // logs the call stack when the outline is switched on or off

    Mode OutlineMode() const { return outlineMode; }
    void OutlineMode(Mode mode) { outlineMode = mode, needsUpdate = true; }
    const engine::Color& OutlineColor() const { return outlineColor; }
    void OutlineColor(const engine::Color& color) { outlineColor = color, needsUpdate = true; }
    float OutlineWidth() const { return outlineWidth; } // pixels
    void OutlineWidth(float width) { outlineWidth = width, needsUpdate = true; }
    int OutlineRenderQueue() const { return outlineRenderQueue; }
    void OutlineRenderQueue(int queue) { outlineRenderQueue = queue, UpdateRenderQueue(); }
    bool NeedsUpdate() const { return needsUpdate; }
    void NeedsUpdate(bool needed) { needsUpdate = needed; }

    void CreateOutlineRenderer() { CreateOrUpdateOutlineRenderers(); }
    void DestroyOutlineRenderer(bool forceDestroy = false); // false: only hides them
    void InitOutlineMaterials();
    void UpdateRenderQueue();
    void UpdateMaterialProperties();
    void UpdateOutlineProperties();
    void SetOutlineProperties(engine::Renderer* renderer);

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;
    void onBeforeRender() override;
    void onDisable() override;
    void onDestroy() override;

private:
    DESCRIBED;
    struct OutlineMesh {
        engine::Ref<engine::SceneObject> object;
        engine::Ref<engine::Renderer> source, renderer;
        engine::Ref<engine::Mesh> sourceMesh;
        uint32_t sourceVersion = 0;
        engine::Vector3 scale{1};
        engine::Keep<engine::Mesh> mesh; // shared by all outlines of the same mesh and scale
        bool hasSource = true;           // false for a mesh without a renderer
    };
    void CreateOrUpdateOutlineRenderers();
    void applyProperties();
    template <class Call> void eachMesh(const Call& call);
    void build(engine::SceneObject& shown, engine::Renderer* source, engine::Mesh* mesh);
    static void followShape(OutlineMesh& companion, bool includeEdits);
    void logStack(const char* what);

    Mode outlineMode = Mode::OutlineAll;
    engine::Color outlineColor{1, 1, 1, 1};
    float outlineWidth = 2;
    int outlineRenderQueue = 3001; // of the fill material; the mask's queue is lower by one
    engine::Keep<engine::Material> outlineMaskMaterial, outlineFillMaterial;
    std::vector<OutlineMesh> companions;
    bool outlineRenderersCreated = false;
};

// Returns a copy of a mesh for its outline. It has one submesh, and its tangents hold the direction in which the shader
// moves each vertex outwards. Vertices at the same position get the same direction, so that hard edges do not tear.
// `scale` is the copy's world scale. Calls with the same mesh and scale share the copy.
engine::Keep<engine::Mesh> outlineMeshOf(const engine::Mesh& source, const engine::Vector3& scale);
// Prepares outlineMeshOf on another thread, because it takes milliseconds.
void prepareOutlineMesh(const engine::Mesh& source, const engine::Vector3& scale);
