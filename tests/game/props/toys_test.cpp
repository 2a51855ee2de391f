/*
 * Plays props that act on a patient, and a few toys, in a simulated world. The Toys fixture builds
 * a small patient with a head collider and its mouth at the origin, registers it as the current
 * one and turns gravity off. The tests then move or squeeze test hands, or call a prop's start
 * methods, advance frames and compare the callbacks, collider states and positions that result.
 * Some set the clock's scale to 0 to check that a paused game ignores the hands.
 */
#include "engine/script/vm.h"
#include "game/patient/game_data_controller.h"
#include "game/patient/patient_eyes.h"
#include "game/props/auto_car.h"
#include "game/props/feed_controller.h"
#include "game/props/flamethrower_detector.h"
#include "game/props/sleepy_bubble.h"
#include "game/props/spray_detector.h"
#include "game/props/vision_stick.h"
#include "game/props/water_gun.h"
#include "tests/support/player.h"

using namespace engine;
using Hestan::ControllerHand;

namespace {
struct Toys : testing::Test {
    // Members are initialised in the order of their declaration, and the references below come
    // from calls on the world and on each other, so this order must be kept.
    GameWorld world;
    Vm vm;
    // A patient's head, with its mouth at the origin.
    SceneObject& top = world.create("Patient");
    SceneObject& figure = world.create("b_00001_1", &top);
    SceneObject& head = world.create("Bip001 Head", &world.create("RagdollRoot", &top));
    ExtensionsBehaviourTree& bridge = figure.add<ExtensionsBehaviourTree>();

    Toys() {
        physics().gravity = Vector3(0);
        bridge.mouthCenter = figure;
        head.add<SphereCollider>().setRadius(0.1f);
        GameDataController::Instance().SetNpc(&figure);
    }
    PropItem& prop(PropType type, const Vector3& at) {
        auto& item = world.box("Prop", at, Vector3(0.02f)).add<PropItem>();
        item.propType = type;
        return item;
    }
};
}

TEST_F(Toys, TheMouthOpensForFoodChewsOnceAndClosesWhenItIsReleased) {
    auto& item = world.item("Food", {0, 0, -1}, Vector3(0.02f));
    auto& food = item.object().add<FeedController>();
    std::string events;
    food.InitCallBack([&] { events += "open "; }, [&] { events += "close "; }, [&](bool) { events += "chew "; });
    TestHand hand(world, ControllerHand::Right, {0, 0, -1});
    hand.grab();
    ASSERT_TRUE(item.BeingHeld);
    world.frames(2);
    Collider& skull = *head.get<Collider>();
    Collider& own = *item.object().get<Collider>();
    // The mouth is at the centre of the head's collider, which has a radius of 0.1 m. Food could
    // not get there if the two collided, so the pair is ignored while the food is held and
    // restored on release.
    EXPECT_TRUE(own.ignores(skull));
    hand.moveTo({0, 0, -0.15f}, 0.5);
    EXPECT_EQ(events, "open ");
    hand.release();
    EXPECT_EQ(events, "open close ");
    EXPECT_FALSE(own.ignores(skull));
    hand.grab();
    ASSERT_TRUE(item.BeingHeld);
    hand.moveTo({0, 0, -1}, 0.5);
    // Grabbing the food near the mouth and pulling it away may add events of its own. The text is
    // set back to a known beginning so that the next checks see only what follows.
    events = "open close ";
    world.clock.scale = 0;
    hand.moveTo({0, 0, 0}, 0.5);
    EXPECT_EQ(events, "open close ") << "the game is paused";
    world.clock.scale = 1;
    hand.moveTo({0, 0, 0}, 0.5);
    // The food stays at the mouth for a while longer, yet a second chew must not come. After
    // chewing, the release below adds no "close" either.
    world.run(0.3);
    EXPECT_EQ(events, "open close open chew ");
    hand.release();
    EXPECT_EQ(events, "open close open chew ");
}

TEST_F(Toys, ASprayFindsThePropsInItsCone) {
    auto& can = world.item("Can", {0, 0, -3});
    auto& spray = can.object().add<SprayDetector>();
    SceneObject& nozzle = world.create("Nozzle", &can.object());
    spray.vertex = nozzle;
    spray.detectionTypes = {PropType::Foxtail};
    SceneObject& trigger = world.create("Trigger", &can.object());
    spray.triggerTransform = trigger;
    spray.maxAngle = {30, 0, 0};
    world.create("effect", &can.object()).setActive(false);
    // Positions are relative to the nozzle, with z along the spray. At 0.5 m, 0.1 m to the side is
    // about 11 degrees and found, while 0.18 m is about 20 degrees and not. Close to the nozzle
    // the range is wider: 5 cm behind it, or 8 cm beside it, still counts, but 30 cm behind
    // doesn't.
    struct {
        Vector3 at;
        bool isFound;
    } cases[] = {{{0, 0, 0.5f}, true},    {{0, 0, -0.05f}, true}, {{0.08f, 0, 0.02f}, true}, {{0.18f, 0, 0.5f}, false},
                 {{0.1f, 0, 0.5f}, true}, {{0, 0, 1.2f}, false},  {{0, 0, -0.3f}, false}};
    std::vector<PropItem*> props;
    for (auto& c : cases) props.push_back(&prop(PropType::Foxtail, Vector3(0, 0, -3) + c.at));
    prop(PropType::Stone, {0, 0, -2.6f});
    std::vector<Ref<PropItem>> found;
    spray.InitCallBack([&](const std::vector<Ref<PropItem>>& list) { found = list; });
    TestHand hand(world, ControllerHand::Right, {0, 0, -3});
    hand.grab();
    ASSERT_TRUE(can.BeingHeld);
    world.frames(2);
    EXPECT_TRUE(found.empty()); // it is held, but does not spray
    // Holding the can may have moved or turned it. The nozzle is put back so that the positions in
    // the table hold exactly.
    nozzle.setPose({0, 0, -3}, noRotation);
    spray.StartSpray();
    world.frames(1);
    for (size_t i = 0; i < props.size(); ++i)
        EXPECT_EQ(std::find(found.begin(), found.end(), props[i]) != found.end(), cases[i].isFound) << i;
    EXPECT_TRUE(can.object().child("effect")->isActive());
    world.clock.scale = 0; // the trigger operates a menu
    world.input->RightTrigger = 1;
    world.frames(2);
    EXPECT_LT(angle(trigger.localRotation(), noRotation), 0.1f);
    world.clock.scale = 1;
    world.frames(2);
    // The trigger is fully pulled, so the part turns by the whole maxAngle, 30 degrees about x.
    EXPECT_NEAR(angle(trigger.localRotation(), noRotation), 30, 0.1f);
    hand.release();
    // The list keeps its last content when no call comes, so it is emptied here; anything in it
    // afterwards would be a report made after the release.
    found.clear();
    world.frames(2);
    EXPECT_TRUE(found.empty());
    EXPECT_FALSE(can.object().child("effect")->isActive());
}

TEST_F(Toys, ASprayVibratesInTheHandThatPullsItsTrigger) {
    TestHand right(world, ControllerHand::Right, {1, 0, 0}), left(world, ControllerHand::Left, {-1, 0, 0});
    std::vector<ControllerHand> vibrated;
    for (TestHand* hand : {&right, &left}) {
        auto& can = world.item("Can", hand->target.position());
        auto& spray = can.object().add<SprayDetector>();
        spray.vertex = can.object();
        world.frames(2);
        hand->grab();
        world.frames(2);
        auto key = world.input->onVibrationRequested.add(
            [&](float, float, float, ControllerHand side) { vibrated.push_back(side); });
        // The first can is still held during the second pass, so both triggers are opened before
        // one is pulled. Otherwise the wrong hand could vibrate too.
        world.input->RightTrigger = world.input->LeftTrigger = 0;
        (hand->right ? world.input->RightTrigger : world.input->LeftTrigger) = 0.5f;
        vibrated.clear();
        world.frames(1);
        EXPECT_EQ(vibrated, std::vector{hand->grabber->HandSide});
        // A listener left from the first pass would record each vibration of the second one twice,
        // and the comparison expects a single entry.
        world.input->onVibrationRequested.removeKey(key);
    }
}

TEST_F(Toys, ASprayWorksWhenAScriptPutsItIntoAHand) {
    TestHand hand(world, ControllerHand::Right, {0, 0, -0.3f});
    // The grip closes before the can exists, so the hand can't have picked it up by itself. The
    // direct GrabGrabbable call is what puts it there.
    hand.squeeze(1);
    world.frames(2);
    auto& can = world.item("Can", {0, 0, -0.3f});
    auto& spray = can.object().add<SprayDetector>();
    spray.vertex = can.object();
    spray.detectionTypes = {PropType::Foxtail};
    PropItem& near = prop(PropType::Foxtail, Vector3(0));
    vm.setGlobal("spray", Value(&spray));
    vm.run("spray:InitCallBack(function(list) reached = list end)");
    hand.grabber->GrabGrabbable(&can, false, nullptr);
    spray.StartSpray();
    world.frames(2);
    EXPECT_EQ(vm.run("return #reached").whole(), 1);
    near.object().setPosition({5, 0, 0});
    world.frames(2);
    // There is no new call, but the script still has the list, which is updated.
    EXPECT_EQ(vm.run("return #reached").whole(), 0);
}

TEST_F(Toys, AFlameReportsPropsIceAndAPatientUnderTreatment) {
    figure.add<GraphOwner>();
    figure.add<Blackboard>();
    // The fixture added the bridge before the graph owner and the blackboard existed, so it is
    // reset now that they do.
    bridge.ManuallyResetComponent();
    head.setLayer(Layers::number("Ragdoll"));
    auto& thrower = world.item("Thrower", {0, 0, -0.5f});
    auto& flame = thrower.object().add<FlamethrowerDetector>();
    SceneObject& nozzle = world.create("Nozzle", &thrower.object());
    flame.vertex = nozzle;
    flame.detectionTypes = {PropType::Virus, PropType::Ice};
    PropItem &virus = prop(PropType::Virus, {0.02f, 0, 0.2f}), &ice = prop(PropType::Ice, {0, 0.03f, 0.3f});
    // Of a listed type, but 0.5 m ahead of the nozzle and 0.5 m to the side, which is 45 degrees
    // off the axis. It must stay out of the count of two.
    prop(PropType::Virus, {0.5f, 0, 0});
    SceneObject& shard = world.box("shard", {0, 0, 0.1f}, Vector3(0.02f));
    shard.setTag("IceShell");
    size_t props = 0, shards = 0;
    int burns = 0;
    flame.InitCallBack([&] { ++burns; }, [&](const FlamethrowerDetector::Props& list) { props = list.size(); },
                       [&](const FlamethrowerDetector::Colliders& list) { shards = list.size(); });
    TestHand hand(world, ControllerHand::Left, {0, 0, -0.5f});
    hand.grab();
    ASSERT_TRUE(thrower.BeingHeld);
    nozzle.setPose({0, 0, -0.5f}, noRotation);
    flame.Fire(true);
    world.frames(1);
    EXPECT_EQ(props, 2u);
    EXPECT_EQ(shards, 1u);
    // The head is already in the flame here. It is reported only once the blackboard says that
    // treatment is under way, and then once for the one frame.
    EXPECT_EQ(burns, 0);
    bridge.AddBlackboardVariable("is_treatment", true);
    bridge.SetBlackboardVariable("is_treatment", true);
    world.frames(1);
    EXPECT_EQ(burns, 1);
    hand.release();
    world.frames(2);
    EXPECT_EQ(burns, 1);
    EXPECT_TRUE(virus.isAlive() && ice.isAlive());
}

TEST_F(Toys, SnivelTearsWhenItIsPulledTooFar) {
    vm.run("torn = 0 strand = {on_pull_down = function() torn = torn + 1 end}");
    auto& tail = world.item("Tail", {0, 0, -1}, Vector3(0.02f));
    SceneObject &nose = world.create("Nose"), &bones = world.box("Bones", {3, 0, 0}, Vector3(0.01f));
    auto& snivel = world.create("Snivel").add<SnivelControll>();
    auto& own = snivel.object().add<ExtensionsBehaviourTree>();
    own.SetLuaObject(vm.global("strand").table());
    snivel.enc = own, snivel.TailGrabbable = tail, snivel.StartTransform = nose, snivel.EndTransform = tail.object(),
    snivel.BoneRoot = bones;
    nose.setPosition({0, 0, -1});
    TestHand hand(world, ControllerHand::Right, {0, 0, -1});
    hand.grab();
    ASSERT_TRUE(tail.BeingHeld);
    hand.moveTo({0, 0, -1.45f}, 0.5);
    EXPECT_FALSE(bones.get<Collider>()->isEnabled());
    hand.release();
    EXPECT_TRUE(bones.get<Collider>()->isEnabled());
    EXPECT_TRUE(snivel.IsAttach);
    // Pulling to 0.45 m from the nose left the strand whole. The nose now moves to 0.4 m from the
    // tail, so the next pull to z = -1.7 stretches it to about 0.65 m, beyond the limit.
    nose.setPosition(tail.object().position() + Vector3(0, 0, 0.4f));
    hand.grab();
    hand.moveTo({0, 0, -1.7f}, 0.5);
    EXPECT_FALSE(snivel.IsAttach);
    // The extra frames show that the script is told once, and not again in each frame after the
    // tear.
    world.frames(3);
    EXPECT_EQ(vm.global("torn").whole(), 1);
}

TEST_F(Toys, ACarRepeatsItsPathAndStandsStillWithoutOne) {
    auto &car = world.create("Car").add<AutoCar>(), &lost = world.create("Lost").add<AutoCar>();
    car.points = {{5, 0, 0}, {6, 0, 0}, {6, 0, 1}};
    std::vector<int> order;
    for (int i = 0; i < 200 && order.size() < 5; ++i) {
        world.frames(1);
        // Records an index only when it changes, so frames spent on the way to one point add
        // nothing. The sequence 0, 1, 2, 0, 1 shows the wrap from the last point to the first, and
        // the loop's limit of 200 frames ends the test if the car gets stuck.
        if (order.empty() || order.back() != car.currentPointIndex) order.push_back(car.currentPointIndex);
    }
    EXPECT_EQ(order, (std::vector{0, 1, 2, 0, 1}));
    EXPECT_EQ(lost.object().position(), Vector3(0));
}

TEST_F(Toys, WaterDropsAreReusedAndVanishAfterTheTrigger) {
    SceneObject& nozzle = world.create("Nozzle");
    nozzle.setPosition({0, 5, 0});
    auto& gun = world.itemWith<WaterGun>("Gun", {0, 8, 0});
    gun.firePoint = nozzle;
    gun.waterDropTemplate = Template::parse(
        R"({"name": "Drop", "components": [{"type": "engine.Body", "mass": 0.005}, {"type": "engine.SphereCollider"}]})",
        "Drop");
    // Unused drops remain in the world as inactive objects, so only active ones are counted as
    // flying.
    auto flying = [&] {
        int count = 0;
        world.each<WaterDrop>([&](WaterDrop& drop) { count += drop.isActive(); });
        return count;
    };
    world.frames(3);
    EXPECT_EQ(flying(), 0);
    gun.OnTrigger(1);
    world.run(5);
    // After five seconds of firing the number has settled near 20, so drops vanish as fast as new
    // ones appear.
    EXPECT_NEAR(flying(), 20, 4);
    world.each<WaterDrop>(
        [](WaterDrop& drop) { EXPECT_TRUE(!drop.isActive() || drop.sphereCollider->radius() == drop.width / 2); });
    // The first position is the far end of the jet: at full length it lies 0.8 m from the nozzle.
    auto jet = [&] { return gun.currentWaterLine->lineRenderer->positions.front(); };
    Vector3 end = jet();
    // These frames last no time, so a jet that grew by a fixed amount per frame would move here.
    // The loop below checks the same at three frame rates, where length and number of points must
    // agree.
    world.frames(40, 0);
    EXPECT_EQ(jet(), end) << "the game is paused";
    for (float rate : {15.0f, 72.0f, 144.0f}) {
        world.run(2, 1 / rate);
        EXPECT_NEAR(distance(jet(), nozzle.position()), 0.8f, 0.05f) << rate;
        EXPECT_EQ(gun.currentWaterLine->lineRenderer->positions.size(), 30u) << rate;
    }
    gun.OnRelease();
    world.run(1.1);
    EXPECT_EQ(flying(), 0);
    gun.OnTrigger(1);
    world.frames(3);
    EXPECT_LT(distance(jet(), nozzle.position()), 0.2f) << "a new jet begins at the nozzle";
}
