#pragma once

#include "engine/ui/label.h"
#include "game/touch/input_system_configurator.h"
#include "game/touch/mobile_input_manager.h"
#include "game/touch/ui_interaction_manager.h"
#include "game/touch/virtual_joystick.h"

// One scene each that shows what the touch package can do: for script authors to copy from.
namespace Palmvane::Examples {

// Taps, drags and pinches, with their number limited and the latest remembered.
class MobileInputAdvancedExample : public engine::Component {
public:
    bool enableEventLimitingDemo = true, enableTouchHistoryDemo = true, enableConfiguratorDemo = true;
    int maxEventsPerFrame = 5, maxEventsPerSecond = 50;
    float eventCooldown = 0.02f; // seconds
    bool showDebugInfo = true;

    void AdjustEventLimiting(int perFrame, int perSecond, float cooldown);
    std::string GetTouchSummary() const;
    void onStart() override;
    void onGui() override;

private:
    void limit(bool enabled);
    engine::Ref<MobileInputManager> inputManager;
    engine::Ref<InputSystemConfigurator> inputConfigurator;
};

// Buttons that tell taps, double taps, long presses and drags apart.
class UIExampleController : public engine::Component {
public:
    engine::Ref<engine::Button> normalButton, longPressButton, doubleClickButton, dragButton, fullInteractionButton;
    engine::Ref<engine::Label> feedbackText;
    engine::Ref<engine::SceneObject> dragTarget;
    engine::Keep<UI::UIInteractionConfig> interactionConfig; // none: buttons keep their own

    void TriggerButtonClick(const std::string& buttonName);
    void ShowStatistics();
    void SwitchToSensitiveMode() { use(UI::UIInteractionConfig::Sensitive(), "切换到敏感模式"); }
    void SwitchToRelaxedMode() { use(UI::UIInteractionConfig::Relaxed(), "切换到宽松模式"); }
    void SwitchToDefaultMode() { use(UI::UIInteractionConfig::Default(), "切换到默认模式"); }
    void onStart() override;
    void onGui() override;

private:
    void wireButtons();
    void wireGlobalEvents();
    void use(engine::Keep<UI::UIInteractionConfig> config, const char* said);
    void applyConfig();
    void say(const std::string& message);
    std::function<void()> tells(std::string message);
};

// What lies under a finger: a panel, a thing, or nothing.
class UIDetectionExample : public engine::Component {
public:
    bool logUITouches = true, logWorldTouches = true, showTouchInfo = true;
    engine::Ref<engine::Label> feedbackText;

    void ToggleUIDetection();
    void ToggleIgnoreUITouches();
    void TestUIDetectionAt(engine::Vector2 position);
    void TestCenterUIDetection();
    void onStart() override;
    void onGui() override;

private:
    void say(const std::string& message);
    void touchedUi(engine::Vector2 at);
    void touchedWorld(engine::Vector2 at);
    void tapped(engine::Vector2 at);
    void began(const TouchInfo& touch);
};

// A joystick on the screen moves a cube.
class VirtualJoystickExampleController : public engine::Component {
public:
    float moveSpeed = 5, rotationSpeed = 180; // units and degrees a second
    bool use3DMovement = true, createTestCube = true, showDebugInfo = true;
    engine::Ref<engine::SceneObject> targetObject;
    engine::Ref<engine::Label> debugText;

    void ResetTargetPosition();
    void Toggle3DMovement();
    void ToggleDebugInfo();
    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    void createTestEnvironment();
    void moveTarget();
    void showState();
    engine::Ref<engine::SceneObject> shown; // on whichever canvas there was
    engine::Ref<UI::VirtualJoystick> virtualJoystick;
    engine::Vector2 currentInput{0};
    engine::Vector3 initialPosition{0};
};

// Two joysticks under several fingers.
class VirtualJoystickMultiTouchTest : public engine::Component {
public:
    engine::Ref<UI::VirtualJoystick> leftJoystick, rightJoystick;
    engine::Ref<engine::Label> debugText;
    bool showDebugInfo = true, simulateConflicts = false;
    float conflictTestInterval = 3; // seconds

    void TestForceReleasePointer();
    void TestResetJoysticks();
    void ToggleConflictSimulation();
    void ToggleDebugInfo();
    void onStart() override;
    void onFrame() override;
    void onGui() override;

private:
    struct Side {
        const char *name, *heading;
        engine::Ref<UI::VirtualJoystick> joystick;
    };
    std::vector<Side> sides() const; // those that are there
    std::string state() const;
    double _lastConflictTest = 0;
};

}
