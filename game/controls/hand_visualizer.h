#pragma once

#include "engine/scene/world.h"

namespace Hestan {

// A hand shape that stands in for a button while hands are tracked without controllers. Sets, tables and detectors
// share the same record.
class StaticHandGesture : public engine::Counted {
public:
    bool expand = false;
    engine::Keep<engine::Asset> m_HandShapeOrPose; // its name is the gesture's name
    engine::Ref<engine::SceneObject> m_TargetTransform;
    engine::Event<> m_GesturePerformed, m_GestureEnded;
    float m_MinimumHoldTime = 0.2f;          // seconds
    float m_GestureDetectionInterval = 0.1f; // seconds
    engine::Ref<class HandVisualizer> m_HandVisualizer;
    bool m_WasDetected = false; // by the provider of hand tracking
    bool m_PerformedTriggered = false;
    float m_TimeOfLastConditionCheck = 0, m_HoldStartTime = 0;

    void Reset();
    std::string name() const { return m_HandShapeOrPose ? m_HandShapeOrPose->name : ""; }
};

class HandPoseSet : public engine::Asset {
public:
    std::vector<engine::Keep<StaticHandGesture>> leftHandGestures, rightHandGestures;
};

// Blocks pointer input while a hand is tracked, as long as it names gestures.
struct HandTrackingCondition {
    engine::Keep<HandPoseSet> handPoseSet;
    std::vector<std::string> leftHandGesture, rightHandGesture;
    std::vector<std::string> leftGestureNames() const, rightGestureNames() const; // those that there are to choose from
};

// State and pose of each hand that is tracked without a controller. Whoever tracks hands writes them; without such a
// provider no hand is ever tracked.
class HandVisualizer : public engine::Component {
public:
    engine::Ref<engine::Component> leftHand, rightHand; // the tracking posers, which enter themselves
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
    engine::Keep<HandPoseSet> HandGestureSet;
    std::map<std::string, engine::Keep<StaticHandGesture>> leftHandGesturesDic, rightHandGesturesDic;

    bool leftHandTracked() const { return _leftHandTracked; }
    bool rightHandTracked() const { return _rightHandTracked; }
    engine::Vector3 leftHandPosition() const { return _leftHandPosition; }
    engine::Quaternion leftHandRotation() const { return _leftHandRotation; }
    engine::Vector3 rightHandPosition() const { return _rightHandPosition; }
    engine::Quaternion rightHandRotation() const { return _rightHandRotation; }

    // For the provider of hand tracking.
    void setHand(bool isLeft, bool isTracked, const engine::Pose& pose = {});

    // Tells a tracking poser that its hand is seen, or no longer.
    void UpdateRenderingVisibility(engine::Component* trackingPoser, bool isTracked);
    void onGui() override;

private:
    DESCRIBED;
    bool _leftHandTracked = false, _rightHandTracked = false, _debug = false;
    engine::Vector3 _leftHandPosition{0}, _rightHandPosition{0};
    engine::Quaternion _leftHandRotation{1, 0, 0, 0}, _rightHandRotation{1, 0, 0, 0};
};

// How tracked hands are to be smoothed. Content sets it; nothing reads it yet.
class HandProcessor : public engine::Component {
public:
    enum class ProcessorExampleMode { None, Smoothing, Invert };
    ProcessorExampleMode processorExampleMode = ProcessorExampleMode::Smoothing;
    float leftHandSmoothingFactor = 16, rightHandSmoothingFactor = 16;
    int callbackOrder() const { return 0; }
};
class HandTrackingSkeleton : public engine::Component {}; // marks one

}
