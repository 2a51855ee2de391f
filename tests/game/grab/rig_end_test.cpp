// The player's rig may be hidden, destroyed or replaced at any time. Its hands disappear with it, and drop their items.
#include "game/grab/snap_zone.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
constexpr GrabPhysics kinds[] = {GrabPhysics::Velocity, GrabPhysics::Kinematic, GrabPhysics::PhysicsJoint,
                                 GrabPhysics::FixedJoint};
struct RigEnds : testing::Test {
    FullHands w{72};
    // These refer to the entries of w.sides rather than to the hands, so they stay valid when a
    // test builds a new rig and calls findHands.
    FullHands::Side &left = w.sides[0], &right = w.sides[1];
    int released = 0;
    void holdTwoItems(GrabPhysics kind, bool parented) {
        // One fixture runs through several rounds, and the count is compared with exactly 2 after
        // each of them.
        released = 0;
        for (FullHands::Side* side : {&left, &right}) {
            Grabbable& item = w.take(*side, side->isRight ? "pen" : "plush_toy", kind);
            if (parented) {
                // The item is already held when the flag changes, so it is grabbed anew with the
                // flag set.
                item.ParentToHands = true;
                item.ReGrab();
            }
            // Added after ReGrab, so a release within that call would not be counted.
            item.OnReleaseEvent.add([this] { ++released; });
        }
        w.run(0.5);
        ASSERT_TRUE(left.item->BeingHeld && right.item->BeingHeld);
    }
    void expectBothOnTheFloor() {
        // One event per item: a hand that is hidden first and destroyed afterwards must not
        // release its item twice.
        EXPECT_EQ(released, 2);
        for (FullHands::Side* side : {&left, &right}) {
            // An item that is still parented to its hand would be destroyed with it. The lines
            // below dereference the item, so this check ends the helper when it is gone.
            ASSERT_TRUE(side->item) << "destroyed together with the hand";
            EXPECT_FALSE(side->item->BeingHeld);
            EXPECT_TRUE(side->item->object().isActive());
            EXPECT_LT(side->item->object().position().y, 0.2f) << side->item->object().name();
            // The hand's model must not stay behind as a child of the dropped item.
            for (SceneObject* part : side->item->object().children()) EXPECT_NE(part->name(), "HandsGraphics");
        }
    }
};
}

TEST_F(RigEnds, HiddenPlayersDropTheirItemsAndReturnWithEmptyHands) {
    for (GrabPhysics kind : kinds)
        for (bool parented : {false, true}) {
            SCOPED_TRACE(format("kind {0}, {1}", int(kind), parented));
            holdTwoItems(kind, parented);
            w.player->setActive(false);
            for (FullHands::Side* side : {&left, &right}) {
                EXPECT_FALSE(side->hand->object().isActive());
                EXPECT_FALSE(side->hand->HandModelOffset->isActive()) << "a glove hangs in the air";
            }
            w.run(1.5);
            expectBothOnTheFloor();
            w.player->setActive(true);
            w.run(0.5);
            for (FullHands::Side* side : {&left, &right}) {
                EXPECT_LT(distance(side->hand->object().position(), side->anchor->position()), 0.005f);
                EXPECT_FALSE(side->hand->object().parent());
                EXPECT_FALSE(side->hand->HoldingObject());
                side->item->object().destroyNow();
            }
        }
}

TEST_F(RigEnds, HandsAreDestroyedWithTheRig) {
    for (bool wasHidden : {false, true})
        for (bool atOnce : {false, true}) {
            SCOPED_TRACE(format("hidden {0}, at once {1}", wasHidden, atOnce));
            holdTwoItems(GrabPhysics::Kinematic, true);
            // These references turn false once their objects are gone, so they can be tested after
            // the end of the rig.
            Ref<SceneObject> hands[] = {left.hand->object(), right.hand->object()};
            if (wasHidden) w.player->setActive(false);
            atOnce ? w.player->destroyNow() : w.player->destroy();
            w.world.frames(1, w.frame);
            for (auto& hand : hands) EXPECT_FALSE(hand) << "the hand still exists";
            w.run(1.5);
            expectBothOnTheFloor();
            for (FullHands::Side* side : {&left, &right}) side->item->object().destroyNow();
            // The next round needs hands again, so a new rig gets half a second to start before
            // findHands looks for them.
            w.player = content().load<Template>("player/rig")->instantiate(w.world);
            w.run(0.5);
            w.findHands();
        }
}

TEST_F(RigEnds, HandsSurviveASceneChangeWithTheirPlayer) {
    GameWorld& world = w.world;
    SceneObject& boot = world.create("Boot");
    boot.survivesScenes = true;
    w.player->destroyNow();
    // The rig is a child of the surviving object, but its hands have no parent, so they must
    // outlast the scene in their own way.
    w.player = content().load<Template>("player/rig")->instantiate(world, &boot);
    w.run(0.5);
    w.findHands();
    Template::parse(R"({"roots": [{"name": "Room"}]})", "room")->load(world, "room", true);
    w.run(0.1);
    EXPECT_TRUE(world.find("Room"));
    EXPECT_TRUE(left.hand && right.hand);
}
