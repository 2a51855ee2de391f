#pragma once

#include "engine/headset/openxr.h"

#include <functional>

namespace engine::xr {

class Runtime;

// How a runtime shares textures with the game's OpenGL context. Nearly all runtimes support GLX contexts with desktop
// OpenGL; a few support EGL contexts with OpenGL ES.
enum class Sharing { Glx, Egl };
Sharing currentSharing(); // of the current context
const std::vector<const char*>& extensionsFor(Sharing sharing);

// Returns a function that restores the current OpenGL context. After calls that deal with textures, a runtime may leave
// another one, or none.
std::function<void()> contextRestorer();

XrSession startSession(const Runtime& runtime, XrSystemId system); // with the current context
std::vector<GLuint> texturesOf(XrSwapchain chain, Sharing sharing);

}
