/*
 * Drives the tweezers and the nasal swab with simulated hands and checks the state that they leave
 * behind. The Surgery fixture puts the tweezers in the right hand, and its pulling tests share one
 * path: an item is stuck between the tips, TryPullOut starts the pull, movement of the hand brings
 * the item out, and TryReleaseByGrabber lets go of it. Where a result needs frames to show, the
 * test runs the world before it checks. The swab tests build their own world with a head and a
 * nostril, and steer the hand by the position of the swab's tip.
 */
#include "engine/script/vm.h"
#include "game/props/nasal_swab.h"
#include "game/props/puncture.h"
#include "game/props/tooth.h"
#include "game/props/tweezers.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
SceneObject& prop(World& world, const std::string& name, Vector3 at) {
    Pose pose{at};
    return content().load<Template>("props/" + name)->instantiate(world, nullptr, &pose);
}
// The content's tweezers in the right hand of the player.
struct Surgery : testing::Test {
    // The order of these members matters: right, tool and tweezers are each initialised from a
    // member above them, and C++ initialises in the order of declaration.
    FullHands player{72};
    FullHands::Side& right = player.sides[1];
    Grabbable& tool = player.take(right, "tweezers");
    TweezersController& tweezers = *tool.object().get<TweezersController>();
    Vm vm;

    Surgery() { player.run(0.5); }
    // Makes the angle signed, so that an arm at 356.5 degrees reads as -3.5.
    float arm(const char* name) { return deltaAngle(0, tool.object().child(name)->localEulerAngles().z); }
    // Only the right hand travels; the left one gets its rest pose. The share of the way is cut at
    // 1, so a last frame that runs past the end doesn't carry the hand beyond offset.
    void moveBy(Vector3 offset, float seconds) {
        player.moveHands(seconds, [&](FullHands::Side& side, float t) {
            return &side == &right ? Pose{side.rest.position + offset * std::min(1.0f, t / seconds), side.rest.rotation}
                                   : side.rest;
        });
        // The end of this move is the start of the next, so moves add up: 0.1 up and then 0.1 down
        // brings the hand back.
        right.rest.position += offset;
    }
    // Creates a stuck prop between the tips.
    TweezerPullableController& stuck(const std::string& name) {
        // The item hangs under the wall, so it moves and is destroyed with it. Time passes before
        // the return so that the raycaster can find the item, as callers start the pull at once.
        SceneObject& wall = player.world.create("Wall");
        SceneObject& item = prop(player.world, name, tweezers.ClampGrabber()->object().position());
        item.setParent(&wall);
        player.run(0.1);
        return *item.get<TweezerPullableController>();
    }
};
}

TEST_F(Surgery, TheArmsFollowTheClampValue) {
    EXPECT_NEAR(arm("tweezers_left"), -3.5f, 0.1f);
    EXPECT_NEAR(arm("tweezers_right"), 3.5f, 0.1f);
    tweezers.UpdateClampingValue(1);
    player.run(0.05);
    EXPECT_NEAR(arm("tweezers_left"), -1.2f, 0.1f);
    EXPECT_NEAR(arm("tweezers_right"), 0.6f, 0.1f);
    // A value above 1 isn't cut to 1. It reads back as far below 1 as it was above: 1.3 gives 2 -
    // 1.3 = 0.7.
    tweezers.UpdateClampingValue(1.3f);
    EXPECT_NEAR(tweezers.inClampingValue, 0.7f, 1e-5f);
    tweezers.setExactClampValue(0.99f);
    EXPECT_EQ(tweezers.ExactClampValue(), 0.95f);
}

// The moves of the hand in one round add up to (0.1, 0.14, 0). The last line of the loop takes
// them back, so that the next item starts from the same place.
TEST_F(Surgery, AStuckItemComesOutWhenTheHandHasPulledFarEnough) {
    for (const char* name : {"tooth", "splinter", "tick"}) {
        auto& pullable = stuck(name);
        SceneObject& item = pullable.object();
        vm.setGlobal("item", Value(pullable));
        // The script sets outs back to 0 for each item, so the count expected after the pull is 1
        // in each round.
        vm.run(
            "outs = 0 item.LuaObject = {} item.LuaPullOutCallback = function(t, hit) assert(t == item.LuaObject and hit == false) outs = outs + 1 end");
        ASSERT_EQ(tweezers.clampRaycaster->HoveredGrabbable, item.get<Grabbable>()) << name;
        // The skin is put far above the item so that it doesn't get in the way. Only the ignore
        // flag between the two matters, which must be gone once the item is out.
        auto& skin = player.world.create("Skin", item.parent()).add<BoxCollider>();
        skin.object().setPosition({0, 5, 0});
        pullable.IgnoreCollisions();
        tweezers.clampRaycaster->TryPullOut();
        tweezers.clampRaycaster->TryPullOut(); // a second call has no effect
        EXPECT_TRUE(pullable._isPulling);
        player.run(0.05);
        // In the pause the hand moves 0.1, more than twice the 0.04 that takes the item out
        // further down. Movement at time scale 0 must not count as pulling.
        player.world.clock.scale = 0; // the hand points at a menu while the game is paused
        moveBy({0, 0.1f, 0}, 0.3f);
        moveBy({0, -0.1f, 0}, 0.3f);
        player.world.clock.scale = 1;
        EXPECT_TRUE(pullable._isPulling) << name;
        player.run(0.05);
        // The offset is taken before the wall moves by 0.3. The item goes along as the wall's
        // child, and the tweezers must keep their offset to it although the hand hasn't followed.
        Vector3 at = tool.object().position() - item.position();
        item.parent()->setPosition({0, 0, -0.3f}); // the patient moves
        moveBy({0, 0.02f, 0}, 0.3f);
        EXPECT_TRUE(pullable._isPulling) << name;
        EXPECT_LT(distance(tool.object().position() - item.position(), at), 0.001f)
            << name << ": the tweezers leave it";
        // The hand has now pulled 0.04 in all. After 0.02 the item was still stuck, so neither
        // half of the pull is enough alone, and the wall's own 0.3 isn't counted.
        moveBy({0, 0.02f, 0}, 0.3f);
        EXPECT_FALSE(pullable._isPulling) << name;
        EXPECT_EQ(vm.global("outs"), Value(1)) << name;
        for (Collider* part : item.allInChildren<Collider>()) EXPECT_FALSE(part->ignores(skin)) << name;
        EXPECT_EQ(tweezers.ClampGrabber()->HeldGrabbable, item.get<Grabbable>()) << name;
        tweezers.UpdateClampingValue(1);
        moveBy({0.1f, 0.1f, 0}, 0.5f);
        EXPECT_LT(distance(item.position(), tweezers.ClampGrabber()->object().position()), 0.003f)
            << name << " doesn't follow the tweezers";
        EXPECT_NEAR(arm("tweezers_left"), -1.2f, 0.1f) << "the arms close again";

        tweezers.TryReleaseByGrabber();
        EXPECT_TRUE(tool.BeingHeld);
        // A free fall covers about 2.4 metres in 0.7 seconds, enough to reach the floor from a
        // hand.
        player.run(0.7);
        EXPECT_FALSE(item.parent()) << name;
        EXPECT_LT(item.position().y, 0.1f) << name << " lies on the floor";
        EXPECT_GT(item.position().y, -0.05f) << name << " lies on the floor";
        EXPECT_TRUE(item.get<Grabbable>()->IsGrabbable(false)) << "a hand can pick up the " << name;
        for (Collider* finger : right.hand->object().allInChildren<Collider>())
            for (Collider* part : item.allInChildren<Collider>())
                EXPECT_FALSE(finger->ignores(*part)) << "the hand passes through the " << name;
        tweezers.UpdateClampingValue(0);
        moveBy({-0.1f, -0.14f, 0}, 0.5f);
    }
}

// Scripts drop or tidy up an item that the tweezers pulled earlier.
TEST_F(Surgery, AnItemThatTheyReleasedDoesNotCloseTheArms) {
    // The first splinter is pulled and released, and the second is left in the middle of its pull.
    // The tweezers stay open for the second, so nothing that happens to the first may change that.
    auto& first = stuck("splinter");
    tweezers.clampRaycaster->TryPullOut();
    moveBy({0, 0.04f, 0}, 0.3f);
    tweezers.TryReleaseByGrabber();
    player.run(0.7);
    stuck("splinter");
    tweezers.clampRaycaster->TryPullOut();
    tweezers.UpdateClampingValue(1);
    player.run(0.1);
    ASSERT_TRUE(tweezers.KeepMouseOpen);
    float opening = arm("tweezers_left");
    for (bool isDestroyed : {false, true}) {
        // The drop comes in the first round, because the reference to the splinter is dead once
        // its object is destroyed.
        if (isDestroyed) first.object().destroyNow();
        else first.ForceDrop(true);
        player.run(0.1);
        EXPECT_TRUE(tweezers.KeepMouseOpen) << isDestroyed;
        EXPECT_NEAR(arm("tweezers_left"), opening, 0.01f);
    }
}

TEST_F(Surgery, WalkingOrTurningAwayPullsToo) {
    for (Vector2 FullHands::*stick : {&FullHands::leftStick, &FullHands::rightStick}) {
        auto& pullable = stuck("splinter");
        tweezers.clampRaycaster->TryPullOut();
        // Half a second of holding still must not free the item, which ties the result below to
        // the stick.
        player.run(0.5);
        EXPECT_TRUE(pullable._isPulling);
        player.*stick = {1, -1};
        player.run(0.5);
        player.*stick = {0, 0};
        EXPECT_TRUE(pullable._isPulledOut);
        tweezers.TryReleaseByGrabber();
        player.run(0.5);
    }
}

TEST_F(Surgery, AnItemReleasedTooEarlyStaysWhereItIs) {
    auto& pullable = stuck("tooth");
    Vector3 at = pullable.object().position();
    tweezers.clampRaycaster->TryPullOut();
    // A pull of 0.01 is too short to free the tooth. The hand then goes 0.2 further without it, so
    // the unchanged position shows that the release has ended the pull.
    moveBy({0, 0.01f, 0}, 0.2f);
    tweezers.TryReleaseByGrabber();
    moveBy({0, 0.2f, 0}, 0.4f);
    EXPECT_FALSE(pullable._isPulledOut);
    EXPECT_LT(distance(pullable.object().position(), at), 1e-4f);
    EXPECT_TRUE(pullable.object().get<Body>()->isKinematic());
    EXPECT_FALSE(tweezers.KeepMouseOpen);
    pullable.ForceDrop(true);
    EXPECT_TRUE(pullable.object().get<ToothController>()->IsPullOut);
    player.run(1);
    EXPECT_LT(pullable.object().position().y, 0.1f);
}

// Each interruption comes once during a pull, and once with the pulled item between the tips.
TEST_F(Surgery, TheTweezersAreFreeAfterEveryInterruption) {
    const std::pair<const char*, std::function<void(SceneObject&)>> cases[] = {
        {"they are released", [&](SceneObject&) { tool.DropItem(right.hand->ThisGrabber); }},
        {"the other hand takes them",
         [&](SceneObject&) { player.sides[0].hand->ThisGrabber->GrabGrabbable(&tool, false, nullptr); }},
        {"the patient is destroyed", [&](SceneObject&) { player.world.find("Wall")->destroyNow(); }},
        {"the item is destroyed", [&](SceneObject& item) { item.destroyNow(); }},
        {"they are deactivated and activated",
         [&](SceneObject&) { tool.object().setActive(false), player.run(0.1), tool.object().setActive(true); }},
    };
    for (bool isOut : {false, true})
        for (auto& [what, happens] : cases) {
            SCOPED_TRACE(format("{0}, {1}", what, isOut ? "out" : "in the middle of the pull"));
            // The case before may have left the tweezers elsewhere or in the other hand. They are
            // put at the anchor first, so that the grab doesn't start from a distance.
            if (tool.GetPrimaryGrabber() != right.hand->ThisGrabber) {
                tool.object().setPose(right.anchor->pose());
                right.hand->ThisGrabber->GrabGrabbable(&tool, false, nullptr);
                player.run(0.5);
            }
            // A Ref turns empty when its object is destroyed, which some of the cases do, so later
            // uses test it first.
            Ref<TweezerPullableController> pullable = stuck("tooth");
            tweezers.clampRaycaster->TryPullOut();
            ASSERT_TRUE(pullable->_isPulling);
            // The first move frees the tooth. The second returns the hand to where the round
            // began, now with the tooth between the tips.
            if (isOut) moveBy({0, 0.04f, 0}, 0.3f), moveBy({0, -0.04f, 0}, 0.3f);
            happens(pullable->object());
            player.run(0.3);
            tweezers.TryReleaseByGrabber();
            player.run(0.3);
            EXPECT_FALSE(pullable && pullable->_isPulling);
            EXPECT_FALSE(tweezers.KeepMouseOpen);
            EXPECT_FALSE(tweezers.clampRaycaster->IsGrabbing());
            EXPECT_FALSE(tweezers.ClampGrabber()->HeldGrabbable);
            EXPECT_FALSE(tool.object().get<Body>()->isKinematic());
            for (auto& line : player.world.lines) EXPECT_NE(line.level, LogLevel::Error) << line.text;
            // A released item that is out no longer goes with the wall, so both are destroyed. A
            // wall left over could be the one that find returns in the next round.
            if (pullable) pullable->object().destroyNow();
            if (SceneObject* wall = player.world.find("Wall")) wall->destroyNow();
        }
}

TEST_F(Surgery, EarwaxIsLiftedOutAutomatically) {
    SceneObject& ear = player.world.create("Ear");
    ear.setPosition({0, 1, 2});
    ear.add<Body>().setKinematic(true);
    ear.add<Grabbable>();
    SceneObject& wax = player.world.item("Wax", {0, 1, 2}, Vector3(0.01f)).object();
    wax.add<PropItem>().propType = PropType::BigEarwax;
    auto& pin = wax.add<PunctureController>();
    EXPECT_FALSE(tweezers.ClampGrabbableByUI(wax.get<Grabbable>())) << "the wax is not in an ear";
    player.run(2);
    pin.InitializePuncture(&ear, false, true);
    ASSERT_TRUE(pin.IsPunctured());
    ASSERT_TRUE(tweezers.ClampGrabbableByUI(wax.get<Grabbable>()));
    EXPECT_FALSE(tweezers.ClampGrabbableByUI(wax.get<Grabbable>())) << "the tweezers are already lifting it";
    // The hand isn't moved: within half a second the tweezers fetch the wax themselves, hold it at
    // the clamp point and are back at a clamp value near 0.
    player.run(0.5);
    EXPECT_FALSE(pin.IsPunctured());
    EXPECT_EQ(tweezers.ClampGrabber()->HeldGrabbable, wax.get<Grabbable>());
    EXPECT_NEAR(tweezers.inClampingValue, 0, 0.01f);
    EXPECT_LT(distance(wax.position(), tweezers.clampPoint->position()), 0.005f);
}

TEST(Tweezers, NoticeWhatAGrabberThatAScriptHasSetClamps) {
    GameWorld world;
    SceneObject& tool = world.create("Tool");
    auto& tweezers = tool.add<TweezersController>();
    // The grabber is assigned after the controller was added, so the controller can't have known
    // it from the start. It must still notice the grab and take over the clamp value of that
    // moment, 0.5.
    tweezers.clampGrabber = world.create("Tips", &tool).add<Grabber>();
    world.frames(1);
    tweezers.UpdateClampingValue(0.5f);
    tweezers.clampGrabber->GrabGrabbable(&world.item("Splinter", {0, 0, 0}), false, nullptr);
    EXPECT_EQ(tweezers.ExactClampValue(), 0.5f);
}

TEST_F(Surgery, APimpleIsReleasedOnce) {
    vm.run("told = 0 hotfix(Observer, 'Dispatch', function(_, id) if id == 96004 then told = told + 1 end end)");
    SceneObject& pimple = player.world.item("Pimple", {0, 1, 2}, Vector3(0.01f)).object();
    pimple.add<PropItem>().propType = PropType::Pimple;
    tweezers.UpdateClampingValue(0.5f);
    tweezers.SnapToGrab(pimple.get<Grabbable>());
    ASSERT_TRUE(tweezers.ClampGrabber()->HeldGrabbable);
    EXPECT_EQ(tweezers.ExactClampValue(), 0.5f);
    // The second round releases with nothing between the tips. The tweezers must stay in the hand,
    // and the count must stay at 1 instead of growing to 2.
    for (int i = 0; i < 2; ++i) {
        tweezers.TryReleaseByGrabber();
        player.run(0.1);
        EXPECT_TRUE(tool.BeingHeld);
        EXPECT_FALSE(tweezers.ClampGrabber()->HeldGrabbable);
        EXPECT_EQ(vm.global("told"), Value(1));
    }
    // Now the tweezers themselves are attached to the pimple, so destroying it takes away what
    // they hang on. They have to return to the hand instead of staying behind.
    tweezers.SnapToGrab(pimple.get<Grabbable>());
    tool.AttachToGrabbable(pimple.get<Grabbable>(), ControllerHand::None, 0, true, nullptr, PunctureType::Npc);
    tweezers.SwitchGrabMode(true); // the tweezers stay on the pimple
    pimple.destroyNow();
    player.run(0.1);
    tweezers.TryReleaseByGrabber();
    player.run(0.5);
    EXPECT_TRUE(tool.BeingHeld);
    EXPECT_FALSE(tool.IsBeingDragged());
    EXPECT_LT(distance(tool.GetGrabPoint()->position(), right.hand->ThisGrabber->object().position()), 0.01f);

    SceneObject& other = player.world.item("Pimple", {0, 1, 2}, Vector3(0.01f)).object();
    tweezers.SnapToGrab(other.get<Grabbable>());
    tool.DropItem(right.hand->ThisGrabber);
    player.run(0.1);
    EXPECT_FALSE(tool.BeingHeld);
    EXPECT_FALSE(tweezers.ClampGrabber()->HeldGrabbable) << "released tweezers hold nothing";
}

TEST_F(Surgery, ASwellingFollowsTheSqueezeUntilItBursts) {
    SceneObject& swelling = player.world.item("Swelling", {0, 1, 2}, Vector3(0.01f)).object();
    // The machine has a single state, whose speed comes from a parameter so that it can be changed
    // during play. The clip lasts one second, so a normalized time of 0.5 is half a second in.
    auto machine = make<AnimatorController>();
    machine->parameters.push_back({"speed", ParameterKind::Float});
    AnimatorLayer layer;
    AnimatorState state;
    state.name = "allergy1";
    state.speedParameter = "speed";
    auto clip = make<Clip>();
    clip->length = 1;
    state.clip = clip;
    layer.states.push_back(state);
    machine->layers.push_back(layer);
    auto& animator = swelling.add<Animator>();
    animator.controller = machine;
    auto& shape = swelling.add<ShapeChangeController>();
    shape.animator = animator;
    tweezers.SnapToGrab(swelling.get<Grabbable>());
    // Returns the point that the animation has reached after the squeeze. The step from 0.5 to 0.2
    // shows that it also runs backwards.
    auto squeeze = [&](float value) {
        tweezers.UpdateClampingValue(value);
        player.run(0.7);
        return shape.normalizedTime;
    };
    EXPECT_NEAR(squeeze(0.5f), 0.5f, 0.06f);
    EXPECT_NEAR(squeeze(0.2f), 0.2f, 0.06f);
    EXPECT_FALSE(shape.alreadyDestroyed);
    tweezers.UpdateClampingValue(1);
    // Eight frames of 0.15 seconds make 1.2 seconds, longer than the clip. Such coarse steps can
    // jump over its end, so the burst must not need a frame that lands on exactly 1.
    player.world.frames(8, 0.15f);
    EXPECT_TRUE(shape.alreadyDestroyed) << "however slow the frames";
    EXPECT_FALSE(tweezers.ClampGrabber()->HeldGrabbable);
    shape.ChangeShape(0.5f, nullptr);
    EXPECT_EQ(shape.speed, 0);
}

TEST_F(Surgery, APartOfThePatientFollowsSmoothly) {
    SceneObject& wart =
        player.world.item("Wart", tweezers.ClampGrabber()->object().position(), Vector3(0.01f), 0.05f).object();
    wart.get<Body>()->setUsesGravity(false);
    auto& part = wart.add<Clampable>();
    part.OtherPoint = player.world.create("Root", &wart);
    part.ClampItem(&tweezers);
    ASSERT_TRUE(part.BeingClamped());
    float fastest = 0;
    for (Vector3 offset : {Vector3(0.15f, 0, 0), Vector3(0, 0.1f, 0.1f)}) {
        Vector3 from = wart.position();
        moveBy(offset, 0.5f);
        // The first 31 frames, about 0.43 seconds, let the wart settle. Its speed is measured in
        // the 29 frames after them, when it should be at rest.
        for (int i = 0; i < 60; ++i) {
            player.run(1 / 72.0);
            if (i > 30) fastest = std::max(fastest, length(wart.get<Body>()->velocity()));
        }
        EXPECT_LT(distance(wart.position(), from + offset), 0.01f);
        EXPECT_LT(distance(tweezers.ClampGrabber()->object().position(), wart.position()), 0.005f)
            << "the tweezers leave the wart";
    }
    EXPECT_LT(fastest, 0.01f) << "the wart trembles";
    tool.DropItem(right.hand->ThisGrabber); // while the tweezers hold the wart
    player.run(0.1);
    EXPECT_FALSE(part.BeingClamped());
    right.hand->ThisGrabber->GrabGrabbable(&tool, false, nullptr);
    part.ClampItem(&tweezers);
    ASSERT_TRUE(part.BeingClamped());
    tool.updateGrabbable = false; // scripts let only the wart move the tweezers
    // Destroying the clamped wart must turn updateGrabbable back on at once. Otherwise the
    // tweezers would wait for a wart that no longer exists to move them.
    wart.destroyNow();
    EXPECT_TRUE(tool.updateGrabbable);
}

// A dispenser gives copies of its swab.
TEST(NasalSwab, ACopyDoesNotNeedItsOriginal) {
    GameWorld world;
    SceneObject& first = prop(world, "swab", {0, 1, 0});
    world.frames(1);
    SceneObject& copy = Template::of(first)->instantiate(world);
    world.frames(1);
    // If the copy had taken over a reference to the first swab's spring controller, that reference
    // would be empty from here on.
    first.destroyNow();
    EXPECT_TRUE(copy.get<NasalSwabController>()->_springController);
}

TEST(NasalSwab, GoesInSlidesAndComesOutTwice) {
    GameWorld world;
    Vm vm;
    SceneObject& patient = world.create("Patient");
    SceneObject* bone = &patient;
    // Each bone becomes the parent of the next, so the variable ends at the head, which then gets
    // the body, the collider and the nostril.
    for (const char* name : {"RagdollRoot", "Bip001 Pelvis", "Bip001 Spine1", "Bip001 Head"})
        bone = &world.create(name, bone);
    bone->setPosition({0, 1.3f, 0});
    bone->add<Body>().setKinematic(true);
    // The box reaches from 1.25 to 1.35 in height, so the nostril at 1.25 lies in its lower face
    // and the swab has to come from below.
    bone->add<BoxCollider>().setSize(Vector3(0.1f));
    bone->add<Grabbable>();
    SceneObject& nostril = world.create("nostril_l", bone);
    nostril.setPosition({0, 1.25f, 0});
    nostril.setTag("Nostril");
    auto& hole = nostril.add<SphereCollider>();
    hole.setTrigger(true);
    hole.setRadius(0.006f);
    SceneObject& object = prop(world, "swab", {0, 1, 0});
    object.get<Body>()->setUsesGravity(false);
    object.setEulerAngles({180, 0, 0}); // its tip up
    Grabbable& item = *object.get<Grabbable>();
    item.GrabMechanic = GrabType::Precise;
    item.originMechanic = GrabType::Precise;
    auto& swab = *object.get<NasalSwabController>();
    vm.setGlobal("swab", Value(swab));
    vm.run(
        "times = 0 swab.luaObject = {} swab.luaOnSwabAttach = function(t, hand) assert(t == swab.luaObject and hand) times = times + 1 end");
    auto passesThrough = [&] { return object.inChildren<Collider>()->ignores(*bone->get<Collider>()); };
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    world.run(0.3);
    hand.squeeze(1);
    hand.grabber->GrabGrabbable(&item, false, nullptr);
    world.run(0.5);
    // The hand moves by the distance from the tip to the nostril, so the tip arrives wherever the
    // swab sits in the hand. With the tip at a height of 1.1, the hand goes up 0.15.
    auto goesIn = [&] {
        hand.moveTo(hand.target.position() + Vector3(0, 1.25f, 0) - swab.swabTip->position(), 0.6);
        return world.runUntil([&] { return swab.wasInsert(); }, 0.5);
    };
    // A free swab moves 0.1 along x with the hand, while one that is held in the nostril would
    // fall short. The hand stays shifted, which the next goesIn makes up for.
    auto followsTheHand = [&] {
        Vector3 before = object.position();
        hand.moveTo(hand.target.position() - Vector3(0.1f, 0, 0), 0.3);
        world.run(0.2);
        return std::abs(before.x - object.position().x - 0.1f) < 0.01f;
    };
    for (int round = 1; round <= 2; ++round) {
        ASSERT_TRUE(goesIn()) << round;
        EXPECT_EQ(vm.global("times"), Value(round));
        EXPECT_TRUE(item.BeingHeld);
        EXPECT_TRUE(passesThrough());
        Vector3 at = bone->toLocal(object.position()), place = hand.target.position();
        world.run(1);
        world.clock.scale = 0; // the hand points at a menu while the game is paused
        hand.moveTo(place - Vector3(0, 0.5f, 0), 0.3);
        hand.moveTo(place, 0.3);
        world.clock.scale = 1;
        ASSERT_TRUE(swab.wasInsert()) << round;
        // The hand pushes up by 0.1, but the swab may follow for 0.03 only, so the hand ends about
        // 0.07 ahead of it.
        hand.moveTo(place + Vector3(0, 0.1f, 0), 0.2);
        world.run(3);
        EXPECT_NEAR(length(bone->toLocal(object.position()) - at), 0.03f, 0.004f) << "the maximum depth";
        // This puts the hand 0.25 below the place of insertion. The swab may take a while to slide
        // out, so the wait allows up to 8 seconds.
        hand.moveTo(hand.target.position() - Vector3(0, 0.35f, 0), 0.3);
        world.runUntil([&] { return !swab.wasInsert(); }, 8);
        EXPECT_FALSE(swab.wasInsert()) << round;
        EXPECT_TRUE(item.BeingHeld);
        world.run(0.5);
        EXPECT_FALSE(passesThrough());
        EXPECT_TRUE(followsTheHand());
    }
    for (const char* takenOut : {"swab:FixJointBreak()", "swab:Reset()",
                                 "swab.object:GetComponent('Hestan.Grabbable'):DetachFromGrabbable(true)"}) {
        SCOPED_TRACE(takenOut);
        ASSERT_TRUE(goesIn());
        Vector3 at = object.position();
        vm.run(takenOut);
        world.run(0.1);
        EXPECT_FALSE(swab.wasInsert() || item.BAttachToGrabbable());
        EXPECT_LT(distance(object.position(), at), 0.05f);
        // The swab is first moved away from the nostril, so that the head doesn't disturb the
        // sideways move.
        hand.moveTo(hand.target.position() - Vector3(0, 0.2f, 0), 0.3);
        EXPECT_TRUE(followsTheHand());
    }
    ASSERT_TRUE(goesIn());
    // The head and the nostril go with the patient while the swab is still inside. The hand must
    // keep the swab and move it again.
    patient.destroyNow();
    world.run(0.3);
    EXPECT_FALSE(swab.wasInsert());
    EXPECT_TRUE(item.BeingHeld);
    EXPECT_TRUE(item.updateGrabbable);
}
