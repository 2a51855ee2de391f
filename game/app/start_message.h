#pragma once

#include "engine/scene/world.h"

// A message with one button, shown when the game cannot start. It uses no content, because that may be missing. Mouse,
// touch, Enter and the controllers' primary buttons press the button.
class StartMessage : public engine::Component {
public:
    std::string text, button;
    std::function<void()> onPressed; // called once the message has closed

    // True while a message is shown. Stays true when the player then quits, so that the program reports a failure.
    static inline engine::PerWorld<bool> isBlockingStart;

    // Shows the text with a button that quits the game.
    static void giveUp(engine::World& world, const std::string& text);
    static StartMessage& show(engine::World& world, std::string text, std::string button,
                              std::function<void()> onPressed);
    // Draws a box with the text in the middle of the screen. Returns the free area below the text.
    static engine::Rect showBox(engine::World& world, const std::string& text);
    void press();
    void onGui() override;

private:
    bool isHeld = true;
};
