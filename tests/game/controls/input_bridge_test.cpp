/*
 * Drives the input bridge with emulated left and right devices and checks what it makes of their
 * readings. A typical test sets a control, runs the world for a frame so that the bridge reads its
 * source, then compares its fields; the Down and Up flags last a single frame, so the number of
 * frames run matters. Later tests swap the controllers for tracked hands, use the bridge from
 * scripts, and listen to ControllerChanges, whose reports make a DotPointer cancel the press in
 * progress.
 */
#include "engine/reflect/names.h"
#include "engine/script/vm.h"
#include "game/controls/controller_changes.h"
#include "game/controls/dot_pointer.h"
#include "game/controls/input_bridge.h"
#include "game/ranks.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Hestan;

struct InputBridgeTest : testing::Test {
    InputBridgeTest() {
        world.setRanks(gameRanks());
        // Has to be set before the first frame: with an unsupported source the bridge would leave
        // its fields as they are, whatever the devices report.
        bridge.InputSource = XRInputSource::ActionInput;
    }
    // Members are initialized in the order of declaration, and the references below are all
    // obtained from the world, so it must stay first.
    TestWorld world;
    Input& input = world.part<Input>();
    InputDevice& left = input.connect(InputDevice::LeftHand, "left");
    InputDevice& right = input.connect(InputDevice::RightHand, "right");
    InputBridge& bridge = world.create("Rig").add<InputBridge>();
};

TEST_F(InputBridgeTest, GripsAndTriggersAreRoundedAndReportPressesOnce) {
    // The rows are consecutive frames of one sequence, so each result also depends on the row
    // before: 0.25 after 0.1 is a press, 0.25 again is not. Values are kept to three decimals and
    // ties go to the even digit: 0.0125 becomes 0.012, but 0.0135 becomes 0.014.
    struct {
        float reading, value;
        bool down, up;
    } frames[] = {
        {0.1f, 0.1f, false, false},
        {0.25f, 0.25f, true, false},
        {0.25f, 0.25f, false, false},
        {0.1f, 0.1f, false, true},
        {0.2f, 0.2f, true, false},
        {0.1f, 0.1f, false, false}, // after a value exactly at the threshold, there is no release
        {0.0125f, 0.012f, false, false},
        {0.0135f, 0.014f, false, false},
        {0.0005f, 0, false, false},
        {0.0015f, 0.002f, false, false},
    };
    for (auto& frame : frames) {
        left.set(Control::Grip, frame.reading);
        right.set(Control::Trigger, frame.reading);
        world.frames(1);
        EXPECT_FLOAT_EQ(bridge.LeftGrip, frame.value);
        EXPECT_FLOAT_EQ(bridge.RightTrigger, frame.value);
        EXPECT_EQ(bridge.LeftGripDown, frame.down) << frame.reading;
        EXPECT_EQ(bridge.LeftGripUp, frame.up) << frame.reading;
        EXPECT_EQ(bridge.RightTriggerDown, frame.down) << frame.reading;
        EXPECT_EQ(bridge.RightTriggerUp, frame.up) << frame.reading;
        EXPECT_EQ(bridge.RightGrip, 0);
    }
}

TEST_F(InputBridgeTest, EachControlFillsItsFieldsAndBindings) {
    using Binding = ControllerBinding;
    using Grabbed = GrabbedControllerBinding;
    // None under up means that the control has no release binding, and None under ofHand that it
    // can't be queried as a control of the grabbing hand.
    struct {
        InputDevice& device;
        Control control;
        Binding held, down, up;
        Grabbed ofHand;
    } cases[] = {
        {right, Control::PrimaryButton, Binding::AButton, Binding::AButtonDown, Binding::None, Grabbed::Button1},
        {right, Control::SecondaryButton, Binding::BButton, Binding::BButtonDown, Binding::None, Grabbed::Button2},
        {left, Control::PrimaryButton, Binding::XButton, Binding::XButtonDown, Binding::XButtonUp, Grabbed::Button1},
        {left, Control::SecondaryButton, Binding::YButton, Binding::YButtonDown, Binding::YButtonUp, Grabbed::Button2},
        {left, Control::Trigger, Binding::LeftTrigger, Binding::LeftTriggerDown, Binding::LeftTriggerUp,
         Grabbed::Trigger},
        {right, Control::Trigger, Binding::RightTrigger, Binding::RightTriggerDown, Binding::RightTriggerUp,
         Grabbed::Trigger},
        {left, Control::Grip, Binding::LeftGrip, Binding::LeftGripDown, Binding::LeftGripUp, Grabbed::Grip},
        {right, Control::Grip, Binding::RightGrip, Binding::RightGripDown, Binding::RightGripUp, Grabbed::Grip},
        {left, Control::Primary2DAxisClick, Binding::LeftThumbstick, Binding::LeftThumbstickDown, Binding::None,
         Grabbed::None},
        {right, Control::Primary2DAxisClick, Binding::RightThumbstick, Binding::RightThumbstickDown, Binding::None,
         Grabbed::None},
        {right, Control::Menu, Binding::StartButton, Binding::StartButtonDown, Binding::None, Grabbed::None},
        {left, Control::Menu, Binding::BackButton, Binding::BackButtonDown, Binding::None, Grabbed::None},
    };
    // Scans a whole range of numbers instead of the expected bindings, so a control that also sets
    // some unrelated binding fails the comparison of the sets.
    auto active = [&] { // the bindings that are active now
        std::set<Binding> found;
        for (int b = -1; b < 40; ++b)
            if (bridge.GetControllerBindingValue(Binding(b))) found.insert(Binding(b));
        return found;
    };
    for (auto& c : cases) {
        ControllerHand hand = &c.device == &left ? ControllerHand::Left : ControllerHand::Right;
        ControllerHand other = hand == ControllerHand::Left ? ControllerHand::Right : ControllerHand::Left;
        c.device.set(c.control, 1.0f);
        world.frames(1);
        EXPECT_EQ(active(), (std::set{c.held, c.down}));
        // For the sticks and menu buttons ofHand is None, and asking for None must give false even
        // while the control is held.
        EXPECT_EQ(bridge.GetGrabbedControllerBinding(c.ofHand, hand), c.ofHand != Grabbed::None);
        EXPECT_FALSE(bridge.GetGrabbedControllerBinding(c.ofHand, other));
        EXPECT_FALSE(bridge.GetGrabbedControllerBinding(c.ofHand, ControllerHand::None));
        world.frames(1);
        EXPECT_EQ(active(), std::set{c.held});
        // The release follows two frames of holding: the first showed the held and down bindings
        // together, the second the held one alone. Now just the up binding may remain, or nothing
        // if the control has none.
        c.device.set(c.control, 0.0f);
        world.frames(1);
        EXPECT_EQ(active(), c.up == Binding::None ? std::set<Binding>() : std::set{c.up});
        world.frames(1);
    }
    // The readings are chosen to be lost if they were treated like grips: 0.00042 would round to 0
    // at three decimals. The touch reading of 0.0004 on the right, in contrast, must not count as
    // a thumb near the stick.
    left.set(Control::Primary2DAxis, Vector2(0.00042f, -1));
    right.set(Control::Secondary2DAxis, Vector2(0.5f, 0));
    left.set(Control::TriggerTouched, 1.0f);
    right.set(Control::ThumbstickTouched, 0.0004f);
    world.frames(1);
    // Neither rounded nor cut off by a dead zone
    EXPECT_EQ(bridge.GetInputAxisValue(InputAxis::LeftThumbStickAxis), Vector2(0.00042f, -1));
    EXPECT_EQ(bridge.GetInputAxisValue(InputAxis::RightTouchPadAxis), Vector2(0.5f, 0));
    // A number without a matching axis yields the zero vector.
    EXPECT_EQ(bridge.GetInputAxisValue(InputAxis(7)), Vector2(0));
    EXPECT_TRUE(bridge.LeftTriggerNear && !bridge.RightThumbNear);
}

TEST_F(InputBridgeTest, ReadsEachPressOnceAfterBeingReenabled) {
    // Enabling repeatedly must not make the bridge read its input several times a frame. A second
    // reading would find the button already held and clear AButtonDown before the test sees it.
    for (int i = 0; i < 3; ++i) {
        bridge.setEnabled(false);
        bridge.setEnabled(true);
    }
    int updates = 0;
    InputBridge::OnInputsUpdated->add([&] { ++updates; });
    right.set(Control::PrimaryButton, 1.0f);
    world.frames(1);
    EXPECT_TRUE(bridge.AButtonDown);
    bridge.InputSource = XRInputSource::SteamVR; // unsupported: reads nothing, but still raises OnInputsUpdated
    right.set(Control::PrimaryButton, 0.0f);
    world.frames(2);
    // The button was released on the device, but the bridge no longer reads it and keeps the last
    // state. The count of 3 is one update for the first frame and two for the frames with the
    // unsupported source.
    EXPECT_TRUE(bridge.AButton);
    EXPECT_EQ(updates, 3);
}

TEST_F(InputBridgeTest, TrackedHandsReplaceTheControllerWithGestures) {
    auto& hands = bridge.object().add<HandVisualizer>();
    // Both controls are held when the hand takes over, because they end differently: the grip
    // keeps its value of 0.7 and loses just its Down flag, while the button is cleared without
    // reporting a release.
    right.set(Control::Grip, 0.7f);
    right.set(Control::PrimaryButton, 1.0f);
    world.frames(1);
    ASSERT_TRUE(bridge.RightGripDown && bridge.AButton);
    auto pinch = make<StaticHandGesture>();
    // A gesture stands in for a button and gets the same held, down and up flags. XButton belongs
    // to the left controller, yet the gesture works while the right hand alone is tracked.
    bridge.handGestures[ControllerBinding::XButton] = pinch;
    hands.setHand(false, true, {{0, 1, 0}});
    world.frames(1);
    EXPECT_TRUE(bridge.IsRightHandTracking() && !bridge.IsLeftHandTracking());
    EXPECT_FLOAT_EQ(bridge.RightGrip, 0.7f);
    EXPECT_FALSE(bridge.RightGripDown); // the press still ends, although the controller is no longer read
    EXPECT_FALSE(bridge.AButton || bridge.AButtonUp);
    pinch->m_WasDetected = true;
    world.frames(1);
    EXPECT_TRUE(bridge.XButton && bridge.XButtonDown);
    pinch->m_WasDetected = false;
    world.frames(1);
    EXPECT_TRUE(bridge.XButtonUp && !bridge.XButton);
}

TEST_F(InputBridgeTest, RigsBridgeReplacesTheAutomaticallyCreatedOne) {
    TestWorld other;
    // With no bridge in this world yet, asking for the instance creates one. A Ref turns false
    // once its object is destroyed, which is how the test later sees that the bridge is gone.
    Ref<InputBridge> standIn = InputBridge::Instance();
    ASSERT_TRUE(standIn);
    InputBridge& rigs = other.create("Rig").add<InputBridge>();
    EXPECT_EQ(&InputBridge::Instance(), &rigs);
    // A bridge added after the rig's must give way: it is gone after a frame, and the instance
    // stays the rig's.
    Ref<InputBridge> second = other.create("Second").add<InputBridge>();
    other.frames(1);
    EXPECT_FALSE(standIn || second);
    EXPECT_EQ(&InputBridge::Instance(), &rigs);
    EXPECT_TRUE(rigs.HMDActive); // the emulated headset
}

TEST_F(InputBridgeTest, PlayersBodyIsHiddenWithoutInputFocus) {
    // The bridge is handed no reference to the body and has to find it in the scene, so the object
    // names and their nesting are part of what is tested. Keep the spelling.
    SceneObject& rig = world.create("PlayerController", &world.create("MaleContrller", &world.create("Boot")));
    SceneObject& body = world.create("basic_low(Clone)", &rig);
    bridge.OnInputFocusLost();
    EXPECT_FALSE(body.isActive());
    bridge.OnInputFocusAcquired();
    EXPECT_TRUE(body.isActive());
    body.setActive(false); // by a script
    // Regaining focus restores just what losing it has hidden. Without a loss in between, a body
    // that a script switched off stays off.
    bridge.OnInputFocusAcquired();
    EXPECT_FALSE(body.isActive());
}

TEST_F(InputBridgeTest, ScriptsReadValuesAndSubscribe) {
    Vm vm;
    vm.run(R"(
        updates = 0
        Hestan.InputBridge.OnInputsUpdated:add(function() updates = updates + 1 end)
    )",
           "test");
    input.report(Key::Q, true);
    // The key and trigger are set before two frames. By the second one the press of Q is no longer
    // new, so the script sees neither down nor up, while the trigger still reads 0.5.
    left.set(Control::Trigger, 0.5f);
    world.frames(2);
    vm.run(R"(
        local bridge = Hestan.InputBridge.Instance
        assert(updates == 2 and bridge.LeftTrigger == 0.5 and bridge.DownThreshold > 0.19)
        assert(bridge:GetControllerBindingValue(Hestan.ControllerBinding.LeftTrigger))
        local down, up = bridge:GetKeyboardInput(string.byte("q"))
        assert(not down and not up)
        bridge:VibrateController(0.3, 0.1, 0.1, Hestan.ControllerHand.Left)
        assert(not bridge:IsControllerVibrating(Hestan.ControllerHand.Left))
        bridge:GetKeyboardInput(string.byte("1"))
        assert(not bridge:GetControllerBindingValue(99) and not bridge:GetGrabbedControllerBinding(9, 5))
        assert(bridge:GetInputAxisValue(7) == engine.Vector2(0, 0) and not bridge:GetKeyboardInput(9999))
    )",
           "test");
    EXPECT_EQ(world.logged("GetKeyboardInput: KeyCode not recognized: Digit1"), 1u);
}

TEST_F(InputBridgeTest, LosingAControllerInterruptsItsHand) {
    std::string interrupted;
    // Records the first letter of the hand's name, so "L" means exactly one report for the left
    // hand and "LL" would reveal a duplicate.
    world.part<ControllerChanges>().onChange.add([&](ControllerHand hand) { interrupted += nameOf(hand)[0]; });
    world.frames(2);
    for (auto [traits, name, expected] :
         {std::tuple{InputDevice::LeftHand, "left", "L"}, {InputDevice::RightHand, "right", "R"}}) {
        // Disconnecting comes first because the fixture has already connected both devices. Losing
        // a controller and getting it back each count as one interruption.
        for (bool connects : {false, true}) {
            interrupted.clear();
            if (connects) input.connect(traits, name);
            else input.disconnect(*input.device(traits));
            world.frames(3);
            EXPECT_EQ(interrupted, expected) << connects;
        }
    }
}

TEST_F(InputBridgeTest, ADotOnlyLosesThePressDuringWhichTheControllerChanges) {
    auto& dot = world.create("Dot").add<DotPointer>();
    std::string clicks;
    for (bool isDuringPress : {false, true}) {
        // The dot is pressed in frames 3 and 4 and released in frame 5. A change in frame 1 comes
        // before the press, so the click counts; one in frame 4 falls within it, so the release
        // arrives canceled. Frame 5 also leaves the dot released for the second round.
        for (int frame = 0; frame < 6; ++frame) {
            if (frame == (isDuringPress ? 4 : 1)) world.part<ControllerChanges>().onChange.raise(ControllerHand::Right);
            dot.Point({1, 1}, frame == 3 || frame == 4);
            std::vector<ScreenPointer> pointers;
            dot.readPointers(pointers);
            ASSERT_EQ(pointers.size(), 1u);
            if (pointers[0].released) clicks += pointers[0].isCanceled ? "canceled " : "clicked ";
        }
    }
    EXPECT_EQ(clicks, "clicked canceled ");
}

TEST_F(InputBridgeTest, UnpluggingAnyGameControllerInterruptsBothHands) {
    int interruptions = 0;
    world.part<ControllerChanges>().onChange.add([&](ControllerHand) { ++interruptions; });
    InputDevice &first = input.connect(InputDevice::GameController, "first"),
                &second = input.connect(InputDevice::GameController, "second");
    world.frames(2);
    // Discards whatever connecting the two pads has reported, so that the counts below cover the
    // unplugging alone.
    interruptions = 0;
    // The second pad goes while the first is still connected, which must interrupt as well. Each
    // removal gives two reports, one per hand, and the exchange resets the count for the next pad.
    for (InputDevice* pad : {&second, &first}) {
        input.disconnect(*pad);
        world.frames(2);
        EXPECT_EQ(std::exchange(interruptions, 0), 2);
    }
}
