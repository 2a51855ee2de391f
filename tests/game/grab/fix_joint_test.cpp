/*
 * Checks items that are stuck in a bone by a joint with one free axis, and scripts that listen to
 * them. A test gets its joint from AttachToGrabbable, frees the z axis with SetContraint and lets
 * a hand or the joint's own pull slide the item. Frames have to run between these steps, since the
 * joint moves the item while frames pass. Once the item has come out, the break event fires and
 * the test looks at where the item goes next. The last test calls a PropItem directly to see that
 * its script hears of an event before its listeners do.
 */
#include "engine/script/vm.h"
#include "game/grab/snap_zone.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

// A hand pushes and pulls an item that sticks in a bone, along the only free axis.
TEST(FixJoint, SlidesToItsLimitOneWayAndComesOutTheOther) {
    // The sign in is applied to the hand's target and to the measured offset, so one set of
    // expectations serves both directions.
    struct {
        PunctureType type;
        float in;    // direction in which the hand pushes it in
        float depth; // limit in metres; 0: no limit
    } cases[] = {{PunctureType::TinyItem, 1, 0.02f},
                 {PunctureType::Npc, 1, 0.02f},
                 {PunctureType::Item, -1, 0.03f},
                 {PunctureType::Swab, -1, 0.02f},
                 {PunctureType::None, 1, 0}};
    for (auto& c : cases) {
        GameWorld world;
        Vm vm;
        SceneObject& bone = world.create("Bone");
        Grabbable& needle = world.item("Needle", {0, 1, 0}, Vector3(0.02f));
        PropItem& prop = needle.object().add<PropItem>();
        vm.setGlobal("prop", Value(prop));
        // The global ended counts the calls of luaPullOutEnd; the assert checks that the function
        // receives prop.luaObject.
        vm.run(
            "ended = 0 prop.luaObject = {} prop.luaPullOutEnd = function(t) assert(t == prop.luaObject) ended = ended + 1 end");
        TestHand hand(world, ControllerHand::Right, {0, 1, 0});
        FixJoint& joint =
            *needle.AttachToGrabbable(&bone.add<Grabbable>(), ControllerHand::None, 0, true, nullptr, c.type);
        joint.springController = world.create("Spring");
        joint.SetMaxPushPullDepth(0.02f, -0.03f);
        joint.SetContraint(true, true, false);
        joint.bDistanceBreak = true;
        int broke = 0;
        // The first listener is removed and adds 1, the second stays and adds 100. A total of 100
        // therefore means one call of the second; 101 would betray the removed one.
        auto key = joint.AddBreakEvent([&] { ++broke; });
        joint.AddBreakEvent([&] { broke += 100; });
        joint.RemoveBreakEvent(key);
        world.frames(2);
        // Hand and needle are both at (0, 1, 0) here, so the slide starts from zero.
        joint.OnPunctureGrab(hand.grabber, nullptr);

        hand.target.setPosition({0, 1, c.in});
        for (int i = 0; i < 100; ++i) {
            bone.setPose({i * 0.01f, 0, 0}, euler(0, float(i), 0)); // the bone moves while the hand pushes
            // Read before the frame, because the needle is expected at the bone's new pose with
            // the offset from before; what this frame adds to the offset shows one frame later.
            Vector3 slide = joint.localPullOffset;
            world.frames(1);
            EXPECT_LT(distance(needle.object().position(), bone.toWorld(Vector3(0, 1, 0) + slide)), 1e-5f)
                << "the needle lags behind the bone";
        }
        // Back to the first pose, so that the free axis lies along the hand's path again.
        bone.setPose({0, 0, 0}, noRotation);
        world.frames(50);
        EXPECT_EQ(broke, 0) << int(c.type);
        // An Item ends at z = -0.03, and -0.03 * -1 gives the depth 0.03. Without a limit, the
        // check below merely asks for more than 0.05, which is beyond the limits of the other
        // cases.
        float depth = joint.localPullOffset.z * c.in;
        EXPECT_TRUE(c.depth > 0 ? std::abs(depth - c.depth) < 1e-5f : depth > 0.05f) << int(c.type) << ": " << depth;

        hand.target.setPosition({0, 1, -c.in});
        world.frames(300);
        EXPECT_EQ(broke, c.depth > 0 ? 100 : 0) << int(c.type);
        EXPECT_EQ(vm.global("ended"), Value(c.depth > 0 ? 1 : 0)) << int(c.type);
        // A joint that broke has lost its target; the one without a limit still has it.
        EXPECT_EQ(bool(joint.targetPosition), c.depth == 0) << int(c.type);

        // Sticks the needle in a second time at its first place. An offset kept from the first
        // time would show as a shift from (0, 1, 0).
        needle.DetachFromGrabbable(true);
        needle.object().setPosition({0, 1, 0});
        needle.AttachToGrabbable(bone.get<Grabbable>(), ControllerHand::None, 0, true, nullptr, c.type);
        world.frames(2);
        EXPECT_LT(distance(needle.object().position(), {0, 1, 0}), 1e-5f)
            << "the needle jumps when it is stuck in again, " << int(c.type);
    }
}

TEST(FixJoint, ForgetsItsOffsetWhenTheItemIsPinnedElsewhere) {
    GameWorld world;
    SceneObject& bone = world.create("Bone");
    bone.add<Grabbable>();
    Grabbable& needle = world.item("Needle", {0, 1, 0}, Vector3(0.02f));
    auto pin = [&]() -> FixJoint& {
        return *needle.AttachToGrabbable(&bone, ControllerHand::None, 0, true, nullptr, PunctureType::Npc);
    };
    FixJoint& joint = pin();
    joint.SetContraint(true, true, false);
    joint.localPullOffset = {0, 0, 0.015f}; // as if a hand had pushed it in
    world.frames(2);
    needle.DetachFromGrabbable(true);
    // One metre along the free axis. If the old offset of 0.015 were kept, the needle would end at
    // z = 1.015.
    needle.object().setPosition({0, 1, 1});
    pin();
    world.frames(2);
    EXPECT_LT(distance(needle.object().position(), {0, 1, 1}), 1e-4f);
}

TEST(FixJoint, ItemThatPullsItselfOutFallsOrFollowsTheHand) {
    // Free is 0, so the conditions on holder below mean that a hand takes part.
    enum { Free, InHand, PartOfHand };
    for (int holder : {Free, InHand, PartOfHand}) {
        GameWorld world;
        Vm vm;
        TestHand hand(world, ControllerHand::Right, {0, 1, 0});
        SceneObject& bone = world.create("Bone");
        Grabbable& needle = world.item("Needle", {0, 1, 0}, Vector3(0.02f));
        if (holder == PartOfHand)
            needle.originGrabPhisic = GrabPhysics::Kinematic, needle.originMechanic = GrabType::Snap,
            needle.originParentToHands = true;
        FixJoint& joint = *needle.AttachToGrabbable(&bone.add<Grabbable>(), ControllerHand::None, 1, true, nullptr,
                                                    PunctureType::Npc);
        int broke = 0;
        joint.OnBreakEvent.add([&] { ++broke; });
        vm.setGlobal("joint", Value(joint));
        vm.setGlobal("bone", Value(bone));
        world.frames(2);
        if (holder) hand.grab();
        vm.run(
            "joint.bDistanceBreak = true joint.autoPullSpeed = 0.1 joint:SetContraint(true, true, false) joint:StartAutoPull()");
        world.run(1);
        EXPECT_FALSE(needle.attachToGrabbable) << holder;
        EXPECT_EQ(broke, 1) << holder;
        if (holder) {
            hand.moveTo({0, 1.3f, 0}, 0.5);
            world.run(0.3);
            EXPECT_LT(distance(needle.object().position(), hand.target.position()), 0.05f);
            hand.release();
            world.run(0.5);
        }
        // The fall starts at 1 m, or at 1.3 m after a hand has let go; half a second is enough for
        // about 1.2 m.
        EXPECT_LT(needle.object().position().y, 0.8f) << holder;

        // A script may set a new target directly.
        needle.object().setPosition({0, 1, 0});
        // The targets are set before SetReference. The needle is then at (0, 1, 0) from the bone,
        // so moving the bone by 1 m along z must bring it to (0, 1, 1).
        vm.run("joint.targetPosition = bone joint.targetRotation = bone joint:SetReference(true, true)");
        bone.setPosition({0, 0, 1});
        world.frames(2);
        EXPECT_LT(distance(needle.object().position(), {0, 1, 1}), 1e-4f) << holder;
    }
}

TEST(FixJoint, ListenersMayMoveAnItemThatPullsItselfOut) {
    struct Scene {
        GameWorld world;
        TestHand hand{world, ControllerHand::Right, {0, 1, 1}};
        Grabbable &splinter = world.item("Splinter", {0, 1, 0}, Vector3(0.02f)), &dish = world.item("Dish", {1, 1, 0});
        SnapZone& zone = world.create("Place").add<SnapZone>();
    };
    // put runs inside the break event, while the joint is still letting go; isThere is asked a
    // second later.
    const struct {
        const char* where;
        std::function<void(Scene&)> put;
        std::function<bool(Scene&)> isThere;
    } cases[] = {
        {"nowhere, so it falls", [](Scene&) {}, [](Scene& s) { return s.splinter.object().position().y < 0; }},
        {"on a dish",
         [](Scene& s) {
             s.splinter.AttachToGrabbable(&s.dish, ControllerHand::None, 1, false, nullptr, PunctureType::None);
         },
         [](Scene& s) { return s.splinter.attachToGrabbable == &s.dish; }},
        {"in a zone", [](Scene& s) { s.zone.GrabGrabbable(&s.splinter, true); },
         [](Scene& s) { return s.splinter.isInZone(); }},
        {"in a hand",
         [](Scene& s) {
             s.splinter.DetachFromGrabbable(true);
             s.hand.squeeze(0.7f);
             s.hand.grabber->GrabGrabbable(&s.splinter, false, nullptr);
         },
         [](Scene& s) { return s.splinter.BeingHeld && !s.splinter.object().get<Body>()->usesGravity(); }},
        {"hidden, so it falls once it is shown again", [](Scene& s) { s.splinter.object().setActive(false); },
         [](Scene& s) {
             // Showing the item is part of the check: it has to fall in the second after this, not
             // while it is hidden.
             s.splinter.object().setActive(true);
             s.world.run(1);
             return s.splinter.object().position().y < 0;
         }},
    };
    for (auto& c : cases) {
        Scene s;
        s.world.frames(2);
        FixJoint& joint = *s.splinter.AttachToGrabbable(&s.world.create("Bone").add<Grabbable>(), ControllerHand::None,
                                                        1, true, nullptr, PunctureType::Npc);
        joint.bDistanceBreak = true, joint.autoPullSpeed = 0.1f;
        joint.SetContraint(true, true, false);
        int calls = 0;
        joint.OnBreakEvent.add([&] {
            // Counts further calls but moves the item on the first one, so an event raised again
            // by put is noticed without a recursion.
            if (++calls == 1) c.put(s);
        });
        joint.StartAutoPull();
        s.world.run(1);
        EXPECT_EQ(calls, 1) << c.where;
        EXPECT_TRUE(c.isThere(s)) << c.where;
    }
}

TEST(PropItem, CallsItsScriptBeforeItsListeners) {
    GameWorld world;
    Vm vm;
    PropItem& prop = world.create("Cloth").add<PropItem>();
    SceneObject& needle = world.create("Needle");
    vm.setGlobal("prop", Value(prop));
    vm.setGlobal("needle", Value(needle));
    prop.OnFixJoint2Grabbable(&needle); // without listeners
    // Both functions expect luaObject as their first argument. A propType may be a number without
    // a name, such as 200001, but an unknown name like 'Hamer' must raise an error, which pcall
    // turns into false.
    vm.run(R"(heard = ''
        prop.luaObject = {name = 'cloth '}
        prop.luaOnFixJoint2Grabbable = function(t, tool) heard = heard .. t.name .. tool.name end
        prop.luaOnExtrusionHandle = function(t, tool, change) heard = heard .. ' ' .. change end
        prop.propType = PropType.Defibrillator
        assert(prop:GetInteractionType() == 100010 and PropType.Oximeter == 10073 and PropType.None == 0)
        prop.propType = 200001 -- a kind without a name, from new content
        assert(prop:GetInteractionType() == 200001 and not pcall(function() prop.propType = 'Hamer' end))
        prop:SetId(7) assert(prop:GetId() == 7))");
    std::string order;
    // Notes what the script has heard so far. If listeners came first, order would be " then
    // Needle".
    prop.OnFixJoint2GrabbableAction.add(
        [&](SceneObject* tool) { order = vm.global("heard").text() + " then " + tool->name(); });
    prop.OnFixJoint2Grabbable(&needle);
    EXPECT_EQ(order, "cloth Needle then Needle");
    // The whole number 1 arrives in the script as a float, hence the text 1.0.
    prop.RunExtrusionHandle(&needle, 1);
    EXPECT_EQ(vm.global("heard").text(), "cloth Needle 1.0");
}
