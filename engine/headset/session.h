#pragma once

#include "engine/graphics/camera.h"
#include "engine/headset/controllers.h"

namespace engine::xr {

// A session of the runtime, during which the game may use the headset.
class Session {
public:
    Session(const Runtime& runtime, Controllers& controllers, Input& input); // draws with the current OpenGL context
    ~Session();
    Session(const Session&) = delete;

    void handleEvent(const XrEventDataBuffer& event); // throws a Failure when the session is lost
    bool isRunning = false;                           // the runtime expects frames
    bool isShown() const { return state == XR_SESSION_STATE_VISIBLE || state == XR_SESSION_STATE_FOCUSED; }
    bool isFocused() const { return state == XR_SESSION_STATE_FOCUSED; } // false: a menu of the system covers the game
    bool hasEnded = false;                                               // closed from the system's menu

    // `begin` starts a frame and `end` submits it. `begin` returns the seconds from the display of the previous frame
    // to that of this one.
    float begin();
    void end(RenderTexture* picture); // both eyes side by side; null: nothing to show
    int width = 0, height = 0;        // for one eye, pixels
    float frameLength = 0;            // seconds
    std::string name;                 // of the headset and its runtime

private:
    struct Side {
        XrSwapchain chain = XR_NULL_HANDLE;
        std::vector<GLuint> images; // textures
        XrPosef pose{{0, 0, 0, 1}, {0, 0, 0}};
        XrFovf fov{};
    };
    void createSwapchains();
    void findFloor();
    void updatePoses();
    void disconnectDevices();
    void copy(RenderTexture& picture, int side);
    XrSpace space(XrReferenceSpaceType type, const XrPosef& at = {{0, 0, 0, 1}, {0, 0, 0}}) const;

    const Runtime& runtime;
    Controllers& controllers;
    Input& input;
    const std::function<void()> restoreContext = contextRestorer(); // makes the game's context current again
    XrSystemId system;
    XrSession session = XR_NULL_HANDLE;
    XrSessionState state = XR_SESSION_STATE_UNKNOWN;
    XrSpace head = XR_NULL_HANDLE, floor = XR_NULL_HANDLE;
    Side sides[2];
    XrTime displayTime = 0;                // when the current frame is displayed
    std::optional<XrTime> floorChange = 0; // when to locate the floor: at first, and whenever the runtime moves it
    XrPosef headPose{{0, 0, 0, 1}, {0, 1.6f, 0}}; // relative to the floor
    bool isBegun = false, isWanted = false;
    GLuint framebuffer = 0;
    Ref<InputDevice> device;
    const EyeView originalViews[2] = {eyeView(Eye::Left), eyeView(Eye::Right)};
};

}
