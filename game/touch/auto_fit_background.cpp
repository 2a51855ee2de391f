/*
 * Sizes a UI rectangle so that one side matches the canvas and the other follows from an aspect
 * ratio. onCreate finds the components and measures the ratio, onStart fits for the first time,
 * and onFrame fits again when the screen size changes. fit only reads the stored ratio, so a
 * sprite that is exchanged later counts only after FitBackgroundToScreen has measured again.
 */
#include "game/touch/auto_fit_background.h"

#include "engine/graphics/camera.h"

using namespace engine;

namespace Palmvane::UI {

void AutoFitBackgroundSize::onCreate() {
    findParts();
    measure();
}

void AutoFitBackgroundSize::findParts() {
    rectTransform = object().get<Rectangle>();
    backgroundImage = object().get<Image>();
    backgroundRawImage = object().get<RawImage>();
    parentCanvas = object().inParents<Canvas>();
    if (!parentCanvas) logWarning("AutoFitBackgroundSize: No Canvas found in parent hierarchy!");
}

// Looks at the sprite, then the raw texture, then the rectangle, and uses the first that exists. A
// sprite of 1920 by 1080 gives about 1.78. If the chosen one has a side of 0, the result is
// customAspectRatio, and the later sources are not tried.
float AutoFitBackgroundSize::ratio() const {
    auto of = [](float width, float height) { return width > 0 && height > 0 ? width / height : 0; };
    float found = 0;
    if (useImageAspectRatio) {
        if (backgroundImage && backgroundImage->sprite()) {
            Vector2 size = backgroundImage->sprite()->size();
            found = of(size.x, size.y);
        } else if (backgroundRawImage && backgroundRawImage->texture()) {
            found = of(float(backgroundRawImage->texture()->width()), float(backgroundRawImage->texture()->height()));
        } else if (rectTransform) {
            found = of(rectTransform->size().x, rectTransform->size().y);
        }
    }
    return found > 0 ? found : customAspectRatio;
}

void AutoFitBackgroundSize::measure() {
    if (!rectTransform) findParts();
    // A customAspectRatio of 0 or less can come back from ratio. The previous value then stays,
    // initially 1, because fit divides by it.
    if (float found = ratio(); found > 0) aspectRatio = found;
    if (showDebugInfo) logInfo("Calculated aspect ratio: {0}", aspectRatio);
}

void AutoFitBackgroundSize::fit() {
    if (!rectTransform) return;
    if (parentCanvas) parentCanvas->root().placeOnScreen(); // it follows a changed screen only later in the frame
    Vector2 canvas = parentCanvas ? parentCanvas->rectangle().size() : screenSize();
    // On a canvas of 1080 by 1920 with a ratio of 1.5, fitting the height gives 2880 by 1920,
    // which reaches past the sides, and fitting the width gives 1080 by 720, which leaves space
    // above or below.
    Vector2 size =
        fitToScreenHeight ? Vector2(canvas.y * aspectRatio, canvas.y) : Vector2(canvas.x, canvas.x / aspectRatio);
    rectTransform->setSize(size);
    if (centerBackground) rectTransform->setAnchoredPosition({0, 0});
    if (showDebugInfo)
        logInfo("Background fitted. Canvas size: {0}, Background size: {1}, Aspect ratio: {2}", canvas, size,
                aspectRatio);
}

void AutoFitBackgroundSize::FitBackgroundToScreen() {
    measure();
    fit();
}

void AutoFitBackgroundSize::SetCustomAspectRatio(float ratio) {
    if (!isFinite(ratio) || ratio <= 0) return;
    customAspectRatio = aspectRatio = ratio;
    // Otherwise the next FitBackgroundToScreen would measure the image again and replace the ratio
    // set here.
    useImageAspectRatio = false;
    fit();
}

void AutoFitBackgroundSize::SetFitToScreenHeight(bool fitToHeight) {
    fitToScreenHeight = fitToHeight;
    fit();
}
void AutoFitBackgroundSize::SetCenterBackground(bool center) {
    centerBackground = center;
    // Turning centring off leaves the background where it is.
    if (center && rectTransform) rectTransform->setAnchoredPosition({0, 0});
}
Vector2 AutoFitBackgroundSize::GetCurrentBackgroundSize() const {
    return rectTransform ? rectTransform->sizeDelta() : Vector2(0);
}

void AutoFitBackgroundSize::onStart() {
    // Remembered so that onFrame does not repeat this fit while the screen stays the same.
    lastScreen = screenSize();
    fit();
    isInitialized = true;
}

void AutoFitBackgroundSize::onFrame() {
    Vector2 screen = screenSize();
    if (isInitialized && screen == lastScreen) return;
    lastScreen = screen;
    isInitialized = true;
    if (showDebugInfo)
        logInfo("Screen changed detected. New size: {0}x{1}, Orientation: {2}", screen.x, screen.y,
                screen.x > screen.y ? "LandscapeLeft" : "Portrait");
    fit();
}

}

using namespace Palmvane::UI;
DESCRIBE(Palmvane::UI::AutoFitBackgroundSize, Component) {
    FIELDS(fitToScreenHeight, centerBackground, useImageAspectRatio, customAspectRatio, showDebugInfo);
    METHODS(FitBackgroundToScreen);
    // A second name for the same method.
    method<&Self::FitBackgroundToScreen>("ManualFit");
    METHODS(SetCustomAspectRatio, SetFitToScreenHeight, SetCenterBackground, GetCurrentAspectRatio,
            GetCurrentBackgroundSize);
}
