#pragma once

#include "engine/graphics/renderer.h"

// Draws a line around its object and everything below it while it is enabled: what a hand can take stands out. Each
// mesh gets a companion that draws a copy of it with two materials.
class Outline : public engine::Component {
public:
    enum class Mode { OutlineAll, OutlineVisible, OutlineHidden, OutlineAndSilhouette, SilhouetteOnly };

    bool needsUpdate = false; // all companions are made anew in the next frame
    bool debugStack = false;  // logs who switches it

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
    void DestroyOutlineRenderer(bool forceDestroy = false); // else they are only hidden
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
    struct Twin {
        engine::Ref<engine::SceneObject> object;
        engine::Ref<engine::Renderer> source, renderer;
        engine::Ref<engine::Mesh> sourceMesh;
        uint32_t sourceVersion = 0;
        engine::Vector3 scale{1};
        engine::Keep<engine::Mesh> mesh; // that of all outlines of its kind
        bool hasSource = true;           // a mesh may be outlined that nothing shows
    };
    void CreateOrUpdateOutlineRenderers();
    void showChanges();
    template <class Call> void eachMesh(const Call& call);
    void build(engine::SceneObject& shown, engine::Renderer* source, engine::Mesh* mesh);
    static void followShape(Twin& companion, bool edited);
    void logStack(const char* what);

    Mode outlineMode = Mode::OutlineAll;
    engine::Color outlineColor{1, 1, 1, 1};
    float outlineWidth = 2;
    int outlineRenderQueue = 3001; // of the fill; the mask comes one before
    engine::Keep<engine::Material> outlineMaskMaterial, outlineFillMaterial;
    std::vector<Twin> companions;
    bool outlineRenderersCreated = false;
};

// A copy of a mesh with one submesh, whose tangents say where each corner goes when it grows: the same way for all
// vertices of a place, so that hard edges do not tear. `scale` is the one it is shown with. All who ask alike share it.
engine::Keep<engine::Mesh> growingCopy(const engine::Mesh& source, const engine::Vector3& scale);
void growAhead(const engine::Mesh& source,
               const engine::Vector3& scale); // it takes milliseconds, and a hand may come soon
