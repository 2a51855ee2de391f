/*
 * Builds templates ahead of use in a test world and checks that other code can't tell. `observe`
 * collects callbacks, paths, tags, scenes and search results in `Guest::lines`, and the logs for
 * different numbers of prebuilding frames are compared. The other tests cover discarded
 * prebuilding, its duration at low frame rates, and templates that fail. The log is static and
 * outlives each world, so it must be empty before a run.
 */
#include "engine/scene/prebuild.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct Guest : Component { // logs its callbacks
    static inline std::vector<std::string> lines;
    std::string id;
    Ref<SceneObject> host;
    void onCreate() override { lines.push_back(id + " comes, host: " + (host ? host->name() : "none")); }
    void onStart() override { lines.push_back(id + " starts"); }
    void onFrame() override { lines.push_back(id + " plays"); }
    void onDestroy() override { lines.push_back(id + " goes"); }
};

// Not valid JSON until `putParty` replaces GUESTS by seats that each end in a comma. In the second
// table bob changes gus from the base template, cem is added, and dan changes hal on the Chair.
// Several objects share the name Table, so lookups by name depend on the order of the objects.
const char* party = R"({"name": "Party", "children": [
    {"name": "Table", "tag": "Place", "components": [{"type": "Guest", "id": "ann"}]},
    {"template": "party/table", "name": "Table", "components": [{"type": "Guest", "id": "bob", "host": {"ref": "../Table"}}, {"type": "Guest", "id": "cem"}],
     "children": [{"at": "Chair", "components": [{"type": "Guest", "id": "dan"}]}, {"name": "Table", "components": [{"type": "Guest", "id": "eve"}]}]},
    GUESTS {"name": "Door", "active": false, "components": [{"type": "Guest", "id": "fay"}]}
]})";

void putParty() {
    std::string guests; // more than are created in one frame
    for (int i = 0; i < 20; ++i)
        guests +=
            R"({"name": "Seat", "components": [{"type": "Guest", "id": "guest )" + std::to_string(i) + R"("}]}, )";
    content().put("party/table",
                  Template::parse(R"({"name": "Desk", "tag": "Place", "components": [{"type": "Guest", "id": "gus"}],
        "children": [{"name": "Chair", "components": [{"type": "Guest", "id": "hal"}]}]})",
                                  "party/table"));
    content().put("party/party", Template::parse(replaceAll(party, "GUESTS", guests), "party/party"));
}

// Prebuilds the party for some frames, instantiates it, and returns everything that other code can observe.
std::vector<std::string> observe(int frames) {
    TestWorld world;
    putParty();
    Guest::lines.clear();
    if (frames) prebuild(world, {"party/party"});
    world.frames(frames);
    EXPECT_EQ(world.all<Guest>(true).size() + world.roots().size() + Guest::lines.size(), 0u)
        << "prebuilt objects must stay hidden";
    // Logs its creation with an empty id, because `add` runs onCreate before the id is set.
    world.create("Table").add<Guest>().id = "ida";
    // Changed after prebuilding, so that a root still carrying the earlier scene name would show
    // up in the log.
    world.activeScene = "tonight";
    SceneObject& made = content().load<Template>("party/party")->instantiate(world);
    world.frames(1);
    auto& lines = Guest::lines;
    for (Guest* guest : world.all<Guest>(true)) lines.push_back(guest->id + " is in " + guest->object().path());
    for (SceneObject* place : world.allByTag("Place")) lines.push_back("a place: " + place->path());
    for (SceneObject* root : world.roots()) lines.push_back(root->sceneName + ": " + root->name());
    // Ends because `find` skips inactive objects; each pass hides the table it found and those
    // inside it.
    while (SceneObject* table = world.find("Table")) {
        lines.push_back("found: " + table->path());
        table->setActive(false);
    }
    made.destroyNow();
    world.frames(1);
    EXPECT_EQ(world.objectCount(), 1u);
    return std::exchange(lines, {});
}
}
DESCRIBE(Guest, Component) { FIELDS(id, host); }

TEST(Prebuild, PrebuiltObjectsBehaveLikeNewOnes) {
    auto atOnce = observe(0);
    // Two empty logs would be equal too, so the comparison needs a log with content.
    EXPECT_GT(atOnce.size(), 30u);
    EXPECT_EQ(observe(1), atOnce); // after one frame, only some objects are prebuilt
    EXPECT_EQ(observe(9), atOnce);
}

TEST(Prebuild, UnusedPrebuiltObjectsAreRemoved) {
    Guest::lines.clear();
    for (int frames : {0, 1, 9}) {
        TestWorld world;
        putParty();
        prebuild(world, {"party/party", "party/table"});
        world.frames(frames);
        prebuild(world, {"party/table"}); // discards the party, as when the player goes to another room
        world.frames(1);
        // Just the Desk and its Chair may exist by now.
        EXPECT_LE(world.objectCount(), 2u);
    } // destroys the world
    // Read after the worlds are gone, so that it also covers onDestroy.
    EXPECT_TRUE(Guest::lines.empty());
}

// The view stays dark until the next room is built.
TEST(Prebuild, SlowMachinesNeedLittleMoreTime) {
    std::string crowd;
    for (int i = 0; i < 600; ++i) crowd += R"({"name": "Guest"},)";
    crowd.pop_back();
    std::vector<double> times;
    for (int rate : {72, 18}) {
        TestWorld world;
        world.part<Playing>().isLive = true;
        content().put("party/crowd", Template::parse(R"({"children": [)" + crowd + "]}", "party/crowd"));
        prebuild(world, {"party/crowd"});
        world.runUntil([&] { return isReadyToEnter(world); }, 5, 1 / float(rate));
        times.push_back(world.clock.unscaledTime);
    }
    // At 72 frames per second this is more than 7 frames, so the work is spread. A fixed amount of
    // work per frame would take four times as long at 18 frames per second, but less than twice is
    // allowed.
    EXPECT_GT(times[0], 0.1);
    EXPECT_LT(times[1], 2 * times[0]);
}

TEST(Prebuild, TemplatesThatCannotBePrebuiltAreInstantiatedOnDemand) {
    TestWorld world;
    content().put("party/late",
                  Template::parse(R"({"components": [{"type": "Guest", "host": "/Host"}]})", "party/late"));
    content().put("party/wrong",
                  Template::parse(R"({"children": [{}, {"components": [{"type": "Ghost"}]}]})", "party/wrong"));
    // The first has a valid child before the one that fails, party/gone has no content, and the
    // host of the last doesn't exist yet.
    prebuild(world, {"party/wrong", "party/gone", "party/late"});
    world.frames(4);
    SceneObject& host = world.create("Host"); // created after `prebuild`
    EXPECT_EQ(content().load<Template>("party/late")->instantiate(world).get<Guest>()->host, &host);
    EXPECT_THROW(content().load<Template>("party/wrong")->instantiate(world), Error);
    world.frames(1);
    // The host and the late object; nothing is left of half-made copies of the wrong template.
    EXPECT_EQ(world.objectCount(), 2u);
    // Failed prebuilding stays out of the log; the error appears when the template is
    // instantiated.
    EXPECT_TRUE(world.lines.empty());
}
