/*
 * Names hands, devices, buttons and axes, so that settings can store a choice of input as a plain
 * enumeration value.
 */
#pragma once

#include "engine/reflect/describe.h"

// Enumerations for settings that refer to input of `InputBridge`.
namespace Hestan {

// `None` comes last here and has the value 2, so a zero value means `Left`. In
// `ControllerBinding`, zero means `None`.
enum class ControllerHand { Left, Right, None };
enum class ControllerHandedness { Left, Right, None };
enum class TrackableDevice { HMD, LeftController, RightController };

enum class ControllerBinding {
    None,
    AButton,
    AButtonDown,
    BButton,
    BButtonDown,
    XButton,
    XButtonDown,
    YButton,
    YButtonDown,
    LeftTrigger,
    LeftTriggerDown,
    LeftTriggerUp,
    LeftGrip,
    LeftGripDown,
    LeftGripUp,
    LeftThumbstick,
    LeftThumbstickDown,
    RightTrigger,
    RightTriggerDown,
    RightTriggerUp,
    RightGrip,
    RightGripDown,
    RightGripUp,
    RightThumbstick,
    RightThumbstickDown,
    StartButton,
    StartButtonDown,
    BackButton,
    BackButtonDown,
    // These two stand apart from the other X and Y entries. Moving `XButtonUp` up behind
    // `XButtonDown` would change `YButton` from 7 to 8, and shift the entries after it.
    XButtonUp,
    YButtonUp,
};

// Buttons of the hand that holds an item.
enum class GrabbedControllerBinding {
    None,
    Button1,
    Button1Down,
    Button2,
    Button2Down,
    Trigger,
    TriggerDown,
    Grip,
    GripDown,
};

enum class InputAxis { None, LeftThumbStickAxis, LeftTouchPadAxis, RightThumbStickAxis, RightTouchPadAxis };
enum class ControllerType { None, Unknown, TouchFamily, Wand, Knuckles };
enum class SDKProvider { Unknown, HeadsetSdk, OpenVR };
enum class XRInputSource { XRInput, HeadsetSdkInput, SteamVR, Pico, ActionInput, WebXR, None };

}
