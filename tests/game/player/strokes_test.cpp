/*
 * Replays touch strokes on a phone's controls, on an upright and a wide screen, and compares the
 * raised events and their order with an expected string. The fixture builds the scene and
 * subscribes to the events of MobileInputManager. Its handlers append names to a shared list,
 * which play() empties, refills by running the world and joins with spaces. The world and the
 * player's angle carry over from one stroke to the next.
 */
#include "engine/graphics/camera.h"
#include "engine/input/recording.h"
#include "engine/ui/event_system.h"
#include "game/player/player_controller.h"
#include "game/touch/mobile_input_manager.h"
#include "tests/support/player.h"

using namespace engine;
using Palmvane::MobileInputManager;
using Palmvane::TouchInfo;

namespace {
// A phone's player with all on-screen controls. Plays recorded touches and records the raised events; those that are
// raised continuously, such as drag, are recorded once.
struct Strokes : testing::Test {
    Strokes() {
        world.box("Floor", {0, -0.5f, 0}, {40, 1, 40});
        EventSystem::require();
        player = content().load<Template>("player/rig")->instantiate(world);
        phone = content().load<Template>("player/phone")->instantiate(world);
        content().load<Template>("player/fingers")->instantiate(world);
        // Set before the first frame runs, so that all updates find a device without keyboard and
        // mouse.
        world.part<Input>().hasKeyboard = world.part<Input>().hasMouse = false;
        world.run(0.3, 1 / 72.0f);
        using M = MobileInputManager;
        M::OnTouchBegan->add([this](const TouchInfo& t) { record("began", t.fingerId); });
        M::OnTouchEnded->add([this](const TouchInfo& t) { record("ended", t.fingerId); });
        // These events pass a single Vector2, so one handler serves them all. It copies the name
        // because it outlives the loop.
        std::pair<Event<Vector2>*, const char*> placed[] = {
            {&*M::OnUITouch, "ui"},           {&*M::OnWorldTouch, "world"},      {&*M::OnSingleTap, "tap"},
            {&*M::OnLongPressStart, "press"}, {&*M::OnLongPressEnd, "pressEnd"}, {&*M::OnDragEnd, "dragEnd"}};
        for (auto& [event, name] : placed) event->add([this, name = name](Vector2) { record(name); });
        M::OnDragStart->add([this](Vector2, Vector2) { record("dragStart"); });
        M::OnDrag->add([this](Vector2, Vector2) { record("drag"); });
        M::OnPinchStart->add([this](float, Vector2) { record("pinchStart"); });
        M::OnPinch->add([this](float, Vector2) { record("pinch"); });
        M::OnPinchEnd->add([this] { record("pinchEnd"); });
        M::OnMultiTouch->add([this](const std::vector<TouchInfo>& all) { record("many", int(all.size())); });
    }
    // A negative number means none, so finger 0 still gives "began0". A repeated event is dropped
    // only if the same text is in the list: "many5" appears once, but "many4" would be a new
    // entry.
    void record(std::string what, int number = -1) {
        if (number >= 0) what += std::to_string(number);
        bool isRepeated = what == "drag" || what == "pinch" || what.starts_with("many");
        if (!isRepeated || std::find(events.begin(), events.end(), what) == events.end()) events.push_back(what);
    }
    struct Finger {
        Vector2 from, to; // fractions of the screen size
    };
    // All fingers go down together, move for half a second, and are lifted after `held` seconds. Returns the events.
    std::string play(const std::vector<Finger>& fingers, double held) {
        events.clear();
        std::string down, there;
        for (size_t i = 0; i < fingers.size(); ++i) {
            // Converts fractions to pixels: {0.5, 0.7} on a 1080 x 2340 screen becomes 540, 1638.
            // The finger's index is its key in the recording.
            auto at = [&](Vector2 fraction) {
                return format("{0}\"{1}\": [{2}, {3}]", i ? ", " : "", i, fraction.x * screenSize().x,
                              fraction.y * screenSize().y);
            };
            down += at(fingers[i].from);
            there += at(fingers[i].to);
        }
        // Only the first finger decides whether there is a move, so the fingers of a stroke must
        // all move or all stay. A moving stroke needs `held` above 0.5 to keep the marks in order.
        std::string moves = fingers[0].from == fingers[0].to ? "" : "{\"at\": 0.5, \"touches\": {" + there + "}}, ";
        auto end = playDevices(world,
                               "{\"marks\": [{\"at\": 0, \"touches\": {" + down + "}}, " + moves +
                                   "{\"at\": " + std::to_string(held) + ", \"touches\": {}}]}",
                               "stroke");
        // The extra 0.3 s lets events that follow the lifting arrive before the list is read.
        world.run(held + 0.3, 1 / 72.0f);
        end();
        std::string all;
        for (auto& one : events) all += (all.empty() ? "" : " ") + one;
        return all;
    }
    float yaw() const { return player->inChildren<Hestan::HestanPlayerController>()->object().eulerAngles().y; }
    Vector2 centreOf(const char* control) { // as a fraction of the screen size
        Vector3 place = phone->descendant(control)->position();
        return Vector2(place) / screenSize();
    }

    GameWorld world;
    Ref<SceneObject> player, phone;
    std::vector<std::string> events;
};
}

TEST_F(Strokes, RaiseExactlyTheirEventsOnEveryScreen) {
    for (auto [width, height] : {std::pair(1080, 2340), {1920, 1080}}) {
        setScreenSize(width, height);
        // Gives the controls time to settle on the new screen size before centreOf() reads their
        // places.
        world.frames(3);
        const Vector2 sky{0.5f, 0.7f}, right{0.3f, 0}, walk = centreOf("Joystick"), grip = centreOf("RightHand");
        // Fingers side by side, 0.15 apart: five of them are at 0.15, 0.3, 0.45, 0.6 and 0.75 of
        // the width.
        auto row = [&](size_t count, Vector2 by) {
            std::vector<Finger> fingers;
            for (size_t i = 0; i < count; ++i)
                fingers.push_back({{0.15f + 0.15f * float(i), 0.7f}, Vector2(0.15f + 0.15f * float(i), 0.7f) + by});
            return fingers;
        };
        struct {
            const char* what;
            std::vector<Finger> fingers;
            double held;
            // Whether the player must turn. Where a drag begins decides this: one from the
            // joystick doesn't turn them, though it ends over the world.
            bool turns;
            std::string events;
        } cases[] = {
            {"a tap", {{sky, sky}}, 0.1, false, "began0 world tap ended0"},
            {"a finger that stays", {{sky, sky}}, 0.8, false, "began0 world press pressEnd ended0"},
            {"a drag", {{sky, sky + right}}, 0.6, true, "began0 world dragStart drag dragEnd ended0"},
            {"a press on a hand", {{grip, grip}}, 0.1, false, "began0 ui tap ended0"},
            {"a drag from the joystick over the world",
             {{walk, sky}},
             0.6,
             false,
             "began0 ui dragStart drag dragEnd ended0"},
            {"two taps", row(2, {0, 0}), 0.1, false,
             "began0 world began1 world pinchStart pinch tap ended0 tap ended1 pinchEnd"},
            {"five taps", row(5, {0, 0}), 0.1, false,
             "began0 world began1 world began2 world began3 world began4 world many5 tap ended0 tap ended1 tap ended2 tap ended3 tap ended4"},
        };
        for (auto& c : cases) {
            // Earlier strokes may have turned the player, so only the change counts. deltaAngle
            // keeps it right across 360 degrees.
            float before = yaw();
            EXPECT_EQ(play(c.fingers, c.held), c.events) << c.what << " on " << width << 'x' << height;
            EXPECT_EQ(std::abs(deltaAngle(before, yaw())) > 0.5f, c.turns)
                << c.what << " on " << width << 'x' << height;
        }
    }
}
