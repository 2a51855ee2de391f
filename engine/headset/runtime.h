#pragma once

#include "engine/headset/sharing.h"

#include <memory>
#include <string>

namespace engine::xr {

// The program that drives the player's headset, as the system's OpenXR loader finds it.
class Runtime {
public:
    explicit Runtime(Sharing sharing); // throws an Error that says what is missing; may take its time
    ~Runtime();
    Runtime(const Runtime&) = delete;

    static bool takes(Sharing sharing); // asks without starting it
    const Sharing sharing;

    XrInstance instance = XR_NULL_HANDLE;
    std::string name;
    bool has(std::string_view extension) const;
    XrSystemId headset() const; // as it is plugged in now; throws a Failure when there is none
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
