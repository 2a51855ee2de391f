#pragma once

#include "engine/headset/openxr.h"

#include <deque>
#include <map>
#include <string>

// A headset with two controllers that does what a test says. While it lives the real OpenXR loader finds it as the
// system's runtime. Poses are OpenXR's own, from the floor: z points backwards.
struct ScriptedHeadset {
    ScriptedHeadset();
    ~ScriptedHeadset();

    // --- the player
    engine::Pose head{{0, 1.6f, 0}}, hands[2];
    engine::Pose middle{{0, 1.6f, 0}};             // from where the player has chosen to measure
    std::map<std::string, engine::Vector2> inputs; // "/user/hand/right/input/trigger/value"
    std::string profile = "/interaction_profiles/oculus/touch_controller";
    XrResult session = XR_SUCCESS; // what its calls answer: XR_ERROR_SESSION_LOST
    bool isPluggedIn = true, isTracked = true;
    bool areHandsAway = false; // asleep, or without power
    std::vector<const char*> extensions = {XR_KHR_OPENGL_ES_ENABLE_EXTENSION_NAME, XR_MNDX_EGL_ENABLE_EXTENSION_NAME};
    void report(XrSessionState state);
    void recenter(const engine::Pose& to);

    // --- how the eyes look, and what they saw last
    struct Eye {
        engine::Pose pose;
        XrFovf reach;
        XrCompositionLayerProjectionView shown{};
        std::vector<uint8_t> pixels; // from the lower left corner
        engine::Color pixel(int x, int y) const {
            const uint8_t* at = &pixels[size_t(y * size + x) * 4];
            return {float(at[0]) / 255, float(at[1]) / 255, float(at[2]) / 255, 1};
        }
    };
    static constexpr int size = 128;
    Eye eyes[2] = {{{{-0.03f, 0, 0}}, {-0.9f, 0.7f, 0.8f, -0.8f}}, {{{0.03f, 0, 0}}, {-0.7f, 0.9f, 0.8f, -0.8f}}};
    int frames = 0, pictures = 0; // that were ended, and those of them with pictures
    int missed = 0;               // pictures that it shows twice, as the next one is late

    std::deque<XrEventDataBuffer> events;
    int sessions = 0;
};
