/*
 * Keeps the notice's texts matched to the connected devices and leads on to the game. A button
 * press and the timer both end in `LoginIn`, which starts the fade that finally calls the
 * launcher.
 */
#include "game/ui/ui_safe_message.h"

#include "engine/input/input.h"
#include "game/base/launcher.h"
#include "game/controls/input_bridge.h"

using namespace engine;

void UISafeMessage::chooseTexts() {
    auto& input = world().part<Input>();
    bool hasHeadset = input.device(InputDevice::Head);
    if (headsetText) headsetText->setActive(hasHeadset);
    if (screenText) screenText->setActive(!hasHeadset);
    if (controllerHint) controllerHint->setActive(input.device(InputDevice::InHand));
}

void UISafeMessage::onFrame() {
    chooseTexts();
    if (Hestan::InputBridge::Instance().AButtonDown) LoginIn();
}

Routine UISafeMessage::confirmByItself() {
    co_await seconds(3);
    LoginIn();
}

void UISafeMessage::LoginIn() {
    // The timer still fires after a button press, and must not start a second fade.
    if (loging) return;
    loging = true;
    start(FadeOutCanvasGroup());
}

Routine UISafeMessage::FadeOutCanvasGroup() {
    float from = cg ? cg->alpha : 0;
    for (float elapsed = 0; elapsed < 1;) {
        elapsed += world().clock.frameTime;
        // With a starting alpha of 0.8, half a second gives 0.4.
        if (cg) cg->alpha = from * (1 - smoothStep(0, 1, elapsed));
        co_await nextFrame();
    }
    if (cg) cg->alpha = 0;
    if (auto& launcher = *Varnholt::Launcher::running) launcher->BeginEnterGame();
}

DESCRIBE(UISafeMessage, Component) { FIELDS(loging, cg, headsetText, screenText, controllerHint); }
