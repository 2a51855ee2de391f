#pragma once

#include "engine/graphics/material.h"
#include "engine/ui/canvas.h"

namespace engine {

struct UiVertex {
    Vector3 position{0}; // in the space of the graphic's object
    Color color{1, 1, 1, 1};
    Vector2 uv{0};
    float weight = 0; // for bold letters: distance by which their edge moves outwards
};

// The part of a graphic's mesh that uses one texture.
struct UiMesh {
    std::vector<UiVertex> vertices;
    std::vector<uint32_t> indices;
    Keep<Texture> texture; // null: plain white
    bool isText = false;   // the texture is a distance field of letters

    void addQuad(const Rect& place, const Rect& uv, const Color& color);
};

// Lets pointer rays pass through parts of a graphic, such as a hole in a panel.
struct RaycastFilter {
    virtual bool IsRaycastLocationValid(Vector2 screen, Camera* camera) = 0;

protected:
    ~RaycastFilter() = default;
};

// Base of everything that is drawn on a canvas and that pointers can hit. Without a canvas above it, it is drawn in the
// world.
class Graphic : public Component {
public:
    const Color& color() const { return theColor; }
    void setColor(const Color& color);
    Material* material() const { return theMaterial; }
    void setMaterial(Material* material); // null: the canvas's material
    Material& ownMaterial();              // a private copy of the canvas's material, made on first access
    bool raycastTarget = true;
    Vector4 raycastPadding{0}; // left, bottom, right, top
    bool maskable = true;

    Rectangle& rectangle() const;
    Canvas* canvas() const { return Canvas::above(object()); }

    // Override to draw something else. The meshes are kept until the next `redraw`.
    virtual void build(std::vector<UiMesh>& meshes);
    void redraw();   // call when the meshes have to change
    void relayout(); // call when the preferred size has changed
    const std::vector<UiMesh>& meshes();

    // Fades to a tint that is multiplied with the colour, as buttons do. Uses unscaled time.
    void fadeTo(const Color& tint, float seconds);
    void fadeAlphaTo(float alpha, float seconds) { fadeTo({tint.r, tint.g, tint.b, alpha}, seconds); }
    const Color& shownTint() const { return tint; }

    bool isHit(Vector2 screen, Camera* camera) const; // tests its rectangle, masks and filters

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
    bool stepFade(float passed); // false when the fade has ended
};

// Clips everything below its object to its rectangle.
class RectMask : public Component {
public:
    Vector4 padding{0};  // left, bottom, right, top
    Vector2 softness{0}; // width of the faded edges
    void onEnable() override;
    void onDisable() override;
};

// Clips everything below its object to the shape of its graphic, which may itself be hidden.
class Mask : public Component {
public:
    bool showMaskGraphic = true;
    void onEnable() override;
    void onDisable() override;
};

}
