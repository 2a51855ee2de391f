#pragma once

#include "engine/graphics/gl/painter.h"
#include "engine/graphics/light.h"
#include "engine/graphics/renderer.h"

#include <unordered_map>

namespace engine::gl {

constexpr int lastOpaqueQueue = 2500;            // transparent materials cast no shadows
bool hasOwnShadowPass(const Material& material); // true for cut-out and dissolving materials

// A shadow map of the main light, drawn for each view in turn. Static objects, such as furniture, are drawn only
// once, into a larger cached map that stays in place while the player looks around. Each view copies its part of the
// cached map and adds the moving objects.
class ShadowMap {
public:
    // Places the map over the area ahead of the camera: a square with sides of twice the radius, in metres, and of
    // `size` texels. `keepsStill` enables the cache: for the player's own view, which is drawn in every frame.
    void place(const Camera& camera, const Light& light, float radius, int size, bool keepsStill);
    bool mayReach(const Bounds& bounds) const; // false if the object is outside of the map and of the cached map
    // False if the renderer casts no shadow in this view, or is in the cached map.
    bool mustDraw(Renderer& renderer, const Bounds& bounds);
    void forgetUnseen(); // drops static objects for which `mustDraw` wasn't called since `place`
    void draw(const std::vector<DrawCall>& moving, Material& shadow);
    GLuint texture() const { return map.texture; }
    Matrix matrix() const; // from world space to the texture's coordinates and depth

    Matrix view{1}, projection{1};
    int size = 0;    // texels
    float texel = 0; // metres

private:
    static constexpr float depth = 25; // metres towards the light and away from it
    struct Still {                     // a renderer that may be in the cached map
        Ref<Renderer> renderer;
        Ref<Mesh> mesh;
        uint32_t meshVersion = 0, transformVersion = 0;
        uint32_t slots = 0; // bit mask of the material slots that cast shadows
        Matrix matrix{1};
        Bounds place; // in the light's space
        // Views since the last change, and the number after which the object counts as static.
        int unchangedViews = 0, patience = 30;
        bool isDrawn = false;
        uint64_t viewNumber = 0;
    };
    struct Map {
        Name texture = Name::of(Kind::Texture), framebuffer = Name::of(Kind::Framebuffer);
        int size = 0;
        bool resize(int size, bool isRead); // true if the map is new, and thus empty
    };
    void placeStill(const Vector3& eye);
    bool isStill(Renderer& renderer, const Bounds& bounds);
    void invalidate(const Bounds& place); // marks an area of the cached map for redrawing
    Bounds all() const { return {stillMiddle, {radius * 2, radius * 2, depth}}; }
    void drawStill(Material& shadow);

    Map map, stillMap;
    Quaternion turned{1, 0, 0, 0}, stillTurned{1, 0, 0, 0}; // world to light
    Vector3 middle{0}, stillMiddle{0};                      // in the light's space
    float radius = 0, stillTexel = 0;
    int stillSize = 0; // size of the views that use the cached map
    std::unordered_map<const Renderer*, Still> still;
    ObjectBuffer stillObjects; // separate, because the view's own objects are still waiting to be drawn
    Bounds staleArea;
    bool keepsStill = false, isStale = false, hasStill = false;
    uint64_t viewNumber = 0;
};

}
