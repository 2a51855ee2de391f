/*
 * Moves objects to the poses of the headset and the controllers, read from the device or through
 * `InputBridge`. In each frame, `onFrame` saves the old pose, lets the derived class write the new
 * one in `UpdateDevice`, and then shortens the lag in `catchUp`. Physics steps and rendering call
 * `UpdateDevice` alone, so the lag shrinks once per frame. Lag arises in `apply`, which
 * `TrackedDevice` doesn't use. Separately, `ControllerModelSelector` picks a child by the
 * controller's name.
 */
#include "game/player/tracked_pose.h"

#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"
#include "game/grab/velocity_tracker.h"

using namespace engine;

namespace Hestan {

void TrackedPose::onCreate() {
    initialLocalPosition = currentLocalPosition = object().localPosition();
    initialLocalRotation = currentLocalRotation = object().localRotation();
}
void TrackedPose::onFrame() {
    // Must come before `UpdateDevice`, which overwrites the pose that `swapPoses` needs.
    previous = {object().localPosition(), object().localRotation()};
    RefreshDeviceStatus();
    UpdateDevice();
    catchUp();
}

// A second call restores the first pose, because the replaced one is stored.
// `currentLocalPosition` and `currentLocalRotation` keep their values.
void TrackedPose::swapPoses() {
    Pose current{object().localPosition(), object().localRotation()};
    object().setLocalPose(previous.position, previous.rotation);
    previous = current;
}

// True if a controller was out of the cameras' sight, or is farther away than a hand can move in a frame, for example
// because the view was recentred.
bool TrackedPose::isFoundElsewhere(const std::optional<Vector3>& position) {
    // In a frame of 0.01 s, 15 m/s allows 0.15 m, so the limit is 0.2 m; in a slow frame of 0.1 s
    // it is 1.5 m.
    constexpr float fastest = 15, farthest = 0.2f; // metres per second, metres
    // An unknown position is stored too, so that the next known one counts as found again.
    auto last = std::exchange(devicePosition, position);
    if (!position) return false;
    // After a change of device, the object goes to the new one at once: the lag is dropped, and
    // the distance below becomes 0.
    if (std::exchange(followed, device) != device) lag = Vector3(0), last = position;
    if (!device || !(device->traits & InputDevice::InHand)) return false;
    return !last || distance(*position, *last) > std::max(fastest * world().clock.unscaledFrameTime, farthest);
}

void TrackedPose::apply(const std::optional<Vector3>& position, const std::optional<Quaternion>& rotation) {
    // Chosen so that the object stays where it is for now. With the object at 0.2 and the device
    // at 1, the lag is -0.8, and the next line sets 1 - 0.8 = 0.2. The rotation follows without a
    // lag.
    if (isFoundElsewhere(position)) lag = object().localPosition() - *position;
    if (position) object().setLocalPosition(currentLocalPosition = *position + lag);
    if (rotation) object().setLocalRotation(currentLocalRotation = *rotation);
}

// Brings the hand back to its controller at the speed of a fast hand. Hands and held items are moved like those of a
// walking player: they stop at obstacles, don't strike, and aren't thrown when they are released on the way.
void TrackedPose::catchUp() {
    caughtUp = Vector3(0);
    // Without a lag, the next `UpdateDevice` puts the object right on its device.
    if (world().clock.frameTime <= 0) lag = Vector3(0); // in a pause, hands point at menus, and items stay
    if (isZero(lag) || !devicePosition) return;
    constexpr float speed = 3; // metres per second
    // Unscaled time keeps the speed in slow motion. In 0.02 s, the hand gains 0.06 m, so a lag of
    // 0.8 m becomes 0.74 m.
    Vector3 from = object().position(), rest = moveTowards(lag, Vector3(0), speed * world().clock.unscaledFrameTime);
    VelocityTracker::ignoring(world(), [&] {
        // `currentLocalPosition` already contains the old lag, which is therefore replaced by the
        // rest.
        PlayerMovement::withHands([&] { object().setLocalPosition(currentLocalPosition + rest - lag); });
    });
    // Read back rather than calculated, because an obstacle may have stopped the hand. `caughtUp`
    // is the way it really went.
    currentLocalPosition = object().localPosition();
    caughtUp = object().position() - from;
    lag = rest;
}

// --- directly from the devices

InputDevice* XRTrackedPoseDriver::GetHMD() const { return find(InputDevice::Head); }
InputDevice* XRTrackedPoseDriver::GetLeftController() const { return find(InputDevice::LeftHand); }
InputDevice* XRTrackedPoseDriver::GetRightController() const { return find(InputDevice::RightHand); }

InputDevice* XRTrackedPoseDriver::controller(ControllerHandedness handSide) const {
    return handSide == ControllerHandedness::Left    ? GetLeftController()
           : handSide == ControllerHandedness::Right ? GetRightController()
                                                     : nullptr;
}

void XRTrackedPoseDriver::RefreshDeviceStatus() {
    // Searches only while there is no device, thus again in each frame until one is found.
    if (device) return;
    device = Device == TrackableXRDevice::HMD              ? GetHMD()
             : Device == TrackableXRDevice::LeftController ? GetLeftController()
                                                           : GetRightController();
}

void XRTrackedPoseDriver::UpdateDevice() {
    if (device) apply(device->position(), device->rotation());
}

Vector3 XRTrackedPoseDriver::GetHMDLocalPosition() const {
    InputDevice* headset = GetHMD();
    // Without a headset or its position, the answer is this object's own last pose, even if the
    // object follows a hand.
    return headset ? headset->position().value_or(currentLocalPosition) : currentLocalPosition;
}
Quaternion XRTrackedPoseDriver::GetHMDLocalRotation() const {
    InputDevice* headset = GetHMD();
    return headset ? headset->rotation().value_or(currentLocalRotation) : currentLocalRotation;
}
Vector3 XRTrackedPoseDriver::GetControllerLocalPosition(ControllerHandedness handSide) const {
    InputDevice* held = controller(handSide);
    // An unknown position gives zero, which a caller can't tell from a controller at the origin.
    return held ? held->position().value_or(Vector3(0)) : Vector3(0);
}
Quaternion XRTrackedPoseDriver::GetControllerLocalRotation(ControllerHandedness handSide) const {
    InputDevice* held = controller(handSide);
    return held ? held->rotation().value_or(noRotation) : noRotation;
}

// --- through `InputBridge`

void TrackedDevice::UpdateDevice() {
    // The device only serves as a switch here; the pose itself comes from `InputBridge`.
    if (!device) return;
    const InputBridge& input = InputBridge::Instance();
    auto hand = Device == TrackableDevice::LeftController ? ControllerHand::Left : ControllerHand::Right;
    bool isHead = Device == TrackableDevice::HMD;
    currentLocalPosition = isHead ? input.GetHMDLocalPosition() : input.GetControllerLocalPosition(hand);
    object().setLocalPosition(currentLocalPosition);
    UpdateDeviceRotation(isHead ? input.GetHMDLocalRotation() : input.GetControllerLocalRotation(hand));
}

void TrackedDevice::UpdateDeviceRotation(const Quaternion& rotation) {
    // The change is measured from the object's rotation, not from the last reading, so slow turns
    // add up: with a dead zone of 0.1, a first step of 0.06 degrees is ignored, and a second one
    // makes 0.12, which passes.
    Vector3 current = object().localEulerAngles(), change = eulerAngles(rotation) - current;
    if (isZero(change)) return;
    currentLocalRotation =
        euler(current + ApplyDeadZones(change, RotationDeadzoneX, RotationDeadzoneY, RotationDeadzoneZ));
    object().setLocalRotation(currentLocalRotation);
}

Vector3 TrackedDevice::ApplyDeadZones(Vector3 euler, float deadZoneX, float deadZoneY, float deadZoneZ) {
    // A change outside the zone is kept whole: 0.3 stays 0.3 and isn't reduced to 0.2. Each axis
    // is judged alone.
    if (std::abs(euler.x) < deadZoneX) euler.x = 0;
    if (std::abs(euler.y) < deadZoneY) euler.y = 0;
    if (std::abs(euler.z) < deadZoneZ) euler.z = 0;
    return euler;
}

// --- models

void ControllerModelSelector::onEnable() {
    InputBridge::OnControllerFound->add(*this, &ControllerModelSelector::UpdateControllerModel);
}
void ControllerModelSelector::onDisable() {
    InputBridge::OnControllerFound->remove(*this, &ControllerModelSelector::UpdateControllerModel);
}

void ControllerModelSelector::UpdateControllerModel() {
    std::string name = InputBridge::Instance().GetControllerName();
    // The cast is needed because `std::tolower` is undefined for negative values other than `EOF`,
    // which a plain `char` can hold.
    for (char& c : name) c = char(std::tolower(static_cast<unsigned char>(c)));
    // The order matters, as the first match wins: "quest" would also match a name with "quest 2".
    // If nothing matches, the present model stays.
    constexpr std::pair<const char*, int> models[] = {{"quest 2", 0}, {"quest", 1}, {"rift", 2}};
    for (auto& [part, child] : models)
        if (name.find(part) != std::string::npos) return EnableChildController(child);
}

void ControllerModelSelector::EnableChildController(int childIndex) {
    // Hiding comes first, so that choosing the child that is already shown leaves it active.
    if (SceneObject* former = object().childAt(shown)) former->setActive(false);
    if (SceneObject* model = object().childAt(childIndex)) model->setActive(true);
    shown = childIndex;
}

}

DESCRIBE_ENUM(Hestan::TrackableXRDevice, HMD, LeftController, RightController);
DESCRIBE(Hestan::TrackedPose, engine::Component) {}
DESCRIBE(Hestan::XRTrackedPoseDriver, Hestan::TrackedPose) {
    FIELDS(Device);
    METHODS(GetHMDLocalPosition, GetHMDLocalRotation, GetControllerLocalPosition, GetControllerLocalRotation);
}
DESCRIBE(Hestan::TrackedDevice, Hestan::TrackedPose) {
    FIELDS(Device, RotationDeadzoneX, RotationDeadzoneY, RotationDeadzoneZ);
}
DESCRIBE(Hestan::ControllerModelSelector, engine::Component) {}
