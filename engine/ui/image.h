#pragma once

#include "engine/ui/graphic.h"
#include "engine/ui/layout.h"

namespace engine {

// A part of a texture with a border that keeps its size when the middle is stretched.
class Sprite : public Asset {
public:
    Keep<Texture> texture;
    Rect rect;         // in pixels from the lower left corner; empty: the whole texture
    Vector4 border{0}; // left, bottom, right, top, in pixels
    Vector2 pivot{0.5f};
    float pixelsPerUnit = 100;

    Vector2 size() const;
    Rect uv() const;
    static Keep<Sprite> of(Texture& texture);
};

class SpriteAtlas : public Asset {
public:
    std::vector<Keep<Sprite>> sprites;
    Sprite* sprite(const std::string& name) const; // null if there is none of this name
};

// Shows a sprite: whole, sliced, tiled or partly filled.
class Image : public Graphic, public LayoutSource {
public:
    enum class Type { Simple, Sliced, Tiled, Filled };
    enum class FillMethod { Horizontal, Vertical, Radial90, Radial180, Radial360 };

    Sprite* sprite() const { return theSprite; }
    void setSprite(Sprite* sprite);
    // The displayed sprite: the override if there is one, otherwise `sprite`.
    Sprite* overrideSprite() const { return swapped ? swapped.get() : theSprite.get(); }
    void setOverrideSprite(Sprite* sprite);
    Type type() const { return theType; }
    void setType(Type type);
    float fillAmount() const { return theFill; }
    void setFillAmount(float amount); // 0 to 1
    FillMethod fillMethod() const { return theMethod; }
    void setFillMethod(FillMethod method);
    // Index of the start. Horizontal: left, right. Vertical: bottom, top. Radial90: lower left, upper left, upper
    // right, lower right. Radial180: bottom, left, top, right. Radial360: bottom, right, top, left.
    int fillOrigin() const { return theOrigin; }
    void setFillOrigin(int origin);
    bool fillClockwise() const { return clockwise; }
    void setFillClockwise(bool clockwise);
    bool preserveAspect() const { return keepsAspect; }
    void setPreserveAspect(bool keep);
    void setNativeSize();

    void build(std::vector<UiMesh>& meshes) override;
    LayoutSize layoutSize(int axis) override;

private:
    DESCRIBED;
    float unitsPerPixel() const;
    void buildSliced(UiMesh& mesh, const Rect& place, const Rect& uv);
    void buildTiled(UiMesh& mesh, const Rect& place, const Rect& uv);
    void buildFilled(UiMesh& mesh, const Rect& place, const Rect& uv);
    Keep<Sprite> theSprite, swapped;
    Type theType = Type::Simple;
    FillMethod theMethod = FillMethod::Radial360;
    float theFill = 1;
    int theOrigin = 0;
    bool clockwise = true, keepsAspect = false, fillCenter = true;
    float pixelsPerUnitMultiplier = 1;
};

// Shows a texture without a sprite, such as a camera's picture or a photo.
class RawImage : public Graphic {
public:
    Texture* texture() const { return theTexture; }
    void setTexture(Texture* texture);
    const Rect& uvRect() const { return theUv; }
    void setUvRect(const Rect& uv);
    void setNativeSize();
    void build(std::vector<UiMesh>& meshes) override;

private:
    DESCRIBED;
    Keep<Texture> theTexture;
    Rect theUv{0, 0, 1, 1};
};

}
