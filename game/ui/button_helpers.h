#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/button.h"
#include "game/hands/interaction_finger.h"

// Clicks a button of a panel when a fingertip enters its trigger.
class ButtonHelper : public engine::Component {
public:
    engine::Ref<engine::Button> button; // null: the button on the same object
    float detal_time = 0.5f;            // minimum seconds between two clicks
    void onCreate() override;
    void onFrame() override;
    void onDisable() override { fingers.clear(); }
    void onTriggerEnter(engine::Collider& other) override;
    void onTriggerExit(engine::Collider& other) override;

private:
    std::vector<engine::Ref<engine::Collider>> fingers; // fingertips in the trigger; only the first one clicks
    float click_time = 0;
};

// Changes the colour of graphics while its object is selected.
class ButtonNormal : public engine::Component, public engine::SelectHandler, public engine::DeselectHandler {
public:
    std::vector<engine::Ref<engine::Graphic>> graphicList;
    engine::Color normalColor{1, 1, 1, 1}, selectColor{1, 1, 1, 1};
    bool isSelected = false;
    void OnSelect(engine::UiEvent&) override { show(true); }
    void OnDeselect(engine::UiEvent&) override { show(false); }
    void onStart() override { show(isSelected); } // a menu may select its first control as soon as it opens
    void onDisable() override {
        if (isSelected) show(false); // a closed menu isn't notified of the end of its selection
    }

private:
    void show(bool selected);
};

// Releases a pressed button when the pointer leaves it.
class ButtonShowState : public engine::Component,
                        public engine::PointerEnterHandler,
                        public engine::PointerExitHandler,
                        public engine::PointerDownHandler,
                        public engine::PointerUpHandler {
public:
    void OnPointerEnter(engine::PointerEvent&) override { isPointerInside = true; }
    void OnPointerExit(engine::PointerEvent&) override { isPointerInside = false; }
    void OnPointerDown(engine::PointerEvent&) override { isPressed = true; }
    void OnPointerUp(engine::PointerEvent&) override { isPressed = false; }
    void onStart() override { button = object().get<engine::Button>(); }
    void onFrame() override;
    void onDisable() override { isPressed = false; } // a closed panel isn't notified of the release

private:
    engine::Ref<engine::Button> button;
    bool isPressed = false, isPointerInside = false;
};
