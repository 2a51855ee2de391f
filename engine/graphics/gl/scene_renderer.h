#pragma once

#include "engine/graphics/decal.h"
#include "engine/graphics/gl/painter.h"
#include "engine/graphics/gl/shadows.h"
#include "engine/graphics/light.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine::gl {

// Inserts an item into a sorted list, behind equal ones. Unlike a stable sort, it allocates no extra memory.
template <class T, class Less> void insertOrdered(std::vector<T>& list, const T& item, Less less) {
    list.insert(std::upper_bound(list.begin(), list.end(), item, less), item);
}

// Draws a world: selects and sorts what each camera sees, and runs the render passes.
class SceneRenderer {
public:
    explicit SceneRenderer(World& world) : world(world) {}
    ~SceneRenderer();

    void drawFrame(bool twoEyes); // all cameras in the order of their depth, then the panels in front of them
    void drawAlone(Camera& camera);
    DrawCounts counts;

private:
    friend class Pass;
    struct Item : DrawItem {
        Bounds bounds;
        uint64_t order = 0;
        float away = 0; // metres from the camera, for sorting
        uint32_t lights = 0;
        int object = 0; // index in the object buffer
        bool isSeen = true, isMirrored = false;
        bool castsClose = false; // must be drawn into the fine shadow map
    };
    struct Scratch { // a temporary target, kept between frames
        std::string name;
        Keep<RenderTexture> texture;
        uint64_t lastUsed = 0;
    };

    // --- one camera
    void draw(Camera** cameras, size_t count, bool twoEyes); // a base camera and its overlays
    void gatherItems(Camera& camera, PipelineAsset& pipeline, bool twoEyes);
    void drawEye(Camera& camera, PipelineAsset& pipeline, Eye eye, RenderTexture& color, bool isBase, bool isFirst);
    void finish(Camera& camera, Eye eye, RenderTexture& color, RenderTexture* to, const Rect& pixels, bool isFirst);
    void adjustPicture(Camera& camera, Eye eye);
    RenderTexture& scratch(std::string_view name, int width, int height, int depthBits, int samples,
                           PixelFormat format);

    // --- the view of a camera
    void chooseLevels(Camera& camera);
    void gatherRenderers(Camera& camera, bool twoEyes);
    void gatherOthers(Camera& camera);
    void gatherDebugLines();
    void add(const DrawItem& from, const Bounds& bounds, const Vector3& eye, bool isSeen, bool casts, bool castsClose);
    void drawScreenItems(bool twoEyes);
    void gatherLights(Camera& camera);
    void sortItems();
    void makeCalls(std::vector<DrawCall>& calls, const std::vector<uint32_t>& order, bool forShadows);
    bool addOwnColors(const Item& item, const Material& material);
    void uploadObjects();
    void gatherDecals(Camera& camera);
    void addToSheet(const Item& skin, DecalProjector& decal, int pass, const SkinPatch::Cutting& cutting);
    void setFrameValues(Camera& camera, Eye eye);
    void placeShadows(Camera& camera, PipelineAsset& pipeline);
    void drawShadows();
    void drawSky();
    void copyDepth(RenderTexture& from);
    void drawAmbientOcclusion(Camera& camera, Eye eye, PipelineAsset& pipeline, RenderTexture& color);
    void runPasses(PassPoint from, PassPoint below, class Pass& context);

    World& world;
    std::vector<Camera*> cameras;
    std::vector<Item> items;
    std::vector<uint32_t> opaque, transparent, casters, closeCasters; // indices of items, in drawing order
    std::vector<DrawCall> opaqueCalls, transparentCalls, shadowCalls, closeShadowCalls, decalCalls;
    struct Sheet { // marks on a skin; kept between frames
        MarkSheet marks;
        DrawCall call;
        const Mesh* skin = nullptr;
        bool isCovered = false; // a later decal is drawn with the whole mesh; further marks need a new sheet
    };
    std::vector<Sheet> sheets;
    size_t usedSheets = 0; // in this view
    std::vector<ObjectValues> objects, ownColors;
    std::vector<LightValues> lights;
    struct LightRange {
        Bounds bounds;
        uint32_t layers, renderingLayers;
        bool isEverywhere;
    };
    std::vector<LightRange> lightRanges; // parallel to `lights`
    Light* mainLight = nullptr;
    Vector4 mirror{0}; // plane; see `_MirrorPlane` in Lighting.glsl
    bool isReflection(const Bounds& bounds) const {
        return glm::dot(Vector3(mirror), bounds.center) + mirror.w < -0.1f;
    }
    Vector4 planes[6];
    DrawList others;
    PassList passes;
    std::vector<Scratch> scratches;
    Vector2 frameSize{0};                     // pixels
    std::vector<RenderTexture*> drawnTargets; // targets into which a camera has drawn in this frame
    ShadowMap shadows;
    ShadowMap closeShadows;        // a fine map of the small items within reach, which hardly show in the other map
    Ref<Camera> shadowCacheCamera; // the camera for which the shadows of static objects are cached
    Name depthCopy = Name::of(Kind::Texture), depthFramebuffer = Name::of(Kind::Framebuffer);
    int depthWidth = 0, depthHeight = 0;
    bool hasShadows = false, hasCloseShadows = false;
    uint64_t viewNumber = 0; // number of the current view
    Keep<Material> shadowMaterial, skyMaterial, finalMaterial, smoothMaterial, lineMaterial, occlusionMaterial;
    std::vector<Keep<RenderFeature>> created;
    Keep<Mesh> skyMesh, lineMesh;
};

}
