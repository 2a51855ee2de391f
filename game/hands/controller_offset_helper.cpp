/*
 * Shifts and turns a hand to fit the controller in use. A routine asks for the controller's name
 * at the end of each frame until it isn't empty, then calls `OnControllerFound`. That fills the
 * table of offsets, picks an entry by the name and adds the values for this hand to the object's
 * local pose.
 */
#include "game/hands/controller_offset_helper.h"

#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void ControllerOffsetHelper::onStart() { waiting = start(waitForController()); }
void ControllerOffsetHelper::onEnable() { // wait again if it was disabled before the controller's name was known
    // `waiting` is still empty when the component is enabled before its first `onStart`, so the
    // routine isn't started twice.
    if (waiting && !waiting->isRunning() && controllerModelName.empty()) onStart();
}

Routine ControllerOffsetHelper::waitForController() {
    while (controllerModelName.empty()) {
        co_await frameEnd();
        controllerModelName = InputBridge::Instance().GetControllerName();
    }
    OnControllerFound();
}

void ControllerOffsetHelper::OnControllerFound() {
    // Replaces the whole table, including entries set beforehand. Other offsets have to come from
    // an override of `DefineControllerOffsets`.
    DefineControllerOffsets();
    auto offset = GetControllerOffset(controllerModelName);
    if (!offset || ControllerHand == Hestan::ControllerHand::None) return;
    bool isLeft = ControllerHand == Hestan::ControllerHand::Left;
    OffsetPosition = isLeft ? offset->LeftControllerPositionOffset : offset->RightControllerPositionOffset;
    OffsetRotation = isLeft ? offset->LeftControllerRotationOffset : offset->RightControlleRotationOffset;
    // Adds to the current pose, so a second call would apply the offset twice.
    object().setLocalPosition(object().localPosition() + OffsetPosition);
    object().setLocalEulerAngles(object().localEulerAngles() + OffsetRotation);
}

std::optional<ControllerOffset> ControllerOffsetHelper::GetControllerOffset(const std::string& controllerName) {
    for (auto& offset : ControllerOffsets)
        if (controllerModelName.starts_with(offset.ControllerName)) return offset;
    if (controllerName.ends_with("OpenXR")) return GetOpenXROffset();
    return {};
}

// Negates x for the right hand and gives both hands the same pitch: a left offset of (0.002,
// -0.02, 0.04) becomes (-0.002, -0.02, 0.04) on the right.
static ControllerOffset mirrored(const char* name, const Vector3& left, float pitch) {
    return {name, left, {-left.x, left.y, left.z}, {pitch, 0, 0}, {pitch, 0, 0}};
}
ControllerOffset ControllerOffsetHelper::GetOpenXROffset() {
    return mirrored("Controller OpenXR", {0.002f, -0.02f, 0.04f}, 60);
}

// Specific names come before general ones, because `GetControllerOffset` uses the first match.
void ControllerOffsetHelper::DefineControllerOffsets() {
    ControllerOffsets = {mirrored("Touch Controller OpenXR", {0, -0.02f, 0.04f}, 60),
                         mirrored("Index Controller OpenXR", {0.002f, -0.02f, 0.04f}, 60),
                         mirrored("Touch Controller", Vector3(0), 0),
                         mirrored("OpenVR Controller(Standalone", {0.0075f, -0.005f, -0.0525f}, 40),
                         mirrored("OpenVR Controller", {0.0075f, -0.005f, -0.0525f}, 40)};
}

}

DESCRIBE(Hestan::ControllerOffset, engine::Record) {
    FIELDS(ControllerName, LeftControllerPositionOffset, RightControllerPositionOffset, LeftControllerRotationOffset,
           RightControlleRotationOffset);
}
DESCRIBE(Hestan::ControllerOffsetHelper, engine::Component) {
    FIELDS(ControllerHand, OffsetPosition, OffsetRotation, ControllerOffsets);
    METHODS(OnControllerFound, GetControllerOffset, DefineControllerOffsets, GetOpenXROffset);
}
