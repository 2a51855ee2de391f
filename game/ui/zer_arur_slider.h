#pragma once

#include "engine/ui/slider.h"
#include "game/controls/vr_ui_system.h"

// The slider of the shaping panels. Two more sliders show how far its value is to the left or the right of the middle.
class ZerArurSlider : public engine::SliderBase {
public:
    engine::Ref<engine::Slider> leftFill, rightFill;

    // `includeRectLayouts` also turns the layout of the slider and its children.
    void SetDirection(engine::SliderDirection direction, bool includeRectLayouts);
    void onCreate() override;

private:
    void refresh() override;
};

// Enlarges the slider's handle while a pointer is over it or drags it.
class ZerArurSliderAnimator : public engine::Component,
                              public engine::PointerEnterHandler,
                              public engine::PointerExitHandler,
                              public engine::PointerDownHandler,
                              public engine::PointerUpHandler {
public:
    engine::Ref<engine::Rectangle> Handle, rectTransform;
    bool isdragging = false;
    engine::Ref<Hestan::VRUISystem> vRUISystem;
    engine::Ref<engine::SceneObject> releasObj; // the object that the hand's pointer is dragging

    void OnPointerEnter(engine::PointerEvent&) override;
    void OnPointerExit(engine::PointerEvent&) override;
    void OnPointerDown(engine::PointerEvent&) override;
    void OnPointerUp(engine::PointerEvent&) override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    bool isLarge = false;
    void show(bool large);
};
