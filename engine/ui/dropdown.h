#pragma once

#include "engine/ui/label.h"
#include "engine/ui/selectable.h"

namespace engine {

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
