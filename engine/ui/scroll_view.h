#pragma once

#include "engine/ui/scroll_bar.h"

namespace engine {

// Shows a part of something larger, which the pointer drags along.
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
    Ref<Rectangle> content, viewport; // without a viewport its own rectangle serves
    bool horizontal = true, vertical = true;
    Movement movementType = Movement::Elastic;
    float elasticity = 0.1f; // seconds in which it swings back
    bool inertia = true;
    float decelerationRate = 0.135f; // what is left of the speed after a second
    float scrollSensitivity = 1;
    Ref<ScrollBar> horizontalScrollbar, verticalScrollbar;
    BarVisibility horizontalScrollbarVisibility = BarVisibility::Permanent,
                  verticalScrollbarVisibility = BarVisibility::Permanent;
    Vector2 velocity{0}; // units a second

    // 0 is left and below, 1 right and above.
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
    Vector2 excess(Vector2 moved) const; // what would bring it back to the edge after such a move
    void moveTo(Vector2 position);
    void listenToBars(bool listen);
    void showBars();
    void turnHorizontalBar(float value) { setNormalized(0, value); }
    void turnVerticalBar(float value) { setNormalized(1, value); }

    bool isDragging = false;
    int heldBy = 0; // a pointer's id
    Vector2 startPointer{0}, startContent{0}, putAt{0}, dragged{0}, formerPlace{0}, told{0};
    Rect formerContent, formerView;
    Ref<ScrollBar> heard[2];
};

}
