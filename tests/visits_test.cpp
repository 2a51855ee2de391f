/*
 * Runs the real program on visit files in a separate process and judges it by its exit code and
 * what it printed. One parameterized test covers the files below visits/; the others write small
 * visits of their own to check how failures are reported and whether runs repeat exactly. SetUp
 * provides the packed content, play starts the program with it, and output returns what the latest
 * command said.
 */
#include "engine/core/files.h"
#include "engine/core/text.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {
// Each test has its own temporary folder for the visit, the program's data and its output. The
// destructor removes that folder, but not content that PACKED names elsewhere.
struct Visits : testing::TestWithParam<std::string> {
    std::filesystem::path folder = files::temporaryFolder("visit"), root = folder / "root";
    ~Visits() override { std::filesystem::remove_all(folder); }
    int run(const std::string& command) {
        // Overwrites the file on each run, so output() must be read before the next command.
        int status = std::system((command + " > " + (folder / "said").string() + " 2>&1").c_str());
        // A shell ended by a signal has no exit status; -1 differs from every code the tests
        // expect.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string output() const { return files::readText(folder / "said"); }
    // The options are appended as they are, so they must begin with a space.
    int play(const std::filesystem::path& visit, const std::string& options = "") {
        return run(BUILD_FOLDER "/varnholt --no-window --fast --content " + root.string() + " --data " +
                   (folder / "data").string() + " --visit " + visit.string() + options);
    }
    // Plays a visit twice that ends with an error, which must be the same from `begin` on. Returns it.
    std::string repeated(const std::string& visit, const char* begin) {
        // JSON strings can't contain line breaks, so Lua code written over several lines is
        // joined. A Lua comment with two dashes would therefore swallow the rest of the script.
        files::write(folder / "some.json", replaceAll(visit, "\n", " "));
        std::string ends[2];
        for (std::string& end : ends) {
            // Data saved by the first run could change the second.
            std::filesystem::remove_all(folder / "data");
            EXPECT_EQ(play(folder / "some.json"), 2);
            EXPECT_NE(output().find(begin), std::string::npos) << output();
            // If `begin` is missing, the position is limited to the length and the end is empty,
            // where substr would otherwise throw.
            end = output().substr(std::min(output().find(begin), output().size()));
        }
        EXPECT_EQ(ends[0], ends[1]);
        return ends[0];
    }
    void SetUp() override {
        // ctest packs the content once for all visits, and passes the folder in PACKED.
        if (const char* packed = std::getenv("PACKED")) root = packed;
        else ASSERT_EQ(run(BUILD_FOLDER "/varnholt-pack " SOURCE_FOLDER "/content " + root.string()), 0) << output();
    }
};

// Names look like "visits/clay", without folder prefix and ending, so the test can build the path
// from them again.
std::vector<std::string> all() {
    std::vector<std::string> names;
    for (auto& file : files::list(SOURCE_FOLDER "/visits", ".json"))
        names.push_back(file.lexically_relative(SOURCE_FOLDER).replace_extension().string());
    return names;
}
}

// Plays each file below visits/ with the real program. The file lists what must have happened.
TEST_P(Visits, MeetTheirExpectations) {
    EXPECT_EQ(play(SOURCE_FOLDER "/" + GetParam() + ".json"), 0) << output();
    // An exit code of 0 isn't enough: errors that were merely logged fail the test as well.
    for (const char* complaint : {"error: ", "exception: "})
        EXPECT_EQ(output().find(complaint), std::string::npos) << output();
}
// Names of tests can't contain slashes, so "visits/clay" becomes "visits_clay".
INSTANTIATE_TEST_SUITE_P(All, Visits, testing::ValuesIn(all()),
                         [](auto& test) { return replaceAll(test.param, "/", "_"); });

using VisitFiles = Visits;
// These tests use the same fixture under another name and run once, not for each file.
TEST_F(VisitFiles, FailuresNameTheExpectationAndTheReason) {
    struct {
        const char *expect, *says;
    } cases[] = {
        {R"~({"by": 1, "that": "there is a moon", "lua": "the('moon')"})~", "1.0 s: expected that there is a moon"},
        {R"~({"by": 13, "that": "there is a moon", "lua": "the('moon')"})~", "there is no moon"},
        {R"~({"by": 13, "that": "a pen lies here", "lua": "the('pen')"}, {"from": 13, "to": 14, "that": "the pen flies", "lua": "the('pen').position.y > 2"})~",
         "a pen lies here\n13.0 s: expected that the pen flies"},
        {R"~({"from": 13, "to": 13.5, "that": "the pen lies still", "lua": "the('pen')"}, {"by": 13.8, "that": "it is early again", "lua": "engine.Time.time < 12.5"})~",
         "13.8 s: expected that it is early again"}, // true only before the expectation above it begins
    };
    for (auto& c : cases) {
        files::write(folder / "some.json", R"({"scene": "scenes/props", "seconds": 14, "marks": [], "expect": [)" +
                                               std::string(c.expect) + "]}");
        // The program ends with 2 if an expectation fails, but with 1 if the visit can't be
        // played, as with the misspelt scene below.
        EXPECT_EQ(play(folder / "some.json"), 2);
        EXPECT_NE(output().find(c.says), std::string::npos) << output();
    }
    files::write(folder / "some.json", std::string_view(R"({"scene": "scenes/porps", "seconds": 14, "marks": []})"));
    EXPECT_EQ(play(folder / "some.json"), 1);
    EXPECT_NE(output().find("there is no scene scenes/porps"), std::string::npos) << output();
}

TEST_F(VisitFiles, ActionsRunOnceAndTheirErrorsFailTheVisit) {
    auto playAction = [&](const std::string& lua) {
        // The count must be exactly 1 for a whole second, so an action repeated in the next frame
        // would fail the visit.
        std::string visit = R"({"scene": "scenes/props", "seconds": 14, "marks": [],
            "do": [{"at": 13, "lua": "ACTION"}],
            "expect": [{"from": 13, "to": 14, "that": "it ran once", "lua": "app.runs == 1"}]})";
        files::write(folder / "some.json", replaceAll(visit, "ACTION", lua));
        return play(folder / "some.json");
    };
    EXPECT_EQ(playAction("app.runs = (app.runs or 0) + 1"), 0) << output();
    // The count is set before the error, so the expectation holds and the 2 can come only from the
    // action's error.
    EXPECT_EQ(playAction("app.runs = 1; the('moon').active = false"), 2);
    EXPECT_NE(output().find("there is no moon"), std::string::npos) << output();
}

// Small differences between two runs would make the tests above unreliable.
TEST_F(VisitFiles, RepeatExactly) {
    // The format %a writes the numbers exactly, so a difference in the last bit shows. Raising the
    // state as an error brings it into the output and ends the visit with 2.
    std::string visit = R"~({"scene": "scenes/surgery", "seconds": 14, "marks": [], "do": [{"at": 13, "lua": "
        local state = string.format('random: %a', math.random())
        for _, body in ipairs(engine.FindComponents(engine.Body)) do
            local at = body.object.position
            state = state .. string.format(', %s: %a %a %a', body.object.name, at.x, at.y, at.z)
        end
        error(state)"}]})~";
    // Looking for the tooth makes sure that the compared text really contains bodies.
    EXPECT_NE(repeated(visit, "random: 0x").find("tooth: 0x"), std::string::npos) << output();
}

// The ring lies on the clay, whose shape is sculpted and measured by other threads.
TEST_F(VisitFiles, RepeatTheWorkOfOtherThreadsInTheSameFrames) {
    // Inserts actions before the visit's marks. From second 12 the ring's height or depth along z
    // is noted at each input update, and at 31 the whole path is raised as an error, so work that
    // finishes a frame later in one run changes the text.
    repeated(replaceAll(files::readText(SOURCE_FOLDER "/visits/clay.json"), R"("marks": [)", R"~("do": [
        {"at": 12, "lua": "path, ring = {}, app.room.tool.targetBrush
            Hestan.InputBridge.OnInputsUpdated:add(function() path[#path + 1] = string.format('%a', ring.position.z) end)"},
        {"at": 31, "lua": "error('path: ' .. table.concat(path, ' '))"}], "marks": [)~"),
             "path: 0x");
}

// A failure outside all scripts destroys the world while a room is still open. The room must not log errors about that.
TEST_F(VisitFiles, RoomsEndWithoutErrorsWhenTheGameFails) {
    for (const char* name : {"patient", "touch_buttons"}) {
        files::write(folder / "some.json",
                     R"({"seconds": 13, "pictures": [12], "marks": [], "scene": "scenes/)" + std::string(name) + "\"}");
        // Nothing can be written below /dev/null, so the picture at second 12 fails outside any
        // script, and the program ends with 1.
        EXPECT_EQ(play(folder / "some.json", " --picture /dev/null/no.png"), 1);
        EXPECT_EQ(output().find("leave: "), std::string::npos) << output();
    }
}
