#pragma once

#include "game/controls/input_bridge.h"
#include "game/grab/grab_point.h"

namespace Hestan {

struct HandOffsetData {
    HandOffsetData() = default;
    HandOffsetData(XRInputSource source, const engine::Vector3& position, const engine::Vector3& rotation)
        : inputSource(source), positionOffset(position), rotationOffset(rotation) {}
    XRInputSource inputSource = XRInputSource::XRInput;
    engine::Vector3 positionOffset{0}; // metres, local
    engine::Vector3 rotationOffset{0}; // degrees, local
};

// Adjusts the pose of a hand's model to the kind of controller, because each kind is held differently.
class HandOffset : public engine::Component {
public:
    std::vector<HandOffsetData> HandOffsets;
    engine::Ref<engine::SceneObject> attachto; // when null, the child "AttachToTransform"
    engine::Ref<InputBridge> inputBridge;
    XRInputSource currentInputSource = XRInputSource::None; // the controller whose offset is applied
    bool debug = false;                                     // applies the offset in each frame
    void onFrame() override;
};

// Converts grab points that were made for the previous hand model, so that the new model grips the same place.
class CorvaneGrabpointUpdater : public engine::Component {
public:
    // Poses of the two models relative to the controller; rotations are in degrees.
    engine::Vector3 PriorModelOffsetRightPosition{-0.024f, 0.051f, 0.001f},
        NewModelOffsetRightPosition{-0.006f, 0, -0.04f};
    engine::Vector3 PriorModelOffsetRightRotation{-12.041f, 13, -90}, NewModelOffsetRightRotation{-6, 0.43f, -90};
    engine::Vector3 PriorModelOffsetLeftPosition{0.024f, 0.051f, 0.001f}, NewModelOffsetLeftPosition{0.006f, 0, -0.04f};
    engine::Vector3 PriorModelOffsetLeftRotation{-12.041f, -13, 90}, NewModelOffsetLeftRotation{-6, -0.43f, 90};

    void ApplyGrabPointUpdate(); // must be called only once, because each call moves the grab points again
    void onStart() override { ApplyGrabPointUpdate(); }
};

}
