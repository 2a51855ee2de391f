/*
 * Contains what differs between GLX with desktop OpenGL and EGL with OpenGL ES: the extensions,
 * the way back to the game's context, the start of a session and the type of its images. A Runtime
 * is created for one kind of sharing, and sessions and textures must follow that same choice,
 * because its instance has just the matching extensions enabled. The window system's handles are
 * read from the current context, so the game's context must be current on the calling thread when
 * a restorer or session is made.
 */
#include "engine/core/error.h"
#include "engine/core/maths.h"

// The macros of glx.h redefine names such as None, so headers that use these names are included above.
#include <GL/glx.h>
#define XR_USE_PLATFORM_XLIB
#include "engine/headset/runtime.h"

namespace engine::xr {

// Without a current GLX context the answer is Egl, even if no context is current at all.
Sharing currentSharing() { return glXGetCurrentContext() ? Sharing::Glx : Sharing::Egl; }

// The lists are static and hold string literals, so the reference and its pointers stay valid for
// callers that keep them.
const std::vector<const char*>& extensionsFor(Sharing sharing) {
    static const std::vector<const char*> glx = {XR_KHR_OPENGL_ENABLE_EXTENSION_NAME},
                                          egl = {XR_KHR_OPENGL_ES_ENABLE_EXTENSION_NAME,
                                                 XR_MNDX_EGL_ENABLE_EXTENSION_NAME};
    return sharing == Sharing::Glx ? glx : egl;
}

std::function<void()> contextRestorer() {
    if (currentSharing() == Sharing::Glx)
        return [display = glXGetCurrentDisplay(), window = glXGetCurrentDrawable(), context = glXGetCurrentContext()] {
            // Making a context current flushes the former one, so the switch is skipped if nothing
            // has changed.
            if (glXGetCurrentContext() != context) glXMakeCurrent(display, window, context);
        };
    return
        [display = eglGetCurrentDisplay(), surface = eglGetCurrentSurface(EGL_DRAW), context = eglGetCurrentContext()] {
            // The drawing surface is also restored as the reading surface.
            if (eglGetCurrentContext() != context) eglMakeCurrent(display, surface, surface, context);
        };
}

// `drawing` becomes the `next` pointer of the creation info, so the caller's structure must live
// until this returns.
static XrSession start(const Runtime& runtime, XrSystemId system, const void* drawing) {
    XrSessionCreateInfo wanted{XR_TYPE_SESSION_CREATE_INFO, drawing};
    wanted.systemId = system;
    XrSession session = XR_NULL_HANDLE;
    XR(xrCreateSession, runtime.instance, &wanted, &session);
    return session;
}

static XrSession startWithGlx(const Runtime& runtime, XrSystemId system) {
    XrGraphicsRequirementsOpenGLKHR versions{XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_KHR};
    // Functions of extensions are looked up by name through the instance, as the loader need not
    // export them.
    auto askForVersions =
        runtime.function<PFN_xrGetOpenGLGraphicsRequirementsKHR>("xrGetOpenGLGraphicsRequirementsKHR");
    // OpenXR requires this question before xrCreateSession, which otherwise fails. The answer
    // itself is not used.
    check(askForVersions(runtime.instance, system, &versions), "xrGetOpenGLGraphicsRequirementsKHR");

    XrGraphicsBindingOpenGLXlibKHR drawing{XR_TYPE_GRAPHICS_BINDING_OPENGL_XLIB_KHR};
    drawing.xDisplay = glXGetCurrentDisplay();
    drawing.glxContext = glXGetCurrentContext();
    drawing.glxDrawable = glXGetCurrentDrawable();
    int number = 0, screen = 0, count = 0;
    // A context reveals the ID of its configuration but not the handle, so the handle is looked up
    // by that ID.
    glXQueryContext(drawing.xDisplay, drawing.glxContext, GLX_FBCONFIG_ID, &number);
    glXQueryContext(drawing.xDisplay, drawing.glxContext, GLX_SCREEN, &screen);
    const int which[] = {GLX_FBCONFIG_ID, number, 0};
    if (GLXFBConfig* found = glXChooseFBConfig(drawing.xDisplay, screen, which, &count)) {
        // XFree releases the array alone; the configuration's handle remains valid.
        if (count) drawing.glxFBConfig = *found;
        XFree(found);
    }
    // A configuration may have no X visual, in which case `visualid` stays 0.
    if (XVisualInfo* visual =
            drawing.glxFBConfig ? glXGetVisualFromFBConfig(drawing.xDisplay, drawing.glxFBConfig) : nullptr) {
        drawing.visualid = uint32_t(visual->visualid);
        XFree(visual);
    }
    return start(runtime, system, &drawing);
}

static XrSession startWithEgl(const Runtime& runtime, XrSystemId system) {
    XrGraphicsRequirementsOpenGLESKHR versions{XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_ES_KHR};
    auto askForVersions =
        runtime.function<PFN_xrGetOpenGLESGraphicsRequirementsKHR>("xrGetOpenGLESGraphicsRequirementsKHR");
    check(askForVersions(runtime.instance, system, &versions), "xrGetOpenGLESGraphicsRequirementsKHR");

    XrGraphicsBindingEGLMNDX drawing{XR_TYPE_GRAPHICS_BINDING_EGL_MNDX};
    drawing.getProcAddress = reinterpret_cast<decltype(drawing.getProcAddress)>(&eglGetProcAddress);
    drawing.display = eglGetCurrentDisplay(), drawing.context = eglGetCurrentContext();
    EGLint number = 0, count = 0;
    eglQueryContext(drawing.display, drawing.context, EGL_CONFIG_ID, &number);
    const EGLint which[] = {EGL_CONFIG_ID, number, EGL_NONE};
    // EGL ignores other attributes when an ID is given, so there is at most one match and room for
    // one suffices.
    eglChooseConfig(drawing.display, which, &drawing.config, 1, &count);
    return start(runtime, system, &drawing);
}

XrSession startSession(const Runtime& runtime, XrSystemId system) {
    return runtime.sharing == Sharing::Glx ? startWithGlx(runtime, system) : startWithEgl(runtime, system);
}

// The image structures of both APIs have the same layout but different types, and `type` tells the
// runtime which one the array holds.
template <class Image> static std::vector<GLuint> textures(XrSwapchain chain, XrStructureType type) {
    uint32_t count = 0;
    XR(xrEnumerateSwapchainImages, chain, 0, &count, nullptr);
    std::vector<Image> images(count, {type});
    XR(xrEnumerateSwapchainImages, chain, count, &count, reinterpret_cast<XrSwapchainImageBaseHeader*>(images.data()));
    std::vector<GLuint> names;
    for (const Image& image : images) names.push_back(image.image);
    return names;
}

std::vector<GLuint> texturesOf(XrSwapchain chain, Sharing sharing) {
    return sharing == Sharing::Glx
               ? textures<XrSwapchainImageOpenGLKHR>(chain, XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_KHR)
               : textures<XrSwapchainImageOpenGLESKHR>(chain, XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_ES_KHR);
}

}
