/*
 * Plays the game's Lua scripts for a player without a headset, and checks what the dot in the
 * middle of the screen hits and which handle a hand reaches for. A test sets up the eye and the
 * items, creates a ScreenPlayer to load the scripts, and then repeats one cycle: turn the eye,
 * advance the world by a frame, call the scripts' update. The result is read from
 * CenterRaycastInteraction or from the Lua table of the handles.
 */
#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/graphics/camera.h"
#include "engine/script/vm.h"
#include "game/controls/screen_centre.h"
#include "game/player/center_raycast_interaction.h"
#include "game/player/player_controller.h"
#include "game/player/vr_emulator.h"
#include "tests/support/player.h"

using namespace engine;
using Palmvane::Interaction::CenterRaycastInteraction;

// Lets the game's own scripts play for a player with both hands and no headset.
struct ScreenPlayer {
    ScreenPlayer(GameWorld& world, Vm& vm)
        : left(world, Hestan::ControllerHand::Left, {-0.5f, 1, 0.3f}, true),
          right(world, Hestan::ControllerHand::Right, {0.5f, 1, 0.3f}, true) {
        auto& player = world.create("Player").add<Hestan::HestanPlayerController>();
        player.object().add<Hestan::VREmulator>();
        world.frames(1);
        player.ElevateCameraIfNoHMDPresent = true;
        // A module name becomes a path below the scripts folder: gameplay.screen.take is read from
        // gameplay/screen/take.lua.
        vm.loader = [](std::string& name) {
            return files::tryReadText(SOURCE_FOLDER "/content/scripts/" + replaceAll(name, ".", "/") + ".lua");
        };
        // The timer keeps just the last callback, in app.later, and never calls it by itself. A
        // test thus decides when the delay is over. The names take and handles are globals, so
        // that later calls to vm.run can use them.
        vm.run(R"(
            app = {timers = {after = function(_, _, act) app.later = act end}}
            require('gameplay.hands'):enter()
            take, handles = require('gameplay.screen.take'), require('gameplay.screen.handles'))");
    }
    TestHand left, right;
};

// Runs the game's script that aims with the dot in the middle of the screen.
TEST(Aim, TheDotHitsAnyPartOfAnItem) {
    GameWorld world;
    Vm vm;
    setScreenSize(1280, 720);
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    eye.setPosition({0, 1.6f, 0});
    SceneObject& toy = content().load<Template>("props/plush_toy")->instantiate(world);
    toy.get<Body>()->setKinematic(true);
    toy.setPosition({0, 1.4f, 1});
    Collider& collider = *toy.inChildren<Collider>();
    ScreenPlayer player(world, vm);
    // The world's frame comes before the script's update in each of the three rounds. An empty hit
    // counts as a miss.
    auto hitsToy = [&](Vector3 at) {
        eye.lookAt(at);
        for (int i = 0; i < 3; ++i) {
            world.frames(1);
            vm.run("take:update()"); // must not raise an error
        }
        SceneObject* object = (*CenterRaycastInteraction::Instance)->LastHitObject();
        return object && object->isBelow(toy);
    };
    // The collider's closest point to a place 1 m above the toy is its top. The check of the angle
    // makes sure that aiming there differs clearly from aiming at the toy's position.
    Vector3 crown = collider.closestPoint(toy.position() + Vector3(0, 1, 0));
    EXPECT_GT(angle(crown - eye.position(), toy.position() - eye.position()), 5);
    EXPECT_TRUE(hitsToy(toy.position()));
    EXPECT_TRUE(hitsToy(crown - Vector3(0, 0.02f, 0)));
    EXPECT_FALSE(hitsToy(crown + Vector3(0, 0.2f, 0)));
    EXPECT_FALSE(hitsToy({3, 1.6f, 0}));

    // Of two items in a line, the dot hits the front one.
    SceneObject& ball = content().load<Template>("props/rubber_ball")->instantiate(world);
    ball.get<Body>()->setKinematic(true);
    // At 0.6 of the way from the eye to the crown, the ball hides the toy. At 1.3 it is behind the
    // toy.
    ball.setPosition(lerp(eye.position(), crown, 0.6f));
    EXPECT_FALSE(hitsToy(crown));
    ball.setPosition(lerp(eye.position(), crown, 1.3f));
    EXPECT_TRUE(hitsToy(crown - Vector3(0, 0.02f, 0)));

    // Any Grabbable with a body and a collider counts as an item, unless a joint holds it.
    Hestan::Grabbable& mug = world.item("Mug", {1, 1.4f, 1});
    mug.object().get<Body>()->setUsesGravity(false);
    auto hits = [&](const Hestan::Grabbable& item) {
        hitsToy(item.object().position());
        return (*CenterRaycastInteraction::Instance)->LastHitObject() == &item.object();
    };
    EXPECT_TRUE(hits(mug));
    mug.object().add<ConfigurableJoint>();
    EXPECT_FALSE(hits(mug));

    // The menu covers everything.
    vm.run("take:pause()");
    EXPECT_FALSE(*Hestan::ScreenCentre::lastHitObject);
    vm.run("take:resume()");
    EXPECT_TRUE(hitsToy(crown - Vector3(0, 0.02f, 0)));
}

// Grips a push button, then a handle beside it.
TEST(Aim, TheHandReachesForAHandleAfterAButton) {
    GameWorld world;
    Vm vm;
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    eye.setPosition({0, 1.6f, 0});
    SceneObject& button = content().load<Template>("props/push_button")->instantiate(world);
    button.setPosition({0.4f, 1, 0.6f});
    SceneObject& handle = world.item("Handle", {-0.4f, 1, 0.6f}).object();
    handle.get<Body>()->setKinematic(true);
    ScreenPlayer player(world, vm);
    auto gripAt = [&](const SceneObject& item) {
        eye.lookAt(item.position());
        // The grip is first up and then down, with an update after each, so that the scripts see a
        // new press even if the grip was held before.
        for (bool isDown : {false, true}) {
            world.frames(1);
            world.input->RightGripDown = isDown;
            world.input->RightGrip = isDown;
            vm.run("take:update() handles:update(0.01)");
        }
    };
    gripAt(*world.find("push_button_cap"));
    ASSERT_TRUE(world.find("Finger"));
    // Ends the delay that the grip on the button started. The grip is then released and updated
    // once, so the handle is gripped by a hand that has let go.
    vm.run("app.later()");
    world.input->RightGrip = 0;
    vm.run("handles:update(0.01)");
    gripAt(handle);
    EXPECT_EQ(vm.run("return handles.reaching.Right.thing").as<SceneObject>(), &handle);
}
