/*
 * Runs scene objects, components, templates and routines frame by frame in a `TestWorld` and
 * checks what happens at once and what waits for a frame. `Diary` writes its callbacks into a
 * static log, which `takeLines` returns and empties; the log outlives each world, so tests that
 * compare all of it empty it first. `Bell` shows through `rung` how far its routines got, and
 * through `lampOn` whether their local variables still exist.
 */
#include "engine/content/content.h"
#include "tests/support/allocations.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// Puts an event inside a record inside a vector, so that copying has to redirect targets at this
// depth too.
struct Reminder {
    Event<float> onDue;
};
struct Diary : Component { // logs its callbacks
    static inline std::vector<std::string> lines;
    std::string id = "a";
    float warmth = 0;
    Ref<SceneObject> friendly;
    Ref<Diary> partner;
    std::vector<Ref<Diary>> group;
    std::map<std::string, Ref<Diary>> byName;
    std::map<int, std::string> pages;
    std::vector<Reminder> reminders;
    Event<float> onWarm;
    void note(std::string what) { lines.push_back(id + " " + what); }
    void SetWarmth(float value) { warmth = value; }
    void onCreate() override { note("created"); }
    void onEnable() override { note("enabled"); }
    void onStart() override { note("started"); }
    void onFrame() override { note("frame"); }
    void onAfterFrame() override { note("after"); }
    void onDisable() override { note("disabled"); }
    void onDestroy() override { note("destroyed"); }
};
struct Faulty : Component {
    int frames = 0;
    void onFrame() override {
        ++frames;
        throw Error("out of bandages");
    }
};
std::vector<std::string> takeLines() { return std::exchange(Diary::lines, {}); }
using Lines = std::vector<std::string>;
}
DESCRIBE(Reminder, Record) { EVENTS(onDue); }
// Templates can set just the listed fields: `colour` isn't among them and gives an error.
// SetWarmth is listed so that an event in JSON can call it by name.
DESCRIBE(Diary, Component) {
    FIELDS(id, warmth, friendly, partner, group, byName, pages, reminders, onWarm);
    METHODS(SetWarmth);
}
DESCRIBE(Faulty, Component) {}

TEST(World, CallbacksRunInOrder) {
    TestWorld world;
    takeLines();
    SceneObject& room = world.create("Room");
    room.add<Diary>();
    // `add` runs onCreate and onEnable itself, while onStart waits for the first frame.
    EXPECT_EQ(takeLines(), (Lines{"a created", "a enabled"}));
    world.frames(1);
    EXPECT_EQ(takeLines(), (Lines{"a started", "a frame", "a after"}));
    room.setActive(false);
    world.frames(1);
    room.setActive(true);
    world.frames(1);
    // The frame spent inactive logs nothing, and onStart doesn't run a second time.
    EXPECT_EQ(takeLines(), (Lines{"a disabled", "a enabled", "a frame", "a after"}));
    Ref<SceneObject> ref = room;
    // Only marks the room: it takes part in one more frame and ends after it, so the reference
    // holds until then.
    room.destroy();
    EXPECT_TRUE(ref && ref->isBeingDestroyed());
    world.frames(1);
    EXPECT_FALSE(ref);
    EXPECT_EQ(takeLines(), (Lines{"a frame", "a after", "a disabled", "a destroyed"}));
    EXPECT_THROW(ref->name(), Error);
}

TEST(World, RanksOrderComponentsWithinAPhase) {
    TestWorld world;
    world.setRanks({{"Diary", 5}, {"Faulty", -5}});
    takeLines();
    world.create("First").add<Diary>().id = "first";
    world.create("Second").add<Diary>().id = "second";
    Faulty& faulty = world.create("Third").add<Faulty>();
    world.frames(2);
    EXPECT_EQ(faulty.frames, 2); // an exception is logged with its trace, and the frame continues
    EXPECT_EQ(world.logged("out of bandages"), 2u);
    EXPECT_FALSE(world.lines.at(0).trace.empty());
    // One line for each of the two frames: the exceptions of `Faulty` cost this diary no frame.
    EXPECT_EQ(std::count(Diary::lines.begin(), Diary::lines.end(), "second frame"), 2);
}

TEST(World, DestroyNowClearsReferencesAndFreesMemoryLater) {
    TestWorld world;
    SceneObject& parent = world.create("Patient");
    SceneObject& child = world.create("Arm", &parent);
    Diary& diary = child.add<Diary>();
    Ref<Diary> ref = diary;
    takeLines();
    // Takes the arm and its diary along. `Ref` and searches lose them at once, but plain C++
    // references such as `diary` stay usable until the next frame ends and must not be used
    // afterwards.
    parent.destroyNow();
    EXPECT_FALSE(ref);
    EXPECT_EQ(diary.id, "a"); // the memory is there until the frame ends
    EXPECT_EQ(world.find("Arm"), nullptr);
    EXPECT_EQ(world.first<Diary>(), nullptr);
    world.frames(1);
    EXPECT_EQ(world.objectCount(), 0u);
}

TEST(World, FindMatchesPathsFromAnyLevel) {
    TestWorld world;
    SceneObject& boot = world.create("Boot");
    SceneObject& ui = world.create("UIRoot", &boot);
    SceneObject& offset = world.create("RootOffset", &ui);
    // A path without a leading slash may begin at any level; with one it must begin at a root.
    for (const char* path : {"Boot/UIRoot/RootOffset", "UIRoot/RootOffset", "RootOffset", "/Boot/UIRoot/RootOffset"})
        EXPECT_EQ(world.find(path), &offset) << path;
    for (const char* path : {"/UIRoot", "Boot/RootOffset", "UIRoot/Missing", ""})
        EXPECT_EQ(world.find(path), nullptr) << path;
    boot.setActive(false);
    EXPECT_EQ(world.find("RootOffset"), nullptr);
}

TEST(World, TransformsFollowTheirParents) {
    TestWorld world;
    SceneObject& hand = world.create("Hand");
    hand.setPosition({1, 2, 3});
    hand.setEulerAngles({0, 90, 0});
    hand.setLocalScale(Vector3(2));
    SceneObject& tool = world.create("Tool");
    tool.setPosition({1, 2, 5});
    // To keep its world scale of 1 under a hand scaled by 2, the tool gets a local scale of 0.5.
    tool.setParent(&hand); // the tool keeps its world position
    EXPECT_LT(distance(tool.position(), {1, 2, 5}), 1e-5f);
    EXPECT_LT(distance(tool.worldScale(), Vector3(1)), 1e-5f);
    // The distance isn't multiplied by the hand's scale: the hand goes from x = 1 to 2, and the
    // tool moves by 1 as well. A point passed to `toWorld` is scaled: 2 + 2 * 1 gives x = 4.
    hand.move({0, 0, 1}); // forward is +x now
    EXPECT_LT(distance(tool.position(), {2, 2, 5}), 1e-5f);
    EXPECT_LT(distance(hand.toWorld({0, 0, 1}), {4, 2, 3}), 1e-5f);
    EXPECT_THROW(tool.setPosition({NAN, 0, 0}), Error);
    EXPECT_LT(distance(tool.position(), {2, 2, 5}), 1e-5f);
    EXPECT_THROW(hand.setParent(&tool), Error);
}

TEST(World, ObjectsTurnAboutTheirOwnAxesThoseOfTheWorldAndPoints) {
    TestWorld world;
    SceneObject& tool = world.create("Tool");
    // Also resets the pose after each check, so the turns below start from the same pose, and the
    // first call serves to set it up.
    auto expectAxes = [&](const Vector3& ahead, const Vector3& above) {
        EXPECT_LT(distance(tool.forward(), ahead), 1e-5f);
        EXPECT_LT(distance(tool.up(), above), 1e-5f);
        tool.setPose({1, 0, 0}, euler(0, 90, 0)); // looks along x again
    };
    expectAxes(forward, up);
    // The tool's own z axis points along the world's x here, so its up axis turns from y to z.
    // With `true` the turn is about the world's z, and the forward axis goes from x to y.
    tool.turn({0, 0, 90});
    expectAxes(right, forward);
    tool.turn({0, 0, 90}, true);
    expectAxes(up, -right);
    tool.turnAround(Vector3(0), forward, 90);
    EXPECT_LT(distance(tool.position(), up), 1e-5f);
    expectAxes(up, -right);
    world.create("Cap", &tool).destroy();
    world.create("Knob", &tool);
    EXPECT_EQ(tool.childCount(), 1);
}

TEST(World, ObjectsCanBePlacedOnFlatParents) {
    TestWorld world;
    SceneObject& wall = world.create("Wall");
    wall.setPose({1, 2, 3}, euler(0, 90, 0));
    SceneObject& paper = world.create("Paper", &wall);
    paper.setLocalPose({0.5f, 0, 0}, euler(0, 0, 30));
    // A z scale of 0 can't be inverted, so converting a world position to a local one must not
    // divide by it. The point (0.3, 0.1, 0) has to come back without NAN.
    paper.setLocalScale({2, 2, 0});
    Vector3 onPaper = paper.toWorld({0.3f, 0.1f, 0});
    SceneObject& pin = world.create("Pin", &paper);
    pin.setPosition(onPaper);
    EXPECT_LT(distance(pin.position(), onPaper), 1e-5f);
    SceneObject& note = world.create("Note");
    note.setPose(onPaper, euler(0, 45, 0));
    note.setParent(&paper);
    EXPECT_LT(distance(note.position(), onPaper), 1e-5f);
    EXPECT_LT(distance(note.localPosition(), {0.3f, 0.1f, 0}), 1e-5f);

    paper.setLocalScale(Vector3(1e-6f));
    // Divided by the paper's scale of 1e-6 the position would be about 1e41, beyond the largest
    // float of about 3.4e38. The new rotation must not be applied either.
    EXPECT_THROW(note.setPose({1e35f, 0, 0}, noRotation), Error);
    EXPECT_LT(angle(note.rotation(), euler(0, 45, 0)), 0.1f); // nothing has changed
}

TEST(World, EulerAnglesReadBackExactly) {
    for (float x : {-80.0f, 0.0f, 35.0f, 89.0f})
        for (float y : {0.0f, 90.0f, 200.0f, 359.0f})
            for (float z : {0.0f, 45.0f, 180.0f, 300.0f}) {
                Vector3 read = eulerAngles(euler(x, y, z));
                // Angles are compared around the circle: a pitch of -80 reads back as about 280,
                // and `deltaAngle` takes both as the same.
                EXPECT_LT(std::abs(deltaAngle(read.x, x)) + std::abs(deltaAngle(read.y, y)) +
                              std::abs(deltaAngle(read.z, z)),
                          0.02f)
                    << x << " " << y << " " << z;
                EXPECT_TRUE(read.x >= 0 && read.x < 360 && read.y >= 0 && read.z < 360);
            }
    EXPECT_LT(distance(euler(0, 90, 0) * forward, right), 1e-5f);
    EXPECT_LT((euler(30, 0, 0) * forward).y, 0); // a positive pitch looks down
}

static const char* trayJson = R"({
    "name": "Tray", "position": [0, 1, 0],
    "components": [{"type": "Diary", "id": "tray", "friendly": {"ref": "Cup"}, "partner": "Cup", "group": ["Cup", "."],
                    "onWarm": [{"target": "Cup", "call": "SetWarmth"}, {"target": "Cup", "call": "SetActive", "value": false}],
                    "reminders": [{"onDue": [{"target": "Cup", "call": "SetWarmth"}]}]}],
    "children": [{"name": "Cup", "tag": "Ear", "components": [{"type": "Diary", "id": "cup", "warmth": 0.5}]}]
})";

TEST(Template, FillsFieldsBeforeOnCreateAndPointsReferencesIntoTheCopy) {
    TestWorld world;
    takeLines();
    auto tray = Template::parse(trayJson, "props/tray");
    Pose pose{{3, 0, 0}, noRotation};
    SceneObject& first = tray->instantiate(world, nullptr, &pose);
    // The ids show that the fields were filled first; otherwise the lines would begin with the
    // default "a".
    EXPECT_EQ(takeLines(), (Lines{"tray created", "tray enabled", "cup created", "cup enabled"}));
    EXPECT_EQ(first.name(), "Tray(Clone)");
    EXPECT_EQ(first.position(), (Vector3{3, 0, 0}));
    first.get<Diary>()->warmth = 7;
    first.get<Diary>()->byName = {{"cup", first.child("Cup")->get<Diary>()}, {"nobody", nullptr}};
    first.get<Diary>()->reminders.at(0).onDue.add(*first.get<Diary>(), &Diary::SetWarmth);
    // Has to take over the changes made since the first tray was created, yet point its references
    // to its own cup.
    SceneObject& second = Template::of(first)->instantiate(world); // a copy of the existing object
    for (SceneObject* made : {&first, &second}) {
        Diary& diary = *made->get<Diary>();
        SceneObject* cup = made->child("Cup");
        EXPECT_EQ(diary.friendly, cup);
        EXPECT_EQ(diary.partner, cup->get<Diary>());
        EXPECT_EQ(diary.group, (std::vector<Ref<Diary>>{cup->get<Diary>(), diary}));
        EXPECT_EQ(diary.byName, (std::map<std::string, Ref<Diary>>{{"cup", cup->get<Diary>()}, {"nobody", nullptr}}));
        diary.onWarm.raise(36.5f);
        EXPECT_EQ(cup->get<Diary>()->warmth, 36.5f);
        EXPECT_FALSE(cup->isActive());
    }
    // The cup gets the call though it is inactive. The listener that was added in code isn't
    // copied: otherwise one of the trays would now have a warmth of 20 instead of 7.
    second.get<Diary>()->reminders.at(0).onDue.raise(20);
    EXPECT_EQ(second.child("Cup")->get<Diary>()->warmth, 20);
    EXPECT_EQ(first.child("Cup")->get<Diary>()->warmth, 36.5f);
    EXPECT_EQ(first.get<Diary>()->warmth, 7);
    EXPECT_EQ(second.get<Diary>()->warmth, 7);
    EXPECT_EQ(second.name(), "Tray(Clone)(Clone)");
}

TEST(Template, CopiesOmitPartsThatAreBeingDestroyed) {
    TestWorld world;
    SceneObject &crate = world.create("Crate"), &bottle = world.create("Bottle", &crate);
    world.create("Cork", &bottle);
    bottle.add<Diary>();
    crate.destroy(); // a broken crate may leave copies of its content
    // Bottle and cork go with the crate, but were not destroyed by themselves, so the copy is
    // complete.
    SceneObject& whole = Template::of(bottle)->instantiate(world);
    EXPECT_EQ(whole.childCount(), 1);
    whole.child("Cork")->destroy();
    SceneObject::destroy(*whole.get<Diary>());
    // Cork and diary still exist until the frame ends, but the copy has to leave them out.
    SceneObject& rest = Template::of(whole)->instantiate(world);
    EXPECT_EQ(rest.childCount(), 0);
    EXPECT_FALSE(rest.get<Diary>());
}

// The first component of each type changes the base template's component. Further ones are added, such as capsules.
TEST(Template, DerivedTemplateCanAddComponentsOfTheSameType) {
    TestWorld world;
    content().put("props/limb", Template::parse(R"({"components": [{"type": "Diary", "warmth": 1}]})", "dish"));
    auto& made =
        Template::parse(
            R"({"template": "props/limb", "components": [{"type": "Diary", "warmth": 2, "enabled": false}, {"type": "Diary", "warmth": 3}]})",
            "tray")
            ->instantiate(world);
    auto diaries = made.all<Diary>();
    ASSERT_EQ(diaries.size(), 2u);
    EXPECT_EQ(diaries[0]->warmth, 2);
    EXPECT_EQ(diaries[1]->warmth, 3);
    EXPECT_FALSE(diaries[0]->isEnabled());
    EXPECT_TRUE(diaries[1]->isEnabled());
}

TEST(Template, ErrorsNameTheFileAndTheLocationInIt) {
    TestWorld world;
    struct {
        const char *json, *says;
    } cases[] = {
        {R"({"components": [{"type": "Diary", "warmth": "hot"}]})", "tray, components/0/warmth: wants a number"},
        {R"({"children": [{"template": "props/dish"}]})", "props/dish, components/0/warmth: wants a number"},
        {R"({"components": [{"type": "Diary", "pages": {"one": "Hello"}}]})",
         "tray, components/0/pages/one: this name must be a whole number"},
        {R"({"components": [{"type": "Diary", "colour": 1}]})", "components/0/colour: Diary has no such field"},
        {R"({"components": [{"type": "Dairy"}]})", "there is no component Dairy"},
        {R"({"components": [{"type": "Diary", "friendly": "Cup"}]})", "there is no object Cup"},
        {R"({"positon": [0, 0, 0]})", "an object has no positon, but position"},
        {R"({"name": "Odd", "children": [{"template": "props/gone"}]})",
         "tray, children/0/template: there is no content at props/gone"},
    };
    // Parsed outside the `try`: the wrong warmth is found only when the template is instantiated,
    // and is then reported with this file's name even if another template uses it.
    content().put(
        "props/dish",
        Template::parse(R"({"name": "Dish", "components": [{"type": "Diary", "warmth": "hot"}]})", "props/dish"));
    for (auto& c : cases) {
        try {
            Template::parse(c.json, "tray")->instantiate(world);
            ADD_FAILURE() << c.json;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << error.what();
        }
        EXPECT_EQ(world.objectCount(), 0u + world.roots().size());
    }
    // A missing object at an absolute path is only logged, unlike the missing relative path Cup
    // above, which throws.
    Template::parse(R"({"components": [{"type": "Diary", "friendly": "/Boot/UIRoot"}]})", "tray")
        ->instantiate(world)
        .destroyNow();
    EXPECT_EQ(world.logged("tray, components/0/friendly: there is no object /Boot/UIRoot"), 1u);
    EXPECT_THROW(Template::parse("{\n\"name\": }", "tray"), Error);
    // Nesting this deep must end in an error rather than in an exhausted call stack.
    EXPECT_THROW(Template::parse(std::string(5000, '['), "deep"), Error);
    world.frames(1);
    EXPECT_EQ(world.objectCount(), 0u);
}

namespace {
struct Bell : Component {
    std::string rung;
    bool lampOn = false;
    // Lives in the routine's frame, so `lampOn` turns false however the routine ends: by an error,
    // or because its object is deactivated.
    struct Lamp {
        explicit Lamp(bool& on) : on(on) { on = true; }
        ~Lamp() { on = false; }
        bool& on;
    };
    // Waits after the last ding too: `Ring(2)` rings at 0 and 0.1 seconds and ends at 0.2.
    Routine Ring(int times) {
        for (int i = 0; i < times; ++i) {
            rung += "ding ";
            co_await seconds(0.1);
        }
    }
    Routine Alarm() {
        Lamp lamp(lampOn);
        co_await Ring(2);
        rung += "dong ";
        co_await until([this] { return rung.ends_with("stop "); });
        auto answer = co_await inPool([] { return 42; });
        rung += std::to_string(answer);
        throw Error("the clapper fell off");
    }
    Routine Visit() { co_await Alarm(); }
};
}
DESCRIBE(Bell, Component) {}

TEST(Routine, WaitsForTimeOtherRoutinesAndThreads) {
    TestWorld world;
    Bell& bell = world.create("Bell").add<Bell>();
    RoutineHandle alarm = bell.start(bell.Alarm());
    EXPECT_EQ(bell.rung, "ding "); // runs immediately until its first wait
    world.run(0.12);
    EXPECT_EQ(bell.rung, "ding ding ");
    world.run(0.12);
    EXPECT_EQ(bell.rung, "ding ding dong ");
    bell.rung += "stop ";
    // The pool's thread works in real time, not in the world's, so the test sleeps between frames.
    // The limit of 2000 keeps a lost answer from hanging it.
    for (int i = 0; i < 2000 && alarm->isRunning(); ++i) {
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(bell.rung, "ding ding dong stop 42");
    EXPECT_EQ(world.logged("the clapper fell off"), 1u);
    EXPECT_FALSE(bell.lampOn);
}

TEST(Routine, ErrorIsLoggedAfterTheWaitingRoutineWasStopped) {
    TestWorld world;
    Bell& bell = world.create("Bell").add<Bell>();
    RoutineHandle visitor = bell.start(bell.Visit());
    // Stops the waiting `Visit` alone. `Alarm` goes on, and its error must be logged though no
    // routine waits for it any more.
    visitor->stop();
    world.run(0.3);
    bell.rung = "stop ";
    for (int i = 0; i < 2000 && bell.lampOn; ++i) {
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(world.logged("the clapper fell off"), 1u);
}

TEST(Routine, EndsWithItsObjectAndRunsDestructors) {
    TestWorld world;
    Bell& bell = world.create("Bell").add<Bell>();
    bell.start(bell.Alarm());
    bell.setEnabled(false); // doesn't end the routine
    world.run(0.12);
    EXPECT_EQ(bell.rung, "ding ding ");
    EXPECT_TRUE(bell.lampOn);
    // Deactivating the object, unlike disabling the component, ends the routine at once and
    // destroys its lamp. A routine still alive would add "dong" in the following second.
    bell.object().setActive(false);
    EXPECT_FALSE(bell.lampOn);
    world.run(1);
    EXPECT_EQ(bell.rung, "ding ding ");
}

TEST(World, IdleFramesAllocateNothing) {
    TestWorld world;
    for (int i = 0; i < 100; ++i) world.create("Ward").add<Diary>().onWarm.add([](float) {});
    world.frames(3);
    for (SceneObject* ward : std::vector<SceneObject*>(world.roots()))
        SceneObject::destroyNow(*ward->get<Diary>()); // the diaries allocate memory for their logs
    Bell& bell = world.create("Bell").add<Bell>();
    bell.callEvery(0, 0.01f, [] {});
    // Lets first-time work finish before counting, such as freeing the diaries.
    world.frames(3);
    size_t before = allocations();
    world.frames(50);
    EXPECT_EQ(allocations(), before);
}

// With `{"ref": "."}` below, a nest is its own content, so each copy would create the next one
// from onCreate without end. The engine has to stop this and log it once.
struct Nest : Component {
    Keep<Template> content;
    void onCreate() override { content->instantiate(world()); }
};
DESCRIBE(Nest, Component) { FIELDS(content); }

TEST(Template, ObjectsThatCreateThemselvesAreReported) {
    TestWorld world;
    auto nest = Template::parse(R"({"components": [{"type": "Nest", "content": {"ref": "."}}]})", "nest");
    nest->instantiate(world);
    EXPECT_EQ(world.logged("creates itself again and again"), 1u);
    world.frames(2);
}
