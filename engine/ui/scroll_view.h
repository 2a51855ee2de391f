#pragma once

#include "engine/ui/scroll_bar.h"

namespace engine {

// Shows a part of a larger content, which the pointer can drag.
class ScrollView : public Component,
                   public PotentialDragHandler,
                   public BeginDragHandler,
                   public DragHandler,
                   public EndDragHandler,
                   public ScrollHandler {
public:
    enum class Movement { Unrestricted, Elastic, Clamped };
    enum class BarVisibility { Permanent, AutoHide, AutoHideAndExpandViewport };
    Event<Vector2> onValueChanged;
    Ref<Rectangle> content;  // the rectangle that moves
    Ref<Rectangle> viewport; // the visible area; null: the rectangle of the same object
    bool horizontal = true, vertical = true;
    Movement movementType = Movement::Elastic;
    float elasticity = 0.1f; // seconds in which the content swings back after it was dragged past its edge
    bool inertia = true;
    float decelerationRate = 0.135f; // fraction of the speed that remains after a second
    float scrollSensitivity = 1;
    Ref<ScrollBar> horizontalScrollbar, verticalScrollbar;
    BarVisibility horizontalScrollbarVisibility = BarVisibility::Permanent,
                  verticalScrollbarVisibility = BarVisibility::Permanent;
    Vector2 velocity{0}; // units per second

    // Scroll position along both axes: 0 is left or bottom, 1 is right or top.
    Vector2 normalizedPosition() const { return {normalized(0), normalized(1)}; }
    void setNormalizedPosition(Vector2 position) { setNormalized(0, position.x), setNormalized(1, position.y); }
    float horizontalNormalizedPosition() const { return normalized(0); }
    void setHorizontalNormalizedPosition(float position) { setNormalized(0, position); }
    float verticalNormalizedPosition() const { return normalized(1); }
    void setVerticalNormalizedPosition(float position) { setNormalized(1, position); }
    void StopMovement() { velocity = Vector2(0); }

    void OnInitializePotentialDrag(PointerEvent& data) override;
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent& data) override;
    void OnEndDrag(PointerEvent& data) override;
    void OnScroll(PointerEvent& data) override;

    void onEnable() override;
    void onDisable() override;
    void onAfterFrame() override;

private:
    Rectangle& view() const;
    Rect contentBounds() const; // in the view's space, at least as large as the view
    float normalized(int axis) const;
    void setNormalized(int axis, float position);
    Vector2 excess(Vector2 moved) const; // correction that returns the content to the edge after a move by `moved`
    void moveTo(Vector2 position);
    void listenToBars(bool listen);
    void showBars();
    void scrollHorizontally(float value) { setNormalized(0, value); }
    void scrollVertically(float value) { setNormalized(1, value); }

    bool isDragging = false;
    int heldBy = 0; // id of the dragging pointer
    Vector2 startPointer{0}, startContent{0}, lastPosition{0}, dragged{0}, formerPosition{0}, reportedPosition{0};
    Rect formerContent, formerView;
    Ref<ScrollBar> connectedBars[2];
};

}
