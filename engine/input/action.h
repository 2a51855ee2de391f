#pragma once

#include "engine/input/input.h"
#include "engine/reflect/value.h"

namespace engine {

// The control that gives an action its value: "<XRController>{LeftHand}/{grip}", "<Keyboard>/w", "<Mouse>/delta",
// "<Gamepad>/leftStick/x". Four paths for up, down, left and right together make a stick of four keys.
struct InputBinding {
    std::string path;
    std::string up, down, left, right;

    Vector2 read(const Input& input) const;
    bool operator==(const InputBinding&) const = default;
};

// An action of the player such as walking, looking or gripping, whatever the device. It reads 0 until it is enabled.
class InputAction : public Asset {
public:
    InputAction() = default;
    InputAction(std::string name, std::string path, bool isValue);

    // True for a value, which is performed at each change to something other than 0. False for a button, which is
    // performed when it is pressed.
    bool isValue = true;
    std::vector<InputBinding> bindings; // the binding with the largest value counts
    std::string path() const { return bindings.empty() ? "" : bindings[0].path; } // of the first binding

    void enable();
    void disable();
    bool isEnabled() const { return enabled; }

    float value() const { return value2D().x; }
    Vector2 value2D() const;
    bool isPressed() const;
    bool wasPerformed() const;     // in this frame
    Event<InputAction*> performed; // raised at the start of each frame in which the action is performed

private:
    friend struct EnabledActions;
    void beginFrame(const Input& input);
    Vector2 read(const Input& input) const;
    bool enabled = false, wasPressed = false;
    Vector2 before{0};
    uint64_t performedIn = 0;
};

// A named group of actions, which are enabled and disabled together.
struct InputActionMap {
    std::string name;
    std::vector<Keep<InputAction>> actions;
    void enable() const;
    void disable() const;
};
// Several groups of actions.
class InputActionSet : public Asset {
public:
    std::vector<InputActionMap> maps;
    void enable() const;
    void disable() const;
    InputAction* find(std::string_view name) const; // "jump" in any map, or "player/jump"
};

}
