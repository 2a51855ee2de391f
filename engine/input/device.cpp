/*
 * Buffers what drivers report about a device and publishes it once per frame, so that readings
 * don't change within a frame. The setters and `losePose` write to `next`; `beginFrame` copies
 * that to `now`, which the getters read. Enumerators are looked up by name through their reflected
 * descriptions.
 */
#include "engine/input/device.h"

#include "engine/reflect/describe.h"

namespace engine {

static bool sameLetters(std::string_view a, std::string_view b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return lower(x) == lower(y); });
}

std::optional<int64_t> valueNamed(const std::type_info& enumeration, std::string_view name) {
    for (auto& [known, value] : enumerationOf(enumeration)->values)
        if (sameLetters(known, name)) return value;
    return {};
}
std::optional<Control> controlNamed(std::string_view name) {
    auto value = valueNamed(typeid(Control), name);
    return value ? std::optional(Control(*value)) : std::nullopt;
}

void InputDevice::set(Control control, Vector2 value) {
    size_t i = size_t(control);
    next.values[i] = value;
    // One bit per control, so `Control::Count` must not exceed 64.
    next.known |= uint64_t(1) << i;
    peak[i] = std::max(peak[i], value.x);
}
void InputDevice::set(const Pose& pose) {
    next.position = pose.position;
    next.rotation = pose.rotation;
}
void InputDevice::losePose() {
    next.position.reset();
    next.rotation.reset();
}
void InputDevice::beginFrame() {
    Readings before = std::exchange(now, next);
    for (size_t i = 0; i < peak.size(); ++i) {
        // A trigger that goes from 0 to 0.7 and back between two frames reads 0.7 for one frame.
        // The frame after that copies `next` again and reads 0.
        bool wasTapped = peak[i] > 0 && before.values[i].x == 0 && next.values[i].x == 0;
        if (wasTapped) now.values[i].x = peak[i];
    }
    peak.fill(0);
    seen |= isTracked();
}

}

DESCRIBE_ENUM(engine::Control, Grip, Trigger, TriggerTouched, ThumbstickTouched, Primary2DAxis, Primary2DAxisClick,
              Secondary2DAxis, Secondary2DAxisClick, PrimaryButton, SecondaryButton, PrimaryTouched, SecondaryTouched,
              Menu, UserPresence, LeftStick, RightStick, LeftStickPress, RightStickPress, LeftTrigger, RightTrigger,
              LeftShoulder, RightShoulder, ButtonSouth, ButtonEast, ButtonWest, ButtonNorth, Dpad, Start, Select);
