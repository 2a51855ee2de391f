#pragma once

#include "engine/core/error.h"
#include "engine/core/maths.h"

#define EGL_NO_X11 // Xlib's macros would redefine names such as None
#include <EGL/egl.h>
#include <GLES3/gl32.h>
#define XR_USE_PLATFORM_EGL
#define XR_USE_GRAPHICS_API_OPENGL
#define XR_USE_GRAPHICS_API_OPENGL_ES
#include <openxr/openxr.h>
#include <openxr/openxr_platform.h>

#include <string>
#include <string_view>
#include <vector>

// Helpers for calls to OpenXR.
namespace engine::xr {

std::string explain(const char* call, XrResult result); // completes the log's line "No headset: …"
struct Failure : Error {
    Failure(const char* call, XrResult result) : Error("{0}", explain(call, result)), result(result) {}
    XrResult result;
};
inline XrResult check(XrResult result, const char* call) {
    if (XR_FAILED(result)) throw Failure(call, result);
    return result;
}
#define XR(call, ...) ::engine::xr::check(call(__VA_ARGS__), #call)

template <class Text, size_t size> void write(std::string_view from, Text (&into)[size]) {
    into[from.copy(into, size - 1)] = 0;
}

// The z axis points forwards in the engine, and backwards in OpenXR.
inline Pose poseOf(const XrPosef& pose) {
    auto& [q, p] = pose;
    return {{p.x, p.y, -p.z}, {q.w, -q.x, -q.y, q.z}};
}
inline XrPosef poseOf(const Pose& pose) {
    auto& [p, q] = pose;
    return {{-q.x, -q.y, q.z, q.w}, {p.x, p.y, -p.z}};
}
inline bool isPoseValid(const XrSpaceLocation& place) {
    constexpr XrSpaceLocationFlags wanted =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT;
    return (place.locationFlags & wanted) == wanted;
}

}
