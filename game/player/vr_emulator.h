#pragma once

#include "engine/input/action.h"
#include "engine/input/input.h"
#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

// The game without a headset: on a desktop the mouse looks around and keys grip, on a phone a finger that is dragged
// over the world turns the player. It sits above the camera rig and finds that rig's parts by their names. Head and
// hands that have once been tracked for real are left alone.
class VREmulator : public engine::Component {
public:
    using Action = engine::Keep<engine::InputAction>;
    bool EmulatorEnabled = true;
    bool EditorOnly = true; // height and walking keys work in an editor only
    bool RequireGameFocus = true;
    engine::Keep<engine::InputActionSet> EmulatorActionSet;
    bool ForceStraightTeleportRotation = true;
    bool AllowUpDownControls = true;
    Action PlayerUpAction, PlayerDownAction;
    float MinPlayerHeight = 0.2f, MaxPlayerHeight = 5;                  // metres
    Action LockCameraAction;                                            // the mouse looks around while it is held
    Action CameraLookAction;                                            // none: the mouse's way
    float CameraLookSensitivityX = 0.1f, CameraLookSensitivityY = 0.1f; // degrees for a pixel
    float MinimumCameraY = -90, MaximumCameraY = 90;                    // degrees
    Action LeftGripAction, LeftTriggerAction, LeftThumbNearAction, RightGripAction, RightTriggerAction,
        RightThumbNearAction;
    bool EnableMobileInput = true;
    float MobileCameraSensitivityX = 0.25f, MobileCameraSensitivityY = 0.25f; // degrees for a pixel
    bool EnableMobileSmoothing = true;
    float MobileSmoothingFactor = 0.65f; // share of the old speed that a frame keeps
    float MaxRotationSpeedPerFrame = 15; // pixels
    float InputDeadzone = 0.1f;
    float InputDecayRate = 0.6f; // for each frame without a drag
    float leastAspect = 0.79f;   // a screen that is narrower for its height shows more above and below, not less beside
    bool HMDIsActive = false;    // no emulated grips and triggers at all
    engine::Vector3 LeftControllerPosition{-0.2f, -0.2f, 0.5f}, RightControllerPosition{0.2f, -0.2f, 0.5f};
    engine::Ref<HestanPlayerController> player; // found in the scene when it is not set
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
    void goToDesk(); // on without the headset that was worn, unless it is still there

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
    // A grip or a trigger that a key stands for while there is no controller. It knows what it was last, by key or
    // device: the input singleton has written its own meanwhile.
    struct Emulated {
        Action VREmulator::*action;
        uint32_t hand;
        float InputBridge::*value;
        bool InputBridge::*down, InputBridge::*up;
        float before = 0;
    };
    static std::vector<Emulated> emulatedInputs();

    void findRig();
    void noticeDevices();
    void makeRoom();
    void controlHead();
    void controlPlayer();
    void placeHead();
    void widenView();
    engine::Vector2 dragged() const;
    void smoothDrag();
    void letGo();
    void look(float dx, float dy, float sensitivityX, float sensitivityY);
    engine::Routine listenToFingers();
    int fingerAt(engine::Vector2 position) const;

    engine::Ref<engine::SceneObject> cameraRig, trackingSpace, eyes, leftController, rightController;
    std::vector<Emulated> emulated = emulatedInputs();
    engine::Keep<engine::RunningRoutine> listening;
    float mouseRotationY = 0;
    float usualView = 0, shownView = 0; // degrees, from the lower to the upper edge
    float originalHeight = 1.8f;        // of the camera, metres
    bool priorStraightSetting = false, isHeadEmulated = false;
    bool isHeadReal = false, isLeftReal = false, isRightReal = false; // has been seen, if only once
    engine::Vector3 trackingSpaceRest{0};
    int dragFinger = -1;                      // the one that turns the player
    engine::Vector2 targetDelta{0}, speed{0}; // pixels in a frame
};

// Moves rig, hands and body to poses that somebody else tells: another player's, for instance.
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
    std::optional<engine::Pose> leftTold, rightTold; // and kept until the next one
    engine::Ref<engine::SceneObject> cameraRig, leftController, rightController;
    engine::Ref<HestanPlayerController> player;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    float startingHeight = 1.8f;
    bool didFirstActivate = false;
};

}
