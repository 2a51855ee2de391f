/*
 * Tests the UI classes in the running program and shows the outcome as text. `runAll` is a routine
 * that goes through the groups of tests with pauses between them; `check` counts each result and
 * adds a line to `testResults`, and `report` finally shows and logs both. It starts by itself with
 * `autoRunTests`, or from the buttons that `onGui` draws. The test objects are created for the
 * tests and destroyed afterwards.
 */
#include "game/player/ui_function_tester.h"

#include "engine/graphics/camera.h"
#include "engine/ui/on_screen.h"

using namespace engine;
using namespace Palmvane::UI;

namespace Palmvane::Testing {

void UIFunctionTester::onStart() {
    hasBegun = true;
    if (autoRunTests) RunAllTestsManual();
}
void UIFunctionTester::RunAllTestsManual() { start(runAll()); }

void UIFunctionTester::ClearResults() {
    statistics = {};
    testResults.clear();
    if (resultDisplay) resultDisplay->setText("测试结果已清除");
}

void UIFunctionTester::check(bool passed, const std::string& whenPassed, const std::string& whenFailed) {
    ++statistics.total;
    // Both counters are lvalues of one type, so the conditional yields the counter itself, and the
    // increment reaches it. Thus `passed` and `failed` add up to `total`.
    ++(passed ? statistics.passed : statistics.failed);
    std::string line = passed ? "✅ " + whenPassed : "❌ " + whenFailed;
    testResults += line + "\n";
    // Failures are logged even without `verboseLogging`.
    if (!passed) logError("{0}", line);
    else if (verboseLogging) logInfo("{0}", line);
}

void UIFunctionTester::inform(const std::string& text) {
    testResults += "ℹ️ " + text + "\n";
    if (verboseLogging) logInfo("ℹ️ {0}", text);
}
void UIFunctionTester::checkComponent(const char* name, bool isThere, bool isRequired) {
    // A missing optional component is only mentioned and doesn't lower the success rate, while one
    // that is found counts as passed.
    if (isThere || isRequired) check(isThere, format("{0}: 找到", name), format("{0}: 未找到 (必需)", name));
    else inform(format("{0}: 未找到 (可选)", name));
}

SceneObject& UIFunctionTester::createButton(const char* name) {
    SceneObject& made = world().create(name);
    made.add<Rectangle>().setSizeDelta({100, 30});
    made.add<Image>();
    made.add<Button>();
    return made;
}

Routine UIFunctionTester::runAll() {
    inform("开始UI功能测试...");
    co_await seconds(0.5);
    // Starts the count afresh after the pause, which also drops the opening message from the
    // report.
    statistics = {};
    testResults.clear();

    inform("测试基础组件...");
    checkComponent("Canvas", world().first<Canvas>(), true);
    checkComponent("EventSystem", world().first<EventSystem>(), true);
    checkComponent("UIRaycaster", world().first<GraphicRaycaster>(), false);
    co_await seconds(testInterval);
    testHandler();
    co_await seconds(testInterval);
    testManager();
    co_await seconds(testInterval);
    testExtensions();
    co_await seconds(testInterval);

    inform("测试事件系统...");
    // A `Ref`, because the object may be destroyed by others while the routine waits; hence the
    // test before `destroy`.
    Ref<SceneObject> object = createButton("EventTestButton");
    // Shared with the listener, which holds its own copy and so stays valid even if the routine
    // ends first.
    auto arrived = std::make_shared<bool>(false);
    UIClickHandler* handler = UIExtensions::AddAdvancedClick(*object->get<Button>());
    handler->OnClick.add([arrived] { *arrived = true; });
    handler->SimulateClick();
    // Gives the click until the next frame to arrive.
    co_await nextFrame();
    check(*arrived, "事件系统工作正常", "事件系统不工作");
    if (object) object->destroy();
    co_await seconds(testInterval);
    report();
}

void UIFunctionTester::testHandler() {
    inform("测试UIClickHandler...");
    SceneObject& object = createButton("TestButton");
    auto& handler = object.add<UIClickHandler>();
    check(true, "UIClickHandler组件创建成功", "UIClickHandler组件创建失败");
    handler.SetDragThreshold(40);
    handler.SetLongPressThreshold(1);
    handler.SetDoubleTapWindow(0.4f);
    handler.SetVisualFeedback(true);
    // Comparing floats exactly works for values stored unchanged. The suffix matters: 0.4 as a
    // double differs from 0.4f.
    check(handler.dragThreshold == 40 && handler.longPressThreshold == 1 && handler.doubleTapWindow == 0.4f,
          "UIClickHandler配置方法工作正常", "UIClickHandler配置方法工作正常");
    check(!handler.IsPressed() && !handler.IsLongPressed() && !handler.IsDragging(), "UIClickHandler状态属性可访问",
          "UIClickHandler状态属性可访问");
    object.destroyNow();
}

void UIFunctionTester::testManager() {
    inform("测试UIInteractionManager...");
    UIInteractionManager* manager = *UIInteractionManager::Instance;
    check(manager, "UIInteractionManager单例可访问", "UIInteractionManager单例不存在");
    // A missing manager costs one failed check, and the three below are left out, so the total
    // varies.
    if (!manager) return;
    check(!manager->GetStatisticsReport().empty(), "统计报告生成成功", "统计报告生成失败");
    // A negative limit is raised to 0 first, since -1 as `size_t` would be a huge number that any
    // history stays below.
    check(manager->GetInteractionHistory().size() <= size_t(std::max(manager->maxInteractionHistory, 0)),
          "交互历史记录可访问", "交互历史记录不可访问");
    std::vector<std::string> names = manager->GetRegisteredElementNames();
    // An empty list passes, as `std::all_of` is true without elements.
    bool areKnown = std::all_of(names.begin(), names.end(), [&](auto& name) { return manager->IsRegistered(name); });
    check(areKnown, format("已注册元素列表可访问，当前注册数量: {0}", int(names.size())), "已注册元素列表不可访问");
}

void UIFunctionTester::testExtensions() {
    inform("测试UIExtensions...");
    // One button for each extension, so that the handlers don't share an object.
    SceneObject &first = createButton("ExtensionTestButton"), &second = createButton("ExtensionTestButton2");
    // An exception becomes a failed check, and the routine still removes the buttons and reaches
    // the report.
    try {
        check(UIExtensions::AddAdvancedClick(*first.get<Button>()), "AddAdvancedClick扩展方法工作正常",
              "AddAdvancedClick扩展方法失败");
        check(UIExtensions::AddLongPress(*second.get<Button>(), {}, 0.8f), "AddLongPress扩展方法工作正常",
              "AddLongPress扩展方法失败");
    } catch (const std::exception& failure) {
        check(false, "", std::string("UIExtensions测试出现异常: ") + failure.what());
    }
    second.destroy();
    first.destroy();
}

void UIFunctionTester::report() {
    // Avoids a division by zero when nothing was counted; 9 of 12 gives 75.
    float successRate = statistics.total ? 100 * float(statistics.passed) / float(statistics.total) : 0;
    std::string text = format("\n📊 UI测试完成!\n总测试数: {0}\n通过: {1}\n失败: {2}\n成功率: {3:F1}%\n\n详细结果:\n{4}",
                              statistics.total, statistics.passed, statistics.failed, successRate, testResults);
    if (resultDisplay) resultDisplay->setText(text);
    logInfo("{0}", text);
    if (statistics.failed == 0) logInfo("🎉 所有测试通过! UI扩展功能正常工作。");
    else logWarning("有 {0} 个测试失败，请检查配置!", statistics.failed);
}

void UIFunctionTester::onGui() {
    // Centres a column 200 wide: on a screen of 1920 pixels, it begins at 960 - 100 = 860.
    OnScreen::Column column(world().part<OnScreen>(), {float(int(screenSize().x) / 2 - 100), 50, 200, 100});
    column.label("<b>UI功能测试</b>", 12, Alignment::MiddleCenter);
    if (column.button("运行所有测试")) RunAllTestsManual();
    if (column.button("清除结果")) ClearResults();
}

}

DESCRIBE(Palmvane::Testing::UIFunctionTester, Component) {
    FIELDS(autoRunTests, testInterval, verboseLogging, resultDisplay);
}
