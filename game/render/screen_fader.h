#pragma once

#include "engine/scene/routine.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas.h"
#include "engine/ui/image.h"

namespace Hestan {

// Covers the player's view with a colour, and uncovers it again. "In" fades the colour in.
class ScreenFader : public engine::Component {
public:
    bool FadeOnSceneLoaded = true; // begins covered, and uncovers after each scene load
    engine::Color FadeColor{0, 0, 0, 1};
    float FadeInSpeed = 1, FadeOutSpeed = 2; // shares a second
    bool bAutoFadeToWhite = false;           // uncovers by itself after the next cover
    float SceneFadeInDelay = 1;              // seconds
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
    engine::Keep<engine::RunningRoutine> fadeRoutine, uncovering; // none once they are over
};

}
