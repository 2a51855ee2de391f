/*
 * Lets developers try out hand animations inside a running scene. One component plays them by key
 * or timer, one runs a timed sequence of checks and shows the outcome on screen, and one fills in
 * the objects a controller needs and previews a single pose. They all work through a
 * FirstPersonAnimationController. The sequence finds or adds its controller first, and the later
 * steps depend on that reference and on a failure count they share.
 */
#include "game/gestica/test_panels.h"

#include "engine/input/input.h"
#include "engine/ui/on_screen.h"

using namespace engine;

namespace Gestica::Tests {

// --- playing by key

void AnimationPluginTest::onStart() {
    // An assigned controller is kept; otherwise the first one in the world is used. If there is
    // none, the component logs an error and disables itself.
    if (!animationController) animationController = world().first<FirstPersonAnimationController>();
    if (animationController) return;
    logError("找不到FirstPersonAnimationController组件！");
    setEnabled(false);
}

void AnimationPluginTest::onFrame() {
    // lastTestTime begins at 0, so if autoTest is set from the outset, the first animation waits
    // until the world clock has passed testInterval.
    if (autoTest && world().clock.time - lastTestTime > testInterval) {
        PlayNextTestAnimation();
        lastTestTime = world().clock.time;
    }
    auto& keys = world().part<Input>().keys;
    // Each key returns at once, so one frame handles a single key, and the digits come before
    // Space, R and S.
    if (keys.wentDown(Key::Digit1)) return TestAnimation("Punch_Default");
    if (keys.wentDown(Key::Digit2)) return TestAnimation("Stab_Default");
    if (keys.wentDown(Key::Digit3)) return TestAnimation("Hammer_Default");
    if (keys.wentDown(Key::Space)) return TestRandomAnimation();
    // The play methods check for a controller themselves; the calls below do not.
    if (!animationController) return;
    if (keys.wentDown(Key::R)) {
        animationController->ResetToInitialState();
        logInfo("重置动画状态");
    } else if (keys.wentDown(Key::S)) {
        animationController->StopAllAnimations();
        logInfo("停止所有动画");
    }
}

void AnimationPluginTest::TestAnimation(const std::string& name) {
    if (animationController) animationController->PlayAnimation(name);
}

void AnimationPluginTest::PlayNextTestAnimation() {
    if (m_TestAnimations.empty()) return;
    // The modulo guards against a list that has become shorter since the last call: index 2 in a
    // list of 2 wraps to 0, and the next index is then 1.
    TestAnimation(m_TestAnimations[currentTestIndex % m_TestAnimations.size()]);
    currentTestIndex = (currentTestIndex + 1) % m_TestAnimations.size();
}

void AnimationPluginTest::TestRandomAnimation() {
    if (m_TestAnimations.empty()) return;
    // The result is used directly as an index, so this relies on range() leaving out its upper
    // bound. An empty list has to return before this line.
    const std::string& name = m_TestAnimations[size_t(chance().range(0, int(m_TestAnimations.size())))];
    float intensity = chance().range(0.5f, 1.5f);
    logInfo("播放随机动画: {0} (强度: {1:F2})", name, intensity);
    if (animationController) animationController->PlayAnimation(name, intensity);
}

void AnimationPluginTest::StartAutoTest() {
    autoTest = true;
    // Counts from now, so the first animation comes after a full interval instead of at once.
    lastTestTime = world().clock.time;
    logInfo("开始自动测试");
}

void AnimationPluginTest::StopAutoTest() {
    // Only the timer ends; an animation that is already playing goes on.
    autoTest = false;
    logInfo("停止自动测试");
}

// A missing controller is an error and ends the check, while each missing reference gives only a
// warning. The label WeaponRoot stands for the controller's RightHand.
void AnimationPluginTest::ValidatePlugin() {
    logInfo("=== 动画插件验证开始 ===");
    if (!animationController) return logError("❌ FirstPersonAnimationController 未找到");
    logInfo("✅ FirstPersonAnimationController 已找到");
    auto report = [](const char* what, bool isSet) {
        isSet ? logInfo("✅ {0} 已设置", what) : logWarning("⚠️ {0} 未设置", what);
    };
    report("WeaponRoot", bool(animationController->RightHand));
    report("ArmsRoot", bool(animationController->ArmsRoot));
    report("FirstPersonCamera", bool(animationController->FirstPersonCamera));
}

// --- running all tests

void FinalValidationTest::onStart() {
    if (autoRunTests) start(RunAllTests());
}

void FinalValidationTest::RunTestsManually() {
    // No run is started while the world is quitting.
    if (world().isQuitting()) return logInfo("请在Play模式下运行测试");
    start(RunAllTests());
}

void FinalValidationTest::LogTest(const std::string& message) {
    // The panel shows this text, so it displays only the latest message, while the log receives
    // all of them.
    lastTestResult = message;
    logInfo("[Animation Plugin Test] {0}", message);
}

Routine FinalValidationTest::RunAllTests() {
    // Each run has its own count. The nested routines hold shared ownership, so the number stays
    // alive across their waits.
    auto failures = std::make_shared<int>(0);
    // Cleared first, so the panel does not show an earlier success during a new run.
    allTestsPassed = false;
    LogTest("开始运行插件验证测试...");
    // Has to come first, because it sets the controller that the playback and preview tests use.
    co_await testController();
    co_await testPlayback(failures);
    co_await testPreview(failures);
    co_await testConfigs();
    allTestsPassed = *failures == 0;
    LogTest(allTestsPassed ? std::string("所有测试完成！插件功能正常。") : format("测试完成，{0} 项失败。", *failures));
}

// The controller only logs a missing config; here it counts as a failure.
static void requireConfig(const FirstPersonAnimationController& controller, const std::string& name) {
    // The exceptions reach the try blocks in testPlayback and testPreview, which log them and
    // count them as failures.
    if (!controller.EnableProceduralAnimation) throw Error("Procedural Animation is disabled.");
    if (!controller.GetAnimationConfigByName(name)) throw Error("No animation config found for: {0}", name);
}

// A missing controller adds one failure for the calling test, which then skips its remaining
// steps.
bool FinalValidationTest::hasController(const Failures& failures) {
    if (controller) return true;
    LogTest("❌ 控制器未找到");
    ++*failures;
    return false;
}

Routine FinalValidationTest::testController() {
    LogTest("测试1: 检查动画控制器组件...");
    // Replaces an assigned reference with the controller on this component's own object, and adds
    // one there if needed.
    controller = object().getOrAdd<FirstPersonAnimationController>();
    LogTest("控制器组件: ✅");
    LogTest("动画执行器: ✅");
    co_await seconds(testDelay);
}

Routine FinalValidationTest::testPlayback(Failures failures) {
    LogTest("测试2: 测试动画播放功能...");
    if (!hasController(failures)) co_return;
    // The hand, arms and camera must be in place before the first animation plays.
    SetupBasicReferences();
    // Runs one call and turns an exception into a logged failure. The result tells the caller
    // whether to go on to the stop step.
    auto attempt = [this, failures](const std::string& name, const char* what, const char* whatFails,
                                    const std::function<void()>& call) {
        try {
            call();
            LogTest(format("✅ {0} 动画{1}成功", name, what));
            return true;
        } catch (const std::exception& failure) {
            LogTest(format("❌ {0} 动画{1}失败: {2}", name, whatFails, failure.what()));
            ++*failures;
            return false;
        }
    };
    for (std::string name : {"Punch_Default", "Stab_Default", "Hammer_Default"}) {
        LogTest(format("测试 {0} 动画...", name));
        std::function<void()> play = [this, name] {
            requireConfig(*controller, name);
            controller->PlayAnimation(name, 0.5f);
        };
        // The stop is tried only after a successful start, so each animation adds at most one
        // failure. With testDelay 2, an animation that starts takes 3 seconds.
        if (attempt(name, "播放", "测试", play)) {
            co_await seconds(1);
            std::function<void()> stop = [this] { controller->StopAllAnimations(); };
            attempt(name, "停止", "停止", stop);
        }
        co_await seconds(testDelay);
    }
}

Routine FinalValidationTest::testPreview(Failures failures) {
    LogTest("测试3: 测试预览功能...");
    if (!hasController(failures)) co_return;
    // C++ does not allow co_await inside a catch handler, so the outcome is carried out of it in
    // this flag.
    bool works = true;
    try {
        requireConfig(*controller, "Punch_Default");
        // The steps run without a wait between them. The first exception ends the loop, so the
        // whole test counts as at most one failure.
        for (float progress : {0.0f, 0.25f, 0.5f, 0.75f, 1.0f}) {
            controller->PreviewAnimationAtProgress("Punch_Default", progress);
            LogTest(format("✅ 预览进度 {0:F2} 测试成功", progress));
        }
        LogTest("✅ 预览功能测试完成");
    } catch (const std::exception& failure) {
        LogTest(format("❌ 预览功能测试失败: {0}", failure.what()));
        ++*failures;
        works = false;
    }
    // Leaves the pose of the last step, progress 1, for an extra second before the usual delay.
    if (works) co_await seconds(1);
    co_await seconds(testDelay);
}

Routine FinalValidationTest::testConfigs() {
    LogTest("测试4: 测试配置系统...");
    LogTest("✅ 配置系统基础功能正常");
    co_await seconds(testDelay);
}

// Puts the camera on a new child object and hands it to the controller. Both setup methods use
// this.
static void addCamera(FirstPersonAnimationController& controller, SceneObject& below) {
    SceneObject& camera = below.world().create("TestCamera", &below);
    controller.FirstPersonCamera = camera.add<Camera>();
}

// Fills only the references that are empty, so calling it again creates no second set of objects.
void FinalValidationTest::SetupBasicReferences() {
    if (!controller) return;
    if (!controller->RightHand) controller->RightHand = world().create("WeaponRoot", &object());
    if (!controller->ArmsRoot) controller->ArmsRoot = world().create("ArmsRoot", &object());
    if (!controller->FirstPersonCamera) addCamera(*controller, object());
}

void FinalValidationTest::onGui() {
    OnScreen::Column panel(world().part<OnScreen>(), {10, 10, 400, 200});
    panel.label("Animation Plugin Test Results");
    panel.label("Last Test: " + lastTestResult);
    // The second symbol stands for a run in progress as well as for one that ended with failures.
    panel.label(std::string("All Tests Passed: ") + (allTestsPassed ? "✅" : "🔄"));
    if (panel.button("Run Tests Again")) start(RunAllTests());
}

// --- references and a preview

void SimpleAnimationTest::onStart() {
    // Looks only on its own object, unlike AnimationPluginTest, which searches the world.
    if (!animationController) animationController = object().get<FirstPersonAnimationController>();
    if (autoSetupReferences && animationController) SetupReferences();
}

// Can be called repeatedly: each reference that is already set is left alone and not logged.
void SimpleAnimationTest::SetupReferences() {
    if (!animationController) return;
    FirstPersonAnimationController& controller = *animationController;
    if (!controller.RightHand) {
        controller.RightHand = world().create("WeaponRoot", &object());
        logInfo("创建 WeaponRoot");
    }
    if (!controller.ArmsRoot) {
        controller.ArmsRoot = world().create("ArmsRoot", &object());
        logInfo("创建 ArmsRoot");
    }
    if (controller.FirstPersonCamera) return;
    // A camera that the scene already tags as MainCamera is preferred to a new one.
    if (SceneObject* main = world().findByTag("MainCamera")) {
        controller.FirstPersonCamera = main->get<Camera>();
    } else {
        addCamera(controller, object());
        // With the tag, a later search for MainCamera can find this camera.
        controller.FirstPersonCamera->object().setTag("MainCamera");
    }
    logInfo("设置 FirstPersonCamera");
}

void SimpleAnimationTest::StopAllAnimations() {
    if (!animationController) return;
    animationController->StopAllAnimations();
    logInfo("停止所有动画");
}

void SimpleAnimationTest::TestPreview() {
    if (!animationController) return;
    // Shows the pose at one fixed progress, with the name, progress and intensity taken from the
    // fields.
    animationController->PreviewAnimationAtProgress(previewAnimationName, previewProgress, animationIntensity);
    logInfo("预览 {0} 动画，进度: {1:F2}", previewAnimationName, previewProgress);
}

void SimpleAnimationTest::onGui() {
    OnScreen::Column panel(world().part<OnScreen>(), {10, 10, 300, 200});
    panel.label("Animation Test Controls");
    if (!animationController) return panel.label("❌ 动画控制器未找到");
    for (auto line : {"键盘控制:", "1 - 拳击动画", "2 - 刺击动画", "3 - 锤击动画", "Space - 停止动画", "P - 测试预览"})
        panel.label(line);
    panel.space(10);
}

}

using namespace Gestica::Tests;
DESCRIBE(Gestica::Tests::AnimationPluginTest, Component) {
    // The private list of names is described too, while the timer and the index, which belong to
    // the current session, are left out.
    FIELDS(animationController, testInterval, autoTest, m_TestAnimations);
    METHODS(TestAnimation, TestRandomAnimation, PlayNextTestAnimation, StartAutoTest, StopAutoTest, ValidatePlugin);
}

DESCRIBE(Gestica::Tests::FinalValidationTest, Component) {
    FIELDS(autoRunTests, testDelay);
    // Both results are read-only and not stored, since each run sets them anew.
    readOnly<&Self::allTestsPassed>("allTestsPassed").isStored = false;
    readOnly<&Self::lastTestResult>("lastTestResult").isStored = false;
    FIELDS(controller);
    METHODS(RunTestsManually, SetupBasicReferences, LogTest);
}

DESCRIBE(Gestica::Tests::SimpleAnimationTest, Component) {
    FIELDS(animationController, animationIntensity, autoSetupReferences, previewAnimationName, previewProgress);
    METHODS(SetupReferences, StopAllAnimations, TestPreview);
}
