#pragma once

#include "engine/headset/sharing.h"

#include <memory>
#include <string>

namespace engine::xr {

// The OpenXR runtime that drives the player's headset, as found by the system's OpenXR loader.
class Runtime {
public:
    explicit Runtime(Sharing sharing); // throws an Error that says what is missing; may take seconds
    ~Runtime();
    Runtime(const Runtime&) = delete;

    static bool supports(Sharing sharing); // checks without starting the runtime
    const Sharing sharing;

    XrInstance instance = XR_NULL_HANDLE;
    std::string name;
    bool has(std::string_view extension) const;
    XrSystemId headset() const; // the connected headset; throws a Failure if there is none
    template <class Function> Function function(const char* name) const {
        PFN_xrVoidFunction found = nullptr;
        check(xrGetInstanceProcAddr(instance, name, &found), name);
        return reinterpret_cast<Function>(found);
    }
    XrPath path(const std::string& text) const;

private:
    std::vector<std::string> extensions;
};

}
