#include "engine/core/files.h"
#include "engine/graphics/camera.h"
#include "engine/script/vm.h"
#include "game/controls/screen_centre.h"
#include "game/player/center_raycast_interaction.h"
#include "game/player/player_controller.h"
#include "tests/support/player.h"

using namespace engine;
using Palmvane::Interaction::CenterRaycastInteraction;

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
    vm.setGlobal("aim", vm.run(files::readText(SOURCE_FOLDER "/content/scripts/gameplay/aim.lua"), "aim"));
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

    // The menu lies over it all.
    vm.run("aim:pause()");
    EXPECT_FALSE(*Hestan::ScreenCentre::lastHitObject);
    vm.run("aim:resume()");
    EXPECT_TRUE(seen(crown - Vector3(0, 0.02f, 0)));
}
