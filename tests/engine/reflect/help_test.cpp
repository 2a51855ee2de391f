/*
 * Checks the help text that `describe` builds from the class descriptions, the rule that a
 * described base class comes first, and the JSON reader's errors, large numbers and nesting limit.
 * The help tests search for exact pieces of text, spaces and line ends included, so a change of
 * the layout breaks them. The JSON tests pass text through `parseJson` and, where a record is
 * wanted, hand the result to `readFields`, which fills the described fields; failures arrive as an
 * `Error`.
 */
#include "engine/reflect/help.h"
#include "engine/reflect/json.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

#include <regex>

using namespace engine;

// The help shows comments, types, default values, event arguments, and which operations can be replaced.
TEST(Help, DescribesClassesForScriptAuthors) {
    TestWorld world;
    std::string zone = describe("Hestan.SnapZone");
    // The pieces are looked up one by one, so members can be added or reordered without breaking
    // the test.
    for (
        const char* line : {
            "Hestan.SnapZone, a kind of engine.Component (game/grab/snap_zone.cpp)\nA socket that holds one item: a stand, a place on a tool, a finger.\n",
            "  HeldItem: Hestan.Grabbable\n",
            "  MaxDropTime: number = 0.1 ",
            "seconds in which a dropped item can still snap\n",
            "  OnSnapEvent(Hestan.Grabbable)\n",
            "  :GrabGrabbable(grab: Hestan.Grabbable, sendevent: flag",
        })
        EXPECT_NE(zone.find(line), std::string::npos) << line << "\nis missing in\n" << zone;
    std::string body = describe("engine.Body"); // most of its fields are properties
    for (const char* line :
         {"  mass: number = 1 ", "  usesGravity: flag = true\n", "  angularDamping: number = 0.05\n"})
        EXPECT_NE(body.find(line), std::string::npos) << line << "\nis missing in\n" << body;
    EXPECT_NE(describe("engine.Surroundings").find("  sky: colour = [0.76,0.79,0.82,1.0] "), std::string::npos);
    std::string launch = describe("GameLaunch");
    EXPECT_NE(launch.find("  :StartGame() *\n"), std::string::npos) << launch;
    // The text stops before the default value; the check below adds it as 0, together with the two
    // results.
    std::string ray =
        "  .RayCastUtil(origin: vector, direction: vector, maxDistance: number, layerMask: whole number, queryTriggerInteraction: engine.Triggers = ";
    EXPECT_NE(describe("GameUtility").find(ray + "0) -> flag, hitInfo *"), std::string::npos)
        << describe("GameUtility");
    std::string data = describe("DataManager"), object = describe("engine.SceneObject");
    for (const char* line : {"GetMainPlayerInfoAsync(d: function(dao.MainPlayer)) -> ",
                             "SaveMainPlayerInfoAsync(playerInfo: dao.MainPlayer or nil)",
                             "GetSignEventDataAsync(action: function(list of dao.SignEvent))"})
        EXPECT_NE(data.find(line), std::string::npos) << line << "\nis missing in\n" << data;
    // The patterns accept one or more spaces before the remark, so they do not depend on the
    // column width. They also show that the two forms of Destroy keep separate remarks.
    for (const char* pattern :
         {R"(:Destroy\(\) +at the end of the frame\n)", R"(:Destroy\(seconds: number\) +of game time\n)"})
        EXPECT_TRUE(std::regex_search(object, std::regex(pattern))) << pattern << "\nis missing in\n" << object;
    EXPECT_NE(describe("Hestan.GrabType").find(" = "), std::string::npos);
    // Asking for one value of an enumeration gives the description of the whole enumeration.
    EXPECT_EQ(describe("Hestan.GrabType.Snap"), describe("Hestan.GrabType"));
    EXPECT_NE(describe("").find("\ngame/grab\n"), std::string::npos);
    // A function that belongs to no class of its own is listed under engine.Functions, and the
    // text starts with the function that was asked for.
    EXPECT_TRUE(describe("engine.Instantiate").starts_with("engine.Functions\n  .Instantiate(what: value"))
        << describe("engine.Instantiate");
    // An event is found with or without its class name, and the answer is cut down to that event.
    for (const char* name : {"onTriggerDown", "Hestan.GrabbableRelayEvents.onTriggerDown"})
        EXPECT_EQ(describe(name), "Hestan.GrabbableRelayEvents\n  onTriggerDown()\n");
    for (const char* name : {"engine.Vector3", "Vector3", "engine.Vector3.Cross"})
        EXPECT_NE(describe(name).find("  .Cross(a: vector, b: vector) -> vector"), std::string::npos) << name;
    for (const char* name : {"engine.Vector2", "engine.Vector4", "engine.Quaternion", "engine.Color"})
        EXPECT_TRUE(describe(name).starts_with(name)) << name;
    // Scripts must get the same text as C++ callers.
    EXPECT_EQ(Vm().run("return engine.Describe('Hestan.SnapZone')").text(), zone);
    try {
        describe("Hestan.SnapZon");
        // Without this line the test would pass if `describe` returned instead of throwing.
        ADD_FAILURE();
    } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "there is no class Hestan.SnapZon; is it Hestan.SnapZone?");
    }
}

TEST(Help, EveryClassCanBeDescribed) {
    TestWorld world;
    size_t described = 0;
    // Each comparison adds 0 or 1, so the sum equals the number of classes only if each text
    // starts with the name of its class.
    for (const Class* type : Class::all()) described += describe(type->name).starts_with(type->name);
    EXPECT_EQ(described, Class::all().size());
}

namespace {
// The virtual destructor and the field give this type a size, so a class that lists it first has
// its Component part further back in the object.
struct Interface {
    virtual ~Interface() = default;
    int heard = 0;
};
class ComponentFirst : public Component, public Interface {};
class InterfaceFirst : public Interface, public Component {};
}

// Fields are addressed relative to the start of the object, so the described base class must come first.
TEST(Descriptions, RefuseAClassWhoseFirstBaseIsAnInterface) {
    // The extra parentheses keep the macro from taking the comma between the template arguments as
    // its own.
    EXPECT_NO_THROW((checkBase<ComponentFirst, Component>()));
    EXPECT_THROW((checkBase<InterfaceFirst, Component>()), Error);
}

namespace {
struct Note {
    // A number with the name `text`: the error message below contains this word as a kind of value
    // too.
    float text = 0;
};
}
DESCRIBE(Note, Record) { FIELDS(text); }

TEST(Json, ErrorsNameTheFieldEvenIfTheMessageContainsItsName) {
    JsonReader reader;
    reader.file = "notes.json";
    Note note;
    try {
        reader.readFields(classOf<Note>(), &note, parseJson(R"({"text": "hello"})", reader.file));
        ADD_FAILURE();
    } catch (const Error& error) {
        // The message says "the text" anyway, so a reader that searched it for the field's name
        // would wrongly leave out the prefix.
        EXPECT_STREQ(error.what(), "notes.json, text: wants a number, got the text \"hello\"");
    }
}

TEST(Json, LargeNumbersKeepTheirSign) {
    Note note;
    // 1e19 is above the largest signed 64-bit number, about 9.2e18, but fits an unsigned one. The
    // same bits read as signed would give about -8.4e18.
    JsonReader().readFields(classOf<Note>(), &note, parseJson(R"({"text": 10000000000000000000})", "notes.json"));
    EXPECT_EQ(note.text, 1e19f);
}

TEST(Json, CommentsAndStringsDoNotBypassTheNestingLimit) {
    std::string open(5000, '['), close(5000, ']');
    // Most of these put closing brackets into comments or strings. A depth counter that counted
    // them would stay low while the real nesting grows to 5000.
    for (std::string trick : {"", "// ]]]]\n", "//\r", "/* ]]]] */", "\"]]]]\","}) {
        std::string text;
        for (int i = 0; i < 5000; ++i) text += "[" + trick;
        EXPECT_THROW(parseJson(text + "1" + close, "deep"), Error) << trick;
    }
    // Brackets in comments must not count in valid text either: the array is closed by the last
    // bracket and has two elements.
    EXPECT_EQ(parseJson("[1, // one ]\n /* [[ */ 2]", "fine").size(), 2u);
}
