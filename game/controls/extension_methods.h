#pragma once

#include "game/controls/input_bridge.h"

namespace Hestan::ExtensionMethods {

// Whether the player does now what this binding stands for.
inline bool GetDown(ControllerBinding binding) { return InputBridge::Instance().GetControllerBindingValue(binding); }

}
