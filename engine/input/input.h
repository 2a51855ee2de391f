#pragma once

#include "engine/input/device.h"
#include "engine/scene/world.h"

#include <bitset>
#include <optional>

namespace engine {

// Keys that type a character have that character's number: `Key::A` is 'a', 97.
enum class Key : int32_t {
    None = 0,
    Backspace = 8,
    Tab = 9,
    Enter = 13,
    Escape = 27,
    Space = 32,
    Quote = 39,
    Comma = 44,
    Minus,
    Period,
    Slash,
    Digit0 = 48,
    Digit1,
    Digit2,
    Digit3,
    Digit4,
    Digit5,
    Digit6,
    Digit7,
    Digit8,
    Digit9,
    Semicolon = 59,
    Equals = 61,
    LeftBracket = 91,
    Backslash,
    RightBracket,
    Backquote = 96,
    A = 97,
    B,
    C,
    D,
    E,
    F,
    G,
    H,
    I,
    J,
    K,
    L,
    M,
    N,
    O,
    P,
    Q,
    R,
    S,
    T,
    U,
    V,
    W,
    X,
    Y,
    Z,
    Delete = 127,
    UpArrow = 273,
    DownArrow,
    RightArrow,
    LeftArrow,
    Insert,
    Home,
    End,
    PageUp,
    PageDown,
    F1 = 282,
    F2,
    F3,
    F4,
    F5,
    F6,
    F7,
    F8,
    F9,
    F10,
    F11,
    F12,
    RightShift = 303,
    LeftShift,
    RightCtrl,
    LeftCtrl,
    RightAlt,
    LeftAlt,
    Count = 320
};
enum class MouseButton : int32_t { Left, Right, Middle, Back, Forward, Count };
enum class TouchPhase : int32_t { None, Began, Moved, Ended, Canceled, Stationary };

struct Touch {      // in pixels, from the lower left corner of the screen
    int finger = 0; // 0 to 9
    Vector2 position{0}, delta{0}, startPosition{0};
    float pressure = 1;
    TouchPhase phase = TouchPhase::None;
    bool isOver() const { return phase == TouchPhase::Ended || phase == TouchPhase::Canceled; }
};

// A set of buttons: which are held, and which have changed in this frame. After a quick tap, a button went down and up
// in the same frame.
template <class Button> class Buttons {
public:
    bool isHeld(Button b) const { return has(held, b); }
    bool wentDown(Button b) const { return has(down, b); }
    bool wentUp(Button b) const { return has(up, b); }
    bool any() const { return held.any() || down.any(); }

private:
    friend class Input;
    using Set = std::bitset<size_t(Button::Count)>;
    static bool has(const Set& set, Button b) { return size_t(b) < set.size() && set[size_t(b)]; }
    void report(Button b, bool isDown) {
        if (size_t(b) >= held.size() || held[size_t(b)] == isDown) return;
        held[size_t(b)] = isDown;
        (isDown ? down : up)[size_t(b)] = true;
    }
    void releaseAll() {
        up |= held;
        held.reset();
    }
    void beginFrame(Buttons& next) {
        *this = next;
        next.down.reset();
        next.up.reset();
    }
    Set held, down, up;
};

// All input of the player: world.part<Input>(). Reports from drivers, recordings and tests take effect in the next
// frame and last until the next report. Nothing changes within a frame.
class Input {
public:
    explicit Input(World& world);
    World& world;

    // --- headsets, tracked controllers, game controllers, in the order in which they were connected
    const std::vector<Keep<InputDevice>>& devices() const { return theDevices; }
    InputDevice* device(uint32_t traits) const; // the first with all of these traits, or null
    // The largest value of a control among all devices with these traits; a player may use any of several controllers.
    Vector2 largest(uint32_t traits, Control control) const;
    // True if the player wears a headset. Without any headset, `emulatesHeadset` decides.
    bool isHeadsetWorn() const;
    bool emulatesHeadset = true; // false on a standalone headset, whose own device connects later

    // --- keyboard and mouse
    Buttons<Key> keys;
    Buttons<MouseButton> mouse;
    Vector2 mousePosition{0}, mouseDelta{0}; // pixels, from the lower left corner
    Vector2 scroll{0};                       // in notches
    std::string typedText;                   // typed in this frame, in the player's keyboard layout; UTF-8
    // The text field that receives the keys; null when the game receives them.
    Ref<Object> typist;
    // Whether the game should react to a key: it is pressed, and no text field receives the keys.
    bool plays(Key key) const { return !typist && (keys.isHeld(key) || keys.wentDown(key)); }
    bool showsCursor = true, locksCursor = false; // applied by the window

    // --- touches: a finger keeps its number and its place in the list from touch-down until the frame after its end
    const std::vector<Touch>& touches() const { return readsTouches ? theTouches : noTouches; }
    const std::vector<Touch>& allTouches() const { return theTouches; } // also when `readsTouches` is false; for panels
    bool readsTouches = false;                                          // whether `touches` returns anything
    bool mouseTouches = false;                                          // the left mouse button acts as a finger
    bool hasTouchscreen = false;                                        // set by the driver

    // Reads an axis: "Horizontal" and "Vertical" from keys and sticks, "Mouse X", "Mouse Y" and "Mouse ScrollWheel".
    float axis(std::string_view name) const;

    // --- for drivers, recordings and tests
    void report(Key key, bool isDown) { nextKeys.report(key, isDown); }
    void report(MouseButton button, bool isDown);
    void moveMouse(Vector2 position) { moveMouse(position, position - nextMousePosition); }
    void moveMouse(Vector2 position, Vector2 delta); // a locked cursor has a delta, although it doesn't move
    void turnWheel(Vector2 notches) { nextScroll += notches; }
    void type(std::string_view text) { nextText += text; }
    // `contact` is any number that identifies the finger until it is lifted.
    void report(int64_t contact, TouchPhase phase, Vector2 position, float pressure = 1);
    InputDevice& connect(uint32_t traits, std::string name);
    void disconnect(InputDevice& device);
    void releaseAll(); // for when the window loses the focus, because later key releases are not reported
    // Ends all touches without a click. For when the screen is turned or resized: a resting finger is then at other
    // coordinates, which would look like a fast movement.
    void cancelTouches();
    bool hasKeyboard = true, hasMouse = true;

private:
    struct Contact {
        int64_t id;
        Touch shown;
        Vector2 position;                  // the latest position
        TouchPhase end = TouchPhase::None; // already reported, but not yet in `shown`
    };
    Contact* contact(int64_t id);
    void beginFrame();
    void beginTouches();

    std::vector<Keep<InputDevice>> theDevices;
    std::vector<Touch> theTouches;
    static const std::vector<Touch> noTouches;
    std::vector<Contact> contacts;
    Buttons<Key> nextKeys;
    Buttons<MouseButton> nextMouse;
    Vector2 nextMousePosition{0}, nextMouseDelta{0}, nextScroll{0};
    // The mouse's position when a button was pressed or released since the last frame; it may have moved on.
    std::optional<Vector2> clickPosition;
    std::string nextText;
};

}
