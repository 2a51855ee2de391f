#pragma once

#include "engine/graphics/gl/painter.h"
#include "engine/graphics/light.h"
#include "engine/graphics/renderer.h"

#include <unordered_map>

namespace engine::gl {

constexpr int lastOpaqueQueue = 2500;          // glass casts no shadow
bool castsItsOwnWay(const Material& material); // things with holes, and those that dissolve

// What the main light does not reach, for one view after another. Furniture and whatever else stands still is drawn
// once, into a map that is wider than a view's and stays where it is while the player looks around. A view takes its
// part of it, and adds what moves.
class ShadowMap {
public:
    // A square around what lies ahead of the camera. `keepsStill`: the player's own view, which comes again in each
    // frame.
    void place(const Camera& camera, const Light& light, const PipelineAsset& pipeline, bool keepsStill);
    bool wants(Renderer& renderer, const Bounds& bounds); // else it casts none into this view, or did so before
    void forgetOthers();                                  // that were not asked for since `place`
    void draw(const std::vector<DrawCall>& moving, Material& shadow);

    Matrix view{1}, projection{1};
    int size = 0;    // texels
    float texel = 0; // metres

private:
    static constexpr float depth = 25; // metres towards the light and away from it
    struct Still {
        Ref<Renderer> renderer;
        Ref<Mesh> mesh;
        uint32_t meshVersion = 0, placeVersion = 0;
        uint32_t slots = 0; // a bit for each material that casts
        Matrix matrix{1};
        Bounds place;                    // as the light sees it
        int stoodFor = 0, patience = 30; // views
        bool isDrawn = false;
        uint64_t turn = 0;
    };
    struct Map {
        Name texture = Name::of(Kind::Texture), framebuffer = Name::of(Kind::Framebuffer);
        int size = 0;
        bool resize(int size, bool isRead); // true: there is nothing on it yet
    };
    void placeStill(const Vector3& eye);
    bool isStill(Renderer& renderer, const Bounds& bounds);
    void soil(const Bounds& place); // it is drawn anew
    Bounds all() const { return {stillMiddle, {radius * 2, radius * 2, depth}}; }
    void drawStill(Material& shadow);

    Map map, stillMap;
    Quaternion turned{1, 0, 0, 0}, stillTurned{1, 0, 0, 0}; // world to light
    Vector3 middle{0}, stillMiddle{0};                      // as the light sees it
    float radius = 0, stillTexel = 0;
    int stillSize = 0; // of the views that it serves
    std::unordered_map<const Renderer*, Still> still;
    ObjectBuffer stillObjects; // those of the view's own wait to be drawn
    Bounds soiled;
    bool keepsStill = false, isSoiled = false, hasStill = false;
    uint64_t turn = 0;
};

}
