#pragma once

#include "engine/ui/event_system.h"
#include "engine/ui/image.h"

namespace engine {

// Marks a control or panel that doesn't take the selection when pressed, such as a keyboard that types into the
// selected field.
class KeepsSelection : public Component {
public:
    static bool at(const SceneObject* object) { return object && object->inParents<KeepsSelection>(); }
};

// Base of all controls that are pressed, dragged or selected.
class Selectable : public Component,
                   public PointerEnterHandler,
                   public PointerExitHandler,
                   public PointerDownHandler,
                   public PointerUpHandler,
                   public SelectHandler,
                   public DeselectHandler,
                   public MoveHandler {
public:
    enum class Transition { None, ColorTint, SpriteSwap, Animation };
    enum class State { Normal, Highlighted, Pressed, Selected, Disabled };
    struct Colors {
        Color normalColor{1, 1, 1, 1}, highlightedColor{0.82f, 0.82f, 0.82f, 1}, pressedColor{0.62f, 0.62f, 0.62f, 1},
            selectedColor{0.92f, 0.92f, 0.92f, 1}, disabledColor{0.78f, 0.78f, 0.78f, 0.5f};
        float colorMultiplier = 1, fadeDuration = 0.1f;
        bool operator==(const Colors&) const = default;
    };
    struct Sprites {
        Keep<Sprite> highlightedSprite, pressedSprite, selectedSprite, disabledSprite;
    };
    struct Triggers {
        std::string normalTrigger = "Normal", highlightedTrigger = "Highlighted", pressedTrigger = "Pressed",
                    selectedTrigger = "Selected", disabledTrigger = "Disabled";
    };
    struct Navigation {
        enum class Mode { None, Horizontal, Vertical, Automatic, Explicit };
        Mode mode = Mode::Automatic;
        Ref<Selectable> selectOnUp, selectOnDown, selectOnLeft, selectOnRight;
    };

    Transition transition = Transition::ColorTint;
    Colors colors;
    Sprites spriteState;
    Triggers animationTriggers;
    Navigation navigation;
    Ref<Graphic> targetGraphic; // null: the graphic on the same object

    bool interactable() const { return mayInteract; }
    void setInteractable(bool interactable);
    bool IsInteractable() const; // also false when a canvas group above it disables it
    State state() const;
    void Select();

    Selectable* FindSelectable(Vector3 direction) const; // the nearest control in this direction, in world space
    virtual Selectable* FindSelectableOnLeft() { return neighbour(MoveDirection::Left); }
    virtual Selectable* FindSelectableOnRight() { return neighbour(MoveDirection::Right); }
    virtual Selectable* FindSelectableOnUp() { return neighbour(MoveDirection::Up); }
    virtual Selectable* FindSelectableOnDown() { return neighbour(MoveDirection::Down); }

    void OnPointerEnter(PointerEvent& data) override;
    void OnPointerExit(PointerEvent& data) override;
    void OnPointerDown(PointerEvent& data) override;
    void OnPointerUp(PointerEvent& data) override;
    void OnSelect(UiEvent& data) override;
    void OnDeselect(UiEvent& data) override;
    void OnMove(MoveEvent& data) override;

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onTreeChange() override;
    void refreshState(bool atOnce = false); // call when a canvas group above it has changed
    void refreshColors();                   // called once a frame, because scripts write to the fields of `colors`

protected:
    DESCRIBED;
    virtual void show(State state, bool atOnce);
    bool mayBePressed(const PointerEvent& data) const; // whether the event's button may press the control now
    // False while the object is being loaded, because its initial values don't count as changes.
    bool reportsChanges() const { return !object().isBuilding(); }
    Graphic* target() const;
    Selectable* neighbour(MoveDirection direction);
    bool mayInteract = true, isPointerInside = false, isPointerDown = false, isSelected = false;

private:
    std::optional<State> shown;
    Colors shownColors;
};

}
