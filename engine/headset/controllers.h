#pragma once

#include "engine/headset/runtime.h"
#include "engine/input/input.h"

#include <map>

namespace engine::xr {

// The player's tracked controllers, of any make.
class Controllers {
public:
    explicit Controllers(const Runtime& runtime);
    ~Controllers();
    Controllers(const Controllers&) = delete;

    void begin(XrSession session); // call once per session
    void end();
    void updateDevices(Input& input, XrTime time); // connects and disconnects controllers
    void read(Input& input, XrSpace floor, XrTime time);
    void disconnect(Input& input);

private:
    struct Hand {
        const char* path;
        uint32_t traits;
        XrPath user = XR_NULL_PATH, profile = XR_NULL_PATH;
        XrSpace grip = XR_NULL_HANDLE;
        std::optional<XrTime> silentFrom; // start of the time without input; empty during input
        Pose handPose;                    // of the hand, relative to the grip
        bool hasTrackpad = false;         // instead of a thumbstick
        Ref<InputDevice> device;
        // By the cameras. False while the runtime estimates the position, or the system's menu uses the controller.
        bool isSeen = true;
    };
    XrAction make(const std::string& name, XrActionType type);
    std::optional<Vector2> value(const Hand& hand, Control control, XrAction action) const;
    void readButtons(Hand& hand, Input& input, XrTime time);
    void rest();

    const Runtime& runtime;
    XrSession session = XR_NULL_HANDLE;
    XrActionSet actions = XR_NULL_HANDLE;
    std::map<Control, XrAction> controls;
    XrAction grip = XR_NULL_HANDLE;
    Hand hands[2] = {{"/user/hand/left", InputDevice::LeftHand}, {"/user/hand/right", InputDevice::RightHand}};
};

}
