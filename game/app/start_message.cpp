/*
 * Shows a box with a text and one button, and holds `isBlockingStart` true until the button is
 * pressed. `show` creates the object, `onGui` draws it and looks for a press on every call, and
 * `press` closes it and then runs the callback. `showBox` needs no message object, so other
 * screens can draw the same box.
 */
#include "game/app/start_message.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/on_screen.h"
#include "game/app/boot_loader.h"

#include <cmath>

using namespace engine;

StartMessage& StartMessage::show(World& world, std::string text, std::string button, std::function<void()> onPressed) {
    StartMessage& message = world.create("StartMessage").add<StartMessage>();
    message.text = std::move(text);
    message.button = std::move(button);
    message.onPressed = std::move(onPressed);
    *isBlockingStart = true;
    return message;
}

// The advice to restart is added only if there is an update server to get one from. `press` clears
// the flag before it runs the callback, so the callback sets it again before quitting.
void StartMessage::giveUp(World& world, const std::string& text) {
    std::string advice = "\nStart the game again to get an update.\n请重新启动游戏以获取更新。";
    show(world, BootLoader::hasUpdateServer() ? text + advice : text, "Quit 退出", [] {
        *isBlockingStart = true;
        World::current().quit();
    });
}

// Looks at all devices together: while one button is held, pressing a second one is not a new
// press.
static bool isButtonHeld(const Input& input) {
    for (auto& device : input.devices())
        if (device->isOn(Control::PrimaryButton) || device->isOn(Control::ButtonSouth)) return true;
    return false;
}

Rect StartMessage::showBox(World& world, const std::string& text) {
    OnScreen& screen = world.part<OnScreen>();
    Vector2 size = screenSize();
    // 1280 x 720 gives 1 and 2560 x 1440 gives 2, which makes the box 1120 x 400. Smaller screens
    // stay at 1, and there the width shrinks to leave 10 pixels on each side.
    float unit = std::max(std::sqrt(size.x * size.y / (1280 * 720)), 1.0f); // pixels; more on a phone's fine screen
    Vector2 box(std::min(size.x - 20, 560 * unit), 200 * unit);
    Rect area{(size.x - box.x) / 2, (size.y - box.y) / 2, box.x, box.y};
    screen.square(area, {0.06f, 0.1f, 0.12f, 0.95f});
    screen.show({{area.x + 20 * unit, area.y + 16 * unit, area.width - 40 * unit, 110 * unit},
                 text,
                 {1, 1, 1, 1},
                 {0, 0, 0, 0},
                 22 * unit,
                 Alignment::MiddleCenter});
    // The text ends at 126 units, so this area, from 134 to 184 of the box's 200, stays clear of
    // it.
    return {area.x + 40 * unit, area.y + 134 * unit, area.width - 80 * unit, 50 * unit};
}

void StartMessage::onGui() {
    OnScreen& screen = world().part<OnScreen>();
    Rect area = showBox(world(), text);
    float width = 4.4f * area.height;
    Rect place{area.x + (area.width - width) / 2, area.y, width, area.height};
    const Input& input = world().part<Input>();
    // A button that was already held when the message appeared doesn't count.
    bool wasHeld = std::exchange(isHeld, isButtonHeld(input));
    float edge = 0.06f * area.height;
    screen.square({place.x - edge, place.y - edge, place.width + 2 * edge, place.height + 2 * edge},
                  {0.2f, 0.75f, 0.75f, 1}); // the button's own colour hardly differs from the box
    bool isClicked = screen.button(place, button, 0.4f * area.height);
    if (isClicked || input.keys.wentDown(Key::Enter) || (isHeld && !wasHeld)) press();
}

void StartMessage::press() {
    // The callback is moved to a local first, because its owner is destroyed before it runs. It
    // runs last so that it may show another message, whose flag then stays true.
    auto call = std::exchange(onPressed, {});
    *isBlockingStart = false;
    object().destroy();
    if (call) call();
}

DESCRIBE(StartMessage, Component) {
    FIELDS(text, button);
    METHODS(press);
}
