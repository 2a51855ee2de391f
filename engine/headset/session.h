#pragma once

#include "engine/graphics/camera.h"
#include "engine/headset/controllers.h"

namespace engine::xr {

// The time in which a runtime lets the game use the headset.
class Session {
public:
    Session(const Runtime& runtime, Controllers& controllers, Input& input); // the present context draws for it
    ~Session();
    Session(const Session&) = delete;

    void hear(const XrEventDataBuffer& event); // throws a Failure when it is lost
    bool isRunning = false;                    // it wants frames
    bool isShown() const { return state == XR_SESSION_STATE_VISIBLE || state == XR_SESSION_STATE_FOCUSED; }
    bool isFocused() const { return state == XR_SESSION_STATE_FOCUSED; } // else a menu of the system lies over the game
    bool hasEnded = false;                                               // from the system's menu

    // A frame begins with the one and ends with the other; it tells how long after the former one it will be shown.
    float begin();
    void end(RenderTexture* picture); // both eyes side by side
    int width = 0, height = 0;        // of what one eye sees, pixels
    float frameLength = 0;            // seconds
    std::string name;                 // of the headset, and of what drives it

private:
    struct Side {
        XrSwapchain chain = XR_NULL_HANDLE;
        std::vector<GLuint> images; // textures
        XrPosef pose{{0, 0, 0, 1}, {0, 0, 0}};
        XrFovf reach{};
    };
    void makePictures();
    void findFloor();
    void look();
    void putDown();
    void copy(RenderTexture& picture, int side);
    XrSpace space(XrReferenceSpaceType type, const XrPosef& at = {{0, 0, 0, 1}, {0, 0, 0}}) const;

    const Runtime& runtime;
    Controllers& controllers;
    Input& input;
    const std::function<void()> comeBack = wayBack(); // to the game's context
    XrSystemId system;
    XrSession session = XR_NULL_HANDLE;
    XrSessionState state = XR_SESSION_STATE_UNKNOWN;
    XrSpace head = XR_NULL_HANDLE, floor = XR_NULL_HANDLE;
    Side sides[2];
    XrTime shownAt = 0;                       // the present frame
    std::optional<XrTime> floorMoves = 0;     // and when
    XrPosef eyes{{0, 0, 0, 1}, {0, 1.6f, 0}}; // from the floor
    bool isBegun = false, isWanted = false;
    GLuint framebuffer = 0;
    Ref<InputDevice> device;
    const EyeView before[2] = {eyeView(Eye::Left), eyeView(Eye::Right)};
};

}
