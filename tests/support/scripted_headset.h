#pragma once

#include "engine/headset/openxr.h"

#include <deque>
#include <map>
#include <string>

// A simulated headset with two controllers, controlled by the test. While it exists, the real OpenXR loader finds it as
// the system's runtime. Poses are relative to the floor and use OpenXR's axes: z points backwards.
struct ScriptedHeadset {
    ScriptedHeadset();
    ~ScriptedHeadset();

    // --- the player
    engine::Pose head{{0, 1.6f, 0}}, hands[2];
    engine::Pose localOrigin{{0, 1.6f, 0}};        // origin of the "local" reference space
    std::map<std::string, engine::Vector2> inputs; // "/user/hand/right/input/trigger/value"
    std::string profile = "/interaction_profiles/oculus/touch_controller";
    XrResult session = XR_SUCCESS; // returned by all calls of the session, for example XR_ERROR_SESSION_LOST
    bool isPluggedIn = true, isTracked = true;
    bool areHandsSeen = true;       // by the cameras; otherwise their positions are estimates
    bool hangs = false;             // the runtime never answers
    bool areControllersOff = false; // asleep or without power
    bool keepsProfile = false;      // the runtime still reports the profile of controllers that are off
    bool isBusy = false;            // another program uses the headset
    bool isFull = false;            // the runtime serves no further program
    bool isLaidDown = false;        // not worn, so the game isn't shown
    std::vector<const char*> extensions = {XR_KHR_OPENGL_ES_ENABLE_EXTENSION_NAME, XR_MNDX_EGL_ENABLE_EXTENSION_NAME,
                                           "XR_EXT_hp_mixed_reality_controller", "XR_BD_controller_interaction"};
    bool isFocused = false; // otherwise a menu of the system uses the controllers
    void report(XrSessionState state);
    void recenter(const engine::Pose& to);
    void changeRate(float from, float to); // frames per second

    // --- the view of each eye, and its last image
    struct Eye {
        engine::Pose pose;
        XrFovf fov;
        XrCompositionLayerProjectionView shown{};
        std::vector<uint8_t> pixels; // from the lower left corner
        engine::Color pixel(int x, int y) const {
            const uint8_t* at = &pixels[size_t(y * size + x) * 4];
            return {float(at[0]) / 255, float(at[1]) / 255, float(at[2]) / 255, 1};
        }
    };
    static constexpr int size = 128;
    Eye eyes[2] = {{{{-0.03f, 0, 0}}, {-0.9f, 0.7f, 0.8f, -0.8f}}, {{{0.03f, 0, 0}}, {-0.7f, 0.9f, 0.8f, -0.8f}}};
    int frames = 0, pictures = 0; // number of frames that ended, and of those with images
    int missedFrames = 0;         // number of display periods by which the next frame is late

    std::deque<XrEventDataBuffer> events;
    int sessions = 0;
};
