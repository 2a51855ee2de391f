#pragma once

#include "engine/graphics/camera.h"
#include "engine/graphics/drawing.h"
#include "engine/graphics/renderer.h"

namespace engine {

// One mesh to draw. Sources add their items again for each camera.
struct DrawItem {
    Mesh* mesh = nullptr;
    Material* material = nullptr; // null: the standard material
    int submesh = 0;
    Matrix matrix{1};                         // mesh to world
    const PropertyBlock* block = nullptr;     // overrides the material's values; must live until the frame is drawn
    const PropertyBlock* slotBlock = nullptr; // overrides the values of the material and of `block`
    Renderer* renderer = nullptr;
    int queue = -1;       // -1: the material's
    int sortingOrder = 0; // within a transparent queue
    // Metres from the camera; -1: measured to the bounding box, or to the mesh's origin if `keepsOrder`.
    float distance = -1;
    uint8_t layer = 0;
    uint32_t renderingLayers = 1;
    bool receiveShadows = true, castShadows = false;
    bool keepsOrder = false; // for panels: items with the same matrix are drawn in the order in which they were added
};

class DrawList {
public:
    void add(const DrawItem& item) { items.push_back(item); }
    std::vector<DrawItem> items;
};

// Draws something without a `Renderer`, such as panels.
class DrawSource {
public:
    virtual ~DrawSource() = default;
    virtual void draw(Camera&, DrawList&) {} // items in the world; called once per frame and camera, for both eyes
    // Items in front of all cameras, positioned in pixels from the lower left corner. The vector is the screen's size.
    virtual void drawScreen(DrawList&, Vector2) {}
};

// The time at which a pass runs. Passes of the same point run in the order in which they were added.
enum class PassPoint {
    BeforeAll = 0,
    AfterShadows = 100,
    BeforeOpaque = 250,
    AfterOpaque = 300,
    AfterSky = 400,
    BeforeTransparent = 450,
    AfterTransparent = 500,
    BeforePostProcessing = 550,
    AfterPostProcessing = 600,
    AfterAll = 1000
};

// Gives a pass access to the camera that is being drawn.
class PassContext {
public:
    virtual ~PassContext() = default;
    Camera* camera = nullptr;
    Eye eye = Eye::None;
    Matrix view{1}, projection{1};
    RenderTexture* colorTarget = nullptr; // the camera's picture before post-processing
    Drawing* drawing = nullptr;

    struct Filter {
        int queueFrom = 0, queueTo = 5000;
        uint32_t layers = ~0u, renderingLayers = ~0u;
        std::vector<std::string> passes{"Forward"}; // draws those that the shader has, in this order
        bool backToFront = false;                   // sorts by distance only, not by queue
        Material* material = nullptr;               // replaces the materials of the renderers
        int materialPass = 0;
    };
    // Draws the objects in this camera's view again, into the current target.
    virtual void drawRenderers(const Filter& filter) = 0;
    // Returns a target of the camera's size that is valid until the camera is done. The same name returns the same
    // target.
    virtual RenderTexture& temporary(const std::string& name = "_TempRT", bool depth = false) = 0;
    virtual void copyColorTo(RenderTexture& target) = 0; // resolves multisampling, so that shaders can read the copy
    virtual void setTarget(RenderTexture* target) = 0;   // null: the camera's own target
};

class RenderPass : public Counted {
public:
    PassPoint point = PassPoint::AfterOpaque;
    // Textures that the pass reads. They are provided even if the camera and the pipeline turn them off:
    // "_CameraDepthTexture" from AfterOpaque on, "_CameraOpaqueTexture" from AfterSky on.
    bool readsDepth = false, readsColor = false;
    virtual void draw(PassContext& context) = 0;
};

struct PassList {
    std::vector<Keep<RenderPass>> passes;
    void add(RenderPass& pass) { passes.push_back(&pass); }
};

// Extends the rendering from another module. `create` runs once, `addPasses` for each camera.
class RenderFeature : public Asset {
public:
    bool isActive = true;
    virtual void create() {}
    virtual void addPasses(PassList&, Camera&) {}
    virtual void dispose() {}
    bool isCreated = false;
};

// Defines how a camera is drawn: the features, and whether the scene itself is drawn.
class CameraRenderer : public Asset {
public:
    std::vector<Keep<RenderFeature>> features;
    bool drawsScene = true;                       // false: only the features draw
    Keep<Material> override;                      // replaces all materials
    virtual void addPasses(PassList&, Camera&) {} // the renderer's own passes, before those of its features
};

class PipelineAsset : public Asset {
public:
    float renderScale = 1;
    int msaaSamples = 4;
    bool hdr = true;
    bool depthTexture = false, opaqueTexture = false; // provide "_CameraDepthTexture" and "_CameraOpaqueTexture"
    bool dynamicBatching = false, batcher = true;
    bool shadows = true, softShadows = true;
    bool fineShadows = true;                     // a second shadow map for the small items within reach
    int shadowMapSize = 1536;                    // texels; larger maps have sharper edges
    float shadowDistance = 12;                   // metres
    float ambientOcclusion = 0;                  // darkness of corners; values above 0 cost extra full-screen passes
    int lightsPerPixel = 4;                      // maximum, in addition to the main light
    std::vector<Keep<CameraRenderer>> renderers; // empty: the content's settings/renderer
    int defaultRenderer = 0;

    CameraRenderer& renderer(int index = -1);
    CameraRenderer& rendererFor(const Camera& camera) { return renderer(camera.data.rendererIndex); }
};

struct QualityLevel {
    std::string name;
    Keep<PipelineAsset> pipeline; // null: the default pipeline
};

// The quality levels, from the highest to the lowest. Changing the level is cheap, because only differences are loaded
// or rebuilt.
class Quality : public Asset {
public:
    std::vector<QualityLevel> levels;
    Keep<PipelineAsset> defaultPipeline;
    int level() const { return chosen; }
    void setLevel(int index, bool applyExpensiveChanges = true);
    PipelineAsset& pipeline(); // of the current level, or the default one
    int antiAliasing = 0;      // samples in the graphics settings, for scripts; the pipeline decides what is drawn
    int targetFrameRate = -1;
    bool debugPanel = false;

    static Quality& current(); // one for each world, with "High", "Medium" and "Low"

private:
    int chosen = 1;
};

// All draw sources of a world. Register one with `world.part<DrawSources>().add(…)`.
class DrawSources {
public:
    void add(DrawSource& source) { list.push_back(&source); }
    void remove(DrawSource& source) { std::erase(list, &source); }
    std::vector<DrawSource*> list;
};

// Timing of the last frame: `world.part<FrameTiming>()`.
struct FrameTiming {
    double cpuTime = 0, gpuTime = 0;               // milliseconds; 0 if not measurable
    uint64_t frameComplete = 0, presentCalled = 0; // time stamps, in ticks of `cpuFrequency`
    uint64_t cpuFrequency = 0, gpuFrequency = 0;   // ticks per second; 0: not supported
};
struct DrawCounts {
    int calls = 0, shadowCalls = 0, triangles = 0, objects = 0, culled = 0;
};

// The resolution of cameras with `dynamicResolution` while drawing is slow, as fractions of width and height from 0.5
// to 1.
class ScalableBuffers {
public:
    static void resize(float width, float height);
    static Vector2 factor();
};

}
