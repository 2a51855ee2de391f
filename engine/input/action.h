#pragma once

#include "engine/input/input.h"
#include "engine/reflect/value.h"

namespace engine {

// Where an action gets its value: "<XRController>{LeftHand}/{grip}", "<Keyboard>/w", "<Mouse>/delta",
// "<Gamepad>/leftStick/x". Four paths together make a stick of four keys.
struct InputBinding {
    std::string path;
    std::string up, down, left, right;

    Vector2 read(const Input& input) const;
    bool operator==(const InputBinding&) const = default;
};

// Something that the player can do, whatever the device: walk, look, grip. It reads 0 until it is enabled.
class InputAction : public Asset {
public:
    InputAction() = default;
    InputAction(std::string name, std::string path, bool isValue);

    bool isValue = true; // a value is performed whenever it changes away from 0, a button when it goes down
    std::vector<InputBinding> bindings;                                           // the one that reads most counts
    std::string path() const { return bindings.empty() ? "" : bindings[0].path; } // of the first binding

    void enable();
    void disable();
    bool isEnabled() const { return enabled; }

    float value() const { return value2D().x; }
    Vector2 value2D() const;
    bool isPressed() const;
    bool wasPerformed() const;     // in this frame
    Event<InputAction*> performed; // as the frame begins

private:
    friend struct EnabledActions;
    void beginFrame(const Input& input);
    Vector2 read(const Input& input) const;
    bool enabled = false, wasPressed = false;
    Vector2 before{0};
    uint64_t performedIn = 0;
};

// Actions that are switched on and off together: maps with a name each.
struct InputActionMap {
    std::string name;
    std::vector<Keep<InputAction>> actions;
    void enable() const;
    void disable() const;
};
class InputActionSet : public Asset {
public:
    std::vector<InputActionMap> maps;
    void enable() const;
    void disable() const;
    InputAction* find(std::string_view name) const; // "jump" in any map, or "player/jump"
};

}
