#pragma once

#include "game/controls/input_bridge.h"
#include "game/grab/grab_point.h"

namespace Hestan {

struct HandOffsetData {
    HandOffsetData() = default;
    HandOffsetData(XRInputSource source, const engine::Vector3& position, const engine::Vector3& rotation)
        : inputSource(source), positionOffset(position), rotationOffset(rotation) {}
    XRInputSource inputSource = XRInputSource::XRInput;
    engine::Vector3 positionOffset{0}, rotationOffset{0}; // local; degrees
};

// Moves the place where a hand's model hangs, as each kind of controller lies in the hand differently.
class HandOffset : public engine::Component {
public:
    std::vector<HandOffsetData> HandOffsets;
    engine::Ref<engine::SceneObject> attachto; // none: the child "AttachToTransform"
    engine::Ref<InputBridge> inputBridge;
    XRInputSource currentInputSource = XRInputSource::None; // whose offset holds
    bool debug = false;                                     // sets it in each frame
    void onFrame() override;
};

// Moves grips that were made for the former hand model to where the present one closes around the same place.
class CorvaneGrabpointUpdater : public engine::Component {
public:
    // From the controller; degrees.
    engine::Vector3 PriorModelOffsetRightPosition{-0.024f, 0.051f, 0.001f},
        NewModelOffsetRightPosition{-0.006f, 0, -0.04f};
    engine::Vector3 PriorModelOffsetRightRotation{-12.041f, 13, -90}, NewModelOffsetRightRotation{-6, 0.43f, -90};
    engine::Vector3 PriorModelOffsetLeftPosition{0.024f, 0.051f, 0.001f}, NewModelOffsetLeftPosition{0.006f, 0, -0.04f};
    engine::Vector3 PriorModelOffsetLeftRotation{-12.041f, -13, 90}, NewModelOffsetLeftRotation{-6, -0.43f, 90};

    void ApplyGrabPointUpdate(); // each call moves them once more
    void onStart() override { ApplyGrabPointUpdate(); }
};

}
