/*
 * Paints a hue strip and a colour field pixel by pixel, and reads the selected colours back from
 * those same textures. A new slider value looks up its hue in the strip, repaints the field and
 * notifies listeners, while a click or a drag moves the marker and notifies them. `SetPanelHSV`
 * goes the other way and turns a given colour into a hue, a marker position and a repainted field.
 * Methods that need the field's texture call `begin` first, so they also work before `onCreate`.
 */
#include "game/ui/color_picker.h"

#include "game/ui/pointer_call.h"

using namespace engine;

static Vector4 components(const Color& c) { return {c.r, c.g, c.b, c.a}; }

// --- hue strip

Texture& ColorHue::strip() {
    // The texture is made on first use, so colours can be looked up before `onCreate` has run.
    if (!tex2d) {
        tex2d = make<Texture>(width, height, PixelFormat::RGB8);
        tex2d->setPixels(CalcArrayColor());
    }
    return *tex2d;
}

void ColorHue::onCreate() {
    auto* image = object().get<RawImage>();
    // Lookups read `strip()` even then, so the content's texture changes what is seen but not what
    // is selected.
    if (image && !image->texture()) image->setTexture(&strip()); // content may have its own texture
}

// One row is computed in three blends, red to green, green to blue and blue to red, and then
// repeated for the full height. With a width of 260, `third` is 86 and the blends start at columns
// 0, 86 and 172. Column 43 is halfway through the first and gets (0.5, 0.5, 0).
std::vector<Color> ColorHue::CalcArrayColor() const {
    constexpr int third = (width - 1) / 3;
    // The loop below stops before the last column, which keeps this red and closes the circle.
    std::vector<Color> row(size_t(width), Color{1, 0, 0, 1});
    for (int x = 0; x < width - 1; ++x) {
        // Column 258 divided by 86 gives 3, so the limit of 2 keeps it in the last blend, which is
        // 87 columns long instead of 86.
        int from = std::min(x / third, 2) * third;
        float length = float(from == 2 * third ? width - 1 - from : third), fraction = float(x - from) / length;
        float colors[3] = {0, 0, 0};
        colors[from / third] = 1 - fraction;
        // The remainder leads the third blend from blue back to red.
        colors[(from / third + 1) % 3] = fraction;
        row[size_t(x)] = {colors[0], colors[1], colors[2], 1};
    }
    std::vector<Color> all;
    for (int y = 0; y < height; ++y) all.insert(all.end(), row.begin(), row.end());
    return all;
}

Color ColorHue::GetColorBySliderValue(float value) {
    // The clamp keeps the column inside the strip: a value of 1 reads column 258 and a value of 0
    // reads column 0.
    return strip().pixel(int(clamp(value, 0.001f, 0.999f) * (width - 1)), 0);
}

// Searches for the pixel nearest to the colour. Of equally near pixels the first is kept, so pure
// red gives 0 although the last column is red too.
float ColorHue::GetSliderValueByColor(const Color& targetColor) {
    int found = 0;
    float least = std::numeric_limits<float>::max();
    for (int x = 0; x < width; ++x) {
        float away = glm::length(components(strip().pixel(x, 0)) - components(targetColor));
        if (away < least) least = away, found = x;
    }
    return float(found) / (width - 1);
}

// --- colour field

void ColorBoard::begin() {
    if (tex2d) return;
    rectangle = object().getOrAdd<Rectangle>();
    if (SceneObject* mark = circleRect ? nullptr : object().child("Point")) circleRect = mark->getOrAdd<Rectangle>();
    // One pixel per unit of the rectangle lets a marker position serve as a pixel position. The
    // texture must exist before `SetColorPanel` is called below, because that calls `begin` again
    // and would otherwise recurse without end.
    tex2d =
        make<Texture>(std::max(int(rectangle->size().x), 1), std::max(int(rectangle->size().y), 1), PixelFormat::RGB8);
    tex2d->setWrap(WrapMode::Clamp);
    if (auto* image = object().get<RawImage>()) image->setTexture(tex2d);
    SetColorPanel({1, 0, 0, 1});
    if (sliderCRGB) sliderCRGB->onValueChanged.add(*this, &ColorBoard::setHue);
    if (!colorHue) return;
    // Passes on the strip's drag events, so a listener of the field hears about drags on both.
    colorHue->OnDrageEvent.add(*this, [this] { OnDrageEvent(); });
    colorHue->OnEndDrageEvent.add(*this, [this] { OnEndDrageEvent(); });
}

void ColorBoard::SetColorPanel(const Color& endColor) {
    begin();
    int length = tex2d->width(), height = tex2d->height();
    std::vector<Color> colors;
    colors.reserve(size_t(length * height));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < length; ++x) {
            // Blends along the top edge first and then up from black. In a field of 101 by 101
            // pixels with a red hue, x = 50 and y = 100 give (1, 0.5, 0.5), and y = 50 gives half
            // of that. The lower limit of 1 avoids a division by zero in a field one pixel wide or
            // high.
            Color top = lerp(Color{1, 1, 1, 1}, endColor, float(x) / float(std::max(length - 1, 1)));
            Color here = lerp(Color{0, 0, 0, 1}, top, float(y) / float(std::max(height - 1, 1)));
            colors.push_back({here.r, here.g, here.b, 1});
        }
    tex2d->setPixels(colors);
}

// Listeners may set the colour again, for example when two fields show the same colour. That doesn't notify them a
// second time.
void ColorBoard::notify() {
    if (std::exchange(isNotifying, true)) return;
    guarded("a new colour", [this] { OnColorChanged(GetBoardColor()); });
    isNotifying = false;
}

void ColorBoard::setHue(float value) {
    if (!colorHue) return;
    SetColorPanel(colorHue->GetColorBySliderValue(value));
    notify();
}

// Moves the marker and switches to the pure hue before listeners are notified, because they receive the colour below
// the marker.
void ColorBoard::SetPanelHSV(const Color& color) {
    begin();
    float most = std::max({color.r, color.g, color.b}), least = std::min({color.r, color.g, color.b}),
          range = most - least;
    float hue = 0;
    if (range > 0) {
        if (most == color.r) hue = (color.g - color.b) / range;
        else if (most == color.g) hue = 2 + (color.b - color.r) / range;
        else hue = 4 + (color.r - color.g) / range;
        // Adding 1 before the remainder lifts negative hues into the range from 0 to 1. For (1, 0,
        // 0.5) the hue is -0.5, which becomes 0.917.
        hue = std::fmod(hue / 6 + 1, 1.0f);
    }
    // Stretches the channels so that the least becomes 0 and the greatest 1: (0.2, 0.4, 0.8) gives
    // (0, 0.33, 1). Its saturation is 0.75, so the marker goes to 75 % of the width and 80 % of
    // the height. A grey has no hue and falls back to red.
    auto fraction = [&](float channel) { return range > 0 ? (channel - least) / range : 0; };
    Color pure = range > 0 ? Color{fraction(color.r), fraction(color.g), fraction(color.b), 1} : Color{1, 0, 0, 1};
    float saturation = most > 0 ? range / most : 0;
    if (circleRect)
        circleRect->setAnchoredPosition(
            GetClampPosition({saturation * float(tex2d->width()), most * float(tex2d->height())}));
    // The slider notifies its own listeners of the hue. This field's listeners are only notified of the final colour.
    bool wasNotifying = std::exchange(isNotifying, true);
    if (sliderCRGB) sliderCRGB->setValue(hue);
    // Restores the earlier value instead of false, because a listener may have called this method
    // during `notify`.
    isNotifying = wasNotifying;
    // Has to follow the slider's change, whose listener may have painted the field with the
    // strip's nearest pixel instead of the exact hue.
    SetColorPanel(pure);
    notify();
}

Color ColorBoard::GetColorByPosition(Vector2 pos) {
    begin();
    return tex2d->pixel(int(pos.x), int(pos.y));
}

Vector2 ColorBoard::GetClampPosition(Vector2 touchPos) {
    begin();
    Vector2 size = rectangle->size();
    return {clamp(touchPos.x, 0.001f, size.x), clamp(touchPos.y, 0.001f, size.y)};
}

Color ColorBoard::GetBoardColor() {
    begin(); // finds the marker
    return GetColorByPosition(circleRect ? circleRect->anchoredPosition() : Vector2(0));
}

void ColorBoard::moveMarker(PointerEvent& data) {
    if (!circleRect) return;
    if (data.pointerPressRaycast.isValid()) {
        // The point below the pointer now is preferred, and the point of the press is used when
        // there is none.
        auto now = worldPointOn(*rectangle, data.position, data.pressEventCamera());
        circleRect->object().setPosition(now.value_or(data.pointerPressRaycast.worldPosition));
    }
    // The marker was placed in world space, so its anchored position is read back and limited to
    // the field before listeners get the colour.
    circleRect->setAnchoredPosition(GetClampPosition(circleRect->anchoredPosition()));
    notify();
}

void ColorBoard::OnPointerClick(PointerEvent& data) {
    moveMarker(data);
    OnEndDrageEvent();
}

void ColorBoard::OnDrag(PointerEvent& data) {
    moveMarker(data);
    OnDrageEvent();
}

void ColorBoard::OnEndDrag(PointerEvent&) {
    double now = world().clock.unscaledTime;
    // With 0.3 seconds, an end at 10.2 is dropped after one reported at 10.0. A dropped end leaves
    // `lastTime` alone, so repeated ends can't extend the wait. Clicks report their end without
    // this limit.
    if (now - lastTime < coldTime) return;
    lastTime = now;
    OnEndDrageEvent();
}

DESCRIBE(ColorHue, Component) {
    EVENTS(OnDrageEvent, OnEndDrageEvent);
    METHODS(GetColorBySliderValue, GetSliderValueByColor, CalcArrayColor);
    extension<&pointerCall<Self, &Self::OnDrag>>("OnDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnEndDrag>>("OnEndDrag").defaults(nullptr);
}

DESCRIBE(ColorBoard, Component) {
    FIELDS(sliderCRGB, colorHue, circleRect, coldTime);
    field<&Self::lastTime>("lastTime").isStored = false;
    EVENTS(OnColorChanged, OnDrageEvent, OnEndDrageEvent);
    METHODS(SetColorPanel, SetPanelHSV, GetColorByPosition, GetClampPosition, GetBoardColor);
    extension<&pointerCall<Self, &Self::OnPointerClick>>("OnPointerClick").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnDrag>>("OnDrag").defaults(nullptr);
    extension<&pointerCall<Self, &Self::OnEndDrag>>("OnEndDrag").defaults(nullptr);
}
