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
    float elasticity = 0.1f;         // seconds in which it swings back
    bool inertia = true;
    float decelerationRate = 0.135f; // what is left of the speed after a second
    float scrollSensitivity = 1;
    Ref<ScrollBar> horizontalScrollbar, verticalScrollbar;
    BarVisibility horizontalScrollbarVisibility = BarVisibility::Permanent, verticalScrollbarVisibility = BarVisibility::Permanent;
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
    Rect contentBounds() const; // in the view's space
    float normalized(int axis) const;
    void setNormalized(int axis, float position);
    Vector2 excess(Vector2 moved) const; // how far the content would leave a gap
    void moveTo(Vector2 position);
    void listenToBars();
    void showBars();
    void barMoved(float);

    bool isDragging = false;
    Vector2 startPointer{0}, startContent{0}, formerContent{0}, lastTold{0};
    Rect formerBounds, formerView;
    Ref<ScrollBar> heard[2];
};

// A list of any length with as many rows as fit on the view: rows that leave at one end come back at the other. The
// provider gives a row for an index (from `NewItem`), or none where the list ends.
class ListView : public Component {
public:
    Ref<ScrollView> scroll; // none: the one on its own object
    std::vector<Ref<SceneObject>> templates; // inactive objects, known by their names
    Padding padding;
    float spacing = 0;

    void Init(int count, Callback<SceneObject*(ListView*, int)> provider);
    void SetCount(int count, bool toStart = true);
    void Refresh();        // the shown rows, from the provider
    void RefreshRow(int index);
    void ScrollTo(int index);
    SceneObject* NewItem(const std::string& templateName); // a row that waits for use, or a new one
    SceneObject* Row(int index) const;                     // none while it is not shown
    int Count() const { return count; }

    void onAfterFrame() override;

private:
    struct Row_ {
        int index;
        Ref<SceneObject> object;
        std::string kind;
    };
    void layOut(bool anew);
    int count = 0;
    Callback<SceneObject*(ListView*, int)> provider;
    std::vector<Row_> rows;
    std::map<std::string, std::vector<Ref<SceneObject>>> idle;
    float rowHeight = 0;
    Vector2 lastPosition{0};
    bool isStale = false;
};

}
