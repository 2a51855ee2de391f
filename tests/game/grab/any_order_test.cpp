// Hands, things, places and what hangs on what, in any order that scripts and listeners may think of. Whatever
// happened, all accounts agree, and once everybody lets go the things are as they were.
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
struct AnyOrder {
    explicit AnyOrder(unsigned seed) : random(seed) {
        world.box("Floor", {0, -0.5f, 0}, {20, 1, 20});
        for (int i : {0, 1}) {
            things[i] = world.item(i ? "Cup" : "Clip", {0.05f * float(i), 1, 0.2f * float(i)}, Vector3(0.05f));
            things[i]->SecondaryGrabBehavior = OtherGrabBehavior(pick(3));
            things[i]->TwoHandedDropBehavior = TwoHandedDropMechanic(pick(3));
            things[i]->GrabPhysics = GrabPhysics(pick(5));
            things[i]->GrabMechanic = GrabType(pick(3));
            things[i]->ParentToHands = pick(4) == 0;
            things[i]->RestoreOldParent = pick(4) == 0;
            SceneObject& stand = world.create(i ? "Shelf" : "Stand");
            stand.setPosition({0.3f * float(i), 1.2f, 0.3f});
            auto& reach = stand.add<SphereCollider>();
            reach.setTrigger(true);
            reach.setRadius(0.1f);
            stand.add<GrabbablesInTrigger>();
            places[i] = stand.add<SnapZone>();
        }
        finger = world.box("Finger", {1, 1, 0}, Vector3(0.03f)).add<Grabbable>();
        world.frames(3);
        bareHands = onHands();
        for (auto& thing : things) {
            thing->OnGrabBeforeEvent.add([this](Grabber*) { surprise(); });
            thing->OnGrabEvent.add([this](Grabber*) { surprise(); });
            thing->OnReleaseEvent.add([this] { surprise(); });
            thing->OnPullOffEvent.add([this](Grabbable*) { surprise(); });
        }
        for (auto& place : places) {
            place->OnSnapEvent.add([this](Grabbable*) { surprise(); });
            place->OnDetachEvent.add([this](Grabbable*) { surprise(); });
        }
        for (TestHand* hand : hands) {
            hand->squeeze(0.7f);
            hand->grabber->onGrabEvent.add([this](Grabbable*) { surprise(); });
            hand->grabber->onReleaseEvent.add([this](Grabbable*) { surprise(); });
        }
    }
    int pick(int count) { return int(random() % unsigned(count)); }
    void surprise() { // a listener with plans of its own
        if (depth >= 2 || pick(6)) return;
        ++depth;
        act();
        --depth;
    }
    void act() {
        Grabbable& thing = *things[pick(2)];
        Grabber& hand = *hands[pick(2)]->grabber;
        SnapZone& place = *places[pick(2)];
        int deed = pick(24);
        story += format(" {0}{1}{2}:{3}", std::string(size_t(depth), '('), thing.object().name(),
                        hand.HandSide == ControllerHand::Right ? "R" : "L", deed);
        switch (deed) {
        case 0:
        case 1:
        case 2: return hand.GrabGrabbable(&thing, pick(2), nullptr);
        case 3: return hand.TryRelease();
        case 4: return thing.DropItem(&hand);
        case 5: return thing.DropItem(pick(2), pick(2), pick(2));
        case 6: return thing.ReGrab();
        case 7: return place.GrabGrabbable(&thing, pick(2));
        case 8: return void(place.ReleaseAll());
        case 9: return place.GrabEquipped(&hand);
        case 10: return void(thing.AttachToGrabbable(finger, hand.HandSide, 1, pick(2), nullptr, PunctureType::Npc));
        case 11: return thing.DetachFromGrabbable(true);
        case 12: return thing.RequestLockGrabbable();
        case 13: return thing.RequestUnlockGrabbable();
        case 14: return thing.LockGrabbable(pick(2), pick(2), pick(2));
        case 15: return thing.UnlockGrabbable();
        case 16: return hand.RemoteGrabGrabbable(&thing);
        case 17: return hand.PullDownGrabbable();
        case 18: {
            FixJoint* joint;
            return hand.PushIntoGrabbable(finger, joint);
        }
        case 19: return thing.ResetGrabbing();
        case 20: return (pick(2) ? PlayerMovement::beforeTurn : PlayerMovement::afterTurn)->raise();
        case 21: return (pick(2) ? PlayerMovement::beforeMove : PlayerMovement::afterMove)->raise();
        case 22: return thing.DropItem(nullptr);
        case 23: return hands[pick(2)]->target.setActive(pick(2));
        }
    }
    void expectAgreement() {
        for (auto& thing : things) {
            auto& holders = thing->HeldByGrabbers();
            for (TestHand* hand : hands)
                EXPECT_EQ(hand->grabber->HeldGrabbable == thing,
                          std::find(holders.begin(), holders.end(), hand->grabber) != holders.end())
                    << thing->object().name() << (hand->right ? ", right" : ", left");
            EXPECT_EQ(thing->BeingHeld, !holders.empty()) << thing->object().name();
            bool isFree =
                !thing->BeingHeld && !thing->attachToGrabbable && !thing->isInZone() && !thing->RemoteGrabbing();
            EXPECT_FALSE(isFree && thing->object().get<Body>()->isKinematic())
                << thing->object().name() << " hangs in the air";
            EXPECT_LE((places[0]->HeldItem == thing) + (places[1]->HeldItem == thing), 1);
        }
        auto& hanging = finger->attachedGrabbables;
        for (auto& thing : things)
            EXPECT_EQ(std::count(hanging.begin(), hanging.end(), thing), thing->attachToGrabbable == finger)
                << thing->object().name();
    }
    void tidyUp() {
        depth = 9; // nobody interferes
        for (TestHand* hand : hands) {
            hand->target.setActive(true);
            hand->squeeze(0);
        }
        PlayerMovement::afterTurn->raise();
        PlayerMovement::afterMove->raise();
        world.frames(3);
        for (auto& thing : things) {
            if (thing->attachToGrabbable) thing->DetachFromGrabbable(true);
            thing->RequestUnlockGrabbable();
        }
        world.run(0.3); // a place may take what was dropped there
        for (auto& place : places) place->ReleaseAll();
        world.run(3);
    }
    void expectAsBefore() {
        for (auto& thing : things) {
            SceneObject& object = thing->object();
            Body& body = *object.get<Body>();
            EXPECT_FALSE(thing->BeingHeld || thing->attachToGrabbable || thing->isInZone() || thing->RemoteGrabbing())
                << object.name();
            EXPECT_FALSE(object.parent()) << object.name() << " hangs on " << object.parent()->name();
            EXPECT_TRUE(thing->isActive() && object.get<BoxCollider>()->isActive()) << object.name();
            EXPECT_TRUE(!body.isKinematic() && body.usesGravity()) << object.name();
            EXPECT_LT(object.position().y, 0.3f) << object.name();
        }
        for (TestHand* hand : hands) {
            EXPECT_FALSE(hand->grabber->HoldingItem() || hand->grabber->RemoteGrabbingItem());
            EXPECT_LT(distance(hand->grabber->object().position(), hand->target.position()), 0.01f);
        }
        for (auto& thing : things) thing->object().destroyNow();
        world.frames(1);
        EXPECT_EQ(onHands(), bareHands) << "something of them stays on the hands";
    }
    size_t onHands() const {
        size_t count = 0;
        for (TestHand* hand : hands)
            for (SceneObject* part : hand->grabber->object().children())
                count += part->name() != "fixedJointController"; // it is kept
        return count;
    }

    std::mt19937 random;
    PlayWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {0.1f, 1, 0}};
    TestHand* hands[2] = {&right, &left};
    Ref<Grabbable> things[2], finger;
    Ref<SnapZone> places[2];
    size_t bareHands = 0;
    int depth = 0;
    std::string story;
};
}

TEST(AnyOrder, AllAccountsAgreeAndNothingHangsInTheAir) {
    const char* wanted = std::getenv("ANY_ORDER"); // one seed, to look into
    unsigned first = wanted ? unsigned(std::atoi(wanted)) : 0, count = wanted ? 1 : 60;
    for (unsigned seed = first; seed < first + count; ++seed) {
        AnyOrder w(seed);
        for (int i = 0; i < 25; ++i) {
            w.act();
            w.expectAgreement();
            if (w.pick(2)) w.world.frames(1 + w.pick(5));
            if (testing::Test::HasFailure()) break;
        }
        w.story += " end";
        if (!testing::Test::HasFailure()) w.tidyUp();
        if (!testing::Test::HasFailure()) w.expectAsBefore();
        EXPECT_EQ(w.world.logged("xception"), 0u);
        if (testing::Test::HasFailure()) {
            ADD_FAILURE() << "seed " << seed << ":" << w.story;
            break;
        }
    }
}
