/*
 * Moves a tracked player through the world by setting the poses and buttons of the headset and
 * controllers frame by frame, and compares where the body, the view and the hands end up. The
 * fixture PlayerBody builds a floor and the player's rig and lets them settle for a second; the
 * tests then add ladders, seats or walls and drive the devices. Poses of devices are relative to
 * the rig, while reach() takes a point in the world. isSteady() tells whether climbing, sitting or
 * falling has left anything behind. Tests that repeat an action bring the player and the
 * controllers back first.
 */
#include "engine/graphics/camera.h"
#include "engine/graphics/volume.h"
#include "engine/scene/template.h"
#include "engine/script/vm.h"
#include "game/grab/grab_point.h"
#include "game/player/avatar_body.h"
#include "game/player/calibrate_player_height.h"
#include "game/player/climbing.h"
#include "game/player/head_collision.h"
#include "game/player/moving_platform.h"
#include "game/player/player_gravity.h"
#include "game/player/player_scale.h"
#include "game/player/player_teleport.h"
#include "game/player/sit_down_response.h"
#include "game/player/speech_fader.h"
#include "game/player/toggle_active_on_input_action.h"
#include "game/player/xr_input_condition.h"
#include "tests/support/player.h"
#include "tests/support/rigid_player.h"

using namespace engine;
using namespace Hestan;

namespace {
// A player of 1.6 m with a headset and two controllers.
struct PlayerBody : testing::Test {
    // The top of the floor is at a height of 0. The member frame is declared last but already has
    // its value here, as members are initialised before the body of the constructor runs.
    PlayerBody() {
        world.box("Floor", {0, -0.5f, 0}, {40, 1, 40});
        body = content().load<Template>("player/rig")->instantiate(world);
        Input& input = world.part<Input>();
        input.hasKeyboard = false;
        head = input.connect(InputDevice::Head, "headset");
        hands[0] = input.connect(InputDevice::LeftHand, "left");
        hands[1] = input.connect(InputDevice::RightHand, "right");
        head->set(Pose{{0, 1.6f, 0}});
        hands[0]->set(Pose{{-0.2f, 1.2f, 0.2f}});
        hands[1]->set(Pose{{0.2f, 1.2f, 0.2f}});
        world.run(1, frame);
    }
    // The rungs are at heights of 0.3 to 3 m, so the tenth is level with the top of the loft, 2.95
    // + 0.05 = 3 m. The loft begins at z = 0.5, just behind the rungs, and the rails are 0.3 m
    // above it.
    void addLadder() { // to a loft at a height of 3 m
        for (int i = 1; i <= 10; ++i) {
            SceneObject& rung = world.box("Rung", {0, float(i) * 0.3f, 0.45f}, {0.5f, 0.04f, 0.04f});
            rung.add<Climbable>();
        }
        world.box("Loft", {0, 2.95f, 1.5f}, {2, 0.1f, 2});
        for (float side : {-0.35f, 0.35f}) world.box("Rail", {side, 3.3f, 0.9f}, {0.04f, 0.04f, 0.5f}).add<Climbable>();
        world.run(0.2, frame);
    }
    // Takes the fifth rung, at 5 * 0.3 = 1.5 m, with the right hand. The result is false if the
    // hand holds nothing after half a second, so callers must check it before they pull.
    bool takesRung() {
        reach(1, {0.1f, 1.5f, 0.45f});
        squeeze(1, 1);
        return world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame);
    }
    void pull(const Vector3& way) { // the right hand moves down and backwards, and the player up and forwards
        // The start is read once and each pose is computed from it, so no error adds up. A way of
        // {0, 1, 0} lowers the controller by 1 m, which lifts a player who holds on by 1 m. It
        // takes 72 frames whatever their length: 1 s at 72 frames per second, but 4.8 s at 15.
        Vector3 device = anchor(1).parent()->localPosition();
        for (int i = 1; i <= 72; ++i) {
            hands[1]->set(Pose{device - way * (float(i) / 72)});
            world.frame(frame);
        }
    }
    // The right primary button sits down and the left stick gets up. The trigger is centred on the
    // seat and reaches 0.8 m to each side, so a test must place the player within that distance
    // before the button can work.
    SitDownResponse& makeSeat(SceneObject& seat) {
        seat.add<BoxCollider>().setTrigger(true);
        seat.get<BoxCollider>()->setSize({1.6f, 4, 1.6f});
        auto& sit = seat.add<SitDownResponse>();
        sit.referenceType = SitDownResponse::ReferenceType::CollisionObject;
        sit.startAction = make<InputAction>("sit", "<XRController>{RightHand}/{primaryButton}", false);
        sit.endAction = make<InputAction>("up", "<XRController>{LeftHand}/{primary2DAxis}", true);
        seat.add<TriggerBox>().tags = {"Player"}; // but not the player's hands
        return sit;
    }
    SceneObject& anchor(int side) { return *world.find(side ? "RightControllerAnchor" : "LeftControllerAnchor"); }
    Grabber& grabber(int side) {
        Grabber* found = nullptr;
        world.each<Grabber>([&](Grabber& grabber) {
            if (grabber.HandSide == (side ? ControllerHand::Right : ControllerHand::Left)) found = &grabber;
        });
        return *found;
    }
    void squeeze(int side, float grip) { hands[side]->set(Control::Grip, grip); }
    // Moves a controller to a point in the world, even while the body moves.
    void reach(int side, Vector3 place, float speed = 1) {
        Vector3 from = anchor(side).position();
        SceneObject& space = *anchor(side).parent()->parent();
        for (float moved = 0, whole = distance(from, place); moved < whole;) {
            moved = std::min(whole, moved + speed * frame);
            // The point on the way is a place in the world and is converted anew in each frame,
            // because the rig may have moved since the last one. The last step is cut to the whole
            // distance, so the hand ends on the target. A hand that is already there takes no
            // frame at all.
            hands[side]->set(Pose{space.toLocal(from + (place - from) * (moved / whole))});
            world.frame(frame);
        }
    }
    template <class T> T& part() { return *body->inChildren<T>(true); }
    Vector3 place() { return body->position(); }
    // Looks at several parts because climbing and sitting change different ones. A capsule above
    // 1.4 m is enough for this player of 1.6 m, while one that is still lowered fails.
    bool isSteady() { // on the ground, with gravity, walking and full height restored
        auto& capsule = part<CharacterCapsule>();
        return part<PlayerGravity>().GravityEnabled && part<PlayerGravity>().Gravity.y < -9 &&
               part<SmoothLocomotion>().UpdateMovement && capsule.isEnabled() && capsule.height() > 1.4f &&
               capsule.isGrounded();
    }

    GameWorld world;
    Ref<SceneObject> body;
    Ref<InputDevice> head, hands[2];
    // Seconds per frame. The helpers read it at each call, so a test that changes it also changes
    // the speed of pull(), but not that of reach().
    float frame = 1 / 72.0f;
};
}

TEST_F(PlayerBody, ClimbsALadderHandOverHandOntoTheLoft) {
    addLadder();
    float last = place().y;
    // Even numbers use the left hand and odd ones the right, from the fourth rung at 1.2 m up to
    // the rail, which counts as number 11. The eight pulls of 0.45 m lift the player by about 3.6
    // m, which is higher than the loft, so that the body can then be pulled over its edge.
    for (int i = 4; i <= 11; ++i) {
        int side = i % 2;
        Vector3 grip = i < 11 ? Vector3(side ? 0.1f : -0.1f, float(i) * 0.3f, 0.45f) : Vector3(0.35f, 3.3f, 0.75f);
        reach(side, grip, 2);
        squeeze(side, 1);
        ASSERT_TRUE(world.runUntil([&] { return grabber(side).HoldingItem(); }, 0.5, frame)) << "rung " << i;
        // The lower hand lets go after the upper one holds, so that there is a grip at every
        // moment. The three frames that follow would show a drop during the change.
        squeeze(1 - side, 0);
        world.frames(3, frame);
        EXPECT_NEAR(place().y, last, 0.005f) << "the player falls between two grips";
        // Pull down by 0.45 m, at 1 m/s.
        float begin = place().y;
        // Read again after each grip, because the controller has moved within the rig since the
        // last pull.
        Vector3 device = anchor(side).parent()->localPosition();
        for (int step = 1; step <= 32; ++step) {
            float pulled = 0.45f * float(step) / 32;
            hands[side]->set(Pose{device - Vector3(0, pulled, 0)});
            world.frame(frame);
            ASSERT_NEAR(place().y - begin, pulled, 0.005f) << "rung " << i;
        }
        last = place().y;
        EXPECT_FALSE(part<PlayerGravity>().GravityEnabled);
    }
    EXPECT_GT(place().y, 2.5f);
    // Pull the body over the edge and let go.
    Vector3 device = anchor(1).parent()->localPosition();
    // The controller moves 0.9 m backwards, which takes the player forwards from the ladder to
    // over the loft. The fall after letting go is then about 0.6 m.
    for (int step = 1; step <= 60; ++step) {
        hands[1]->set(Pose{device - Vector3(0, 0, 0.9f * float(step) / 60)});
        world.frame(frame);
    }
    squeeze(1, 0);
    world.run(1.5, frame);
    EXPECT_NEAR(place().y, 3, 0.02f) << "the player stands on the loft, not in it";
    EXPECT_GT(place().z, 0.6f);
    EXPECT_TRUE(isSteady());
}

TEST_F(PlayerBody, IsNotThrownWhenTheControllerOfAClimbingHandIsFoundElsewhere) {
    addLadder();
    reach(1, {0.1f, 1.5f, 0.45f});
    squeeze(1, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame));
    world.run(0.2, frame);
    // The controller comes back 0.3 m aside, 0.2 m lower and 0.2 m further back. If the climb took
    // this for a pull, the player would be thrown by about 0.41 m in the opposite direction.
    Vector3 before = place(), device = anchor(1).parent()->localPosition() + Vector3(0.3f, -0.2f, -0.2f);
    hands[1]->losePose();
    world.run(0.2, frame);
    hands[1]->set(Pose{device});
    world.run(0.5, frame);
    EXPECT_LT(distance(place(), before), 0.01f);
    // The new pose must become the start of the next pull: 20 steps of 1 cm down from there lift
    // the player by 0.2 m.
    for (int step = 1; step <= 20; ++step) {
        hands[1]->set(Pose{device - Vector3(0, 0.01f * float(step), 0)});
        world.frame(frame);
    }
    EXPECT_NEAR(place().y, before.y + 0.2f, 0.01f) << "the hand climbs on";
}

TEST_F(PlayerBody, IsCarriedByAMovingBarInTheHand) {
    for (bool isOnElevator : {false, true}) {
        SCOPED_TRACE(isOnElevator);
        SceneObject& elevator = world.box("Elevator", {0, 3, 0}, {1, 0.1f, 1}, 100);
        elevator.get<Body>()->setKinematic(true);
        SceneObject& bar = world.box("Bar", {0.2f, 1.2f, 0.2f}, {0.3f, 0.04f, 0.04f});
        if (isOnElevator) bar.setParent(&elevator);
        // The distance is set to 1 here to show that Climbable brings it back to 0, which is
        // checked after the first frames.
        bar.add<Climbable>().BreakDistance = 1;
        world.run(0.2, frame);
        EXPECT_EQ(bar.get<Climbable>()->BreakDistance, 0);
        squeeze(1, 1);
        ASSERT_TRUE(world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame));
        // The controller stays still within the rig, so the body has to make the whole way of 1 m
        // with the bar. A body of the physics moves the elevator and its child, while the loose
        // bar is placed directly.
        for (int i = 1; i <= 72; ++i) {
            if (isOnElevator) elevator.get<Body>()->moveTo({0, 3 + float(i) / 72, 0});
            else bar.setPosition(bar.position() + Vector3(0, 1.0f / 72, 0));
            world.frame(frame);
        }
        EXPECT_NEAR(place().y, 1, isOnElevator ? 0.03f : 0.02f); // the elevator is shown up to a step late
        // The grip is still squeezed at this point: the teleport itself has to take the hand off
        // the bar, or the bar would hold the player back.
        part<PlayerTeleport>().TeleportPlayer({5, 0, 5}, noRotation);
        world.run(1.5, frame);
        EXPECT_FALSE(grabber(1).HoldingItem());
        EXPECT_NEAR(place().x, 5, 0.1f);
        EXPECT_TRUE(isSteady());
        squeeze(1, 0);
        bar.destroy();
        elevator.destroy();
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        world.run(1, frame);
    }
}

TEST_F(PlayerBody, ClimbsAndCrouchesAsARigidBody) {
    // The old rig must be gone at once, before the new one is made, as the controllers stay
    // connected and drive whichever rig is there. From here on, part() and place() use the new
    // body.
    body->destroyNow();
    body = rigidPlayer()->instantiate(world);
    world.run(1, frame);
    world.box("Bar", {0.2f, 1.2f, 0.2f}, {0.3f, 0.04f, 0.04f}).add<Climbable>();
    world.run(0.2, frame);
    squeeze(1, 1);
    // The hand goes down by 80 * 0.005 = 0.4 m, and the body must rise by the same amount.
    for (int i = 1; i <= 80; ++i) {
        hands[1]->set(Pose{{0.2f, 1.2f - 0.005f * float(i), 0.2f}});
        world.frame(frame);
    }
    world.run(0.3, frame);
    EXPECT_NEAR(place().y, 0.4f, 0.03f);
    squeeze(1, 0);
    world.run(1, frame);
    EXPECT_NEAR(place().y, 0, 0.02f);

    head->set(Pose{{0, 0.9f, 0}});
    world.run(1, frame);
    SceneObject* cover = world.find("ScreenFader");
    EXPECT_TRUE(!cover || cover->get<CanvasGroup>()->alpha == 0) << "the player's own body darkens the view";
}

TEST_F(PlayerBody, StandsOnNeitherRungNorRailAfterLettingGo) {
    addLadder();
    struct Case {
        Vector3 release; // the player's position
        float floor;
    };
    // Each case is a place to let go, at, below or above the loft's height of 3 m, and the height
    // at which the feet must come to rest. The last two are beside and on a rail.
    for (auto [release, floor] : {Case{{0, 2.5f, 0.31f}, 3},
                                  {{0, 2.7f, 0.31f}, 3},
                                  {{0, 3.1f, 0}, 3},
                                  {{0.27f, 2.97f, 0.9f}, 3},
                                  {{0.35f, 2.97f, 0.9f}, 3}}) {
        SCOPED_TRACE(release.x);
        SceneObject& bar = world.box("Bar", {0.2f, 1.2f, 0.2f}, {0.3f, 0.04f, 0.04f}); // carries the player there
        bar.add<Climbable>();
        world.run(0.2, frame);
        squeeze(1, 1);
        ASSERT_TRUE(world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame));
        // The player first rises in front of the ladder and then goes across, so that the way
        // doesn't lead through the loft. The bar is moved by the difference between the goal and
        // the body, not to the goal itself, because the hand holds it away from the feet.
        for (Vector3 goal : {Vector3(0, release.y, 0), release}) {
            Vector3 start = bar.position(), path = goal - place();
            for (int i = 1; i <= 100; ++i) {
                bar.setPosition(start + path * (float(i) / 100));
                world.frame(frame);
            }
        }
        ASSERT_LT(distance(place(), release), 0.02f);
        // A player who lets go at 2.5 m may be lifted to the loft at 3 m but no higher than 3.02
        // m. One who lets go at 3.1 m may not rise above about 3.12 m.
        float high = std::max(place().y, floor);
        squeeze(1, 0);
        for (int i = 0; i < 100; ++i) {
            world.frame(frame);
            ASSERT_LT(place().y, high + 0.02f);
        }
        EXPECT_NEAR(place().y, floor, 0.02f);
        EXPECT_TRUE(isSteady());
        bar.destroy();
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        world.run(1, frame);
    }
}

TEST_F(PlayerBody, StandsOnTheLadderAfterLettingGoUntilTheyWalkAway) {
    addLadder();
    // An inactive rung is no foothold. The pull lifts the feet to about 1 m, so if this one
    // counted, they would rest on it at 1.02 m instead of on the third rung, 0.9 + 0.02 = 0.92 m.
    SceneObject& removed = world.box("Rung", {0, 1, 0.45f}, {0.5f, 0.04f, 0.04f});
    removed.add<Climbable>();
    removed.setActive(false);
    for (auto [rate, start] : {std::pair{15.0, 0.0f}, {72, -1.2f}, {144, 0}}) { // without a headset, hands reach far
        SCOPED_TRACE(rate);
        frame = float(1 / rate);
        part<PlayerTeleport>().TeleportPlayer({0, 0, start}, noRotation);
        world.run(0.5, frame);
        ASSERT_TRUE(takesRung());
        pull({0, 1, 0});
        squeeze(1, 0);
        world.run(1, frame);
        EXPECT_NEAR(place().y, 0.92f, 0.02f) << "the feet are on the third rung";
        EXPECT_TRUE(part<PlayerGravity>().GravityEnabled);
        EXPECT_TRUE(part<SmoothLocomotion>().UpdateMovement);
        // The stick moves the player backwards off the rung. Gravity and walking must work again
        // while they stand there, or they could never get down.
        hands[0]->set(Control::Primary2DAxis, Vector2(0, -1));
        world.run(1, frame);
        hands[0]->set(Control::Primary2DAxis, Vector2(0));
        world.run(0.5, frame);
        EXPECT_NEAR(place().y, 0, 0.02f);
        EXPECT_TRUE(isSteady());
        // The pull has left the controller 1 m lower. It goes back to its first pose, so that the
        // next round reaches for the rung from the usual place.
        hands[1]->set(Pose{{0.2f, 1.2f, 0.2f}});
    }
}

TEST_F(PlayerBody, StandsOnTheLadderAfterPullingThemselvesAgainstIt) {
    addLadder();
    for (float height = 0.25f; height < 1; height += 0.05f) {
        SCOPED_TRACE(height);
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        hands[1]->set(Pose{{0.2f, 1.2f, 0.2f}});
        world.run(0.5, frame);
        ASSERT_TRUE(takesRung());
        pull({0, height, 0.4f});
        squeeze(1, 0);
        // The head goes 0.4 m down and 0.2 m forwards after the hand has let go. This must not
        // push the feet off the rung or aside.
        for (int i = 1; i <= 20; ++i) { // looks down
            head->set(Pose{{0, 1.6f - 0.02f * float(i), 0.01f * float(i)}});
            world.frame(frame);
        }
        world.run(1, frame);
        head->set(Pose{{0, 1.6f, 0}});
        // Compares the height with the top of the nearest rung, at least the first. Feet at 0.61 m
        // belong to the second rung, whose top is at 0.62 m, and pass. Feet at 0.75 m are compared
        // with 0.92 m and fail, and so do feet on the ground, which are compared with 0.32 m.
        EXPECT_NEAR(place().y, std::max(std::round(place().y / 0.3f), 1.0f) * 0.3f + 0.02f, 0.02f) << "not on a rung";
        EXPECT_NEAR(place().x, 0, 0.02f) << "the player is moved aside";
    }
}

TEST_F(PlayerBody, StaysOnTheGroundAfterLettingGoWithAHandBelowTheirEyes) {
    addLadder();
    ASSERT_TRUE(takesRung());
    // The left hand is held close in front of the body, 0.2 m below the eyes. Letting go makes the
    // game look for a place to stand, and each of the next 72 frames is checked because a lift
    // could be short.
    reach(0, {0.03f, 1.4f, 0.06f});
    squeeze(1, 0);
    for (int i = 0; i < 72; ++i) {
        world.frame(frame);
        ASSERT_LT(place().y, 0.05f) << "the hand is no floor to stand on";
    }
}

TEST_F(PlayerBody, CannotPushThemselvesIntoTheGroundWithAHandOnARung) {
    world.box("Bar", {0.2f, 1.2f, 0.2f}, {1, 0.04f, 0.04f}).add<Climbable>();
    world.run(0.2, frame);
    squeeze(1, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame));
    float from = 1.2f;
    // The bar is gripped at 1.2 m, so the body would be at 1.2 minus the height of the hand, but
    // never below 0. At 1.8 m that would be -0.6 m, and the ground stops it. Coming back from
    // there to 1.2 m must not lift the player by 0.6 m: the way that the ground took away doesn't
    // count. At 0.9 m, the body is at 0.3 m.
    for (auto [to, height] : {std::pair(1.8f, 0.0f), {1.2f, 0}, {0.9f, 0.3f}, {1.5f, 0}}) { // the hand's and the body's
        for (int i = 1; i <= 40; ++i) {
            hands[1]->set(Pose{{0.2f, from + (to - from) * float(i) / 40, 0.2f}});
            world.frame(frame);
            ASSERT_GT(place().y, -0.02f);
        }
        EXPECT_NEAR(place().y, height, 0.02f) << to;
        from = to;
    }
}

TEST_F(PlayerBody, HandsFollowAFallPastAFloorBelowThem) {
    world.box("Loft", {0, 1.95f, 1.4f}, {4, 0.1f, 2});
    for (auto& hand : hands) hand->set(Pose{{hand == hands[0] ? -0.2f : 0.2f, 1.2f, 0.5f}});
    // The player starts beside the loft, whose edge is at z = 0.4, with the hands over it at about
    // z = 0.7. The body therefore falls past the edge while the physical hands land on the top, at
    // a height of 2 m.
    part<PlayerTeleport>().TeleportPlayer({0, 2, 0.2f}, noRotation);
    auto gap = [&](int side) {
        return distance(grabber(side).handPhysics->object().position(), anchor(side).position());
    };
    // Both hands must first be held up by the loft, or the second check would prove nothing. They
    // then have 0.2 s to come back to the controllers through the floor that stopped them.
    ASSERT_TRUE(world.runUntil([&] { return gap(0) > 0.1f && gap(1) > 0.1f; }, 1.5, frame)) << "the floor stops them";
    EXPECT_TRUE(world.runUntil([&] { return gap(0) < 0.02f && gap(1) < 0.02f; }, 0.2, frame));
}

TEST_F(PlayerBody, FallsFromTheHeightAtWhichTheHandLetsGo) {
    world.box("Bar", {0.2f, 1.4f, 0.5f}, {1, 0.04f, 0.04f}).add<Climbable>();
    world.run(0.2, frame);
    reach(1, {0.2f, 1.4f, 0.5f});
    squeeze(1, 1);
    ASSERT_TRUE(world.runUntil([&] { return grabber(1).HoldingItem(); }, 0.5, frame));
    Vector3 device = anchor(1).parent()->localPosition();
    // The pull takes half a second and ends without a pause, so the body is still moving when the
    // hand opens.
    for (int i = 1; i <= 36; ++i) { // pulls the player up and aside
        hands[1]->set(Pose{device - Vector3(0.3f, 0.5f, 0) * (float(i) / 36)});
        world.frame(frame);
    }
    float high = place().y;
    ASSERT_GT(high, 0.4f);
    squeeze(1, 0);
    ASSERT_TRUE(world.runUntil([&] { return part<PlayerGravity>().GravityEnabled; }, 0.5, frame));
    // In two frames, a free fall is less than 1 cm. A larger difference means that the player was
    // moved to another height on letting go.
    world.frames(2, frame);
    EXPECT_NEAR(place().y, high, 0.03f) << "the player starts to fall from that height";
}

TEST_F(PlayerBody, FallsAfterAClimbDuringWhichAScriptFailed) {
    world.box("Bar", {0.2f, 1.2f, 0.2f}, {0.3f, 0.04f, 0.04f}).add<Climbable>();
    world.run(0.2, frame);
    Vm vm;
    // Every call to move the player now raises an error while the hand pulls. The grip must
    // outlast this.
    vm.run("hotfix(Hestan.SmoothLocomotion, 'MoveCharacter', function() error('a mistake') end)");
    squeeze(1, 1);
    for (int i = 1; i <= 30; ++i) {
        hands[1]->set(Pose{{0.2f, 1.2f - 0.01f * float(i), 0.2f}});
        world.frame(frame);
    }
    EXPECT_TRUE(grabber(1).HoldingItem());
    // Gives the method back before the hand opens, as the fall and the landing need it.
    vm.run("hotfix(Hestan.SmoothLocomotion, 'MoveCharacter', nil)");
    squeeze(1, 0);
    world.run(1.5, frame);
    EXPECT_TRUE(isSteady());
}

// In a real room, nothing stops a player who walks through a trolley.
TEST_F(PlayerBody, FollowsTheHeadThroughFurnitureAndTurnsAroundIt) {
    world.box("Trolley", {0, 0.45f, 0.5f}, {2, 0.9f, 0.4f});
    SceneObject& eye = *world.find("CenterEyeAnchor");
    // Walks on from where the head is, at 1 m/s, so calls follow each other without a jump.
    auto goTo = [&](float z) {
        for (float at = head->position()->z; at < z; at += frame) {
            head->set(Pose{{0, 1.6f, at}});
            world.frame(frame);
        }
    };
    // The head is away from the middle of the body here, so a turn around the body would swing the
    // eye aside. The rig must turn around the eye instead. The stick returns to the centre for 0.2
    // s, so that the next push is a new one.
    auto turn = [&] {
        Vector3 before = eye.position();
        hands[1]->set(Control::Primary2DAxis, Vector2(1, 0));
        world.run(0.2, frame);
        hands[1]->set(Control::Primary2DAxis, Vector2(0));
        world.run(0.2, frame);
        EXPECT_LT(distance(eye.position(), before), 0.001f) << "the view jumps aside";
    };
    goTo(0.5f);
    EXPECT_LT(place().z, 0.2f) << "the feet stay outside while the player leans over it";
    // Eight turns make 360 degrees, so the player looks along +z again for the walk that follows.
    for (int i = 0; i < 8; ++i) turn(); // by 45 degrees each
    goTo(1.2f);
    // Past the trolley, the feet have to be back under the eye. Both points are taken at the same
    // height, so just the horizontal distance counts.
    EXPECT_NEAR(distance(place(), {eye.position().x, place().y, eye.position().z}), 0, 0.01f);
    hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
    world.run(1, frame);
    EXPECT_NEAR(place().z, 1.2f + 1.25f, 0.05f);
}

TEST_F(PlayerBody, CannotWalkThroughATableAfterRisingAtItsEdge) {
    world.box("Table", {0, 0.7f, 1.3f}, {4, 0.06f, 1});
    SceneObject& eye = *world.find("CenterEyeAnchor");
    // The head goes down to 0.6 m, then forwards below the table top, which is at 0.67 to 0.73 m,
    // and rises at z = 0.75, only 5 cm in front of the edge. The body must not end up where the
    // stick can push it through the table.
    for (Vector3 goal : {Vector3(0, 0.6f, 0), Vector3(0, 0.6f, 0.75f), Vector3(0, 1.6f, 0.75f)})
        for (Vector3 at = *head->position(); at != goal;) {
            at = moveTowards(at, goal, frame);
            head->set(Pose{at});
            world.frame(frame);
            ASSERT_NEAR(eye.position().z, at.z, 0.001f) << "the view moves with the body";
        }
    hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
    world.run(1, frame);
    EXPECT_LT(place().z, 0.8f);
}

TEST_F(PlayerBody, StaysOnTheFloorWhenTheyArriveLyingBesideAFoot) {
    SceneObject& foot = world.create("Foot");
    foot.add<SphereCollider>().setRadius(0.05f);
    head->set(Pose{{0, 0.2f, 0}});
    // Steps of 5 mm try many distances between the body and the foot, since a lift may happen at
    // just some of them. Going back to the start after each makes every arrival a new teleport.
    for (float away = 0.16f; away < 0.22f; away += 0.005f) {
        foot.setPosition({2 + away, 0.05f, 0});
        part<PlayerTeleport>().TeleportPlayer({2, 0, 0}, noRotation);
        world.run(0.3, frame);
        ASSERT_NEAR(place().y, 0, 0.03f) << away;
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        world.run(0.3, frame);
    }
}

TEST_F(PlayerBody, HeadStopsAtWallsAndTheViewDarkensInsideObjects) {
    // The tag decides what happens: the wall is tagged World and stops the view, while the cabinet
    // has no tag and lets the head in but darkens the view.
    auto& fade = *world.first<HeadCollisionFade>();
    // The cover may not exist yet, which counts as a clear view.
    auto darkness = [&] { // of the view, 0 to 1
        SceneObject* cover = world.find("ScreenFader");
        return cover ? cover->get<CanvasGroup>()->alpha : 0;
    };
    auto look = [&](float z) {
        for (float at = 0; at < z; at += frame) {
            head->set(Pose{{0, 1.6f, at}});
            world.frame(frame);
        }
    };
    SceneObject& wall = world.box("Wall", {0, 1.5f, 0.7f}, {4, 3, 0.2f});
    wall.setTag("World");
    SceneObject& eye = *world.find("CenterEyeAnchor");
    for (float at = 0; at < 1; at += frame) { // 1 m at 1 m/s, far beyond the wall
        head->set(Pose{{0, 1.6f, at}});
        world.frame(frame);
        ASSERT_LT(eye.position().z, 0.6f - 0.05f) << "the near plane cuts into the wall";
    }
    EXPECT_EQ(darkness(), 0);
    wall.destroy();
    // The wall has kept the view behind the headset. The head and the body go back to the start,
    // so that the eye's position is a sound base for placing the cabinet.
    head->set(Pose{{0, 1.6f, 0}});
    part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
    world.run(1.5, frame);

    float z = eye.position().z;
    // The front of the cabinet is 0.35 - 0.15 = 0.2 m ahead of the eye. Moving the head by 0.25 m
    // brings the eye 5 cm inside.
    SceneObject& cabinet = world.box("Cabinet", {0, 1.6f, z + 0.35f}, {1, 1, 0.3f});
    look(0.25f);
    EXPECT_GE(darkness(), 0.5f) << fade.FadeDistance;
    world.run(0.5, frame);
    EXPECT_NEAR(darkness(), 0.95f, 0.01f);
    // The collider becomes 3 m deep. Its front was at -0.3 / 2 = -0.15 m and is now at 1.35 - 3 /
    // 2 = -0.15 m, so the head, which is already inside, can go deeper without coming out at the
    // back.
    cabinet.get<BoxCollider>()->setSize({1, 1, 3});
    cabinet.get<BoxCollider>()->setCenter({0, 0, 1.35f}); // its front stays
    look(1.2f);
    world.run(1, frame);
    EXPECT_NEAR(darkness(), 0.95f, 0.01f) << "the view stays dark however deep the head is";
    // Switching the component off must clear the view at once. No frame runs before the check.
    fade.setEnabled(false);
    EXPECT_EQ(darkness(), 0);
    fade.setEnabled(true);
    head->set(Pose{{0, 1.6f, 0}});
    world.run(1, frame);
    EXPECT_EQ(darkness(), 0);
    cabinet.destroy();

    Grabbable& cup = world.item("Cup", anchor(1).position(), Vector3(0.08f));
    world.frames(3, frame);
    squeeze(1, 1);
    ASSERT_TRUE(world.runUntil([&] { return cup.BeingHeld; }, 0.5, frame));
    reach(1, eye.position(), 2);
    world.run(0.3, frame);
    EXPECT_EQ(darkness(), 0) << "an item held in front of the face doesn't darken the view";
}

TEST_F(PlayerBody, ViewIsOnlyDarkInsideObjectsWhileTheGameIsPaused) {
    SceneObject& clay = world.create("Clay");
    // The front of the clay is 0.2 m ahead of the eye. At 0.11 m the eye is thus 9 cm away from
    // it, at 0.17 m 3 cm, and at 0.3 m it is 10 cm inside.
    clay.setPosition({0, 1.6f, world.find("CenterEyeAnchor")->position().z + 0.35f});
    clay.setLocalScale({1, 1, 0.3f});
    clay.add<MeshCollider>().setMesh(Mesh::box());
    auto darkness = [&](float z) { // of the view, 0 to 1
        head->set(Pose{{0, 1.6f, z}});
        world.run(1, frame);
        SceneObject* cover = world.find("ScreenFader");
        return cover ? cover->get<CanvasGroup>()->alpha : 0;
    };
    EXPECT_EQ(darkness(0.11f), 0) << "close to the clay";
    // With the scale at 0, the game's time stands still, but the view must go on changing between
    // dark and clear as the head moves.
    world.clock.scale = 0;
    EXPECT_EQ(darkness(0), 0);
    EXPECT_NEAR(darkness(0.3f), 0.95f, 0.01f);
    EXPECT_EQ(darkness(0), 0);
    EXPECT_NEAR(darkness(0.17f), 0.95f, 0.01f) << "at the same distance, the view is also dark while the game runs";
}

// The cabinet stops the ball that follows the head, but not the head.
TEST_F(PlayerBody, ViewStopsAtTheWallBehindACabinetWithoutAJump) {
    world.box("Wall", {0, 1.5f, 1.1f}, {6, 3, 0.2f}).setTag("World");
    world.box("Cabinet", {1, 1.6f, 0.8f}, {1, 0.7f, 0.4f});
    SceneObject& eye = *world.find("CenterEyeAnchor");
    // The wall's front is at z = 1 and the cabinet fills the space from 0.6 to 1 in front of it.
    // One path enters the cabinet from the front, the other from the side at x = 0.5, and both end
    // at z = 1.2, beyond the wall's front.
    for (const std::vector<Vector3>& path :
         {std::vector<Vector3>{{1, 1.6f, 0}, {1, 1.6f, 1.2f}},          // from the front
          {{0, 1.6f, 0.8f}, {0.9f, 1.6f, 0.8f}, {0.9f, 1.6f, 1.2f}}}) { // from the side
        part<PlayerTeleport>().TeleportPlayer({0, 0, 0}, noRotation);
        world.run(1, frame);
        for (const Vector3& goal : path)
            for (Vector3 at = *head->position(); at != goal;) {
                at = moveTowards(at, goal, frame);
                Vector3 before = eye.position();
                head->set(Pose{at});
                world.frame(frame);
                // The head moves at 1 m/s, about 1.39 cm per frame, and the view may move by at
                // most a tenth more. This also covers the moment when the view is first stopped by
                // the wall.
                ASSERT_LT(distance(eye.position(), before), 1.1f * frame) << "the view jumps";
                ASSERT_LT(eye.position().z, 1 - 0.05f) << "the near plane cuts into the wall";
            }
        head->set(Pose{{0, 1.6f, 0}});
    }
}

TEST_F(PlayerBody, ViewNarrowsWhileTheStickMovesThePlayer) {
    SceneObject& boot = world.create("Boot");
    SceneObject& object = world.create("GlobalVolume", &boot);
    auto& volume = object.add<Volume>();
    volume.profile = make<VolumeProfile>();
    auto vignette = make<Vignette>();
    volume.profile->effects = {vignette};
    hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
    // The view narrows by 1 per second up to 0.5: a quarter of a second gives about 0.25, and
    // after 0.65 s in all it has stopped at exactly 0.5.
    world.run(0.25, frame);
    EXPECT_NEAR(vignette->intensity, 0.25f, 0.05f);
    world.run(0.4, frame);
    EXPECT_EQ(vignette->intensity, 0.5f);
    auto& fader = part<SpeechFader>();
    // Turning begins and ends while the player still walks. The end of one reason to narrow the
    // view must not cancel the other.
    fader.DoFadeIn_Rotate();
    world.frames(3, frame);
    fader.DoFadeOut_Rotate();
    world.frames(3, frame);
    EXPECT_EQ(vignette->intensity, 0.5f) << "the player still walks";
    // The stick is let go while the game's time stands still. The view must widen all the same, or
    // it would stay narrow in a menu.
    world.clock.scale = 0;
    hands[0]->set(Control::Primary2DAxis, Vector2(0));
    world.run(0.35, frame);
    EXPECT_EQ(vignette->intensity, 0) << "the view is also wide in a menu";
    EXPECT_FALSE(vignette->active);
    world.clock.scale = 1;

    auto& walking = part<SmoothLocomotion>();
    auto& turning = part<PlayerRotation>();
    turning.RotationType = RotationMechanic::Smooth;
    // Each source names the hand whose stick is used and a function that forbids the movement or
    // allows it again. The last one allows smooth turning and forbids it by choosing turns in
    // steps.
    struct {
        int hand;
        const char* description;
        std::function<void(bool)> allow;
    } sources[] = {
        {0, "walking is disabled", [&](bool on) { walking.setEnabled(on); }},
        {0, "walking ignores the stick", [&](bool on) { walking.AllowInput = on; }},
        {1, "turning is disabled", [&](bool on) { turning.setEnabled(on); }},
        {1, "turning ignores the stick", [&](bool on) { turning.AllowInput = on; }},
        {1, "the view turns in steps",
         [&](bool on) { turning.RotationType = on ? RotationMechanic::Smooth : RotationMechanic::Snap; }},
    };
    for (auto& source : sources) {
        SCOPED_TRACE(source.description);
        hands[source.hand]->set(Control::Primary2DAxis, source.hand ? Vector2(1, 0) : Vector2(0, 1));
        world.run(0.6, frame);
        EXPECT_EQ(vignette->intensity, 0.5f);
        // The stick is still pushed when the movement is forbidden, so the view has to follow the
        // movement and not the stick. Below, the stick is centred before the movement is allowed
        // again, so the next source starts with a wide view.
        source.allow(false);
        world.run(0.4, frame);
        EXPECT_EQ(vignette->intensity, 0);
        hands[source.hand]->set(Control::Primary2DAxis, Vector2(0));
        source.allow(true);
    }

    // Without a pause, the component is switched off at full strength; after 0.1 s, in the middle
    // of widening. Either way, the view must be wide at once, with no frame in between.
    for (float pause : {0.0f, 0.1f}) { // while the view is narrow, and while it widens
        hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
        world.run(0.6, frame);
        hands[0]->set(Control::Primary2DAxis, Vector2(0));
        world.run(pause, frame);
        fader.setEnabled(false);
        EXPECT_EQ(vignette->intensity, 0);
        fader.setEnabled(true);
    }
}

TEST_F(PlayerBody, SitsDownAndStandsUpInEveryWay) {
    SceneObject& stool = world.box("Stool", {0, 0.2f, 1.2f}, {0.4f, 0.4f, 0.4f});
    // A second collider on the stool itself. Sitting down must switch off both, while the shelf, a
    // child of the stool, keeps its own.
    auto& foot = stool.add<BoxCollider>();
    SceneObject& shelf = world.box("Shelf", {3, 1, 1.2f}, {1, 0.05f, 0.4f});
    shelf.setParent(&stool);
    SceneObject& seat = world.create("Seat", &stool);
    SitDownResponse& sit = makeSeat(seat);
    sit.trackingYOffset = -0.3f;
    sit.directorEuler = {0, 90, 0};
    world.run(0.3, frame);
    SceneObject& space = *world.find("TrackingSpace");
    auto press = [&] {
        hands[1]->set(Control::PrimaryButton, 1);
        world.frames(3, frame);
        hands[1]->set(Control::PrimaryButton, 0);
        world.frames(3, frame);
    };
    body->setPosition({0, 0, 0.6f});
    world.run(0.3, frame);
    EXPECT_TRUE(sit.isStand);
    // There are three ways to get up: the left stick, a teleport, and switching off the seat. At
    // the end of each round, the player is put back within reach of the seat, with half a second
    // for its trigger to notice.
    for (int method = 0; method < 3; ++method) {
        press();
        ASSERT_FALSE(sit.isStand) << method;
        EXPECT_FALSE(stool.get<BoxCollider>()->isEnabled());
        EXPECT_FALSE(foot.isEnabled()) << "it would lift players who lean aside";
        EXPECT_TRUE(shelf.get<BoxCollider>()->isEnabled()) << "items would fall off when a room is the seat's parent";
        EXPECT_NEAR(space.localPosition().y, -0.3f, 0.001f);
        EXPECT_EQ(part<HestanPlayerController>().seatedOffset, -0.3f); // without a headset, the view uses it
        part<SmoothLocomotion>().JumpInput = {ControllerBinding::BButton};
        hands[1]->set(Control::SecondaryButton, 1);
        float highest = 0, height = body->position().y;
        // The highest point counts, because a jump could be over before the last of the 20 frames.
        for (int i = 0; i < 20; ++i) world.frame(frame), highest = std::max(highest, body->position().y - height);
        hands[1]->set(Control::SecondaryButton, 0);
        EXPECT_LT(highest, 0.01f) << "seated players don't jump";
        if (method == 0) {
            // The offset changes while the player sits. Getting up must take back the 0.3 m that
            // was applied, not the current 0.2 m, or the view would stay 0.1 m too low. The old
            // value returns after the stick's three frames, for the next round.
            sit.trackingYOffset = -0.2f; // by a script, for the next player
            hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
            world.frames(3, frame);
            hands[0]->set(Control::Primary2DAxis, Vector2(0));
            sit.trackingYOffset = -0.3f;
        } else if (method == 1) {
            part<PlayerTeleport>().TeleportPlayer({5, 0, 5}, noRotation);
        } else {
            seat.setActive(false);
        }
        world.run(1, frame);
        EXPECT_TRUE(sit.isStand) << method;
        EXPECT_TRUE(stool.get<BoxCollider>()->isEnabled());
        EXPECT_TRUE(foot.isEnabled());
        EXPECT_NEAR(space.localPosition().y, 0, 0.001f);
        EXPECT_FALSE(part<HestanPlayerController>().seatedOffset);
        EXPECT_TRUE(isSteady()) << method;
        body->setPosition({0, 0, 0.6f});
        world.run(0.5, frame);
    }
}

TEST_F(PlayerBody, SeatPlaysItsClipWhileAButtonIsHeld) {
    SceneObject& fan = world.create("Fan");
    fan.add<ClipPlayer>();
    SitDownResponse& sit = makeSeat(world.create("Seat"));
    sit.referenceType = SitDownResponse::ReferenceType::ObjectReference;
    sit.animationTarget = fan;
    sit.animationClip = make<Clip>();
    sit.animationClip->name = "rise";
    sit.animationClip->length = 10;
    // The clip rises by 10 m in 10 s, with three values for each time. It must stand still until
    // the button is held, and two seconds of holding give a height of about 2 m.
    sit.animationClip->channels = {{.kind = Channel::Kind::Position, .times = {0, 10}, .values = {0, 0, 0, 0, 10, 0}}};
    sit.object().add<XRInputCondition>().MetAction =
        make<InputAction>("fan", "<XRController>{RightHand}/{secondaryButton}", false);
    world.run(0.5, frame);
    EXPECT_EQ(fan.localPosition().y, 0);
    hands[1]->set(Control::SecondaryButton, 1);
    world.run(2, frame);
    EXPECT_NEAR(fan.localPosition().y, 2, 0.1f);
}

TEST_F(PlayerBody, SitsOnOneOfTwoSeatsSideBySide) {
    SitDownResponse* seats[2];
    for (int i = 0; i < 2; ++i) {
        SceneObject& seat = world.create("Seat");
        // The seats are 1 m apart and their triggers 1.6 m wide, so both contain the player
        // between them at x = 0, and one press reaches both.
        seat.setPosition({float(i) - 0.5f, 0, 1});
        seats[i] = &makeSeat(seat);
        seats[i]->trackingYOffset = -0.3f;
    }
    body->setPosition({0, 0, 0.7f});
    world.run(0.3, frame);
    for (int press = 0; press < 2; ++press) {
        hands[1]->set(Control::PrimaryButton, 1);
        world.frames(3, frame);
        hands[1]->set(Control::PrimaryButton, 0);
        world.frames(3, frame);
        // Exactly one seat is taken, and the second press changes nothing. The offset must be
        // applied once: two seats together would lower the view by 0.6 m.
        EXPECT_NE(seats[0]->isStand, seats[1]->isStand);
        EXPECT_FALSE(seats[0]->CanSitDown() || seats[1]->CanSitDown());
        EXPECT_NEAR(world.find("TrackingSpace")->localPosition().y, -0.3f, 0.001f);
    }
}

TEST_F(PlayerBody, SitsDownInTheSamePlaceAfterGettingUpWithoutWalking) {
    SceneObject& seat = world.create("Seat");
    seat.setPosition({0, 0, 1});
    SitDownResponse& sit = makeSeat(seat);
    sit.sitRadiusOffset = -0.4f;
    // An angle of more than 360 degrees covers every side, so the player faces away from the seat
    // on the side where they came: here -z, as they stand at z = 0.65 and the seat is at z = 1.
    sit.zoneAngle = 361;
    body->setPosition({0, 0, 0.65f});
    world.run(0.3, frame);
    // The player doesn't walk between the rounds, so a small shift or turn in each would add up.
    // They must also keep their side, although they get up very close to the middle of the seat.
    for (int i = 0; i < 3; ++i) {
        sit.SitDown();
        world.run(0.3, frame);
        ASSERT_FALSE(sit.isStand);
        EXPECT_LT(distance(place(), seat.position()), 0.06f) << i;
        EXPECT_LT(angle(body->rotation() * forward, -forward), 1) << i;
        sit.StandUp();
        world.run(0.3, frame);
    }
}

TEST_F(PlayerBody, FacesTheirSideOfASeatOrItsFront) {
    SceneObject& seat = world.create("Seat"); // its front is at +z
    SitDownResponse& sit = makeSeat(seat);
    // A zone of 100 degrees reaches 50 to each side of the front. At 40 degrees the player faces
    // their own side, at 40, while at 60 or 180 they are outside it and face the front, at 0.
    sit.zoneAngle = 100;
    for (auto [side, facing] : {std::pair(0, 0), {40, 40}, {-40, -40}, {60, 0}, {-60, 0}, {180, 0}}) { // degrees
        body->setPosition(euler(0, float(side), 0) * Vector3(0, 0, 0.6f));
        world.run(0.3, frame);
        sit.SitDown();
        ASSERT_FALSE(sit.isStand) << side;
        EXPECT_LT(angle(body->rotation() * forward, euler(0, float(facing), 0) * forward), 2) << side;
        sit.StandUp();
        world.frames(3, frame);
    }
}

TEST_F(PlayerBody, DoesNotJumpWhileWalkingPastASeatWithItsButtonHeld) {
    SceneObject& seat = world.create("Seat");
    seat.setPosition({0, 0, 1});
    SitDownResponse& sit = makeSeat(seat);
    sit.sitRadiusOffset = -0.4f;
    hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
    // The button goes down before the walk and stays down through the whole zone of the seat.
    hands[1]->set(Control::PrimaryButton, 1);
    for (double end = world.clock.time + 2; world.clock.time < end;) {
        Vector3 before = place();
        world.frame(frame);
        // Walking makes less than 2 cm per frame, so a step of 10 cm can only be a jump towards
        // the seat.
        ASSERT_LT(distance(place(), before), 0.1f);
    }
    EXPECT_GT(place().z, 1.8f);
}

TEST_F(PlayerBody, StandsNormallyAfterAnyOrderOfActions) {
    SceneObject& bar = world.box("Bar", {3, 1.4f, 0.3f}, {0.5f, 0.04f, 0.04f});
    bar.add<Climbable>();
    SceneObject& lift = world.box("Lift", {-3, 0.05f, 0}, {1.5f, 0.1f, 1.5f});
    lift.add<Body>().setKinematic(true);
    lift.add<MovingPlatform>();
    SceneObject& stool = world.box("Stool", {0, 0.2f, 3}, {0.3f, 0.4f, 0.3f});
    SceneObject& seat = world.create("Seat", &stool);
    seat.add<BoxCollider>().setTrigger(true);
    seat.get<BoxCollider>()->setSize({2, 4, 2});
    auto& sit = seat.add<SitDownResponse>();
    sit.referenceType = SitDownResponse::ReferenceType::CollisionObject;
    sit.startAction = make<InputAction>("sit", "<XRController>{RightHand}/{primaryButton}", false);
    sit.trackingYOffset = -0.3f;
    seat.add<TriggerBox>().tags = {"Player"};
    auto& rig = part<HestanPlayerController>();
    auto go = [&](Vector3 to) { part<PlayerTeleport>().TeleportPlayer(to, noRotation); };
    // The actions don't clean up after themselves, and the waits between them are as short as 0.05
    // s. The next one can therefore start while the player still sits, hangs, is being scaled or
    // rides on the lift.
    for (int i = 0; i < 40; ++i) {
        int action = chance().range(0, 5);
        if (action == 0) { // sits down
            go({0.5f, 0, 3});
            world.run(0.5, frame);
            hands[1]->set(Control::PrimaryButton, 1);
            world.frames(3, frame);
            hands[1]->set(Control::PrimaryButton, 0);
        } else if (action == 1) { // hangs on the bar
            go({3, 0, 0});
            world.run(0.5, frame);
            reach(1, {3.1f, 1.4f, 0.3f}, 3);
            squeeze(1, 1);
            world.run(0.2, frame);
            hands[1]->set(Pose{{0.1f, 1, 0.3f}});
        } else if (action == 2) { // stands on the lift
            go({-3, 0.1f, 0});
        } else if (action == 3) {
            rig.camRigScaleValue = chance().range(0.7f, 1.4f);
            rig.UpdateCameraRigScale();
        } else {
            squeeze(1, 0);
        }
        world.run(chance().range(0.05f, 0.6f), frame);
    }
    squeeze(1, 0);
    for (int i = 0; i < 10; ++i) {
        rig.camRigScaleValue = 1;
        rig.UpdateCameraRigScale();
        world.frame(frame);
    }
    // The teleport has to end whatever the last actions left: sitting, with its lowered view and
    // disabled stool, and being a child of the lift. The place is far from all of them, so nothing
    // there can start again.
    go({8, 0, 8});
    world.run(2, frame);
    EXPECT_TRUE(isSteady());
    EXPECT_NEAR(place().y, 0, 0.03f);
    EXPECT_TRUE(sit.isStand);
    EXPECT_TRUE(stool.get<BoxCollider>()->isEnabled());
    EXPECT_NEAR(world.find("TrackingSpace")->localPosition().y, 0, 0.001f);
    EXPECT_EQ(body->parent(), nullptr);
}

TEST_F(PlayerBody, ScaleChangesSmoothlyAndStaysFinite) {
    SceneObject& avatar = content().load<Template>("models/patient.glb")->instantiate(world, body);
    auto& solver = avatar.add<FullBodyIk>();
    auto& scale = avatar.add<PlayerScale>();
    scale.ik = solver;
    auto& rig = part<HestanPlayerController>();
    rig.playerHeight = 1.6f;
    world.frames(10, frame);
    // The rig takes the new values at once: the model is 1.2 * 1.8 = 2.16 m high, and the rig's
    // scale is that height divided by the player's, 2.16 / 1.6 = 1.35.
    scale.SetScaleMulp(1.2f);
    EXPECT_NEAR(rig.modelCurrentHeight, 2.16f, 1e-5f);
    EXPECT_NEAR(rig.camRigScaleValue, 1.35f, 1e-5f);
    EXPECT_NEAR(solver.scale, 1.2f, 1e-5f);
    scale.SetScaleMulp(1);
    world.frames(10, frame);
    scale.SetScaleMulp(2);
    // The bones follow by at most 0.2 per frame, so the way from 1 to 2 takes five frames. The
    // sixth shows that they stop at 2.
    for (float expected : {1.2f, 1.4f, 1.6f, 1.8f, 2.0f, 2.0f}) {
        world.frame(frame);
        EXPECT_NEAR(solver.bones.root->localScale().x, expected, 1e-4f);
    }
    // The scale is divided by this height, so a height of 0 must be caught before the result
    // becomes infinite.
    rig.playerHeight = 0;
    scale.SetScaleMulp(1);
    EXPECT_TRUE(isFinite(rig.camRigScaleValue));
}

TEST_F(PlayerBody, AvatarAndMirrorFollowThePlayersHandsAndFeetStepInTurn) {
    SceneObject& tree = world.create("Tree");
    // The search must keep two of the three objects below the tree. TrackerHip is left out, so
    // asking for it later gives null and one warning.
    world.create("IKLeftTarget", &world.create("IKEyeTarget", &tree));
    world.create("TrackerHip", &tree);
    auto& found = tree.add<IKTargetReference>();
    found.FindAllIkTargets();
    ASSERT_EQ(found.ikTargets.size(), 2u);
    EXPECT_EQ(found.ikTargets[0].name, "IKLeftTarget") << "children come before their parents";

    auto& targets = *body->get<IKTargetReference>();
    SceneObject* grips[] = {targets.GetIKTarget("IKLeftTarget"), targets.GetIKTarget("IKRightTarget")};
    ASSERT_TRUE(grips[0] && grips[1]);
    EXPECT_FALSE(found.GetIKTarget("TrackerHip"));
    EXPECT_EQ(world.logged("Target not exit with name:TrackerHip"), 1u);

    SceneObject& avatar = content().load<Template>("models/patient.glb")->instantiate(world, body);
    avatar.add<FullBodyIk>().movesRoot = false;
    auto& bind = avatar.add<PlayerSkinBindingHelper>();
    bind.dummyReference = Template::parse(R"({"template": "models/patient.glb", "components": [
        {"type": "engine.FullBodyIk"}, {"type": "Hestan.DummyController"}]})",
                                          "Mirrored");
    bind.StartBind();
    // Binding twice must do no harm: the checks below expect the same as after a single call.
    bind.StartBind();
    DummyController* mirror = bind.CreateDummyAvatar({0, 0, 3}, noRotation, nullptr);
    ASSERT_TRUE(mirror);
    auto& bones = avatar.get<FullBodyIk>()->bones;
    auto& seen = mirror->object().get<FullBodyIk>()->bones;
    for (Vector3 place : {Vector3(0.2f, 1.2f, 0.3f), Vector3(0.35f, 1.05f, 0.2f), Vector3(0.1f, 1.5f, 0.3f)}) {
        hands[1]->set(Pose{place});
        world.frames(5, frame);
        EXPECT_LT(distance(bones.rightHand->position(), grips[1]->position()), 0.005f);
        // The mirror stands elsewhere, so the hands are compared relative to the pelvis of their
        // own figure.
        EXPECT_LT(distance(seen.rightHand->position() - seen.pelvis->position(),
                           bones.rightHand->position() - bones.pelvis->position()),
                  0.005f);
    }
    // The feet step one at a time, when the body has moved away from them.
    hands[0]->set(Control::Primary2DAxis, Vector2(0, 1));
    int steps = 0, both = 0;
    Vector3 last[2] = {bones.leftFoot->position(), bones.rightFoot->position()};
    bool moved[2] = {};
    for (int i = 0; i < 144; ++i) {
        world.frame(frame);
        SceneObject* feet[] = {bones.leftFoot, bones.rightFoot};
        bool moves[2];
        for (int side = 0; side < 2; ++side) {
            // A foot counts as moving if it goes more than 2 mm along the floor in one frame. Its
            // height is left out. A step is counted in the frame where the movement begins, so a
            // foot that moves for ten frames makes one step.
            moves[side] = length(projectOnPlane(feet[side]->position() - last[side], up)) > 0.002f;
            steps += moves[side] && !moved[side];
            last[side] = feet[side]->position();
            moved[side] = moves[side];
        }
        both += moves[0] && moves[1];
    }
    EXPECT_GE(steps, 4);
    EXPECT_EQ(both, 0);
    // The reference becomes empty when its object is destroyed, which the plain pointer cannot
    // show. The pointer must not be used after the removal.
    Ref<SceneObject> shown = mirror->object();
    bind.RemoveDummyAvatar(mirror);
    world.frames(3, frame);
    EXPECT_FALSE(shown);
    avatar.destroy();
    world.frames(3, frame);
}

TEST_F(PlayerBody, HelpersSetHeightToggleObjectsAndPlaceAttachments) {
    auto& calibrate = body->add<CalibratePlayerHeight>();
    world.frames(2, frame);
    // Switching the body off and on must not lose the calibrated height, which is checked after
    // the next frames.
    body->setActive(false); // for a moment
    body->setActive(true);
    world.run(0.3, frame);
    EXPECT_NEAR(part<CharacterCapsule>().height(), 1.8f, 0.005f);
    // The capsule first grows and then shrinks. Its lower end has to stay on the ground both
    // times.
    for (float height : {2.0f, 1.3f}) {
        calibrate.CalibrateHeight(height);
        body->setPosition({1, 0, 0});
        world.run(0.5, frame);
        EXPECT_NEAR(place().y, 0, 0.03f) << "the player must not sink into the ground";
    }
    calibrate.ResetPlayerHeight();
    world.frames(2, frame);
    EXPECT_NEAR(part<CharacterCapsule>().height(), 1.6f, 0.05f);
    part<HestanPlayerController>().MaximumCapsuleHeight = 1.2f;
    world.run(0.5, frame);
    EXPECT_NEAR(place().y, 0, 0.03f) << "the feet of a lower capsule stay on the ground";

    SceneObject& lamp = world.create("Lamp");
    auto& toggle = world.create("Switch").add<ToggleActiveOnInputAction>();
    // The switch is off while its fields are set and goes on once they are complete, so that it
    // finds its action when it is enabled.
    toggle.setEnabled(false);
    toggle.ToggleObject = lamp;
    toggle.InputAction = make<InputAction>("lamp", "<XRController>{RightHand}/{primaryButton}", false);
    toggle.setEnabled(true);
    XRInputCondition& released = world.create("Box").add<XRInputCondition>();
    released.MetAction = toggle.InputAction;
    // This condition is false while the button is down and true after its release. It stays so
    // until ResetComponent() clears it.
    released.triggerType = XRInputCondition::TriggerType::OnReleased;
    hands[1]->set(Control::PrimaryButton, 1);
    world.frames(2, frame);
    EXPECT_FALSE(lamp.isActive());
    EXPECT_FALSE(released.ExecuteAction());
    hands[1]->set(Control::PrimaryButton, 0);
    world.frames(2, frame);
    EXPECT_TRUE(released.ExecuteAction());
    released.ResetComponent();
    EXPECT_FALSE(released.ExecuteAction());

    auto& node = lamp.add<AttachNodeOffset>();
    node._attachNodeNames = {"Ear", "Nose"};
    node._offsetLocalPositions = {{1, 0, 0}, {2, 0, 0}};
    // The three lists belong together by position, and this one is shorter on purpose. Ear has an
    // entry in each; Nose has a position but no rotation, so the lamp must stay where Ear has put
    // it.
    node._offsetLocalRotations = {{0, 90, 0}};
    node.UpdatePositionAndRotation("Ear", nullptr);
    EXPECT_EQ(lamp.localPosition(), Vector3(1, 0, 0));
    node.UpdatePositionAndRotation("Nose", nullptr);
    EXPECT_EQ(lamp.localPosition(), Vector3(1, 0, 0)) << "ignored, because the second node has no rotation";
}
