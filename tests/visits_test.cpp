#include "engine/core/files.h"
#include "engine/core/text.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {
struct Visits : testing::TestWithParam<std::string> {
    std::filesystem::path folder = files::temporaryFolder("visit"), root = folder / "root";
    ~Visits() override { std::filesystem::remove_all(folder); }
    int run(const std::string& command) {
        int status = std::system((command + " > " + (folder / "said").string() + " 2>&1").c_str());
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string said() const { return files::readText(folder / "said"); }
    int play(const std::filesystem::path& visit) {
        return run(BUILD_FOLDER "/varnholt --no-window --fast --content " + root.string() + " --data " +
                   (folder / "data").string() + " --visit " + visit.string());
    }
    void SetUp() override {
        if (const char* packed = std::getenv("PACKED")) root = packed; // by ctest, for all who play visits
        else ASSERT_EQ(run(BUILD_FOLDER "/varnholt-pack " SOURCE_FOLDER "/content " + root.string()), 0) << said();
    }
};

std::vector<std::string> all() {
    std::vector<std::string> names;
    for (auto& file : files::list(SOURCE_FOLDER "/visits", ".json", false)) names.push_back(file.stem().string());
    return names;
}
}

// Every file of visits/, by the real program: what must have happened stands in the file.
TEST_P(Visits, GoAsTheirFilesSay) {
    EXPECT_EQ(play(SOURCE_FOLDER "/visits/" + GetParam() + ".json"), 0) << said();
    for (const char* complaint : {"error: ", "exception: "}) EXPECT_EQ(said().find(complaint), std::string::npos) << said();
}
INSTANTIATE_TEST_SUITE_P(All, Visits, testing::ValuesIn(all()), [](auto& test) { return test.param; });

using VisitFiles = Visits;
TEST_F(VisitFiles, TellWhatDidNotHappenAndWhy) {
    struct {
        const char *expect, *says;
    } cases[] = {
        {R"~({"by": 1, "that": "there is a moon", "lua": "the('moon')"})~", "1.0 s: it is not so that there is a moon"},
        {R"~({"by": 13, "that": "there is a moon", "lua": "the('moon')"})~", "there is no moon"},
        {R"~({"by": 13, "that": "a pen lies here", "lua": "the('pen')"}, {"from": 13, "to": 14, "that": "the pen flies", "lua": "the('pen').position.y > 2"})~",
         "a pen lies here\n13.0 s: it is not so that the pen flies"},
    };
    for (auto& c : cases) {
        files::write(folder / "some.json", R"({"scene": "scenes/props", "seconds": 14, "marks": [], "expect": [)" + std::string(c.expect) + "]}");
        EXPECT_EQ(play(folder / "some.json"), 2);
        EXPECT_NE(said().find(c.says), std::string::npos) << said();
    }
    files::write(folder / "some.json", std::string_view(R"({"scene": "scenes/porps", "seconds": 14, "marks": []})"));
    EXPECT_EQ(play(folder / "some.json"), 1);
    EXPECT_NE(said().find("there is no scene scenes/porps"), std::string::npos) << said();
}
