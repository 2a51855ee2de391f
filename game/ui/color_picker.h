#pragma once

#include "engine/ui/image.h"
#include "engine/ui/pointer.h"
#include "engine/ui/slider.h"

// The strip of hues, from red over green and blue back to red. Its slider's value says where on it one is.
class ColorHue : public engine::Component, public engine::DragHandler, public engine::EndDragHandler {
public:
    engine::Callback<void()> OnDrageEvent, OnEndDrageEvent;
    engine::Color GetColorBySliderValue(float value);
    float GetSliderValueByColor(const engine::Color& targetColor);
    std::vector<engine::Color> CalcArrayColor() const; // row by row, the lowest first
    void OnDrag(engine::PointerEvent&) override { OnDrageEvent(); }
    void OnEndDrag(engine::PointerEvent&) override { OnEndDrageEvent(); }
    void onCreate() override;

private:
    engine::Texture& strip();
    static constexpr int width = 260, height = 20;
    engine::Keep<engine::Texture> tex2d;
};

// From white to the hue, and down to black: a press or a drag moves the mark "Point", and what lies under it is the
// colour.
class ColorBoard : public engine::Component,
                   public engine::PointerClickHandler,
                   public engine::DragHandler,
                   public engine::EndDragHandler {
public:
    engine::Ref<engine::Slider> sliderCRGB;
    engine::Ref<ColorHue> colorHue;
    engine::Ref<engine::Rectangle> circleRect; // the mark, which hangs in the lower left corner
    float coldTime = 0.3f;                     // seconds between two ends of a drag
    double lastTime = -1e9;                    // of the last one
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
    void begin(); // scripts may set a colour before the board is shown for the first time
    void turnHue(float value);
    void moveMark(engine::PointerEvent& data);
    void tell();
    bool isTelling = false;
    engine::Keep<engine::Texture> tex2d;
    engine::Ref<engine::Rectangle> rt;
};
