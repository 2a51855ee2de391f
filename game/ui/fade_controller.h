#pragma once

#include "engine/graphics/camera.h"
#include "engine/ui/image.h"

// An image in front of the eyes that darkens the whole view, mainly for scene changes.
class FadeController : public engine::Component {
public:
    float fadeDuration = 1.5f;   // seconds
    float fadIngDuration = 1.5f; // no effect; scripts and content may set it
    float canvasDistance = 1;    // metres from the eyes
    // True: the image follows the head. False: it stays where it was created, facing the head's direction at that time.
    bool followHeadRotation = true;
    engine::Ref<engine::Image> fadeImage;
    engine::Ref<engine::Canvas> canvas;

    // Darkens the view if `fadeOut` is true, otherwise clears it.
    void StartFade(bool fadeOut, std::function<void()> onComplete = {});
    void TransitionToScene(const std::string& sceneName);
    void SetAlpha(float alpha);
    void UpdateCanvasPosition();
    void InitializeCanvas();

    void onCreate() override;
    void onEnable() override;
    void onFrame() override;

private:
    engine::Routine fade(bool fadeOut, std::function<void()> onComplete);
    engine::RoutineHandle currentFadeRoutine;
    std::function<void()> restartFade; // restarts the current fade; null when it has finished
    engine::Ref<engine::Camera> vrCamera;
};
