#pragma once

#include "engine/scene/world.h"

// What the player reads when the game cannot start, with the one way on. It needs nothing but the engine: content may
// be what is missing. Mouse, finger, Enter and the controllers' first buttons press its button.
class StartMessage : public engine::Component {
public:
    std::string text, button;
    std::function<void()> onPressed; // it has gone by then

    static inline engine::PerWorld<bool> isInTheWay; // the game has not started, and does not without its player

    static void giveUp(engine::World& world, const std::string& text); // nothing is left to try
    static StartMessage& show(engine::World& world, std::string text, std::string button,
                              std::function<void()> onPressed);
    static engine::Rect showBox(engine::World& world,
                                const std::string& text); // the text in the middle of the screen, with room below it
    void press();
    void onGui() override;

private:
    bool isHeld = true;
};
