#pragma once

#include "engine/ui/canvas.h"

// The notice about safe play that follows the logo. Once the player has confirmed it, or after three seconds, it fades
// and the game is entered.
class UISafeMessage : public engine::Component {
public:
    bool loging = false; // confirmed
    engine::Ref<engine::CanvasGroup> cg;
    engine::Ref<engine::SceneObject> controllerHint; // says which button confirms: for those who have one

    void onStart() override { start(confirmByItself()); }
    void onFrame() override;

private:
    void LoginIn();
    engine::Routine confirmByItself();
    engine::Routine FadeOutCanvasGroup();
};
