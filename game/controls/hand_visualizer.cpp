#include "game/controls/hand_visualizer.h"

#include "engine/graphics/camera.h"
#include "engine/ui/on_screen.h"

using namespace engine;

namespace Hestan {

void StaticHandGesture::Reset() {
    m_WasDetected = m_PerformedTriggered = false;
    m_TimeOfLastConditionCheck = 0;
}

static std::vector<std::string> namesOf(const std::vector<Keep<StaticHandGesture>>& gestures) {
    std::vector<std::string> names;
    for (auto& gesture : gestures)
        if (gesture) names.push_back(gesture->name());
    return names;
}

std::vector<std::string> HandTrackingCondition::leftGestureNames() const {
    return handPoseSet ? namesOf(handPoseSet->leftHandGestures) : std::vector<std::string>();
}
std::vector<std::string> HandTrackingCondition::rightGestureNames() const {
    return handPoseSet ? namesOf(handPoseSet->rightHandGestures) : std::vector<std::string>();
}

void HandVisualizer::setHand(bool isLeft, bool isTracked, const Pose& pose) {
    (isLeft ? isLeftTracked : isRightTracked) = isTracked;
    (isLeft ? leftTrackedPosition : rightTrackedPosition) = pose.position;
    (isLeft ? leftTrackedRotation : rightTrackedRotation) = pose.rotation;
}

void HandVisualizer::UpdateRenderingVisibility(Component* trackingPoser, bool isTracked) {
    const Value seen(isTracked);
    if (trackingPoser) callMember(*trackingPoser, "updateHandTracking", {&seen, 1});
}

void HandVisualizer::onGui() {
    OnScreen& screen = world().part<OnScreen>();
    float x = screenSize().x / 2 - 200, y = 0;
    auto row = [&](const std::string& text) { screen.label({x, y += 20, 400, 20}, text); };
    auto poses = [&](const char* title, const std::vector<Keep<StaticHandGesture>>& gestures) {
        row(title);
        for (auto& gesture : gestures)
            if (gesture) row(format("    {0}: {1}", gesture->name(), gesture->m_WasDetected));
    };
    if (screen.button({x, 0, 400, 20}, "Toggle Debug")) showsDebug = !showsDebug;
    if (!showsDebug) return;
    row(format("Left Hand Tracking: {0}", isLeftTracked));
    row(format("Right Hand Tracking: {0}", isRightTracked));
    SceneObject* rig = object().childAt(0);
    row(format("Camera Rig Position: {0}", rig ? rig->localPosition() : Vector3(0)));
    if (isLeftTracked) row(format("Left Hand Position: {0}", leftTrackedPosition));
    if (isRightTracked) row(format("Right Hand Position: {0}", rightTrackedPosition));
    if (!HandGestureSet) return;
    poses("Left Hand Pose:", HandGestureSet->leftHandGestures);
    poses("Right Hand Pose:", HandGestureSet->rightHandGestures);
    screen.label({x - 400, 0, 400, 20}, "Left Hand Finger Shapes:");
}

}

DESCRIBE(Hestan::StaticHandGesture, engine::Object) {
    field<&Self::expand>("expand");
    field<&Self::m_HandShapeOrPose>("m_HandShapeOrPose");
    field<&Self::m_TargetTransform>("m_TargetTransform");
    event<&Self::m_GesturePerformed>("m_GesturePerformed");
    event<&Self::m_GestureEnded>("m_GestureEnded");
    field<&Self::m_MinimumHoldTime>("m_MinimumHoldTime");
    field<&Self::m_GestureDetectionInterval>("m_GestureDetectionInterval");
    field<&Self::m_HandVisualizer>("m_HandVisualizer");
    field<&Self::m_WasDetected>("m_WasDetected");
    field<&Self::m_PerformedTriggered>("m_PerformedTriggered");
    field<&Self::m_TimeOfLastConditionCheck>("m_TimeOfLastConditionCheck");
    field<&Self::m_HoldStartTime>("m_HoldStartTime");
    // The same fields under the names of their properties.
    field<&Self::m_HandShapeOrPose>("handShapeOrPose");
    field<&Self::m_TargetTransform>("targetTransform");
    event<&Self::m_GesturePerformed>("gesturePerformed");
    event<&Self::m_GestureEnded>("gestureEnded");
    field<&Self::m_MinimumHoldTime>("minimumHoldTime");
    field<&Self::m_GestureDetectionInterval>("gestureDetectionInterval");
    readOnly<&Self::m_WasDetected>("wasDetected");
    method<&Self::Reset>("Reset");
}
DESCRIBE(Hestan::HandPoseSet, engine::Asset) {
    field<&Self::leftHandGestures>("leftHandGestures");
    field<&Self::rightHandGestures>("rightHandGestures");
}
DESCRIBE(Hestan::HandTrackingCondition, engine::Record) {
    field<&Self::handPoseSet>("handPoseSet");
    field<&Self::leftHandGesture>("leftHandGesture");
    field<&Self::rightHandGesture>("rightHandGesture");
}
DESCRIBE(Hestan::HandVisualizer, engine::Component) {
    field<&Self::leftHand>("leftHand");
    field<&Self::rightHand>("rightHand");
    field<&Self::leftHandPoser>("leftHandPoser");
    field<&Self::rightHandPoser>("rightHandPoser");
    field<&Self::leftHandViusalizer>("leftHandViusalizer");
    field<&Self::rightHandViusalizer>("rightHandViusalizer");
    field<&Self::leftLineRenderer>("leftLineRenderer");
    field<&Self::rightLineRenderer>("rightLineRenderer");
    field<&Self::leftHandPointer>("leftHandPointer");
    field<&Self::leftPosition>("leftPosition");
    field<&Self::leftRotation>("leftRotation");
    field<&Self::leftHandRotationOffset>("leftHandRotationOffset");
    field<&Self::rightHandRotationOffset>("rightHandRotationOffset");
    field<&Self::leftHandPositionOffset>("leftHandPositionOffset");
    field<&Self::rightHandPositionOffset>("rightHandPositionOffset");
    field<&Self::leftPositionOrigin>("leftPositionOrigin");
    field<&Self::leftRotationOrigin>("leftRotationOrigin");
    field<&Self::rightHandPointer>("rightHandPointer");
    field<&Self::rightPosition>("rightPosition");
    field<&Self::rightRotation>("rightRotation");
    field<&Self::rightPositionOrigin>("rightPositionOrigin");
    field<&Self::rightRotationOrigin>("rightRotationOrigin");
    field<&Self::axisRange>("axisRange");
    field<&Self::HandGestureSet>("HandGestureSet");
    field<&Self::leftHandGesturesDic>("leftHandGesturesDic");
    field<&Self::rightHandGesturesDic>("rightHandGesturesDic");
    property<&Self::leftHandTracked>("leftHandTracked");
    property<&Self::rightHandTracked>("rightHandTracked");
    property<&Self::leftHandPosition>("leftHandPosition");
    property<&Self::leftHandRotation>("leftHandRotation");
    property<&Self::rightHandPosition>("rightHandPosition");
    property<&Self::rightHandRotation>("rightHandRotation");
    method<&Self::UpdateRenderingVisibility>("UpdateRenderingVisibility");
}
DESCRIBE_ENUM(Hestan::HandProcessor::ProcessorExampleMode, None, Smoothing, Invert);
DESCRIBE(Hestan::HandProcessor, engine::Component) {
    field<&Self::processorExampleMode>("processorExampleMode");
    field<&Self::leftHandSmoothingFactor>("leftHandSmoothingFactor");
    field<&Self::rightHandSmoothingFactor>("rightHandSmoothingFactor");
    property<&Self::callbackOrder>("callbackOrder");
}
DESCRIBE(Hestan::HandTrackingSkeleton, engine::Component) {}
