#pragma once

#include "engine/scene/component.h"
#include "engine/ui/pointer.h"

namespace Varnholt {

// Items on a ring that is seen from its edge: the front one is the largest. A pointer turns it, and it stops with an
// item in front.
class RotaryList : public engine::Component,
                   public engine::BeginDragHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    enum class RotaryType { Horizontal, Vertical };
    struct ListItemData : engine::Counted {
        int index = 0;
        engine::Ref<engine::SceneObject> go;
        float targetValue = 0; // units along the ring, from the front
        float tempValue = 0;   // where it rests, or was when the drag began
    };
    RotaryType rotaryType = RotaryType::Horizontal;
    float spacing = 0;
    float maxScale = 1, minScale = 0.5f; // in front, at the back
    float t = 0.1f;                      // part of the way to its place that an item goes in each frame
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
    void onFrame() override { UpdateItem(m_InDrag); }
    void onDisable() override;
    void onDestroy() override { Dispose(); }

private:
    bool has(int index) const;
    float wrap(float value) const;
    float GetPos(float ratio) const;
    float GetScale(float ratio) const;
    void UpdateItem(bool force);
    void rest(int front); // all items on their slots, with this one in front
    void settle();
    std::optional<float> pointAt(const engine::PointerEvent& data) const;

    float m_TotalValue = 0, m_DeltaValue = 0; // lengths of the ring and of a slot
    std::vector<engine::Keep<ListItemData>> m_ListItemDataList;
    bool m_InDrag = false;
    float m_BeginPos = 0;
};

}
