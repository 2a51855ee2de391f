/*
 * Tests what happens when objects, components and routines end while callbacks are running. In the
 * first tests a HookComponent carries a function into a callback, the world advances by some
 * frames, and references that turn empty show what was destroyed. The last test acts at random:
 * RandomScene changes the world and a list of expected states together, while its OrderChecker
 * components check the order of their callbacks and start further actions from inside them. They
 * reach the scene through the static pointer `current`, which is null while no scene exists.
 */
#include "engine/physics/body.h"
#include "engine/physics/collider.h"
#include "tests/support/test_world.h"

#include <random>

using namespace engine;

// Callbacks of destroyed objects may destroy their own object, others, and ones that are already being destroyed.

namespace {
struct HookComponent : Component {
    // Either function may be left empty; the callbacks test for that, since calling an empty
    // std::function throws.
    std::function<void(HookComponent&)> atDestroy, atTriggerExit;
    int steps = 0;
    // The count is a member and not a local variable, so a test can read it after the routine has
    // ended.
    Routine Count(int most) {
        for (steps = 0; steps < most; ++steps) co_await nextFrame();
    }
    Routine After(RoutineHandle other) {
        co_await other;
        // The value 100 shows that the wait returned and the routine resumed.
        steps = 100;
    }
    void onDestroy() override {
        if (atDestroy) atDestroy(*this);
    }
    void onTriggerExit(Collider& left) override {
        // The object is destroyed while its exit is being reported, so `left` is not used after
        // this line.
        left.object().destroyNow();
        if (atTriggerExit) atTriggerExit(*this);
    }
};
struct Duplicate : Component {
    void onCreate() override { object().destroyNow(); }
};
}
DESCRIBE(HookComponent, Component) {}
DESCRIBE(Duplicate, Component) {}

// For example, destroying a held pill releases it, and a released pill destroys itself.
TEST(Destruction, ObjectMayDestroyItselfInOnDestroy) {
    TestWorld world;
    for (bool componentOnly : {true, false}) {
        SceneObject& pill = world.create("Pill");
        auto& component = pill.add<HookComponent>();
        // This second component has no function of its own. It must disappear with the object even
        // when the destruction began with the first component alone.
        pill.add<HookComponent>();
        component.atDestroy = [](HookComponent& c) { c.object().destroyNow(); };
        // If the component alone is destroyed, its callback extends the destruction to the object.
        // Otherwise the callback repeats a destruction that is under way, which must not recurse
        // without end.
        if (componentOnly) SceneObject::destroyNow(component);
        else pill.destroyNow();
        world.frames(1);
        EXPECT_EQ(world.objectCount(), 0u);
    }
}

// For example, the second instance of a service destroys itself, and the code that created it names and moves it.
TEST(Destruction, ObjectMayDestroyItselfInOnCreate) {
    TestWorld world;
    SceneObject& room = world.create("Room");
    // `instantiate` returns a reference although Duplicate has already destroyed the object, so
    // the four calls below must have no effect on the world.
    SceneObject& made = Template::parse(R"({"components": [{"type": "Duplicate"}]})", "service")->instantiate(world);
    made.setName("Second");
    made.setTag("Service");
    made.setSiblingIndex(0);
    made.setParent(&room);
    EXPECT_TRUE(room.children().empty());
    EXPECT_EQ(world.roots().size(), 1u);
    EXPECT_FALSE(world.find("Second"));
    EXPECT_FALSE(world.findByTag("Service"));
}

TEST(Destruction, TriggerMayDestroyTheObjectThatLeavesIt) {
    TestWorld world;
    SceneObject& bin = world.create("Bin");
    bin.add<BoxCollider>().setTrigger(true);
    int left = 0;
    bin.add<HookComponent>().atTriggerExit = [&](HookComponent&) { ++left; };
    // The plus signs turn the lambdas into function pointers of one type, which the list needs.
    // They are four ways for a ball to leave the trigger.
    for (auto end : {+[](SceneObject& ball) { ball.setActive(false); },
                     +[](SceneObject& ball) { ball.get<Collider>()->setEnabled(false); },
                     +[](SceneObject& ball) { ball.get<SphereCollider>()->setTrigger(true); },
                     +[](SceneObject& ball) { ball.destroyNow(); }}) {
        SceneObject& ball = world.create("Ball");
        ball.add<SphereCollider>().setRadius(0.1f);
        // Without gravity the ball stays in the bin, so it leaves only through the action under
        // test.
        ball.add<Body>().setUsesGravity(false);
        // Physics must first notice that the ball is inside, or there would be no exit to report.
        world.frames(3);
        Ref<SceneObject> seen = ball;
        end(ball);
        world.frames(2);
        EXPECT_FALSE(seen);
    }
    // The total of 4 means that `destroyNow` also reports an exit, and that destroying the ball
    // again in the callback does not report a second one.
    EXPECT_EQ(left, 4);
}

TEST(Destruction, ObjectsAddedDuringDestructionAreDestroyedToo) {
    TestWorld world;
    SceneObject &mother = world.create("Mother"), &child = world.create("Child", &mother);
    Ref<HookComponent> heir;
    Ref<SceneObject> late;
    // This runs inside `mother.destroyNow()` and adds a component and a child to the object that
    // is being destroyed. Both must be gone when that call returns, so they are checked before the
    // next frame.
    child.add<HookComponent>().atDestroy = [&](HookComponent&) {
        heir = mother.add<HookComponent>();
        late = world.create("Late", &mother);
    };
    mother.destroyNow();
    EXPECT_FALSE(heir);
    EXPECT_FALSE(late);
    world.frames(2);
    EXPECT_EQ(world.objectCount(), 0u);
    EXPECT_EQ(world.first<HookComponent>(true), nullptr);
}

TEST(Destruction, RoutinesEndWithTheirObject) {
    TestWorld world;
    SceneObject &room = world.create("Room"), &lamp = world.create("Lamp", &room);
    auto &component = room.add<HookComponent>(), &waiting = lamp.add<HookComponent>(),
         &other = world.create("Other").add<HookComponent>();
    RoutineHandle last; // a fade that starts in `onDestroy`
    other.atDestroy = [&](HookComponent& c) { last = c.start(c.Count(50)); };
    other.object().destroy();
    world.frames(2);
    // Starting a routine in an ending component may yield no handle or one that has stopped; the
    // test accepts both.
    EXPECT_FALSE(last && last->isRunning());

    // When deactivated objects end a routine and the one that it waits for, the waiting routine must not resume.
    waiting.start(waiting.After(component.start(component.Count(50))));
    world.frames(2);
    // The lamp is a child of the room, so this deactivates the owners of both routines in one
    // call.
    room.setActive(false);
    EXPECT_EQ(waiting.steps, 0);

    // A routine that another object runs continues while its own object is inactive.
    auto& runner = world.create("Runner").add<HookComponent>();
    room.setActive(true);
    RoutineHandle run = runner.start(component.Count(5));
    room.setActive(false);
    // Five steps need fewer than eight frames, so the routine has time to finish.
    world.frames(8);
    EXPECT_EQ(component.steps, 5);
    EXPECT_FALSE(run->isRunning());
}

// --- random actions

namespace {
// Creates, destroys, toggles and reparents random objects and starts routines, also inside their callbacks. Compares
// the world with a plain list of the expected state.
struct RandomScene {
    struct OrderChecker;
    // What the test expects of one object. `isOn` and `isEnabled` are the object's and the
    // component's own switches; `check` combines them with the state of the parent.
    struct ExpectedState {
        Ref<SceneObject> object;
        Ref<OrderChecker> checker;
        Ref<SceneObject> parent;
        bool isOn = true, isEnabled = true, isDestroyed = false;
    };
    TestWorld world;
    std::mt19937 dice;
    std::vector<ExpectedState> all;
    int depth = 0, open = 0;
    // Components that the world creates have no link to the scene and find it here, so there can
    // be one scene at a time.
    static inline RandomScene* current = nullptr;

    explicit RandomScene(unsigned seed) : dice(seed) { current = this; }
    // The members are destroyed after this body, so callbacks and routines that end with the world
    // find null and leave the scene alone.
    ~RandomScene() { current = nullptr; }
    int roll(int sides) { return int(dice() % unsigned(sides)); }
    // Forgets entries whose object is gone, which moves the others: a pointer from an earlier call
    // may then refer to another entry. Null means that no object is left.
    ExpectedState* any() {
        std::erase_if(all, [](ExpectedState& e) { return !e.object; });
        return all.empty() ? nullptr : &all[size_t(roll(int(all.size())))];
    }
    void create();
    void act();
    void act(ExpectedState& one);
    void check();
};
struct RandomScene::OrderChecker : Component {
    bool isMade = false, isOn = false, isStarted = false, isOver = false;
    struct Open { // a local variable of each routine, to count the running ones
        Open() { ++current->open; }
        // A local variable of a coroutine is destroyed when the coroutine finishes and when it is
        // cut off, so the count falls in both cases.
        ~Open() {
            if (current) --current->open;
        }
    };
    // The flags in the argument change before this body runs. A nested action that triggers
    // another callback of the same component therefore finds them up to date.
    void onCallback(bool isExpected, const char* what) {
        if (!current) return; // null when another test creates components of all classes
        EXPECT_TRUE(isExpected && !isOver) << what << " of " << object().name();
        if (current->roll(6) == 0) current->act();
    }
    // `std::exchange` sets the flag and returns its old value, so a second creation finds true and
    // fails.
    void onCreate() override { onCallback(!std::exchange(isMade, true), "creation"); }
    void onEnable() override { onCallback(isMade && !std::exchange(isOn, true) && isActive(), "switching on"); }
    void onStart() override { onCallback(isOn && !std::exchange(isStarted, true), "start"); }
    void onStep() override { onCallback(isStarted && isOn, "step"); }
    void onFrame() override { onCallback(isStarted && isOn && isActive(), "frame"); }
    void onAfterFrame() override { onCallback(isStarted && isOn, "end of the frame"); }
    void onDisable() override { onCallback(std::exchange(isOn, false), "switching off"); }
    void onDestroy() override {
        onCallback(!isOn, "end");
        // Set after the check above, which would fail otherwise. A later callback, or a second
        // end, then counts as an error.
        isOver = true;
    }
    Routine Wait(int kind, RoutineHandle other) {
        Open open;
        for (int i = 0; i < 3; ++i) {
            // Callers roll 0 to 4. Kind 4, and kind 3 without a running routine to wait for, wait
            // for the next frame.
            if (kind == 0) co_await seconds(0.02);
            else if (kind == 1) co_await physicsStep();
            else if (kind == 2) co_await frameEnd();
            else if (kind == 3 && other && other->isRunning()) co_await other;
            else co_await nextFrame();
            onCallback(object().isActive(), "a routine");
        }
    }
    RoutineHandle latest;
};
void RandomScene::create() {
    // The list can reach 61 entries, since 60 still pass this test.
    if (all.size() > 60) return;
    ExpectedState* above = roll(3) ? any() : nullptr;
    Ref<SceneObject> parent = above ? above->object : Ref<SceneObject>();
    SceneObject& object = world.create("object " + std::to_string(dice() % 1000), parent);
    // The entry comes before the component, because the component's first callbacks may already
    // act on this object.
    all.push_back({object, {}, parent});
    Ref<SceneObject> made = object;
    Component& checker = object.add(classOf<OrderChecker>());
    // Those callbacks may also have changed the list or destroyed the object, so its entry is
    // searched for. Testing `made` keeps a destroyed object from matching other empty entries.
    for (ExpectedState& expected : all)
        if (made && expected.object == made) expected.checker = static_cast<OrderChecker&>(checker);
}
void RandomScene::act() {
    // Depths 0 to 3 pass, so up to four actions can be nested.
    if (depth > 3) return; // callbacks trigger further actions
    ++depth;
    if (roll(3) == 0) create();
    else if (ExpectedState* one = any()) act(*one);
    --depth;
}
void RandomScene::act(ExpectedState& expected) {
    // Callbacks that run below may change the list and make `expected` invalid. So the references
    // are copied, and the expected state is changed before the object is.
    Ref<SceneObject> object = expected.object;
    Ref<OrderChecker> checker = expected.checker;
    switch (roll(9)) {
    // The object lives on until the end of the frame, but `check` runs after the frame and must
    // find it gone.
    case 0: expected.isDestroyed = true; return object->destroy();
    case 1:
        expected.isDestroyed = true;
        object->destroyNow();
        return;
    case 2:
    case 3: expected.isOn = !expected.isOn; return object->setActive(expected.isOn);
    case 4:
        // The checker is still unknown while `create` is adding it.
        if (!checker) return;
        expected.isEnabled = !expected.isEnabled;
        return checker->setEnabled(expected.isEnabled);
    case 5:
    case 6: {
        ExpectedState* other = roll(4) ? any() : nullptr;
        SceneObject* parent = other ? other->object.get() : nullptr;
        // Such a parent would close a circle, so the call must throw and the expected parent stays
        // as it was.
        if (parent && parent->isBelow(*object)) {
            EXPECT_THROW(object->setParent(parent), Error);
            return;
        }
        // `any` may have moved the entries since `expected` was passed in, so the entry is looked
        // up again.
        for (ExpectedState& e : all)
            if (e.object == object) e.parent = parent;
        return object->setParent(parent);
    }
    default:
        if (!checker || !object->isActive()) return;
        ExpectedState* other = any();
        RoutineHandle awaited = other && other->checker ? other->checker->latest : nullptr;
        RoutineHandle run = checker->start(checker->Wait(roll(5), awaited));
        if (checker) checker->latest = run;
    }
}
void RandomScene::check() {
    size_t living = 0;
    for (ExpectedState& expected : all) {
        EXPECT_FALSE(expected.object && expected.isDestroyed);
        if (!expected.object) continue;
        ++living;
        SceneObject& object = *expected.object;
        EXPECT_EQ(object.parent(), expected.parent.get());
        // The parent has an entry of its own, so comparing with its state covers the whole chain
        // above the object.
        EXPECT_EQ(object.isActive(), expected.isOn && (!object.parent() || object.parent()->isActive()));
        EXPECT_TRUE(isFinite(object.position()));
        EXPECT_TRUE(!expected.checker || expected.checker->isOn == (expected.isEnabled && object.isActive()));
    }
    EXPECT_EQ(world.objectCount(), living);
}
}
DESCRIBE(RandomScene::OrderChecker, Component) {}

TEST(Destruction, RandomActionsKeepCallbacksInOrder) {
    auto begun = std::chrono::steady_clock::now();
    // The number of seeds depends on the speed of the machine, but each seed gives the same
    // sequence of dice, and the trace names the one that failed.
    for (unsigned seed = 1; std::chrono::steady_clock::now() - begun < std::chrono::seconds(1); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        int open = 0;
        {
            RandomScene scene(seed);
            for (int frame = 0; frame < 60 && !testing::Test::HasFailure(); ++frame) {
                for (int i = scene.roll(4); i > 0; --i) scene.act();
                static constexpr float lengths[] = {0, 0.001f, 0.05f, 5};
                scene.world.frame(lengths[scene.roll(4)]);
                scene.check();
            }
            // This is above the limit in `act`, so callbacks cannot change the list while the loop
            // runs through it.
            scene.depth = 100; // no further actions
            for (RandomScene::ExpectedState& expected : scene.all)
                if (expected.object) expected.object->destroyNow();
            scene.world.frames(2);
            open = scene.open;
        }
        // A routine that was dropped without destroying its local variables would leave the count
        // above 0.
        EXPECT_EQ(open, 0);
        if (testing::Test::HasFailure()) return;
    }
}
