/*
 * Keeps the tracked pose of both hands and draws a debug panel from it. `setHand` stores the
 * values, and `onGui` reads them together with the detection flags of the gestures in
 * `HandGestureSet`. The descriptions at the end make the members of these types available by name.
 */
#include "game/controls/hand_visualizer.h"

#include "engine/graphics/camera.h"
#include "engine/ui/on_screen.h"

using namespace engine;

namespace Hestan {

// Clears the detection state only; the hold's start time, the settings and the events stay as they
// are.
void StaticHandGesture::Reset() {
    m_WasDetected = m_PerformedTriggered = false;
    m_TimeOfLastConditionCheck = 0;
}

// Empty slots are skipped, so positions can differ from those in the set: with a gesture, an empty
// slot and another gesture, the last one has index 1 here but 2 in the set.
static std::vector<std::string> namesOf(const std::vector<Keep<StaticHandGesture>>& gestures) {
    std::vector<std::string> names;
    for (auto& gesture : gestures)
        if (gesture) names.push_back(gesture->name());
    return names;
}

// Without a set, there are simply no names.
std::vector<std::string> HandTrackingCondition::leftGestureNames() const {
    return handPoseSet ? namesOf(handPoseSet->leftHandGestures) : std::vector<std::string>();
}
std::vector<std::string> HandTrackingCondition::rightGestureNames() const {
    return handPoseSet ? namesOf(handPoseSet->rightHandGestures) : std::vector<std::string>();
}

// The pose is stored even if the hand isn't tracked; the panel then leaves out its position.
void HandVisualizer::setHand(bool isLeft, bool isTracked, const Pose& pose) {
    (isLeft ? isLeftTracked : isRightTracked) = isTracked;
    (isLeft ? leftTrackedPosition : rightTrackedPosition) = pose.position;
    (isLeft ? leftTrackedRotation : rightTrackedRotation) = pose.rotation;
}

void HandVisualizer::UpdateRenderingVisibility(Component* trackingPoser, bool isTracked) {
    const Value argument(isTracked);
    // The method is called by its name, so this code doesn't depend on the poser's type. The
    // argument is passed by address and has to live until the call returns.
    if (trackingPoser) callMember(*trackingPoser, "updateHandTracking", {&argument, 1});
}

void HandVisualizer::onGui() {
    OnScreen& screen = world().part<OnScreen>();
    // Centres the column of 400 units: on a screen 1920 wide, it runs from 760 to 1160.
    float x = screenSize().x / 2 - 200, y = 0;
    // `y` grows before the label is placed, so the first row is at 20, right below the button, and
    // the next at 40.
    auto row = [&](const std::string& text) { screen.label({x, y += 20, 400, 20}, text); };
    auto poses = [&](const char* title, const std::vector<Keep<StaticHandGesture>>& gestures) {
        row(title);
        for (auto& gesture : gestures)
            if (gesture) row(format("    {0}: {1}", gesture->name(), gesture->m_WasDetected));
    };
    // Drawn before the check of `showsDebug`, because the button has to remain while the panel is
    // closed.
    if (screen.button({x, 0, 400, 20}, "Toggle Debug")) showsDebug = !showsDebug;
    if (!showsDebug) return;
    row(format("Left Hand Tracking: {0}", isLeftTracked));
    row(format("Right Hand Tracking: {0}", isRightTracked));
    SceneObject* rig = object().childAt(0);
    // The first child is taken as the rig; a null result is shown as a zero position.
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
    FIELDS(expand, m_HandShapeOrPose, m_TargetTransform);
    EVENTS(m_GesturePerformed, m_GestureEnded);
    FIELDS(m_MinimumHoldTime, m_GestureDetectionInterval, m_HandVisualizer, m_WasDetected, m_PerformedTriggered,
           m_TimeOfLastConditionCheck, m_HoldStartTime);
    // The same fields under the names of their properties.
    field<&Self::m_HandShapeOrPose>("handShapeOrPose");
    // Both names lead to the same member, so a value set through one is seen through the other.
    field<&Self::m_TargetTransform>("targetTransform");
    event<&Self::m_GesturePerformed>("gesturePerformed");
    event<&Self::m_GestureEnded>("gestureEnded");
    field<&Self::m_MinimumHoldTime>("minimumHoldTime");
    field<&Self::m_GestureDetectionInterval>("gestureDetectionInterval");
    // Can't be set under this name, unlike the other aliases of fields.
    readOnly<&Self::m_WasDetected>("wasDetected");
    METHODS(Reset);
}
DESCRIBE(Hestan::HandPoseSet, engine::Asset) { FIELDS(leftHandGestures, rightHandGestures); }
DESCRIBE(Hestan::HandTrackingCondition, engine::Record) { FIELDS(handPoseSet, leftHandGesture, rightHandGesture); }
DESCRIBE(Hestan::HandVisualizer, engine::Component) {
    // The entries are the members' own names, so an odd spelling such as `leftHandViusalizer` has
    // to stay the same here and in the class.
    FIELDS(leftHand, rightHand, leftHandPoser, rightHandPoser, leftHandViusalizer, rightHandViusalizer,
           leftLineRenderer, rightLineRenderer, leftHandPointer, leftPosition, leftRotation, leftHandRotationOffset,
           rightHandRotationOffset, leftHandPositionOffset, rightHandPositionOffset, leftPositionOrigin,
           leftRotationOrigin, rightHandPointer, rightPosition, rightRotation, rightPositionOrigin, rightRotationOrigin,
           axisRange, HandGestureSet, leftHandGesturesDic, rightHandGesturesDic);
    PROPERTIES(leftHandTracked, rightHandTracked, leftHandPosition, leftHandRotation, rightHandPosition,
               rightHandRotation);
    METHODS(UpdateRenderingVisibility);
}
DESCRIBE_ENUM(Hestan::HandProcessor::ProcessorExampleMode, None, Smoothing, Invert);
DESCRIBE(Hestan::HandProcessor, engine::Component) {
    FIELDS(processorExampleMode, leftHandSmoothingFactor, rightHandSmoothingFactor);
    PROPERTIES(callbackOrder);
}
DESCRIBE(Hestan::HandTrackingSkeleton, engine::Component) {}
