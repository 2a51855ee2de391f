#pragma once

#include "engine/input/action.h"
#include "game/controls/controller_bindings.h"
#include "game/controls/hand_visualizer.h"

namespace Hestan {

struct ControllerHandGestureCondition {
    engine::Keep<HandPoseSet> handPoseSet;
    ControllerBinding controllerBinding = ControllerBinding::None;
    std::string handGesture; // name of a gesture in the set
};

// Provides controller input to the game. Updates its fields once a frame, before the components that use them. On a
// desktop or phone, `VREmulator` then writes the input of keys, mouse and fingers.
class InputBridge : public engine::Component {
public:
    // Returns the world's instance. Creates a temporary one until the rig has its own, so call this again instead of
    // storing the result.
    static InputBridge& Instance();

    static inline engine::PerWorld<engine::Event<>> OnInputsUpdated; // raised after each update
    static inline engine::PerWorld<engine::Event<>> OnControllerFound;

    engine::Ref<HandVisualizer> handVisualizer;
    std::vector<ControllerHandGestureCondition> handGestureConditions; // unused, kept for existing content
    // Gestures that replace buttons while hands are tracked; to be set by scripts.
    std::map<ControllerBinding, engine::Keep<StaticHandGesture>> handGestures;
    XRInputSource InputSource = XRInputSource::XRInput; // only `ActionInput` reads controllers
    engine::Keep<engine::InputActionSet> actionSet;
    bool AllowRecenter = true;                                        // unused, kept for existing content
    float ThumbstickDeadzoneX = 0.001f, ThumbstickDeadzoneY = 0.001f; // unused, kept for existing content

    // --- input of this frame; Down and Up are only true in the frame of the change
    float LeftGrip = 0; // 0 to 1, like all analogue values
    bool LeftGripDown = false, LeftGripUp = false;
    float RightGrip = 0;
    bool RightGripDown = false, RightGripUp = false;
    float LeftTrigger = 0;
    bool LeftTriggerNear = false; // a finger rests on the trigger
    bool LeftTriggerUp = false, LeftTriggerDown = false;
    float RightTrigger = 0;
    bool RightTriggerUp = false, RightTriggerDown = false;
    bool RightTriggerNear = false; // a finger rests on the trigger
    bool LeftThumbNear = false, RightThumbNear = false;
    bool LeftThumbstickDown = false, LeftThumbstickUp = false, RightThumbstickDown = false, RightThumbstickUp = false;
    bool LeftThumbstick = false, RightThumbstick = false; // pressed in
    bool AButton = false, AButtonDown = false, AButtonUp = false;
    bool BButton = false, BButtonDown = false, BButtonUp = false;
    bool XButton = false, XButtonDown = false, XButtonUp = false;
    bool YButton = false, YButtonDown = false, YButtonUp = false;
    bool StartButton = false, StartButtonDown = false;
    bool BackButton = false, BackButtonDown = false;
    // Components from -1 to 1, as the device reports them.
    engine::Vector2 LeftThumbstickAxis{0}, RightThumbstickAxis{0};
    engine::Vector2 LeftTouchPadAxis{0}, RightTouchPadAxis{0};

    // Kept for scripts; no device sets them.
    float LeftThumbCurl = 0, LeftIndexCurl = 0, LeftMiddleCurl = 0, LeftRingCurl = 0, LeftPinkyCurl = 0;
    float RightThumbCurl = 0, RightIndexCurl = 0, RightMiddleCurl = 0, RightRingCurl = 0, RightPinkyCurl = 0;

    float DownThreshold() const { return downThreshold; } // value from which a grip or trigger counts as pressed
    bool SteamVRSupport = false;
    ControllerType ConnectedControllerType = ControllerType::None;
    bool HMDActive = false;     // true while a real or emulated headset is worn
    int staticFrame = 0;        // unused, kept for existing content
    bool DebugHMDActive = true; // unused, kept for existing content
    bool SupportsBothTouchPadAndJoystick = false, SupportsIndexTouch = false, SupportsThumbTouch = false;
    bool ShowInputDebugger = false; // unused, kept for existing content
    SDKProvider LoadedSDK() const { return loadedSDK; }
    bool IsTouchFamilyDevice() const { return isTouchFamilyDevice; }
    bool IsStandaloneTouchHeadset() const { return isStandaloneTouchHeadset; }
    bool IsHTCDevice() const { return isHTCDevice; }
    bool IsPicoDevice() const { return isPicoDevice; }
    bool IsValveIndexController() const { return isValveIndexController; }

    // --- reading the fields above
    bool GetControllerBindingValue(ControllerBinding binding) const;
    bool GetGrabbedControllerBinding(GrabbedControllerBinding binding, ControllerHand hand) const;
    engine::Vector2 GetInputAxisValue(InputAxis axis) const;
    static engine::Vector2 ApplyDeadZones(engine::Vector2 position, float deadZoneX, float deadZoneY);
    void GetKeyboardInput(engine::Key keyCode, bool& keyDown, bool& keyUp) const; // supports letter keys only
    bool IsLeftHandTracking() const;
    bool IsRightHandTracking() const;

    // --- the update
    virtual void UpdateInputs();
    virtual void UpdateSteamInput() {}
    virtual void UpdateXRInput() {}
    virtual void UpdateActionInput();
    virtual void CreateControllerActions();
    virtual void EnableActions();
    virtual void DisableActions();
    virtual void UpdateHeadsetSdkInput() {}
    virtual void UpdatePicoInput() {}
    virtual void UpdateDeviceActive();
    void UpdateHandTracking();
    engine::Keep<engine::InputAction> CreateInputAction(const std::string& actionName, const std::string& binding,
                                                        bool valueType);
    void OnInputFocusLost();
    void OnInputFocusAcquired();

    // --- devices: defaults, to be overridden for a vendor's devices
    virtual bool GetSupportsXRInput() const;
    virtual bool GetSupportsIndexTouch() const { return true; }
    virtual SDKProvider GetLoadedSDK() const { return SDKProvider::Unknown; }
    virtual bool GetSupportsThumbTouch() const { return true; }
    virtual bool GetIsTouchFamilyDevice() const { return false; }
    virtual bool GetIsStandaloneTouchHeadset() const { return false; }
    virtual bool GetIsHTCDevice() const { return false; }
    virtual bool GetIsPicoDevice() const { return false; }
    virtual ControllerType GetControllerType() const;
    virtual std::string GetControllerName() const { return {}; }
    virtual bool GetIsValveIndexController() const { return false; }
    std::string GetHMDName() const { return {}; }
    engine::Vector3 GetHMDLocalPosition() const { return engine::Vector3(0); }
    engine::Quaternion GetHMDLocalRotation() const { return engine::noRotation; }
    engine::Vector3 GetControllerLocalPosition(ControllerHand) const { return engine::Vector3(0); }
    engine::Quaternion GetControllerLocalRotation(ControllerHand) const { return engine::noRotation; }
    engine::Vector3 GetControllerVelocity(ControllerHand) const { return engine::Vector3(0); }
    void setDeviceProperties();

    // Requests a vibration. Raises `onVibrationRequested`, but doesn't reach a controller yet.
    void VibrateController(float frequency, float amplitude, float duration, ControllerHand hand);
    void VibrateControllerPriority(float frequency, float amplitude, float duration, ControllerHand hand, int priority);
    virtual bool IsControllerVibrating(ControllerHand) const { return false; }
    engine::Event<float, float, float, ControllerHand> onVibrationRequested; // frequency, amplitude, duration, hand

    void onCreate() override;
    void onEnable() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

protected:
    // One action for each control, created when the component is enabled.
    engine::Keep<engine::InputAction> leftGrip, leftTrigger, leftTriggerNear, rightGrip, rightTrigger, rightTriggerNear;
    engine::Keep<engine::InputAction> leftThumbstick, leftThumbstickDown, leftThumbNear, leftTouchpad, leftTouchpadDown;
    engine::Keep<engine::InputAction> rightThumbstick, rightThumbstickDown, rightThumbNear, rightTouchpad,
        rightTouchpadDown;
    engine::Keep<engine::InputAction> aButton, bButton, xButton, yButton, startButton, backButton;

private:
    DESCRIBED;
    void clearChanges();

    float downThreshold = 0.2f;
    SDKProvider loadedSDK = SDKProvider::Unknown;
    bool isTouchFamilyDevice = false, isStandaloneTouchHeadset = false, isHTCDevice = false, isPicoDevice = false;
    bool isValveIndexController = false;
    engine::Ref<engine::SceneObject> hiddenBody;
    bool isTemporary = false, wasHandTracking = false;
};

}
