/*
 * Loads templates, scenes and a graph through AssetLoadExtension, from C++ as well as from
 * scripts. The tests take their content from the global content(), which the fixture fills with
 * parsed JSON, so an address that was not put there stands for a failed load. A test starts a
 * load, lets the TestWorld run for some seconds or frames, and then looks at the callbacks, the
 * log and the objects that exist.
 */
#include "engine/graph/graph.h"
#include "engine/graphics/camera.h"
#include "engine/script/vm.h"
#include "game/render/screen_fader.h"
#include "game/scripts/asset_load_extension.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {

// content() outlives a single test, so it is emptied both before the templates are put in and
// after the test. One template has a list of roots, the other is a single object; both shapes are
// loaded as scenes below.
struct AssetLoad : testing::Test {
    TestWorld world;
    AssetLoad() {
        content().clear();
        auto put = [](const char* address, const char* json) {
            content().put(address, Template::parse(json, address));
        };
        put("scenes/Ward", R"({"roots": [{"name": "Bed"}]})");
        put("props/pen", R"({"name": "Pen"})");
    }
    ~AssetLoad() override { content().clear(); }
};

}

TEST_F(AssetLoad, ChangingTheSceneCoversTheViewAndCallsBackOnce) {
    auto& head = world.create("Head");
    head.add<Camera>();
    // The camera and the fader sit on this object. Without the flag they would go with the old
    // scene when a load replaces it, and the fader is still needed afterwards.
    head.survivesScenes = true;
    auto& fader = head.add<Hestan::ScreenFader>();
    world.run(3);
    // Reads the cover's alpha, or 0 as long as no CanvasGroup exists.
    auto cover = [&] { return world.first<CanvasGroup>() ? world.first<CanvasGroup>()->alpha : 0; };
    ASSERT_EQ(cover(), 0);
    world.create("OldRoom");
    int calls = 0;
    auto go = [&](const char* address, int mode, bool throughAB) {
        AssetLoadExtension::LoadSceneAsync(
            address, mode, [&] { ++calls; }, throughAB);
    };

    // The view is covered within the call, before a frame runs. The failure then has to clear it
    // again, leave the old room alone and skip the callback.
    go("scenes/Gone", 0, true);
    EXPECT_EQ(cover(), 1);
    world.run(2);
    EXPECT_EQ(calls, 0);
    EXPECT_EQ(world.logged("[AssetLoad] LoadSceneAsync scenes/Gone failed"), 1u);
    EXPECT_EQ(cover(), 0);
    EXPECT_TRUE(world.find("OldRoom"));

    // Mode 1 adds the scene, so the old room stays beside the new bed.
    go("scenes/Ward", 1, true);
    world.run(1);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(world.find("OldRoom") && world.find("Bed"));
    EXPECT_TRUE(AssetLoadExtension::LoadSceneSync("props/pen", 1)); // a template with a single root, like most rooms
    EXPECT_TRUE(world.find("OldRoom") && world.find("Pen(Clone)"));

    AssetLoadExtension::UseSceenFader = true;
    go("some/folder/Ward.scene", 1, false); // found by its name, and always replaces the other scenes
    // The old room is still there right after the call, since the replacement needs the world to
    // run.
    EXPECT_TRUE(world.find("OldRoom"));
    world.run(1);
    EXPECT_EQ(calls, 2);
    EXPECT_FALSE(world.find("OldRoom"));
    EXPECT_TRUE(world.find("Bed"));
    EXPECT_TRUE(fader.isAlive());
    // With this off, the cover must still be back at 0 after the load.
    fader.FadeOnSceneLoaded = false; // like the player's fader
    go("scenes/Ward", 0, true);
    world.run(2);
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(cover(), 0);
    // A failed load in mode 0 must not remove the present scene first.
    EXPECT_FALSE(AssetLoadExtension::LoadSceneSync("scenes/Gone", 0));
    EXPECT_TRUE(world.find("Bed"));
}

// A player presses two buttons quickly, or the same one twice.
TEST_F(AssetLoad, OnlyTheLastChosenSceneIsLoaded) {
    content().put("scenes/Hall", Template::parse(R"({"roots": [{"name": "Door"}]})", "scenes/Hall"));
    AssetLoadExtension::UseSceenFader = true;
    world.create("Boot").survivesScenes = true;
    std::string loaded;
    // The requests come at 0, 0.2 and 0.4 seconds, each before the one before it has called back.
    // Only the last "Hall" may write its name, so the text holds it once and never holds "Ward"
    // from this loop.
    for (std::string scene : {"Ward", "Hall", "Hall"}) {
        AssetLoadExtension::LoadSceneAsync(
            "scenes/" + scene, 0, [&loaded, scene] { loaded += scene; }, true);
        world.run(0.2);
    }
    // An added scene does not displace the pending "Hall": both callbacks run, in the order of the
    // requests.
    AssetLoadExtension::LoadSceneAsync(
        "scenes/Ward", 1, [&] { loaded += " and Ward"; }, true);
    world.run(1);
    EXPECT_EQ(loaded, "Hall and Ward");
    EXPECT_TRUE(world.find("Door") && world.find("Bed"));
}

// A menu starts the change of scenes, and closes before the view is covered.
TEST_F(AssetLoad, TheViewClearsIfTheChangeIsInterrupted) {
    SceneObject& eye = world.create("Eye");
    eye.add<Camera>();
    eye.add<Hestan::ScreenFader>();
    Vm vm;
    world.create("Menu").add<DontDestroyObject>();
    // The routine belongs to the menu's component, so destroying the menu ends it between covering
    // the view and loading the scene.
    vm.run(R"(
        AssetLoadExtension.UseSceenFader = true
        engine.Find("Menu"):GetComponent("DontDestroyObject"):StartRoutine(
            AssetLoadExtension.FadeThenLoadScene("scenes/Ward", 0, nil, true))
    )");
    world.run(0.3);
    EXPECT_TRUE(eye.child("ScreenFader")->isActive());
    world.find("Menu")->destroyNow();
    world.run(1);
    EXPECT_FALSE(eye.child("ScreenFader")->isActive());
    // A null callback is allowed, and the world is torn down only 0.2 seconds after this request.
    AssetLoadExtension::LoadSceneAsync("scenes/Ward", 0, nullptr, true);
    world.run(0.2); // and the player closes the game
}

TEST_F(AssetLoad, ScriptsLoadAndReleaseAssets) {
    Vm vm;
    // A missing asset also calls back, with nil, so a script can tell failure from waiting.
    vm.run(R"(
        handle = AssetLoadExtension.LoadAsset("props/pen", function(asset) pen = asset.name end)
        AssetLoadExtension.LoadAsset("props/gone", function(asset) gone = asset == nil end)
    )");
    world.frames(3);
    EXPECT_EQ(vm.global("pen").text(), "Pen");
    EXPECT_TRUE(vm.global("gone").flag());
    // Releasing a handle twice, or nil, must not stop the script.
    vm.run("AssetLoadExtension.Release(handle) AssetLoadExtension.Release(handle) AssetLoadExtension.Release(nil)");

    // The function sets the fields before the component starts to work. The object is expected
    // without running a frame, so setting them after add() would be too late, as the empty loader
    // below shows.
    world.create("Loader").add(classOf<AssetObjectLoader>(), [](Component& made) {
        static_cast<AssetObjectLoader&>(made).addressableObjectName = "props/pen";
        static_cast<AssetObjectLoader&>(made).instantiateName = "Thermometer";
    });
    EXPECT_TRUE(world.find("Thermometer"));
    world.create("Loader").add<AssetObjectLoader>();
    EXPECT_EQ(world.logged("Asset Object Name is empty"), 1u);

    world.create("Scenes").add<SceneLoader>();
    vm.run("SceneLoader.Instance:LoadScene('Ward', 0, function() arrived = true end)");
    world.frames(3);
    EXPECT_TRUE(vm.global("arrived").flag());
    EXPECT_TRUE(world.find("Bed"));
    // The loader's own object goes with the old scene, yet its callback has run.
    EXPECT_FALSE(world.find("Scenes"));

    world.create("Runner").add<DontDestroyObject>();
    vm.run(R"(
        local change = AssetLoadExtension.FadeThenLoadScene("scenes/Ward", 1, function() again = true end, true)
        engine.Find("Runner"):GetComponent("DontDestroyObject"):StartRoutine(change)
    )");
    world.frames(3);
    EXPECT_TRUE(vm.global("again").flag());
}

TEST_F(AssetLoad, AGraphIsRecognisedByItsFirstNode) {
    // The JSON has no name and no roots, only a node type. The file's name without its ending
    // becomes the address "calm".
    files::write(world.dataFolder / "more/calm.json",
                 std::string_view(R"({"type": "engine.SequenceNode", "children": []})"));
    content().addFolder(world.dataFolder / "more");
    auto handle = AssetLoadExtension::LoadAssetAsync("calm");
    EXPECT_EQ(handle->wait().status, LoadStatus::Succeeded) << handle->failure;
    EXPECT_TRUE(dynamic_cast<BehaviourGraph*>(handle->result()));
}
