/*
 * Checks the components that turn pointer events into callbacks, vibration or script events. The
 * fixture places a single trigger at (100, 100), counts its callbacks in heard and clicks there at
 * chosen intervals, because the click triggers decide by the time between clicks. Other tests put
 * several triggers on one object, or record what panels send to the scripts and raise events in
 * the opposite direction.
 */
#include "game/controls/input_bridge.h"
#include "game/ui/button_event.h"
#include "game/ui/event_triggers.h"
#include "game/ui/point_event_binding.h"
#include "tests/engine/ui/panel_world.h"
#include "tests/support/script_bus.h"

using namespace engine;
using namespace Orvane::EventTrigger;

struct EventTriggers : testing::Test {
    PanelWorld world;
    int heard = 0;
    template <class T> T& trigger(bool withButton = false) {
        auto& made = world.addControl<T>("thing", {100, 100}, {80, 30});
        if (withButton) {
            made.object().template add<Button>();
            made.setEnabled(false), made.setEnabled(true); // it looks for the button when it is enabled
        }
        made.OnAction = [this](PointerEvent*) { ++heard; };
        world.run(1);
        return made;
    }
    void clickAt(std::initializer_list<double> seconds) { // seconds since the previous click
        for (double wait : seconds) {
            // The three frames of the click take 0.06 s and belong to the interval: for 0.3 the
            // world runs 0.24 s first. Intervals must therefore be longer than 0.06.
            world.run(wait - 0.06, 0.01f); // a click takes three frames
            world.click({100, 100});
        }
    }
};

TEST_F(EventTriggers, IgnoreClicksThatFollowTooSoon) {
    // A single click 0.3 s after the last is dropped, one 0.6 s after counts. A double click 0.2 s
    // apart is heard, 0.4 s apart is not, but that late click can begin a new pair, as in {1, 0.4,
    // 0.2}. A second pair that ends 0.5 s after the first is dropped; one that ends 0.8 s after it
    // is heard.
    struct {
        bool isDouble;
        std::vector<double> clicks;
        int wanted;
    } cases[] = {{false, {1, 0.3}, 1},     {false, {1, 0.6}, 2},         {true, {1}, 0},
                 {true, {1, 0.2}, 1},      {true, {1, 0.4}, 0},          {true, {1, 0.2, 0.3, 0.2}, 1},
                 {true, {1, 0.4, 0.2}, 1}, {true, {1, 0.2, 0.6, 0.2}, 2}};
    for (bool withButton : {false, true})
        for (bool isPaused : {false, true})
            for (auto& c : cases) {
                // With a scale of 0 the game's clock stands still, so the intervals have to be
                // measured in unscaled time.
                world.clock.scale = isPaused ? 0 : 1; // menus work while the game is paused, too
                heard = 0;
                // The two branches have different types, so one is cast to the shared base to make
                // the conditional expression valid.
                RawEventTrigger& made =
                    c.isDouble ? static_cast<RawEventTrigger&>(trigger<PointerDoubleClickEvent>(withButton))
                               : trigger<PointerClickEvent>(withButton);
                for (double wait : c.clicks) clickAt({wait});
                EXPECT_EQ(heard, c.wanted) << c.isDouble << " with a button: " << withButton
                                           << ", clicks: " << c.clicks.size() << ", the last after " << c.clicks.back();
                // Removed at once, so that the next case's trigger does not share its place with
                // this one.
                made.object().destroyNow();
            }
    EXPECT_GT(world.logged("PointerClickEvent: OnPointerClick: now - codeTime < 0.5f"), 0u);
}

TEST_F(EventTriggers, ALongWindowDoesNotLoseTheNextDoubleClick) {
    auto& made = trigger<PointerDoubleClickEvent>();
    // The window is limited to the range from 0.1 to 2 seconds: 5 becomes 2 here, and 0 becomes
    // 0.1 at the end.
    made.SetDoubleTabWindow(5);
    EXPECT_EQ(made.GetDoubleTabWindow(), 2);
    made.SetDoubleTabWindow(1);
    // Counted from the first click, the clicks come at 0, 0.1, 0.7 and 1.3 s. With a window of 1
    // s, a timer still running from the first would end at 1.0 and cancel the pair begun at 0.7.
    clickAt({1, 0.1, 0.6, 0.6}); // the timer of the first click would end between the last two
    EXPECT_EQ(heard, 2);
    clickAt({1});
    EXPECT_TRUE(made.IsWaitingForDoubleClick());
    made.object().setActive(false);
    made.object().setActive(true);
    EXPECT_FALSE(made.IsWaitingForDoubleClick()) << "the panel was closed meanwhile";
    // Reactivating ended the waiting state, yet this click still pairs with the one 0.6 s before
    // it, inside the window of 1 s.
    clickAt({0.6});
    EXPECT_EQ(heard, 3) << "the first click has refreshed the panel";
    made.SetDoubleTabWindow(0);
    EXPECT_EQ(made.GetDoubleTabWindow(), 0.1f);
}

TEST_F(EventTriggers, IgnoreClicksOnDisabledButtons) {
    auto& made = trigger<PointerClickEvent>(true);
    made.object().get<Button>()->setInteractable(false);
    // After a full second the click cannot be dropped for its timing, so the disabled button is
    // what stops it.
    clickAt({1});
    EXPECT_EQ(heard, 0);
}

TEST_F(EventTriggers, EachTypeReceivesItsOwnEvent) {
    std::string received;
    SceneObject& control = world.addControl<PointerDownEvent>("thing", {100, 100}, {80, 30}).object();
    auto add = [&](RawEventTrigger& made, const char* name) {
        // Adds the trigger's name when it is called with event data and "?" without, so the final
        // string shows both the order and that data came along.
        made.OnAction = [&received, name](PointerEvent* data) { received += data ? name : "?"; };
    };
    add(*control.get<PointerDownEvent>(), "down ");
    add(control.add<PointerUpEvent>(), "up ");
    add(control.add<PointerEnterEvent>(), "enter ");
    add(control.add<PointerExitEvent>(), "exit ");
    add(control.add<PointerDragEvent>(), "drag ");
    add(control.add<PointerBeginDragEvent>(), "begin ");
    add(control.add<PointerEndDragEvent>(), "end ");
    world.run(1);
    world.moveMouse({100, 100});
    world.pressMouse();
    // Still inside the control, which spans x from 60 to 140, so this move starts the drag without
    // an exit. The next one leaves the control, yet the drag goes on, and both up and end arrive
    // although the button is released outside.
    world.moveMouse({125, 100});
    world.moveMouse({300, 300});
    world.pressMouse(false);
    EXPECT_EQ(received, "enter down begin drag exit drag up end ");
}

TEST_F(EventTriggers, VibrateTheHandWhenItPointsAtAControl) {
    auto& made = trigger<ButtonVibrateEvent>();
    int pulses = 0;
    Hestan::InputBridge::Instance().onVibrationRequested.add(
        [&](float frequency, float, float, Hestan::ControllerHand hand) {
            // The comparison adds 1 or 0, so pulses of another strength or for the other hand are
            // not counted.
            pulses += frequency == 0.05f && hand == Hestan::ControllerHand::Right;
        });
    world.moveMouse({100, 100});
    EXPECT_EQ(pulses, 1);
    made.object().add<Button>().setInteractable(false);
    // The pointer has to leave first, as the vibration comes when it enters. The second entry
    // finds a button that is not interactable and stays silent.
    world.moveMouse({500, 500});
    world.run(1);
    world.moveMouse({100, 100});
    EXPECT_EQ(pulses, 1);
}

TEST_F(EventTriggers, PanelsAndScriptsExchangeEvents) {
    Vm vm;
    ScriptBus bus(vm);
    // Replaces the scripts' Dispatch with one that notes each event number, with a plus sign if
    // values came along.
    vm.run(
        "heard = {} hotfix(Observer, 'Dispatch', function(_, id, values) heard[#heard + 1] = id .. (#values > 0 and '+' or '') end)");
    auto& button = world.addControl<Button>("settings", {100, 100}, {80, 30});
    auto& events = button.object().add<ButtonEvent>();
    button.onClick.add(events, &ButtonEvent::OnOpenSetting);
    world.click({100, 100});
    auto& mirror = world.create("Mirror").add<MirrorClose>();
    mirror.obj_npc = button.object();
    int closed = 0;
    // Closing before Init has given a callback still sends 50001. That is why the number appears
    // twice below while closed ends at 1.
    mirror.OnClose();
    mirror.Init([&] { ++closed; });
    mirror.OnClose();
    mirror.OnCreatNpc();
    EXPECT_EQ(vm.run("return table.concat(heard, ' ')").text(), "18002 50001 50001 50002+");
    EXPECT_EQ(closed, 1);

    auto& line = world.create("Line").add<networkinfo>();
    line.full = world.create("full"), line.mid = world.create("mid"), line.low = world.create("low");
    world.frames(5);
    EXPECT_EQ(bus.listeners(), 3);
    bus.raise(31001);
    EXPECT_TRUE(line.mid->isActive() && !line.full->isActive() && !line.low->isActive());
    line.object().destroyNow();
    // destroyNow works without a frame, so the three listeners must be gone immediately.
    EXPECT_EQ(bus.listeners(), 0);
}

TEST_F(EventTriggers, AnObjectListsItsBindings) {
    using namespace Varnholt::Framework;
    SceneObject& control = world.create("Lamp");
    // An object without the component gives an empty list, so callers can loop over the result
    // without a check.
    EXPECT_TRUE(PointEventBinding::CollectObjectBinding(control).empty());
    auto& binding = control.add<PointEventBinding>();
    EXPECT_TRUE(binding.GetBindGameObjectBindings().empty());
    binding.objectBindings.push_back({"switch", control, Varnholt::Framework::EventType::BeGrab, "turn", true});
    // The type is written as its number, 21 for BeGrab, and the object by its name.
    EXPECT_EQ(PointEventBinding::CollectObjectBinding(control).at(0)->ToString(),
              "Name: switch, Object: Lamp, Type: 21, BindTo: turn, Vibrable: True");
}
