#pragma once

#include "engine/graphics/material.h"
#include "engine/ui/canvas.h"

namespace engine {

struct UiVertex {
    Vector3 position{0}; // in the space of the graphic's object
    Color color{1, 1, 1, 1};
    Vector2 uv{0};
    float weight = 0; // letters: how far their edge is moved out
};

// What one graphic shows of one texture.
struct UiMesh {
    std::vector<UiVertex> vertices;
    std::vector<uint32_t> indices;
    Keep<Texture> texture; // none: plain white
    bool isText = false;   // the texture holds distances to the letters' edges

    void addQuad(const Rect& place, const Rect& uv, const Color& color);
};

// Rays pass through where it says no: a hole in a panel.
struct RaycastFilter {
    virtual bool IsRaycastLocationValid(Vector2 screen, Camera* camera) = 0;

protected:
    ~RaycastFilter() = default;
};

// Anything that shows on a canvas and that pointers may hit. Without a canvas above it shows in the world as it is.
class Graphic : public Component {
public:
    const Color& color() const { return theColor; }
    void setColor(const Color& color);
    Material* material() const { return theMaterial; }
    void setMaterial(Material* material); // none: the canvas's own
    Material& ownMaterial();              // a copy of the canvas's, made on first access
    bool raycastTarget = true;
    Vector4 raycastPadding{0}; // left, bottom, right, top
    bool maskable = true;

    Rectangle& rectangle() const;
    Canvas* canvas() const { return Canvas::above(object()); }

    // Override to show something else; what is built is drawn until the next `redraw`.
    virtual void build(std::vector<UiMesh>& meshes);
    void redraw();   // its mesh changes
    void relayout(); // its preferred size changes
    const std::vector<UiMesh>& meshes();

    // A tint on top of its colour, as buttons use it; it glides there in unscaled time.
    void fadeTo(const Color& tint, float seconds);
    void fadeAlphaTo(float alpha, float seconds) { fadeTo({tint.r, tint.g, tint.b, alpha}, seconds); }
    const Color& shownTint() const { return tint; }

    bool isHit(Vector2 screen, Camera* camera) const; // its rectangle, its masks and its filters

    void onEnable() override;
    void onDisable() override;
    void onSizeChange() override;
    void onTreeChange() override;

protected:
    friend class CanvasDrawing;
    friend class Panels;
    DESCRIBED;
    Color theColor{1, 1, 1, 1}, tint{1, 1, 1, 1}, tintFrom, tintTo;
    float fadeTime = 0, fadeLength = 0;
    Keep<Material> theMaterial;
    std::vector<UiMesh> built;
    bool isBuilt = false;
    bool glide(float passed); // false when its tint has arrived
};

// Shows what is below it only inside its own graphic's rectangle.
class RectMask : public Component {
public:
    Vector4 padding{0};  // left, bottom, right, top
    Vector2 softness{0}; // how wide the faded edges are
    void onEnable() override;
    void onDisable() override;
};

// The same, with the edge of its graphic's rectangle; the graphic itself may stay hidden.
class Mask : public Component {
public:
    bool showMaskGraphic = true;
    void onEnable() override;
    void onDisable() override;
};

}
