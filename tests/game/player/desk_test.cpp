/*
 * Replays recorded visits and checks the game at one milestone after another. Each wait lets the
 * recording go on until its condition holds or its limit is reached, so the waits have to stand in
 * the order in which the recorded player acts. The first test ends with steps it takes itself,
 * connecting a headset and quitting, while the second enters rooms through Lua.
 */
#include "engine/graphics/camera.h"
#include "game/grab/grabber.h"
#include "game/player/locomotion_manager.h"
#include "game/player/player_controller.h"
#include "game/props/oximeter.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/visit.h"

using namespace engine;

// Plays the mouse and keyboard input recorded in visits/desk.json.
TEST(Desk, FirstTreatmentWorksWithMouseAndKeyboard) {
    PlayedVisit visit("desk");
    TestWorld& world = visit.world;
    ASSERT_TRUE(visit.playUntil([&] { return world.find("oximeter") != nullptr; }, 15)) << "the clinic never opened";
    visit.frame();
    SceneObject* keys = world.find("Keys(Clone)");
    ASSERT_TRUE(keys && keys->isActive()) << "the panel with the keys isn't shown";
    // A Ref turns empty when its object is destroyed. The check in the headset part below relies
    // on that, because there the panel has to be gone and not just hidden.
    Ref<SceneObject> panel(keys);

    SceneObject& ball = *world.find("rubber_ball");
    auto& oximeter = *world.find("oximeter")->get<OximeterController>();
    auto isHeld = [](SceneObject& item) { return item.get<Hestan::Grabbable>()->BeingHeld; };
    Vector3 start = ball.position();
    EXPECT_TRUE(visit.playUntil([&] { return isHeld(ball); }, 5)) << "the ball did not come to the hand";
    // Letting go is not enough: the ball also has to get more than 1.5 away from where it lay.
    EXPECT_TRUE(visit.playUntil([&] { return !isHeld(ball) && distance(ball.position(), start) > 1.5f; }, 3))
        << "the ball was not thrown";
    EXPECT_TRUE(visit.playUntil([&] { return isHeld(oximeter.object()); }, 3))
        << "the oximeter did not come to the hand";
    EXPECT_TRUE(visit.playUntil([&] { return oximeter.IsAttachFinger(); }, 3))
        << "the oximeter was not put on the finger";
    Label& coins = *world.find("Board/Coins/Text")->get<Label>();
    EXPECT_TRUE(visit.playUntil([&] { return coins.text() == "120"; }, 12))
        << "holding the patient's hand didn't calm them";
    EXPECT_TRUE(visit.playUntil([&] { return !panel->isActive(); }, 9)) << "the panel with the keys stays";

    SceneObject& player = world.first<Hestan::HestanPlayerController>()->object();
    // Each call swaps in the current position and measures the step since the previous call.
    // Walking advances in small steps, so only a jump of more than 1 at once counts as a teleport.
    Vector3 before = player.position();
    EXPECT_TRUE(
        visit.playUntil([&] { return distance(std::exchange(before, player.position()), player.position()) > 1; }, 15))
        << "the player did not teleport";

    world.part<Input>().connect(InputDevice::Head, "Headset").set(Pose{{0, 1.6f, 0}, noRotation});
    EXPECT_TRUE(visit.playUntil([&] { return !panel && !world.find("Aim(Clone)"); }, 1))
        << "screen overlays are still shown in the headset";
    EXPECT_EQ(world.first<Hestan::LocomotionManager>()->SelectedLocomotion(), Hestan::LocomotionType::SmoothLocomotion);
    auto isCovered = [&] { return Camera::main()->object().child("ScreenFader")->isActive(); };
    EXPECT_TRUE(visit.playUntil([&] { return !isCovered(); }, 1));
    world.quit();
    // The game must not be over after this one frame, but the view has to be covered already.
    visit.frame();
    EXPECT_FALSE(world.isOver());
    EXPECT_TRUE(isCovered()) << "the empty space around the room is visible before the game has ended";
    EXPECT_TRUE(visit.playUntil([&] { return world.isOver(); }, 5));
}

TEST(Desk, RoomsShowTheirTaskOnEachVisit) {
    PlayedVisit visit("workshop_desk");
    auto isShown = [&](const char* card) {
        return visit.playUntil([&] { return visit.world.find(card) != nullptr; }, 15);
    };
    ASSERT_TRUE(isShown("Keys(Clone)/First"));
    auto& host = Varnholt::LuaManager::Instance();
    host.SafeDoString("app:enter('scenes/props')"); // has no task
    // No card is expected here that could be waited for, so a few frames pass before the check.
    for (int i = 0; i < 5; ++i) visit.frame();
    ASSERT_FALSE(visit.world.find("Keys(Clone)/First") || visit.world.find("Keys(Clone)/Task"));
    host.SafeDoString("app:enter('scenes/workshop')");
    EXPECT_TRUE(isShown("Keys(Clone)/Task"));
    // The address is misspelt on purpose, and the workshop's card has to survive the attempt.
    host.SafeDoString("app:prepare('scenes/wokshop')");
    for (int i = 0; i < 5; ++i) visit.frame();
    EXPECT_TRUE(visit.world.find("Keys(Clone)/Task")) << "a room that doesn't exist is not entered";
}
