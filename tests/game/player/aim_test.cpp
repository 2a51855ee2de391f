#include "engine/core/files.h"
#include "engine/graphics/camera.h"
#include "engine/script/vm.h"
#include "game/controls/screen_centre.h"
#include "game/player/center_raycast_interaction.h"
#include "game/player/player_controller.h"
#include "game/player/vr_emulator.h"
#include "tests/support/player.h"

using namespace engine;
using Palmvane::Interaction::CenterRaycastInteraction;

// The game's own scripts, as globals and for each other.
static void load(Vm& vm, std::initializer_list<const char*> names) {
    for (const char* name : names) {
        vm.setGlobal(
            name,
            vm.run(files::readText(SOURCE_FOLDER "/content/scripts/gameplay/" + std::string(name) + ".lua"), name));
        vm.run(format("package.loaded['gameplay.{0}'] = {0}", name));
    }
}

// The dot in the middle of the screen, by the game's own script, in a room without an oximeter.
TEST(Aim, TheDotIsOnAThingWhicheverPartOfItItIsOn) {
    PlayWorld world;
    Vm vm;
    setScreenSize(1280, 720);
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    eye.setPosition({0, 1.6f, 0});
    SceneObject& toy = content().load<Template>("props/plush_toy")->instantiate(world);
    toy.get<Body>()->setKinematic(true);
    toy.setPosition({0, 1.4f, 1});
    Collider& skin = *toy.inChildren<Collider>();
    load(vm, {"lying", "aim"});
    auto& player = world.create("Player").add<Hestan::HestanPlayerController>();
    world.frames(1);
    player.ElevateCameraIfNoHMDPresent = true;
    auto seen = [&](Vector3 at) {
        eye.lookAt(at);
        for (int i = 0; i < 3; ++i) {
            world.frames(1);
            vm.run("aim:update()"); // nothing fails
        }
        SceneObject* object = (*CenterRaycastInteraction::Instance)->LastHitObject();
        return object && object->isBelow(toy);
    };
    Vector3 crown = skin.closestPoint(toy.position() + Vector3(0, 1, 0));
    EXPECT_GT(angle(crown - eye.position(), toy.position() - eye.position()), 5);
    EXPECT_TRUE(seen(toy.position()));
    EXPECT_TRUE(seen(crown - Vector3(0, 0.02f, 0)));
    EXPECT_FALSE(seen(crown + Vector3(0, 0.2f, 0)));
    EXPECT_FALSE(seen({3, 1.6f, 0}));

    // Of two in a line it is the one in front.
    SceneObject& ball = content().load<Template>("props/rubber_ball")->instantiate(world);
    ball.get<Body>()->setKinematic(true);
    ball.setPosition(lerp(eye.position(), crown, 0.6f));
    EXPECT_FALSE(seen(crown));
    ball.setPosition(lerp(eye.position(), crown, 1.3f));
    EXPECT_TRUE(seen(crown - Vector3(0, 0.02f, 0)));

    // A body, a collider and a Grabbable make a thing, unless it hangs on something.
    Hestan::Grabbable& mug = world.item("Mug", {1, 1.4f, 1});
    mug.object().get<Body>()->setUsesGravity(false);
    auto sees = [&](const Hestan::Grabbable& thing) {
        seen(thing.object().position());
        return (*CenterRaycastInteraction::Instance)->LastHitObject() == &thing.object();
    };
    EXPECT_TRUE(sees(mug));
    mug.object().add<ConfigurableJoint>();
    EXPECT_FALSE(sees(mug));

    // The menu lies over it all.
    vm.run("aim:pause()");
    EXPECT_FALSE(*Hestan::ScreenCentre::lastHitObject);
    vm.run("aim:resume()");
    EXPECT_TRUE(seen(crown - Vector3(0, 0.02f, 0)));
}

// A push button, and then a handle beside it: the hand that has pushed the one goes to the other.
TEST(Aim, TheHandThatHasPushedAButtonGoesToAHandle) {
    PlayWorld world;
    Vm vm;
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    eye.setPosition({0, 1.6f, 0});
    SceneObject& button = content().load<Template>("props/push_button")->instantiate(world);
    button.setPosition({0.4f, 1, 0.6f});
    SceneObject& handle = world.item("Handle", {-0.4f, 1, 0.6f}).object();
    handle.get<Body>()->setKinematic(true);
    TestHand hand(world, Hestan::ControllerHand::Right, {0.2f, 1, 0.3f});
    auto& player = world.create("Player").add<Hestan::HestanPlayerController>();
    player.object().add<Hestan::VREmulator>();
    world.frames(1);
    player.ElevateCameraIfNoHMDPresent = true;
    vm.run("app = {timers = {after = function(_, _, act) app.later = act end}}");
    load(vm, {"lying", "aim", "handles"});
    auto gripAt = [&](const SceneObject& thing) {
        eye.lookAt(thing.position());
        for (bool isDown : {false, true}) {
            world.frames(1);
            world.input->RightGripDown = isDown;
            world.input->RightGrip = isDown;
            vm.run("aim:update() handles:update(0.01)");
        }
    };
    gripAt(*world.find("push_button_cap"));
    ASSERT_TRUE(world.find("Finger"));
    vm.run("app.later()");
    world.input->RightGrip = 0;
    vm.run("handles:update(0.01)");
    gripAt(handle);
    EXPECT_EQ(vm.run("return handles.reaching.Right.thing").as<SceneObject>(), &handle);
}
