#pragma once

#include "engine/ui/image.h"
#include "engine/ui/pointer.h"
#include "engine/ui/slider.h"

// The hue strip, from red through green and blue back to red. The value of its slider is a position on the strip.
class ColorHue : public engine::Component, public engine::DragHandler, public engine::EndDragHandler {
public:
    engine::Callback<void()> OnDrageEvent, OnEndDrageEvent;
    engine::Color GetColorBySliderValue(float value);
    float GetSliderValueByColor(const engine::Color& targetColor);
    std::vector<engine::Color> CalcArrayColor() const; // row by row, from the lowest one
    void OnDrag(engine::PointerEvent&) override { OnDrageEvent(); }
    void OnEndDrag(engine::PointerEvent&) override { OnEndDrageEvent(); }
    void onCreate() override;

private:
    engine::Texture& strip();
    static constexpr int width = 260, height = 20;
    engine::Keep<engine::Texture> tex2d;
};

// A colour field from white to the selected hue, and down to black. A press or a drag moves the marker "Point", and the
// colour below it is selected.
class ColorBoard : public engine::Component,
                   public engine::PointerClickHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    engine::Ref<engine::Slider> sliderCRGB;
    engine::Ref<ColorHue> colorHue;
    engine::Ref<engine::Rectangle> circleRect; // the marker, anchored to the lower left corner
    float coldTime = 0.3f;                     // minimum seconds between two reported ends of a drag
    double lastTime = -1e9;                    // time of the last reported end of a drag
    engine::Callback<void(engine::Color)> OnColorChanged;
    engine::Callback<void()> OnDrageEvent, OnEndDrageEvent;

    void SetColorPanel(const engine::Color& endColor);
    void SetPanelHSV(const engine::Color& color);
    engine::Color GetColorByPosition(engine::Vector2 pos);
    engine::Vector2 GetClampPosition(engine::Vector2 touchPos);
    engine::Color GetBoardColor();
    void OnPointerClick(engine::PointerEvent& data) override;
    void OnDrag(engine::PointerEvent& data) override;
    void OnEndDrag(engine::PointerEvent& data) override;
    void onCreate() override { begin(); }

private:
    void begin(); // creates the field on first use, because scripts may set a colour before it is active
    void setHue(float value);
    void moveMarker(engine::PointerEvent& data);
    void notify();
    bool isNotifying = false;
    engine::Keep<engine::Texture> tex2d;
    engine::Ref<engine::Rectangle> rectangle;
};
