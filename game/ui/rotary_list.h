#pragma once

#include "engine/scene/component.h"
#include "engine/ui/pointer.h"

namespace Varnholt {

// Items on a ring that is seen from the side, with the largest item in front. A pointer turns the ring, which then
// stops with an item in front.
class RotaryList : public engine::Component,
                   public engine::BeginDragHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    enum class RotaryType { Horizontal, Vertical };
    struct ListItemData : engine::Counted {
        int index = 0;
        engine::Ref<engine::SceneObject> go;
        float targetValue = 0; // target position along the ring, from the front
        float tempValue = 0;   // position at rest, or at the start of a drag
    };
    RotaryType rotaryType = RotaryType::Horizontal;
    float spacing = 0;
    float maxScale = 1;    // scale of the item in front
    float minScale = 0.5f; // scale of an item at the back
    float t = 0.1f;        // fraction of the remaining distance that an item moves in each frame
    engine::Callback<void(ListItemData*)> OnSetItem;
    engine::Callback<void(engine::PointerEvent*)> OnDragBegin, OnDragging, OnDragEnd;
    bool isDraggable = true;

    void SetData(engine::SceneObject* prefab, int count);
    void SetList();
    void MoveToIndex(int index, bool scroll);
    int GetCenterItemIndex() const;
    int CenterIndex() const { return GetCenterItemIndex(); }
    ListItemData* GetListItemData(int index) const;
    void Dispose();

    void OnBeginDrag(engine::PointerEvent& data) override;
    void OnDrag(engine::PointerEvent& data) override;
    void OnEndDrag(engine::PointerEvent& data) override;
    void onFrame() override { UpdateItem(isDragging); }
    void onDisable() override;
    void onDestroy() override { Dispose(); }

private:
    bool has(int index) const;
    float wrap(float value) const;
    float GetPos(float ratio) const;
    float GetScale(float ratio) const;
    void UpdateItem(bool force);
    void bringToFront(int front); // puts all items on their slots, with item `front` in front
    void stopAtNearestSlots();
    std::optional<float> pointAt(const engine::PointerEvent& data) const;

    float ringLength = 0, slotLength = 0;
    std::vector<engine::Keep<ListItemData>> itemList;
    bool isDragging = false;
    int heldBy = 0; // id of the dragging pointer
    float dragStart = 0;
};

}
