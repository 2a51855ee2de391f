/*
 * Adapts hand and grab point poses to the controller and the hand model in use. HandOffset
 * compares the input source in each frame but sets a pose only after a change, or constantly with
 * debug. The grab point updater works once at start, shifting each usable point by the difference
 * between the old and new model offsets.
 */
#include "game/mechanisms/hand_offset.h"

#include "game/controls/input_bridge.h"

using namespace engine;

namespace Hestan {

void HandOffset::onFrame() {
    if (HandOffsets.empty() || !inputBridge || (inputBridge->InputSource == currentInputSource && !debug)) return;
    if (!attachto) attachto = object().child("AttachToTransform");
    if (!attachto) return;
    // Stored only once attachto is known, so a missing child is looked up again in the next frame.
    // A source without an entry is stored too and keeps the previous pose.
    currentInputSource = inputBridge->InputSource;
    // The first matching entry wins; later duplicates are ignored.
    for (auto& offset : HandOffsets)
        if (offset.inputSource == currentInputSource)
            return attachto->setLocalPose(offset.positionOffset, euler(offset.rotationOffset));
}

void CorvaneGrabpointUpdater::ApplyGrabPointUpdate() {
    for (GrabPoint* point : object().allInChildren<GrabPoint>()) {
        if (!point->RightHandIsValid && !point->LeftHandIsValid) continue;
        // A point that is valid for both hands uses the right hand's offsets.
        bool right = point->RightHandIsValid;
        SceneObject& target = point->object();
        // With the default right-hand offsets the position shifts by (-0.018, 0.051, 0.041). The
        // order of the rotation factors matters, because quaternion products don't commute.
        target.setLocalPose(
            target.localPosition() + (right ? PriorModelOffsetRightPosition - NewModelOffsetRightPosition
                                            : PriorModelOffsetLeftPosition - NewModelOffsetLeftPosition),
            target.localRotation() * euler(right ? PriorModelOffsetRightRotation : PriorModelOffsetLeftRotation) *
                inverse(euler(right ? NewModelOffsetRightRotation : NewModelOffsetLeftRotation)));
    }
}

}

using namespace Hestan;
DESCRIBE(Hestan::HandOffsetData, Record) {
    constructor<>();
    constructor<XRInputSource, const Vector3&, const Vector3&>();
    FIELDS(inputSource, positionOffset, rotationOffset);
}
DESCRIBE(Hestan::HandOffset, Component) { FIELDS(HandOffsets, attachto, inputBridge, debug); }
DESCRIBE(Hestan::CorvaneGrabpointUpdater, Component) {
    FIELDS(PriorModelOffsetRightPosition, NewModelOffsetRightPosition, PriorModelOffsetRightRotation,
           NewModelOffsetRightRotation, PriorModelOffsetLeftPosition, NewModelOffsetLeftPosition,
           PriorModelOffsetLeftRotation, NewModelOffsetLeftRotation);
}
