#pragma once

#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

// The controls of input devices. Binding paths name them too: "<XRController>{LeftHand}/{grip}".
enum class Control : uint8_t {
    // tracked controllers
    Grip,
    Trigger,
    TriggerTouched,
    ThumbstickTouched,
    Primary2DAxis,
    Primary2DAxisClick,
    Secondary2DAxis,
    Secondary2DAxisClick,
    PrimaryButton,
    SecondaryButton,
    PrimaryTouched,
    SecondaryTouched,
    Menu,
    // headsets
    UserPresence,
    // game controllers
    LeftStick,
    RightStick,
    LeftStickPress,
    RightStickPress,
    LeftTrigger,
    RightTrigger,
    LeftShoulder,
    RightShoulder,
    ButtonSouth,
    ButtonEast,
    ButtonWest,
    ButtonNorth,
    Dpad,
    Start,
    Select,
    Count
};
// Finds a value by name, ignoring case.
std::optional<int64_t> valueNamed(const std::type_info& enumeration, std::string_view name);
std::optional<Control> controlNamed(std::string_view name);

// A headset, a tracked controller or a game controller. References to it become null when it is disconnected.
class InputDevice : public Counted {
public:
    enum Trait : uint32_t { Head = 1, InHand = 2, Left = 4, Right = 8, GameController = 16 };
    static constexpr uint32_t LeftHand = InHand | Left, RightHand = InHand | Right;

    InputDevice(uint32_t traits, std::string name) : traits(traits), name(std::move(name)) {}
    const uint32_t traits;
    const std::string name; // as given by the manufacturer

    // --- values in this frame; controls that the device lacks read as 0
    bool has(Control control) const { return now.known >> int(control) & 1; }
    float value(Control control) const { return axis(control).x; }
    Vector2 axis(Control control) const { return now.values[size_t(control)]; }
    bool isOn(Control control) const { return value(control) > 0.5f; }
    std::optional<Vector3> position() const { return now.position; } // in the tracking space
    std::optional<Quaternion> rotation() const { return now.rotation; }
    bool isTracked() const { return now.position || now.rotation; }
    bool wasSeen() const { return seen; } // true if it has been tracked since it was connected, even if it no longer is

    // --- for drivers; values take effect in the next frame
    void set(Control control, Vector2 value);
    void set(Control control, float value) { set(control, Vector2(value, 0)); }
    void set(const Pose& pose);
    void losePose();

private:
    friend class Input;
    struct Readings {
        std::array<Vector2, size_t(Control::Count)> values{};
        uint64_t known = 0;
        std::optional<Vector3> position;
        std::optional<Quaternion> rotation;
    };
    void beginFrame();
    Readings now, next;
    bool seen = false;
    // Highest values since the last frame, so that short presses are not missed.
    std::array<float, size_t(Control::Count)> peak{};
};

}
