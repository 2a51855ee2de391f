#pragma once

#include "engine/scene/world.h"

#include <array>

namespace engine {

class Camera;

enum class Alignment {
    UpperLeft,
    UpperCenter,
    UpperRight,
    MiddleLeft,
    MiddleCenter,
    MiddleRight,
    LowerLeft,
    LowerCenter,
    LowerRight
};
Vector2 fractions(Alignment alignment); // 0 to 1 from left and from below

// The size of a thing on a panel, and how it hangs in its parent's rectangle. It keeps x and y of its object's local
// position; who moves the object instead moves the rectangle too. Every change counts at once.
class Rectangle : public Component {
public:
    // Where its corners hang in the parent's rectangle, 0 to 1 each way. Apart from each other: it stretches.
    Vector2 anchorMin() const { return anchorLow; }
    Vector2 anchorMax() const { return anchorHigh; }
    void setAnchorMin(Vector2 anchor) { setAnchors(anchor, anchorHigh); }
    void setAnchorMax(Vector2 anchor) { setAnchors(anchorLow, anchor); }
    void setAnchors(Vector2 min, Vector2 max);
    Vector2 pivot() const { return thePivot; } // the point that lies at the object's position
    void setPivot(Vector2 pivot);

    Vector2 anchoredPosition() const; // of the pivot, from its place between the anchors
    void setAnchoredPosition(Vector2 position);
    Vector3 anchoredPosition3D() const { return {anchoredPosition(), object().localPosition().z}; }
    void setAnchoredPosition3D(Vector3 position);
    Vector2 sizeDelta() const { return delta; } // how much larger than the space between its anchors
    void setSizeDelta(Vector2 size);
    Vector2 offsetMin() const { return anchoredPosition() - delta * thePivot; } // lower left corner, from its anchor
    Vector2 offsetMax() const { return anchoredPosition() + delta * (Vector2(1) - thePivot); }
    void setOffsetMin(Vector2 offset);
    void setOffsetMax(Vector2 offset);

    Vector2 size() const;
    Rect rect() const;                  // around its pivot
    void setSize(int axis, float size); // with the anchors as they are; 0 is across, 1 upright
    void setSize(Vector2 size) { setSize(0, size.x), setSize(1, size.y); }
    void fillParent();
    // `inset` from an edge of the parent: at its left or lower end, or at the other one.
    void setInset(int axis, bool atEnd, float inset, float size);
    void flipAxes(bool keepPlace, bool withChildren); // width for height, in anchors, pivot and size
    void flipAlong(int axis, bool keepPlace, bool withChildren);

    std::array<Vector3, 4> worldCorners() const; // lower left, upper left, upper right, lower right
    Rectangle* parent() const;

    // Somebody else keeps these values now: a layout group, a fitter, a slider for its handle.
    enum Driven : uint32_t { Anchors = 1, Position = 2, Width = 4, Height = 8 };
    uint32_t driven = 0;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
    void refresh(); // reads the parent's size anew; seldom needed

private:
    void tellGroup(SceneObject* above);
    Vector2 anchorPoint() const; // what `anchoredPosition` counts from, in the parent's space
    Vector2 placeOfObject() const { return Vector2(object().localPosition()); }

    Vector2 anchorLow{0.5f}, anchorHigh{0.5f}, thePivot{0.5f}, anchored{0}, delta{100};
    std::optional<Vector2> authored; // the object's place in content, which counts until a position is set here
    Vector2 placedAt{0}, toldSize{0}, toldPivot{0};
    bool isPlaced = false, isTold = false;
    Ref<SceneObject> group; // that placed it last
};

// A point of the screen on the plane of a rectangle, in the rectangle's own space. Without a camera the screen's pixels
// are the world's units. None when the ray misses the plane.
std::optional<Vector2> pointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera);
std::optional<Vector3> worldPointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera);
bool isOver(const Rectangle& rectangle, Vector2 screen, Camera* camera);
Vector2 screenPoint(const Vector3& world, Camera* camera);

}
