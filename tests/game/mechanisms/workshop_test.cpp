/*
 * Puts mechanisms such as doors, levers and markers into a small world and drives them with
 * scripted hands, then compares angles, positions and events with fixed limits. A typical test
 * instantiates a template with put(), places a hand's target, grabs an item, moves the target
 * while frames run, and reads the result. The fixture's world, frame length and two hands are
 * shared by its helpers, so a hand must be placed before grab() and has to let go before it takes
 * something else. Further tests cover slowed and stopped time, the change of scenes behind a dark
 * view, and a played visit through several rooms. The last one mixes random actions and checks the
 * limits after each of them.
 */
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/scene/prebuild.h"
#include "engine/scene/time_stop.h"
#include "game/mechanisms/doors.h"
#include "game/mechanisms/hinge_helper.h"
#include "game/mechanisms/joystick.h"
#include "game/mechanisms/lever.h"
#include "game/mechanisms/marker.h"
#include "game/mechanisms/remote_grabber.h"
#include "game/mechanisms/scene_loader.h"
#include "game/mechanisms/steering_wheel.h"
#include "game/mechanisms/time_controller.h"
#include "game/mechanisms/zipline.h"
#include "game/player/player_controller.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/player.h"
#include "tests/support/visit.h"

using namespace engine;
using namespace Hestan;

namespace {
// The workshop's own mechanisms and two hands.
struct Workshop : testing::Test {
    // The box is centred at y = -0.5 and 1 m high, so the ground that the mechanisms stand on is
    // at y = 0.
    Workshop() { world.box("Floor", {0, -0.5f, 0}, {100, 1, 100}); }
    // The pose is given at instantiation, so the parts start out in their final place instead of
    // being moved there as physics bodies. The 0.1 s afterwards, about seven frames, let the
    // components start before a test reads or changes them.
    SceneObject& put(const std::string& what, Vector3 place = {0, 0, 0}, float turned = 0) {
        Pose pose{place, euler(0, turned, 0)};
        SceneObject& made = content().load<Template>("workshop/" + what)->instantiate(world, nullptr, &pose);
        world.run(0.1, frame);
        return made;
    }
    // The item is handed to the grabber directly, so what is held doesn't depend on what is
    // nearest. The hand isn't moved here: a test sets its target first, or the item is held with
    // whatever offset the hand has.
    void grab(Grabbable& item, TestHand& by) {
        by.squeeze(1);
        by.grabber->GrabGrabbable(&item, false, nullptr);
    }
    void run(double seconds) { world.run(seconds, frame); }

    // Declared before the hands, which are constructed with it. Members are destroyed in reverse
    // order, so the hands go before their world.
    GameWorld world;
    float frame = 1 / 72.0f;
    TestHand hand{world, ControllerHand::Right, {0, 1, -3}}, other{world, ControllerHand::Left, {0, 1, -3}};
};
}

// The leaf is closed at a local y angle of 180. The test goes from a locked door over a turned
// handle to violent pulls, and finally closes the door again, so the stages depend on their order.
TEST_F(Workshop, DoorsOpenOnlyWithATurnedHandleAndStayOnTheirHinge) {
    SceneObject& leaf = *put("door").descendant("Leaf");
    auto& body = *leaf.get<Body>();
    auto& door = *leaf.get<DoorHelper>();
    Grabbable& handle = *leaf.descendant("Handle")->get<Grabbable>();
    // The leaf's origin lies on the hinge axis, so this point has to stay where it is however far
    // the leaf turns.
    Vector3 hinge = leaf.position();
    // deltaAngle() takes the shorter way round, so 179 and 181 both count as one degree open.
    auto openingAngle = [&] { return std::abs(deltaAngle(leaf.localEulerAngles().y, 180)); };
    for (int i = 0; i < 20; ++i) { // push and pull the locked door
        // The force acts 0.8 m from the hinge and changes its sign with i, so that it rattles the
        // leaf both ways, 20 times in one second. A leaf that is held by being kinematic is left
        // alone, and just the time passes.
        if (!body.isKinematic()) body.addForceAt({0, 0, i % 2 ? 300.0f : -300.0f}, leaf.toWorld({0.8f, 1, 0}));
        run(0.05);
        ASSERT_LT(openingAngle(), 0.5f) << "the door opens although it is locked";
    }
    // With a break distance of 0 the hand keeps its grip however far it is from the handle. The
    // pulls below need this, as they lead to places that the handle can't reach.
    handle.BreakDistance = 0;
    hand.target.setPosition(handle.object().position());
    grab(handle, hand);
    hand.moveTo(hand.target.position() + Vector3(0, 0, -0.15f), 0.3);
    EXPECT_LT(openingAngle(), 0.5f) << "the door opens although the handle is not turned";
    // The goal is measured from the handle, not from the hand, so this also takes back the pull of
    // 15 cm. What remains is a hand 12 cm below the handle, which turns it.
    hand.moveTo(handle.object().position() + Vector3(0, -0.12f, 0), 0.2);
    run(0.3);
    EXPECT_GE(door.DegreesTurned, 10);
    EXPECT_LT(door.DegreesTurned, 56);
    // The hand stays 12 cm low while it pulls, which keeps the handle turned until the door has
    // left its frame.
    hand.moveTo(handle.object().position() + Vector3(0, -0.12f, -0.6f), 0.5);
    run(0.5);
    EXPECT_GT(openingAngle(), 20);

    // Pull the door's edge from 2 m away, beyond both stops and upwards.
    float widest = 0;
    // The goals are relative to the hinge. The first one, (0, 2, -2) plus (0.4, 1, 0), is 3 m
    // above and 2 m in front of it. The checks run in all 100 frames after a pull, because a leaf
    // that slips off its hinge for a moment may be back at the end.
    for (Vector3 pull :
         {Vector3(0, 2, -2), Vector3(-2, 0, -2), Vector3(2, -1, 2), Vector3(0, 0, 2), Vector3(3, 0, -1)}) {
        hand.moveTo(hinge + pull + Vector3(0.4f, 1, 0), 0.1f);
        for (int i = 0; i < 100; ++i) {
            world.frame(frame);
            ASSERT_LT(distance(leaf.position(), hinge), 0.005f) << pull.x << " " << pull.y << " " << pull.z;
            // Signed, unlike openingAngle(): a y angle of 250 gives 70, and 179.5 gives -0.5,
            // which is on the wrong side of the frame.
            float turned = deltaAngle(180, leaf.localEulerAngles().y);
            ASSERT_GT(turned, -1) << "the door passes through its frame";
            ASSERT_LT(turned, 101) << "the door passes its stop";
            widest = std::max(widest, turned);
        }
    }
    // The checks in the loop would also pass if the door were stuck half open, so it must have
    // come close to its stop at least once.
    EXPECT_GT(widest, 98) << "the frame stops the door before its stop";

    hand.release();
    // The leaf is set to its closed angle directly and left alone for half a second, in which the
    // door has to lock itself.
    leaf.setLocalEulerAngles({0, 180, 0});
    run(0.5);
    ASSERT_TRUE(body.isKinematic()) << "the closed door isn't locked";
    // About four frames must be enough for the changed setting to take effect, with nobody
    // touching the handle.
    door.RequireHandleTurnToOpen = false;
    run(0.05);
    EXPECT_FALSE(body.isKinematic()) << "a script can't unlock the door";
}

TEST_F(Workshop, DrawersStayOnTheirRailsAndAreSilentUntilOpened) {
    // Turned by 90 degrees, so that the rails don't run along the world's z axis. The checks use
    // cabinet.forward() and would fail for a drawer that slides along a world axis.
    SceneObject& cabinet = put("cabinet", {2, 0, 0}, 90);
    SceneObject& drawer = *cabinet.descendant("Drawer");
    Vector3 shut = drawer.position();
    // This looks for a sound source in the whole world, so nothing else in this test may make a
    // sound.
    EXPECT_EQ(world.first<AudioSource>(), nullptr) << "the drawer is silent before it is opened";
    Grabbable& handle = *drawer.inChildren<Grabbable>();
    handle.BreakDistance = 0;
    hand.target.setPosition(handle.object().position());
    grab(handle, hand);
    // The pull of 1 m is about three times as long as the rails, so that the drawer is held back
    // by its stop and not by the hand.
    hand.moveTo(handle.object().position() + cabinet.forward(), 0.5);
    EXPECT_NE(world.first<AudioSource>(), nullptr) << "the drawer is silent while it moves";
    run(0.5);
    EXPECT_NEAR(distance(drawer.position(), shut), 0.33f, 0.005f);
    // The projection removes the movement along the rails. What is left is sideways or vertical
    // play, which may be 2 mm at most.
    EXPECT_LT(length(projectOnPlane(drawer.position() - shut, cabinet.forward())), 0.002f);
    EXPECT_EQ(drawer.get<Slider>()->SlidePercentage(), 0) << "0 % when fully open";
    EXPECT_EQ(world.first<AudioSource>(), nullptr) << "the drawer sounds although it stands still";
}

// Three levers are tested one after another, turned by 0, 90 and 200 degrees. An angle that is
// mistakenly measured in world space instead of the base's would show up in the last two.
TEST_F(Workshop, LeversSwitchOnceNearEachEndInAnyOrientation) {
    for (float turned : {0.0f, 90.0f, 200.0f}) {
        SceneObject& base = put("lever", {turned * 0.01f, 1, 0}, turned);
        auto& lever = *base.inChildren<Lever>();
        SceneObject& object = lever.object();
        int on = 0, off = 0;
        lever.onLeverUp.add([&] { ++on; });
        lever.onLeverDown.add([&] { ++off; });
        // Gives the point 0.2 m from the pivot where the hand has to be to hold the lever at this
        // angle. The tilt is applied before the rotation of the base, so the same angle means the
        // same position of the lever in each of the three orientations.
        auto place = [&](float degrees) {
            return object.position() + base.rotation() * euler(degrees, 0, 0) * Vector3(0, 0.2f, 0);
        };
        Grabbable& item = *object.get<Grabbable>();
        item.BreakDistance = 0;
        hand.target.setPosition(place(0));
        grab(item, hand);
        run(0.05);
        // The goals 60, -60 and 60 pass the ends three times, which gives two events for up and
        // one for down; the way to 0 adds none.
        for (float degrees : {60.0f, -60.0f, 60.0f, 0.0f}) {
            // A sweep starts at its own end wherever the hand was before. The last one begins at
            // -60 although the hand is at 60, and the counts below require that the lever, which
            // trails the hand, doesn't switch because of this jump.
            float from = degrees < 0 ? 60 : -60;
            for (int i = 0; i <= 30; ++i) {
                hand.target.setPosition(place(lerp(from, degrees, float(i) / 30)));
                world.frame(frame);
            }
            run(0.3);
            // Euler angles can come back as 315 instead of -45; deltaAngle() from 0 makes them
            // signed. The hand goes to 60 degrees but the lever stops at 45, hence the clamp.
            float angle = deltaAngle(0, object.localEulerAngles().x);
            EXPECT_NEAR(angle, clamp(degrees, -45, 45), 1.5f) << turned;
        }
        EXPECT_EQ(on, 2) << turned;
        EXPECT_EQ(off, 1) << turned;
        // Without smoothing, the lever follows the hand at once; with it, nearly so after 0.2 s.
        lever.UseSmoothLook = false;
        hand.target.setPosition(place(30));
        world.run(0.03, frame);
        EXPECT_NEAR(deltaAngle(0, object.localEulerAngles().x), 30, 1) << turned;
        lever.UseSmoothLook = true;
        hand.target.setPosition(place(-30));
        run(0.2);
        // The hand jumped from 30 to -30, which is 60 degrees. At most 5 % of that may be left
        // after 0.2 s, plus one degree of tolerance, so the lever must be below -26.
        EXPECT_LT(deltaAngle(0, object.localEulerAngles().x), -30 + 0.05f * 60 + 1) << turned;
        hand.release();
        // Now the hand is at 20 degrees before it grabs, and the lever has to come to the hand
        // instead of keeping the distance it had at the grab.
        lever.SnapToGrabber = true;
        hand.target.setPosition(place(20));
        grab(item, hand);
        run(0.5);
        EXPECT_NEAR(deltaAngle(0, object.localEulerAngles().x), 20, 1.5f) << turned;
        hand.release();
        // The lever goes while the counters that its handlers refer to are still in scope.
        base.destroy();
        run(0.1);
    }
}

TEST_F(Workshop, JoysticksFollowTheHandAndReturn) {
    auto& stick = *put("joystick", {0, 1, 0}).inChildren<JoystickControl>();
    SceneObject& object = stick.object();
    EXPECT_EQ(stick.LeverVector, Vector2(0));
    object.get<Grabbable>()->BreakDistance = 0;
    hand.target.setPosition(object.toWorld({0, 0, 0.15f}));
    grab(*object.get<Grabbable>(), hand);
    // The same movement is repeated at three frame rates without letting go, so the smoothing has
    // to depend on the time that passes and not on the number of frames.
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        // The goal is given in the space of the parent, which stands still. In the stick's own
        // space it would move along as the stick tilts.
        hand.target.setPosition(object.parent()->toWorld({0.2f, 0, 0.1f})); // far to the right
        world.run(0.2, 1 / rate);
        EXPECT_GT(stick.LeverVector.x, 0.9f) << rate;
        EXPECT_NEAR(stick.LeverVector.y, 0, 0.05f) << rate;
        hand.target.setPosition(object.parent()->toWorld({0, 0, 0.2f}));
        world.run(0.5, 1 / rate);
        EXPECT_NEAR(stick.LeverVector.x, 0, 0.05f) << rate;
    }
    hand.target.setPosition(object.parent()->toWorld({0, -0.2f, 0.1f}));
    run(0.5);
    // Just the size counts here, since the stick must reach its limit in y whichever sign that
    // direction has.
    EXPECT_GT(std::abs(stick.LeverVector.y), 0.9f);
    hand.release();
    run(1);
    EXPECT_NEAR(length(stick.LeverVector), 0, 0.05f);
}

// With steps of 30 degrees, 10 still belongs to 0 and reports nothing, 20 reports 30, 44 stays at
// 30, and 46 reports 60. 357.6 is nearest to 360, which must be reported as 0.
TEST_F(Workshop, DialsReportEachStep) {
    auto& dial = *put("dial", {0, 1, 0}).inChildren<HingeHelper>();
    std::vector<float> marks;
    dial.onHingeSnapChange.add([&](float degrees) { marks.push_back(degrees); });
    for (float degrees : {10.0f, 20.0f, 44.0f, 46.0f, 357.6f}) {
        dial.object().setLocalEulerAngles({0, degrees, 0});
        world.frame(frame);
    }
    EXPECT_EQ(marks, (std::vector<float>{30, 60, 0}));
    // A step of 0 must not lead to a division whose result reaches the handlers as NaN or
    // infinity.
    dial.SnapDegrees = 0;
    world.frame(frame);
    EXPECT_TRUE(isFinite(marks.back()));
}

TEST_F(Workshop, SteeringWheelsAddUpTurnsAndDoNotJumpForASecondHand) {
    auto& wheel = *put("steering").inChildren<SteeringWheel>();
    SceneObject& object = wheel.object();
    object.get<Grabbable>()->BreakDistance = 0;
    // One full turn to either side, so that the angle must be added up across 180 and 360 degrees
    // and can't be read from the hand's direction alone.
    wheel.MinAngle = -360, wheel.MaxAngle = 360;
    // The points are given in the space of the wheel's object. The check for 90 degrees at step 30
    // relies on this object standing still while the wheel turns; otherwise the turn would be
    // counted twice.
    auto rim = [&](float degrees) { return object.toWorld(euler(0, 0, degrees) * Vector3(0.17f, 0, 0)); };
    hand.target.setPosition(rim(0));
    grab(*object.get<Grabbable>(), hand);
    for (int i = 0; i <= 180; ++i) { // one and a half turns
        hand.target.setPosition(rim(float(i) * 3));
        world.frame(frame);
        if (i == 30) {
            // Step 30 is at 30 * 3 = 90 degrees. The tolerance allows the wheel to be one step of
            // 3 degrees behind.
            EXPECT_NEAR(wheel.Angle(), 90, 3.1f);
        }
    }
    // The hand has gone 540 degrees, but the wheel is held at its maximum.
    EXPECT_EQ(wheel.Angle(), 360);
    EXPECT_EQ(wheel.ScaleValue(), 1);
    // Goes back from 540 to 180 degrees, which leaves the first hand opposite the place where the
    // second one grabs. The angle is then recorded instead of being assumed, because it depends on
    // how the wheel treats the part beyond its limit.
    for (int i = 180; i >= 60; --i) hand.target.setPosition(rim(float(i) * 3)), world.frame(frame);
    float before = wheel.Angle();
    other.target.setPosition(rim(0));
    grab(*object.get<Grabbable>(), other);
    ASSERT_TRUE(wheel.GetSecondaryGrabber());
    run(0.1);
    EXPECT_NEAR(wheel.Angle(), before, 0.1f) << "a second hand must not turn the wheel by grabbing it";
    for (int i = 1; i <= 30; ++i) { // both hands turn by the same angle
        hand.target.setPosition(rim(180 - float(i)));
        other.target.setPosition(rim(-float(i)));
        world.frame(frame);
    }
    // Two hands that turn by 30 degrees together make 30, not 60.
    EXPECT_NEAR(wheel.Angle(), before - 30, 0.5f);
    hand.release();
    run(0.1);
    EXPECT_NEAR(wheel.Angle(), before - 30, 0.5f) << "the remaining hand holds the wheel";
    other.release();
    run(3);
    EXPECT_EQ(wheel.Angle(), 0);
    // An empty range would mean a division by zero, and the scale value has to be 0 then.
    wheel.MinAngle = wheel.MaxAngle = 0;
    EXPECT_EQ(wheel.ScaleValue(), 0);
}

TEST_F(Workshop, SlidersReturnWholePercentages) {
    struct {
        float low, high, at, percent;
    } cases[] = {
        {-1, 5, -1, 67}, {-0.1f, 0.1f, -0.1f, 0}, {-0.1f, 0.1f, 0.1f, 100}, {-0.02f, 0.02f, -0.021f, 0}, {0, 0, 1, 0}};
    for (auto& c : cases) {
        SceneObject& object = world.create("Knob");
        object.setLocalPosition({c.at, 0, 0});
        auto& slider = object.add<Slider>();
        slider.slideRangeLow = c.low, slider.slideRangeHigh = c.high;
        world.frames(2, frame);
        EXPECT_EQ(slider.SlidePercentage(), c.percent) << c.low << " " << c.at;
    }
}

TEST_F(Workshop, TimeSlowsWhileTheButtonIsHeldAndIsAlwaysRestored) {
    SceneObject& object = world.create("Time");
    auto& time = object.add<TimeController>();
    Clock& clock = world.clock;
    // The length of a physics step is scaled together with time, so both must be back at their
    // normal values in the end.
    float step = clock.step;
    auto hold = [&](bool held) { world.input->YButton = held; };
    run(0.1);
    hold(true);
    run(0.1);
    EXPECT_EQ(clock.scale, 0.5f);
    EXPECT_FLOAT_EQ(clock.step, step / 2);
    hold(false);
    run(0.5); // time is still returning to normal speed
    EXPECT_EQ(clock.scale, 0.5f);
    // The button is pressed again before the return to normal speed has finished. The pending
    // return must be cancelled, or time would speed up during the next second although the button
    // is held.
    hold(true);
    run(1);
    EXPECT_EQ(clock.scale, 0.5f) << "time stays slow when the button is pressed again";
    hold(false);
    run(0.9);
    EXPECT_EQ(clock.scale, 1);
    EXPECT_FLOAT_EQ(clock.step, step);
    // Zero, a tiny number, a negative one and NaN must all stop time. The step has to stay
    // positive even then, so it can't simply be multiplied by the scale.
    for (float standstill : {0.0f, 1e-30f, -1.0f, NAN}) {
        object.setActive(true);
        time.SlowTimeScale = standstill;
        hold(true);
        run(0.1);
        EXPECT_EQ(clock.scale, 0) << standstill;
        EXPECT_GT(clock.step, 0) << standstill;
        // Hiding the object must restore time at once, with no further frame. The next round
        // therefore has to activate it again first.
        object.setActive(false);
        EXPECT_EQ(clock.scale, 1) << standstill;
        EXPECT_FLOAT_EQ(clock.step, step) << standstill;
    }

    auto& early = world.create("Early").add<TimeController>(); // SlowTime before the first frame
    // Time is slowed before the component has seen a frame, so the normal step must be known
    // already, or a wrong one would be restored. The button is still held from the loop above and
    // has to be let go.
    early.SlowTime();
    hold(false);
    run(1.5);
    EXPECT_EQ(clock.scale, 1);
    EXPECT_FLOAT_EQ(clock.step, step);
}

// Time is stopped by the menu, or by a dialog or an ad.
TEST_F(Workshop, SlowMotionDoesNotEndAPause) {
    auto& time = world.create("Time").add<TimeController>();
    Clock& clock = world.clock;
    run(0.1);
    // Covers four cases: either kind of stop, begun at normal or at slow speed. In each of them
    // the wish for slow motion is reversed during the stop.
    for (bool isMenuPause : {true, false})
        for (bool wasSlow : {false, true}) {
            SCOPED_TRACE(std::string(isMenuPause ? "paused by the menu" : "stopped by a dialog") +
                         (wasSlow ? " while slow" : ""));
            time.ForceTimeScale = wasSlow;
            run(0.1);
            std::optional<TimeStop> dialog;
            // The TimeStop stops time for as long as it exists, so emplace() begins the stop and
            // reset() ends it. The cast to void gives both branches the same type.
            isMenuPause ? world.part<TimeStops>().pause() : void(dialog.emplace(world));
            time.ForceTimeScale = !wasSlow;
            double before = clock.time;
            run(1);
            // Compared exactly, since not even one frame of game time may pass during the stop.
            EXPECT_EQ(clock.time, before);
            isMenuPause ? world.part<TimeStops>().resume() : dialog.reset();
            time.ForceTimeScale = false;
            run(2);
            EXPECT_EQ(clock.scale, 1);
            EXPECT_FALSE(time.TimeSlowing());
        }
}

TEST_F(Workshop, SceneLoaderClearsTheViewAfterUnknownOrInterruptedScenes) {
    SceneObject& eye = world.create("Eye");
    eye.add<Camera>();
    auto& fader = eye.add<ScreenFader>();
    auto& loader = world.create("Exit").add<SceneLoader>();
    loader.LoadScene("nowhere");
    run(1);
    SceneObject* cover = eye.child("ScreenFader");
    // The cover may not have been created yet, which is as good as a hidden one.
    EXPECT_TRUE(!cover || !cover->isActiveSelf());
    EXPECT_EQ(world.logged("There is no scene \"nowhere\" to load."), 1u);
    EXPECT_TRUE(fader.isActive());

    // Empty templates serve as scenes. They are found by the name of their instance, such as
    // "First(Clone)".
    for (const char* name : {"First", "Second"})
        content().put(std::string("scenes/") + name, Template::parse("{}", name));
    loader.loadSceneMode = SceneLoader::LoadSceneMode::Additive;
    loader.LoadScene("First");
    run(0.2f);
    loader.LoadScene("Second"); // while the view fades out
    run(2);
    EXPECT_FALSE(world.find("First(Clone)"));
    ASSERT_TRUE(world.find("Second(Clone)"));
    // One instance is removed at once; if the name can still be found, there was a second one.
    world.find("Second(Clone)")->destroyNow();
    EXPECT_FALSE(world.find("Second(Clone)")) << "the scene was loaded twice";
    EXPECT_FALSE(eye.child("ScreenFader")->isActiveSelf());

    world.onSceneLoaded.add([&](SceneObject& scene) { // a room that sends the player on to the next one
        // Without the check of the name, the arrival of the second scene would request itself
        // again and again.
        if (scene.name() == "First(Clone)") loader.LoadScene("Second");
    });
    loader.LoadScene("First");
    run(4);
    ASSERT_TRUE(world.find("First(Clone)") && world.find("Second(Clone)"));
    for (const char* name : {"First(Clone)", "Second(Clone)"}) world.find(name)->destroyNow();

    // In the first round the loader is hidden and shown again, in the second it is destroyed,
    // after which it must not be used. Both times the view has to clear although the one who
    // darkened it can't finish, and the scene must not appear.
    for (bool isClosed : {true, false}) { // the loader is hidden or destroyed during the fade
        loader.LoadScene("First");
        run(0.2f);
        EXPECT_TRUE(eye.child("ScreenFader")->isActiveSelf());
        isClosed ? loader.object().setActive(false) : loader.object().destroyNow();
        run(2);
        EXPECT_FALSE(eye.child("ScreenFader")->isActiveSelf()) << isClosed;
        if (isClosed) loader.object().setActive(true);
    }
    EXPECT_FALSE(world.find("First(Clone)"));
}

// Like a door in the game.
TEST(Rooms, SceneLoaderMovesThePlayerToTheNextRoom) {
    PlayedVisit visit("workshop");
    TestWorld& world = visit.world;
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Workshop(Clone)"); }, 15));
    // A Ref becomes empty when its object is destroyed, so the check below also shows that the
    // same player arrives in the next room.
    Ref<SceneObject> player = world.first<HestanPlayerController>()->object();
    // The loader is part of the room that it replaces, so it has to finish the change although its
    // own object goes away.
    world.create("Exit", world.find("Workshop(Clone)")).add<SceneLoader>().LoadScene("range");
    EXPECT_TRUE(visit.playUntil([&] { return world.find("Range(Clone)"); }, 2));
    EXPECT_FALSE(world.find("Workshop(Clone)"));
    EXPECT_TRUE(visit.playUntil(
        [&] { return player && distance(player->position(), world.find("PlayerStart")->position()) < 0.1f; }, 1));
    // Used until the end of the test, so the cover must outlive the changes of rooms.
    SceneObject* cover = world.find("ScreenFader");
    EXPECT_TRUE(visit.playUntil([&] { return !cover || !cover->isActive(); }, 3)) << "the view stays dark";

    world.part<Playing>().isLive = true; // a real player enters only when the room is fully loaded
    // Real time runs ten times as fast as the frames, as if they took ten times as long. The usual
    // source is kept and has to be put back before the rest of the test.
    auto usualTime = std::exchange(world.realTime, [&] { return 10 * world.clock.unscaledTime; }); // a slow machine
    world.create("Exit", world.find("Range(Clone)")).add<SceneLoader>().LoadScene("fun");
    bool wasReady = true, wasExplained = false;
    ASSERT_TRUE(visit.playUntil(
        [&] {
            bool isThere = world.find("FunRoom(Clone)");
            // Overwritten in each frame until the room appears, so in the end both hold what was
            // true in the last frame before it.
            if (!isThere) wasReady = isReadyToEnter(world), wasExplained = world.find("Loading(Clone)");
            return isThere;
        },
        300));
    EXPECT_TRUE(wasReady);
    EXPECT_TRUE(wasExplained) << "a view that stays dark looks like a crash";
    EXPECT_TRUE(visit.playUntil([&] { return !cover->isActive(); }, 3));
    visit.frame();
    EXPECT_FALSE(world.find("Loading(Clone)"));
    world.realTime = usualTime;
    world.part<Playing>().isLive = false;

    // Escape is pressed during the fade: the menu opens when the view is clear again.
    visit.frame(); // the view fades in
    world.create("Exit", world.find("FunRoom(Clone)")).add<SceneLoader>().LoadScene("clinic");
    // The condition is never met, so this just plays 0.3 s, which is in the middle of the fade.
    visit.playUntil([] { return false; }, 0.3);
    world.part<Input>().report(Key::Escape, true);
    auto isPaused = [&] { return bool(world.find("Pause(Clone)")); };
    ASSERT_TRUE(visit.playUntil(isPaused, 3));
    EXPECT_TRUE(world.find("Clinic(Clone)"));
    EXPECT_FALSE(cover->isActive());
    // The key must be seen as released for a frame, or the next report would not count as a new
    // press.
    world.part<Input>().report(Key::Escape, false);
    visit.frame();
    world.part<Input>().report(Key::Escape, true);
    EXPECT_TRUE(visit.playUntil([&] { return !isPaused(); }, 1));

    Vm& scripts = *Varnholt::LuaManager::LuaEnv();
    // With 0.3 it shows that closing the menu doesn't simply set the scale to 1.
    for (float pace : {0.3f, 1.0f}) { // the menu restores the previous time scale
        world.clock.scale = pace;
        scripts.run("require('gameplay.pause'):toggle()");
        EXPECT_EQ(world.clock.scale, 0);
        scripts.run("require('gameplay.pause'):toggle()");
        EXPECT_EQ(world.clock.scale, pace);
    }

    // The player leaves while the view fades out for the next patient. It must be clear in the next room.
    scripts.run("app.room.next:SetActive(true) app.room.next:Find('Call'):GetComponent('engine.Button'):Press()");
    visit.playUntil([] { return false; }, 0.3);
    ASSERT_TRUE(cover->isActive());
    scripts.run("app:enter('scenes/shelf')");
    visit.playUntil([] { return false; }, 2);
    EXPECT_FALSE(cover->isActive());

    // The menu opens while the view is dark, as with a slow disk, and stops time. The next room still appears, and the
    // menu stays open.
    world.part<Input>().report(Key::Escape, false);
    scripts.run("engine.FindComponent(Hestan.ScreenFader):SetSceneAlpha(1, true)");
    visit.frame();
    world.part<Input>().report(Key::Escape, true);
    ASSERT_TRUE(visit.playUntil(isPaused, 5));
    ASSERT_TRUE(cover->isActive());
    scripts.run("app:enter('scenes/clinic')");
    world.onSceneLoaded.raise(*world.find("Clinic(Clone)")); // as a loader does
    // The menu has stopped time, so the fade can't depend on game time. Both conditions must hold
    // in the same frame: a menu that closes and lets the view clear would not do.
    EXPECT_TRUE(visit.playUntil([&] { return !cover->isActive() && isPaused(); }, 10));
}

// The trolley has to cover 2.5 m in one second at 30, 72 and 120 frames per second, so its
// movement per frame must follow the frame's length.
TEST_F(Workshop, ZiplineTrolleysKeepTheirSpeedAtAnyFrameRate) {
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        SceneObject& line = put("zipline", {rate * 0.1f, 0, 0});
        auto& zipline = *line.inChildren<Zipline>();
        SceneObject& trolley = zipline.object();
        float begin = trolley.position().z;
        trolley.get<Grabbable>()->BreakDistance = 0; // the hand doesn't follow the trolley
        grab(*trolley.get<Grabbable>(), hand);
        world.input->RightTrigger = 1;
        world.run(1, 1 / rate);
        EXPECT_NEAR(trolley.position().z - begin, 2.5f, 0.1f) << rate;
        world.input->RightTrigger = 0;
        world.run(0.5, 1 / rate);
        // Half a second after the trigger is let go the trolley is still in the same place, so it
        // doesn't roll on.
        EXPECT_NEAR(trolley.position().z - begin, 2.5f, 0.1f) << rate;
        hand.release();
        line.destroy();
    }
}

TEST_F(Workshop, MarkersDrawJoinedLinesOfOneWidth) {
    SceneObject& board = world.box("Board", {0, 1, 5}, {12, 1, 0.02f});
    board.setLayer(Layers::number("Surface"));
    SceneObject& pen = put("marker", {0, 1, 4});
    // Without gravity and grab physics nothing moves the marker but touch(), which sets its pose
    // directly.
    pen.get<Body>()->setUsesGravity(false);
    pen.get<Grabbable>()->GrabPhysics = GrabPhysics::None;
    SceneObject& tip = *pen.descendant("marker_tip");
    // The board's front is at 5 - 0.02 / 2 = 4.99, so a depth of 0 touches it and a negative one
    // lifts the tip. The marker is turned first, because the distance from its origin to the tip
    // is taken in the new rotation.
    auto touch = [&](float x, float depth) { // the tip points at the board
        pen.setRotation(euler(-90, 0, 0));
        pen.setPosition(Vector3(x, 1, 4.99f + depth) + pen.position() - tip.position());
    };
    touch(-2.5f, 0); // the tip touches the board when the marker is grabbed
    grab(*pen.get<Grabbable>(), hand);
    for (int i = 0; i <= 500; ++i) { // 5 m
        touch(-2.5f + float(i) * 0.01f, 0);
        world.frame(0.02f);
    }
    auto lines = world.all<LineRenderer>();
    ASSERT_GE(lines.size(), 5u);
    // Starts with the first line's own beginning, so the comparison says something from the second
    // line on.
    Vector3 end = lines[0]->positions[0];
    EXPECT_NEAR(end.x, -2.5f, 0.01f);
    for (LineRenderer* line : lines) {
        EXPECT_LE(line->positions.size(), 100u);
        EXPECT_LT(distance(line->positions[0], end), 1e-5f) << "each line begins where the last one ended";
        EXPECT_NEAR(line->startWidth, 0.012f, 0.0005f);
        EXPECT_EQ(line->object().parent()->name(), "MarkerLineHolder");
        end = line->positions.back();
    }
    EXPECT_GT(end.x, 2.4f);
    // The tip is lifted by 10 cm and comes back at another place. Without a new line, a stroke
    // would run across the board to it.
    touch(0, -0.1f);
    world.run(0.1, frame);
    touch(0, 0);
    world.run(0.1, frame);
    auto more = world.all<LineRenderer>();
    EXPECT_EQ(more.size(), lines.size() + 1) << "the marker starts a new line after being lifted";
    // A mere touch already gives a line, which begins as a dot made of two equal points.
    EXPECT_EQ(more.back()->positions[0], more.back()->positions[1]);

    pen.setActive(false); // hidden in the hand for a moment
    world.run(0.1, frame);
    pen.setActive(true);
    touch(1, 0);
    world.run(0.1, frame);
    EXPECT_EQ(world.all<LineRenderer>().size(), more.size() + 1);
}

TEST_F(Workshop, MarkersWriteWhileTheyArePressedAgainstTheBoard) {
    SceneObject& board = world.box("Board", {0, 1, 1}, {3, 3, 0.02f});
    board.setLayer(Layers::number("Surface"));
    SceneObject& pen = put("marker", {0, 1, 0});
    SceneObject& tip = *pen.descendant("marker_tip");
    hand.target.setPosition(pen.position());
    grab(*pen.get<Grabbable>(), hand);
    run(0.5);
    // The turn is applied in world space, in front of the hand's present rotation, and makes the
    // tip point at the board.
    hand.target.setRotation(fromTo(tip.up(), forward) * hand.target.rotation());
    run(0.5);
    for (float depth : {0.015f, 0.03f, 0.06f}) { // of the tip, if nothing stopped the hand
        // Gives the hand the place that brings the tip to (x, 1, z), by adding the tip's remaining
        // way to the hand's position. It has to be worked out anew for each move, as the board may
        // have pushed the marker back.
        auto reach = [&](float x, float z) { return hand.target.position() + Vector3(x, 1, z) - tip.position(); };
        hand.moveTo(reach(-0.3f, 0.9f), 0.3);
        run(0.3);
        hand.moveTo(reach(-0.3f, 0.99f + depth), 0.2);
        size_t before = world.all<LineRenderer>().size();
        hand.moveTo(hand.target.position() + Vector3(0.5f, 0, 0), 0.7);
        auto lines = world.all<LineRenderer>();
        // The count was taken when the tip was already pressed on, so the stroke may belong to an
        // existing line or begin one more, but not two.
        EXPECT_LE(lines.size(), before + 1) << "the line breaks off at " << depth;
        EXPECT_NEAR(lines.back()->positions.back().x, 0.2f, 0.05f) << depth;
        // However far the hand pushes behind the board, the points must lie on its front at 0.99.
        EXPECT_NEAR(lines.back()->positions.back().z, 0.99f, 0.001f) << depth;
        hand.moveTo(hand.target.position() - Vector3(0, 0, 0.2f + depth), 0.2);
    }
}

TEST_F(Workshop, HandlesWithTheirOwnBodyReturnToTheirPlace) {
    SceneObject& lid = world.box("Lid", {0, 1, 0}, {1, 0.05f, 1}, 3);
    lid.get<Body>()->setKinematic(true);
    SceneObject& place = world.create("Place", &lid);
    // The handle hangs under a separate object that marks its place, while its own body can be
    // pulled away from the lid.
    SceneObject& handle = world.create("Handle", &place);
    handle.add<BoxCollider>().setSize(Vector3(0.05f));
    handle.add<Body>().setUsesGravity(false);
    Grabbable& item = handle.add<Grabbable>();
    auto& helper = handle.add<HandleHelper>();
    helper.ParentRigid = lid.get<Body>(), helper.HandleTransform = place;
    run(0.1);
    hand.target.setPosition(handle.position());
    grab(item, hand);
    item.BreakDistance = 0.3f;
    // 20 cm are within the break distance of 30 cm, so the grip holds. The next move asks for 60
    // cm, which must end it, and the handle then has to find its way back.
    hand.moveTo(handle.position() + Vector3(0, 0.2f, 0), 0.3f);
    EXPECT_TRUE(item.BeingHeld);
    hand.moveTo(handle.position() + Vector3(0, 0.6f, 0), 0.3f);
    run(0.2);
    EXPECT_FALSE(item.BeingHeld);
    EXPECT_LT(distance(handle.position(), place.position()), 0.001f);
}

// Two hands grab, carry, pull, release and hide the mechanisms at random, at various frame rates.
TEST_F(Workshop, MechanismsSurviveRandomActions) {
    const char* names[] = {"door",    "cabinet",  "lever",   "joystick", "dial",   "slider", "steering", "bow",
                           "zipline", "platform", "grapple", "torch",    "marker", "crate",  "car"};
    std::vector<Ref<SceneObject>> objects;
    // The mechanisms stand in rows of four, 4 m apart. For the sixth one, with five already in the
    // list, x is 1 * 4 - 6 = -2 and z is the same. The order of the names matters, because the
    // first three are used by index below.
    for (const char* name : names)
        objects.push_back(put(name, {float(objects.size() % 4) * 4 - 6, 0.02f, float(objects.size() / 4) * 4 - 6},
                              chance().range(0.0f, 360.0f)));
    SceneObject &leaf = *objects[0]->descendant("Leaf"), &drawer = *objects[1]->descendant("Drawer"),
                &lever = *objects[2]->descendant("Handle");
    Vector3 hinge = leaf.position(), rail = drawer.position();
    leaf.get<DoorHelper>()->RequireHandleTurnToOpen = false;
    TestHand* hands[] = {&hand, &other};
    for (int i = 0; i < 1500; ++i) {
        TestHand& by = *hands[chance().range(0, 2)];
        SceneObject& object = *objects[size_t(chance().range(0, int(objects.size())))];
        // Twelve equally likely numbers: four of them grab, four move the hand, and one each sets
        // a trigger, lets go, hides or shows a mechanism, and runs empty frames. Number 7 moves
        // the hand by up to 2 m instead of 0.4 m, and a third of the rounds uses 30 frames per
        // second for moves.
        int action = chance().range(0, 12);
        if (action < 4) {
            auto items = object.allInChildren<Grabbable>();
            if (!items.empty()) {
                Grabbable& item = *items[size_t(chance().range(0, int(items.size())))];
                by.release();
                by.target.setPosition(item.object().position());
                run(0.2); // otherwise the item gets the speed of this jump
                grab(item, by);
            }
        } else if (action < 8) {
            by.moveTo(by.target.position() + chance().insideSphere() * (action == 7 ? 2.0f : 0.4f),
                      chance().range(0.02f, 0.3f), 1 / (i % 3 ? 72.0f : 30.0f));
        } else if (action == 8) {
            (by.right ? world.input->RightTrigger : world.input->LeftTrigger) = chance().range(0.0f, 1.0f);
        } else if (action == 9) {
            by.release();
        } else if (action == 10) {
            object.setActive(!object.isActiveSelf());
        } else {
            // Frames of length zero are where a speed computed as distance by time would become
            // infinite or NaN.
            world.frames(2, 0); // time stands still
        }
        world.frame(frame);
        for (auto& object : objects) {
            ASSERT_TRUE(object) << i;
            for (Body* body : object->allInChildren<Body>()) {
                ASSERT_TRUE(isFinite(body->object().position()) && isFinite(body->object().rotation()))
                    << i << " " << body->object().name();
                // Bodies may be thrown about, but one that is 500 m away was flung off by the
                // physics.
                ASSERT_LT(length(body->object().position()), 500) << i << " " << body->object().name();
            }
        }
        // The limits are a little wider than in the tests above: 1 cm at the hinge, 2 cm more than
        // the drawer's 33 cm, and one degree more than the lever's 45.
        ASSERT_LT(distance(leaf.position(), hinge), 0.01f) << i;
        ASSERT_LT(distance(drawer.position(), rail), 0.35f) << i;
        ASSERT_LT(std::abs(deltaAngle(0, lever.localEulerAngles().x)), 46) << i;
    }
    hand.release(), other.release();
    // Mechanisms that were hidden at the end of the loop come back for another second, with no
    // hand holding them.
    for (auto& object : objects) object->setActive(true);
    run(1);
}
