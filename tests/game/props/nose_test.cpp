/*
 * Builds small weightless worlds, lets simulated frames run and then compares what scripts heard,
 * how fast bodies move or whether colliders are on. The bubble test gathers script callbacks in
 * one Lua string, the popping test adds up the force curve by itself to get the speeds it expects,
 * and the strand test steers two hands that hold the ends. The last two repeat at three frame
 * rates, because their results must not depend on the length of a step.
 */
#include "engine/script/vm.h"
#include "game/hands/interaction_finger.h"
#include "game/props/sleepy_bubble.h"
#include "tests/game/patient/patient.h"

using namespace engine;
using namespace Hestan;

TEST(SleepyBubble, ReportsThePropOrFingerThatTouchesIt) {
    GameWorld world;
    Vm vm;
    physics().gravity = Vector3(0);
    // A handler made by say('prop ') appends "prop Bubble " when it gets the owner table first and
    // the bubble second. With another table it appends "prop ? ", so the text checks both
    // arguments.
    vm.run(
        "heard = '' owner = {} function say(what) return function(table, bubble) heard = heard .. what .. (table == owner and bubble.name or '?') .. ' ' end end");
    auto said = [&](const char* what) {
        return Keep<Function>(vm.run(std::string("return say('") + what + "')").function());
    };
    SceneObject& bubble = world.create("Bubble");
    bubble.add<SphereCollider>().setRadius(0.05f);
    bubble.get<Collider>()->setTrigger(true);
    bubble.add<SleepyBubble>();
    // A prop reports only while BrokenAble is set, a finger reports either way, and with both the
    // prop comes first.
    struct {
        bool isBreaking, hasFinger;
        const char* answer;
    } cases[] = {{true, false, "prop Bubble "},
                 {false, false, ""},
                 {false, true, "finger Bubble "},
                 {true, true, "prop Bubble finger Bubble "}};
    for (auto& c : cases) {
        // The collider is on a child.
        SceneObject &object = world.create("Thing"), &part = world.box("Part", {0, 0, 0}, Vector3(0.02f));
        object.add<Body>();
        part.setParent(&object);
        auto& prop = object.add<PropItem>();
        prop.BrokenAble = c.isBreaking;
        prop.luaObject = Keep<Table>(vm.global("owner").table()), prop.luaOnHitSleepyBubble = said("prop ");
        if (c.hasFinger) {
            auto& finger = object.add<InteractionFinger>();
            finger.luaObject = prop.luaObject, finger.luaOnHitSleepyBubble = said("finger ");
        }
        // The string grows with each report, so it is emptied for each case. The exact comparison
        // below also fails if a thing that stays in the bubble for three frames is reported twice.
        vm.run("heard = ''");
        world.frames(3);
        EXPECT_EQ(vm.global("heard").text(), c.answer);
        // The bubble is shared by all cases. The thing has to leave it before the next one is
        // created in the same place.
        object.destroyNow();
        world.frames(2);
    }
}

// The force is a sine of half a second, limited to 5000 N: 40 % of it push the head, 20 % the torso.
TEST(SleepyBubble, PushesHeadAndTorsoWhenItPopsAtEachFrameRate) {
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        SCOPED_TRACE(rate);
        GameWorld world;
        physics().gravity = Vector3(0);
        // The last argument is the mass, by which the expected speeds below are divided.
        auto part = [&](float x) { return world.box("Part", {x, 0, 0}, Vector3(0.1f), 100).get<Body>(); };
        Body *head = part(0), *trunk = part(2);
        SceneObject& place = world.create("Pop");
        auto& pop = place.add<SleepyBubbleBroken>();
        pop.dir = {0, 0, 1};
        pop.torsoRigid = *trunk;
        world.run(0.1, 1 / rate);
        EXPECT_EQ(length(trunk->velocity()), 0); // nothing is pushed without a head
        // The first pop must be gone before the second run, or its push could mix with the one
        // measured there.
        place.destroyNow();
        auto& again = world.create("Pop").add<SleepyBubbleBroken>();
        again.dir = {0, 0, 1};
        again.headRigid = *head, again.torsoRigid = *trunk;
        world.run(1, 1 / rate);
        // Adds up force times time at the middle of 500 steps of 1 ms. The curve passes 5000 N
        // after about 0.094 s and stays cut off until 0.406 s, which gives about 2045 Ns: 8.2 m/s
        // for the head and 4.1 m/s for the torso.
        double whole = 0;
        for (double t = 0.0005; t < 0.5; t += 0.001)
            whole += 0.001 *
                     std::min(9000 * (t < 0.25 ? std::sin(double(pi) * 2 * t) : std::cos(double(pi) * 2 * (t - 0.25))),
                              5000.0);
        EXPECT_NEAR(head->velocity().z, 0.4 * whole / 100, 0.4);
        EXPECT_NEAR(trunk->velocity().z, 0.2 * whole / 100, 0.2);
        // The push has ended by now, so the speed must stay exactly equal. A force that goes on or
        // any damping would show here.
        Vector3 then = head->velocity();
        world.run(0.5, 1 / rate);
        EXPECT_EQ(head->velocity(), then);
    }
}

// Both ends are pulled, first slowly and then with a jerk. In between, the strand is deactivated.
TEST(Snivel, BoneCollidersAreEnabledAgainHoweverAPullEnds) {
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        SCOPED_TRACE(rate);
        GameWorld world;
        Vm vm;
        physics().gravity = Vector3(0);
        vm.run("torn = 0 strand = {on_pull_down = function() torn = torn + 1 end}");
        SceneObject &strand = world.create("Strand"), &bones = world.create("Bones", &strand);
        // Both bones lie in the same spot, away from the hands at x = 0, so they overlap and would
        // push each other apart if they didn't ignore each other.
        world.box("Bone", {3, 0, 0}, Vector3(0.01f)).setParent(&bones);
        world.box("Next bone", {3, 0, 0}, Vector3(0.01f)).setParent(&bones);
        Grabbable &tail = world.item("Tail", {0, 0, 0}, Vector3(0.02f)),
                  &head = world.item("Head", {0, 0.2f, 0}, Vector3(0.02f));
        auto& snivel = static_cast<SnivelControll&>(strand.add(classOf<SnivelControll>(), [&](Component& made) {
            auto& snivel = static_cast<SnivelControll&>(made);
            snivel.TailGrabbable = tail, snivel.HeadGrabbable = head;
            snivel.StartTransform = head.object(), snivel.EndTransform = tail.object(), snivel.BoneRoot = bones;
        }));
        auto& entity = strand.add<ExtensionsBehaviourTree>();
        entity.SetLuaObject(vm.global("strand").table());
        snivel.enc = entity;
        auto boneColliders = bones.allInChildren<Collider>();
        EXPECT_TRUE(boneColliders[0]->ignores(*boneColliders[1]));
        // True only if both are enabled, so a false result can also mean that just one of them is
        // off.
        auto areEnabled = [&] { return boneColliders[0]->isEnabled() && boneColliders[1]->isEnabled(); };

        TestHand low(world, ControllerHand::Right, {0, 0, 0}, true),
            high(world, ControllerHand::Left, {0, 0.2f, 0}, true);
        world.run(0.1, 1 / rate);
        low.squeeze(1), high.squeeze(1);
        low.grabber->GrabGrabbable(&tail, false, nullptr);
        high.grabber->GrabGrabbable(&head, false, nullptr);
        low.moveTo({0, -0.2f, 0}, 0.5, 1 / rate);
        EXPECT_FALSE(areEnabled());
        EXPECT_TRUE(snivel.IsAttach);

        strand.setActive(false); // the patient is switched off
        EXPECT_TRUE(areEnabled());
        strand.setActive(true);
        world.run(0.1, 1 / rate);
        EXPECT_FALSE(areEnabled());

        // The ends were 0.4 m apart after the slow pull. This jump takes no time and makes it 0.8
        // m.
        high.moveTo({0, 0.6f, 0}, 0, 1 / rate); // with a jerk
        world.run(0.5, 1 / rate);
        EXPECT_FALSE(snivel.IsAttach);
        EXPECT_EQ(vm.global("torn").whole(), 1);
        // The upper hand keeps its grip to the end, so the colliders must be back with only the
        // lower hand open.
        low.release();
        EXPECT_TRUE(areEnabled());
        low.squeeze(1);
        low.grabber->GrabGrabbable(&tail, false, nullptr);
        world.run(0.3, 1 / rate);
        EXPECT_TRUE(areEnabled()); // a strand that was torn off keeps its colliders
        EXPECT_EQ(vm.global("torn").whole(), 1);
    }
}
