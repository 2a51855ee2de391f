#pragma once

#include "engine/ui/label.h"
#include "engine/ui/selectable.h"

namespace engine {

class Toggle;

// A control that opens a list of options. Its `template` is a hidden child that contains a toggle as a sample line. The
// lines of all options are copies of this toggle, below the same parent.
class Dropdown : public Selectable, public PointerClickHandler, public SubmitHandler, public CancelHandler {
public:
    struct Option {
        std::string text;
        Keep<Sprite> image;
    };
    Event<int> onValueChanged;
    std::vector<Option> options;
    Ref<Rectangle> listTemplate;
    Ref<Label> captionText, itemText;
    Ref<Image> captionImage, itemImage;

    int value() const { return chosen; }
    void setValue(int value) { set(value, true); }
    void SetValueWithoutNotify(int value) { set(value, false); }
    void RefreshShownValue();
    void AddOptions(const std::vector<std::string>& texts);
    void ClearOptions();
    void Show();
    void Hide();
    bool IsExpanded() const { return bool(list); }

    void OnPointerClick(PointerEvent& data) override;
    void OnSubmit(UiEvent&) override { Show(); }
    void OnCancel(UiEvent&) override { Hide(); }
    void onCreate() override;
    void onFrame() override;
    void onEnable() override;
    void onDisable() override;

private:
    DESCRIBED;
    void set(int value, bool tell);
    void addLine(SceneObject& original, SceneObject& first, int index, float top);
    void addBlocker(Canvas& canvas);
    int chosen = 0;
    Ref<SceneObject> list, blocker;
};

}
