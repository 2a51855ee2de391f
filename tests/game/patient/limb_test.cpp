/*
 * Tests what becomes of a patient's limbs when hands take, pull, share and release them, when
 * blows strike them, and when limbs or furniture press on each other. A held limb follows a grab
 * point through customTarget; the helper counts the held limbs in hasCustomTarget and loosens
 * others, and a release has to undo this. The fixture Limbs supplies a patient, two hands and a
 * recorder of blows. Other tests build their own world, and those about the current patient reach
 * it through the shared GameDataController.
 */
#include "tests/game/patient/patient.h"

#include "engine/script/vm.h"
#include "game/patient/fall_detector.h"
#include "game/patient/game_data_controller.h"
#include "game/patient/npc_update_helper.h"

using namespace engine;
using Hestan::ControllerHand;
using Hestan::Grabbable;
using Hestan::OtherGrabBehavior;
using Hestan::TwoHandedDropMechanic;

namespace {
// Records the blows that the body receives.
struct HitCounter : RagdollBehaviour {
    // Written with the namespace, because inside this class the method MuscleHit hides the type of
    // the same name.
    std::vector<engine::MuscleHit> hits;
    void MuscleHit(const engine::MuscleHit& hit, bool) override {
        if (hit.unPin >= 5) hits.push_back(hit); // ignores mere touches
    }
};

struct Ring : NearRing {
    int updates = 0;
    void DoUpdate(float, float) override { ++updates; }
};

// The order of the members matters: the hands and the counter need the patient's world, and the
// two muscles are looked up with limb(), which already runs the world. The hands start 0.8 m to
// either side of the middle and 0.5 m in front of it. A test begins once the body has had another
// half second to settle.
struct Limbs : testing::Test {
    PatientScene scene;
    GameWorld& world = scene.world;
    CaringHand right{world, ControllerHand::Right, {-0.8f, 1, 0.5f}},
        left{world, ControllerHand::Left, {0.8f, 1, 0.5f}};
    HitCounter& counter = scene.body.object().add<HitCounter>();
    Muscle &leftHand = limb("L Hand"), &rightHand = limb("R Hand");
    Limbs() { world.run(0.5); }
    // Has a side effect: each call advances the world by two frames before it looks up the muscle.
    Muscle& limb(const std::string& name) {
        world.frames(2);
        return scene.muscle(name);
    }
    RigidGrab& grab(Muscle& muscle) { return *muscle.transform->get<RigidGrab>(); }
    float mass() const {
        float sum = 0;
        for (auto& muscle : scene.body.muscles) sum += muscle->body->mass();
        return sum;
    }
};
}
DESCRIBE(HitCounter, RagdollBehaviour) {}
DESCRIBE(Ring, Component) {}

TEST_F(Limbs, AreLooseWhileOthersAreHeld) {
    scene.helper.massScale = 2;
    float weight = mass(), spine = scene.muscle("Spine1").maxPinWeight;
    auto isOpen = [](Muscle& hand) { return hand.transform->get<CapsuleCollider>()->isTrigger(); };
    auto expectHeld = [&](std::vector<Muscle*> held, float firmness, const char* when) {
        EXPECT_EQ(scene.helper.hasCustomTarget, int(held.size())) << when;
        EXPECT_TRUE(std::ranges::equal(scene.helper.muscleStack, held, {}, [](auto& m) { return m.get(); })) << when;
        for (Muscle* muscle : {&leftHand, &rightHand}) {
            bool isHeld = std::ranges::count(held, muscle);
            EXPECT_EQ(isOpen(*muscle), isHeld) << when;
            EXPECT_EQ(bool(muscle->customTarget), isHeld) << when;
            // With nobody held, both hands have the full weight 1. With only the left one held, it
            // keeps 1 while the right one drops to 0.04, so that the free arm gives way.
            EXPECT_EQ(muscle->maxPinWeight, isHeld || held.empty() ? 1 : 0.04f) << when;
        }
        EXPECT_NEAR(scene.muscle("Spine1").maxPinWeight, firmness, 1e-5f) << when;
        // Held or released, the total stays at twice the initial one. If each grab multiplied the
        // masses anew, the second would give four times the weight.
        EXPECT_NEAR(mass(), 2 * weight, 0.01f) << when;
    };
    SceneObject &a = world.create("A"), &b = world.create("B");
    a.setPose(leftHand.transform->pose());
    b.setPose(rightHand.transform->pose());
    std::string events;
    scene.helper.OnDragGrabEvent.add([&](std::string name) { events += "+" + name; });
    scene.helper.OnDragReleaseEvent.add([&](std::string name) { events += "-" + name; });
    scene.helper.OnGrabbedEvent(&leftHand, &a);
    expectHeld({&leftHand}, 0.06f, "one hand held");
    scene.helper.OnGrabbedEvent(&rightHand, &b);
    expectHeld({&leftHand, &rightHand}, 0.06f, "both hands held");
    scene.helper.OnReleaseEvent(&rightHand);
    expectHeld({&leftHand}, 0.06f, "one hand released");
    EXPECT_LE(scene.muscle("Spine1").pinWeightMultiplier, 0.8f);
    scene.helper.OnReleaseEvent(&leftHand);
    expectHeld({}, spine, "both hands released");
    EXPECT_EQ(events, "+Bip001 L Hand+Bip001 R Hand-Bip001 R Hand-Bip001 L Hand");
    scene.helper.OnGrabbedEvent(&leftHand, &a);
    // The point vanishes without a release. The next grab of the same hand must replace the old
    // entry; counting it twice would leave hasCustomTarget at 2 and the body loose after the
    // release.
    a.destroyNow();
    scene.helper.OnGrabbedEvent(&leftHand, &b);
    expectHeld({&leftHand}, 0.06f, "pinned again after the first point has disappeared");
    scene.helper.OnReleaseEvent(&leftHand);
    expectHeld({}, spine, "released");
}

TEST_F(Limbs, CanOnlyBeGrabbedByAHandThatTouchesThem) {
    // Within reach, but without touching the limb
    right.target.setPosition(leftHand.transform->position() + Vector3(-0.15f, 0, 0.1f));
    world.run(0.5);
    // The hand is about 0.18 m from the limb. It closes on nothing and is opened again before it
    // takes the limb.
    right.grab();
    EXPECT_FALSE(right.grabber->HoldingItem());
    right.release();
    EXPECT_TRUE(right.take(*leftHand.transform));
    EXPECT_TRUE(grab(leftHand).onGrab);
    EXPECT_EQ(grab(leftHand).heldGrabber, right.grabber);
}

TEST_F(Limbs, LoseTheirItemsOneByOneWhenPulled) {
    RigidGrab& hand = grab(leftHand);
    std::vector<SceneObject*> lost;
    scene.helper.OnPulledOff.add([&](SceneObject* limb, SceneObject* item, Hestan::Grabber* by) {
        EXPECT_EQ(limb, &hand.object());
        EXPECT_EQ(by, right.grabber);
        lost.push_back(item);
    });
    std::vector<SceneObject*> rings;
    // The priorities differ from the order of equipping, so the order in which the rings are lost,
    // 5, 3, 1, can only come from the priorities.
    for (int priority : {1, 5, 3}) {
        Grabbable& ring = world.item("Ring", {3, 1, float(priority)}, Vector3(0.02f));
        ring.grabPriority = priority;
        hand.EquipGrabbable(&ring.object());
        rings.push_back(&ring.object());
    }
    hand.EquipGrabbable(rings[0]);
    EXPECT_EQ(world.logged("Grabbable object is already equipped."), 1u);
    ASSERT_TRUE(right.take(*leftHand.transform));
    counter.hits.clear();
    EXPECT_TRUE(lost.empty());
    right.target.move({-0.6f, 0.5f, 0.6f}, true);
    for (int i = 0; i < 60 && lost.empty(); ++i) world.frames(1);
    // Exactly one item comes off per frame: the loop checks the count first and then advances by
    // one frame.
    for (size_t count = 1; count <= 3; ++count, world.frames(1)) EXPECT_EQ(lost.size(), count);
    EXPECT_EQ(lost, (std::vector{rings[1], rings[2], rings[0]}));
    EXPECT_TRUE(hand.IsEquipGrabbablesEmpty());
    EXPECT_TRUE(counter.hits.empty());
    // The blow must come from letting go of the arm and not from the pull, so the hits are counted
    // before and after the release.
    right.release();
    ASSERT_EQ(counter.hits.size(), 1u);
    EXPECT_EQ(counter.hits[0].muscleIndex, leftHand.index);
    EXPECT_EQ(counter.hits[0].unPin, 10);
    EXPECT_GT(length(counter.hits[0].force), 0.05f);           // newton seconds, from the arm that was pulled
    EXPECT_EQ(right.point.parent(), &right.grabber->object()); // the point is below the hand again
}

TEST_F(Limbs, AreFreeAfterTheirHolderOrItemWasDestroyed) {
    SceneObject &point = world.create("Point"), &ring = world.item("Ring", {3, 1, 0}, Vector3(0.02f)).object();
    point.add<SpringController>();
    grab(leftHand).targetTransform = point;
    grab(leftHand).EquipGrabbable(&ring);
    world.run(0.5);
    EXPECT_EQ(scene.helper.hasCustomTarget, 1);
    point.destroy();
    ring.destroy();
    world.run(0.5);
    EXPECT_EQ(scene.helper.hasCustomTarget, 0);
    EXPECT_TRUE(grab(leftHand).IsEquipGrabbablesEmpty());
    EXPECT_TRUE(right.take(*leftHand.transform));
}

TEST_F(Limbs, SlipOutOfTheHandOnlyAfterADeadlyBlow) {
    ASSERT_TRUE(right.take(*leftHand.transform));
    right.target.move({-0.8f, 0.6f, 0.6f}, true);
    world.run(2);
    EXPECT_TRUE(right.grabber->HoldingItem());
    scene.body.OnHit({0, 0, 1}, {0, 1, 0}, true, true);
    world.frames(3);
    EXPECT_FALSE(right.grabber->HoldingItem());
    // A deadly blow sets this flag on the limbs. Slipping out has to use it up, so that it isn't
    // left over for the next holder.
    EXPECT_FALSE(grab(leftHand).canBePulledOff);
    EXPECT_EQ(scene.helper.hasCustomTarget, 0);
}

TEST_F(Limbs, MoveFromHandToHandWithoutAJolt) {
    ASSERT_TRUE(right.take(*leftHand.transform));
    right.target.move({-0.2f, 0.2f, 0.3f}, true);
    world.run(2);
    Vector3 place = right.point.position();
    counter.hits.clear();
    // The argument true marks a hand-over: the limb is released first and grabbed again without a
    // frame in between. An ordinary release after a pull counts as a blow, but this one must not,
    // and the new point has to take over the place of the old one.
    grab(leftHand).OnReleaseEvent(true);
    grab(leftHand).OnGrabEvent(&left.point, true);
    EXPECT_LT(distance(left.point.position(), place), 1e-3f);
    EXPECT_EQ(leftHand.customTarget, &left.point);
    EXPECT_EQ(right.point.parent(), &right.grabber->object());
    EXPECT_EQ(scene.helper.hasCustomTarget, 1);
    EXPECT_TRUE(counter.hits.empty());
}

TEST_F(Limbs, FollowTheRemainingHand) {
    ASSERT_TRUE(right.take(*leftHand.transform));
    Grabbable& item = *leftHand.transform->get<Grabbable>();
    // With these two settings a second hand may join in, and the item isn't dropped when one of
    // them lets go. The first hand keeps the lead until then.
    item.SecondaryGrabBehavior = OtherGrabBehavior::DualGrab;
    item.TwoHandedDropBehavior = TwoHandedDropMechanic::None;
    left.moveTo(leftHand.transform->position() + Vector3(0, 0.1f, 0.1f), 0.5);
    left.squeeze(0.7f);
    left.grabber->GrabGrabbable(&item, false, nullptr);
    ASSERT_EQ(leftHand.customTarget, &right.point);
    counter.hits.clear();
    right.release();
    EXPECT_EQ(leftHand.customTarget, &left.point);
    EXPECT_EQ(right.point.parent(), &right.grabber->object());
    EXPECT_TRUE(counter.hits.empty());
    left.release();
    EXPECT_FALSE(leftHand.customTarget);
}

TEST_F(Limbs, FollowAnItemThatIsPinnedToThem) {
    Grabbable& cuff = world.item("Cuff", leftHand.transform->toWorld({-0.1f, 0.16f, 0}), Vector3(0.05f));
    cuff.AttachToGrabbable(leftHand.transform->get<Grabbable>(), ControllerHand::None, 5, true, leftHand.transform,
                           PunctureType::Npc);
    right.moveTo(cuff.object().position() + Vector3(0, 0, 0.25f), 0.4); // otherwise the patient's arm is in the way
    right.moveTo(cuff.object().position(), 0.5);
    world.run(0.1);
    right.grab();
    ASSERT_EQ(right.grabber->HeldGrabbable, &cuff);
    // The hand holds only the cuff, but the limb it is attached to has to follow as if it were
    // held itself.
    EXPECT_EQ(leftHand.customTarget, &right.point);
    Vector3 before = leftHand.transform->position();
    right.target.move({-0.2f, 0.3f, 0.2f}, true);
    world.run(2);
    EXPECT_GT(distance(leftHand.transform->position(), before), 0.2f);
    right.release();
    EXPECT_FALSE(leftHand.customTarget);
    EXPECT_EQ(scene.helper.hasCustomTarget, 0);
}

// One hand holds the patient's hand, the other one a cuff on it. Either may grab first and let go first.
TEST_F(Limbs, FollowTheHandThatStillHoldsThemOrTheirItem) {
    Grabbable& limb = *leftHand.transform->get<Grabbable>();
    Grabbable& cuff = world.item("Cuff", leftHand.transform->toWorld({-0.1f, 0.16f, 0}), Vector3(0.05f));
    cuff.AttachToGrabbable(&limb, ControllerHand::None, 5, true, leftHand.transform, PunctureType::Npc);
    left.squeeze(0.7f), right.squeeze(0.7f); // neither grabs nor releases
    auto take = [&](CaringHand& hand, Grabbable& item) {
        hand.moveTo(item.object().position(), 0.5);
        hand.grabber->GrabGrabbable(&item, false, nullptr);
        world.run(0.2);
        // The hand that grabbed last leads, whether it holds the limb or the cuff. A failed
        // ASSERT_ leaves only this lambda, not the test.
        ASSERT_EQ(leftHand.customTarget, &hand.point);
    };
    for (bool limbFirst : {true, false})
        for (bool dropsLimb : {true, false}) {
            SCOPED_TRACE(format("{0} {1}", limbFirst, dropsLimb));
            limbFirst ? take(left, limb) : take(right, cuff);
            limbFirst ? take(right, cuff) : take(left, limb);
            counter.hits.clear();
            CaringHand &first = dropsLimb ? left : right, &last = dropsLimb ? right : left;
            first.grabber->TryRelease();
            world.run(0.2);
            EXPECT_EQ(leftHand.customTarget, &last.point);
            EXPECT_TRUE(counter.hits.empty()) << "the patient isn't jolted";
            last.grabber->TryRelease();
            world.run(0.2);
            EXPECT_FALSE(leftHand.customTarget);
            // The four rounds use the same patient, so each must end with nothing held.
            EXPECT_EQ(scene.helper.hasCustomTarget, 0);
        }
}

// The player survives a change of scenes, for example with their hand on the patient's arm.
TEST_F(Limbs, CanStillBeHeldByTheHandAfterAChangeOfScenes) {
    right.target.survivesScenes = right.hand->object().survivesScenes = true;
    ASSERT_TRUE(right.take(*leftHand.transform));
    // While the hand holds the limb, its point isn't below the hand and would vanish with the
    // patient. It has to return to the hand before the old scene is removed; the reference turns
    // false if the point was destroyed.
    Ref<SceneObject> point = right.point;
    Template::parse(R"({"roots": [{"name": "Room"}]})", "room")->load(world, "room", true);
    world.frames(2);
    ASSERT_TRUE(point) << "the hand has lost its grab point with the patient";
    EXPECT_EQ(point->parent(), &right.grabber->object());
}

TEST_F(Limbs, StayInTheHandWhenThePatientFalls) {
    ASSERT_TRUE(right.take(*leftHand.transform));
    right.target.move({-0.15f, 0.2f, 0.15f}, true);
    world.run(1.5);
    Vector3 before = leftHand.transform->position();
    scene.body.fall();
    world.run(5);
    EXPECT_LT(distance(leftHand.transform->position(), before), 0.3f);
    right.release();
    world.run(8);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
}

TEST_F(Limbs, FollowTheirHandAfterScriptsDestroyedAnotherMuscle) {
    Muscle& head = limb("Head");
    // The destroyed muscle must come before the hand in the list, or its removal couldn't disturb
    // the hand's index. A mixed-up index could also show in the mass checked at the end, since
    // grabbing a limb sets masses.
    ASSERT_LT(head.index, rightHand.index);
    float mass = rightHand.body->mass();
    head.destroy();
    world.frames(2);
    ASSERT_TRUE(left.take(*rightHand.transform));
    EXPECT_EQ(rightHand.customTarget, &left.point);
    EXPECT_EQ(scene.helper.hasCustomTarget, 1);
    EXPECT_NEAR(rightHand.body->mass(), mass, 1e-4f);
}

TEST_F(Limbs, CanBeConfiguredByScripts) {
    Vm vm;
    vm.setGlobal("helper", Value(scene.helper));
    vm.setGlobal("body", Value(scene.body));
    // The script sets `lost` and `killed` without `local`, which makes them globals that the test
    // can read from the Vm afterwards. The two handlers run only when the calls below raise their
    // events.
    vm.run(R"(
        local spine = helper.muscleProps[2]
        spine.muscleWeight = 0.5
        helper:ApplyMuscleProp(spine)
        assert(spine.muscle.maxPinWeight == 0.5)
        helper:ApplyMuscleProps(helper.originMuscleProps)
        assert(spine.muscle.maxPinWeight == 1)
        helper:RegisterPulledOffEvent(function(limb, item) lost = item.name end)
        body.OnHitEvent = function(force, point, isDead) killed = isDead end)");
    grab(leftHand).EquipGrabbable(&world.item("Ring", {3, 1, 0}).object());
    scene.helper.OnDisPulledOff(&grab(leftHand), grab(leftHand).PopEquipGrabbable(), nullptr);
    scene.body.OnHit({0, 0, 1}, {0, 1, 0}, true, true);
    EXPECT_EQ(vm.global("lost"), Value("Ring"));
    EXPECT_EQ(vm.global("killed"), Value(true));
    EXPECT_TRUE(grab(leftHand).canBePulledOff); // the limbs are notified, too
}

TEST_F(Limbs, AreReleasedWhenTheHandOrThePatientIsDestroyed) {
    ASSERT_TRUE(right.take(*leftHand.transform));
    ASSERT_TRUE(left.take(*rightHand.transform));
    // One hand disappears without letting go: its limb is released while the other one stays held.
    // Then the patient disappears, and the remaining hand has to get its point back.
    left.hand->object().destroyNow();
    world.frames(3);
    EXPECT_EQ(scene.helper.hasCustomTarget, 1);
    scene.patient.destroyNow();
    world.frames(2);
    EXPECT_EQ(right.point.parent(), &right.grabber->object());
    EXPECT_FALSE(right.grabber->HoldingItem());
}

TEST(GrabPointSpring, AmplifiesTheMovementOfTheHand) {
    // A long frame together with a stiff spring is the hard case, in which a simple step-by-step
    // integration could overshoot more and more.
    for (float frame : {1 / 72.0f, 1 / 20.0f})
        for (float stiffness : {10.0f, 1000.0f}) {
            TestWorld world;
            SceneObject &hand = world.create("Hand"), &anchor = world.create("Anchor"), &point = world.create("Point");
            anchor.setPosition({0, 1, 0});
            point.setPosition({0, 1, 0});
            auto& spring = point.add<SpringController>();
            spring.controlPointC = hand;
            spring.attachedPoint = anchor;
            spring.springStiffness = stiffness;
            // The hand's way is amplified by the ratio of the two stiffnesses, here 1.5: 0.2 m to
            // the side become 0.3 and 0.1 m upwards become 0.15, so the point ends at (0.3, 1.15,
            // 0). The damping grows with the root of the stiffness: 2 for 10 and 20 for 1000.
            spring.controlStiffness = stiffness * 1.5f;
            spring.damping = 2 * std::sqrt(stiffness / 10);
            // Called before the hand moves, since the way of the hand counts from here.
            spring.TakeControl();
            hand.setPose({0.2f, 0.1f, 0}, euler(0, 90, 0));
            world.run(5, frame);
            EXPECT_LT(distance(point.position(), Vector3(0.3f, 1.15f, 0)), 0.005f) << frame << ", " << stiffness;
            EXPECT_LT(angle(point.rotation(), euler(0, 90, 0)), 0.1f);
            EXPECT_TRUE(spring.IsConnected());
            spring.ReleaseControl();
            spring.ResetSpring();
            // After the release the hand may go anywhere: the point stays at 0.3 instead of
            // following it, and the stiffness is back at 10, also in the rounds with 1000.
            hand.setPosition({5, 0, 0});
            world.run(1, frame);
            EXPECT_NEAR(point.position().x, 0.3f, 0.005f);
            EXPECT_EQ(spring.springStiffness, 10);
        }
}

// --- blows

TEST_F(Limbs, FifthBlowKillsAtTheLatest) {
    auto& relay = *leftHand.transform->get<MuscleCollisionBroadcaster>();
    int deaths = 0, blows = 0;
    scene.body.OnHitEvent.add([&](Vector3, Vector3, bool isDead, bool isHit) { deaths += isDead, blows += isHit; });
    auto strike = [&] { relay.Hit(1, {0, 0, 50}, leftHand.transform->position()); };
    counter.hits.clear();

    for (double ago : {0.0, 29.0}) { // seconds; scripts protect a patient for half a minute
        scene.body.hit_time = world.realTime() - ago;
        strike();
        EXPECT_EQ(blows, 0) << ago;
    }
    scene.body.hit_time = -30;
    relay.Hit(1, {0, 0, 50}, leftHand.transform->position(), false, false);
    EXPECT_EQ(relay._cumulativeTimes, 0);

    int maxBlows = 0;
    // Thirty lives, because the number of blows until death may differ; the longest must take more
    // than two and at most five. The limit of ten blows ends the inner loop if death never comes.
    for (int life = 0; life < 30; ++life) {
        blows = deaths = 0;
        while (scene.body.state == RagdollController::State::Alive && blows < 10) strike();
        EXPECT_EQ(deaths, 1);
        EXPECT_EQ(relay._cumulativeForce + float(relay._cumulativeTimes), 0) << "the next life begins with old blows";
        maxBlows = std::max(maxBlows, blows);
        strike(); // the dead patient reacts, but doesn't die again
        EXPECT_EQ(deaths, 1);
        relay._cumulativeForce = 0, relay._cumulativeTimes = 0;
        scene.body.state = RagdollController::State::Alive;
    }
    EXPECT_GT(maxBlows, 2);
    EXPECT_LE(maxBlows, 5);
    for (auto& hit : counter.hits) EXPECT_NEAR(length(hit.force), 67.9f, 0.1f); // any blow pushes equally hard
    // With a threshold of 0 the patient can't die of blows: twenty of them, four times the usual
    // maximum, leave them alive.
    relay.deathThreshold = 0;
    for (int i = 0; i < 20; ++i) strike();
    EXPECT_EQ(scene.body.state, RagdollController::State::Alive);
}

TEST_F(Limbs, AreNotHurledAwayByAKnockout) {
    scene.body.hit_time = -30;
    leftHand.transform->get<MuscleCollisionBroadcaster>()->Hit(1, {0, 68, 0}, leftHand.transform->position(), false,
                                                               true, true);
    ASSERT_EQ(scene.body.state, RagdollController::State::Dead);
    // Measured without a frame in between, so it shows what the blow itself gave to the hand.
    EXPECT_LT(length(leftHand.body->velocity()), 7);
}

// --- the current patient

TEST(CurrentPatient, HeldPropsPassThroughTheirHead) {
    PatientScene scene;
    scene.world.frames(1);
    auto& data = GameDataController::Instance();
    Collider& head = *scene.muscle("Head").transform->get<Collider>();
    auto colliderOf = [&](const char* name) -> Collider& {
        return *scene.world.item(name, {3, 1, 0}).object().get<Collider>();
    };
    Collider &spoon = colliderOf("Spoon"), &fork = colliderOf("Fork"), &cup = colliderOf("Cup");
    // There is no patient yet, so the props are only remembered. The spoon appears twice and the
    // cup is destroyed before its turn, and neither may do harm when the list is applied after
    // SetNpc. The fork is taken off it again in time.
    data.IgnoreHeadCollisionQueue({spoon, fork, spoon, cup});
    data.IgnoreHeadCollision({fork}, false); // released before there was a patient
    cup.object().destroyNow();
    scene.world.frames(2);
    EXPECT_FALSE(spoon.ignores(head));
    data.SetNpc(scene.patient.childAt(0));
    scene.world.frames(1);
    EXPECT_TRUE(spoon.ignores(head));
    EXPECT_FALSE(fork.ignores(head));
    data.IgnoreHeadCollision({spoon}, false);
    scene.world.frames(2);
    EXPECT_FALSE(spoon.ignores(head));
    EXPECT_EQ(data.GetNpc(), scene.patient.childAt(0));
    // Reset forgets the patient but not what is held. The spoon is released in the meantime, so
    // only the fork passes through the head once a patient is set again.
    data.IgnoreHeadCollision({spoon, fork}, true); // held again
    data.Reset();
    EXPECT_FALSE(data.GetNpc());
    data.IgnoreHeadCollision({spoon}, false); // released while there is no patient
    EXPECT_FALSE(spoon.ignores(head));
    data.SetNpc(scene.patient.childAt(0));
    scene.world.frames(1);
    EXPECT_FALSE(spoon.ignores(head));
    EXPECT_TRUE(fork.ignores(head)) << "the fork is still held";
}

// Otherwise a lolly that is released in front of an oxygen mask would be stuck between mask and face.
TEST(CurrentPatient, LetsPropsOutOfTheirHead) {
    PatientScene scene;
    scene.world.frames(1);
    auto& data = GameDataController::Instance();
    data.SetNpc(scene.patient.childAt(0));
    Collider& head = *scene.muscle("Head").transform->get<Collider>();
    SceneObject& lolly = scene.world.item("Lolly", head.bounds().center).object();
    Collider& collider = *lolly.get<Collider>();
    data.IgnoreHeadCollisionQueue({collider});
    // The lolly is released in the middle of the head. If the collision came back at once, the two
    // would be pushed apart, so it stays off until the lolly is outside.
    data.IgnoreHeadCollision({collider}, false);
    EXPECT_TRUE(collider.ignores(head));
    lolly.setPosition({3, 1, 0});
    scene.world.frames(2);
    EXPECT_FALSE(collider.ignores(head));
}

TEST(CurrentPatient, IsNotAffectedWhenAnotherPatientIsGrabbed) {
    PatientScene scene;
    SceneObject &ward = scene.world.create("Ward"), &other = PatientScene::place(scene.world, {3, 0, 0});
    // Both patients get a common parent, so a search from there downwards could find the first
    // patient's helper instead of the other one's.
    for (SceneObject* patient : {&scene.patient, &other}) patient->setParent(&ward);
    scene.world.run(0.3);
    SceneObject& point = scene.world.create("Point");
    point.add<SpringController>();
    other.inChildren<PatientRagdoll>()->find("Bip001 L Hand")->transform->get<RigidGrab>()->OnGrabEvent(&point, false);
    EXPECT_EQ(scene.helper.hasCustomTarget, 0);
    EXPECT_EQ(other.inChildren<RagdollMuscleHelper>()->hasCustomTarget, 1);
}

TEST(CurrentPatient, FallsAloneWhenStruck) {
    PatientScene scene;
    SceneObject &ward = scene.world.create("Ward"), &other = PatientScene::place(scene.world, {3, 0, 0});
    for (SceneObject* patient : {&scene.patient, &other}) patient->setParent(&ward);
    auto& body = *other.inChildren<PatientRagdoll>();
    auto& blows = other.add<ColliderController>();
    blows.KnockdownThread = blows.coolTime = 0.5f;
    // The world runs for longer than the cool time. The ball then needs about 0.12 s for the metre
    // to the patient at 8 m/s, well within the 0.4 s.
    scene.world.run(0.6);
    blows.rigidbody = body.find("Bip001 Spine1")->body;
    SceneObject& ball = scene.world.box("Ball", {3, 1.1f, 1}, Vector3(0.15f), 2);
    ball.setLayer(Layers::number("Grabbable"));
    ball.get<Body>()->setVelocity({0, 1, -8});
    scene.world.run(0.4);
    EXPECT_EQ(body.posture(), RagdollController::Posture::Fallen);
    EXPECT_EQ(scene.body.posture(), RagdollController::Posture::Standing);
}

TEST(CurrentPatient, UpdatesZonesAndRingsOncePerFrame) {
    PatientScene scene;
    scene.world.frames(1);
    auto& updater = *scene.patient.inChildren<NpcUpdateHelper>();
    auto& zone = scene.muscle("Head").transform->add<Hestan::SnapZone>();
    auto& ring = scene.world.create("Ring").add<Ring>();
    updater.RegisterNearRingHelper(&ring);
    // Registered a second time: three frames must still give three updates, not six.
    updater.RegisterNearRingHelper(&ring);
    scene.world.frames(3);
    EXPECT_EQ(ring.updates, 3);
    EXPECT_EQ(zone.UpdateHelper, &updater);
    updater.isEnabled = false;
    scene.world.frames(3);
    EXPECT_EQ(ring.updates, 3);
}

TEST_F(Limbs, ComeBackWhenThePlayerCrossedThem) {
    for (const char* foot : {"L Foot", "R Foot"}) {
        SCOPED_TRACE(foot);
        ASSERT_TRUE(right.take(*limb(foot).transform));
        float begin = foot[0] == 'L' ? -60 : -120, radius = 0.3f, height = 0.15f; // degrees around the body, metres
        // Leads the foot in seven steps through half a circle of 0.3 m around the body. The left
        // foot goes from -60 to 120 degrees, the right one from -120 to 60. Multiples of 30 are
        // exact in a float, so the last angle is reached.
        for (float angle = begin; angle <= begin + 180; angle += 30)
            right.moveTo(angleAxis(angle, up) * forward * radius + up * height, 0.25);
        right.release();
        right.moveTo({-2, 1, 2}, 0.2);
        EXPECT_TRUE(world.runUntil([&] { return scene.worst() < 0.05f; }, 3)) << scene.worstMuscle();
    }
}

// A negative distance asks for penetration: the limbs count as overlapping once two of their
// colliders reach more than 3 cm into each other. Contact and slight pressing are allowed.
static bool overlap(const Muscle& one, const Muscle& other) {
    constexpr float depth = 0.03f; // metres that a hand can press them into each other
    for (Collider* a : one.transform->all<Collider>())
        for (Collider* b : other.transform->all<Collider>())
            if (areNear(*a, *b, -depth)) return true;
    return false;
}

TEST_F(Limbs, DontPassThroughEachOther) {
    using enum RagdollController::State;
    struct Pull {
        RagdollController::State state;
        const char *held, *towards, *limb, *obstacle;
    };
    for (auto [state, held, towards, limb, obstacle] : {Pull{Alive, "L Forearm", "Spine1", "L Forearm", "Spine1"},
                                                        Pull{Dead, "L Calf", "R Calf", "L Thigh", "R Thigh"}}) {
        scene.body.state = state;
        world.run(3);
        SceneObject& point = world.create("Point");
        point.setPose(scene.muscle(held).transform->pose());
        Vector3 begin = point.position(), way = scene.muscle(towards).transform->position() - begin;
        scene.helper.OnGrabbedEvent(&scene.muscle(held), &point);
        int overlapping = 0;
        for (int i = 0; i < 144; ++i) {
            // The point reaches the place of `towards` after 36 frames, goes on for the same
            // distance again and stays there from frame 72, so the limb is pressed against the
            // obstacle for the remaining 72 frames.
            point.setPosition(begin + way * std::min(float(i) / 36, 2.0f));
            world.frames(1);
            overlapping += overlap(scene.muscle(limb), scene.muscle(obstacle));
        }
        EXPECT_EQ(overlapping, 0) << limb;
        scene.helper.OnReleaseEvent(&scene.muscle(held));
    }
}

TEST(Patient, GetsUpWithoutAnArmThroughTheHips) {
    PatientScene scene;
    scene.world.run(0.5);
    scene.body.fall();
    scene.muscle("Spine1").body->setVelocity({1.5f, 0, 0}); // onto an arm
    int overlapping = 0;
    EXPECT_TRUE(scene.world.runUntil(
        [&] {
            // The condition is evaluated while the world runs, so it also serves to count overlaps
            // on the way up, not just at the end.
            for (const char* arm : {"L Forearm", "R Forearm"})
                overlapping += overlap(scene.muscle("Pelvis"), scene.muscle(arm));
            return scene.body.posture() == RagdollController::Posture::Standing;
        },
        10));
    EXPECT_EQ(overlapping, 0);
}

TEST(Patient, KeepsTheJointsWithinTheirLimitsWhileFurniturePressesOnAnArm) {
    PatientScene scene;
    SceneObject& stool = scene.world.box("Stool", {0, 0.23f, 0}, {0.36f, 0.46f, 0.36f});
    scene.body.sit(stool);
    scene.world.run(1);
    Vector3 end = scene.muscle("L Forearm").transform->position(), begin = end + forward * 0.7f;
    SceneObject& board = scene.world.box("Board", begin, {0.3f, 0.5f, 0.1f}, 10);
    // A kinematic body follows moveTo and isn't pushed back, so the arm has to give way. The board
    // comes from 0.7 m in front and ends where the forearm was.
    board.get<Body>()->setKinematic(true);
    for (int i = 1; i <= 72; ++i) {
        board.get<Body>()->moveTo(lerp(begin, end, float(i) / 72));
        scene.world.frames(1);
    }
    int turned = 0; // frames; an arm that slips off the board may swing past its limit for two of them
    for (int i = 0; i < 360; ++i) {
        scene.world.frames(1);
        turned += scene.worstTwist() > 15;
    }
    EXPECT_LT(turned, 10);
}
