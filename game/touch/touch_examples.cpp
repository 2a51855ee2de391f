/*
 * Runs five example components for touch gestures, UI buttons, UI detection and on-screen
 * joysticks. At the start each one finds the objects it needs and adds listeners to their events;
 * the listeners then write to the log, to a label or to a stored input value. Work that must go on
 * between events, such as moving the cube, happens once per frame from that stored value. Four of
 * the components also draw a small panel whose buttons change settings or start tests, and the
 * descriptions at the end name the fields of each component.
 */
#include "game/touch/touch_examples.h"

#include "engine/audio/source.h"
#include "engine/graphics/camera.h"
#include "engine/physics/physics.h"
#include "engine/reflect/names.h"
#include "engine/ui/on_screen.h"
#include "game/touch/touch_setup.h"

#include <ctime>

using namespace engine;
using namespace Palmvane::UI;

namespace Palmvane::Examples {

static void show(Label* where, const std::string& message) {
    // The label is optional in every example, so a missing one is ignored here instead of in each
    // caller.
    if (!where) return;
    std::time_t now = std::time(nullptr);
    std::tm local{};
    // Writes into the local variable, unlike localtime, which returns a pointer to shared storage.
    localtime_r(&now, &local);
    // A time such as 09:05:07 takes eight characters and a terminating zero, so 16 bytes are
    // enough.
    char clock[16];
    std::strftime(clock, sizeof clock, "%H:%M:%S", &local);
    where->setText(format("[{0}] {1}", clock, message));
}

static const char* truth(bool is) { return is ? "True" : "False"; }
static const char* chineseSwitch(bool on) { return on ? "开启" : "关闭"; }

// --- limits, history, presets

void MobileInputAdvancedExample::onStart() {
    // look() also finds a manager that could not register while the previous scene's manager existed.
    inputManager = MobileInputManager::Instance.look();
    // Returns before any listener is added. The panel and the helper methods test the same
    // reference, so they do nothing without a manager.
    if (!inputManager)
        return logError("[MobileInputAdvancedExample] MobileInputManager not found! Please add it to the scene.");
    // The lookup happens even if the configurator demo is off, because the preset buttons in the
    // panel use the reference too. A missing configurator is an error only when the demo is on,
    // since the preset below is then applied without another test.
    inputConfigurator = InputSystemConfigurator::Instance.look();
    if (enableConfiguratorDemo && !inputConfigurator)
        return logError("[MobileInputAdvancedExample] InputSystemConfigurator not found! Please add it to the scene.");
    if (enableEventLimitingDemo) {
        limit(true);
        logInfo("[AdvancedExample] Event limiting configured: {0}/frame, {1}/second, cooldown: {2}s", maxEventsPerFrame,
                maxEventsPerSecond, eventCooldown);
    }
    if (enableTouchHistoryDemo) {
        inputManager->SetTouchHistory(true, 50);
        logInfo("[AdvancedExample] Touch history enabled with 50 entries");
    }
    if (enableConfiguratorDemo) {
        inputConfigurator->ApplyBalancedPreset();
        logInfo("[AdvancedExample] InputSystemConfigurator configured with balanced preset");
    }
    // The flag and the manager are read at each tap, not at the start, so turning the history demo
    // off later also stops the second log line.
    MobileInputManager::OnSingleTap->add(*this, [this](Vector2 at) {
        logInfo("[AdvancedExample] Single tap at {0}", at);
        if (enableTouchHistoryDemo && inputManager)
            logInfo("[AdvancedExample] Touch history has {0} entries", int(inputManager->GetTouchHistory().size()));
    });
    MobileInputManager::OnDragStart->add(
        *this, [](Vector2 from, Vector2 to) { logInfo("[AdvancedExample] Drag started from {0} to {1}", from, to); });
    MobileInputManager::OnDrag->add(
        *this, [](Vector2 at, Vector2 delta) { logInfo("[AdvancedExample] Dragging at {0}, delta: {1}", at, delta); });
    MobileInputManager::OnPinchStart->add(*this, [](float scale, Vector2 center) {
        logInfo("[AdvancedExample] Pinch started at {0} with scale {1}", center, scale);
    });
    MobileInputManager::OnPinch->add(*this, [](float scale, Vector2 center) {
        logInfo("[AdvancedExample] Pinching with scale {0} at {1}", scale, center);
    });
}

// Sends the current limits along with the switch, so turning limiting off keeps the numbers in the
// fields and turning it on again uses them.
void MobileInputAdvancedExample::limit(bool enabled) {
    if (inputManager) inputManager->SetEventLimiting(enabled, maxEventsPerFrame, maxEventsPerSecond, eventCooldown);
}

// Stores the values first because limit reads them from the fields. Limiting is on afterwards,
// even if the panel had switched it off. Without a manager only the fields change.
void MobileInputAdvancedExample::AdjustEventLimiting(int perFrame, int perSecond, float cooldown) {
    maxEventsPerFrame = perFrame;
    maxEventsPerSecond = perSecond;
    eventCooldown = cooldown;
    limit(true);
}

std::string MobileInputAdvancedExample::GetTouchSummary() const {
    if (!inputManager) return "No input manager";
    // The manager fills these three through references. In the result, "Events: 3/20" means 3
    // events in this frame and 20 in this second, not 3 out of 20.
    int frame = 0, second = 0;
    float last = 0;
    inputManager->GetEventStats(frame, second, last);
    return format("Active: {0}, History: {1}, Events: {2}/{3}", inputManager->GetActiveTouchCount(),
                  int(inputManager->GetTouchHistory().size()), frame, second);
}

void MobileInputAdvancedExample::onGui() {
    if (!showDebugInfo || !inputManager) return;
    // The panel is built again at each call, and the branch of a button runs when its call returns
    // true.
    OnScreen::Column column(world().part<OnScreen>(), {10, 10, 300, 400});
    column.label("<b>Palmvane 高级功能演示</b>", 14);
    if (enableEventLimitingDemo) {
        int frame = 0, second = 0;
        float last = 0;
        inputManager->GetEventStats(frame, second, last);
        column.label("事件统计:");
        column.label(format("  本帧: {0}/{1}", frame, maxEventsPerFrame));
        column.label(format("  本秒: {0}/{1}", second, maxEventsPerSecond));
        column.label(format("  上次事件: {0:F3}s", last));
    }
    if (enableTouchHistoryDemo) {
        auto history = inputManager->GetTouchHistory();
        column.label(format("触摸历史: {0} 条记录", int(history.size())));
        // Calling back on an empty list is undefined, so the test has to come first. The last
        // entry is shown as the newest.
        if (!history.empty())
            column.label(format("  最新: 手指{0} at {1} ({2})", history.back().fingerId, history.back().position,
                                nameOf(history.back().phase)));
    }
    if (enableConfiguratorDemo && inputConfigurator) {
        column.label("配置器状态:");
        column.label(format("  触摸敏感度: {0:F2}", inputConfigurator->GetTouchSensitivity()));
        column.label(format("  手势敏感度: {0:F2}", inputConfigurator->GetGestureSensitivity()));
        column.label(format("  最大触摸数: {0}", inputConfigurator->GetMaxTouchCount()));
    }
    column.space(10);
    if (column.button("切换事件限制")) {
        // Remembers the state before the change, so the message uses the opposite: if limiting was
        // on, limit receives false and the log says "disabled".
        bool wasOn = inputManager->IsEventLimitingEnabled();
        limit(!wasOn);
        logInfo("[AdvancedExample] Event limiting {0}", wasOn ? "disabled" : "enabled");
    }
    if (column.button("清空触摸历史")) {
        // Restarts the history by turning it off and on again, ending with the same 50 entries as
        // at the start. Recording is on afterwards, even if enableTouchHistoryDemo is off.
        inputManager->SetTouchHistory(false, 30);
        inputManager->SetTouchHistory(true, 50);
        logInfo("[AdvancedExample] Touch history cleared");
    }
    // Depends on the reference alone, so the preset buttons also appear when
    // enableConfiguratorDemo is off but the scene has a configurator.
    if (!inputConfigurator) return;
    if (column.button("应用低延迟预设")) {
        inputConfigurator->ApplyLowLatencyPreset();
        logInfo("[AdvancedExample] Applied low latency preset");
    }
    if (column.button("应用高精度预设")) {
        inputConfigurator->ApplyHighPrecisionPreset();
        logInfo("[AdvancedExample] Applied high precision preset");
    }
    if (column.button("重置为默认")) {
        inputConfigurator->ResetToDefaults();
        logInfo("[AdvancedExample] Reset to defaults");
    }
}

// --- buttons

void UIExampleController::onStart() {
    // Must come first: wireGlobalEvents uses the manager without testing it, so one has to exist
    // by then.
    if (!*UIInteractionManager::Instance) world().create("UIInteractionManager").add<UIInteractionManager>();
    wireButtons();
    // Comes after the buttons are wired, because the configuration goes to click handlers that
    // already exist and wiring adds some of them.
    applyConfig();
    wireGlobalEvents();
    showFeedback("准备就绪 - 请测试UI交互功能");
}

std::function<void()> UIExampleController::feedback(std::string message) {
    // Captures a reference that can be tested instead of a bare this, because the button that
    // holds the callback may outlive this controller. The message is moved into the callback,
    // which then owns its text.
    return [self = Ref<UIExampleController>(this), message = std::move(message)] {
        if (self) self->showFeedback(message);
    };
}

void UIExampleController::wireButtons() {
    auto positionFeedback = [self = Ref<UIExampleController>(this)](const char* pattern) {
        // Copies the reference and the pointer to the pattern, not the characters. The pattern
        // must therefore live as long as the callback, which the string literals below do.
        return [=](Vector2 at) {
            if (self) self->showFeedback(format(pattern, at));
        };
    };
    if (normalButton) UIExtensions::AddAdvancedClick(*normalButton)->OnClick.add(*this, feedback("普通按钮被点击"));
    if (longPressButton) {
        // Adding the long press returns the handler, which then takes two more callbacks, so a
        // plain click, a long press and its end each give their own message.
        UIClickHandler* handler = UIExtensions::AddLongPress(*longPressButton, feedback("长按按钮被长按！"), 0.8f);
        handler->OnClick.add(*this, feedback("长按按钮被普通点击"));
        handler->OnLongPressEnd.add(*this, feedback("长按结束"));
    }
    if (doubleClickButton)
        UIExtensions::AddDoubleClick(*doubleClickButton, feedback("双击按钮被双击！"), 0.3f)
            ->OnClick.add(*this, feedback("双击按钮被单击"));
    if (dragButton) {
        auto follow = [self = Ref<UIExampleController>(this)](Vector2 at) {
            // A screen position has no depth, so 10 is added as the third coordinate, and the
            // target moves to that depth at each drag event wherever it was before. Without a
            // target or a main camera the drag only reports its start and end.
            if (self && self->dragTarget && Camera::main())
                self->dragTarget->setPosition(Camera::main()->screenToWorldPoint({at, 10}));
        };
        UIExtensions::AddDrag(*dragButton, positionFeedback("开始拖拽：{0}"), follow, positionFeedback("拖拽结束：{0}"),
                              30);
    }
    if (fullInteractionButton)
        UIExtensions::AddFullInteraction(*fullInteractionButton, feedback("完整交互按钮 - 单击"),
                                         feedback("完整交互按钮 - 双击"), feedback("完整交互按钮 - 长按"),
                                         positionFeedback("完整交互按钮 - 拖拽开始：{0}"));
}

void UIExampleController::wireGlobalEvents() {
    // The first star reads the current instance as a pointer and the second gives the manager
    // itself; this would fail on null, which onStart prevents.
    UIInteractionManager& manager = **UIInteractionManager::Instance;
    manager.OnAnyUIClick.add(*this, [](std::string name) { logInfo("全局UI点击事件：{0}", name); });
    manager.OnAnyUILongPress.add(*this, [](std::string name) { logInfo("全局UI长按事件：{0}", name); });
    manager.OnAnyUIDoubleClick.add(*this, [](std::string name) { logInfo("全局UI双击事件：{0}", name); });
    manager.OnAnyUIDrag.add(*this,
                            [](std::string name, Vector2 at) { logInfo("全局UI拖拽事件：{0} at {1}", name, at); });
}

void UIExampleController::showFeedback(const std::string& message) {
    // The log line is written even if no label is assigned.
    show(feedbackText, message);
    logInfo("UI反馈：{0}", message);
}

void UIExampleController::applyConfig() {
    if (!interactionConfig) return;
    // Reaches each click handler in the world, not just those of the five buttons here. A handler
    // created later keeps its own settings until a configuration is applied again.
    for (UIClickHandler* handler : world().all<UIClickHandler>()) interactionConfig->ApplyTo(handler);
}

void UIExampleController::use(Keep<UIInteractionConfig> config, const char* message) {
    // Has to be stored before applyConfig, which reads the member. The previous configuration is
    // replaced.
    interactionConfig = std::move(config);
    applyConfig();
    showFeedback(message);
}

void UIExampleController::TriggerButtonClick(const std::string& buttonName) {
    // Reads the instance at the time of the call, so the request is ignored if the manager is
    // gone.
    if (UIInteractionManager* manager = *UIInteractionManager::Instance) manager->SimulateClick(buttonName);
}

void UIExampleController::ShowStatistics() {
    if (UIInteractionManager* manager = *UIInteractionManager::Instance)
        showFeedback("统计报告：\n" + manager->GetStatisticsReport());
}

void UIExampleController::onGui() {
    // Placed from the screen height: at 1080 the panel starts at 930 and ends at 1070, which
    // leaves 10 at the edge.
    OnScreen::Column column(world().part<OnScreen>(), {10, screenSize().y - 150, 200, 140});
    column.label("<b>UI测试控制</b>");
    if (column.button("显示统计")) ShowStatistics();
    if (column.button("敏感模式")) SwitchToSensitiveMode();
    if (column.button("宽松模式")) SwitchToRelaxedMode();
    if (column.button("默认模式")) SwitchToDefaultMode();
}

// --- UI under a touch

void UIDetectionExample::onStart() {
    // The events belong to the class and not to an instance, so the listeners are added without
    // first looking for a manager.
    MobileInputManager::OnUITouch->add(*this, &UIDetectionExample::touchedUi);
    MobileInputManager::OnWorldTouch->add(*this, &UIDetectionExample::touchedWorld);
    MobileInputManager::OnSingleTap->add(*this, &UIDetectionExample::tapped);
    MobileInputManager::OnTouchBegan->add(*this, &UIDetectionExample::began);
    showFeedback("UI检测示例已启动");
}

void UIDetectionExample::showFeedback(const std::string& message) { show(feedbackText, message); }

void UIDetectionExample::touchedUi(Vector2 at) {
    // Turns off the label text as well as the log lines for these touches.
    if (!logUITouches) return;
    logInfo("[UI检测] UI触摸: {0}", at);
    std::string names;
    for (auto& element : MobileInputManager::GetUIElementsUnderPointer(at))
        if (element) names += (names.empty() ? "" : ", ") + element->name();
    // With no named element the label keeps its previous text; only the position has been logged.
    if (names.empty()) return;
    logInfo("[UI检测] 触摸到的UI元素: {0}", names);
    showFeedback("UI触摸: " + names);
}

void UIDetectionExample::touchedWorld(Vector2 at) {
    if (!logWorldTouches) return;
    logInfo("[UI检测] 世界触摸: {0}", at);
    if (!Camera::main()) return;
    // Depth 10 is a fixed choice, so the result is a point in front of the camera and not the
    // place where the touch meets an object.
    Vector3 point = Camera::main()->screenToWorldPoint({at, 10});
    logInfo("[UI检测] 世界坐标: {0}", point);
    showFeedback(format("世界触摸: {0}", point));
}

void UIDetectionExample::tapped(Vector2 at) {
    // A tap on the UI ends here, so no ray is sent through a button into the scene behind it.
    if (MobileInputManager::IsPointerOverUI(at)) {
        logInfo("[UI检测] 点击了UI: {0}", at);
        return showFeedback(format("点击UI: {0}", at));
    }
    logInfo("[UI检测] 点击了游戏世界: {0}", at);
    // Stays on the label only if there is no main camera; otherwise the result of the ray replaces
    // it at once.
    showFeedback(format("点击世界: {0}", at));
    Camera* camera = Camera::main();
    if (!camera) return;
    Vector3 eye = camera->object().position();
    // Subtracting the camera position from a point at depth 1 under the finger gives the direction
    // of the ray. With the camera at (0, 5, -10) and that point at (0, 5, -9), the direction is
    // (0, 0, 1).
    Hit hit = physics().ray(eye, camera->screenToWorldPoint({at, 1}) - eye);
    // The name is read only after the hit has tested true, since a miss has no object to ask.
    logInfo("[UI检测] {0}", hit ? "点击了物体: " + hit.object()->name() : "点击了空白区域");
    showFeedback(hit ? "点击物体: " + hit.object()->name() : "点击空白区域");
}

void UIDetectionExample::began(const TouchInfo& touch) {
    if (showTouchInfo)
        logInfo("[UI检测] 触摸开始 - 手指: {0}, 位置: {1}, UI: {2}", touch.fingerId, touch.position,
                truth(touch.isOverUI));
}

void UIDetectionExample::ToggleUIDetection() {
    MobileInputManager* manager = *MobileInputManager::Instance;
    if (!manager) return;
    // Asks the manager for the state instead of keeping a copy, so the switch stays right when
    // other code has changed the setting.
    bool on = !manager->IsUIDetectionEnabled();
    manager->SetUIDetection(on);
    logInfo("[UI检测] UI检测已{0}", chineseSwitch(on));
    showFeedback(std::string("UI检测已") + chineseSwitch(on));
}

void UIDetectionExample::ToggleIgnoreUITouches() {
    MobileInputManager* manager = *MobileInputManager::Instance;
    if (!manager) return;
    // The same pattern as ToggleUIDetection but for a separate setting, so either one can be on
    // without the other.
    bool on = !manager->IsIgnoreUITouchesEnabled();
    manager->SetIgnoreUITouches(on);
    logInfo("[UI检测] 忽略UI触摸已{0}", chineseSwitch(on));
    showFeedback(std::string("忽略UI触摸已") + chineseSwitch(on));
}

void UIDetectionExample::TestUIDetectionAt(Vector2 position) {
    bool isOver = MobileInputManager::IsPointerOverUI(position);
    auto elements = MobileInputManager::GetUIElementsUnderPointer(position);
    // The number counts all returned elements, while the loop below lists those that are not null.
    logInfo("[UI检测] 测试位置 {0}: UI={1}, 元素数量={2}", position, truth(isOver), int(elements.size()));
    for (auto& element : elements)
        if (element) logInfo("[UI检测] - UI元素: {0} ({1})", element->name(), "SceneObject");
    showFeedback(format("测试位置 {0}: UI={1}", position, truth(isOver)));
}

// On a screen of 1920 by 1080 this tests the position (960, 540).
void UIDetectionExample::TestCenterUIDetection() { TestUIDetectionAt(screenSize() * 0.5f); }

void UIDetectionExample::onGui() {
    // Placed from the screen width: at 1920 the panel runs from 1700 to 1900, which leaves 20 at
    // the edge.
    OnScreen::Column column(world().part<OnScreen>(), {screenSize().x - 220, 10, 200, 200});
    column.label("<b>UI检测控制</b>");
    if (column.button("切换UI检测")) ToggleUIDetection();
    if (column.button("切换忽略UI触摸")) ToggleIgnoreUITouches();
    if (column.button("测试屏幕中心")) TestCenterUIDetection();
    column.space(10);
    // Read after the buttons, so the lines below already show the effect of a press handled in the
    // same call.
    MobileInputManager* manager = *MobileInputManager::Instance;
    if (!manager) return;
    column.label("<b>当前状态:</b>");
    column.label(format("UI检测: {0}", chineseSwitch(manager->IsUIDetectionEnabled())));
    column.label(format("忽略UI: {0}", manager->IsIgnoreUITouchesEnabled() ? "是" : "否"));
    column.label(format("触摸数: {0}", manager->GetActiveTouchCount()));
}

// --- a joystick and a cube

void VirtualJoystickExampleController::onStart() {
    virtualJoystick = world().first<VirtualJoystick>();
    if (virtualJoystick) {
        // Keeps the last value, because moveTarget needs it in each frame while the event reports
        // changes. A stick held still therefore keeps the target moving.
        virtualJoystick->OnValueChanged.add(*this, [this](Vector2 value) { currentInput = value; });
        virtualJoystick->OnJoystickPressed.add(*this,
                                               [] { logInfo("[VirtualJoystickExampleController] Joystick pressed!"); });
        virtualJoystick->OnJoystickReleased.add(*this, [this] {
            logInfo("[VirtualJoystickExampleController] Joystick released!");
            // Without this reset the last value would stay stored if no zero value arrived, and
            // the target would go on moving after the release.
            currentInput = Vector2(0);
        });
        logInfo("[VirtualJoystickExampleController] Connected to VirtualJoystick successfully!");
    } else {
        logWarning("[VirtualJoystickExampleController] No VirtualJoystick found in scene!");
    }
    // Runs with or without a joystick, so the cube and the camera exist in either case.
    createTestEnvironment();
}

void VirtualJoystickExampleController::createTestEnvironment() {
    // A target assigned in the scene takes priority, and the test cube is made only if there is
    // none.
    if (!targetObject && createTestCube)
        targetObject = testObject(world(), "Test Cube (Joystick Controlled)", Mesh::box(), {0, 0.5f, 0}, {0, 1, 1, 1});
    // Recorded after the cube may have been created. ResetTargetPosition and the distance in the
    // debug text both use this value.
    if (targetObject) initialPosition = targetObject->position();
    if (!Camera::main()) {
        SceneObject& eye = world().create("Main Camera");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        eye.add<AudioListener>();
        eye.setPose({0, 5, -10}, euler(15, 0, 0));
        logInfo("[VirtualJoystickExampleController] Created Main Camera");
    }
    auto* canvas = world().first<Canvas>();
    // The panel needs a canvas as its parent. If a label is already assigned, nothing is created
    // and debugPanel stays null, so onDestroy leaves that label alone.
    if (!showDebugInfo || debugText || !canvas) return;
    SceneObject& back = world().create("Debug Text", &canvas->object());
    debugPanel = &back;
    auto& rectangle = back.add<Rectangle>();
    // Anchors and pivot are all at (1, 1), so the panel's own corner is tied to the same corner of
    // the canvas, and the offset of -10 moves it inwards.
    rectangle.setAnchors({1, 1}, {1, 1});
    rectangle.setPivot({1, 1});
    rectangle.setAnchoredPosition({-10, -10});
    rectangle.setSizeDelta({300, 150});
    back.add<Image>().setColor({0, 0, 0, 0.5f});
    SceneObject& text = world().create("Text", &back);
    text.add<Rectangle>().fillParent();
    debugText = text.add<PlainLabel>();
    debugText->setFontSize(12);
    debugText->setAlignment(Alignment::UpperRight);
}

void VirtualJoystickExampleController::onDestroy() {
    // Removes only the panel this component created. The test cube and the camera are left in the
    // world.
    if (debugPanel) debugPanel->destroy();
}

void VirtualJoystickExampleController::onFrame() {
    // Moves first, so the text shows the position of this frame and not of the previous one.
    moveTarget();
    showState();
}

void VirtualJoystickExampleController::moveTarget() {
    // Input shorter than 0.01 counts as rest, which also keeps a zero direction away from the
    // rotation below.
    if (!targetObject || length(currentInput) < 0.01f) return;
    // In 3D the vertical axis of the stick becomes depth: (0.5, 1) turns into (0.5, 0, 1).
    // Otherwise it stays height and gives (0.5, 1, 0).
    Vector3 direction = use3DMovement ? Vector3(currentInput.x, 0, currentInput.y) : Vector3(currentInput, 0);
    float passed = world().clock.frameTime;
    // Scaling by the frame time makes the speed independent of the frame rate. At speed 5 and a
    // frame of 0.02 seconds a full push moves 0.1, and half a push moves 0.05.
    targetObject->setPosition(targetObject->position() + direction * (moveSpeed * passed));
    // This limit is higher than the one above, so input between 0.01 and 0.1 moves the target
    // without turning it. The turn per frame is limited: 180 degrees per second over 0.02 seconds
    // allows 3.6 degrees.
    if (rotationSpeed > 0 && length(direction) > 0.1f)
        targetObject->setRotation(
            rotateTowards(targetObject->rotation(), lookRotation(direction), rotationSpeed * passed));
}

void VirtualJoystickExampleController::showState() {
    if (!showDebugInfo || !debugText || !virtualJoystick) return;
    std::string text =
        format("虚拟摇杆调试信息:\n输入值: ({0:F2}, {1:F2})\n输入强度: {2:F2}\n是否拖拽: {3}\n是否可见: {4}",
               currentInput.x, currentInput.y, length(currentInput), truth(virtualJoystick->IsDragging()),
               truth(virtualJoystick->IsVisible()));
    if (targetObject) {
        Vector3 at = targetObject->position();
        text += format("\n对象位置: ({0:F1}, {1:F1}, {2:F1})\n移动距离: {3:F1}", at.x, at.y, at.z,
                       distance(at, initialPosition));
    }
    debugText->setText(text);
}

void VirtualJoystickExampleController::ResetTargetPosition() {
    // Sets no rotation instead of the one the target began with, which is not stored. The current
    // input is kept, so a stick still held moves the target again in the next frame.
    if (targetObject) targetObject->setPose(initialPosition, noRotation);
}

void VirtualJoystickExampleController::Toggle3DMovement() {
    use3DMovement = !use3DMovement;
    logInfo("[VirtualJoystickExampleController] 3D Movement: {0}", truth(use3DMovement));
}

void VirtualJoystickExampleController::ToggleDebugInfo() {
    showDebugInfo = !showDebugInfo;
    // While the text is hidden, showState also stops updating it, because it tests the same flag.
    if (debugText) debugText->object().setActive(showDebugInfo);
}

// --- two joysticks

std::vector<VirtualJoystickMultiTouchTest::Side> VirtualJoystickMultiTouchTest::sides() const {
    // Built again at each call, so the callers can use each entry without a null test and the left
    // joystick comes before the right one.
    std::vector<Side> found;
    if (leftJoystick) found.push_back({"Left", "左摇杆:", leftJoystick});
    if (rightJoystick) found.push_back({"Right", "右摇杆:", rightJoystick});
    return found;
}

void VirtualJoystickMultiTouchTest::onStart() {
    auto find = [this](Ref<VirtualJoystick>& joystick, const char* name) {
        // Searches by name only if the scene has not assigned a joystick; an assigned one is never
        // replaced.
        SceneObject* object = joystick ? nullptr : world().find(name);
        if (object) joystick = object->get<VirtualJoystick>();
    };
    find(leftJoystick, "LeftJoystick");
    find(rightJoystick, "RightJoystick");
    for (Side& side : sides()) {
        // The entries are temporary and end with this loop, so the callbacks capture the name and
        // not the entry. The name points to a string literal, which stays valid.
        const char* name = side.name;
        side.joystick->OnValueChanged.add(*this, [this, name](Vector2 value) {
            if (showDebugInfo) logInfo("[MultiTouchTest] {0} joystick: {1}", name, value);
        });
        side.joystick->OnJoystickPressed.add(*this, [name] { logInfo("[MultiTouchTest] {0} joystick pressed", name); });
        side.joystick->OnJoystickReleased.add(*this,
                                              [name] { logInfo("[MultiTouchTest] {0} joystick released", name); });
    }
}

std::string VirtualJoystickMultiTouchTest::state() const {
    std::string text = "VirtualJoystick 多指触摸测试\n\n";
    for (const Side& side : sides())
        text +=
            format("{0}\n  值: {1}\n  拖拽中: {2}\n  可见: {3}\n  指针锁定: {4}\n  控制指针ID: {5}\n\n", side.heading,
                   side.joystick->Value(), truth(side.joystick->IsDragging()), truth(side.joystick->IsVisible()),
                   truth(side.joystick->IsPointerLocked()), side.joystick->ControllingPointerId());
    auto& touches = world().part<Input>().touches();
    text += format("活动触摸数: {0}\n冲突模拟: {1}", int(touches.size()), chineseSwitch(simulateConflicts));
    if (!touches.empty()) text += "\n\n触摸详情:";
    // Lists at most three touches to keep the text short, while the count above still includes
    // them all. The type is given to min because its two arguments have different types.
    for (size_t i = 0; i < std::min<size_t>(touches.size(), 3); ++i)
        text += format("\n  触摸{0}: ID={1}, 位置={2}, 阶段={3}", int(i), touches[i].finger, touches[i].position,
                       nameOf(touches[i].phase));
    return text;
}

void VirtualJoystickMultiTouchTest::onFrame() {
    // Updates the label whatever showDebugInfo says; that flag controls the panel and the log
    // lines for value changes.
    if (debugText) debugText->setText(state());
    // Waits until more than the interval has passed. With the default of 3 and a start value of 0,
    // the first pass comes just after 3 seconds of world time.
    if (!simulateConflicts || world().clock.time - lastConflictTest <= conflictTestInterval) return;
    for (Side& side : sides())
        if (side.joystick->IsPointerLocked())
            logInfo("[MultiTouchTest] Simulating pointer conflict on {0} joystick", lowered(side.name));
    // Set even if no joystick was locked, so the next pass is again a full interval away.
    lastConflictTest = world().clock.time;
}

void VirtualJoystickMultiTouchTest::TestForceReleasePointer() {
    logInfo("[MultiTouchTest] Testing force release pointer...");
    for (Side& side : sides()) {
        // Skips joysticks without a locked pointer, so the log names only those that were
        // released.
        if (!side.joystick->IsPointerLocked()) continue;
        side.joystick->ForceReleasePointer();
        logInfo("[MultiTouchTest] {0} joystick pointer force released", side.name);
    }
}

void VirtualJoystickMultiTouchTest::TestResetJoysticks() {
    logInfo("[MultiTouchTest] Testing joystick reset...");
    for (Side& side : sides()) {
        // Unlike the forced release, this applies to each joystick found, locked or not.
        side.joystick->ResetJoystick();
        logInfo("[MultiTouchTest] {0} joystick reset", side.name);
    }
}

void VirtualJoystickMultiTouchTest::ToggleConflictSimulation() {
    // The time of the last pass is not reset, so after a long pause the next pass can come in the
    // very next frame.
    simulateConflicts = !simulateConflicts;
    logInfo("[MultiTouchTest] Conflict simulation: {0}", simulateConflicts ? "Enabled" : "Disabled");
}

void VirtualJoystickMultiTouchTest::ToggleDebugInfo() {
    showDebugInfo = !showDebugInfo;
    logInfo("[MultiTouchTest] Debug info: {0}", showDebugInfo ? "Enabled" : "Disabled");
}

void VirtualJoystickMultiTouchTest::onGui() {
    // The button that hides the panel is in the panel itself, so after using it only a call to
    // ToggleDebugInfo or a change of the field brings the panel back.
    if (!showDebugInfo) return;
    OnScreen::Column column(world().part<OnScreen>(), {10, screenSize().y - 200, 300, 180});
    column.label("<b>VirtualJoystick 多指触摸测试</b>");
    if (column.button("强制释放指针")) TestForceReleasePointer();
    if (column.button("重置摇杆")) TestResetJoysticks();
    // The caption names the action a press would take, so it depends on the current state.
    if (column.button(simulateConflicts ? "关闭冲突模拟" : "开启冲突模拟")) ToggleConflictSimulation();
    if (column.button("切换调试信息")) ToggleDebugInfo();
    column.label(format("触摸数: {0}", int(world().part<Input>().touches().size())));
    // The null test comes first, so a missing joystick shows as False instead of being read.
    column.label(format("左摇杆锁定: {0}", truth(leftJoystick && leftJoystick->IsPointerLocked())));
    column.label(format("右摇杆锁定: {0}", truth(rightJoystick && rightJoystick->IsPointerLocked())));
}

}

using namespace Palmvane::Examples;
// Names the public settings; the manager and the configurator are left out because onStart looks
// them up again.
DESCRIBE(Palmvane::Examples::MobileInputAdvancedExample, Component) {
    FIELDS(enableEventLimitingDemo, enableTouchHistoryDemo, enableConfiguratorDemo, maxEventsPerFrame,
           maxEventsPerSecond, eventCooldown, showDebugInfo);
}

DESCRIBE(Palmvane::Examples::UIExampleController, Component) {
    FIELDS(normalButton, longPressButton, doubleClickButton, dragButton, fullInteractionButton, feedbackText,
           dragTarget, interactionConfig);
}

DESCRIBE(Palmvane::Examples::UIDetectionExample, Component) {
    FIELDS(logUITouches, logWorldTouches, showTouchInfo, feedbackText);
}

// Includes targetObject and debugText, the two references that createTestEnvironment respects when
// they are already set.
DESCRIBE(Palmvane::Examples::VirtualJoystickExampleController, Component) {
    FIELDS(moveSpeed, rotationSpeed, use3DMovement, createTestCube, showDebugInfo, targetObject, debugText);
}

// Leaves out the time of the last pass, which is running state and not a setting.
DESCRIBE(Palmvane::Examples::VirtualJoystickMultiTouchTest, Component) {
    FIELDS(leftJoystick, rightJoystick, debugText, showDebugInfo, simulateConflicts, conflictTestInterval);
}
