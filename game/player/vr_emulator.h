#pragma once

#include "engine/input/action.h"
#include "engine/input/input.h"
#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

// Controls the player without a headset: with mouse and keys on a desktop, and by dragging a finger on a phone. The
// component is on an ancestor of the camera rig and finds the rig's parts by name. It leaves the head and hands alone
// once a real device has tracked them.
class VREmulator : public engine::Component {
public:
    using Action = engine::Keep<engine::InputAction>;
    bool EmulatorEnabled = true;
    bool EditorOnly = true; // true: the keys for height and walking only work in an editor
    bool RequireGameFocus = true;
    engine::Keep<engine::InputActionSet> EmulatorActionSet;
    bool ForceStraightTeleportRotation = true;
    bool AllowUpDownControls = true;
    Action PlayerUpAction, PlayerDownAction;
    float MinPlayerHeight = 0.2f, MaxPlayerHeight = 5;                  // metres
    Action LockCameraAction;                                            // the mouse turns the view while this is held
    Action CameraLookAction;                                            // null: the movement of the mouse
    float CameraLookSensitivityX = 0.1f, CameraLookSensitivityY = 0.1f; // degrees per pixel
    float MinimumCameraY = -90, MaximumCameraY = 90;                    // degrees
    Action LeftGripAction, LeftTriggerAction, LeftThumbNearAction, RightGripAction, RightTriggerAction,
        RightThumbNearAction;
    bool EnableMobileInput = true;
    float MobileCameraSensitivityX = 0.25f, MobileCameraSensitivityY = 0.25f; // degrees per pixel
    bool EnableMobileSmoothing = true;
    float MobileSmoothingFactor = 0.65f; // fraction of the previous speed that a frame keeps
    float MaxRotationSpeedPerFrame = 15; // pixels
    float InputDeadzone = 0.1f;
    float InputDecayRate = 0.6f; // factor for the speed in each frame without a drag
    // Width by height; on a narrower screen the view grows vertically instead of losing width.
    float leastAspect = 0.79f;
    bool HMDIsActive = false; // true: disables emulated grips and triggers
    engine::Vector3 LeftControllerPosition{-0.2f, -0.2f, 0.5f}, RightControllerPosition{0.2f, -0.2f, 0.5f};
    engine::Ref<HestanPlayerController> player; // null: found in the scene
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<PlayerTeleport> playerTeleport;

    float MouseRotationX() const { return 0; }
    float MouseRotationY() const { return mouseRotationY; } // pitch, positive looks down
    void SetMouseRotationY(float pitch) { look(0, pitch - mouseRotationY, 1, 1); }
    virtual bool HasRequiredFocus() const;
    virtual void UpdateControllerPositions();
    virtual void ResetHands();
    virtual void ResetAll();
    void UpdateInputs();
    void switchToDesktop(); // switches to desktop control, unless the headset is still connected

    void OnMobileDragStart(engine::Vector2 startPosition, engine::Vector2 currentPosition);
    void OnMobileDrag(engine::Vector2 currentPosition, engine::Vector2 deltaPosition);
    void OnMobileDragEnd(engine::Vector2 endPosition);
    void OnMobileWorldTouch(engine::Vector2) {}
    static bool IsPositionOverUI(engine::Vector2 screenPosition);

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onFrame() override;

private:
    DESCRIBED;
    // A grip or trigger that a key emulates while no controller is connected. Stores the previous value of key or
    // device, because `InputBridge` has already overwritten its own.
    struct Emulated {
        Action VREmulator::*action;
        uint32_t hand;
        float InputBridge::*value;
        bool InputBridge::*down, InputBridge::*up;
        float previous = 0;
    };
    static std::vector<Emulated> emulatedInputs();

    void findRig();
    void detectDevices();
    void putOnHeadset(engine::InputDevice& found);
    void changeDevices(const std::function<void()>& change);
    void keepView(const engine::Pose& previous);
    void stepBack();
    void controlHead();
    void controlPlayer();
    void placeHead();
    engine::Vector3 restingPosition() const; // of the tracking space, in local coordinates
    void widenView();
    engine::Vector2 dragDelta() const;
    void smoothDrag();
    void stopLooking();
    void look(float dx, float dy, float sensitivityX, float sensitivityY);
    engine::Routine listenToFingers();
    int fingerAt(engine::Vector2 position) const;

    engine::Ref<engine::SceneObject> cameraRig, trackingSpace, eyes, leftController, rightController;
    std::vector<Emulated> emulated = emulatedInputs();
    engine::Keep<engine::RunningRoutine> listening;
    float mouseRotationY = 0;
    float normalFieldOfView = 0, appliedFieldOfView = 0; // vertical, in degrees
    float originalHeight = 1.8f;                         // metres, of the camera
    bool priorStraightSetting = false, isHeadEmulated = false;
    bool isHeadReal = false, isLeftReal = false, isRightReal = false; // tracked by a real device at least once
    engine::Ref<engine::InputDevice> headset;                         // null while the headset is taken off
    engine::Vector3 trackingSpaceRest{0};
    int dragFinger = -1;                      // the finger that turns the player; -1: none
    int nextDragFinger = -1;                  // a second finger, which goes on turning when the first one is lifted
    engine::Vector2 targetDelta{0}, speed{0}; // pixels per frame
};

// Applies received poses, for example another player's, to rig, hands and body.
class RPCEmulator : public engine::Component {
public:
    enum class TrackableDevice { HMD, LeftController, RightController };
    engine::Vector3 LeftControllerPosition{-0.2f, -0.2f, 0.5f}, RightControllerPosition{0.2f, -0.2f, 0.5f};

    void CheckUpdateDeviceTransform(TrackableDevice device, const engine::Vector3& position,
                                    const engine::Quaternion& rotation);
    void CheckUpdateTransofrm(const engine::Vector3& position, const engine::Quaternion& rotation);
    void UpdateControllerHeight(const engine::Vector3& position);
    virtual bool HasRequiredFocus() const { return world().isFocused; }
    virtual void UpdateControllerPositions();
    virtual void ResetHands();
    virtual void ResetAll();

    void onStart() override;
    void onFrame() override;
    void onBeforeRender() override { UpdateControllerPositions(); }

private:
    std::optional<engine::Pose> receivedLeft, receivedRight; // the latest received poses
    engine::Ref<engine::SceneObject> cameraRig, leftController, rightController;
    engine::Ref<HestanPlayerController> player;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    float startingHeight = 1.8f;
    bool didFirstActivate = false;
};

}
