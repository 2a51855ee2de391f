/*
 * Exercises the debug tools: the console with its options, the frame rate display and the keys
 * that choose a mirror. Options reach the console through containers of DebugConsoleManager; the
 * console lists them, and its panel turns clicks into calls of their functions. Manager and
 * console are reached through shared instances, so the tests work on the same objects rather than
 * on their own copies. The panel tests need frames between a change and its check.
 */
#include "engine/graphics/gl/display.h"
#include "engine/graphics/pipeline.h"
#include "engine/ui/label.h"
#include "game/debug/gm_custom_options.h"
#include "game/debug/show_fps.h"
#include "game/player/debug_components.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

TEST(DebugConsole, EveryOptionWorksInARunningScene) {
    PanelWorld world;
    content().put("scenes/ward", Template::parse(R"({"roots": [{"name": "Bed"}]})", "ward"));
    content().load<Template>("scenes/ward")->load(world, "ward");
    DebugConsoleManager::Instance().Startup();
    auto& options = world.create("Tools").add<GMCustomOptions>();
    // One of the options reloads the scene. The component that supplies the options has to outlive
    // that, or the rest of the list would vanish while the test walks through it.
    options.object().survivesScenes = true;
    world.run(0.3);
    DebugConsole& console = DebugConsole::Instance();
    ASSERT_EQ(console.options().size(), 16u);
    EXPECT_EQ(console.options()[0]->label, "重载场景");

    setScreenSize(1920, 1080);
    struct Case {
        const char* label;
        // The value read back after setting the given one. Out of range input is moved to the
        // nearest limit: a speed of 5 becomes 3, and -5 coins become 0.
        Value given, kept;
    };
    for (const Case& c : {Case{"游戏速度", 5, 3},
                          {"游戏速度", 0, 0.1f},
                          {"金币数量", -5, 0},
                          {"金币数量", 1000000, 999999},
                          {"渲染分辨率缩放", 2, 1.5f},
                          {"渲染分辨率缩放", 0.75f, 0.75f},
                          {"无敌模式", true, true}}) {
        console.find(c.label)->set(c.given);
        EXPECT_EQ(console.find(c.label)->get(), c.kept) << c.label;
    }
    EXPECT_EQ(Quality::current().pipeline().renderScale, 0.75f);
    // 0.75 of 1920x1080 is 1440x810. The scale case with 0.75 must remain the last of its kind,
    // and this check must precede the loop below, which sets the option again.
    EXPECT_EQ(world.logged("渲染分辨率缩放设置为: 0.75x (渲染尺寸: 1440x810, 显示尺寸: 1920x1080)"), 1u);
    // The reload creates a new object of the same name, so finding "Bed" proves nothing by itself.
    // This Ref follows the old object and turns false when it is destroyed.
    Ref<SceneObject> bed = world.find("Bed");
    for (auto& option : console.options())
        if (option->kind == DebugOption::Kind::Action) option->run();
        else option->set(option->get());
    world.frames(2);
    EXPECT_FALSE(bed); // the scene was reloaded
    EXPECT_TRUE(world.find("Bed"));
    EXPECT_EQ(world.logged("无敌模式: True"), 3u);
    // Destroying the component's object withdraws its options from the console.
    options.object().destroyNow();
    EXPECT_TRUE(console.options().empty());
}

TEST(DebugConsole, ItsPanelRespondsToTheMouse) {
    PanelWorld world;
    int pressed = 0;
    bool isOn = false;
    auto container = DebugConsoleManager::Instance().CreateContainer();
    container->AddOption(*DebugConsoleManager::CreateOptionFromMethod("Ring", "Ward", 1, [&] { ++pressed; }));
    container->AddOption(*DebugConsoleManager::CreateOptionBool(
        "Night", "Ward", 2, [&] { return isOn; }, [&](bool on) { isOn = on; }));
    DebugConsole& console = DebugConsole::Instance();
    console.Init();
    console.ShowPanel(true);
    world.frames(2);
    // Clicks the center of the control's rectangle, converted to world space. A failed ASSERT
    // leaves just this lambda, so the test goes on after a missing control.
    auto click = [&](const char* path) {
        SceneObject* control = world.find(path);
        ASSERT_TRUE(control) << path;
        Rect r = control->get<Rectangle>()->rect();
        world.click(Vector2(control->toWorld({r.x + r.width / 2, r.y + r.height / 2, 0})));
    };
    click("View/List/Ring");
    click("View/List/Night/Value");
    EXPECT_EQ(pressed, 1);
    EXPECT_TRUE(isOn);
    logInfo("the bell rings");
    click("Board/Log");
    EXPECT_NE(world.find("View/List/Lines")->get<Label>()->text().find("the bell rings"), std::string::npos);
    click("Board/Close");
    EXPECT_FALSE(world.find("DebugConsolePanel"));

    // Builds the path Boot/UIRoot/RootOffset from the inside out; the panel is expected as a child
    // of the innermost object.
    SceneObject& root = world.create("RootOffset", &world.create("UIRoot", &world.create("Boot")));
    auto& fps = world.create("FPS").add<ShowFPS>();
    fps.showDebugConsole();
    SceneObject& panel = *root.child("DebugConsolePanel");
    panel.setLocalPosition({0, 1, 0});
    fps.showDebugConsole(); // keeps the position that the player gave the panel
    EXPECT_EQ(panel.localPosition().y, 1);
    auto corners = panel.child("Board")->get<Rectangle>()->worldCorners();
    EXPECT_NEAR(distance(corners[0], corners[3]), 1.024f, 0.001f);
}

TEST(DebugConsole, DropsRemovedOptionsEvenWhileItsParentIsHidden) {
    PanelWorld world;
    auto& manager = DebugConsoleManager::Instance();
    auto container = manager.CreateContainer();
    container->AddOption(*DebugConsoleManager::CreateOptionFromMethod("Ring", "Ward", 1, [] {}));
    DebugConsole& console = DebugConsole::Instance();
    SceneObject& interface = world.create("UIRoot");
    console.EnableWorldSpace().setParent(&interface, false);
    console.ShowPanel(true);
    world.frames(2);
    ASSERT_TRUE(world.find("View/List/Ring"));
    // The row can't be refreshed while its parent is hidden, so the removal has to take effect
    // when the parent is shown again. A row left over would call functions whose component is
    // gone.
    interface.setActive(false);
    manager.RemoveContainer(*container); // together with the component that its functions use
    interface.setActive(true);
    world.frames(2);
    EXPECT_FALSE(world.find("View/List/Ring"));
}

TEST(ShowFPS, ShowsLowRatesInRedAndMeasuresDuringPauses) {
    TestWorld world;
    auto& fps = world.create("FPS").add<ShowFPS>();
    fps.fpsText = world.create("Text").add<Label>();
    // The added 0.00001 s puts the rate slightly below the whole number, at about 44.98, so the
    // text shows that it is rounded and not cut to 44.
    world.frames(3, 1 / 45.0f + 0.00001f);
    EXPECT_EQ(fps.fpsText->text(), "<color=red>FPS: 45</color>\n<color=red>Average: 45</color>\n");
    // With the clock stopped, the rate must come from unscaled time. Hiding and showing the
    // display also restarts the average: over all six frames it would be near 45.5, not 46.
    world.clock.scale = 0;
    fps.setShowFps(false);
    fps.setShowFps(true);
    world.frames(3, 1 / 46.0f + 0.00001f);
    EXPECT_EQ(fps.fpsText->text(), "<color=green>FPS: 46</color>\n<color=green>Average: 46</color>\n");
}

TEST(MirrorManager, KeysChooseTheMirror) {
    TestWorld world;
    auto& mirrors = world.create("Mirrors").add<MirrorManager>();
    mirrors.oldMirror = world.create("Old");
    mirrors.newMirror = world.create("New");
    // The digits stand for the old and the new mirror, 1 being visible. The order matters, as each
    // key must also undo the last choice: 8 hides the new mirror that 4 showed, and 2 hides the
    // old one.
    for (auto [key, shown] : {std::pair(Key::Digit4, "01"), {Key::Digit8, "10"}, {Key::Digit2, "00"}}) {
        world.part<Input>().report(key, true);
        world.frames(2);
        // The key is released before the check, so the choice has to outlast the press.
        world.part<Input>().report(key, false);
        world.frames(1);
        EXPECT_EQ(std::to_string(mirrors.oldMirror->isActive()) + std::to_string(mirrors.newMirror->isActive()), shown);
    }
}
