#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// A hand gesture that replaces a button while hands are tracked without controllers. Pose sets, `InputBridge` and
// detectors share the same object.
class StaticHandGesture : public engine::Counted {
public:
    bool expand = false;
    engine::Keep<engine::Asset> m_HandShapeOrPose; // its name is the gesture's name
    engine::Ref<engine::SceneObject> m_TargetTransform;
    engine::Event<> m_GesturePerformed, m_GestureEnded;
    float m_MinimumHoldTime = 0.2f;          // seconds
    float m_GestureDetectionInterval = 0.1f; // seconds
    engine::Ref<class HandVisualizer> m_HandVisualizer;
    bool m_WasDetected = false; // set by the provider of hand tracking
    bool m_PerformedTriggered = false;
    float m_TimeOfLastConditionCheck = 0, m_HoldStartTime = 0;

    void Reset();
    std::string name() const { return m_HandShapeOrPose ? m_HandShapeOrPose->name : ""; }
};

class HandPoseSet : public engine::Asset {
public:
    std::vector<engine::Keep<StaticHandGesture>> leftHandGestures, rightHandGestures;
};

// Blocks pointer input while a hand is tracked, unless both lists of gestures are empty.
struct HandTrackingCondition {
    engine::Keep<HandPoseSet> handPoseSet;
    std::vector<std::string> leftHandGesture, rightHandGesture;
    // Names of the gestures in `handPoseSet`.
    std::vector<std::string> leftGestureNames() const, rightGestureNames() const;
};

// State and pose of the hands that are tracked without controllers. A provider of hand tracking sets them; without one,
// no hand is ever tracked.
class HandVisualizer : public engine::Component {
public:
    engine::Ref<engine::Component> leftHand, rightHand; // the tracking posers, which register themselves
    engine::Keep<HandPoseSet> HandGestureSet;           // gestures that `onGui` lists

    // --- unused, kept for existing content
    engine::Ref<engine::Component> leftHandPoser, rightHandPoser;
    engine::Ref<engine::SceneObject> leftHandViusalizer, rightHandViusalizer;
    engine::Ref<engine::Component> leftLineRenderer, rightLineRenderer;
    std::vector<engine::Ref<engine::SceneObject>> leftHandPointer;
    engine::Vector3 leftPosition{0}, leftRotation{0};
    engine::Vector3 leftHandRotationOffset{0}, rightHandRotationOffset{0}, leftHandPositionOffset{0},
        rightHandPositionOffset{0};
    engine::Vector3 leftPositionOrigin{0}, leftRotationOrigin{0};
    std::vector<engine::Ref<engine::SceneObject>> rightHandPointer;
    engine::Vector3 rightPosition{0}, rightRotation{0}, rightPositionOrigin{0}, rightRotationOrigin{0};
    float axisRange = 3;
    std::map<std::string, engine::Keep<StaticHandGesture>> leftHandGesturesDic, rightHandGesturesDic;

    // --- the state
    bool leftHandTracked() const { return isLeftTracked; }
    bool rightHandTracked() const { return isRightTracked; }
    engine::Vector3 leftHandPosition() const { return leftTrackedPosition; }
    engine::Quaternion leftHandRotation() const { return leftTrackedRotation; }
    engine::Vector3 rightHandPosition() const { return rightTrackedPosition; }
    engine::Quaternion rightHandRotation() const { return rightTrackedRotation; }

    // Called by the provider of hand tracking.
    void setHand(bool isLeft, bool isTracked, const engine::Pose& pose = {});

    // Notifies a tracking poser whether its hand is tracked.
    void UpdateRenderingVisibility(engine::Component* trackingPoser, bool isTracked);
    void onGui() override;

private:
    DESCRIBED;
    bool isLeftTracked = false, isRightTracked = false, showsDebug = false;
    engine::Vector3 leftTrackedPosition{0}, rightTrackedPosition{0};
    engine::Quaternion leftTrackedRotation{1, 0, 0, 0}, rightTrackedRotation{1, 0, 0, 0};
};

// Settings for smoothing tracked hands. Stored in content, but not used yet.
class HandProcessor : public engine::Component {
public:
    enum class ProcessorExampleMode { None, Smoothing, Invert };
    ProcessorExampleMode processorExampleMode = ProcessorExampleMode::Smoothing;
    float leftHandSmoothingFactor = 16, rightHandSmoothingFactor = 16;
    int callbackOrder() const { return 0; }
};
class HandTrackingSkeleton : public engine::Component {}; // marks the skeleton of a tracked hand

}
