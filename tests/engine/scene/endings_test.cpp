/*
 * Checks endings that are nested in other endings: callbacks that destroy their own object, add to
 * a dying one or start routines in it. Mourner runs a test's function in `onDestroy` or after a
 * trigger exit, and the tests look at references and object counts some frames later. The random
 * test pairs a world with a list: Play applies an action to both, Thing checks that its callbacks
 * arrive in a valid order and may trigger further actions, and `Play::check` compares the two
 * after each frame. Things find their Play through `present`, which is set for as long as it
 * lives.
 */
#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "tests/support/test_world.h"

#include <random>

using namespace engine;

// Callbacks of destroyed objects may destroy their own object, others, and ones that are already being destroyed.

namespace {
struct Mourner : Component {
    // Tests set the function they need; the callbacks skip an empty one.
    std::function<void(Mourner&)> atEnd, atExit;
    // `Count` leaves its progress here and `After` a 100, so tests can tell from outside how far a
    // routine came.
    int steps = 0;
    Routine Count(int most) {
        for (steps = 0; steps < most; ++steps) co_await nextFrame();
    }
    Routine After(RoutineHandle other) {
        co_await other;
        steps = 100;
    }
    void onDestroy() override {
        if (atEnd) atEnd(*this);
    }
    void onTriggerExit(Collider& left) override {
        // The leaving object goes first, so `atExit` runs when it has been destroyed and receives
        // the mourner instead.
        left.object().destroyNow();
        if (atExit) atExit(*this);
    }
};
}
DESCRIBE(Mourner, Component) {}

TEST(Destruction, ObjectMayDestroyItselfInOnDestroy) { // a pill that vanishes on release is destroyed in the hand
    TestWorld world;
    for (bool componentOnly : {true, false}) {
        SceneObject& pill = world.create("Pill");
        auto& mourner = pill.add<Mourner>();
        // A second component without a function, to show that the rest of the object ends too when
        // the first one destroys it halfway.
        pill.add<Mourner>();
        mourner.atEnd = [](Mourner& m) { m.object().destroyNow(); };
        // The callback of `mourner` destroys the whole object in both cases. In the second case
        // the object is already being destroyed, and the nested call must return without starting
        // over.
        if (componentOnly) SceneObject::destroyNow(mourner);
        else pill.destroyNow();
        world.frames(1);
        EXPECT_EQ(world.objectCount(), 0u);
    }
}

TEST(Destruction, TriggerMayDestroyTheObjectThatLeavesIt) {
    TestWorld world;
    SceneObject& bin = world.create("Bin");
    bin.add<BoxCollider>().setTrigger(true);
    int left = 0;
    bin.add<Mourner>().atExit = [&](Mourner&) { ++left; };
    // A braced list needs elements of one type. The plus signs give that by turning the lambdas
    // into plain function pointers.
    for (auto end : {+[](SceneObject& ball) { ball.setActive(false); },
                     +[](SceneObject& ball) { ball.get<Collider>()->setEnabled(false); },
                     +[](SceneObject& ball) { ball.get<SphereCollider>()->setTrigger(true); },
                     +[](SceneObject& ball) { ball.destroyNow(); }}) {
        SceneObject& ball = world.create("Ball");
        ball.add<SphereCollider>().setRadius(0.1f);
        // A falling ball could leave the bin by itself and spoil the count.
        ball.add<Body>().setUsesGravity(false);
        // There is an exit to report only after physics has registered the ball inside the bin.
        world.frames(3);
        // `ball` must not be used once the object is destroyed, while a Ref can still be tested.
        Ref<SceneObject> seen = ball;
        end(ball);
        world.frames(2);
        EXPECT_FALSE(seen);
    }
    // One exit for each of the four endings: none is lost when the ball is destroyed directly, and
    // none is doubled by the `destroyNow` in the callback.
    EXPECT_EQ(left, 4);
}

TEST(Destruction, ObjectsAddedDuringDestructionAreDestroyedToo) {
    TestWorld world;
    SceneObject &mother = world.create("Mother"), &child = world.create("Child", &mother);
    Ref<Mourner> heir;
    Ref<SceneObject> late;
    // The mother is being destroyed while this runs. What it adds to her must end within the same
    // `destroyNow`, so the references are tested right after that call.
    child.add<Mourner>().atEnd = [&](Mourner&) {
        heir = mother.add<Mourner>();
        late = world.create("Late", &mother);
    };
    mother.destroyNow();
    EXPECT_FALSE(heir);
    EXPECT_FALSE(late);
    // Leftovers that wait for a later frame would show up in the counts below.
    world.frames(2);
    EXPECT_EQ(world.objectCount(), 0u);
    EXPECT_EQ(world.first<Mourner>(true), nullptr);
}

TEST(Destruction, RoutinesEndWithTheirObject) {
    TestWorld world;
    SceneObject &room = world.create("Room"), &lamp = world.create("Lamp", &room);
    auto &mourner = room.add<Mourner>(), &waiting = lamp.add<Mourner>(), &other = world.create("Other").add<Mourner>();
    RoutineHandle last; // a fade that starts in `onDestroy`
    other.atEnd = [&](Mourner& m) { last = m.start(m.Count(50)); };
    // Unlike `destroyNow`, this takes effect at the end of the frame, so `atEnd` runs during the
    // frames below.
    other.object().destroy();
    world.frames(2);
    EXPECT_FALSE(last && last->isRunning());

    // A routine must not resume when it and the routine that it waits for end because their objects are deactivated.
    waiting.start(waiting.After(mourner.start(mourner.Count(50))));
    world.frames(2);
    // One call ends both routines, since the lamp is below the room. If the end of the counting
    // routine woke the waiting one, `steps` would become 100.
    room.setActive(false);
    EXPECT_EQ(waiting.steps, 0);

    // A routine that another object runs continues while its own object is inactive.
    auto& runner = world.create("Runner").add<Mourner>();
    room.setActive(true);
    // The code is that of `mourner`, but `runner` started it, so the routine depends on the
    // runner's object.
    RoutineHandle run = runner.start(mourner.Count(5));
    room.setActive(false);
    world.frames(8);
    EXPECT_EQ(mourner.steps, 5);
    EXPECT_FALSE(run->isRunning());
}

// --- random actions

namespace {
// Creates, destroys, toggles and reparents random objects and starts routines, also inside their callbacks. Compares
// the world with a plain list of the expected state.
struct Play {
    struct Thing;
    // The expected state of one object. `isDestroyed` is set when the destruction is requested,
    // and `isOn` leaves out the influence of the parents.
    struct Known {
        Ref<SceneObject> object;
        Ref<Thing> thing;
        Ref<SceneObject> parent;
        bool isOn = true, isEnabled = true, isDestroyed = false;
    };
    TestWorld world;
    std::mt19937 dice;
    std::vector<Known> all;
    // `depth` is the number of nested `act` calls, and `open` the number of routines that have
    // begun and not ended.
    int depth = 0, open = 0;
    static inline Play* present = nullptr;

    explicit Play(unsigned seed) : dice(seed) { present = this; }
    // Runs before the world is destroyed, so things that end with the world no longer touch this
    // object.
    ~Play() { present = nullptr; }
    // Gives 0 to sides - 1, so `sides` must be above 0. The remainder is taken of an unsigned
    // number and cannot be negative.
    int roll(int sides) { return int(dice() % unsigned(sides)); }
    // Erases entries of destroyed objects before it picks one. Pointers from earlier calls are
    // unreliable afterwards, and the result is null if nothing is left.
    Known* any() {
        std::erase_if(all, [](Known& k) { return !k.object; });
        return all.empty() ? nullptr : &all[size_t(roll(int(all.size())))];
    }
    void create();
    void act();
    void act(Known& one);
    void check();
};
struct Play::Thing : Component {
    bool isMade = false, isOn = false, isStarted = false, isOver = false;
    struct Open { // counts the routines that are running, however they end
        Open() { ++present->open; }
        ~Open() {
            if (present) --present->open;
        }
    };
    // The caller has already updated its flag when this body starts. That matters because one call
    // in six acts from inside the callback and may trigger the next callback of this thing.
    void onCallback(bool isExpected, const char* what) {
        if (!present) return; // another test creates components of all classes
        EXPECT_TRUE(isExpected && !isOver) << what << " of " << object().name();
        if (present->roll(6) == 0) present->act();
    }
    void onCreate() override { onCallback(!std::exchange(isMade, true), "creation"); }
    void onEnable() override { onCallback(isMade && !std::exchange(isOn, true) && isActive(), "switching on"); }
    void onStart() override { onCallback(isOn && !std::exchange(isStarted, true), "start"); }
    void onStep() override { onCallback(isStarted && isOn, "step"); }
    void onFrame() override { onCallback(isStarted && isOn && isActive(), "frame"); }
    void onAfterFrame() override { onCallback(isStarted && isOn, "end of the frame"); }
    // Switching off is expected only after switching on; the exchange returns the old flag and
    // clears it for the next time.
    void onDisable() override { onCallback(std::exchange(isOn, false), "switching off"); }
    void onDestroy() override {
        onCallback(!isOn, "end");
        // From here on, further callbacks of this thing are reported as errors.
        isOver = true;
    }
    Routine Wait(int kind, RoutineHandle other) {
        Open open;
        for (int i = 0; i < 3; ++i) {
            // Kinds run from 0 to 4. The last one waits for a frame, and so does kind 3 if the
            // other routine is missing or has ended.
            if (kind == 0) co_await seconds(0.02);
            else if (kind == 1) co_await physicsStep();
            else if (kind == 2) co_await frameEnd();
            else if (kind == 3 && other && other->isRunning()) co_await other;
            else co_await nextFrame();
            // The thing runs this routine on its own object, so resuming while that object is
            // inactive is an error.
            onCallback(object().isActive(), "a routine");
        }
    }
    // Routines of other things can wait for this one through kind 3.
    RoutineHandle latest;
};
void Play::create() {
    if (all.size() > 60) return;
    // One object in three becomes a root, and so does the first one, since there is nothing to put
    // it under.
    Known* above = roll(3) ? any() : nullptr;
    Ref<SceneObject> parent = above ? above->object : Ref<SceneObject>();
    SceneObject& object = world.create("thing " + std::to_string(dice() % 1000), parent);
    // Added before the component, so that actions from the component's callbacks already find an
    // entry to update.
    all.push_back({object, {}, parent});
    // Adding the component runs callbacks that may destroy the object; this reference tells
    // whether it survived.
    Ref<SceneObject> made = object;
    Component& thing = object.add(classOf<Thing>());
    // The new entry need not be the last one any more, because nested actions can add and erase
    // entries.
    for (Known& known : all)
        if (made && known.object == made) known.thing = static_cast<Thing&>(thing);
}
void Play::act() {
    if (depth > 3) return; // callbacks trigger further actions
    ++depth;
    if (roll(3) == 0) create();
    else if (Known* one = any()) act(*one);
    --depth;
}
// The argument refers into the list, and callbacks of the calls below can change the list. Each
// case therefore updates the entry first and works with the copied references from then on.
void Play::act(Known& known) {
    Ref<SceneObject> object = known.object;
    Ref<Thing> thing = known.thing;
    // Results 2 and 3 toggle the object, 5 and 6 move it, and 7 and 8 start a routine, so these
    // are twice as likely as the other actions.
    switch (roll(9)) {
    case 0: known.isDestroyed = true; return object->destroy();
    case 1:
        known.isDestroyed = true;
        object->destroyNow();
        return;
    case 2:
    case 3: known.isOn = !known.isOn; return object->setActive(known.isOn);
    case 4:
        if (!thing) return;
        known.isEnabled = !known.isEnabled;
        return thing->setEnabled(known.isEnabled);
    case 5:
    case 6: {
        Known* other = roll(4) ? any() : nullptr;
        SceneObject* parent = other ? other->object.get() : nullptr;
        // Moving an object below its own descendant must be refused, and the list keeps the old
        // parent.
        if (parent && parent->isBelow(*object)) {
            EXPECT_THROW(object->setParent(parent), Error);
            return;
        }
        // The entry is found by its object, because `any` may have shifted the list under `known`.
        for (Known& k : all)
            if (k.object == object) k.parent = parent;
        return object->setParent(parent);
    }
    default:
        if (!thing || !object->isActive()) return;
        Known* other = any();
        RoutineHandle awaited = other && other->thing ? other->thing->latest : nullptr;
        RoutineHandle run = thing->start(thing->Wait(roll(5), awaited));
        // The thing is tested again, as it may have been destroyed since the routine was started.
        if (thing) thing->latest = run;
    }
}
void Play::check() {
    size_t living = 0;
    for (Known& known : all) {
        // Runs after a frame, when a requested destruction must have been carried out, whether
        // immediate or delayed.
        EXPECT_FALSE(known.object && known.isDestroyed);
        if (!known.object) continue;
        ++living;
        SceneObject& object = *known.object;
        EXPECT_EQ(object.parent(), known.parent.get());
        EXPECT_EQ(object.isActive(), known.isOn && (!object.parent() || object.parent()->isActive()));
        EXPECT_TRUE(isFinite(object.position()));
        // The thing's own record of its callbacks must agree with its switch and its object. The
        // reference is empty if the component was not stored.
        EXPECT_TRUE(!known.thing || known.thing->isOn == (known.isEnabled && object.isActive()));
    }
    // A larger count means that an object exists which the list does not know.
    EXPECT_EQ(world.objectCount(), living);
}
}
DESCRIBE(Play::Thing, Component) {}

TEST(Destruction, RandomActionsKeepCallbacksInOrder) {
    auto begun = std::chrono::steady_clock::now();
    // New seeds are tried for about a second. A failing one is named in the trace and gives the
    // same dice again.
    for (unsigned seed = 1; std::chrono::steady_clock::now() - begun < std::chrono::seconds(1); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        int open = 0;
        {
            Play play(seed);
            for (int frame = 0; frame < 60 && !testing::Test::HasFailure(); ++frame) {
                for (int i = play.roll(4); i > 0; --i) play.act();
                // The lengths include 0 and 5, so frames without any elapsed time and very long
                // ones are mixed with short ones.
                static constexpr float lengths[] = {0, 0.001f, 0.05f, 5};
                play.world.frame(lengths[play.roll(4)]);
                play.check();
            }
            // A depth above 3 makes `act` return at once, so the list stays unchanged during the
            // loop below.
            play.depth = 100; // no further actions
            for (Play::Known& known : play.all)
                if (known.object) known.object->destroyNow();
            play.world.frames(2);
            // Copied out because `play` ends with this block. The routines must have ended with
            // their objects by now, and not just when the world is destroyed.
            open = play.open;
        }
        EXPECT_EQ(open, 0);
        if (testing::Test::HasFailure()) return;
    }
}
