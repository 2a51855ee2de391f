// Grabs, drops, attaches and stores items in random order, also from within listeners. Afterwards hands, items and
// zones agree on who holds what, and items that were released are as they were at first.
#include "engine/core/maths.h"
#include "game/controls/player_movement.h"
#include "game/grab/grabbables_in_trigger.h"
#include "game/grab/snap_zone.h"
#include "tests/support/player.h"

#include <cstdlib>
#include <random>

using namespace engine;
using namespace Hestan;

namespace {
// One scene and one stream of random numbers, both set up from a seed. Settings, actions and
// pauses are drawn from random in a fixed order, so a seed repeats its run; an added or moved call
// of pick changes what the later ones return.
struct AnyOrder {
    explicit AnyOrder(unsigned seed) : random(seed) {
        world.box("Floor", {0, -0.5f, 0}, {20, 1, 20});
        for (int i : {0, 1}) {
            items[i] = world.item(i ? "Cup" : "Clip", {0.05f * float(i), 1, 0.2f * float(i)}, Vector3(0.05f));
            items[i]->SecondaryGrabBehavior = OtherGrabBehavior(pick(3));
            items[i]->TwoHandedDropBehavior = TwoHandedDropMechanic(pick(3));
            items[i]->GrabPhysics = GrabPhysics(pick(5));
            items[i]->GrabMechanic = GrabType(pick(3));
            items[i]->ParentToHands = pick(4) == 0;
            items[i]->RestoreOldParent = pick(4) == 0;
            SceneObject& stand = world.create(i ? "Shelf" : "Stand");
            stand.setPosition({0.3f * float(i), 1.2f, 0.3f});
            auto& reach = stand.add<SphereCollider>();
            reach.setTrigger(true);
            reach.setRadius(0.1f);
            stand.add<GrabbablesInTrigger>();
            zones[i] = stand.add<SnapZone>();
        }
        finger = world.box("Finger", {1, 1, 0}, Vector3(0.03f)).add<Grabbable>();
        world.frames(3);
        // Taken before the listeners are added and before a hand has held something, as the number
        // that expectRestored has to find again.
        childrenOfEmptyHands = childrenOfHands();
        for (auto& item : items) {
            item->OnGrabBeforeEvent.add([this](Grabber*) { actAtRandom(); });
            item->OnGrabEvent.add([this](Grabber*) { actAtRandom(); });
            item->OnReleaseEvent.add([this] { actAtRandom(); });
            item->OnPullOffEvent.add([this](Grabbable*) { actAtRandom(); });
        }
        for (auto& zone : zones) {
            zone->OnSnapEvent.add([this](Grabbable*) { actAtRandom(); });
            zone->OnDetachEvent.add([this](Grabbable*) { actAtRandom(); });
        }
        left.grabber->IsProp = seed % 3 == 2; // a tool, such as tweezers
        for (TestHand* hand : hands) {
            // A grip of 0.7 keeps an item that is held but takes none by itself, so it is act that
            // decides about grabs.
            hand->squeeze(0.7f);
            hand->grabber->onGrabEvent.add([this](Grabbable*) { actAtRandom(); });
            hand->grabber->onReleaseEvent.add([this](Grabbable*) { actAtRandom(); });
        }
    }
    // Returns 0 to count - 1; count must not be 0. The results of the standard distributions
    // depend on the library, whereas this remainder is the same everywhere.
    int pick(int count) { return int(random() % unsigned(count)); }
    void actAtRandom() { // called by all listeners; acts one time in six
        // act runs at depth 0 from the test, at 1 from a listener and at 2 from a listener of that
        // action. Deeper calls return before they draw a number, which bounds the recursion.
        if (depth >= 2 || pick(6)) return;
        ++depth;
        act();
        --depth;
    }
    void act() {
        Grabbable& item = *items[pick(2)];
        Grabber& hand = *hands[pick(2)]->grabber;
        SnapZone& zone = *zones[pick(2)];
        // The count must match the cases below, 0 to 23. Item, hand and zone are drawn beforehand,
        // even if the action uses none of them.
        int action = pick(24);
        // Written before the action runs, so a failure caused by it still shows it. One
        // parenthesis stands for one level of depth: (CupL:4 is action 4 on Cup with the left
        // hand, called by a listener.
        history += format(" {0}{1}{2}:{3}", std::string(size_t(depth), '('), item.object().name(),
                          hand.HandSide == ControllerHand::Right ? "R" : "L", action);
        switch (action) {
        case 0:
        case 1:
        case 2: return hand.GrabGrabbable(&item, pick(2), nullptr);
        case 3: return hand.TryRelease();
        case 4: return item.DropItem(&hand);
        case 5: return item.DropItem(pick(2), pick(2), pick(2));
        case 6: return item.ReGrab();
        case 7: return zone.GrabGrabbable(&item, pick(2));
        case 8: return void(zone.ReleaseAll());
        case 9: return zone.GrabEquipped(&hand);
        case 10: return void(item.AttachToGrabbable(finger, hand.HandSide, 1, pick(2), nullptr, PunctureType::Npc));
        case 11: return item.DetachFromGrabbable(true);
        case 12: return item.RequestLockGrabbable();
        case 13: return item.RequestUnlockGrabbable();
        case 14: return item.LockGrabbable(pick(2), pick(2), pick(2));
        case 15: return item.UnlockGrabbable();
        case 16: return hand.RemoteGrabGrabbable(&item);
        case 17: return hand.PullDownGrabbable();
        case 18: {
            FixJoint* joint;
            return hand.PushIntoGrabbable(finger, joint);
        }
        case 19: return item.ResetGrabbing();
        // Before and after are raised without regard to their order, so a turn may stay open;
        // releaseAll raises the after events to end it.
        case 20: return (pick(2) ? PlayerMovement::beforeTurn : PlayerMovement::afterTurn)->raise();
        case 21: return (pick(2) ? PlayerMovement::beforeMove : PlayerMovement::afterMove)->raise();
        case 22: return item.DropItem(nullptr);
        // Draws a hand again, so it can be another one than the history names.
        case 23: return hands[pick(2)]->target.setActive(pick(2));
        }
    }
    void expectAgreement() {
        for (auto& item : items) {
            auto& holders = item->HeldByGrabbers();
            for (TestHand* hand : hands)
                EXPECT_EQ(hand->grabber->HeldGrabbable == item,
                          std::find(holders.begin(), holders.end(), hand->grabber) != holders.end())
                    << item->object().name() << (hand->right ? ", right" : ", left");
            EXPECT_EQ(item->BeingHeld, !holders.empty()) << item->object().name();
            // A kinematic body ignores gravity, so an item that nothing holds, pins or pulls would
            // stay where it is.
            bool isFree = !item->BeingHeld && !item->attachToGrabbable && !item->isInZone() && !item->RemoteGrabbing();
            EXPECT_FALSE(isFree && item->object().get<Body>()->isKinematic())
                << item->object().name() << " hangs in the air";
            EXPECT_LE((zones[0]->HeldItem == item) + (zones[1]->HeldItem == item), 1);
        }
        auto& attached = finger->attachedGrabbables;
        for (auto& item : items)
            EXPECT_EQ(std::count(attached.begin(), attached.end(), item), item->attachToGrabbable == finger)
                << item->object().name();
    }
    void releaseAll() {
        depth = 9; // listeners no longer act
        for (TestHand* hand : hands) {
            hand->target.setActive(true);
            hand->squeeze(0);
        }
        PlayerMovement::afterTurn->raise();
        PlayerMovement::afterMove->raise();
        world.frames(3);
        // Undoes what actions 10, 12, 14 and 18 may have left behind: first attachments, then
        // locks.
        for (auto& item : items) {
            if (item->attachToGrabbable) item->DetachFromGrabbable(true);
            item->RequestUnlockGrabbable();
        }
        world.run(0.3); // zones may take items that were dropped in them
        for (auto& zone : zones) zone->ReleaseAll();
        world.run(3);
    }
    void expectRestored() {
        for (auto& item : items) {
            SceneObject& object = item->object();
            Body& body = *object.get<Body>();
            EXPECT_FALSE(item->BeingHeld || item->attachToGrabbable || item->isInZone() || item->RemoteGrabbing())
                << object.name();
            // The message is evaluated only after a failure, hence when there is a parent whose
            // name it can print.
            EXPECT_FALSE(object.parent()) << object.name() << " still has the parent " << object.parent()->name();
            EXPECT_TRUE(item->isActive() && object.get<BoxCollider>()->isActive()) << object.name();
            EXPECT_TRUE(!body.isKinematic() && body.usesGravity()) << object.name();
            // A box of 0.05 m lies on the floor with its centre at 0.025 m; the limit leaves room
            // for one that rests on the other.
            EXPECT_LT(object.position().y, 0.3f) << object.name();
        }
        for (TestHand* hand : hands) {
            EXPECT_FALSE(hand->grabber->HoldingItem() || hand->grabber->RemoteGrabbingItem());
            EXPECT_LT(distance(hand->grabber->object().position(), hand->target.position()), 0.01f);
        }
        for (auto& item : items) item->object().destroyNow();
        world.frames(1);
        EXPECT_EQ(childrenOfHands(), childrenOfEmptyHands) << "the items have left objects on the hands";
    }
    size_t childrenOfHands() const {
        size_t count = 0;
        for (TestHand* hand : hands)
            for (SceneObject* part : hand->grabber->object().children())
                count += part->name() != "fixedJointController"; // hands keep it for the next item
        return count;
    }

    std::mt19937 random;
    // Declared before the hands, which are constructed with it and, as members are destroyed in
    // reverse order, go before it.
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {0.1f, 1, 0}};
    // Points into this object, as do the listeners that capture this, so an AnyOrder must stay
    // where it was built.
    TestHand* hands[2] = {&right, &left};
    Ref<Grabbable> items[2], finger;
    Ref<SnapZone> zones[2];
    size_t childrenOfEmptyHands = 0;
    int depth = 0;
    std::string history;
};
}

TEST(AnyOrder, HandsAndItemsAgreeAndDroppedItemsFall) {
    const char* wanted = std::getenv("ANY_ORDER"); // a single seed, to debug it
    // Seeds 0 to 59 by default; ANY_ORDER=17 gives first = 17 and count = 1. Text that isn't a
    // number counts as 0.
    unsigned first = wanted ? unsigned(std::atoi(wanted)) : 0, count = wanted ? 1 : 60;
    for (unsigned seed = first; seed < first + count; ++seed) {
        AnyOrder w(seed);
        for (int i = 0; i < 25; ++i) {
            w.act();
            w.expectAgreement();
            if (w.pick(2)) w.world.frames(1 + w.pick(5));
            if (testing::Test::HasFailure()) break;
        }
        w.history += " end";
        // HasFailure looks at the whole test, but the loop ends with the first seed that fails, so
        // here it speaks of this seed.
        if (!testing::Test::HasFailure()) w.releaseAll();
        if (!testing::Test::HasFailure()) w.expectRestored();
        EXPECT_EQ(w.world.logged("xception"), 0u);
        if (testing::Test::HasFailure()) {
            ADD_FAILURE() << "seed " << seed << ":" << w.history;
            break;
        }
    }
}
