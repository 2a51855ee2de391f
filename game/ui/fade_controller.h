#pragma once

#include "engine/graphics/camera.h"
#include "engine/ui/image.h"

// A picture right before the eyes that darkens the whole view, for a change of scene above all.
class FadeController : public engine::Component {
public:
    float fadeDuration = 1.5f;      // seconds
    float fadIngDuration = 1.5f;    // seconds that a fade still counts as running once the view is clear
    float canvasDistance = 1;       // metres
    bool followHeadRotation = true; // else it stays where it was made, turned like the head then was
    engine::Ref<engine::Image> fadeImage;
    engine::Ref<engine::Canvas> canvas;

    void StartFade(bool fadeOut, std::function<void()> onComplete = {}); // out: the view goes dark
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
    std::function<void()> unfinished; // begins the present fade anew
    engine::Ref<engine::Camera> vrCamera;
};
