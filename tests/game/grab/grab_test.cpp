/*
 * Lets hands take, share, throw, snap, pull and drop items in a small simulated world and checks
 * who holds them, where they end up and which events they report. The Grab fixture provides a
 * floor, two hands and weightless items whose Witness records events. A test usually places an
 * item, runs a few frames so that the hand can find it, then closes the grip or calls the Grabber
 * directly. Direct calls often go with a grip of 0.7, which keeps what is held but takes nothing
 * by itself. The HeldItem and EmptyHand tests build their own worlds, many with a physical hand
 * that collides.
 */
#include "engine/physics/passing.h"
#include "engine/script/vm.h"
#include "game/controls/player_movement.h"
#include "game/grab/snap_zone.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
// Records the events of an item.
struct Witness : GrabbableEvents {
    std::vector<std::string> events;
    void OnGrab(Grabber* by) override {
        // Keeps what the base class does on a grab; the other overrides here replace their base
        // version.
        GrabbableEvents::OnGrab(by);
        events.push_back(by->HandSide == ControllerHand::Right ? "grab right" : "grab left");
    }
    std::function<void()> released;
    void OnRelease() override {
        events.push_back("release");
        // Comes last because the callback may destroy the item, and this component with it.
        // Nothing of the Witness may be used afterwards.
        if (released) released();
    }
    void OnTriggerDown() override { events.push_back("trigger"); }
    void OnSnapZoneEnter() override { events.push_back("snap in"); }
    void OnSnapZoneExit() override { events.push_back("snap out"); }
    // Lets a test act from inside the override itself, in contrast to a listener of
    // OnPullOffEvent.
    std::function<void(Grabbable*)> pulledOff;
    void OnPullOff(Grabbable* from) override {
        if (pulledOff) pulledOff(from);
    }
    using GrabbableEvents::OnBecomesClosestGrabbable;
    // Without the using declaration above, this override would hide the other overloads of the
    // same name.
    void OnBecomesClosestGrabbable(ControllerHand) override { events.push_back("closest"); }
};
using EventList = std::vector<std::string>;

// Appends to one string instead of setting a flag, so an unwanted second notification shows up
// too: a press reported as held and as down would read "11 down".
struct ButtonWitness : GrabbableEvents {
    std::string pressed;
    void OnButton1() override { pressed += "1"; }
    void OnButton1Down() override { pressed += "1 down"; }
    void OnButton1Up() override { pressed += "1 up"; }
    void OnButton2() override { pressed += "2"; }
    void OnButton2Down() override { pressed += "2 down"; }
    void OnButton2Up() override { pressed += "2 up"; }
    void OnTriggerDown() override { pressed += "trigger down"; }
    void OnTriggerUp() override { pressed += "trigger up"; }
};

struct Grab : testing::Test {
    GameWorld world;
    // The left hand waits a metre away from where addItem puts items by default, so it takes part
    // after a test has moved it.
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {-1, 1, 0}};
    Grab() { world.box("Floor", {0, -0.5f, 0}, {20, 1, 20}); }
    Grabbable& addItem(Vector3 position = {0.03f, 1, 0}, float mass = 0.5f) {
        SceneObject& object = world.box("Cup", position, Vector3(0.06f), mass);
        // A weightless item stays beside the hand while frames run before the grab. Tests about
        // falling use world.item or switch gravity on again.
        object.get<Body>()->setUsesGravity(false);
        object.add<Witness>();
        Grabbable& item = object.add<Grabbable>();
        // The Grabbable didn't exist yet when the Witness was added, so the link is set
        // afterwards.
        object.get<Witness>()->grab = item;
        return item;
    }
    // Returns the events since the last call, without those of becoming the closest item unless `closest` is set.
    EventList events(Grabbable& item, bool closest = false) {
        // Empties the list as it returns it. Tests also call this just to discard the events of
        // their preparations.
        EventList all = std::exchange(item.object().get<Witness>()->events, {});
        if (!closest) std::erase(all, "closest");
        return all;
    }
};
}
DESCRIBE(Witness, Hestan::GrabbableEvents) {}
DESCRIBE(ButtonWitness, Hestan::GrabbableEvents) {}

TEST_F(Grab, GripTakesNearbyItemsAndLetsGoBelowTheDeadBand) {
    Grabbable& cup = addItem();
    world.frames(5);
    // The rows build on one another. A grip of 0.7 doesn't take the item in the first and last
    // row, but keeps it in the third, since the hand has closed beyond the upper threshold in
    // between.
    struct {
        float grip;
        bool holds;
    } cases[] = {{0.7f, false}, {0.95f, true}, {0.7f, true}, {0.45f, false}, {0.7f, false}};
    for (auto& c : cases) {
        right.squeeze(c.grip);
        world.frames(4);
        EXPECT_EQ(right.grabber->HoldingItem(), c.holds) << c.grip;
    }
    // The item becomes the closest one a second time after its release, so it had ceased to be
    // that while it was held.
    EXPECT_EQ(events(cup, true), (EventList{"closest", "grab right", "release", "closest"}));
    // The hand now closes on nothing. After 0.7 s the item appears within reach of a grip that is
    // still closed.
    cup.object().setPosition({3, 1, 0});
    world.frames(3);
    right.squeeze(1);
    world.run(0.7);
    cup.object().setPosition({0.02f, 1, 0});
    world.frames(6);
    EXPECT_FALSE(right.grabber->HoldingItem()) << "a grip that was closed long before doesn't grab";

    auto key = make<InputAction>("grab", "<Keyboard>/space", true);
    key->enable();
    right.grabber->GrabAction = key;
    // Opens the grip, so that a grab from here on can come from the key alone.
    right.release();
    for (bool isDown : {true, false}) {
        world.part<Input>().report(Key::Space, isDown);
        world.frames(4);
        // Looks at three frames in a row, to notice a hand that grabs and lets go by turns while
        // the key stays the same.
        for (int i = 0; i < 3; ++i, world.frames(1))
            EXPECT_EQ(right.grabber->HoldingItem(), isDown) << "an input action grabs and releases like the grip";
    }
}

TEST_F(Grab, TriggerDoesNotUseTheHeldItemWhilePaused) {
    Grabbable& cup = addItem();
    world.frames(5);
    right.grab();
    // Discards the grab, so that the comparisons below see nothing but the trigger.
    events(cup);
    for (bool isPaused : {true, false}) {
        world.clock.scale = isPaused ? 0 : 1;
        // Stays set for one frame, as a real press would; the test resets the flag itself.
        world.input->RightTriggerDown = true;
        world.frames(1);
        world.input->RightTriggerDown = false;
        EXPECT_EQ(events(cup), isPaused ? EventList{} : EventList{"trigger"});
    }
}

TEST_F(Grab, ToggledItemsAreTakenAndDroppedByPressesOfTheirHand) {
    for (TestHand* hand : {&right, &left}) {
        TestHand& other = hand == &right ? left : right;
        hand->target.setPosition({0, 1, 0});
        other.target.setPosition({-1, 1, 0});
        // A new item for each hand. It lies within reach of this hand, whereas the other one is a
        // metre away.
        Grabbable& cup = addItem();
        cup.Grabtype = HoldType::Toggle;
        world.frames(5);
        // The flag is up for a single frame; the ten frames after it would reveal a toggle that
        // reacts twice to one press.
        auto press = [&](const TestHand& pressed) {
            bool& down = pressed.right ? world.input->RightGripDown : world.input->LeftGripDown;
            down = true;
            world.frames(1);
            down = false;
            world.frames(10);
        };
        // The order matters: the other hand's press neither takes the item while it is free nor
        // drops it while it is held, and the hand's own presses do one after the other.
        const std::pair<const TestHand*, bool> presses[] = {
            {&other, false}, {hand, true}, {&other, true}, {hand, false}};
        for (auto& [pressed, isHeld] : presses) {
            press(*pressed);
            EXPECT_EQ(cup.BeingHeld, isHeld) << "item of the " << (hand->right ? "right" : "left")
                                             << " hand, press of the " << (pressed->right ? "right" : "left") << " one";
        }
        // Removed before the roles change, since the next round puts its item at the same place.
        cup.object().destroyNow();
        world.frames(2);
    }
}

TEST_F(Grab, ItemsAreNotifiedOfTheButtonsOfTheirHand) {
    using Button = bool InputBridge::*;
    // Pointers to the input flags, first that of the right controller, then that of the left, then
    // the text which ButtonWitness notes.
    const std::tuple<Button, Button, const char*> buttons[] = {
        {&InputBridge::AButton, &InputBridge::XButton, "1"},
        {&InputBridge::AButtonDown, &InputBridge::XButtonDown, "1 down"},
        {&InputBridge::AButtonUp, &InputBridge::XButtonUp, "1 up"},
        {&InputBridge::BButton, &InputBridge::YButton, "2"},
        {&InputBridge::BButtonDown, &InputBridge::YButtonDown, "2 down"},
        {&InputBridge::BButtonUp, &InputBridge::YButtonUp, "2 up"},
        {&InputBridge::RightTriggerDown, &InputBridge::LeftTriggerDown, "trigger down"},
        {&InputBridge::RightTriggerUp, &InputBridge::LeftTriggerUp, "trigger up"},
    };
    for (TestHand* hand : {&right, &left}) {
        // Refers into the tool's component, so it is valid until the tool is destroyed at the end
        // of the round.
        auto& pressed = world.itemWith<ButtonWitness>("Tool", {2, 1, 0}).pressed;
        world.frames(2);
        hand->squeeze(0.7f);
        hand->grabber->GrabGrabbable(world.find("Tool")->get<Grabbable>(), false, nullptr);
        for (auto& [ofRight, ofLeft, name] : buttons)
            for (bool isOwn : {true, false}) {
                // For the right hand, isOwn picks ofRight. For the left hand, the comparison is
                // true when isOwn is false, so it picks ofRight for the foreign button and ofLeft
                // for its own.
                bool& button = (*world.input).*(isOwn == hand->right ? ofRight : ofLeft);
                pressed.clear();
                button = true;
                world.frames(1);
                button = false;
                EXPECT_EQ(pressed, isOwn ? name : "") << (hand->right ? "right" : "left") << " hand, " << name;
            }
        world.find("Tool")->destroyNow();
    }
}

TEST_F(Grab, ItemsFollowTheHandWithEveryGrabPhysicsAndStopAtWalls) {
    for (GrabPhysics kind :
         {GrabPhysics::Velocity, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint, GrabPhysics::Kinematic}) {
        // The previous kind has left the hand at another place.
        right.target.setPosition({0, 1, 0});
        world.frames(2);
        Grabbable& cup = addItem();
        cup.GrabPhysics = kind;
        world.frames(5);
        right.grab();
        ASSERT_TRUE(cup.BeingHeld) << int(kind);
        right.moveTo({0, 1, 0.5f}, 0.5);
        world.run(0.3, 1 / 72.0f);
        // The item keeps the offset of 0.03 m that it had from the hand when it was grabbed.
        EXPECT_LT(distance(cup.object().position(), {0.03f, 1, 0.5f}), 0.01f) << int(kind);
        if (kind == GrabPhysics::Velocity || kind == GrabPhysics::PhysicsJoint) {
            // The wall's front is at z = 0.7. An item of 0.06 m that stops there has its centre
            // near 0.67, while the hand goes on to z = 1 behind the wall.
            SceneObject& wall = world.box("Wall", {0, 1, 0.75f}, {2, 2, 0.1f});
            right.moveTo({0, 1, 1}, 0.5);
            world.run(0.3, 1 / 72.0f);
            EXPECT_LT(cup.object().position().z, 0.7f) << "the item was pushed through a wall, " << int(kind);
            wall.destroy();
            world.run(1, 1 / 72.0f);
            // Once the wall is gone, the item catches up, which shows that the hand has held it
            // all the time.
            EXPECT_LT(distance(cup.object().position(), {0.03f, 1, 1}), 0.01f) << int(kind);
        }
        right.release();
        EXPECT_FALSE(cup.BeingHeld);
        cup.object().destroyNow();
        world.frames(2);
    }
}

TEST_F(Grab, SwappedItemsRestInTheNewHandAndThrownOnesLeaveAtTwiceItsSpeed) {
    Grabbable& cup = addItem();
    cup.SecondaryGrabBehavior = OtherGrabBehavior::SwapHands;
    world.frames(5);
    right.grab();
    // Both hands now have the item, at x = 0.03, halfway between them.
    left.target.setPosition({0.06f, 1, 0});
    world.frames(6);
    left.grab();
    EXPECT_EQ(cup.GetPrimaryGrabber(), left.grabber);
    EXPECT_FALSE(right.grabber->HoldingItem());
    world.run(0.2);
    // The hand-over must not fling the item, although the new hand gets it with another offset.
    EXPECT_LT(length(cup.object().get<Body>()->velocity()), 0.05f);
    // The first hand's release is reported before the second hand's grab, so a listener sees the
    // item free in between.
    EXPECT_EQ(events(cup), (EventList{"grab right", "release", "grab left"}));
    world.run(0.5);
    EXPECT_EQ(cup.GetPrimaryGrabber(), left.grabber) << "the first hand still squeezes, but doesn't take the item back";
    // Opened before the throw, so that the item can't go back to this hand.
    right.release();

    left.moveTo({0.06f, 1, 2}, 1, 0.02f); // 2 metres a second
    // Opens the grip during the movement. The hand notices it in the next frame, so the movement
    // below continues at the same speed: 0.04 m in 0.02 s are 2 metres a second.
    left.squeeze(0);
    left.moveTo({0.06f, 1, 2.04f}, 0.02, 0.02f);
    EXPECT_FALSE(cup.BeingHeld);
    // 2 metres a second times a factor of 2 give 4.
    EXPECT_NEAR(cup.object().get<Body>()->velocity().z, 4, 0.4f);
}

TEST_F(Grab, ThrowingSpeedDependsMostlyOnTheLatestMovement) {
    SceneObject& hand = world.create("Hand");
    auto& tracker = hand.add<VelocityTracker>();
    // Moves the hand at a constant speed and returns what the tracker makes of its history. The
    // history carries over from one call to the next.
    auto run = [&](int frames, float speed) {
        for (int i = 0; i < frames; ++i) {
            hand.setPosition(hand.position() + Vector3(0, 0, speed * 0.02f));
            world.frame(0.02f);
        }
        return tracker.GetWeightedVelocity().z;
    };
    // The latest of ten frames weighs 1, the one before 0.9, down to 0.1, in total 5.5. Five fast
    // frames give 4 * 4 / 5.5 = 2.91. One frame of rest moves them to the next lower weights, 4 *
    // 3.5 / 5.5 = 2.55. Nine more push them out of the history.
    const std::tuple<int, float, float> movements[] = {{10, 0, 0},
                                                       {5, 4, 4 * (1 + 0.9f + 0.8f + 0.7f + 0.6f) / 5.5f},
                                                       {1, 0, 4 * (0.9f + 0.8f + 0.7f + 0.6f + 0.5f) / 5.5f},
                                                       {9, 0, 0},
                                                       {10, 4, 4}};
    for (auto& [frames, speed, expected] : movements) EXPECT_NEAR(run(frames, speed), expected, 0.001f);
    // With a single frame in the average, one frame of rest is enough for 0, although the hand
    // moved at 4 m/s just before.
    tracker.AverageVelocityCount = 1;
    run(1, 0);
    EXPECT_NEAR(tracker.GetAveragedVelocity().z, 0, 0.001f);
}

TEST_F(Grab, PlayersWhoWalkOrTurnAddOnlyTheirOwnSpeedToAThrow) {
    SceneObject& space = world.create("TrackingSpace");
    space.setPosition({0, 0, -1.5f});
    // From here on the controller moves with the tracking space, as it does when the player walks
    // or turns without moving the hand.
    right.target.setParent(&space);
    world.frames(2);
    // A step for one frame of 0.02 s. The turn rotates about a point 0.5 m from the hand: 2.3
    // degrees per frame are 2 radians a second, so the hand moves at about 1 m/s.
    const std::pair<const char*, Pose> movements[] = {
        {"walks", Pose{{0.04f, 0, 0}}}, // 2 metres a second
        {"turns",
         Pose{{0, 0, -0.5f}} * Pose{{0, 0, 0}, euler(0, 2.3f, 0)} * Pose{{0, 0, 0.5f}}}}; // 0.5 m beside the hand
    for (auto& [name, movement] : movements) {
        Grabbable& cup = addItem(right.target.position() + Vector3(0.03f, 0, 0));
        world.frames(5);
        right.grab();
        ASSERT_TRUE(cup.BeingHeld) << name;
        Vector3 before;
        auto move = [&](int frames) {
            for (int i = 0; i < frames; ++i) {
                // After move returns, this holds the position before its last frame, from which
                // the speed below is computed.
                before = right.target.position();
                space.setPose(movement * space.pose());
                world.frames(1);
            }
        };
        move(20);
        right.squeeze(0);
        // The hand opens during this frame, so the release falls into the movement and not after
        // it.
        move(1);
        EXPECT_FALSE(cup.BeingHeld) << name;
        // The hand's speed in the world, all of which comes from the player. The factor for
        // throws, which doubles the hand's own speed, must not apply to it.
        Vector3 speed = (right.target.position() - before) / 0.02f;
        EXPECT_LT(distance(cup.object().get<Body>()->velocity(), speed), 0.3f) << name;
        cup.object().destroyNow();
        // Takes the space back, so that the second movement starts from the same place as the
        // first.
        space.setPose({{0, 0, -1.5f}});
        world.run(1);
    }
}

TEST_F(Grab, ThrownItemsSpinWithTheHand) {
    for (float speed : {200.0f, -200.0f}) { // degrees per second
        right.target.setRotation(noRotation);
        Grabbable& cup = addItem();
        world.frames(5);
        right.grab();
        float degrees = 0;
        auto turn = [&](int frames) {
            // The angle is set before the frame runs. The remainder keeps it between -180 and 180
            // degrees: 188 becomes -172.
            for (int i = 0; i < frames; ++i, world.frames(1))
                right.target.setRotation(euler(0, std::remainder(degrees += speed * 0.02f, 360.0f), 0));
        };
        // 200 degrees a second are 4 degrees per frame, so 47 frames give 188.
        turn(47); // just beyond half a turn, where the sign of the quaternion changes
        right.squeeze(0);
        turn(1);
        EXPECT_FALSE(cup.BeingHeld);
        // 200 degrees a second are about 3.5 radians a second, before the item's own factor.
        // Taking the long way round at the change of sign would give a far larger value.
        EXPECT_NEAR(cup.object().get<Body>()->angularVelocity().y, speed * toRadians * cup.ThrowForceMultiplierAngular,
                    0.5f);
        cup.object().destroyNow();
        world.frames(2);
    }
}

TEST_F(Grab, AnEmptyZoneDoesNotHideTheItemBesideIt) {
    // The stand is nearer to the hand than the cup, 0.01 m against 0.09 m, so it would win by
    // distance alone.
    SceneObject& stand = world.box("Stand", {0.01f, 1, 0}, Vector3(0.02f));
    stand.get<BoxCollider>()->setTrigger(true);
    stand.add<SnapZone>();
    // This Grabbable stands for the zone. As the zone holds no item, the hand has nothing to gain
    // from it and should choose the cup.
    stand.add<Grabbable>().IsSnapZoneProxy = true;
    Grabbable& cup = addItem({0.09f, 1, 0});
    world.frames(5);
    right.grab();
    EXPECT_EQ(right.grabber->HeldGrabbable, &cup);
}

// Tweezers that close are dropped and grabbed again, to change the pose of the fingers.
TEST_F(Grab, HandCanGrabWithTheTriggerDownAfterARegrab) {
    Grabbable& cup = addItem();
    world.frames(5);
    right.grab();
    // The script drops and grabs the item while the grip is closed, in the same frame.
    cup.DropItem(right.grabber);
    right.grabber->GrabGrabbable(&cup, false, nullptr);
    // Stays pulled to the end of the test. It must neither keep the item in the hand when the grip
    // opens nor prevent the next grab by the grip.
    world.input->RightTrigger = 1;
    right.release();
    ASSERT_FALSE(cup.BeingHeld);
    right.grab();
    EXPECT_TRUE(cup.BeingHeld);
}

TEST_F(Grab, AHandThatAScriptHasEmptiedOpensBeforeItGrabsAgain) {
    Grabbable& cup = addItem();
    cup.GrabButton = GrabButton::Trigger;
    world.frames(5);
    // The second round shows that opening the hand is enough to make it ready again.
    for (int i = 0; i < 2; ++i) {
        world.input->RightTrigger = 1;
        world.run(0.2);
        ASSERT_TRUE(cup.BeingHeld) << i;
        cup.DropItem(right.grabber);
        // The trigger is still pulled and the item within reach, yet the hand must not take it
        // back.
        world.run(0.2);
        EXPECT_FALSE(cup.BeingHeld) << i;
        // The hand opens here. Without this, the grab at the start of the next round would fail.
        world.input->RightTrigger = 0;
        world.frames(3);
    }
}

TEST_F(Grab, TwoHandsShareAnItemAndHandItOver) {
    for (auto behaviour : {TwoHandedDropMechanic::Transfer, TwoHandedDropMechanic::None, TwoHandedDropMechanic::Drop}) {
        Grabbable& cup = addItem();
        // Within reach of the item. The end of the round puts the hand back, so that it is out of
        // the way while the right hand grabs.
        left.target.setPosition({0.06f, 1, 0});
        cup.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
        cup.TwoHandedDropBehavior = behaviour;
        world.frames(5);
        right.grab();
        left.grab();
        ASSERT_TRUE(cup.BeingHeldWithTwoHands());
        // Discards the grabs, so the comparison at the end starts with the first hand letting go.
        events(cup);
        right.release();
        // Transfer and None leave the item to the second hand; with Drop, both hands lose it.
        bool keeps = behaviour != TwoHandedDropMechanic::Drop;
        EXPECT_EQ(cup.BeingHeld, keeps) << int(behaviour);
        EXPECT_EQ(left.grabber->HoldingItem(), keeps) << int(behaviour);
        if (keeps) {
            left.moveTo({0.06f, 1, 0.4f}, 0.4);
            world.run(0.3);
            // Follows the remaining hand at full length, 0.4 m, so the hand that left has no more
            // influence.
            EXPECT_NEAR(cup.object().position().z, 0.4f, 0.02f) << int(behaviour);
        }
        left.release();
        // Transfer reports the change as a release and a new grab, followed by the final release.
        // None says nothing until the last hand lets go. Drop reports one release per hand.
        EventList expected = behaviour == TwoHandedDropMechanic::Transfer ? EventList{"release", "grab left", "release"}
                             : behaviour == TwoHandedDropMechanic::None   ? EventList{"release"}
                                                                          : EventList{"release", "release"};
        EXPECT_EQ(events(cup), expected) << int(behaviour);
        cup.object().destroyNow();
        left.target.setPosition({-1, 1, 0});
        world.frames(2);
    }
}

// The left hand's tool, such as tweezers, holds the item together with the right hand.
TEST_F(Grab, ItemFollowsTheHandAfterAToolHasReleasedIt) {
    left.grabber->IsProp = true;
    left.target.setPosition({0.5f, 1, 0});
    // Tool and hand grab in both orders, since the first of them is the primary holder and the
    // second joins it.
    for (bool toolFirst : {false, true}) {
        SCOPED_TRACE(toolFirst);
        Grabbable& tray = addItem();
        tray.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
        tray.TwoHandedDropBehavior = TwoHandedDropMechanic::None;
        world.frames(3);
        left.squeeze(0.7f), right.squeeze(0.7f); // neither grabs nor releases
        for (TestHand* hand : {toolFirst ? &left : &right, toolFirst ? &right : &left}) {
            hand->grabber->GrabGrabbable(&tray, false, nullptr);
            world.run(0.2);
        }
        left.grabber->TryRelease();
        ASSERT_EQ(right.grabber->HeldGrabbable, &tray);
        // Measured after the tool has let go, so the check doesn't depend on where the two holders
        // had the item.
        Vector3 before = tray.object().position();
        right.moveTo({0, 1.5f, 0}, 0.5);
        world.run(0.3);
        // The hand rises from 1 m to 1.5 m, and the item must rise by the same 0.5 m; a tool that
        // still counted would hold it back.
        EXPECT_NEAR(tray.object().position().y, before.y + 0.5f, 0.02f);
        tray.object().destroyNow();
        right.target.setPosition({0, 1, 0});
        world.frames(2);
    }
}

// A script's listener takes the item from the tool that releases it.
TEST_F(Grab, ItemsAreHeldAsUsualWhenAReleasingToolPassesThemOn) {
    left.grabber->IsProp = true;
    Grabbable& pill = addItem();
    world.frames(2);
    // The right hand is ready to keep the item but doesn't take it by itself, so the grab in the
    // listener is the one that is tested.
    right.squeeze(0.7f);
    left.grabber->GrabGrabbable(&pill, false, nullptr);
    // The grab happens while the tool is still busy with its release. What remains of the release
    // must not undo the set-up of the new grab.
    left.grabber->onReleaseEvent.add([&](Grabbable*) { right.grabber->GrabGrabbable(&pill, false, nullptr); });
    left.grabber->TryRelease();
    ASSERT_EQ(right.grabber->HeldGrabbable, &pill);
    EXPECT_FALSE(pill.object().get<Body>()->isKinematic()) << "the item would pass through walls";
}

TEST_F(Grab, ListenersMayDropDestroyOrRegrabTheItem) {
    for (int action = 0; action < 5; ++action) {
        Grabbable& cup = addItem();
        // Turns false when the item is destroyed. The checks below ask it first, because cup
        // refers to nothing after action 1.
        Ref<Grabbable> alive(cup);
        auto act = [&, action](Grabber* by) {
            if (action == 0) cup.DropItem(by);
            else if (action == 1) cup.object().destroyNow();
            else if (action == 2) cup.ReGrab();
            else if (action == 3) left.grabber->GrabGrabbable(&cup, false, nullptr);
            else by->TryRelease();
        };
        int calls = 0;
        cup.OnGrabEvent.add([&](Grabber* by) {
            // Acts on the first grab and ignores later ones. ReGrab raises the event again, which
            // would otherwise never end.
            if (!calls++) act(by);
        });
        world.frames(5);
        right.squeeze(1);
        world.frames(4);
        // Low enough to take nothing new, high enough to keep an item that is still held.
        right.squeeze(0.7f);
        world.frames(2);
        int hands = right.grabber->HoldingItem() + left.grabber->HoldingItem();
        // One hand holds the item if it is alive and says that it is held, otherwise none does.
        // The check allows either outcome, but not a disagreement.
        EXPECT_EQ(hands, alive && alive->BeingHeld ? 1 : 0) << action;
        right.release();
        left.release();
        EXPECT_FALSE(right.grabber->HoldingItem() || left.grabber->HoldingItem()) << action;
        EXPECT_FALSE(alive && alive->BeingHeld) << action;
        // Actions that left the item alive need this, or the next round would find two cups.
        if (alive) alive->object().destroyNow();
        world.frames(2);
    }
    EXPECT_TRUE(world.lines.empty() || world.logged("exception") == 0);
}

// A listener grabs or drops the item during the hand-over. Afterwards, hands and item still agree on who holds it, and
// it can be put down.
TEST_F(Grab, HandsAndItemAgreeWhenAListenerInterferesWithAHandOver) {
    // Four behaviours, two kinds of physics, six events and five actions make 240 rounds.
    struct {
        OtherGrabBehavior second;
        TwoHandedDropMechanic drop;
    } behaviours[] = {{OtherGrabBehavior::SwapHands, TwoHandedDropMechanic::Drop},
                      {OtherGrabBehavior::DualGrab, TwoHandedDropMechanic::Drop},
                      {OtherGrabBehavior::DualGrab, TwoHandedDropMechanic::Transfer},
                      {OtherGrabBehavior::DualGrab, TwoHandedDropMechanic::None}};
    left.target.setPosition({0.06f, 1, 0});
    for (TestHand* hand : {&right, &left}) hand->squeeze(0.7f);
    for (auto& behaviour : behaviours)
        for (GrabPhysics kind : {GrabPhysics::Velocity, GrabPhysics::Kinematic})
            for (int moment = 0; moment < 6; ++moment)
                for (int action = 0; action < 5; ++action) {
                    SCOPED_TRACE(format("second grab {0}, drop {1}, physics {2}, event {3}, action {4}",
                                        int(behaviour.second), int(behaviour.drop), int(kind), moment, action));
                    Grabbable& cup = addItem();
                    cup.SecondaryGrabBehavior = behaviour.second;
                    cup.TwoHandedDropBehavior = behaviour.drop;
                    cup.GrabPhysics = kind;
                    // True means disarmed. The first grab passes undisturbed, and the flag is
                    // cleared right before the second one.
                    bool hasActed = true;
                    auto act = [&] {
                        // Sets the flag before it acts, so an event that is raised by the action
                        // itself doesn't lead to another action.
                        if (!std::exchange(hasActed, true)) {
                            if (action == 0) right.grabber->GrabGrabbable(&cup, false, nullptr);
                            else if (action == 1) left.grabber->GrabGrabbable(&cup, false, nullptr);
                            else if (action == 2) cup.DropItem(cup.GetPrimaryGrabber());
                            else if (action == 3) cup.ReGrab();
                            else left.grabber->TryRelease();
                        }
                    };
                    // Takes a pointer of any type, since items pass a Grabber to their listeners
                    // and hands a Grabbable.
                    auto byHand = [&](auto*) { act(); };
                    // Kept for the listeners on the hands, which outlive the round; those on the
                    // item go with it.
                    ListenerKey keys[2]{};
                    if (moment == 0) cup.OnReleaseEvent.add(act);
                    else if (moment == 1) cup.OnGrabReleaseEvent.add(byHand);
                    else if (moment == 2) cup.OnGrabBeforeEvent.add(byHand);
                    else if (moment == 3) cup.OnGrabEvent.add(byHand);
                    else if (moment == 4) keys[0] = right.grabber->onReleaseEvent.add(byHand);
                    else keys[1] = left.grabber->onGrabEvent.add(byHand);
                    auto expectAgreement = [&](const char* after) {
                        auto& holders = cup.HeldByGrabbers();
                        // A hand must name the item exactly if the item lists the hand, and
                        // BeingHeld must agree with the list.
                        for (TestHand* hand : {&right, &left})
                            EXPECT_EQ(hand->grabber->HeldGrabbable == &cup,
                                      std::find(holders.begin(), holders.end(), hand->grabber) != holders.end())
                                << after << (hand == &right ? ", right" : ", left");
                        EXPECT_EQ(cup.BeingHeld, !holders.empty()) << after;
                    };
                    world.frames(2);
                    right.grabber->GrabGrabbable(&cup, false, nullptr);
                    hasActed = false;
                    left.grabber->GrabGrabbable(&cup, false, nullptr);
                    expectAgreement("the second hand grabbed");
                    right.grabber->TryRelease();
                    expectAgreement("the first hand let go");
                    if (cup.BeingHeld) { // the item follows its holder
                        // Depending on the action, either hand may be the holder, so the test asks
                        // the item instead of assuming one.
                        TestHand& holder = cup.GetPrimaryGrabber() == right.grabber ? right : left;
                        Vector3 before = holder.target.position();
                        holder.moveTo(before + Vector3(0, 0.2f, 0), 0.2);
                        world.run(0.3);
                        // From 1 m, one holder lifts the item to 1.2 m. With two holders of which
                        // one moves, it gets to about 1.1 m, just above the limit.
                        EXPECT_GT(cup.object().position().y, 1.09f); // with both hands, it moves half as far
                        holder.moveTo(before, 0.2);
                    }
                    // Disarms the listener, should its event not have come yet, so that it can't
                    // grab the item again while it is put down.
                    hasActed = true;
                    left.grabber->TryRelease();
                    right.grabber->TryRelease();
                    expectAgreement("both hands let go");
                    // Besides being free, the item must have lost what a grab may have set: a hand
                    // as its parent or a kinematic body.
                    EXPECT_FALSE(cup.BeingHeld || cup.object().parent() || cup.object().get<Body>()->isKinematic());
                    right.grabber->onReleaseEvent.removeKey(keys[0]);
                    left.grabber->onGrabEvent.removeKey(keys[1]);
                    cup.object().destroyNow();
                    // Stops at the first combination that fails, which the trace above names.
                    if (HasFailure()) return;
                }
}

TEST_F(Grab, RemotelyGrabbedItemsFlyToTheHandAndFallWhenLetGo) {
    Grabbable& cup = addItem({0, 1, 2});
    cup.RemoteGrabbable = true;
    for (auto movement : {RemoteGrabMovement::Velocity, RemoteGrabMovement::Linear}) {
        cup.RemoteGrabMechanic = movement;
        world.frames(2);
        right.squeeze(1);
        right.grabber->RemoteGrabGrabbable(&cup);
        // The item comes from z = 2 to the hand at z = 0, so a negative z lies beyond the hand.
        // The smallest one tells how far it overshot.
        float farthest = 0;
        auto isThere = [&] {
            // Runs whenever runUntil asks for the condition, so the path is recorded along the
            // way.
            farthest = std::min(farthest, cup.object().position().z);
            return cup.BeingHeld;
        };
        EXPECT_TRUE(world.runUntil(isThere, 4)) << int(movement);
        EXPECT_GT(farthest, -0.05f) << int(movement) << ": the item flies past the hand";
        right.release();
        cup.object().setPosition({0, 1, 2});
    }
    world.frames(2);
    right.squeeze(1);
    right.grabber->RemoteGrabGrabbable(&cup);
    world.frames(2);
    // The hand opens while the item is on its way, which must end the flight and give the body
    // back to the physics.
    right.release();
    EXPECT_FALSE(cup.RemoteGrabbing());
    EXPECT_FALSE(cup.object().get<Body>()->isKinematic());
    // Starts the flight at the item, without telling the hand, and ends it through the setter;
    // this way must restore the body too.
    cup.GrabRemoteItem(*right.grabber);
    world.frames(2);
    cup.setRemoteGrabbing(false); // as a script may do
    EXPECT_FALSE(cup.object().get<Body>()->isKinematic());

    Grabbable& glued = world.item("Glued", right.target.position());
    // The hand can't get rid of this item, so the one that arrives finds no place.
    glued.CanBeDropped = false;
    right.grabber->GrabGrabbable(&glued, false, nullptr);
    cup.object().setPosition({0, 1, 0.5f});
    right.grabber->RemoteGrabGrabbable(&cup);
    world.run(1);
    EXPECT_EQ(right.grabber->HeldGrabbable, &glued);
    EXPECT_FALSE(cup.RemoteGrabbing() || cup.object().get<Body>()->isKinematic())
        << "the item hovers at a hand that already holds another one";
    // Start and target have the same height. To be back there after 1 s under 9.81 m/s², the item
    // must start upwards with half of that, 4.905 m/s.
    EXPECT_NEAR(cup.GetVelocityToHitTargetByTime({0, 0, 0}, {0, 0, 2}, {0, -9.81f, 0}, 1).y, 4.905f, 1e-3f);
}

TEST_F(Grab, RemotelyGrabbedItemsThatAreStuckFallAfterAWhile) {
    Grabbable& cup = world.item("Cup", {0, 1, 2});
    Body& body = *cup.object().get<Body>();
    // The item can't move, so it never reaches the hand however long it is pulled.
    body.setConstraints(Freeze::All);
    cup.RemoteGrabbable = true;
    cup.RemoteGrabMechanic = RemoteGrabMovement::Velocity;
    world.frames(2);
    right.squeeze(0.7f);
    right.grabber->RemoteGrabGrabbable(&cup);
    // At 4.5 s the hand is still trying; a second later, at 5.5 s, it must have given up.
    world.run(4.5);
    EXPECT_TRUE(right.grabber->RemoteGrabbingItem());
    world.run(1);
    EXPECT_FALSE(right.grabber->RemoteGrabbingItem()) << "the hand could take nothing else";
    body.setConstraints(Freeze::None);
    // The item has normal gravity here, so with its constraints removed it falls from 1 m well
    // within a second.
    world.run(1);
    EXPECT_LT(cup.object().position().y, 0.2f);
}

TEST_F(Grab, RemotelyGrabbedItemsFlyOnWhenTheOtherHandGivesUp) {
    Grabbable& cup = addItem({0, 1, 2});
    cup.RemoteGrabbable = true;
    world.frames(2);
    left.squeeze(1), right.squeeze(1);
    // The left hand pulls first, then the right one takes over in mid-flight. The left hand's
    // release must not stop a flight that is no longer its own.
    left.grabber->RemoteGrabGrabbable(&cup);
    world.frames(2);
    right.grabber->RemoteGrabGrabbable(&cup);
    world.frames(2);
    left.release();
    EXPECT_TRUE(world.runUntil([&] { return right.grabber->HeldGrabbable == &cup; }, 3));
}

TEST_F(Grab, TeleportedHandReturnsWhenTheItemIsTakenOrDropped) {
    Grabbable& clip = addItem({0, 1, 1.5f});
    // With teleporting enabled, the hand jumps to the item instead of the item flying to the hand.
    clip.RemoteGrabbable = clip.EnableTeleportGrab = true;
    world.frames(2);
    right.squeeze(0.7f);
    left.squeeze(0.7f);
    right.grabber->RemoteGrabGrabbable(&clip);
    world.frames(2);
    ASSERT_EQ(right.grabber->HeldGrabbable, &clip);
    // The controller itself is still at z = 0.
    EXPECT_NEAR(right.grabber->object().position().z, 1.5f, 0.01f);
    left.grabber->GrabGrabbable(&clip, false, nullptr);
    world.frames(2);
    // Compared exactly: the hand is put back on its controller, not moved towards it.
    EXPECT_EQ(right.grabber->object().position(), right.target.position());

    left.grabber->TryRelease();
    Vector3 place = clip.object().position();
    right.grabber->TeleportGrab(&clip, nullptr);
    world.frames(2);
    // The hand jumps back by about 1.5 m. Within a frame of 0.02 s, this would count as 75 metres
    // a second if it entered the speed of the throw.
    right.grabber->TryRelease();
    world.run(0.5);
    EXPECT_LT(distance(clip.object().position(), place), 0.1f) << "the hand's jump has thrown the item";

    clip.SecondaryGrabBehavior = OtherGrabBehavior::SwapHands;
    // Puts the controller 0.3 m above the item, so a jump to the item would be noticed.
    left.target.setPosition(clip.object().position() + Vector3(0, 0.3f, 0));
    world.frames(2);
    left.grabber->GrabGrabbable(&clip, false, nullptr);
    left.grabber->TeleportGrab(&clip, nullptr);
    EXPECT_EQ(left.grabber->object().position(), left.target.position()) << "the hand already holds the item";
}

TEST_F(Grab, FlyingItemsPassThroughTheirNeighbours) {
    enum { Arrives, LetGo, HandHidden, GrabbableRemoved };
    // HandHidden comes last because the hand stays hidden after it and could not grab in a further
    // round.
    for (int end : {Arrives, LetGo, GrabbableRemoved, HandHidden}) {
        SCOPED_TRACE(end);
        Grabbable& cup = addItem({0, 1, 2});
        // Reaches the body after the Grabbable has been removed in one of the rounds, when cup
        // can't be used any more.
        Ref<Body> body = cup.object().get<Body>();
        // Lies in the way: it extends from z = 1.87 to 1.93, and the item starts at 1.97 on its
        // way to z = 0.
        SceneObject& neighbour = world.box("Neighbour", {0, 1, 1.9f}, Vector3(0.06f), 0.1f);
        neighbour.get<Body>()->setUsesGravity(false);
        world.frames(2);
        right.squeeze(1);
        right.grabber->RemoteGrabGrabbable(&cup);
        world.frames(4);
        EXPECT_TRUE(isPassing(*body));
        if (end == Arrives) world.runUntil([&] { return cup.BeingHeld; }, 4);
        if (end == LetGo) right.release();
        if (end == HandHidden) right.grabber->object().setActive(false);
        // Removes the component and leaves the object with its body, which must still collide
        // again afterwards.
        if (end == GrabbableRemoved) SceneObject::destroyNow(cup);
        world.frames(2);
        EXPECT_FALSE(isPassing(*body)) << "the item would fall through the floor";
        // A neighbour that had been hit would have been pushed away, as it weighs 0.1 and is free
        // to move.
        EXPECT_LT(distance(neighbour.position(), {0, 1, 1.9f}), 1e-3f);
        right.release();
        world.frames(2);
        neighbour.destroyNow();
        body->object().destroyNow();
    }
}

TEST_F(Grab, GrabPointsAreChosenByDistanceAndAngle) {
    Grabbable& cup = addItem();
    struct {
        float distance, angle, allowed;
        bool rightHand;
    } points[] = {{0.1f, 0, 360, true},
                  {0.05f, 80, 45, true},
                  {0.05f, 30, 45, false},
                  {0.08f, 10, 45, true},
                  {0.02f, 100, 360, true}};
    std::vector<SceneObject*> made;
    for (auto& p : points) {
        SceneObject& place = world.create("Point", &cup.object());
        // Placed relative to the hand, so distance and angle are those that the item sees when it
        // compares the points with the hand.
        place.setPose(right.grabber->object().position() + Vector3(0, p.distance, 0), euler(0, p.angle, 0));
        auto& point = place.add<GrabPoint>();
        point.MaxDegreeDifferenceAllowed = p.allowed;
        point.RightHandIsValid = p.rightHand;
        made.push_back(&place);
    }
    auto chosen = [&](size_t count) {
        // Offers the first count points. The result is the index of the chosen one, or -1 if there
        // is none.
        cup.GrabPoints.assign(made.begin(), made.begin() + ptrdiff_t(count));
        SceneObject* point = cup.GetClosestGrabPoint(right.grabber);
        return point ? std::find(made.begin(), made.end(), point) - made.begin() : -1;
    };
    // Point 1 is nearer than point 0, but 80 degrees exceed its 45, and point 2 isn't for the
    // right hand. Point 3 is nearer by 0.02 m, but its 10 degrees count against it. Point 4 is
    // nearer by 0.08 m, which outweighs even 100 degrees.
    const ptrdiff_t expected[] = {-1, 0, 0, 0, 0, 4};
    for (size_t count = 0; count <= 5; ++count) EXPECT_EQ(chosen(count), expected[count]) << count;
    // Point 2 is not valid for this hand, yet a caller who names it gets it. From the second turn
    // on, the hand already holds the item, and the point must change nevertheless.
    for (size_t i : {2, 3, 2}) { // a script chooses the point, also of an item that the hand already holds
        auto* point = made[i]->get<GrabPoint>();
        right.grabber->GrabGrabbable(&cup, false, point);
        EXPECT_EQ(cup.ActiveGrabPoint, point);
    }
}

TEST_F(Grab, ZoneTakesDroppedItemsAndGivesThemBack) {
    SceneObject& stand = world.create("Stand");
    stand.setPosition({0.3f, 1, 0});
    auto& reach = stand.add<SphereCollider>();
    reach.setTrigger(true);
    reach.setRadius(0.15f);
    stand.add<GrabbablesInTrigger>();
    SnapZone& zone = stand.add<SnapZone>();
    Grabbable& cup = addItem();
    cup.object().add<PropItem>().SnapZoneItemGrabbable = true;
    auto& offset = cup.object().add<SnapZoneOffset>();
    // The entry bears the name of the stand. It lifts the item by 0.02 m, so it comes to rest at y
    // = 1.02 instead of 1.
    offset.SnapZoneOffsets = {{"Stand", {0, 0.02f, 0}, {0, 90, 0}}};
    int refusals = 0;
    bool accepts = false;
    zone.CheckCanSnap = [&](Grabbable*) {
        ++refusals;
        return accepts;
    };
    world.frames(5);
    // The same drop happens twice, first refused by the zone, then accepted.
    for (accepts = false;; accepts = true) {
        right.grab();
        // The item is 0.03 m to the right of the hand, so this brings it to the centre of the zone
        // at x = 0.3.
        right.moveTo({0.27f, 1, 0}, 0.3);
        world.run(0.15);
        right.release();
        world.run(0.3);
        EXPECT_EQ(zone.HeldItem == &cup, accepts);
        if (accepts) break;
        EXPECT_EQ(refusals, 1) << "CheckCanSnap is called once per drop";
    }
    EXPECT_LT(distance(cup.object().position(), {0.3f, 1.02f, 0}), 1e-4f);
    EXPECT_FALSE(cup.object().get<BoxCollider>()->isEnabled());

    // Hands the item over first; the grip below then keeps it, without being strong enough to have
    // taken it.
    zone.GrabEquipped(right.grabber);
    right.squeeze(0.7f);
    EXPECT_TRUE(cup.BeingHeld);
    right.moveTo({0, 1.2f, 0.5f}, 0.5);
    world.run(0.2);
    EXPECT_FALSE(zone.HeldItem);
    EXPECT_LT(distance(cup.object().position(), right.target.position()), 0.15f);
    EventList all = events(cup);
    // One snap and one unsnap in the whole test, although the item was also dropped in the zone
    // when that refused it.
    EXPECT_EQ(std::count(all.begin(), all.end(), "snap in"), 1);
    EXPECT_EQ(std::count(all.begin(), all.end(), "snap out"), 1);
}

TEST_F(Grab, HandTakesAnItemStraightOutOfItsZone) {
    // Either the item itself can be grabbed there, or the zone, which then gives the hand its item.
    for (bool throughZone : {false, true}) {
        SceneObject& stand = world.create("Stand");
        stand.setPosition({0.3f, 1, 0});
        auto& reach = stand.add<SphereCollider>();
        reach.setTrigger(true);
        reach.setRadius(0.1f);
        stand.add<GrabbablesInTrigger>();
        SnapZone& zone = stand.add<SnapZone>();
        // An item of this zone can't be left elsewhere: when the hand opens far away, the item
        // goes back.
        zone.CanDropItem = false;
        if (throughZone) {
            // The hand grabs the stand, whose event passes the zone's item to the same hand while
            // the grab of the stand is still going on.
            stand.add<GrabbableRelayEvents>().onGrab.add([&](Grabber* by) { zone.GrabEquipped(by); });
            // Keeps the stand from being carried off; its position is checked below.
            stand.add<Grabbable>().GrabPhysics = GrabPhysics::None;
        }
        Grabbable& cup = addItem({1, 1, 0});
        cup.object().add<PropItem>().SnapZoneItemGrabbable = !throughZone;
        auto& handle = cup.object().add<SphereCollider>();
        handle.setTrigger(true);
        handle.setRadius(0.05f);
        world.frames(3);
        zone.GrabGrabbable(&cup, true);
        world.run(0.2);
        right.moveTo({0.3f, 1.05f, 0}, 0.3);
        right.grab();
        world.frames(3);
        // Carries the item about 0.65 m away from the stand, far beyond the zone's radius of 0.1
        // m, so the return below isn't an ordinary drop into the zone.
        right.moveTo({0, 1.3f, 0.5f}, 0.4);
        world.run(0.2);
        EXPECT_EQ(right.grabber->HeldGrabbable, &cup) << throughZone;
        EXPECT_LT(distance(cup.object().position(), right.target.position()), 0.1f) << throughZone;
        EXPECT_FALSE(zone.HeldItem) << throughZone;
        EXPECT_LT(distance(stand.position(), {0.3f, 1, 0}), 1e-4f) << throughZone;
        right.release();
        world.run(0.2);
        EXPECT_EQ(zone.HeldItem, &cup) << throughZone << ": the item returns to its zone";
        EXPECT_LT(distance(cup.object().position(), stand.position()), 1e-4f) << throughZone;
        stand.destroyNow();
        world.frames(2);
    }
}

TEST_F(Grab, RopeLimitsHowFarItsEndCanBePulled) {
    Grabbable &cup = addItem(), &plug = world.item("Plug", {1, 1, 0}, Vector3(0.05f));
    // The plug is the fixed end of the rope and can't be pulled along.
    plug.object().get<Body>()->setKinematic(true);
    plug.TurnToForceMovePoint();
    cup.LinkToRope(plug.object().get<Body>(), 2);
    cup.TurnToRopeMainPoint();
    world.frames(3);
    right.grab();
    cup.object().get<Body>()->setVelocity({0, 0, 0.5f}); // as after a collision
    // The hand goes more than 4 m from the plug, but a rope of 2 m lets the item follow to 90 %,
    // which is 1.8 m.
    right.moveTo({0, 1, 4}, 1);
    world.run(0.3);
    EXPECT_NEAR(distance(cup.object().position(), plug.object().position()), 1.8f, 0.06f)
        << "90 % of the rope's length";
    // This place is 1.12 m from the plug, so the rope is slack and the item must come back to the
    // hand.
    right.moveTo({0, 1, 0.5f}, 1);
    world.run(0.3);
    EXPECT_LT(distance(cup.object().position(), right.target.position()), 0.05f);
}

TEST_F(Grab, AttachedItemFollowsItsBone) {
    SceneObject& bone = world.create("Bip001 L Hand");
    bone.setPosition({1, 1, 0});
    bone.add<Grabbable>();
    Grabbable& clip = addItem({1.02f, 1, 0});
    world.frames(3);
    FixJoint* joint =
        clip.AttachToGrabbable(bone.get<Grabbable>(), ControllerHand::Right, 1, true, nullptr, PunctureType::Npc);
    ASSERT_TRUE(joint);
    for (int i = 0; i < 60; ++i) {
        bone.setPose({1 + i * 0.01f, 1, 0}, euler(0, float(i), 0));
        world.frames(1);
        // The item started 0.02 m beside the bone along x. It must keep this place in the space of
        // the bone, also while that turns.
        EXPECT_LT(distance(clip.object().position(), bone.toWorld({0.02f, 0, 0})), 1e-4f);
    }
    int broke = 0, pulled = 0;
    // The listener detaches the item again while it is being detached. Both counters must still
    // end at 1.
    joint->OnBreakEvent.add([&] {
        ++broke;
        clip.DetachFromGrabbable(true); // as the tools do
    });
    clip.OnPullOffEvent.add([&](Grabbable*) { ++pulled; });
    clip.DetachFromGrabbable(true);
    EXPECT_EQ(broke, 1);
    EXPECT_EQ(pulled, 1);
    EXPECT_FALSE(clip.attachToGrabbable);
    EXPECT_TRUE(bone.get<Grabbable>()->attachedGrabbables.empty());

    // Attaches the clip to the bone and then, without detaching it, to another item. The joint of
    // the first attachment must let go.
    clip.AttachToGrabbable(bone.get<Grabbable>(), ControllerHand::Right, 1, true, nullptr, PunctureType::Npc);
    clip.AttachToGrabbable(&addItem({3, 1, 0}), ControllerHand::Right, 1, false, nullptr, PunctureType::Npc);
    Vector3 place = clip.object().position();
    // Moves the bone alone. A joint that still followed it would take the clip along.
    bone.move({0, 1, 0}, true);
    world.frames(2);
    EXPECT_EQ(clip.object().position(), place) << "the clip is attached to another item by now";
}

TEST_F(Grab, DraggedItemRegainsItsGrabSettingsAfterItsLimbWasDestroyed) {
    Grabbable &cuff = addItem(), &arm = addItem({0.3f, 1, 0});
    cuff.RemoteGrabbable = true;
    world.frames(3);
    // Attached first and grabbed afterwards, which makes the hand drag the item instead of simply
    // holding it.
    cuff.AttachToGrabbable(&arm, ControllerHand::None, 0.5f, false, nullptr, PunctureType::None);
    world.frames(3);
    right.grab();
    ASSERT_TRUE(cuff.IsBeingDragged());
    // The item loses what it was attached to while the hand still drags it, so nobody calls
    // DetachFromGrabbable.
    arm.object().destroy(); // as when its patient leaves
    world.frames(3);
    EXPECT_TRUE(cuff.BeingHeld);
    right.release();
    // Both settings must be as before the attachment: the physics from the start and the remote
    // grab that was enabled above.
    EXPECT_EQ(cuff.GrabPhysics, GrabPhysics::Velocity);
    EXPECT_TRUE(cuff.RemoteGrabbable);
}

TEST_F(Grab, PullOffListenersMayAttachTheItemElsewhere) {
    Ref<Grabbable> places[2];
    for (int i : {0, 1}) places[i] = world.box(i ? "Ear" : "Finger", {1 + i, 1, 0}, Vector3(0.05f)).add<Grabbable>();
    for (bool byHook : {false, true})
        for (int next : {0, 1}) {
            Grabbable& clip = addItem({1.05f, 1, 0});
            world.frames(2);
            ASSERT_TRUE(clip.AttachToGrabbable(places[0], ControllerHand::Right, 1, true, nullptr, PunctureType::Npc));
            auto putOn = [&](Grabbable*) {
                // Runs in the middle of DetachFromGrabbable, whose remaining steps must not take
                // apart the new attachment.
                clip.AttachToGrabbable(places[next], ControllerHand::Right, 1, true, nullptr, PunctureType::Npc);
            };
            if (byHook) clip.object().get<Witness>()->pulledOff = putOn;
            else clip.OnPullOffEvent.add(putOn);
            clip.DetachFromGrabbable(true);
            EXPECT_EQ(clip.attachToGrabbable, places[next]) << byHook << next;
            EXPECT_TRUE(clip.bHasFixJoint());
            // One entry: neither a duplicate from the same place nor one left by the clip of an
            // earlier round.
            EXPECT_EQ(places[next]->attachedGrabbables.size(), 1u);
            Vector3 before = clip.object().position();
            places[next]->object().move({0, 0.5f, 0}, true);
            world.frames(2);
            // The joint works at the new place, too: the clip rises with it.
            EXPECT_NEAR(clip.object().position().y, before.y + 0.5f, 0.001f);
            clip.object().destroyNow();
            world.frames(1);
        }
}

TEST_F(Grab, DetachedItemCollidesAgainIfTheCallerAsksForIt) {
    Grabbable &clip = addItem({1, 1, 0}), &finger = addItem({1.2f, 1, 0});
    auto &own = *clip.object().get<Collider>(), &other = *finger.object().get<Collider>();
    // The second round leaves the two colliders ignoring each other. The third attaches the item
    // in that state, and they must collide again after it.
    for (bool resumes : {true, false, true}) {
        clip.AttachToGrabbable(&finger, ControllerHand::None, 1, false, nullptr, PunctureType::None);
        EXPECT_TRUE(own.ignores(other));
        clip.DetachFromGrabbable(resumes);
        EXPECT_NE(own.ignores(other), resumes);
    }
}

// An item in a clamp follows it, and falls once it is released.
TEST_F(Grab, ClampHoldsItsItemUntilItOpens) {
    SceneObject& tweezers = world.box("Tweezers", {0, 1, 0}, {0.02f, 0.02f, 0.1f}, 0.1f);
    tweezers.add<Grabbable>();
    SceneObject& point = world.create("ClampPoint", &tweezers);
    // The clamp sits 0.08 m in front of the centre of the tweezers, where the pill lies as well.
    point.setLocalPosition({0, 0, 0.08f});
    // The clamp is a Grabber on a part of an item that a hand holds, so the pill follows the hand
    // through the tweezers.
    Grabber& clamp = point.add<Grabber>();
    clamp.IsProp = true;
    clamp.CanDropRelease = false;
    Grabbable& pill = world.item("Pill", {0, 1, 0.08f}, Vector3(0.01f), 0.01f);
    world.frames(1);
    right.grabber->GrabGrabbable(tweezers.get<Grabbable>(), false, nullptr);
    // The right hand already holds the tweezers; the grip just keeps them.
    right.squeeze(0.7f);
    clamp.GrabGrabbable(&pill, false, nullptr);
    world.run(0.3);
    right.moveTo({0, 1.5f, 0.3f}, 0.4);
    // Turns the hand as well, which swings the tip around. The pill must be at the tip and not
    // merely at the same distance from the hand.
    right.target.setRotation(euler(0, 90, 0));
    world.run(1);
    EXPECT_LT(distance(pill.object().position(), point.position()), 0.003f);

    // The item still follows after a script detaches it from another item or changes its GrabMechanic.
    pill.AttachToGrabbable(&addItem({3, 1, 0}), ControllerHand::None, 1, false, nullptr, PunctureType::None);
    // Detaching must not take the pill from the clamp, which has held it the whole time.
    pill.DetachFromGrabbable(true);
    world.frames(2);
    pill.GrabMechanic = GrabType::Snap;
    world.frames(2);
    right.moveTo({0, 1, 0}, 0.4);
    world.run(1);
    EXPECT_LT(distance(pill.object().position(), point.position()), 0.003f);
    pill.DropItem(&clamp);
    world.run(1);
    EXPECT_LT(pill.object().position().y, 0.1f);

    pill.object().setPosition({2, 1, 0});
    // The pill is attached to the tweezers themselves, no longer held by their clamp. Detaching it
    // must leave nothing that carries it.
    pill.AttachToGrabbable(tweezers.get<Grabbable>(), ControllerHand::Right, 1, false, nullptr, PunctureType::None);
    world.frames(2);
    pill.DetachFromGrabbable(true);
    world.run(1);
    EXPECT_LT(pill.object().position().y, 0.1f);
}

TEST_F(Grab, ClampKeepsItsItemWhileBothAreHidden) {
    SceneObject& tweezers = world.create("Tweezers");
    tweezers.setPosition({0, 1, 0.5f});
    Grabber& clamp = world.create("ClampPoint", &tweezers).add<Grabber>();
    clamp.IsProp = true;
    clamp.CanDropRelease = false;
    Grabbable& pill = world.item("Pill", {0, 1, 0.5f}, Vector3(0.01f), 0.01f);
    world.frames(2);
    clamp.GrabGrabbable(&pill, false, nullptr);
    world.frames(2);
    // Hides the clamp along with its parent. That must not count as letting go, so the clamp still
    // has its pill after both are shown again.
    tweezers.setActive(false);
    world.frames(2);
    tweezers.setActive(true);
    world.frames(2);
    EXPECT_EQ(clamp.HeldGrabbable, &pill);
}

TEST_F(Grab, LimbIsTouchedWhileAnyFingerTouchesIt) {
    SceneObject& limb = world.box("Limb", {3, 1, 0}, Vector3(0.2f), 1);
    // Frozen, so that the touches can't push the limb away and end by themselves.
    limb.get<Body>()->setConstraints(Freeze::All);
    limb.add<Grabbable>();
    auto& touched = limb.add<LimbGrabbableCondition>();
    SceneObject& other = world.create("leftphysichand");
    other.setTag("Hand");
    // The limb's lower side is at y = 0.9. A sphere of 0.015 m at 0.89 m reaches up to 0.905 and
    // so touches it.
    other.setPosition({3, 0.89f, 0});
    other.add<Body>().setKinematic(true);
    other.add<SphereCollider>().setRadius(0.015f);
    SceneObject& hand = world.create("rightphysichand");
    hand.setTag("Hand");
    hand.setPosition({3, 1.2f, 0});
    hand.add<Body>().setKinematic(true);
    SceneObject* fingers[2];
    for (int i : {0, 1}) {
        fingers[i] = &world.create("Finger", &hand);
        // The fingers are at y = 1.09 and reach down to 1.075, into the limb, whose upper side is
        // at 1.1. Both belong to one hand.
        fingers[i]->setLocalPosition({0.05f * float(i), -0.11f, 0});
        fingers[i]->add<SphereCollider>().setRadius(0.015f);
    }
    world.run(0.2);
    ASSERT_TRUE(touched.canRightGrabbed);
    EXPECT_GT(touched.RightHitPointNormal.y, 0.9f) << "points out of the skin, to the hand above the limb";
    // One finger leaves while the other one stays, so the hand still touches the limb. A flag that
    // was cleared at the first exit would be wrong here.
    fingers[0]->get<SphereCollider>()->setEnabled(false);
    world.frames(3);
    EXPECT_TRUE(touched.canRightGrabbed && touched.canBeGrabbed);
    fingers[1]->get<SphereCollider>()->setEnabled(false);
    world.frames(3);
    EXPECT_FALSE(touched.canRightGrabbed);
    // canBeGrabbed covers both hands, so it outlasts the right one.
    EXPECT_TRUE(touched.canLeftGrabbed && touched.canBeGrabbed) << "the other hand still touches the limb";
    other.get<SphereCollider>()->setEnabled(false);
    world.frames(3);
    EXPECT_FALSE(touched.canLeftGrabbed || touched.canBeGrabbed);
}

TEST_F(Grab, ScriptsCanGrabDropAndListen) {
    Grabbable& cup = addItem();
    Vm vm;
    vm.setGlobal("cup", Value(cup));
    vm.setGlobal("hand", Value(right.grabber));
    world.frames(5);
    // Calls with and without the optional arguments must work. The three grabs raise three events
    // and the two drops two, as the item is still held at the end. Pushing an item into itself
    // yields no joint, hence nil.
    EXPECT_TRUE(vm.run(R"(
        local grabs, releases = 0, 0
        cup.OnGrabEvent:add(function(by) grabs = grabs + 1 assert(by == hand) end)
        cup.OnReleaseEvent:add(function() releases = releases + 1 end)
        cup.OnGrabFinalEvent = function() end
        hand:GrabGrabbable(cup)
        assert(cup.BeingHeld and #cup.HeldByGrabbers == 1 and cup:GetPrimaryGrabber() == hand)
        assert(cup.GrabPhysics == Hestan.GrabPhysics.Velocity and Hestan.GrabPhysics.Velocity == 4)
        cup:DropItem(hand)
        hand:GrabGrabbable(cup, false)
        cup:DropItem(true, true, false)
        local reach = hand.GrabsInTrigger
        assert(reach:GetClosestGrabbable(reach.NearbyGrabbables) == cup)
        local joint
        hand:GrabGrabbable(cup)
        joint = hand:PushIntoGrabbable(cup)
        return grabs == 3 and releases == 2 and joint == nil and not cup.BAttachToGrabbable
    )")
                    .flag());
}

TEST_F(Grab, DestroyedItemsReturnTheHandModelAndDestroyedHandsDropTheirItem) {
    // The model is a child of the hand and moves to the item while that is held, so destroying the
    // item could destroy the model too.
    SceneObject& model = world.create("HandModel", &left.grabber->object());
    left.grabber->HandsGraphics = model;
    left.target.setPosition({0.06f, 1, 0});
    // Two bits: 1 lets the right hand grab first, 2 destroys the glass at once instead of later.
    // So in round 3, the left hand is second and the glass goes immediately.
    for (int how = 0; how < 4; ++how) {
        Grabbable& glass = addItem();
        glass.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
        glass.TwoHandedDropBehavior = TwoHandedDropMechanic::None;
        int released = 0;
        glass.OnReleaseEvent.add([&] { ++released; });
        world.frames(3);
        if (how & 1) right.grab(); // the left hand is the second one
        left.grab();
        ASSERT_EQ(model.parent(), &glass.object()) << how;
        how & 2 ? glass.object().destroyNow() : glass.object().destroy();
        world.frames(2);
        // The model must have gone back to its hand before the children of the glass were
        // destroyed.
        ASSERT_TRUE(model.isAlive()) << how;
        EXPECT_EQ(model.parent(), &left.grabber->object()) << how;
        // One release, also when two hands held the glass.
        EXPECT_EQ(released, 1) << how;
        left.release();
        right.release();
    }
    Grabbable& cup = world.item("Mug", {0.03f, 1, 0}, Vector3(0.06f));
    right.grab();
    ASSERT_TRUE(cup.BeingHeld);
    // The controller of the hand disappears with the item still held. The item must fall, which
    // takes about 0.45 s from a height of 1 m.
    right.target.destroyNow();
    world.run(0.6);
    EXPECT_FALSE(cup.BeingHeld);
    EXPECT_LT(cup.object().position().y, 0.1f) << "the item hangs in the air";
}

TEST_F(Grab, ItemGrabbedDuringItsReleaseIsHeldAsUsual) {
    Grabbable& cup = addItem();
    cup.SecondaryGrabBehavior = OtherGrabBehavior::SwapHands;
    // The pose of the grab point differs visibly from a reset, so the check below tells whether
    // the new grab's pose has survived.
    auto& handle = world.create("Handle", &cup.object()).add<GrabPoint>();
    handle.handPoseType = HandPoseType::AnimatorID;
    cup.GrabPoints = {handle.object()};
    left.target.setPosition({0.1f, 1, 0});
    world.frames(3);
    right.grab();
    // The left hand grabs while the right hand's release is still running.
    auto key = cup.OnReleaseEvent.add([&] { left.grabber->GrabGrabbable(&cup, false, nullptr); });
    right.release();
    EXPECT_EQ(cup.GetPrimaryGrabber(), left.grabber);
    EXPECT_EQ(cup.handPoseType, HandPoseType::AnimatorID);
    // Without this, the releases further below would hand the item to the left hand again.
    cup.OnReleaseEvent.removeKey(key);

    // The hand forgets the item, while the item still lists the hand. The next grab must cope with
    // such a holder.
    left.grabber->HeldGrabbable = nullptr; // as a script may do
    right.grab();
    EXPECT_EQ(cup.GetPrimaryGrabber(), right.grabber);
    right.moveTo({0, 1.3f, 0}, 0.3);
    world.run(0.2);
    EXPECT_NEAR(cup.object().position().y, 1.3f, 0.02f);
}

TEST_F(Grab, ZoneKeepsTheItemThatContentAssignedToIt) {
    SceneObject& stand = world.create("Stand");
    stand.setPosition({0.3f, 1, 0});
    auto& reach = stand.add<SphereCollider>();
    reach.setTrigger(true);
    reach.setRadius(0.2f);
    stand.add<GrabbablesInTrigger>();
    Grabbable& cup = addItem({0.3f, 1.05f, 0});
    // With gravity on, an item that the zone had lost would fall.
    cup.object().get<Body>()->setUsesGravity(true);
    cup.object().setParent(&stand);
    cup.BreakDistance = 0.1f;
    auto& lid = cup.object().add<SphereCollider>(); // disabled on purpose: a grab must not enable it
    lid.setEnabled(false);
    // The zone gets its item through the callback of add, as content would assign it, and not
    // through GrabGrabbable.
    auto& zone = static_cast<SnapZone&>(
        stand.add(classOf<SnapZone>(), [&](Component& c) { static_cast<SnapZone&>(c).HeldItem = cup; }));
    world.run(0.5);
    EXPECT_EQ(zone.HeldItem, &cup);
    // The item started at 1.05 m and has been drawn to the centre of the zone.
    EXPECT_NEAR(cup.object().position().y, 1, 1e-4f);

    right.target.setPosition({0.28f, 1, 0});
    world.frames(2);
    zone.GrabEquipped(right.grabber);
    right.squeeze(0.7f);
    EXPECT_FALSE(lid.isEnabled());
    // Leaves the zone first, whose radius is 0.2 m, and then comes back into it.
    right.moveTo({0.7f, 1, 0}, 0.3);
    // This is 0.13 m from the centre at x = 0.3, whereas BreakDistance is 0.1 m.
    right.moveTo({0.43f, 1, 0}, 0.3); // within the zone, but farther from its centre than BreakDistance
    world.run(0.3);
    ASSERT_TRUE(cup.BeingHeld);
    right.release();
    world.run(0.2);
    EXPECT_EQ(zone.HeldItem, &cup);
}

TEST_F(Grab, ItemsFromASceneEndWithItAfterLeavingTheirZone) {
    // The item either starts as a child of the stand, as the zone's StartingItem, or belongs to
    // the clinic and is put into the zone later.
    for (bool isBuiltIn : {true, false}) {
        SceneObject &clinic = world.create("Clinic"), &tray = world.create("Tray", &clinic),
                    &stand = world.create("Stand", &tray);
        tray.add<Body>().setKinematic(true); // movable, so items that leave the zone become children of the clinic
        stand.setPosition({0.3f, 1, 0});
        SnapZone& zone = stand.add<SnapZone>();
        Grabbable& cup = world.item("Cup", {0.3f, 1, 0}, Vector3(0.06f));
        cup.object().setParent(isBuiltIn ? &stand : &clinic);
        // Called after the parent was set, so that the item remembers the clinic or the stand.
        cup.UpdateOriginalParent();
        if (isBuiltIn) zone.StartingItem = cup;
        world.frames(3);
        if (!isBuiltIn) zone.GrabGrabbable(&cup, true);
        ASSERT_EQ(zone.HeldItem, &cup);
        zone.ReleaseAll();
        // In both cases, the item ends up below the clinic and not at the top of the world, where
        // it would outlive it.
        EXPECT_EQ(cup.object().parent(), &clinic);
        Ref<Grabbable> seen = cup;
        clinic.destroy();
        world.frames(1);
        EXPECT_FALSE(seen);
    }
}

TEST_F(Grab, ItemThatDestroysItselfOnReleaseMayBeDestroyedInTheHand) {
    Grabbable& pill = addItem();
    // Refers to the object from outside, as the callback and the checks run while or after it is
    // destroyed.
    Ref<SceneObject> seen = pill.object();
    pill.object().get<Witness>()->released = [&] { seen->destroyNow(); };
    world.frames(3);
    right.grab();
    ASSERT_TRUE(pill.BeingHeld);
    // Destroying the held item releases it, and the release destroys it once more. The inner call
    // must not upset the outer one or the hand.
    pill.object().destroyNow();
    world.frames(3);
    EXPECT_FALSE(seen);
    EXPECT_FALSE(right.grabber->HoldingItem());
}

// --- items in a physical hand

TEST_F(Grab, MarbleRollsDownARampAsFastAsItsBodyAllows) {
    SceneObject& ramp = world.box("Ramp", {5, 1, 0}, {4, 0.02f, 0.2f});
    ramp.setEulerAngles({0, 0, -20});
    SceneObject& marble = world.create("Marble");
    // In the space of the ramp, half its thickness and the radius of the marble add up to 0.01 +
    // 0.01 = 0.02, so the marble starts touching the surface.
    marble.setPosition(ramp.toWorld({-1.5f, 0.02f, 0}));
    marble.add<SphereCollider>().setRadius(0.01f);
    Body& body = marble.add<Body>();
    // At the 2.4 m/s expected below, a marble of 0.01 m radius turns at 240 radians a second. The
    // limit must lie above that, and adding the Grabbable must not lower it.
    body.setMaxAngularVelocity(300);
    marble.add<Grabbable>();
    world.run(1);
    // A solid sphere that rolls without slipping accelerates with 5/7 of g * sin(angle), here 2.4
    // m/s², so it has 2.4 m/s after one second.
    EXPECT_NEAR(length(body.velocity()), 5.0f / 7 * 9.81f * std::sin(20 * toRadians), 0.12f);
}

// Fingertips and thumb meet on the inner side of each hand.
TEST(EmptyHand, TakesTheItemOnTheSideOfItsThumb) {
    for (ControllerHand side : {ControllerHand::Left, ControllerHand::Right}) {
        GameWorld world;
        TestHand hand(world, side, {0, 1, 0}, true);
        // The inner side of the left hand points to +x, that of the right hand to -x.
        float inwards = side == ControllerHand::Left ? 1 : -1;
        Grabbable *inner = nullptr, *outer = nullptr;
        // Both items are equally far from the centre of the hand, 0.055 m to either side, so the
        // choice depends on the shape of the area in which the hand looks.
        for (auto [item, x] : {std::pair(&outer, -0.055f), {&inner, 0.055f}}) {
            *item = &world.item(x > 0 ? "Inner" : "Outer", {x * inwards, 1.035f, 0.06f}, Vector3(0.02f));
            (*item)->object().get<Body>()->setKinematic(true);
        }
        world.run(0.3);
        EXPECT_EQ(hand.grabber->GrabsInTrigger()->ClosestGrabbable, inner)
            << (side == ControllerHand::Left ? "left" : "right");
    }
}

TEST(HeldItem, StaysInPlaceWhileThePlayerWalks) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
    cup.object().get<Body>()->setUsesGravity(false);
    world.frames(10, 1 / 72.0f);
    hand.grab();
    world.run(0.5, 1 / 72.0f);
    // The item's place as seen from the hand, taken after the grab has settled. Later frames are
    // compared with it.
    Vector3 place = hand.hand->object().toLocal(cup.object().position());
    float largest = 0;
    for (int i = 0; i < 216; ++i) { // three seconds at three metres a second
        // The two events enclose the step, so that hand and item can be carried along with the
        // player instead of chasing the controller.
        PlayerMovement::beforeMove->raise();
        hand.target.move({0, 0, 3 / 72.0f}, true);
        PlayerMovement::afterMove->raise();
        world.frame(1 / 72.0f);
        // Leaves out the first 31 frames, in which the walk begins.
        if (i > 30) largest = std::max(largest, distance(hand.hand->object().toLocal(cup.object().position()), place));
    }
    // The player advances 0.042 m per frame, so an item that lagged by just one frame would exceed
    // this limit by far.
    EXPECT_LT(largest, 0.002f);
}

TEST(HeldItem, StaysCalmWhenPressedAgainstATable) {
    GameWorld world;
    world.box("Table", {0, 0.5f, 0}, {2, 1, 2});
    TestHand hand(world, ControllerHand::Right, {0, 1.4f, 0}, true);
    SceneObject& box = world.box("Crate", {0.1f, 1.4f, 0}, {0.4f, 0.1f, 0.1f}, 8);
    SceneObject& leg = world.create("Leg", &box);
    // The leg reaches 0.2 m below the centre of the crate and stands to one side of it, so the
    // table pushes back off-centre and tends to tilt the crate.
    leg.setLocalPosition({0.15f, -0.1f, 0});
    leg.add<BoxCollider>().setSize({0.1f, 0.2f, 0.1f});
    Grabbable& crate = box.add<Grabbable>();
    world.frames(5, 1 / 72.0f);
    hand.grabber->GrabGrabbable(&crate, false, nullptr);
    hand.squeeze(0.7f);
    // The table's top is at 1 m, so the crate can't get below 1.2 m. The hand, 0.3 m lower, keeps
    // pressing it down.
    hand.moveTo({0, 0.9f, 0}, 0.5);
    world.run(1, 1 / 72.0f);
    float fastest = 0;
    // Ten seconds, after one second to settle. The highest speed is checked, so a single jolt is
    // enough to fail.
    for (int i = 0; i < 720; ++i) {
        world.frame(1 / 72.0f);
        fastest = std::max(fastest, length(box.get<Body>()->velocity()));
    }
    EXPECT_TRUE(crate.BeingHeld);
    EXPECT_LT(fastest, 0.2f);
}

TEST(HeldItem, TeleportsWithTheHandInTheSameFrame) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
    cup.object().get<Body>()->setUsesGravity(false);
    world.frames(10);
    hand.grab();
    ASSERT_TRUE(cup.BeingHeld);
    world.run(0.5);
    Vector3 held = cup.object().position();
    PlayerMovement::beforeTeleport->raise();
    hand.target.setPosition({10, 1, 5});
    PlayerMovement::afterTeleport->raise();
    world.frames(1);
    // After a single frame, the item has made the same jump as the hand, by (10, 0, 5), and kept
    // its place in it.
    EXPECT_LT(distance(cup.object().position(), held + Vector3(10, 0, 5)), 0.01f);
    EXPECT_LT(distance(hand.hand->object().position(), {10, 1, 5}), 0.03f);
}

// A teleport takes a while because the view fades out; the player may turn meanwhile.
TEST(HeldItem, StopsAtWallsAfterATurnDuringATeleport) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
    cup.object().get<Body>()->setUsesGravity(false);
    world.frames(10);
    hand.grab();
    world.run(0.3);
    // The teleport stays open while the turn below begins and ends, so the end of the turn must
    // not be mistaken for that of the teleport.
    PlayerMovement::beforeTeleport->raise();
    world.frames(3);
    PlayerMovement::beforeTurn->raise();
    hand.target.setRotation(euler(0, 30, 0));
    PlayerMovement::afterTurn->raise();
    world.frames(3);
    hand.target.setPose({0, 1, 5}, noRotation);
    PlayerMovement::afterTeleport->raise();
    world.run(0.3);
    // An item that was bound to the hand for the journey must be free again, or it would be
    // carried through the wall below.
    EXPECT_FALSE(cup.object().parent());
    world.box("Wall", {0, 1, 5.5f}, {2, 2, 0.2f});
    // The wall's front is at z = 5.4 and its back at 5.6, so the controller passes through it
    // completely.
    hand.moveTo({0, 1, 5.7f}, 0.5);
    world.run(0.5);
    EXPECT_LT(cup.object().position().z, 5.4f);
    hand.moveTo({1, 1, 5}, 0.5);
    hand.release();
    PlayerMovement::beforeTeleport->raise();
    hand.target.setActive(false); // the controller loses tracking until after the arrival
    world.frames(3);
    PlayerMovement::afterTeleport->raise();
    hand.target.setActive(true);
    // The same wall again for the empty hand, whose teleport ended while it was hidden.
    hand.moveTo({1, 1, 5.7f}, 0.5);
    world.run(0.5);
    EXPECT_LT(hand.hand->object().position().z, 5.4f);
}

TEST(HeldItem, StopsWithItsTipAtAWallWhenThePlayerWalks) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    Grabbable& stick = world.item("Stick", {0, 1, 0.06f}, {0.02f, 0.02f, 0.3f});
    stick.object().get<Body>()->setUsesGravity(false);
    world.box("Wall", {0, 1, 1}, {2, 2, 0.2f}); // its front is at z = 0.9
    world.frames(10, 1 / 72.0f);
    hand.grab();
    world.run(0.3, 1 / 72.0f);
    float farthest = 0;
    // The controller walks 1.39 m in all, which would take the tip from z = 0.21 to 1.6 without
    // the wall.
    for (int i = 0; i < 100; ++i) { // a metre a second
        PlayerMovement::beforeMove->raise();
        hand.target.move({0, 0, 1 / 72.0f}, true);
        PlayerMovement::afterMove->raise();
        world.frame(1 / 72.0f);
        // The tip is half the stick's length, 0.15 m, from its centre.
        farthest = std::max(farthest, stick.object().toWorld({0, 0, 0.15f}).z);
    }
    // Two limits: the tip must really arrive at the wall, and may sink into it by no more than
    // 0.02 m.
    EXPECT_GT(farthest, 0.88f);
    EXPECT_LT(farthest, 0.92f);
}

TEST(HeldItem, StopsAtAWallWhenThePlayerWalksAndSoDoesAnEmptyHand) {
    for (bool holds : {false, true}) {
        GameWorld world;
        TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
        Grabbable& cup = world.item("Cup", {0, 1, 0.06f}, Vector3(0.04f));
        cup.object().get<Body>()->setUsesGravity(false);
        world.box("Wall", {0, 1, 1}, {2, 2, 0.2f}); // its front is at z = 0.9
        world.frames(10, 1 / 72.0f);
        if (holds) hand.grab();
        else cup.object().destroyNow();
        world.run(0.3, 1 / 72.0f);
        // A hand that holds an item doesn't collide itself
        SceneObject& solid = holds ? cup.object() : hand.hand->object();
        float farthest = 0;
        for (int i = 0; i < 40; ++i) { // 3 metres a second, until the controller is 0.77 metres inside
            PlayerMovement::beforeMove->raise();
            hand.target.move({0, 0, 3 / 72.0f}, true);
            PlayerMovement::afterMove->raise();
            world.frame(1 / 72.0f);
            // Records the farthest position, since something that has tunnelled through might come
            // back before the end.
            farthest = std::max(farthest, solid.position().z);
        }
        EXPECT_LT(farthest, 0.9f) << holds;
    }
}

// A controller that loses tracking hides its hand. The item is dropped before or after that.
TEST(HeldItem, CollidesAgainAfterTheControllerLostTracking) {
    for (bool dropsFirst : {false, true}) {
        GameWorld world;
        world.box("Floor", {0, -0.5f, 0}, {20, 1, 20});
        TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
        Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
        cup.ParentHandModel = false; // so the hand gets copies of the item's colliders
        hand.grab();
        world.run(0.3);
        Collider& own = *cup.object().get<Collider>();
        // The item's own collider is off while the copies on the hand collide in its place.
        ASSERT_FALSE(own.isEnabled());
        if (dropsFirst) hand.release();
        hand.target.setActive(false);
        world.frames(2);
        // Dropped while the hand is hidden, so the item must get its collider back without the
        // help of a hand that is active.
        if (!dropsFirst) cup.DropItem(hand.grabber);
        world.run(1);
        EXPECT_TRUE(own.isEnabled()) << dropsFirst;
        // A cube of 0.06 m lies on the floor with its centre at 0.03 m; without its collider it
        // would have fallen through.
        EXPECT_NEAR(cup.object().position().y, 0.03f, 0.01f) << dropsFirst;
        // Opens the grip before the hand reappears, as it is still closed in the round in which
        // the item was dropped by a call.
        hand.squeeze(0);
        hand.target.setActive(true);
        world.run(0.3);
        Collider& palm = *hand.hand->object().get<SphereCollider>();
        EXPECT_TRUE(palm.isEnabled() && !palm.ignores(own)) << dropsFirst;
        // The copies must be gone with the grab.
        EXPECT_FALSE(world.find("Cup_RuntimeCopy"));
    }
}

TEST(HeldItem, CollidesWithTheHandAgainAfterEitherWasHidden) {
    for (bool isHand : {false, true}) {
        GameWorld world;
        TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
        Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
        hand.grab();
        world.run(0.3);
        hand.release();
        // Grabs the item again right after its release, so the hand disappears while it holds the
        // item. In the other round, the free item disappears instead.
        if (isHand) hand.grabber->GrabGrabbable(&cup, false, nullptr);
        SceneObject& hidden = isHand ? hand.target : cup.object();
        hidden.setActive(false);
        world.run(0.3);
        hidden.setActive(true);
        world.run(0.3);
        // Hand and item ignore each other during a grab. Whichever of them was hidden, this state
        // must not stay behind.
        EXPECT_FALSE(hand.hand->object().get<SphereCollider>()->ignores(*cup.object().get<Collider>())) << isHand;
    }
}

TEST(HeldItem, CollidesOnlyWhileItIsVisible) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    Grabbable& cup = world.item("Cup", {0.03f, 1, 0}, Vector3(0.06f));
    cup.ParentHandModel = false; // so the hand gets copies of the item's colliders
    hand.grab();
    for (bool isVisible : {true, false, true}) {
        cup.object().setActive(isVisible);
        world.run(0.2);
        // Looks for something solid where the item is. With the copies on the hand, this would
        // still be found after the item was hidden, unless they follow its visibility.
        EXPECT_EQ(physics().checkSphere(cup.object().position(), 0.01f, allLayers, Triggers::Ignore), isVisible);
    }
}

TEST(HeldItem, StaysInTheHandWhenAScriptChangesParentToHands) {
    for (bool wasParented : {false, true}) {
        GameWorld world;
        Grabbable& cup = world.item("Cup", {0, 1, 1});
        cup.GrabPhysics = GrabPhysics::Kinematic, cup.GrabMechanic = GrabType::Snap, cup.ParentToHands = wasParented;
        TestHand hand(world, ControllerHand::Right, {0, 1, 1});
        world.frames(2);
        hand.grab();
        // Changes the setting during the grab. Whether the item is a child of the hand was decided
        // earlier, so the item must still be moved in one way or the other.
        cup.ParentToHands = !wasParented;
        hand.moveTo({1, 1, 1}, 0.5);
        world.run(0.3);
        EXPECT_LT(distance(cup.object().position(), hand.grabber->object().position()), 0.001f) << wasParented;
    }
}

TEST(HeldItem, FollowsTheHandAfterScriptsDetachItOrChangeItsGrabPhysics) {
    const GrabPhysics kinds[] = {GrabPhysics::Velocity, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint,
                                 GrabPhysics::Kinematic};
    // Four kinds before and four after, attached before or during the grab, make 32 rounds.
    for (GrabPhysics first : kinds)
        for (GrabPhysics next : kinds)
            for (bool comesOff : {false, true}) {
                GameWorld world;
                Grabbable &cup = world.item("Cup", {0, 1, 1}), &tray = world.item("Tray", {0, 1, 2});
                cup.GrabPhysics = first;
                cup.dragUpdateGrabbable = false;
                TestHand hand(world, ControllerHand::Right, {0, 1, 1});
                auto putOn = [&] {
                    cup.AttachToGrabbable(&tray, ControllerHand::None, 1, false, nullptr, PunctureType::None);
                };
                world.frames(2);
                // Either the hand pulls at an item that is already attached, or the item is
                // attached while the hand holds it.
                if (comesOff) putOn();
                hand.grab();
                if (!comesOff) putOn();
                world.frames(2);
                cup.DetachFromGrabbable(true);
                world.frames(2);
                // The hand must give up the old way of holding the item and follow with the new
                // one.
                cup.GrabPhysics = next;
                hand.moveTo({1, 1, 1}, 0.5);
                world.run(0.3);
                EXPECT_LT(distance(cup.object().position(), hand.grabber->object().position()), 0.05f)
                    << int(first) << int(next) << comesOff;
                if (comesOff) cup.GrabPhysics = GrabPhysics::None; // just before it is let go
                hand.release();
                world.run(0.3);
                // Something left from the first or the next kind, such as a joint or a kinematic
                // body, would keep the item up. A free one falls 0.44 m in 0.3 s.
                EXPECT_LT(cup.object().position().y, 0.8f) << int(first) << int(next) << comesOff;
            }
}

// A kinematic item hovers. When a hand grabs it, a listener makes it dynamic.
TEST(HeldItem, HoversAgainAfterItsReleaseIfItHoveredBefore) {
    // These make the hand hold the item anew at a time when the listener has already made its body
    // dynamic.
    const std::pair<const char*, std::function<void(Grabbable&, Grabbable&)>> actions[] = {
        {"other grab physics", [](Grabbable& robot, Grabbable&) { robot.GrabPhysics = GrabPhysics::PhysicsJoint; }},
        {"attached and detached",
         [](Grabbable& robot, Grabbable& tray) {
             robot.AttachToGrabbable(&tray, ControllerHand::None, 1, true, nullptr, PunctureType::None);
             robot.DetachFromGrabbable(true);
         }},
        {"grabbing reset", [](Grabbable& robot, Grabbable&) { robot.ResetGrabbing(); }},
    };
    for (auto& [what, action] : actions) {
        GameWorld world;
        Body& body = *world.box("Robot", {0, 1, 1}, Vector3(0.1f), 0.5f).get<Body>();
        body.setKinematic(true);
        Grabbable &robot = body.object().add<Grabbable>(), &tray = world.item("Tray", {0, 1, 2});
        robot.OnGrabEvent.add([&](Grabber*) { body.setKinematic(false); });
        TestHand hand(world, ControllerHand::Right, {0, 1, 1});
        world.frames(2);
        hand.grab();
        action(robot, tray);
        world.frames(2);
        hand.moveTo({1, 1, 1}, 0.5);
        world.run(0.3);
        EXPECT_LT(distance(robot.object().position(), hand.grabber->object().position()), 0.05f) << what;
        hand.release();
        world.frames(2);
        // The state to return to is that from before the first grab, not the dynamic one found
        // when the action took place.
        EXPECT_TRUE(body.isKinematic()) << what << ": hovers again";
    }
}

TEST(HeldItem, FallsWhenAScriptDisablesItsGrabPhysicsAndDropsIt) {
    GameWorld world;
    Grabbable& cup = world.item("Cup", {0, 1, 1});
    TestHand hand(world, ControllerHand::Right, {0, 1, 1});
    world.frames(2);
    hand.grab();
    // The release finds a different kind from the one the grab was made with, and must still undo
    // what that did.
    cup.GrabPhysics = GrabPhysics::None;
    cup.DropItem(hand.grabber);
    world.run(0.5);
    EXPECT_LT(cup.object().position().y, 0.5f);
}

// Two hands hold the item when a script interferes.
TEST(HeldItem, FollowsTheRemainingHand) {
    struct Scene {
        GameWorld world;
        Grabbable &bar = world.item("Bar", {0, 1, 1}), &tray = world.item("Tray", {0, 1, 2});
        TestHand right{world, ControllerHand::Right, {0, 1, 1}}, left{world, ControllerHand::Left, {0.02f, 1, 1}};
    };
    const struct {
        const char* what;
        TwoHandedDropMechanic drop;
        std::function<void(Scene&)> happens;
    } cases[] = {
        {"given to the other hand by a release listener", TwoHandedDropMechanic::Drop,
         [](Scene& s) {
             // The left hand already holds the bar as the second hand. The Drop behaviour releases
             // it from both, and the listener gives it back in the midst of this.
             auto key = s.bar.OnReleaseEvent.add([&] { s.left.grabber->GrabGrabbable(&s.bar, false, nullptr); });
             s.right.grabber->TryRelease();
             // Removed so that the later release by the right hand doesn't trigger another grab.
             s.bar.OnReleaseEvent.removeKey(key);
         }},
        {"pushed into another item and detached", TwoHandedDropMechanic::None,
         [](Scene& s) {
             FixJoint* joint;
             s.right.grabber->PushIntoGrabbable(&s.tray, joint);
             s.world.frames(2);
             // Takes the bar off the tray while both hands still hold it; the first of them lets
             // go further below.
             s.bar.DetachFromGrabbable(true);
         }},
    };
    for (auto& c : cases)
        for (GrabPhysics kind : {GrabPhysics::Kinematic, GrabPhysics::FixedJoint, GrabPhysics::Velocity}) {
            Scene s;
            // Sets the current and the original values alike, so the bar has the same settings
            // whether or not a detachment has restored them.
            s.bar.GrabPhysics = s.bar.originGrabPhisic = kind;
            s.bar.GrabMechanic = s.bar.originMechanic = GrabType::Snap;
            s.bar.ParentToHands = s.bar.originParentToHands = kind == GrabPhysics::Kinematic;
            s.bar.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
            s.bar.TwoHandedDropBehavior = c.drop;
            s.world.frames(2);
            for (TestHand* hand : {&s.right, &s.left}) {
                hand->squeeze(0.7f);
                hand->grabber->GrabGrabbable(&s.bar, false, nullptr);
            }
            s.world.frames(2);
            c.happens(s);
            s.world.frames(2);
            ASSERT_EQ(s.left.grabber->HeldGrabbable, &s.bar) << c.what;
            // In the first case, the right hand has let go before and this call finds nothing to
            // release.
            s.right.grabber->TryRelease();
            s.left.moveTo({1, 1, 1}, 0.5);
            s.world.run(1);
            // With GrabType::Snap, the centre of the bar belongs at the hand. A pull left over
            // from the right hand, which stays behind, would keep it away.
            EXPECT_LT(distance(s.bar.object().position(), s.left.grabber->object().position()), 0.05f)
                << c.what << int(kind);
        }
}
