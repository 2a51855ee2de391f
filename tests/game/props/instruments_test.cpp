/*
 * Puts medical tools on a simulated patient or into tracked hands and checks attachment, script
 * calls, sounds and physics. Most tests share a fixture that loads the patient, gives it a script
 * table named "person" and records the sounds that are started. Tools usually reach the body
 * through a snap zone, which passes them on to a bone, and leave it by detaching and clearing the
 * parent. Other tests replay recordings or hold the stethoscope in an empty scene, and two run at
 * several frame rates because the results must not depend on the device.
 */
#include "engine/animation/tween.h"
#include "engine/audio/audio.h"
#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/accessory.h"
#include "game/props/bp_monitor.h"
#include "game/props/oxygen_cylinder.h"
#include "game/props/stethoscope.h"
#include "game/props/thermometer.h"
#include "game/sound/audio_manager.h"
#include "tests/support/full_hands.h"
#include "tests/support/player.h"
#include "tests/support/visit.h"

using namespace engine;
using namespace Hestan;

namespace {
// The whole patient with a script table, and tools at some distance.
struct Examination : testing::Test {
    GameWorld world;
    Vm vm;
    // The reference is taken from world while the members are initialised, so world has to be
    // declared above it.
    Audio& audio = world.part<Audio>();
    SceneObject* patient = nullptr;

    Examination() {
        // createPatient loads its template from this folder, so the folder has to be added first.
        content().addFolder(SOURCE_FOLDER "/content");
        audio.record();
        AudioManager::Instance().bankAddressablePaths = {"bank:/clinic"};
        AudioManager::Instance().Startup();
        world.box("floor", {0, -0.5f, 0}, {20, 1, 20});
        createPatient();
        world.frames(5);
    }
    // Can be called again after the patient was destroyed, and then replaces the pointer. The
    // script table is created only once, so a changed base value survives. It answers key 10001
    // with that value and other keys with nil.
    void createPatient() {
        patient = &content().load<Template>("patient/patient")->instantiate(world, &world.create("Scene"));
        vm.run(
            "person = person or {base = 37} function person:get_npc_base_value(key) return key == 10001 and self.base or nil end");
        auto& bridge = *patient->inChildren<ExtensionsBehaviourTree>();
        bridge.IsPatient = true;
        bridge.SetLuaObject(vm.global("person").table());
    }
    // Places the tool away from the patient, so that it touches nothing before the test moves it,
    // and runs two frames to let its components start.
    SceneObject& tool(const std::string& name) {
        SceneObject& made = content().load<Template>("props/" + name)->instantiate(world);
        made.setPosition({2, 0.5f, -2});
        world.frames(2);
        return made;
    }
    SnapZone& snapZone(const char* name) { return *patient->descendant(name)->get<SnapZone>(); }
    bool passesThrough(SceneObject& one, SceneObject& other) { // true when any of their colliders ignore each other
        for (Collider* a : one.allInChildren<Collider>(true))
            for (Collider* b : other.allInChildren<Collider>(true))
                if (!a->isTrigger() && !b->isTrigger() && a->ignores(*b)) return true;
        return false;
    }
    // Counts starts since the recording began, including sounds that have ended. Tests that play a
    // clip repeatedly therefore compare with an earlier count.
    size_t heard(std::string_view clip) {
        return size_t(std::count_if(audio.startedSounds.begin(), audio.startedSounds.end(),
                                    [&](auto& h) { return h.clip == clip; }));
    }
    int number(const char* name) { return int(vm.global(name).number()); }
};
}

// All tools that are worn on the body share their code, so one test covers them.
TEST_F(Examination, EachToolStaysOnTheBodyUntilItIsTakenOff) {
    // Tools with a left and a right place name the second one in "other". The rest have nullptr
    // there and return to the same place.
    struct {
        const char *tool, *place, *other, *bone;
    } cases[] = {{"oximeter", "pinch_l_virtual", "pinch_r_virtual", "Bip001 L Hand"},
                 {"blood_pressure_monitor", "bpmonitor_node_l", "bpmonitor_node_r", "Bip001 L Forearm"},
                 {"oxygen_cylinder", "kouqiang_virtual", nullptr, "Bip001 Head"},
                 {"eye_mask", "glasses_virtual", nullptr, "Bip001 Head"}};
    for (auto& c : cases) {
        // Patients have different proportions.
        snapZone("glasses_virtual").object().parent()->setLocalScale({1.05f, 1, 0.95f});
        SceneObject& object = tool(c.tool);
        Grabbable& item = *object.get<Grabbable>();
        // The snap zone only passes the tool on. Afterwards the tool is a child of the zone's
        // object, but the zone holds nothing and stays free, and the item is attached to the
        // bone's grabbable instead.
        auto putOn = [&](const char* where) {
            snapZone(where).GrabGrabbable(&item, true);
            EXPECT_EQ(object.parent(), &snapZone(where).object()) << c.tool;
            EXPECT_TRUE(passesThrough(object, *patient)) << c.tool;
            EXPECT_FALSE(snapZone(where).HeldItem) << c.tool;
        };
        putOn(c.place);
        EXPECT_EQ(item.attachToGrabbable->object().name(), c.bone);
        // Remembers the tool's place relative to the body. The patient then walks 1 cm per frame,
        // 72 cm in all, and the tool may lag behind that place by less than 1 mm in any frame.
        Vector3 at = object.parent()->toLocal(object.position());
        float offset = 0;
        for (int i = 0; i < 72; ++i) {
            patient->setPosition(patient->position() + Vector3(0.01f, 0, 0));
            world.frame(1 / 72.0f);
            offset = std::max(offset, distance(object.position(), object.parent()->toWorld(at)));
        }
        EXPECT_LT(offset, 0.001f) << c.tool << " slips on the body";

        // Collisions with the body must come back late. Two frames after the removal the tool
        // still overlaps the patient, and solid contact would push them apart. Only when it has
        // been away for 0.3 seconds must it collide again.
        auto takeOff = [&] {
            item.DetachFromGrabbable(true);
            object.setParent(nullptr);
            world.frames(2);
            EXPECT_TRUE(passesThrough(object, *patient)) << c.tool << " collides with the body while it is taken off";
            object.setPosition({2, 0.5f, -2});
            world.run(0.3);
            EXPECT_FALSE(item.BAttachToGrabbable()) << c.tool;
            // The head was stretched unevenly above, and a tool that was its child must not keep
            // that scale.
            EXPECT_LT(distance(object.localScale(), Vector3(1)), 0.001f) << c.tool;
            EXPECT_FALSE(passesThrough(object, *patient)) << c.tool << " still passes through the patient later";
        };
        takeOff();
        putOn(c.other ? c.other : c.place);
        takeOff();
        putOn(c.place);
        world.run(0.2);
        patient->destroyNow(); // with the tool on it
        world.run(0.3);
        // The tool was a child of the patient, so object and item must not be used from here on.
        // What can still be checked is that no breath or heart sound starts without a patient.
        for (const char* clip : {"breath", "heart"}) {
            size_t before = heard(clip);
            world.run(4);
            EXPECT_EQ(heard(clip), before) << c.tool;
        }
        createPatient();
        world.frames(3);
    }
}

TEST_F(Examination, SqueezesRaiseTheNeedleUpToThePressure) {
    SceneObject& object = tool("blood_pressure_monitor");
    auto& monitor = *object.get<BpMonitorController>();
    Grabbable& item = *object.get<Grabbable>();
    SceneObject &needle = *object.descendant("pointer"), &bulb = *object.descendant("Dummy004");
    // The needle's angle is measured from this rotation, so it has to be read before anything is
    // pumped.
    Quaternion rest = needle.localRotation();
    vm.setGlobal("monitor", Value(&monitor));
    // The data function checks that it receives the script object as its first argument. The
    // variable bp is the patient's pressure, which the test changes while measuring, and off
    // counts how often the cuff was pulled off.
    vm.run(R"(bp, off = 80, 0
        monitor.LuaObject = {}
        monitor.LuaGetBpData = function(t, last) assert(t == monitor.LuaObject) return {death_rate = 0.1, bp_value = bp} end
        monitor.LuaOnPullOff = function() off = off + 1 end)");
    EXPECT_EQ(item.GrabPoints.size(), 2u);
    snapZone("bpmonitor_node_r").GrabGrabbable(&item, true);
    EXPECT_EQ(monitor.State(), BpMonitorController::BpMonitorState::Attached);
    EXPECT_FALSE(monitor.IsLeftArm());
    // On an arm the cuff offers four grips instead of two, and none of them may carry the mark of
    // the other arm in its name.
    auto expectGripsFor = [&](const char* otherArm) {
        EXPECT_EQ(item.GrabPoints.size(), 4u);
        for (auto& point : item.GrabPoints) EXPECT_EQ(point->name().find(otherArm), std::string::npos) << point->name();
    };
    expectGripsFor("_la_");
    world.frames(2);

    TestHand hand(world, ControllerHand::Right, bulb.position(), true);
    hand.squeeze(1);
    world.frames(2);
    hand.grabber->GrabGrabbable(&item, false, object.descendant("rh_ra_cuff_grab_point")->get<GrabPoint>());
    // Grabbing the cuff while it is worn starts a measurement and doesn't take it off the arm.
    ASSERT_EQ(monitor.State(), BpMonitorController::BpMonitorState::Measuring);
    // Switching the cuff off and on must not lose the rule that the measuring hand passes through
    // the patient.
    object.setActive(false); // for a moment
    world.frames(2);
    object.setActive(true);
    EXPECT_TRUE(passesThrough(hand.hand->object(), *patient));
    auto shown = [&] { return eulerAngles(inverse(rest) * needle.localRotation()).z; };
    // One squeeze raises the trigger over 0.3 to the maximum, keeps it there and lets go to 0.05,
    // with two frames for each value. The 0.15 seconds at the end give the needle time to arrive.
    auto squeeze = [&](float maximum) {
        for (float trigger : {0.3f, maximum, maximum, 0.05f}) {
            world.input->RightTrigger = trigger;
            world.frames(2);
        }
        world.run(0.15);
    };
    // A full squeeze adds 35, but the needle stops at the patient's pressure: 35, 70, then 80
    // instead of 105, and 80 again.
    for (float expected : {35, 70, 80, 80}) {
        squeeze(1);
        EXPECT_NEAR(shown(), expected, 0.1f);
    }
    for (float half : {0.8f, 0.5f}) squeeze(half);
    EXPECT_NEAR(shown(), 80, 0.1f) << "half a squeeze pumps nothing";
    // Four full and two weak squeezes. The weak ones are heard as well, although they pump
    // nothing.
    EXPECT_EQ(heard("squeeze"), 6u);
    EXPECT_EQ(heard("suck"), 6u);
    // The needle also follows a falling pressure down, without another squeeze.
    vm.run("bp = 15");
    world.run(0.2);
    EXPECT_NEAR(shown(), 15, 0.1f);

    world.input->RightTrigger = 1;
    world.frames(1);
    EXPECT_LT(bulb.localScale().x, 0.7f);
    // The trigger stays pressed, so the needle, the bulb's shape, the collisions and the grips
    // must be restored by the detaching itself and not by the end of the squeeze.
    item.DetachFromGrabbable(true); // in the middle of a squeeze
    world.run(0.3);
    EXPECT_NEAR(shown(), 0, 0.1f);
    EXPECT_EQ(bulb.localScale(), Vector3(1));
    EXPECT_FALSE(passesThrough(hand.hand->object(), *patient));
    EXPECT_FALSE(item.HaveSecondHandPose);
    EXPECT_EQ(item.GrabPoints.size(), 2u);
    EXPECT_EQ(number("off"), 1);

    // Without the data function each reading fails. The cuff must still attach to the other arm,
    // and a whole second of failures may give only one message.
    vm.run("bp = nil monitor.LuaGetBpData = nil");
    hand.release();
    object.setParent(nullptr);
    snapZone("bpmonitor_node_l").GrabGrabbable(&item, true);
    expectGripsFor("_ra_");
    world.run(1);
    EXPECT_EQ(world.logged("获取 BP 数据失败"), 1u) << "logged once, not in each frame";
}

// On a slow device, each frame has a physics step. Scripts run after it, before the cuff is pinned to the arm again.
TEST(SlowDevice, AHandPullsTheCuffOffTheArm) {
    PlayedVisit visit("examination");
    visit.frameLength = 1 / 30.0f;
    using State = BpMonitorController::BpMonitorState;
    // The state and the hand must agree: the cuff is held while measuring and when idle, but not
    // while merely attached. The null check covers the time before the monitor exists.
    auto isIn = [&](State state) {
        auto* monitor = visit.world.first<BpMonitorController>();
        return monitor && monitor->State() == state &&
               monitor->object().get<Grabbable>()->BeingHeld == (state != State::Attached);
    };
    ASSERT_TRUE(visit.playUntil([&] { return isIn(State::Measuring); }, 17));
    ASSERT_TRUE(visit.playUntil([&] { return isIn(State::Attached); }, 4));
    // Idle counts here only together with being held, so the cuff has to end in the hand and not
    // on the floor.
    EXPECT_TRUE(visit.playUntil([&] { return isIn(State::Idle); }, 2));
}

TEST_F(Examination, OxygenIsBreathedUntilTheMaskComesOff) {
    SceneObject& object = tool("oxygen_cylinder");
    auto& cylinder = *object.get<OxygenCylinderController>();
    Grabbable& item = *object.get<Grabbable>();
    vm.setGlobal("cylinder", Value(&cylinder));
    // The start function also checks that it is called without any arguments.
    vm.run(
        "on, off = 0, 0 cylinder.LuaStartUsing = function(...) assert(select('#', ...) == 0) on = on + 1 end cylinder.LuaStopUsing = function() off = off + 1 end");
    SceneObject& mouth = snapZone("kouqiang_virtual").object();
    // The pill must be an allowed name, so that it counts as something that lies in the mouth.
    mouth.get<SnapZone>()->OnlyAllowNames.push_back("pill");
    SceneObject& pill = world.create("pill", &mouth);
    snapZone("kouqiang_virtual").GrabGrabbable(&item, true);
    EXPECT_FALSE(cylinder.IsAttached()) << "something else is in the mouth";
    EXPECT_FALSE(object.parent());
    pill.destroyNow();
    // The same call now succeeds, which shows that the pill was the only obstacle.
    snapZone("kouqiang_virtual").GrabGrabbable(&item, true);
    EXPECT_TRUE(cylinder.IsAttached());
    world.run(0.5);
    EXPECT_EQ(heard("breath"), 1u);
    item.DetachFromGrabbable(true);
    EXPECT_EQ(cylinder.State(), OxygenCylinderController::OxygenCylinderState::Idle);
    // One start in spite of two attempts: the refused one must not have told the script anything.
    EXPECT_EQ(number("on"), 1);
    EXPECT_EQ(number("off"), 1);
}

TEST_F(Examination, AnOxygenCylinderDestroyedWhileInactiveLeavesNoSound) {
    // A negative playing time means that the event isn't playing.
    auto isHeard = [] { return AudioManager::Instance().GetPlayingTime("event:/gameplay/steth_breath") >= 0; };
    SceneObject& object = tool("oxygen_cylinder");
    auto& cylinder = *object.get<OxygenCylinderController>();
    object.setActive(false);
    // Attaching an inactive cylinder is remembered but silent. The sound starts when the object
    // becomes active.
    cylinder.ReattachToNPC();
    EXPECT_FALSE(isHeard());
    object.setActive(true);
    EXPECT_TRUE(isHeard());
    object.setActive(false);
    // The cylinder is destroyed while it is inactive and still attached, so no detaching comes
    // first that could end the sound.
    object.destroyNow();
    world.frames(2);
    EXPECT_FALSE(isHeard());
}

TEST_F(Examination, AnAttachPointHoldsOneAccessory) {
    SceneObject &first = tool("eye_mask"), &second = tool("eye_mask");
    auto& point = *patient->descendant("glasses_virtual")->get<AccessoryDetectPoint>();
    // The ring helper isn't there at once, and the checks of its visibility below need it.
    world.runUntil([&] { return bool(point.rh); }, 2);
    ASSERT_TRUE(point.rh);
    point.ShowRingHelper(true);
    int told = 0;
    first.get<AccessoryController>()->OnAttachToNpc.add([&](Keep<Table> who, AccessoryDetectPoint* where) {
        ++told;
        EXPECT_EQ(Value(who), vm.global("person"));
        EXPECT_EQ(where, &point);
    });
    auto& bridge = *patient->inChildren<ExtensionsBehaviourTree>();
    SceneObject& early = tool("eye_mask"); // refused, because the patient has no scripts yet
    // Takes the script table away and keeps it, so that it can be put back after the refused
    // attempt. The next mask must then find the point free.
    Keep<Table> scripts = std::exchange(bridge.luaObject, nullptr);
    snapZone("glasses_virtual").GrabGrabbable(early.get<Grabbable>(), true);
    EXPECT_FALSE(early.get<Grabbable>()->BAttachToGrabbable());
    bridge.luaObject = scripts;
    snapZone("glasses_virtual").GrabGrabbable(first.get<Grabbable>(), true);
    // The refused mask disappears while another one is worn. This must not free the point, so the
    // ring stays hidden.
    early.destroyNow();
    EXPECT_EQ(told, 1);
    EXPECT_FALSE(point.ShowRingHelper());
    snapZone("glasses_virtual").GrabGrabbable(second.get<Grabbable>(), true);
    EXPECT_FALSE(second.get<Grabbable>()->BAttachToGrabbable());
    first.get<Grabbable>()->DetachFromGrabbable(true);
    first.setParent(nullptr);
    EXPECT_TRUE(point.ShowRingHelper());
    snapZone("glasses_virtual").GrabGrabbable(second.get<Grabbable>(), true);
    EXPECT_TRUE(second.get<Grabbable>()->BAttachToGrabbable());
    // Destroying the worn mask has to free the point just as detaching does.
    second.destroyNow();
    EXPECT_TRUE(point.ShowRingHelper());

    int layer = point.object().layer();
    point.EnableRaycastHit(true);
    point.EnableRaycastHit(false);
    EXPECT_EQ(point.object().layer(), layer);
}

TEST_F(Examination, TheThermometerShowsTheTemperatureOfItsTarget) {
    SceneObject& object = tool("thermometer");
    // Keeps the thermometer where aim puts it, without falling.
    object.get<Body>()->setKinematic(true);
    auto& thermometer = *object.get<ThermometerController>();
    // Turns the tool straight first, because the laser's offset from the tool's origin depends on
    // the rotation. Then it places the tool so that the laser starts the given distance before the
    // target along z.
    auto aim = [&](Vector3 target, float metres) {
        object.setRotation(noRotation);
        Vector3 tip = thermometer.laserStart->position() - object.position();
        object.setPosition(target - Vector3(0, 0, metres) - tip);
    };
    // The number is split over two labels, so they are joined to compare it as the player reads
    // it.
    auto text = [&] { return thermometer.screenIntegerText->text() + thermometer.screenDecimalText->text(); };
    SceneObject& cup = world.box("cup", {3, 1, 0}, Vector3(0.1f));
    cup.add<PropItem>().Temperature = 37;
    thermometer.Activate();
    // The reading fades with distance: all of the cup's 37 degrees at 1.25 m, half of it at 2 m
    // and a tenth at 2.4 m. The distance is measured to the cup's near side, 5 cm before its
    // centre.
    for (auto [metres, shown] : {std::pair(1.25f, 37.0f), {2.0f, 18.5f}, {2.4f, 3.7f}}) {
        aim({3, 1, -0.05f}, metres);
        world.frames(130);
        EXPECT_NEAR(thermometer.currentTemperature, shown, 0.02f) << metres;
    }
    aim({3, 1, -0.05f}, 0.4f);
    // The reading must arrive exactly in the last frame given here. From 72 frames a second
    // upwards it takes 57 frames at any rate. At 15 it takes 12, which is 0.8 seconds and about as
    // long as the 57 frames at 72.
    for (auto [rate, frames] : {std::pair(72, 57), {120, 57}, {200, 57}, {15, 12}}) {
        thermometer.currentTemperature = 20;
        for (int i = 1; i < frames; ++i) world.frame(1.0f / float(rate));
        EXPECT_LT(thermometer.currentTemperature, 37) << rate;
        world.frame(1.0f / float(rate));
        EXPECT_EQ(thermometer.currentTemperature, 37) << rate;
    }
    aim({3, 3, 0}, 0.3f); // at nothing
    world.frames(130);
    EXPECT_EQ(text(), "20.0");
    // Further digits are cut off and not rounded: 36.95 shows 36.9, and -5.27 shows -5.2. Between
    // -1 and 0 the whole part is zero, and the minus sign must still appear.
    for (auto [value, shown] : {std::pair(36.95f, "36.9"), {0.0f, "0.0"}, {-0.5f, "-0.5"}, {-5.27f, "-5.2"}}) {
        thermometer.currentTemperature = value;
        thermometer.ShowTemperature();
        EXPECT_EQ(text(), shown);
    }

    Vector3 chest = patient->descendant("heart_node")->position();
    vm.run("person.base = 38.5");
    thermometer.thermometryState = 10002;
    object.setRotation(euler(0, 180, 0));
    // The tool was turned around just before, so the laser's offset is computed again from the new
    // rotation.
    object.setPosition(chest + Vector3(0, 0, 0.4f) - (thermometer.laserStart->position() - object.position()));
    // Starts half a degree below the patient's 38.5, so that the display has to climb before it
    // can settle.
    thermometer.currentTemperature = 38;
    size_t beeps = heard("beep_2");
    world.run(0.7);
    // The beep must wait. It sounds once between 0.7 and 1.7 seconds, and holding the thermometer
    // on the patient for longer doesn't repeat it.
    EXPECT_EQ(heard("beep_2"), beeps);
    world.run(1);
    EXPECT_EQ(text(), "38.5");
    EXPECT_EQ(heard("beep_2"), beeps + 1);
    EXPECT_EQ(thermometer.screenUnitText->color(), (Color{1, 0, 0, 1}));
    world.run(2);
    EXPECT_EQ(heard("beep_2"), beeps + 1);
    for (auto [state, beep] :
         {std::pair(0, "beep_1"), {10002, "beep_2"}, {10003, "beep_2"}, {10001, "beep_3"}, {10004, "beep_3"}}) {
        // Switching off and on again allows the next beep, so each state can be checked with the
        // same patient and the same aim.
        thermometer.Deactivate();
        thermometer.Activate();
        thermometer.thermometryState = state;
        world.run(0.1);
        beeps = heard(beep);
        world.run(3);
        EXPECT_EQ(heard(beep), beeps + 1) << state;
    }
    // After one frame the reading is still far from the target. Letting go must show the final
    // 38.5 and not a value from the climb.
    thermometer.currentTemperature = 20;
    world.frames(1);
    thermometer.Deactivate(); // after a short press
    EXPECT_EQ(text(), "38.5");
    thermometer.Activate();
    // A patient without a temperature is logged once, and the display keeps its last number.
    vm.run("person.base = nil");
    world.run(0.5);
    EXPECT_EQ(world.logged("TemperatureMeasurement, npc's temperature is null"), 1u);
    EXPECT_EQ(text(), "38.5");
}

TEST_F(Examination, AStethoscopePlaysTheSoundOfTheTouchedPart) {
    SceneObject& object = tool("stethoscope");
    auto& stethoscope = *object.get<StethoscopeController>();
    SceneObject& head = *object.descendant("stethoscope_head");
    // Keeps the head where hold puts it. It would fall or be pulled by the tube otherwise.
    head.get<Body>()->setKinematic(true);
    auto hold = [&](const char* place) {
        head.setPosition(patient->descendant(place)->position());
        world.run(0.3);
    };
    hold("heart_node");
    EXPECT_EQ(heard("heart"), 0u) << "nobody uses the stethoscope yet";
    // The head already lies on the heart, so the sound must start from a touch that began before
    // the use.
    stethoscope.UseThis();
    world.run(0.3);
    EXPECT_EQ(heard("heart"), 1u);
    // The head moves from one part to the next and touches both for a while.
    Collider &heart = *patient->descendant("heart_node")->get<Collider>(),
             &belly = *patient->descendant("belly_node")->get<Collider>();
    auto& listener = *stethoscope.stethoscopeHeadController;
    // The trigger calls are made by hand to get an exact overlap. The first part keeps playing,
    // and the second is heard only when the first is left.
    listener.onTriggerEnter(belly);
    world.run(0.1);
    EXPECT_EQ(heard("belly"), 0u);
    listener.onTriggerExit(heart);
    world.run(0.1);
    EXPECT_EQ(heard("belly"), 1u);
    listener.StopPlay();
    world.run(0.1);
    EXPECT_TRUE(audio.playingCount() == 0) << "StopPlay ends the sound on any part";
    // Ends the touch that was entered by hand above, since no real contact will do so.
    listener.onTriggerExit(belly);
    hold("lung_node_l");
    EXPECT_EQ(heard("lung"), 1u);
    for (float side : {-1.0f, 1.0f}) { // below the middle of each collarbone
        // Takes the head off the body first, because a lung sound is counted only when it starts
        // anew.
        head.setPosition({0, 0, 5});
        world.run(0.3);
        size_t before = heard("lung");
        Vector3 left = patient->descendant("Bip001 L UpperArm")->position(),
                right = patient->descendant("Bip001 R UpperArm")->position(), middle = (left + right) * 0.5f;
        Vector3 sideways = normalized(left - right);
        Vector3 out = patient->descendant("heart_node")->position() - middle;
        // Removes the sideways part, so that only the way from the shoulders' middle out to the
        // chest remains. The height of that way is dropped below, which leaves a point at shoulder
        // height, 8 cm to either side.
        out -= sideways * dot(out, sideways);
        head.setPosition(middle + sideways * (0.08f * side) + Vector3(out.x, 0, out.z));
        world.run(0.3);
        EXPECT_EQ(heard("lung"), before + 1) << side;
    }
    for (const char* lung : {"lung_node_l", "lung_node_r"})
        for (float height : {-0.1f, 0.1f}) { // metres from the middle of the back: lowest ribs and shoulder blades
            head.setPosition({0, 0, 5});
            world.run(0.3);
            size_t before = heard("lung");
            head.setPosition(patient->descendant(lung)->position() + up * height);
            world.run(0.3);
            EXPECT_EQ(heard("lung"), before + 1) << lung << " " << height;
        }
    // The head still lies on the lung, so the sound has to end because the patient is gone and not
    // because of an exit by the hand.
    patient->destroyNow();
    world.run(0.2);
    EXPECT_TRUE(audio.playingCount() == 0) << "the sound continues without a patient";
}

// The player presses the chest piece 14 cm into a seated patient.
TEST(PressedStethoscope, LiesStillInAGloveThatDoesNotTremble) {
    PlayedVisit visit("regressions/patient_holds_still_under_a_stethoscope");
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.clock.time > 15.2; }, 20));
    SceneObject* hand = visit.world.find("rightphysichand");
    SceneObject* piece = visit.world.find("stethoscope_head");
    // The test proves something only if the recording really holds the chest piece at this time.
    ASSERT_TRUE(hand && piece && piece->get<Grabbable>()->BeingHeld);
    SceneObject& glove = *hand->get<HandPhysics>()->HandModelOffset;
    std::vector<Vector3> path;
    Vector3 start = piece->position();
    float tremble = 0, drift = 0; // metres
    while (visit.world.clock.time < 16.8) {
        visit.frame();
        path.push_back(glove.position());
        if (size_t n = path.size(); n > 2)
            tremble = std::max(tremble, distance(path[n - 2], (path[n - 3] + path[n - 1]) * 0.5f));
        drift = std::max(drift, distance(piece->position(), start));
    }
    EXPECT_LT(tremble, 0.0003f);
    EXPECT_LT(drift, 0.004f) << "it may only move with the patient's breath";
}

TEST_F(Examination, TheTubeStaysInOnePiece) {
    SceneObject& object = tool("stethoscope");
    SceneObject &head = *object.descendant("stethoscope_head"), &ears = *object.descendant("stethoscope_headset");
    // The rope has other children too, and only those with a body are links of the tube.
    std::vector<SceneObject*> pieces;
    for (SceneObject* piece : object.descendant("stethoscope_rope")->children())
        if (piece->get<Body>()) pieces.push_back(piece);
    ASSERT_EQ(pieces.size(), 10u);
    // Finds the widest opening in the tube. A link reaches 4.5 cm from its centre to both sides,
    // so the end of one should meet the start of the next, and the last should meet the socket on
    // the head. Ten links make 0.9 m.
    auto gap = [&] {
        float maximum = 0;
        for (size_t i = 1; i < pieces.size(); ++i)
            maximum = std::max(maximum,
                               distance(pieces[i - 1]->toWorld({0, 0, -0.045f}), pieces[i]->toWorld({0, 0, 0.045f})));
        return std::max(maximum, distance(pieces.back()->toWorld({0, 0, -0.045f}), head.toWorld({0, 0.0125f, -0.03f})));
    };
    // The ear pieces become the fixed point from which the tube and the head hang.
    ears.get<Body>()->setKinematic(true);
    ears.setPosition({2, 1.5f, -2});
    world.run(1);
    for (int i = 0; i < 144; ++i) { // swung from side to side once a second
        ears.get<Body>()->moveTo({2 + 0.25f * std::sin(float(i) / 72 * 2 * pi), 1.5f, -2});
        world.frame(1 / 72.0f);
        EXPECT_LT(gap(), 0.018f) << i; // 2 % of the tube
    }
    world.run(3);
    // The swinging must die out by itself within three seconds.
    EXPECT_LT(length(head.get<Body>()->velocity()), 0.02f) << "the head keeps swinging";
    // Both ends jump together, as when a player who wears it makes a snap turn and then teleports.
    head.get<Body>()->setKinematic(true);
    for (Vector3 movement : {Vector3(0.4f, 0, 0.1f), Vector3(-3, 0, 1)}) {
        // Both ends are set directly, without a movement that physics could follow. The links must
        // still be in place after the first frame, and the limit is therefore much tighter than
        // for swinging.
        for (SceneObject* end : {&head, &ears}) end->setPosition(end->position() + movement);
        for (int i = 0; i < 20; ++i) {
            world.frame(1 / 72.0f);
            EXPECT_LT(gap(), 0.001f) << i;
        }
    }
    // When one end is pulled farther than the tube reaches, the free end follows.
    ears.get<Body>()->setKinematic(false);
    // The head moves 3 cm per frame, over 2 m in all, which is more than twice the length of the
    // tube.
    for (int i = 0; i < 72; ++i) {
        head.get<Body>()->moveTo(head.position() + Vector3(0.03f, 0, 0));
        world.frame(1 / 72.0f);
        EXPECT_LT(gap(), 0.018f) << i;
    }
    head.get<Body>()->setKinematic(false);

    auto& stethoscope = *object.get<StethoscopeController>();
    vm.run(
        "timers = 0 tube = {} function tube:add_reset_timer() timers = timers + 1 end function tube:remove_reset_timer() timers = timers - 1 end");
    stethoscope.enc->SetLuaObject(vm.global("tube").table());
    Collider &ground = *world.box("Ground", {9, 9, 9}, Vector3(1)).get<BoxCollider>(),
             &table = *world.box("Table", {9, 9, 9}, Vector3(1)).get<BoxCollider>();
    // The reset timer may run only while both ends lie on something. The left end alone gives 0,
    // the right one makes it 1, and touching again doesn't add a second timer. As soon as one end
    // is lifted it is 0 again. The two colliders are reported in each step and still count once.
    struct {
        bool enter, right;
        int timers;
    } steps[] = {{true, false, 0},  {true, true, 1}, {true, true, 1}, {false, true, 0},
                 {false, false, 0}, {true, true, 0}, {true, false, 1}};
    for (auto& s : steps) {
        stethoscope.OnTriggerOver(&table, s.enter, s.right);
        stethoscope.OnTriggerOver(&ground, s.enter, s.right);
        EXPECT_EQ(number("timers"), s.timers);
    }
    head.get<Body>()->setKinematic(false);
    ears.get<Body>()->setKinematic(false);
    stethoscope.ResetChildTransforms();
    // The links must be placed by the reset itself, because no physics step can pull them together
    // in this frame.
    world.frame(0.001f); // too short for a physics step
    EXPECT_LT(gap(), 0.018f) << "the tube flashes through the room";
    EXPECT_LT(distance(pieces[4]->position(), ears.position()), 0.9f);
    world.run(0.1);
    EXPECT_GT(pieces[4]->position().y, ears.position().y - 0.15f)
        << "the tube is placed beside its ends, not in the table below";
    // This call comes while the first one still holds the ends fixed. The state that is restored
    // later must be the one from before both calls.
    stethoscope.ResetChildTransforms();
    EXPECT_TRUE(ears.get<Body>()->isKinematic());
    world.run(0.3);
    EXPECT_FALSE(ears.get<Body>()->isKinematic())
        << "the second call must restore the original state, not the first call's temporary one";
}

// In an empty scene, without scripts.
TEST(Stethoscope, CanBeHeldAtBothEndsAndKeepsItsLength) {
    FullHands w(72);
    SceneObject& object = content().load<Template>("props/stethoscope")->instantiate(w.world);
    auto& stethoscope = *object.get<StethoscopeController>();
    object.setPosition({0, 1, 0.5f});
    w.world.frames(1, w.frame);
    for (auto& side : w.sides) {
        // The right hand takes the end with the head and the left hand the other, so that the
        // hands pull the tube between them.
        side.item = side.isRight ? stethoscope.ropeEndGrabbable : stethoscope.ropeStartGrabbable;
        side.hand->ThisGrabber->GrabGrabbable(side.item, false, nullptr);
    }
    EXPECT_TRUE(stethoscope.BeingUsed);
    auto length = [&] { return distance(stethoscope.ropeStart->position(), stethoscope.ropeEnd->position()); };
    w.run(0.5);
    w.expectItemsInHands("held", 0.2f, 0.01f);
    // The hands move apart to four times their sideways distance. The tube must stop them at its
    // own length, and the check runs in each step because a short overstretch would be visible
    // too.
    w.moveHands(1, [&](auto& s, float t) {
        EXPECT_LT(length(), 0.95f);
        return Pose{s.rest.position * Vector3(1 + 3 * t, 1, 1)};
    });
    EXPECT_GT(length(), 0.85f);
    w.moveHands(0.6f, [](auto& s, float) { return s.rest; });
    w.expectItemsInHands("together again", 0.2f, 0.01f);
    // The player jumps, and after only three frames both items must be back in the hands.
    w.player->move({4, 0, 2}, true); // as scripts can move the player
    w.world.frames(3, w.frame);
    w.expectItemsInHands("elsewhere", 0.2f, 0.01f);
    w.sides[1].hand->ThisGrabber->TryRelease();
    w.run(0.5);
    // One hand is not enough: the stethoscope counts as used only while both ends are held.
    EXPECT_FALSE(stethoscope.BeingUsed);
    EXPECT_LT(stethoscope.ropeEnd->position().y, 0.8f) << "the released end hangs from the other hand";
}

// However fast a hand moves around or through the boards, the tube must not pass through them.
TEST(Stethoscope, DoesNotPassThroughShelfBoards) {
    // The boards are at heights of 1 and 1.5 m, so these points lie under both, in the gap and
    // over both.
    constexpr Vector3 below{0.4f, 0.4f, 1.2f}, between{0.25f, 1.25f, 1}, above{0, 1.8f, 1.4f};
    const struct {
        Vector3 from, to;
        float speed; // metres per second, 0 for a jump
    } movements[] = {{between, above, 0}, {above, below, 0}, {between, below, 0},
                     {above, below, 4},   {below, above, 1}, {above, below, 0.5f}};
    constexpr Vector3 board{1.2f, 0.03f, 0.6f};
    for (float rate : {15.0f, 30.0f, 72.0f, 120.0f})
        for (bool byHead : {false, true}) {
            FullHands w(rate);
            for (float height : {1.0f, 1.5f}) w.world.box("Shelf", {0.25f, height, 1.4f}, board);
            SceneObject& object = content().load<Template>("props/stethoscope")->instantiate(w.world);
            auto& stethoscope = *object.get<StethoscopeController>();
            // Starts on the lower board, whose upper side is at 1.015 m.
            object.setPosition({0.25f, 1.02f, 1.4f});
            FullHands::Side& side = w.sides[1];
            side.rest.position = {0.25f, 1.1f, 1.3f};
            w.moveHands(0.5f, [](auto& s, float) { return s.rest; });
            side.hand->ThisGrabber->GrabGrabbable(
                byHead ? stethoscope.ropeEndGrabbable : stethoscope.ropeStartGrabbable, false, nullptr);
            w.run(0.5);
            for (auto& movement : movements) {
                side.device->set(Pose{movement.from});
                // Lets the tube settle at the start of the movement, so that a failure belongs to
                // this movement.
                w.run(1);
                if (movement.speed > 0)
                    for (float t = 0; t < distance(movement.from, movement.to); t += movement.speed * w.frame) {
                        side.device->set(Pose{moveTowards(movement.from, movement.to, t)});
                        w.world.frames(1, w.frame);
                    }
                side.device->set(Pose{movement.to});
                w.run(1);
                // Walks along the tube from the held end. The links are listed from the ear pieces
                // to the head, so holding the head reverses both their order and the two ends of
                // each link.
                Vector3 last = (byHead ? stethoscope.ropeEnd : stethoscope.ropeStart)->position();
                auto pieces = stethoscope.rope->children();
                for (size_t i = 0; i < pieces.size(); ++i) {
                    SceneObject* piece = pieces[byHead ? pieces.size() - 1 - i : i];
                    if (!piece->get<Body>()) continue;
                    // The tube may bend over a board's edge, so both ends of each piece count.
                    for (float end : {0.045f, -0.045f}) {
                        Vector3 next = piece->toWorld({0, 0, byHead ? -end : end});
                        for (float height : {1.0f, 1.5f}) {
                            // The share of the way from last to next at which the board's height
                            // is crossed: from 1.1 to 0.9 m it is 0.5 for the lower board. Values
                            // outside 0 to 1 mean no crossing. A level section divides by zero,
                            // and the infinite or undefined result fails the same comparison.
                            float share = (height - last.y) / (next.y - last.y);
                            Vector3 offset = glm::abs(lerp(last, next, share) - Vector3(0.25f, height, 1.4f));
                            // The 2 cm taken off each side let the tube rest against an edge
                            // without counting as a passage.
                            EXPECT_FALSE(share > 0 && share < 1 && offset.x < board.x / 2 - 0.02f &&
                                         offset.z < board.z / 2 - 0.02f)
                                << "through the board at " << height << " m, " << rate << " frames a second, by the "
                                << (byHead ? "head" : "ears") << ", to " << movement.to.y << " m at " << movement.speed
                                << " m/s";
                        }
                        // Continues from this point, so the short way between two links is checked
                        // as well.
                        last = next;
                    }
                }
            }
        }
}

TEST_F(Examination, ChestPieceAndEarPiecesWorkTogether) {
    SceneObject &worn = world.create("stethoscope_1(Clone)"), &chest = world.create("Chest piece"),
                &skin = world.create("Skin");
    auto& ears = worn.add<EarPiecesController>();
    ears.HeartSoundEvent = "event:/gameplay/steth_heart";
    auto& piece = chest.add<ChestPieceController>();
    piece.HeartTag = "Heart", piece.VampireTag = "Vampire";
    auto& part = skin.add<SphereCollider>();
    part.setTrigger(true);
    world.frames(2);
    // The checks below need the chest piece to have found its ear pieces, which it does in the
    // first frames.
    ASSERT_EQ(piece.EarPieces, &ears);
    skin.setTag("Heart");
    ears.setEnabled(false);
    piece.OnListenMgrTriggerEnter(&part);
    ears.setEnabled(true);
    world.run(0.1);
    EXPECT_EQ(heard("heart"), 0u) << "the ear pieces were disabled when the chest piece touched the heart";
    // Enabling the ear pieces again doesn't make up for the missed touch, so a new one is needed.
    piece.OnListenMgrTriggerEnter(&part);
    world.run(0.1);
    EXPECT_EQ(heard("heart"), 1u);
    piece.OnListenMgrTriggerExit(&part);
    world.frames(2);
    EXPECT_TRUE(audio.playingCount() == 0);

    int vampires = 0;
    ears.OnStethoscopeHeadTouchVampire.add([&] { ++vampires; });
    skin.setTag("Vampire");
    double now = 10;
    // Replaces the real time with a variable, so that the loop can jump ahead without waiting.
    world.realTime = [&] { return now; };
    for (double at : {10.0, 12.9, 13.1}) {
        now = at;
        piece.OnListenMgrTriggerEnter(&part);
    }
    // The touch at 12.9 comes 2.9 seconds after the first and is ignored, while 13.1 counts. The
    // ignored touch was only 0.2 seconds before, so it doesn't start the waiting time again.
    EXPECT_EQ(vampires, 2);
}
