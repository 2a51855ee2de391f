#pragma once

#include "engine/headset/openxr.h"

#include <functional>

namespace engine::xr {

class Runtime;

// A runtime takes the game's pictures out of the context that the game draws in. Nearly all know contexts of GLX, which
// have the OpenGL of desktops; a few know those of EGL, with OpenGL ES.
enum class Sharing { Glx, Egl };
Sharing presentSharing(); // what the present context allows
const std::vector<const char*>& extensionsFor(Sharing sharing);

std::function<void()>
wayBack(); // to the present context: a runtime may leave another one, or none, after all that is about pictures

XrSession startSession(const Runtime& runtime, XrSystemId system); // with the present context
std::vector<GLuint> texturesOf(XrSwapchain chain, Sharing sharing);

}
