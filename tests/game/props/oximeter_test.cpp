/*
 * Takes an oximeter through its life on a simulated patient and checks its state, display, sounds
 * and script calls. A snap zone at a finger passes the device on to the grabbable hand beside it,
 * which starts it: it prepares for about three seconds, then runs and asks the scripts for
 * readings, and after removal it closes for about three seconds. The fixture supplies Lua
 * callbacks whose globals the tests change or read back. Time passes only when a test runs the
 * world, so the waits just below and above three seconds mark the limits of each state.
 */
#include "engine/audio/audio.h"
#include "engine/script/vm.h"
#include "game/props/oximeter.h"
#include "game/sound/audio_manager.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;
using State = OximeterController::OximeterState;

namespace {
// A patient with a finger on each hand, and scripts that provide the readings.
struct Ward : testing::Test {
    // The world has to stay the first member: the references below are initialized from it in the
    // order of declaration, and `body` and `ragdoll` also need `patient`.
    GameWorld world;
    Vm vm;
    Audio& audio = world.part<Audio>();
    SceneObject &patient = world.create("Patient"), &body = world.create("b_00001_1", &patient);
    SceneObject& ragdoll = world.create("RagdollRoot", &patient);
    SnapZone *left = nullptr, *right = nullptr;
    SceneObject* tool = nullptr;
    OximeterController* oximeter = nullptr;
    Grabbable* item = nullptr;

    Ward() {
        content().addFolder(SOURCE_FOLDER "/content");
        // Recording is switched on before anything can play, as heard() and the beep counts rely
        // on the list of started sounds.
        audio.record();
        AudioManager& sounds = AudioManager::Instance();
        sounds.bankAddressablePaths = {"bank:/clinic"};
        sounds.Startup();
        left = &finger("pinch_l_virtual", "Bip001 L Hand", 0.5f);
        right = &finger("pinch_r_virtual", "Bip001 R Hand", -0.5f);
        tool = &content().load<Template>("props/oximeter")->instantiate(world);
        // Starts out of reach of both fingers, whose triggers have a radius of 0.05, and floats
        // there without gravity.
        tool->setPosition({0, 1, -1});
        tool->get<Body>()->setUsesGravity(false);
        oximeter = tool->get<OximeterController>();
        item = tool->get<Grabbable>();
        // The script below assigns fields of `tool`, so the global has to exist first.
        vm.setGlobal("tool", Value(oximeter));
        // The callbacks look up `allows` and `reading` anew at each call, so a test can change the
        // answers by setting these globals. `asked` and `off` count calls, and `before` keeps the
        // oxygen value of the last reading that the oximeter passes in. The asserts check that
        // each callback gets the oximeter's own table.
        vm.run(R"(asked, off, allows = 0, 0, true
            reading = {death_rate = 0.1, blood_oxygen_value = 97, is_changed = true, death_risk = "low", is_vampire = false}
            tool.LuaObject = {}
            tool.LuaCheckIsAttachable = function(t) assert(t == tool.LuaObject) asked = asked + 1 return allows end
            tool.LuaGetOximeterData = function(t, last) assert(t == tool.LuaObject) before = last.BloodOxygenValue return reading end
            tool.LuaOnPutOn = function(t) assert(t == tool.LuaObject) off = off + 1 end)");
        world.frames(5);
    }
    // The hand belongs to the ragdoll and the snap zone to the body, so they are in separate
    // branches of the patient. The zone that is returned is what tests put the oximeter on, yet it
    // ends up attached to the hand.
    SnapZone& finger(const char* name, const char* bone, float x) {
        SceneObject& hand = world.box(bone, {x, 1, 0}, Vector3(0.08f));
        hand.setParent(&ragdoll);
        hand.add<Grabbable>().GrabPhysics = GrabPhysics::None;
        SceneObject& zone = world.create(name, &body);
        zone.setPosition({x, 1, 0.1f});
        auto& reach = zone.add<SphereCollider>();
        reach.setTrigger(true);
        reach.setRadius(0.05f);
        zone.add<GrabbablesInTrigger>();
        zone.add<OximeterDetectPoint>();
        return zone.add<SnapZone>();
    }
    SceneObject& part(const char* name) { return *tool->descendant(name); }
    Label& value() { return *part("Value").get<Label>(); }
    // Counts from the start of the test, not since the last call. To check a single step, take the
    // count before it and compare.
    size_t heard(std::string_view clip) {
        return size_t(std::count_if(audio.startedSounds.begin(), audio.startedSounds.end(),
                                    [&](auto& h) { return h.clip == clip; }));
    }
    // Cell1 and Cell8 stand for the other cells. A false result means that at least one of the
    // four parts is on.
    bool isDark() {
        return !part("Value").isActive() && !part("Full").isActive() && !part("Cell1").isActive() &&
               !part("Cell8").isActive();
    }
    int number(const char* name) { return int(vm.global(name).number()); }
};
const Color green{0, 1, 0, 1}, yellow{1, 235 / 255.0f, 4 / 255.0f, 1}, red{1, 0, 0, 1}, white{1, 1, 1, 1};
}

TEST_F(Ward, TheOximeterStartsOnAFingerAndShowsTheReadings) {
    EXPECT_EQ(oximeter->State(), State::Shutdown);
    EXPECT_TRUE(isDark());
    left->GrabGrabbable(item, true);
    EXPECT_TRUE(oximeter->IsAttachFinger());
    EXPECT_EQ(item->attachToGrabbable, ragdoll.child("Bip001 L Hand")->get<Grabbable>());
    // The zone doesn't keep the oximeter, so it is free to take it again later.
    EXPECT_FALSE(left->HeldItem);
    // The grabbable is disabled during the preparation and enabled again once the oximeter runs.
    world.run(1);
    EXPECT_EQ(oximeter->State(), State::Preparing);
    EXPECT_FALSE(item->isEnabled());
    world.run(2.2);
    ASSERT_EQ(oximeter->State(), State::Running);
    EXPECT_TRUE(item->isEnabled());
    EXPECT_EQ(value().text(), "97");
    EXPECT_EQ(heard("start"), 1u);

    // The color and the beep follow the risk and not the number. The number is rounded, so 99.6
    // shows the text "100", while exactly 100 shows the symbol. An unchanged reading and an
    // unknown risk both give white without a beep, but "vampire" gives white with a beep. The
    // order matters: the check after the loop expects 70, the value of the last row but one.
    struct {
        float oxygen;
        const char* risk;
        bool isChanged;
        const char* text; // null when the symbol for a full value is shown
        Color color;
        const char* beep;
    } cases[] = {{93.4f, "mid", true, "93", yellow, "beep_2"},  {85, "high", true, "85", red, "beep_3"},
                 {99.6f, "low", true, "100", green, "beep_1"},  {100, "low", true, nullptr, green, "beep_1"},
                 {80, "vampire", true, "80", white, "beep_1"},  {70, "high", false, "70", white, nullptr},
                 {60, "unheard of", true, "60", white, nullptr}};
    for (auto& c : cases) {
        vm.run(format(
            "reading = {{death_rate = 0, blood_oxygen_value = {0}, is_changed = {1}, death_risk = '{2}', is_vampire = false}}",
            c.oxygen, c.isChanged ? "true" : "false", c.risk));
        // Each second brings one reading. One new sound in total and one new sound of the expected
        // clip together mean that no other clip was started.
        size_t beeps = audio.startedSounds.size(), ofThis = c.beep ? heard(c.beep) : 0;
        world.run(1);
        EXPECT_EQ(part("Value").isActive(), c.text != nullptr) << c.oxygen;
        EXPECT_EQ(part("Full").isActive(), c.text == nullptr) << c.oxygen;
        EXPECT_EQ(value().text(), c.text ? c.text : "100") << c.oxygen;
        EXPECT_EQ(value().color(), c.color) << c.oxygen;
        EXPECT_EQ(part("Cell3").get<Image>()->color(), c.color) << c.oxygen;
        EXPECT_EQ(audio.startedSounds.size() - beeps, c.beep ? 1u : 0u) << c.oxygen;
        EXPECT_EQ(c.beep ? heard(c.beep) - ofThis : 1, 1u) << c.oxygen;
    }
    EXPECT_EQ(number("before"), 70) << "scripts get the last reading";
    // Without a reading the failure is logged once in that second, and the display keeps the 60
    // from the last case.
    vm.run("reading = nil");
    world.run(1);
    EXPECT_EQ(world.logged("获取血氧数据失败"), 1u);
    EXPECT_EQ(value().text(), "60");

    item->DetachFromGrabbable(true);
    EXPECT_EQ(heard("pop"), 0u); // sounds start at the end of the frame
    // Still lit after 2.9 seconds and dark after 3.1, so the shutdown takes about three seconds.
    world.run(2.9);
    EXPECT_EQ(heard("pop"), 1u);
    EXPECT_FALSE(isDark());
    world.run(0.2);
    EXPECT_TRUE(isDark());
    EXPECT_EQ(number("off"), 1);
    tool->setParent(nullptr);
    left->GrabGrabbable(item, true); // for example on the next patient
    world.run(3.3);
    ASSERT_EQ(oximeter->State(), State::Running);
    EXPECT_EQ(number("before"), 0)
        << "scripts would report an equal reading as unchanged, and the display would stay white";
}

TEST_F(Ward, TheOximeterShutsDownWheneverItIsPulledOff) {
    // Pulled off during the preparation, as after 0.5 or 2.9 seconds, the oximeter goes dark
    // almost at once. At 3.01 it already runs and gets the full shutdown. `again` counts from the
    // first removal and `dark` from the last one, and `dark` is only an upper limit, as nothing
    // checks that the display is lit until then.
    struct {
        double on;    // seconds until the oximeter is pulled off the finger
        double again; // seconds until the oximeter is put on again for one frame, 0 for never
        double dark;  // seconds until the display is off
    } cases[] = {{0, 0, 3.1}, {0.5, 0, 0.1}, {2.9, 0, 0.1}, {3.01, 0, 3.1},
                 {5, 0, 3.1}, {5, 1, 3.1},   {5, 2.9, 3.1}, {1, 0.5, 3.1}};
    for (auto& c : cases) {
        right->GrabGrabbable(item, true);
        ASSERT_TRUE(item->BAttachToGrabbable()) << c.on;
        world.run(c.on);
        item->DetachFromGrabbable(true);
        if (c.again > 0) {
            world.run(c.again);
            tool->setParent(nullptr);
            right->GrabGrabbable(item, true);
            world.frames(1);
            item->DetachFromGrabbable(true);
        }
        tool->setParent(nullptr);
        world.run(c.dark);
        EXPECT_TRUE(isDark()) << c.on << ' ' << c.again;
        EXPECT_EQ(oximeter->State(), State::Shutdown) << c.on << ' ' << c.again;
        EXPECT_TRUE(item->isEnabled()) << c.on << ' ' << c.again;
        // Four seconds are longer than the preparation, so a start left over from the brief time
        // on the finger would show up here.
        size_t starts = heard("start");
        world.run(4);
        EXPECT_TRUE(isDark()) << "the oximeter started in the player's hand, " << c.on << ' ' << c.again;
        EXPECT_EQ(heard("start"), starts);
    }
    // An oximeter that is put back on a finger during its shutdown finishes the shutdown first.
    right->GrabGrabbable(item, true);
    world.run(5);
    item->DetachFromGrabbable(true);
    tool->setParent(nullptr);
    world.run(1);
    left->GrabGrabbable(item, true);
    // 1 + 1.9 seconds after the removal it is still closing, and 0.2 seconds later it has begun to
    // prepare, although it was on the new finger for the whole time.
    world.run(1.9);
    EXPECT_EQ(oximeter->State(), State::Closing);
    world.run(0.2);
    EXPECT_EQ(oximeter->State(), State::Preparing);
    // Deactivation resets the state at once, without a frame in between, and gives back the
    // grabbable that the preparation had disabled.
    tool->setActive(false); // for example together with the patient
    EXPECT_EQ(oximeter->State(), State::Shutdown);
    EXPECT_TRUE(item->isEnabled());
    tool->setActive(true);
    // Activation starts the whole preparation again, so it takes more than three seconds until it
    // runs.
    world.run(3.2);
    EXPECT_EQ(oximeter->State(), State::Running) << "it is still on the finger";
    // Here the finger is lost while the oximeter is inactive. It must come back dark, and the next
    // finger must start it as usual.
    tool->setActive(false); // scripts put it away while it is on
    item->DetachFromGrabbable(true);
    tool->setParent(nullptr);
    tool->setActive(true);
    EXPECT_TRUE(isDark());
    left->GrabGrabbable(item, true);
    world.run(3.2);
    EXPECT_EQ(oximeter->State(), State::Running);
}

TEST_F(Ward, ScriptsCanSwitchTheOximeterOffInsteadOfReading) {
    // The shutdown happens inside the request for a reading, which then still returns one. That
    // reading must not light the display again. Only half a second is left after the preparation,
    // so this shutdown can't be the slow one.
    vm.run("tool.LuaGetOximeterData = function() tool:ShutDown(true) return reading end");
    left->GrabGrabbable(item, true);
    world.run(3.5);
    EXPECT_EQ(oximeter->State(), State::Shutdown);
    EXPECT_TRUE(isDark());
}

TEST_F(Ward, AnOximeterKeepsReadingWhileAScriptPlaysItsStartAnimation) {
    left->GrabGrabbable(item, true);
    world.run(3.5);
    oximeter->PlayFillBarAnimation();
    // Longer than a whole preparation, so an animation that changed the state at its end would be
    // noticed.
    world.run(4);
    EXPECT_EQ(oximeter->State(), State::Running);
}

TEST_F(Ward, AnOximeterThatIsOnVibratesInTheHandExceptDuringAPause) {
    left->GrabGrabbable(item, true);
    world.run(3.5);
    TestHand hand(world, ControllerHand::Right, tool->position());
    hand.squeeze(1);
    // The grab leaves the oximeter on the finger, so it is held and attached at the same time.
    hand.grabber->GrabGrabbable(item, false, nullptr);
    int vibrations = 0;
    world.input->onVibrationRequested.add([&](float, float, float, ControllerHand) { ++vibrations; });
    world.frames(3);
    ASSERT_TRUE(item->BeingHeld && oximeter->IsAttachFinger());
    // One request per frame. With the clock stopped, the next three frames must add none.
    EXPECT_EQ(vibrations, 3);
    world.clock.scale = 0;
    world.frames(3);
    EXPECT_EQ(vibrations, 3);
}

TEST_F(Ward, ScriptsCanRefuseAFingerAndAreAskedOncePerDrop) {
    TestHand hand(world, ControllerHand::Right, {0, 1, -1});
    vm.run("allows = false");
    for (int drops = 1; drops <= 2; ++drops) {
        // The previous drop left the oximeter at the finger, so hand and tool go back to the start
        // and the tool is stopped.
        hand.target.setPosition({0, 1, -1});
        tool->setPosition({0, 1, -1});
        tool->get<Body>()->setVelocity(Vector3(0));
        world.frames(3);
        hand.grab();
        ASSERT_TRUE(item->BeingHeld);
        hand.moveTo({0.5f, 1, 0.1f}, 0.5);
        world.run(0.2);
        hand.release();
        // The refused oximeter floats in the zone for half a second, and this must not lead to
        // another question.
        world.run(0.5);
        EXPECT_EQ(number("asked"), drops);
        EXPECT_FALSE(oximeter->IsAttachFinger());
        EXPECT_FALSE(tool->parent());
        EXPECT_EQ(oximeter->State(), State::Shutdown);
    }
    // Only false is a refusal here: a script that returns nothing lets the oximeter attach.
    vm.run("allows = nil");
    oximeter->OnPutOnPhone(left);
    EXPECT_EQ(number("asked"), 3) << "the scripts are asked again for the same finger";
    EXPECT_TRUE(oximeter->IsAttachFinger());
}

TEST_F(Ward, TakingTheOximeterOffAHeldHandReleasesThatHand) {
    TestHand helper(world, ControllerHand::Left, {0.5f, 1, 0}), hand(world, ControllerHand::Right, {0, 1, -1});
    Grabbable& limb = *ragdoll.child("Bip001 L Hand")->get<Grabbable>();
    left->GrabGrabbable(item, true);
    world.run(3.5);
    // The helper holds the patient's hand before the other hand reaches for the oximeter on it.
    // That second grab must free the patient's hand and still end with the oximeter held.
    helper.grabber->GrabGrabbable(&limb, false, nullptr);
    int grabs = 0;
    item->OnGrabEvent.add([&](Grabber*) { ++grabs; });
    hand.grabber->GrabGrabbable(item, false, nullptr);
    EXPECT_FALSE(limb.BeingHeld);
    EXPECT_TRUE(item->BeingHeld);
    // The single grab raises the event twice, so a listener must cope with a repeated call.
    EXPECT_EQ(grabs, 2);

    // Now the oximeter is detached before it is grabbed, so the helper's grip on the patient's
    // hand has to last.
    item->DetachFromGrabbable(true);
    item->DropItem(hand.grabber);
    helper.grabber->GrabGrabbable(&limb, false, nullptr);
    hand.grabber->GrabGrabbable(item, false, nullptr);
    EXPECT_TRUE(limb.BeingHeld) << "taking the oximeter from elsewhere doesn't release the patient's hand";
}

// A distant hand jumps to the oximeter and back with it. This movement must not count as a throw.
TEST_F(Ward, AnOximeterReleasedRightAfterItsRemovalIsNotThrown) {
    left->GrabGrabbable(item, true);
    world.run(3.5); // it has started by then
    TestHand hand(world, ControllerHand::Right, {0, 1, -2});
    hand.squeeze(1);
    hand.grabber->TeleportGrab(item, nullptr);
    world.run(0.3);
    ASSERT_TRUE(item->BeingHeld && oximeter->IsAttachFinger());
    item->DetachFromGrabbable(true);
    hand.grabber->PullDownGrabbable();
    // Two frames are so short that the jump is still recent at the release. About 2 m within even
    // a tenth of a second would be 20 m/s, far above the limit of 0.5.
    world.frames(2);
    hand.release();
    EXPECT_FALSE(item->BeingHeld);
    EXPECT_LT(length(tool->get<Body>()->velocity()), 0.5f);
}
