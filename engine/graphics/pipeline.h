#pragma once

#include "engine/graphics/camera.h"
#include "engine/graphics/drawing.h"
#include "engine/graphics/renderer.h"

namespace engine {

// One thing to draw. Sources add them anew for each camera.
struct DrawItem {
    Mesh* mesh = nullptr;
    Material* material = nullptr; // none: the standard one
    int submesh = 0;
    Matrix matrix{1};                         // mesh to world
    const PropertyBlock* block = nullptr;     // laid over the material, must live until the frame is drawn
    const PropertyBlock* slotBlock = nullptr; // over both
    Renderer* renderer = nullptr;
    int queue = -1;       // -1: the material's
    int sortingOrder = 0; // among those of the transparent queues
    float distance = -1;  // from the camera; -1: to the mesh's middle, or to its origin when it is ruled
    uint8_t layer = 0;
    uint32_t renderingLayers = 1;
    bool receiveShadows = true, castShadows = false;
    bool isRuled = false; // panels: those with the same matrix stay in the order in which they were added
};

class DrawList {
public:
    void add(const DrawItem& item) { items.push_back(item); }
    std::vector<DrawItem> items;
};

// Whoever shows things without a Renderer: panels, for one.
class DrawSource {
public:
    virtual ~DrawSource() = default;
    virtual void draw(Camera&, DrawList&) {} // in the world; once a frame and camera, for both eyes
    virtual void drawScreen(DrawList&, Vector2) {
    } // over all cameras: positions in pixels from the lower left, size of the screen
};

// Where passes plug in; passes of one point run in the order in which they were added.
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

// What a pass may use while a camera draws.
class PassContext {
public:
    virtual ~PassContext() = default;
    Camera* camera = nullptr;
    Eye eye = Eye::None;
    Matrix view{1}, projection{1};
    RenderTexture* colorTarget = nullptr; // HDR, the camera's size
    Drawing* drawing = nullptr;

    struct Filter {
        int queueFrom = 0, queueTo = 5000;
        uint32_t layers = ~0u, renderingLayers = ~0u;
        std::vector<std::string> passes{"Forward"}; // each that a shader has, in this order
        bool backToFront = false;                   // by distance, whatever the queues
        Material* material = nullptr;               // instead of their own
        int materialPass = 0;
    };
    // What this camera sees, once more, into the present target.
    virtual void drawRenderers(const Filter& filter) = 0;
    // A target of the camera's size that lasts until its camera is drawn; the same name gives the same one.
    virtual RenderTexture& temporary(const std::string& name = "_TempRT", bool depth = false) = 0;
    virtual void copyColorTo(RenderTexture& target) = 0; // resolved, so that shaders may read it
    virtual void setTarget(RenderTexture* target) = 0;   // none: back to the camera's own
};

class RenderPass : public Counted {
public:
    PassPoint point = PassPoint::AfterOpaque;
    // What it reads is there, whatever the switches of camera and pipeline say: "_CameraDepthTexture" from AfterOpaque
    // on,
    // "_CameraOpaqueTexture" from AfterSky on.
    bool readsDepth = false, readsColor = false;
    virtual void draw(PassContext& context) = 0;
};

struct PassList {
    std::vector<Keep<RenderPass>> passes;
    void add(RenderPass& pass) { passes.push_back(&pass); }
};

// Something that later rooms add to the picture. `create` runs once, `addPasses` for each camera.
class RenderFeature : public Asset {
public:
    bool isActive = true;
    virtual void create() {}
    virtual void addPasses(PassList&, Camera&) {}
    virtual void dispose() {}
    bool isCreated = false;
};

// How a camera is drawn: a list of features, and whether the usual passes run at all.
class CameraRenderer : public Asset {
public:
    std::vector<Keep<RenderFeature>> features;
    bool drawsScene = true;                       // off: only the features draw
    Keep<Material> override;                      // everything is drawn with it
    virtual void addPasses(PassList&, Camera&) {} // its own, ahead of those of its features
};

class PipelineAsset : public Asset {
public:
    float renderScale = 1;
    int msaaSamples = 4;
    bool hdr = true;
    bool depthTexture = false, opaqueTexture = false; // "_CameraDepthTexture", "_CameraOpaqueTexture"
    bool dynamicBatching = false, batcher = true;
    bool shadows = true, softShadows = true;
    int shadowMapSize = 1536;                    // finer ones have sharper edges
    float shadowDistance = 12;                   // metres
    float ambientOcclusion = 0;                  // how dark corners get; costs a pass over the screen
    int lightsPerPixel = 4;                      // besides the main one
    std::vector<Keep<CameraRenderer>> renderers; // none: the one that content has in settings/renderer
    int defaultRenderer = 0;

    CameraRenderer& renderer(int index = -1);
    CameraRenderer& rendererFor(const Camera& camera) { return renderer(camera.data.rendererIndex); }
};

struct QualityLevel {
    std::string name;
    Keep<PipelineAsset> pipeline; // none: the default one
};

// Choosing a level is cheap: nothing is loaded or rebuilt but what differs.
class Quality : public Asset {
public:
    std::vector<QualityLevel> levels;
    Keep<PipelineAsset> defaultPipeline;
    int level() const { return chosen; }
    void setLevel(int index, bool applyExpensiveChanges = true);
    PipelineAsset& pipeline(); // of the level, or the default one
    int antiAliasing = 0;      // samples, as scripts were told last; what is drawn follows the pipeline
    int targetFrameRate = -1;
    bool debugPanel = false;

    static Quality& current(); // one for each world, with "Low", "Medium" and "High"

private:
    int chosen = 2;
};

// Everything that draws without being a Renderer. `world.part<DrawSources>().add(…)`.
class DrawSources {
public:
    void add(DrawSource& source) { list.push_back(&source); }
    void remove(DrawSource& source) { std::erase(list, &source); }
    std::vector<DrawSource*> list;
};

// Of the frame drawn last: world.part<FrameTiming>().
struct FrameTiming {
    double cpuTime = 0, gpuTime = 0;               // milliseconds; 0 where it can't be measured
    uint64_t frameComplete = 0, presentCalled = 0; // time stamps
    uint64_t cpuFrequency = 0, gpuFrequency = 0;   // ticks a second; 0: not supported
};
struct DrawCounts {
    int calls = 0, shadowCalls = 0, triangles = 0, objects = 0, culled = 0;
};

// Buffers that shrink while drawing is slow: 0.5 to 1 of a side.
class ScalableBuffers {
public:
    static void resize(float width, float height);
    static Vector2 factor();
};

}
