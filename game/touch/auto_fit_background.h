#pragma once

#include "engine/ui/canvas.h"
#include "engine/ui/image.h"

namespace Palmvane::UI {

// Fits a background to the screen in either orientation, without distorting its image.
class AutoFitBackgroundSize : public engine::Component {
public:
    bool fitToScreenHeight = true; // true: fit the height; false: fit the width
    bool centerBackground = true;
    bool useImageAspectRatio = true;
    float customAspectRatio = 1.78f; // width divided by height
    bool showDebugInfo = false;

    void FitBackgroundToScreen();
    void SetCustomAspectRatio(float ratio);
    void SetFitToScreenHeight(bool fitToHeight);
    void SetCenterBackground(bool center);
    float GetCurrentAspectRatio() const { return aspectRatio; }
    engine::Vector2 GetCurrentBackgroundSize() const;

    void onCreate() override;
    void onStart() override;
    void onFrame() override;

private:
    void findParts();
    void measure();
    float ratio() const;
    void fit();
    engine::Ref<engine::Rectangle> rectTransform;
    engine::Ref<engine::Image> backgroundImage;
    engine::Ref<engine::RawImage> backgroundRawImage;
    engine::Ref<engine::Canvas> parentCanvas;
    engine::Vector2 lastScreen{0};
    float aspectRatio = 1;
    bool isInitialized = false;
};

}
