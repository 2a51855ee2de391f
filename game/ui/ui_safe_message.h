#pragma once

#include "engine/ui/canvas.h"

// The notice about safe play, shown after the logo. It fades out when the player confirms it, or after three seconds,
// and then the game starts.
class UISafeMessage : public engine::Component {
public:
    bool loging = false; // true when the notice was confirmed
    engine::Ref<engine::CanvasGroup> cg;
    engine::Ref<engine::SceneObject> headsetText, screenText; // the notice's text with and without a headset
    engine::Ref<engine::SceneObject> controllerHint; // explains which button confirms; shown only with a controller

    void onEnable() override { chooseTexts(); } // the notice is drawn once before its first frame callback
    void onStart() override { start(confirmByItself()); }
    void onFrame() override;

private:
    void chooseTexts();
    void LoginIn();
    engine::Routine confirmByItself();
    engine::Routine FadeOutCanvasGroup();
};
