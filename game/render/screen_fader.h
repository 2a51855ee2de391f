#pragma once

#include "engine/scene/routine.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas.h"
#include "engine/ui/image.h"

namespace Hestan {

// Fades the player's view to a colour and back. "Fade in" means that the colour appears.
class ScreenFader : public engine::Component {
public:
    bool FadeOnSceneLoaded = true; // covers the view at each scene load, then fades out
    engine::Color FadeColor{0, 0, 0, 1};
    float FadeInSpeed = 1, FadeOutSpeed = 2; // opacity per second
    bool bAutoFadeToWhite = false;           // fades out by itself after the next fade-in
    float SceneFadeInDelay = 1;              // seconds between a scene load and the fade-out
    std::string faderName = "ScreenFader";
    engine::Keep<engine::Function> luaOnFadeInCmp; // called once, when the view is covered

    virtual void initialize();
    virtual void DoFadeIn();
    virtual void DoFadeOut();
    virtual void SetFadeLevel(float fadeLevel);
    virtual void updateImageAlpha(float alphaValue);
    void SetSceneAlpha(float alphaValue, bool bStopFading);

    void onCreate() override { initialize(); }
    void onEnable() override;
    void onDisable() override;

private:
    void fadeTo(float level);
    engine::Routine fade(float from, float to);
    engine::Routine uncover(float wait);
    void OnSceneLoaded(engine::SceneObject&);
    void stopFading();
    engine::Ref<engine::SceneObject> fadeObject;
    engine::Ref<engine::CanvasGroup> canvasGroup;
    engine::Ref<engine::Image> fadeImage;
    engine::Keep<engine::RunningRoutine> fadeRoutine, uncovering; // null when not running
};

}
