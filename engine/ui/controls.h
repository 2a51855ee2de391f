#pragma once

#include "engine/ui/label.h"
#include "engine/ui/selectable.h"

namespace engine {

class Button : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    Event<> onClick;
    void Press(); // as a click: only when it is active and interactable
    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;
};

class Toggle;

// Of its toggles at most one is on.
class ToggleGroup : public Component {
public:
    bool allowSwitchOff = false;
    bool AnyTogglesOn() const;
    std::vector<Ref<Toggle>> ActiveToggles() const;
    void SetAllTogglesOff(bool tell = true);

private:
    friend class Toggle;
    void turnedOn(Toggle& toggle, bool tell);
    std::vector<Ref<Toggle>> toggles;
};

class Toggle : public Selectable, public PointerClickHandler, public SubmitHandler {
public:
    Event<bool> onValueChanged;
    Ref<Graphic> graphic; // the tick
    float fadeDuration = 0.1f;

    bool isOn() const { return on; }
    void setIsOn(bool on) { set(on, true); }
    void SetIsOnWithoutNotify(bool on) { set(on, false); }
    ToggleGroup* group() const { return theGroup; }
    void setGroup(ToggleGroup* group);

    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    friend class ToggleGroup;
    void set(bool on, bool tell);
    void showTick(bool atOnce);
    bool on = false;
    Ref<ToggleGroup> theGroup;
};

enum class SliderDirection { LeftToRight, RightToLeft, BottomToTop, TopToBottom };
inline int axisOf(SliderDirection d) { return d >= SliderDirection::BottomToTop; }
inline bool isReversed(SliderDirection d) { return d == SliderDirection::RightToLeft || d == SliderDirection::TopToBottom; }

class Slider : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;

    float value() const;
    void setValue(float value) { set(value, true); }
    void SetValueWithoutNotify(float value) { set(value, false); }
    float normalizedValue() const;
    void setNormalizedValue(float value);
    float minValue() const { return least; }
    void setMinValue(float value);
    float maxValue() const { return most; }
    void setMaxValue(float value);
    bool wholeNumbers() const { return isWhole; }
    void setWholeNumbers(bool whole);
    SliderDirection direction() const { return theDirection; }
    void setDirection(SliderDirection direction);
    Rectangle* fillRect() const { return fill; }
    void setFillRect(Rectangle* rectangle);
    Rectangle* handleRect() const { return handle; }
    void setHandleRect(Rectangle* rectangle);
    float stepSize() const;

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerEvent& data) override;
    void OnMove(MoveEvent& data) override;
    Selectable* FindSelectableOnLeft() override;
    Selectable* FindSelectableOnRight() override;
    Selectable* FindSelectableOnUp() override;
    Selectable* FindSelectableOnDown() override;
    void onEnable() override;
    void onSizeChange() override { refresh(); }

private:
    DESCRIBED;
    void set(float value, bool tell);
    void refresh();
    void follow(PointerEvent& data);
    float least = 0, most = 1, theValue = 0;
    bool isWhole = false;
    SliderDirection theDirection = SliderDirection::LeftToRight;
    Ref<Rectangle> fill, handle;
    Vector2 grabbed{0}; // where inside the handle
};

// Two handles on one line: (low, high, which of them moved: 0 or 1).
class RangeSlider : public Selectable, public PotentialDragHandler, public DragHandler {
public:
    Event<float, float, int> onValueChanged;
    float minValue = 0, maxValue = 1;
    bool wholeNumbers = false;
    Ref<Rectangle> fillRect, lowHandleRect, highHandleRect;

    float lowValue() const { return low; }
    float highValue() const { return high; }
    void setLowValue(float value) { set(0, value, true); }
    void setHighValue(float value) { set(1, value, true); }
    void SetValuesWithoutNotify(float low, float high);

    void OnPointerDown(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnDrag(PointerEvent& data) override;
    void onEnable() override;
    void onSizeChange() override { refresh(); }

private:
    DESCRIBED;
    void set(int which, float value, bool tell);
    void refresh();
    std::optional<float> valueAt(PointerEvent& data) const;
    float low = 0, high = 1;
    int held = 0;
};

class ScrollBar : public Selectable, public PotentialDragHandler, public BeginDragHandler, public DragHandler {
public:
    Event<float> onValueChanged;
    int numberOfSteps = 0; // 0 and 1: none

    float value() const;
    void setValue(float value) { set(value, true); }
    void SetValueWithoutNotify(float value) { set(value, false); }
    float size() const { return theSize; } // of the handle, 0 to 1
    void setSize(float size);
    SliderDirection direction() const { return theDirection; }
    void setDirection(SliderDirection direction);
    Rectangle* handleRect() const { return handle; }
    void setHandleRect(Rectangle* rectangle);

    void OnPointerDown(PointerEvent& data) override;
    void OnPointerUp(PointerEvent& data) override;
    void OnInitializePotentialDrag(PointerEvent& data) override { data.useDragThreshold = false; }
    void OnBeginDrag(PointerEvent& data) override;
    void OnDrag(PointerEvent& data) override;
    void OnMove(MoveEvent& data) override;
    void onEnable() override;

private:
    DESCRIBED;
    void set(float value, bool tell);
    void refresh();
    float theValue = 0, theSize = 0.2f;
    SliderDirection theDirection = SliderDirection::LeftToRight;
    Ref<Rectangle> handle;
    float grabbed = 0;
};

// A list of texts that unfolds when it is clicked. Its template is an inactive child with a toggle for one line.
class Dropdown : public Selectable, public PointerClickHandler, public SubmitHandler, public CancelHandler {
public:
    struct Option {
        std::string text;
        Keep<Sprite> image;
    };
    Event<int> onValueChanged;
    std::vector<Option> options;
    Ref<Rectangle> itemList; // "template" in content
    Ref<Label> captionText, itemText;
    Ref<Image> captionImage, itemImage;
    float alphaFadeSpeed = 0.15f;

    int value() const { return chosen; }
    void setValue(int value) { set(value, true); }
    void SetValueWithoutNotify(int value) { set(value, false); }
    void RefreshShownValue();
    void AddOptions(const std::vector<std::string>& texts);
    void ClearOptions();
    void Show();
    void Hide();
    bool IsExpanded() const { return bool(shownList); }

    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent& data) override;
    void OnCancel(UiEvent& data) override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    void set(int value, bool tell);
    int chosen = 0;
    Ref<SceneObject> shownList, blocker;
};

}
