#include "engine/headset/runtime.h"

#include <algorithm>

namespace engine::xr {

// The game draws with OpenGL ES in a context of EGL. Runtimes that only know others' contexts would be asked for here.
static constexpr const char* needed[] = {XR_KHR_OPENGL_ES_ENABLE_EXTENSION_NAME, XR_MNDX_EGL_ENABLE_EXTENSION_NAME};
static constexpr const char* welcome[] = {"XR_EXT_hp_mixed_reality_controller", "XR_BD_controller_interaction"};

Runtime::Runtime() {
    uint32_t count = 0;
    XR(xrEnumerateInstanceExtensionProperties, nullptr, 0, &count, nullptr);
    std::vector<XrExtensionProperties> known(count, {XR_TYPE_EXTENSION_PROPERTIES});
    XR(xrEnumerateInstanceExtensionProperties, nullptr, count, &count, known.data());
    auto isKnown = [&](std::string_view name) {
        return std::any_of(known.begin(), known.end(), [&](auto& extension) { return name == extension.extensionName; });
    };
    for (const char* name : needed) {
        if (!isKnown(name)) throw Error("the headset's runtime lacks {0}", name);
        extensions.push_back(name);
    }
    for (const char* name : welcome)
        if (isKnown(name)) extensions.push_back(name);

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
    if (XR_SUCCEEDED(xrGetInstanceProperties(instance, &properties))) name = properties.runtimeName;
}
Runtime::~Runtime() {
    if (instance) xrDestroyInstance(instance);
}

bool Runtime::has(std::string_view extension) const { return std::find(extensions.begin(), extensions.end(), extension) != extensions.end(); }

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
