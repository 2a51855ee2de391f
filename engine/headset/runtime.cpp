/*
 * Finds out what the OpenXR loader offers, creates the instance that sessions are built on, and
 * turns failed results into messages for the player. The constructor first checks that the
 * extensions for the wanted way of sharing exist, and then creates the instance with these and the
 * known optional ones. It keeps the enabled names, so that later questions about an extension need
 * no further call. Failed calls made through XR leave as a Failure.
 */
#include "engine/headset/runtime.h"

#include <algorithm>

namespace engine::xr {

// Results without a sentence of their own show the call and the number, as in "xrCreateSession
// answers -1".
std::string explain(const char* call, XrResult result) {
    switch (result) {
    case XR_ERROR_RUNTIME_UNAVAILABLE:
    case XR_ERROR_FILE_ACCESS_ERROR: return "there is no OpenXR runtime, or it has not been started";
    case XR_ERROR_RUNTIME_FAILURE: return "the OpenXR runtime fails; has it been started?";
    case XR_ERROR_FORM_FACTOR_UNSUPPORTED:
    case XR_ERROR_FORM_FACTOR_UNAVAILABLE: return "the OpenXR runtime finds none";
    case XR_ERROR_LIMIT_REACHED: return "another program uses it";
    case XR_ERROR_INSTANCE_LOST:
    case XR_ERROR_SESSION_LOST: return "the OpenXR runtime has disconnected it";
    default: return format("{0} answers {1}", call, int(result));
    }
}

// Enabled where the runtime lists them, because xrCreateInstance fails if asked for an unknown
// extension.
static constexpr const char* optionalExtensions[] = {
    "XR_EXT_hp_mixed_reality_controller", "XR_BD_controller_interaction", XR_FB_DISPLAY_REFRESH_RATE_EXTENSION_NAME};

// The extensions that the runtime supports.
struct SupportedExtensions {
    SupportedExtensions() {
        uint32_t count = 0;
        XR(xrEnumerateInstanceExtensionProperties, nullptr, 0, &count, nullptr);
        // The first call, with a capacity of 0, asks for the count alone. The elements must carry
        // their type before the second call fills them.
        list.assign(count, {XR_TYPE_EXTENSION_PROPERTIES});
        XR(xrEnumerateInstanceExtensionProperties, nullptr, count, &count, list.data());
    }
    bool has(std::string_view name) const {
        return std::any_of(list.begin(), list.end(), [&](auto& extension) { return name == extension.extensionName; });
    }
    bool supports(Sharing sharing) const {
        return std::ranges::all_of(extensionsFor(sharing), [&](const char* name) { return has(name); });
    }
    std::vector<XrExtensionProperties> list;
};

bool Runtime::supports(Sharing sharing) { return SupportedExtensions().supports(sharing); }

Runtime::Runtime(Sharing sharing) : sharing(sharing) {
    SupportedExtensions known;
    if (!known.supports(sharing)) {
        // If GLX is supported here, EGL was the sharing that was asked for and not found.
        if (known.supports(Sharing::Glx))
            throw Error("the OpenXR runtime supports only GLX, which this window doesn't use");
        throw Error("the OpenXR runtime doesn't support OpenGL ({0})", XR_KHR_OPENGL_ENABLE_EXTENSION_NAME);
    }
    for (const char* name : extensionsFor(sharing)) extensions.push_back(name);
    for (const char* name : optionalExtensions)
        if (known.has(name)) extensions.push_back(name);

    // These pointers refer to the strings in `extensions`, which must not change before
    // xrCreateInstance returns.
    std::vector<const char*> names;
    for (const std::string& name : extensions) names.push_back(name.c_str());
    XrInstanceCreateInfo wanted{XR_TYPE_INSTANCE_CREATE_INFO};
    write("Varnholt", wanted.applicationInfo.applicationName);
    write("Varnholt", wanted.applicationInfo.engineName);
    wanted.applicationInfo.apiVersion = XR_MAKE_VERSION(1, 0, 0);
    wanted.enabledExtensionCount = uint32_t(names.size());
    wanted.enabledExtensionNames = names.data();
    XR(xrCreateInstance, &wanted, &instance);
    XrInstanceProperties properties{XR_TYPE_INSTANCE_PROPERTIES};
    // The name is for display, so a failure leaves it empty and the instance usable.
    if (XR_SUCCEEDED(xrGetInstanceProperties(instance, &properties))) name = properties.runtimeName;
}

Runtime::~Runtime() {
    if (instance) xrDestroyInstance(instance);
}

bool Runtime::has(std::string_view extension) const {
    return std::find(extensions.begin(), extensions.end(), extension) != extensions.end();
}

XrSystemId Runtime::headset() const {
    XrSystemGetInfo wanted{XR_TYPE_SYSTEM_GET_INFO};
    wanted.formFactor = XR_FORM_FACTOR_HEAD_MOUNTED_DISPLAY;
    XrSystemId found = XR_NULL_SYSTEM_ID;
    XR(xrGetSystem, instance, &wanted, &found);
    return found;
}

XrPath Runtime::path(const std::string& text) const {
    XrPath path = XR_NULL_PATH;
    XR(xrStringToPath, instance, text.c_str(), &path);
    return path;
}

}
