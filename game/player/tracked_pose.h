#pragma once

#include "engine/input/input.h"
#include "game/controls/controller_bindings.h"

namespace Hestan {

enum class TrackableXRDevice { HMD, LeftController, RightController };

// Gives its object the local pose of a device: in each frame, in each physics step and once more before rendering.
// While the device isn't tracked, the object keeps its pose.
class TrackedPose : public engine::Component {
public:
    engine::Vector3 initialLocalPosition{0}, currentLocalPosition{0};
    engine::Quaternion initialLocalRotation{1, 0, 0, 0}, currentLocalRotation{1, 0, 0, 0};

    virtual void RefreshDeviceStatus() {}
    virtual void UpdateDevice() = 0;
    virtual void OnBeforeRender() { UpdateDevice(); }
    void swapPoses(); // exchanges the object's pose with that of the previous frame
    // How far the object came closer to its device in this frame, in the world, after the device was found elsewhere.
    const engine::Vector3& catchingUp() const { return caughtUp; }

    void onCreate() override;
    void onFrame() override;
    void onStep() override { UpdateDevice(); }
    void onBeforeRender() override { OnBeforeRender(); }

protected:
    // Values that the device doesn't report stay unchanged.
    void apply(const std::optional<engine::Vector3>& position, const std::optional<engine::Quaternion>& rotation);
    engine::Ref<engine::InputDevice> device;

private:
    bool isFoundElsewhere(const std::optional<engine::Vector3>& position);
    void catchUp();
    engine::Pose previous;                         // local pose in the previous frame
    engine::Ref<engine::InputDevice> followed;     // the device that gave the current pose
    std::optional<engine::Vector3> devicePosition; // empty while the device's position is unknown
    engine::Vector3 lag{0}, caughtUp{0}; // from the device to the object, after the device was found elsewhere
};

// Reads the pose directly from the input device.
class XRTrackedPoseDriver : public TrackedPose {
public:
    TrackableXRDevice Device = TrackableXRDevice::HMD;

    void RefreshDeviceStatus() override;
    void UpdateDevice() override;
    engine::InputDevice* GetHMD() const;
    engine::InputDevice* GetLeftController() const;
    engine::InputDevice* GetRightController() const;
    engine::Vector3 GetHMDLocalPosition() const;
    engine::Quaternion GetHMDLocalRotation() const;
    engine::Vector3 GetControllerLocalPosition(ControllerHandedness handSide) const;
    engine::Quaternion GetControllerLocalRotation(ControllerHandedness handSide) const;

private:
    engine::InputDevice* find(uint32_t traits) const { return world().part<engine::Input>().device(traits); }
    engine::InputDevice* controller(ControllerHandedness handSide) const;
};

// Follows the pose that `InputBridge` reports for a device, with a dead zone against trembling. Inactive until `follow`
// sets the device.
class TrackedDevice : public TrackedPose {
public:
    TrackableDevice Device = TrackableDevice::HMD;
    float RotationDeadzoneX = 0.1f, RotationDeadzoneY = 0.1f, RotationDeadzoneZ = 0.1f; // degrees

    void follow(engine::InputDevice* tracked) { device = tracked; }
    void UpdateDevice() override;
    void UpdateDeviceRotation(const engine::Quaternion& rotation);
    static engine::Vector3 ApplyDeadZones(engine::Vector3 euler, float deadZoneX, float deadZoneY, float deadZoneZ);
};

// Shows the child that looks like the connected controller.
class ControllerModelSelector : public engine::Component {
public:
    void UpdateControllerModel();
    void EnableChildController(int childIndex);
    void onEnable() override;
    void onDisable() override;

private:
    int shown = 0;
};

}
