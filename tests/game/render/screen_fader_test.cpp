/*
 * Checks how a fader covers the view, uncovers it and calls a script once the view is covered.
 * Most tests run simulated time in steps and compare the opacity of the fader's quad with the
 * expected moment of a fade. The last one renders a room and checks that a reflection probe
 * doesn't capture the cover.
 */
#include "game/render/screen_fader.h"

#include "engine/graphics/camera.h"
#include "engine/script/vm.h"
#include "tests/support/studio.h"

using namespace engine;
using namespace Hestan;

namespace {
struct FaderTest : testing::Test {
    TestWorld world;
    Vm vm;
    SceneObject& eye = world.create("Eye");
    Camera& camera = eye.add<Camera>();
    ScreenFader& fader = eye.add<ScreenFader>();
    // An inactive quad counts as 0, whatever alpha it was left with.
    float level() {
        SceneObject* quad = eye.child("ScreenFader");
        return quad->isActiveSelf() ? quad->get<CanvasGroup>()->alpha : 0;
    }
    int calls() { return int(vm.global("calls").whole()); }
    // The chunk runs at once and returns the callback. Its counter is global and survives a second
    // call of listen, so later checks see the total.
    void listen(const char* more = "") {
        fader.luaOnFadeInCmp =
            vm.run(format("calls = calls or 0 return function() calls = calls + 1 {0} end", more)).function();
    }
};
}

TEST_F(FaderTest, CoversTheViewAndCallsTheScriptOnce) {
    listen();
    fader.DoFadeIn();
    world.run(0.5);
    EXPECT_NEAR(level(), 0.5f, 0.05f);
    EXPECT_EQ(calls(), 0);
    world.run(0.6);
    EXPECT_EQ(level(), 1);
    EXPECT_EQ(calls(), 1);
    // The view is already covered and the callback was used up, so the count stays at 1.
    fader.DoFadeIn();
    world.run(0.2);
    EXPECT_EQ(calls(), 1);
    fader.DoFadeOut();
    world.run(0.6);
    EXPECT_EQ(level(), 0);

    listen();
    fader.SetFadeLevel(0.5f);
    world.run(0.7);
    EXPECT_FLOAT_EQ(level(), 0.5f);
    fader.DoFadeIn();
    world.run(0.2);
    // Interrupts the fade after 0.2 seconds, so full cover isn't reached and the callback stays
    // pending.
    fader.SetSceneAlpha(0.3f, true);
    world.run(1);
    EXPECT_FLOAT_EQ(level(), 0.3f);
    EXPECT_EQ(calls(), 1) << "the callback is only for a completely covered view";
    // A level this close to 1 ends at exactly 1 and counts as covered.
    fader.SetFadeLevel(0.99f);
    world.run(1);
    EXPECT_EQ(level(), 1);
    EXPECT_EQ(calls(), 2);
}

TEST_F(FaderTest, FadesOutAgainWhenTheCallbackFails) {
    // The counter is raised before the error, so calls() shows that the callback ran.
    listen("error('no such scene')");
    fader.bAutoFadeToWhite = true;
    fader.DoFadeIn();
    world.run(1.1);
    EXPECT_EQ(calls(), 1);
    EXPECT_EQ(world.logged("no such scene"), 1u);
    world.run(0.6);
    EXPECT_EQ(level(), 0);
    EXPECT_FALSE(fader.bAutoFadeToWhite);
}

TEST_F(FaderTest, UncoversTheViewInANewScene) {
    world.onSceneLoaded.raise(world.create("Scene"));
    EXPECT_EQ(level(), 1);
    world.run(0.9);
    EXPECT_EQ(level(), 1);
    world.run(0.75);
    EXPECT_EQ(level(), 0);
}

// Two scene changes in quick succession, and a scene that arrives in the middle of a fade.
TEST_F(FaderTest, CoversEveryNewSceneForTheWholeDelay) {
    auto load = [&] { world.onSceneLoaded.raise(world.create("Scene")); };
    for (float pause : {0.6f, 1.2f}) { // the previous scene is still covered, or just appearing
        load();
        world.run(pause);
        load();
        // 0.9 seconds after the second load the view must still be covered, so that load has to
        // restart the delay instead of continuing the first one.
        world.run(0.9);
        EXPECT_EQ(level(), 1) << pause;
        world.run(0.75);
        EXPECT_EQ(level(), 0);
    }
    listen();
    fader.DoFadeIn();
    world.run(0.5);
    // The fade is only half done. The new scene covers the view at once, and that also has to call
    // the waiting callback.
    load();
    world.run(0.1);
    EXPECT_EQ(level(), 1);
    EXPECT_EQ(calls(), 1);
    world.run(1.5);
    EXPECT_EQ(level(), 0);
}

// Rooms capture their reflections while the view is still covered, and in some of them the player arrives at that
// place.
TEST_F(Studio, ReflectionsShowTheRoomWhileThePlayersViewIsCovered) {
    for (float z : {-1.0f, -5.0f}) put(Mesh::quad(), unlit({1, 0, 0, 1}), {0, 0, z}).object().setLocalScale({9, 9, 1});
    eye.add<ScreenFader>().SetSceneAlpha(1, true);
    SceneObject& centre = world.create("Centre");
    centre.setPosition(eye.position());
    centre.add<ReflectionProbe>().cullingMask = 1;
    world.frames(6);
    auto* captured = dynamic_cast<CubeMap*>(Surroundings::current().reflections.get());
    ASSERT_TRUE(captured);
    // Face 4 of a cube map looks along positive z.
    const Texture& ahead = *captured->face(4);
    EXPECT_TRUE(isRed(ahead.pixel(ahead.width() / 2, ahead.height() / 2)));
}
