#pragma once

#include "engine/ui/label.h"
#include "game/touch/input_system_configurator.h"
#include "game/touch/mobile_input_manager.h"
#include "game/touch/ui_interaction_manager.h"
#include "game/touch/virtual_joystick.h"

// Examples of the touch package, one scene each, which script authors can copy from.
namespace Palmvane::Examples {

// Shows taps, drags and pinches, with event limiting and a touch history.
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

// Shows buttons that distinguish taps, double taps, long presses and drags.
class UIExampleController : public engine::Component {
public:
    engine::Ref<engine::Button> normalButton, longPressButton, doubleClickButton, dragButton, fullInteractionButton;
    engine::Ref<engine::Label> feedbackText;
    engine::Ref<engine::SceneObject> dragTarget;
    engine::Keep<UI::UIInteractionConfig> interactionConfig; // null: buttons keep their settings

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
    void use(engine::Keep<UI::UIInteractionConfig> config, const char* message);
    void applyConfig();
    void showFeedback(const std::string& message);
    std::function<void()> feedback(std::string message);
};

// Shows what is under a touch: UI, an object, or nothing.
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
    void showFeedback(const std::string& message);
    void touchedUi(engine::Vector2 at);
    void touchedWorld(engine::Vector2 at);
    void tapped(engine::Vector2 at);
    void began(const TouchInfo& touch);
};

// Moves a cube with a joystick on the screen.
class VirtualJoystickExampleController : public engine::Component {
public:
    float moveSpeed = 5;       // metres per second
    float rotationSpeed = 180; // degrees per second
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
    engine::Ref<engine::SceneObject> debugPanel; // contains `debugText` if this component created it
    engine::Ref<UI::VirtualJoystick> virtualJoystick;
    engine::Vector2 currentInput{0};
    engine::Vector3 initialPosition{0};
};

// Tests two joysticks with several touches.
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
    std::vector<Side> sides() const; // without missing joysticks
    std::string state() const;
    double lastConflictTest = 0;
};

}
