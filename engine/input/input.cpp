/*
 * Collects what drivers, recordings and tests report between frames and shows it to the game one
 * frame at a time. Reports go into the `next...` members, the click position and the contacts;
 * `beginFrame`, run in the input stage, moves them into the public state. Held buttons and the
 * mouse position carry over, whereas movement, wheel steps and text are emptied once shown. The
 * left mouse button can also feed the touch list, so that a click passes through the same contact
 * code as a finger.
 */
#include "engine/input/input.h"

#include <algorithm>

namespace engine {

static constexpr int64_t mouseContact = INT64_MIN; // the finger that the mouse emulates
static constexpr int maxFingers = 10;
const std::vector<Touch> Input::noTouches;

Input::Input(World& world) : world(world) {
    world.at(Stage::Input, [this] { beginFrame(); });
}

void Input::beginFrame() {
    for (auto& device : theDevices) device->beginFrame();
    keys.beginFrame(nextKeys);
    mouse.beginFrame(nextMouse);
    // If a button changed, this frame shows the mouse where that happened; the position it has
    // moved on to waits for the next frame.
    mousePosition = std::exchange(clickPosition, {}).value_or(nextMousePosition);
    mouseDelta = std::exchange(nextMouseDelta, Vector2(0));
    scroll = std::exchange(nextScroll, Vector2(0));
    typedText = std::exchange(nextText, {});
    beginTouches();
}

// --- devices

InputDevice* Input::device(uint32_t traits) const {
    for (auto& device : theDevices)
        if ((device->traits & traits) == traits) return device;
    return nullptr;
}
Vector2 Input::largest(uint32_t traits, Control control) const {
    Vector2 largest(0);
    for (auto& device : theDevices)
        if ((device->traits & traits) == traits)
            if (Vector2 value = device->axis(control); length(value) > length(largest)) largest = value;
    return largest;
}
InputDevice& Input::connect(uint32_t traits, std::string name) {
    return *theDevices.emplace_back(make<InputDevice>(traits, std::move(name)));
}
void Input::disconnect(InputDevice& device) {
    // Holds the device while it leaves the list, so that `destroy` isn't called on an object that
    // is already freed.
    Keep<InputDevice> gone = &device;
    std::erase_if(theDevices, [&](auto& d) { return d == gone; });
    gone->destroy();
}

bool Input::isHeadsetWorn() const {
    InputDevice* headset = device(InputDevice::Head);
    if (!headset) return emulatesHeadset;
    // A headset that can't sense presence counts as worn once it has been tracked.
    return headset->has(Control::UserPresence) ? headset->isOn(Control::UserPresence) : headset->wasSeen();
}

// --- mouse

void Input::report(MouseButton button, bool isDown) {
    bool isNews = nextMouse.isHeld(button) != isDown;
    // A press replaces a stored position, a release only fills an empty one. After a press at (10,
    // 10), a move and a release at (50, 10), the frame shows (10, 10).
    if (isNews && (isDown || !clickPosition)) clickPosition = nextMousePosition;
    nextMouse.report(button, isDown);
    if (button != MouseButton::Left) return;
    // Reported even if `mouseTouches` was turned off during the press, or the emulated finger
    // would never lift. Without such a finger it is ignored.
    if (!isDown) report(mouseContact, TouchPhase::Ended, nextMousePosition);
    else if (mouseTouches) report(mouseContact, TouchPhase::Began, nextMousePosition);
}
void Input::moveMouse(Vector2 position, Vector2 delta) {
    nextMousePosition = position;
    nextMouseDelta += delta;
    report(mouseContact, TouchPhase::Moved, position);
}

void Input::releaseAll() {
    nextKeys.releaseAll();
    nextMouse.releaseAll();
    cancelTouches();
}
void Input::cancelTouches() {
    for (Contact& c : contacts)
        if (c.end == TouchPhase::None) c.end = TouchPhase::Canceled;
}

float Input::axis(std::string_view name) const {
    auto keyed = [&](Key less, Key lessToo, Key more, Key moreToo, float stick) {
        // Opposite keys cancel to 0, and then the stick decides: A and D together with the stick
        // at 0.4 give 0.4.
        float value = float(plays(more) || plays(moreToo)) - float(plays(less) || plays(lessToo));
        return value != 0 ? value : stick;
    };
    Vector2 stick = largest(InputDevice::GameController, Control::LeftStick);
    if (name == "Horizontal") return keyed(Key::A, Key::LeftArrow, Key::D, Key::RightArrow, stick.x);
    if (name == "Vertical") return keyed(Key::S, Key::DownArrow, Key::W, Key::UpArrow, stick.y);
    if (name == "Mouse X") return mouseDelta.x * 0.05f; // 20 pixels count as a full deflection
    if (name == "Mouse Y") return mouseDelta.y * 0.05f;
    if (name == "Mouse ScrollWheel") return scroll.y * 0.1f;
    throw Error("there is no axis \"{0}\"", name);
}

// --- touches

Input::Contact* Input::contact(int64_t id) { // only if it still touches the screen
    for (Contact& c : contacts)
        if (c.id == id && c.end == TouchPhase::None) return &c;
    return nullptr;
}

void Input::report(int64_t id, TouchPhase phase, Vector2 position, float pressure) {
    Contact* known = contact(id);
    if (phase == TouchPhase::Began && !known) {
        // Takes the lowest free number. An ended contact keeps its number until its end has been
        // shown, so that a new touch can't be mistaken for it.
        int finger = 0;
        auto isTaken = [&](const Contact& c) { return c.shown.finger == finger; };
        while (std::any_of(contacts.begin(), contacts.end(), isTaken)) ++finger;
        if (finger == maxFingers) return;
        contacts.push_back({id, {finger, position, Vector2(0), position, pressure}, position});
    } else if (known) {
        known->position = position;
        if (phase == TouchPhase::Ended || phase == TouchPhase::Canceled) known->end = phase;
    }
}

void Input::beginTouches() {
    // Drops what the last frame showed as over. A tap that starts and ends between two frames
    // spans three: Began in the first, Ended in the second, gone in the third.
    std::erase_if(contacts, [](const Contact& c) { return c.shown.isOver(); });
    theTouches.clear();
    for (Contact& c : contacts) {
        if (c.shown.phase == TouchPhase::None) {
            c.shown.phase = TouchPhase::Began; // at its start position; later movement follows in the next frame
        } else {
            c.shown.delta = c.position - c.shown.position;
            c.shown.position = c.position;
            c.shown.phase = c.end != TouchPhase::None     ? c.end
                            : c.shown.delta == Vector2(0) ? TouchPhase::Stationary
                                                          : TouchPhase::Moved;
        }
        theTouches.push_back(c.shown);
    }
}

}

DESCRIBE_ENUM(engine::Key, None, Backspace, Tab, Enter, Escape, Space, Quote, Comma, Minus, Period, Slash, Digit0,
              Digit1, Digit2, Digit3, Digit4, Digit5, Digit6, Digit7, Digit8, Digit9, Semicolon, Equals, LeftBracket,
              Backslash, RightBracket, Backquote, A, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P, Q, R, S, T, U, V, W,
              X, Y, Z, Delete, UpArrow, DownArrow, RightArrow, LeftArrow, Insert, Home, End, PageUp, PageDown, F1, F2,
              F3, F4, F5, F6, F7, F8, F9, F10, F11, F12, RightShift, LeftShift, RightCtrl, LeftCtrl, RightAlt, LeftAlt);
DESCRIBE_ENUM(engine::MouseButton, Left, Right, Middle, Back, Forward);
DESCRIBE_ENUM(engine::TouchPhase, None, Began, Moved, Ended, Canceled, Stationary);
