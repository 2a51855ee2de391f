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
Vector2 fractions(Alignment alignment); // 0 to 1 from the left and the lower edge

// The position and size of an object on a panel, relative to its parent's rectangle. The object's local position holds
// x and y, so moving the object also moves the rectangle. Changes take effect immediately.
class Rectangle : public Component {
public:
    // The lower left and the upper right anchor, 0 to 1 in the parent's rectangle. Between two different anchors, the
    // rectangle stretches with its parent.
    Vector2 anchorMin() const { return anchorLow; }
    Vector2 anchorMax() const { return anchorHigh; }
    void setAnchorMin(Vector2 anchor) { setAnchors(anchor, anchorHigh); }
    void setAnchorMax(Vector2 anchor) { setAnchors(anchorLow, anchor); }
    void setAnchors(Vector2 min, Vector2 max);
    Vector2 pivot() const { return thePivot; } // the point at the object's position, 0 to 1
    void setPivot(Vector2 pivot);

    Vector2 anchoredPosition() const; // the pivot's position relative to the anchors
    void setAnchoredPosition(Vector2 position);
    Vector3 anchoredPosition3D() const { return {anchoredPosition(), object().localPosition().z}; }
    void setAnchoredPosition3D(Vector3 position);
    Vector2 sizeDelta() const { return delta; } // size minus the distance between the anchors
    void setSizeDelta(Vector2 size);
    // Lower left corner, relative to its anchor.
    Vector2 offsetMin() const { return anchoredPosition() - delta * thePivot; }
    Vector2 offsetMax() const { return anchoredPosition() + delta * (Vector2(1) - thePivot); }
    void setOffsetMin(Vector2 offset);
    void setOffsetMax(Vector2 offset);

    Vector2 size() const;
    Rect rect() const;                  // relative to the pivot
    void setSize(int axis, float size); // keeps the anchors; axis 0 is horizontal, 1 vertical
    void setSize(Vector2 size) { setSize(0, size.x), setSize(1, size.y); }
    void fillParent();
    // Places the rectangle `inset` units inside the parent's left or lower edge, or with `atEnd` inside the right or
    // upper one.
    void setInset(int axis, bool atEnd, float inset, float size);
    void flipAxes(bool keepPlace, bool withChildren); // swaps x and y of the anchors, the pivot and the size
    void flipAlong(int axis, bool keepPlace, bool withChildren);

    std::array<Vector3, 4> worldCorners() const; // lower left, upper left, upper right, lower right
    Rectangle* parent() const;

    // Values that another component controls: a layout group, a fitter, or a slider for its handle.
    enum Driven : uint32_t { Anchors = 1, Position = 2, Width = 4, Height = 8 };
    uint32_t driven = 0;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
    void refresh(); // recalculates the position and the children; rarely needed, because changes call it

private:
    void relayoutGroup(SceneObject* above);
    Vector2 anchorPoint() const; // origin of `anchoredPosition`, in the parent's space
    Vector2 objectPosition() const { return Vector2(object().localPosition()); }

    Vector2 anchorLow{0.5f}, anchorHigh{0.5f}, thePivot{0.5f}, anchored{0}, delta{100};
    std::optional<Vector2> authored; // the object's position in content, until this component sets another one
    Vector2 placedAt{0}, reportedSize{0}, reportedPivot{0};
    bool isPlaced = false, isReported = false;
    Ref<SceneObject> group; // the layout group that placed it last
};

// Projects a point of the screen onto the plane of a rectangle, and returns it in the rectangle's space. Without a
// camera, screen pixels are world units. Empty when the ray misses the plane.
std::optional<Vector2> pointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera);
std::optional<Vector3> worldPointOn(const Rectangle& rectangle, Vector2 screen, Camera* camera);
bool isOver(const Rectangle& rectangle, Vector2 screen, Camera* camera);
Vector2 screenPoint(const Vector3& world, Camera* camera);

}
