#pragma once

#include "game/controls/input_bridge.h"

namespace Hestan::ExtensionMethods {

// Returns whether the input of a binding is active.
inline bool GetDown(ControllerBinding binding) { return InputBridge::Instance().GetControllerBindingValue(binding); }

}
