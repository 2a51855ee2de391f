#include "engine/input/sdl_devices.h"

#include "engine/input/dead_zone.h"

#include <SDL.h>

namespace engine {

static Key keyOf(const SDL_Keysym& key) {
    SDL_Keycode code = key.sym;
    // Letters are identified by their position, because W A S D are far apart on a French keyboard and missing on a
    // Russian one. With Ctrl, the printed letter counts if there is one, for shortcuts such as copying.
    bool isLetter = key.scancode >= SDL_SCANCODE_A && key.scancode <= SDL_SCANCODE_Z;
    if (isLetter && !((key.mod & KMOD_CTRL) && code < 128)) code = 'a' + key.scancode - SDL_SCANCODE_A;
    if (code > 0 && code < 128) return Key(code); // the character's number, in SDL as in `Key`
    if (code >= SDLK_F1 && code <= SDLK_F12) return Key(int(Key::F1) + code - SDLK_F1);
    switch (code) {
    case SDLK_UP: return Key::UpArrow;
    case SDLK_DOWN: return Key::DownArrow;
    case SDLK_RIGHT: return Key::RightArrow;
    case SDLK_LEFT: return Key::LeftArrow;
    case SDLK_INSERT: return Key::Insert;
    case SDLK_HOME: return Key::Home;
    case SDLK_END: return Key::End;
    case SDLK_PAGEUP: return Key::PageUp;
    case SDLK_PAGEDOWN: return Key::PageDown;
    case SDLK_RSHIFT: return Key::RightShift;
    case SDLK_LSHIFT: return Key::LeftShift;
    case SDLK_RCTRL: return Key::RightCtrl;
    case SDLK_LCTRL: return Key::LeftCtrl;
    case SDLK_RALT: return Key::RightAlt;
    case SDLK_LALT: return Key::LeftAlt;
    case SDLK_KP_ENTER: return Key::Enter;
    default: return Key::None;
    }
}

static MouseButton buttonOf(uint8_t button) {
    switch (button) {
    case SDL_BUTTON_LEFT: return MouseButton::Left;
    case SDL_BUTTON_RIGHT: return MouseButton::Right;
    case SDL_BUTTON_MIDDLE: return MouseButton::Middle;
    case SDL_BUTTON_X1: return MouseButton::Back;
    case SDL_BUTTON_X2: return MouseButton::Forward;
    default: return MouseButton::Count;
    }
}

static Control controlOf(SDL_GameControllerButton button) {
    switch (button) {
    case SDL_CONTROLLER_BUTTON_A: return Control::ButtonSouth;
    case SDL_CONTROLLER_BUTTON_B: return Control::ButtonEast;
    case SDL_CONTROLLER_BUTTON_X: return Control::ButtonWest;
    case SDL_CONTROLLER_BUTTON_Y: return Control::ButtonNorth;
    case SDL_CONTROLLER_BUTTON_BACK: return Control::Select;
    case SDL_CONTROLLER_BUTTON_START: return Control::Start;
    case SDL_CONTROLLER_BUTTON_LEFTSTICK: return Control::LeftStickPress;
    case SDL_CONTROLLER_BUTTON_RIGHTSTICK: return Control::RightStickPress;
    case SDL_CONTROLLER_BUTTON_LEFTSHOULDER: return Control::LeftShoulder;
    case SDL_CONTROLLER_BUTTON_RIGHTSHOULDER: return Control::RightShoulder;
    default: return Control::Count;
    }
}

// SDL's number of the game controller that the player has used last. Others may be connected too.
static SDL_JoystickID latestPad = -1;

struct SdlDevices::State {
    explicit State(Input& input) : input(input) {
        // Fingers don't emulate the mouse; `Input::mouseTouches` lets the mouse emulate a finger.
        SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
        SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "0");
        if (SDL_InitSubSystem(SDL_INIT_EVENTS | SDL_INIT_GAMECONTROLLER) != 0)
            throw Error("keyboard, mouse and game controllers cannot be read: {0}", SDL_GetError());
        input.hasTouchscreen = SDL_GetNumTouchDevices() > 0;
    }

    ~State() {
        for (auto& [id, pad] : pads) {
            SDL_GameControllerClose(pad.handle);
            if (pad.device) input.disconnect(*pad.device);
        }
        SDL_QuitSubSystem(SDL_INIT_EVENTS | SDL_INIT_GAMECONTROLLER);
    }

    void read() {
        if (!SDL_WasInit(SDL_INIT_VIDEO)) SDL_PumpEvents(); // otherwise the window does this
        else followWindowSize();
        SDL_Event event; // the window reads its own events
        while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_KEYDOWN, SDL_MULTIGESTURE) > 0) handle(event);
        if (SDL_WasInit(SDL_INIT_VIDEO)) reportMissingPresses();
    }

    std::function<void()> takeOver;

private:
    // Returns true if the event is to be ignored. All input is ignored while `takeOver` is set; the first press calls
    // and resets it.
    bool isIgnored(const SDL_Event& event) {
        if (!takeOver || event.type == SDL_CONTROLLERDEVICEADDED || event.type == SDL_CONTROLLERDEVICEREMOVED)
            return false;
        for (uint32_t press : {SDL_KEYDOWN, SDL_MOUSEBUTTONDOWN, SDL_FINGERDOWN, SDL_CONTROLLERBUTTONDOWN})
            if (event.type == press) {
                std::exchange(takeOver, nullptr)();
                break;
            }
        return true;
    }

    struct Pad {
        SDL_GameController* handle = nullptr;
        Ref<InputDevice> device;
    };

    // Converts window coordinates, with y downwards, to pixels with y upwards.
    static Vector2 pixels(uint32_t window, float x, float y, bool isFraction = false) {
        SDL_Window* target = window ? SDL_GetWindowFromID(window) : SDL_GetMouseFocus();
        int width = 1, height = 1, wide = 1, high = 1;
        if (target) {
            SDL_GetWindowSize(target, &width, &height);
            SDL_GetWindowSizeInPixels(target, &wide, &high);
        }
        if (isFraction) return {x * float(wide), (1 - y) * float(high)};
        return {x * float(wide) / float(width), (float(height) - y) * float(high) / float(height)};
    }

    void handle(const SDL_Event& event) {
        if (isIgnored(event)) return;
        switch (event.type) {
        case SDL_KEYDOWN:
        case SDL_KEYUP:
            if (!event.key.repeat) press(event.key.keysym, event.type == SDL_KEYDOWN);
            return;
        case SDL_TEXTINPUT: input.type(event.text.text); return;
        case SDL_MOUSEMOTION:
            input.moveMouse(pixels(event.motion.windowID, float(event.motion.x), float(event.motion.y)),
                            Vector2(event.motion.xrel, -event.motion.yrel));
            return;
        case SDL_MOUSEBUTTONDOWN:
        case SDL_MOUSEBUTTONUP: click(event.button); return;
        case SDL_MOUSEWHEEL: input.turnWheel({event.wheel.preciseX, event.wheel.preciseY}); return;
        case SDL_FINGERDOWN: touch(event.tfinger, TouchPhase::Began); return;
        case SDL_FINGERMOTION: touch(event.tfinger, TouchPhase::Moved); return;
        case SDL_FINGERUP: touch(event.tfinger, TouchPhase::Ended); return;
        case SDL_CONTROLLERDEVICEADDED: plug(event.cdevice.which); return;
        case SDL_CONTROLLERDEVICEREMOVED: unplug(event.cdevice.which); return;
        case SDL_CONTROLLERBUTTONDOWN:
        case SDL_CONTROLLERBUTTONUP: press(event.cbutton); return;
        case SDL_CONTROLLERAXISMOTION: tilt(event.caxis.which); return;
        default: return;
        }
    }

    // Positions are measured from the window's lower left corner, so a new size changes them although nothing moves.
    void followWindowSize() {
        SDL_Window* window = SDL_GetKeyboardFocus();
        if (!window || takeOver) return;
        int width = 0, height = 0, x = 0, y = 0;
        SDL_GetWindowSizeInPixels(window, &width, &height);
        Vector2 before = std::exchange(windowSize, Vector2(width, height));
        if (before == windowSize || before == Vector2(0)) return;
        input.cancelTouches();
        SDL_GetMouseState(&x, &y);
        input.moveMouse(pixels(SDL_GetWindowID(window), float(x), float(y)), Vector2(0));
    }

    // SDL misses the release of a mouse button in another window, and then reports no press when the player uses this
    // button again, only its release. As usual, the click that brings the focus back is ignored.
    void reportMissingPresses() {
        bool wasFocused = std::exchange(isFocused, SDL_GetKeyboardFocus() != nullptr);
        if (isFocused && !missedReleases) return;
        uint32_t held = SDL_GetGlobalMouseState(nullptr, nullptr);
        for (int button = SDL_BUTTON_LEFT; isFocused && wasFocused && button <= SDL_BUTTON_X2; ++button)
            if (missedReleases & held & SDL_BUTTON(button)) input.report(buttonOf(uint8_t(button)), true);
        if (!isFocused) {
            SDL_PumpEvents(); // a release in this window may just have arrived
            missedReleases = SDL_GetMouseState(nullptr, nullptr);
        }
        missedReleases &= ~held;
    }

    void click(const SDL_MouseButtonEvent& event) {
        MouseButton button = buttonOf(event.button);
        bool isPressMissing = isFocused && missedReleases & SDL_BUTTON(event.button);
        missedReleases &= ~SDL_BUTTON(event.button);
        if (isPressMissing) input.report(button, true); // a click within one frame
        input.report(button, event.type == SDL_MOUSEBUTTONDOWN);
    }

    void press(const SDL_Keysym& key, bool isDown) {
        Key& pressed = keys[key.scancode]; // the release reports the same key, even if Ctrl has changed since
        if (isDown || !key.scancode) pressed = keyOf(key);
        input.report(pressed, isDown);
    }
    void touch(const SDL_TouchFingerEvent& finger, TouchPhase phase) {
        input.hasTouchscreen = true;
        input.report(finger.fingerId, phase, pixels(finger.windowID, finger.x, finger.y, true), finger.pressure);
    }

    void plug(int index) {
        SDL_GameController* handle = SDL_GameControllerOpen(index);
        if (!handle) return logWarning("a game controller cannot be read: {0}", SDL_GetError());
        Pad& pad = pads[SDL_JoystickInstanceID(SDL_GameControllerGetJoystick(handle))];
        if (pad.handle) return SDL_GameControllerClose(handle); // it was connected already
        const char* name = SDL_GameControllerName(handle);
        pad = {handle, input.connect(InputDevice::GameController, name ? name : "Game controller")};
    }

    void unplug(SDL_JoystickID id) {
        auto found = pads.find(id);
        if (found == pads.end()) return;
        SDL_GameControllerClose(found->second.handle);
        if (found->second.device) input.disconnect(*found->second.device);
        pads.erase(found);
    }

    void press(const SDL_ControllerButtonEvent& event) {
        auto found = pads.find(event.which);
        if (found == pads.end() || !found->second.device) return;
        latestPad = event.which;
        auto button = SDL_GameControllerButton(event.button);
        if (button >= SDL_CONTROLLER_BUTTON_DPAD_UP && button <= SDL_CONTROLLER_BUTTON_DPAD_RIGHT) {
            auto held = [&](SDL_GameControllerButton b) {
                return float(SDL_GameControllerGetButton(found->second.handle, b));
            };
            found->second.device->set(
                Control::Dpad, Vector2(held(SDL_CONTROLLER_BUTTON_DPAD_RIGHT) - held(SDL_CONTROLLER_BUTTON_DPAD_LEFT),
                                       held(SDL_CONTROLLER_BUTTON_DPAD_UP) - held(SDL_CONTROLLER_BUTTON_DPAD_DOWN)));
        } else if (Control control = controlOf(button); control != Control::Count) {
            found->second.device->set(control, event.state == SDL_PRESSED ? 1.0f : 0.0f);
        }
    }

    void tilt(SDL_JoystickID id) {
        auto found = pads.find(id);
        if (found == pads.end() || !found->second.device) return;
        auto axis = [&](SDL_GameControllerAxis a) {
            return float(SDL_GameControllerGetAxis(found->second.handle, a)) / 32767;
        };
        Vector2 left = withoutDrift({axis(SDL_CONTROLLER_AXIS_LEFTX), -axis(SDL_CONTROLLER_AXIS_LEFTY)}),
                right = withoutDrift({axis(SDL_CONTROLLER_AXIS_RIGHTX), -axis(SDL_CONTROLLER_AXIS_RIGHTY)});
        if (left != Vector2(0) || right != Vector2(0)) latestPad = id;
        InputDevice& device = *found->second.device;
        device.set(Control::LeftStick, left);
        device.set(Control::RightStick, right);
        device.set(Control::LeftTrigger, withFullTravel(axis(SDL_CONTROLLER_AXIS_TRIGGERLEFT)));
        device.set(Control::RightTrigger, withFullTravel(axis(SDL_CONTROLLER_AXIS_TRIGGERRIGHT)));
    }

    Input& input;
    std::map<SDL_JoystickID, Pad> pads;
    std::array<Key, SDL_NUM_SCANCODES> keys{};
    uint32_t missedReleases = 0; // mouse buttons that SDL still regards as held
    bool isFocused = false;      // in the latest frame
    Vector2 windowSize{0};       // pixels
};

// The player's keyboard, for scripts.
struct Keyboard {
    // Returns what is printed on the key that the game calls `letter`: "Z" for "W" on a French keyboard.
    static std::string Label(const std::string& letter) {
        auto typesLatin = [](SDL_Scancode place) {
            SDL_Keycode typed = SDL_GetKeyFromScancode(place);
            return typed > 0 && typed < 0x250;
        };
        SDL_Scancode place = SDL_GetScancodeFromName(letter.c_str());
        // Greek and Hebrew keyboards, for example, also show the Latin letters, in their usual places. They can type
        // punctuation with some of these keys. Without a window, the layout is unknown.
        bool isKnown = place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z && typesLatin(SDL_SCANCODE_A);
        return isKnown && typesLatin(place) ? SDL_GetKeyName(SDL_GetKeyFromScancode(place)) : letter;
    }
};

std::string GameController::Label(const std::string& button) {
    enum Print { Letters, Shapes, FewLetters, Count } print = Letters;
    static constexpr struct {
        Control control;
        const char* labels[Print::Count];
    } buttons[] = {
        {Control::ButtonSouth, {"A", "×", "A"}},     {Control::ButtonEast, {"B", "○", "B"}},
        {Control::ButtonWest, {"X", "□", "X"}},      {Control::ButtonNorth, {"Y", "△", "Y"}},
        {Control::LeftShoulder, {"LB", "L1", "L"}},  {Control::RightShoulder, {"RB", "R1", "R"}},
        {Control::LeftTrigger, {"LT", "L2", "ZL"}},  {Control::RightTrigger, {"RT", "R2", "ZR"}},
        {Control::Start, {"Start", "Options", "+"}},
    };
    int device = 0;
    while (device < SDL_NumJoysticks() && !SDL_IsGameController(device)) ++device;
    SDL_GameController* used = SDL_GameControllerFromInstanceID(latestPad);
    switch (used ? SDL_GameControllerGetType(used) : SDL_GameControllerTypeForIndex(device)) {
    case SDL_CONTROLLER_TYPE_PS3:
    case SDL_CONTROLLER_TYPE_PS4:
    case SDL_CONTROLLER_TYPE_PS5: print = Shapes; break;
    case SDL_CONTROLLER_TYPE_NINTENDO_SWITCH_PRO:
    case SDL_CONTROLLER_TYPE_NINTENDO_SWITCH_JOYCON_PAIR: print = FewLetters; break;
    default: break;
    }
    auto control = controlNamed(button);
    for (auto& known : buttons)
        if (known.control == control) return known.labels[print];
    return button;
}

SdlDevices::SdlDevices(World& world) : state(std::make_shared<State>(world.part<Input>())) {
    world.at(
        Stage::Input,
        [state = std::weak_ptr(state)] {
            if (auto alive = state.lock()) alive->read();
        },
        -2);
}
SdlDevices::~SdlDevices() = default;
void SdlDevices::waitForPlayer(std::function<void()> takeOver) { state->takeOver = std::move(takeOver); }

}

using namespace engine;
DESCRIBE(engine::Keyboard, engine::Record) { method<&Self::Label>("Label"); }
DESCRIBE(engine::GameController, engine::Record) { method<&Self::Label>("Label"); }
