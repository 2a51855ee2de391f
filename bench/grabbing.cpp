/*
 * Measures how grabbing scales: the search for items near the hands, helpers on distant items,
 * props at rest, the search for a finger pose, and items that follow a hand. The benchmarks fill a
 * `Room` with crates or props, run untimed frames until the scene has settled, and then time
 * single frames, or single searches in the case of the fingers. They step the world by fixed
 * amounts, so the simulated time doesn't depend on the machine.
 */
#include "engine/content/content.h"
#include "engine/physics/collider.h"
#include "engine/scene/template.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/hands/auto_poser.h"
#include "game/mechanisms/collision_sound.h"
#include "game/mechanisms/grab_highlights.h"
#include "game/mechanisms/grab_rings.h"
#include "game/ranks.h"

#include <benchmark/benchmark.h>

using namespace engine;
using namespace Hestan;

namespace {
struct Room : World {
    Room() {
        setRanks(gameRanks());
        // Without gravity, crates stay where they are placed and need no floor. `items_at_rest`
        // turns gravity on again after the room is built.
        physics().gravity = Vector3(0);
        theLog().enabled = false;
    }
    SceneObject& crate(Vector3 place) {
        SceneObject& crate = create("Crate");
        crate.setPosition(place);
        crate.add<BoxCollider>().setSize(Vector3(0.02f));
        crate.add<Body>();
        return crate;
    }
    // The trigger sphere sets how far the hand reaches. A hand starts as the right one, and
    // callers that need a left hand change `HandSide` afterwards.
    Grabber& hand(Vector3 place, float reach) {
        SceneObject& hand = create("Hand");
        hand.setPosition(place);
        auto& trigger = hand.add<SphereCollider>();
        trigger.setTrigger(true);
        trigger.setRadius(reach);
        hand.add<GrabbablesInTrigger>();
        auto& grabber = hand.add<Grabber>();
        grabber.HandSide = ControllerHand::Right;
        return grabber;
    }
    void frames(int count) {
        while (count-- > 0) frame(0.02f);
    }
};
}

// Two hands among resting items: 25 within reach of each hand, the others all over the room.
static void grab_search(benchmark::State& state) {
    Room room;
    room.hand({0, 1, 0}, 0.2f);
    room.hand({3, 1, 0}, 0.2f);
    for (int i = 0; i < state.range(0); ++i) {
        bool near = i < 50;
        // The first 50 items alternate between the hands at x = 0 and x = 3, in grids of five by
        // five. Item 13 gets x = 3 + 0.05 - 0.1 = 2.95 and y = 1 + 0.04 - 0.1 = 0.94. The corners
        // of a grid are 0.14 from the hand, within its reach of 0.2.
        Vector3 place = near ? Vector3(i % 2 * 3 + i / 2 % 5 * 0.05f - 0.1f, 1 + i / 10 * 0.04f - 0.1f, 0)
                             : Vector3(i % 30 * 0.3f - 4, 2 + i / 30 % 5 * 0.3f, 2 + i / 150 * 0.3f);
        room.crate(place).add<Grabbable>();
    }
    room.frames(100);
    for (auto _ : state) room.frame(0.02f);
}
// With 50, no item is out of reach. The step to 1,000 adds 950 distant ones, so the difference is
// what these cost.
BENCHMARK(grab_search)->Arg(50)->Arg(1000)->Unit(benchmark::kMicrosecond);

// Measures a frame with 1,000 items out of reach. The first argument adds outlines, highlights, rings and sounds to
// them, which search for the player's hands. The second argument is 0 when one hand is missing, because the search then
// repeats.
static void highlights_out_of_reach(benchmark::State& state) {
    Room room;
    content().addFolder(BENCH_CONTENT);
    SceneObject& eye = room.create("Eye");
    eye.setTag("MainCamera");
    eye.setPosition({0, 1, -10});
    room.hand({0, 1, -10}, 0.1f);
    if (state.range(1)) room.hand({0, 1, -9}, 0.1f).HandSide = ControllerHand::Left;
    for (int i = 0; i < 1000; ++i) {
        SceneObject& crate = room.crate({i % 30 * 0.3f - 4, 2 + i / 30 % 5 * 0.3f, 2 + i / 150 * 0.3f});
        if (state.range(0)) {
            crate.add<Outline>().setEnabled(false);
            crate.add<CollisionSound>();
            crate.add<GrabbableHighlightHelper>();
            crate.add<GrabbableRingHelper>();
        }
        // The crates are grabbable in each variant, so the variants differ in the helpers and not
        // in the grabbing.
        crate.add<Grabbable>();
    }
    room.frames(100);
    for (auto _ : state) room.frame(0.02f);
}
// In order: bare items, items with helpers, and items with helpers while the left hand is missing.
BENCHMARK(highlights_out_of_reach)->Args({0, 1})->Args({1, 1})->Args({1, 0})->Unit(benchmark::kMicrosecond);

// A floor full of props with nobody near them. 4,000 should take little more than twice as long as 2,000.
static void items_at_rest(benchmark::State& state) {
    Room room;
    physics().gravity = {0, -9.81f, 0};
    content().addFolder(BENCH_CONTENT);
    SceneObject& floor = room.create("Ground");
    // The floor is 1 thick, so its top lies at y = 0.
    floor.setPosition({0, -0.5f, 0});
    floor.add<BoxCollider>().setSize({200, 1, 200});
    SceneObject& eye = room.create("Eye");
    eye.setTag("MainCamera");
    eye.setPosition({0, 1.6f, -10});
    room.hand({-0.2f, 1, -10}, 0.1f).HandSide = ControllerHand::Left;
    room.hand({0.2f, 1, -10}, 0.1f);
    const char* kinds[] = {"props/rubber_ball", "props/pen", "props/plush_toy", "props/bottle"};
    for (int i = 0; i < state.range(0); ++i) {
        // Rows of 50 items, 0.4 apart. Even 4,000 items take up 20 by 32, well inside the floor.
        // The pens, at index 1 of each four, are laid flat by a turn of 90 degrees.
        Pose place{{float(i % 50) * 0.4f - 10, 0.04f, float(i / 50) * 0.4f}, euler(i % 4 == 1 ? 90.0f : 0, 0, 0)};
        content().load<Template>(kinds[i % 4])->instantiate(room, nullptr, &place);
    }
    // Eight simulated seconds for the props to fall and come to rest. The `awake` counter shows
    // how many are still moving at the end, because these would distort the result.
    room.frames(400);
    for (auto _ : state) room.frame(1 / 72.0f);
    state.counters["awake"] = double(room.part<Physics>().awakeCount());
}
BENCHMARK(items_at_rest)->Arg(2000)->Arg(4000)->Iterations(500)->Unit(benchmark::kMicrosecond);

// One search of `AutoPoser`: with nothing in reach, and around a pipe.
static void close_fingers(benchmark::State& state) {
    Room room;
    content().addFolder(BENCH_CONTENT);
    SceneObject& hand = content().load<Template>("player/hands/left")->instantiate(room, &room.create("Anchor"));
    if (state.range(0)) {
        SceneObject& pipe = room.create("Pipe");
        pipe.setPosition({0.006f, 0, 0.022f});
        auto& form = pipe.add<CapsuleCollider>();
        form.setRadius(0.022f);
        form.setHeight(0.4f);
    }
    // Lets the hand and the pipe take part in a few frames before the first search. No frame runs
    // in the timed loop.
    room.frames(5);
    auto& fingers = *hand.inChildren<AutoPoser>();
    for (auto _ : state) benchmark::DoNotOptimize(fingers.GetAutoPose());
}
BENCHMARK(close_fingers)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

// Measures a hundred held items that follow their hands. For comparison, `bare` disables the `Grabbable`s and moves the
// same bodies with joints, or with a velocity set in each step.
static void hold(benchmark::State& state, GrabPhysics kind, bool bare) {
    Room room;
    std::vector<Body*> bodies;
    std::vector<SceneObject*> hands;
    // The grip stays pressed for the whole run, since these are right hands that have to keep
    // their items.
    InputBridge::Instance().RightGrip = 1;
    for (int i = 0; i < 100; ++i) {
        // A grid of ten by ten with 0.5 between places. With a reach of 0.1, each hand has just
        // its own crate near it.
        Vector3 place(i % 10 * 0.5f, 1 + i / 10 * 0.5f, 0);
        SceneObject& crate = room.crate(place);
        Grabbable& item = crate.add<Grabbable>();
        item.GrabPhysics = kind;
        Grabber& hand = room.hand(place, 0.1f);
        // The new crate and hand get a frame before the grab.
        room.frame(0.02f);
        hand.GrabGrabbable(&item, false, nullptr);
        hands.push_back(&hand.object());
        bodies.push_back(crate.get<Body>());
    }
    room.frames(20);
    if (bare) {
        // Stops the code that makes the items follow, while the hands still count as holding them.
        for (Body* body : bodies) body->object().get<Grabbable>()->setEnabled(false);
        room.at(Stage::StepBegin, [&] {
            // The hands move 0.001 per frame of 0.02 s, which is 0.05 per second, the velocity set
            // here. With joints, this loop changes nothing.
            for (Body* body : bodies)
                if (kind == GrabPhysics::Velocity) body->setVelocity({0, 0, 0.05f});
        });
    }
    float offset = 0;
    for (auto _ : state) {
        offset += 0.001f;
        for (SceneObject* hand : hands) {
            Vector3 place = hand->position();
            hand->setPosition({place.x, place.y, offset});
        }
        room.frame(0.02f);
    }
    bool allHold = true;
    // A lost item would no longer be moved and would make the frame look cheaper, so the run then
    // ends with an error.
    for (SceneObject* hand : hands) allHold &= hand->get<Grabber>()->HoldingItem();
    if (!allHold) state.SkipWithError("a hand lost its item");
}
static void hold_by_velocity(benchmark::State& state) { hold(state, GrabPhysics::Velocity, state.range(0) == 0); }
static void hold_by_joint(benchmark::State& state) { hold(state, GrabPhysics::PhysicsJoint, state.range(0) == 0); }
BENCHMARK(hold_by_velocity)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond); // 0: bare
BENCHMARK(hold_by_joint)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
