#include "engine/net/http.h"
#include "game/base/build_utils.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "tests/support/test_world.h"

#include <httplib.h>

using namespace engine;
using namespace Varnholt;

namespace {
class Bell : public Framework::MonoSingleton<Bell> {
public:
    int initCalls = 0;
    void Init() override { ++initCalls; }
};
}
DESCRIBE(Bell, Varnholt::Framework::ServiceBase) {}

TEST(Services, AreCreatedBelowBootAndAgainAfterDestroySelf) {
    TestWorld world;
    Ref<Bell> first = Bell::Instance();
    EXPECT_EQ(first->object().path(), "Boot/Bell");
    EXPECT_EQ(first->initCalls, 1);
    SceneObject& second = world.create("Second");
    Ref<Bell> duplicate = second.add<Bell>();
    EXPECT_EQ(duplicate->initCalls, 0);
    world.frames(1);
    EXPECT_FALSE(duplicate);
    EXPECT_EQ(&Bell::Instance(), first.get());

    first->DestroySelf();
    Bell& next = Bell::Instance();
    EXPECT_NE(&next, first.get());
    EXPECT_EQ(next.initCalls, 1);
    world.frames(1);
    EXPECT_EQ(&Bell::Instance(), &next);
}

TEST(Services, StayWhereAScenePlacesThem) {
    TestWorld world;
    Bell& placed = world.create("Tower").add<Bell>();
    EXPECT_EQ(&Bell::Instance(), &placed);
    EXPECT_EQ(placed.object().path(), "Tower");
    EXPECT_FALSE(world.find("Boot"));
}

TEST(SessionLog, ContainsInformationOnlyWhileLoggingIsEnabled) {
    TestWorld world;
    LoggerHelper& helper = LoggerHelper::Instance();
    Logger::Log("unseen {0}", 1);
    Logger::isEnabled = true;
    Logger::Log("{as it stands}");
    Logger::Log("{0} drops", 5);
    Logger::isEnabled = false;
    logInfo("the engine's own, unseen");
    logWarning("the engine warns");
    std::thread([] {
        Logger::LogErrorToMainThread("a worker failed: {0}");
        Logger::LogToMainThread("a worker, unseen");
    }).join();
    world.frames(2);
    std::vector<std::string> lines = split(files::readText(helper.logFileName), '\n');
    ASSERT_EQ(lines.size(), 5u);
    EXPECT_EQ(lines[0], "{as it stands}");
    EXPECT_TRUE(lines[1].ends_with(" -- 5 drops")) << lines[1];
    EXPECT_EQ(lines[2], "the engine warns");
    EXPECT_EQ(lines[3], "a worker failed: {0}");
    for (int i = 0; i < 72; ++i) Logger::LogError("no finger"); // as from a script that fails in each frame
    size_t written = split(files::readText(helper.logFileName), '\n').size();
    EXPECT_LT(written, 12u);
    std::string file = helper.logFileName;
    helper.Init(); // scripts can call it again
    helper.logFileName = file;
    logWarning("the engine warns again");
    EXPECT_EQ(split(files::readText(helper.logFileName), '\n').size(), ++written);
    int checks = Logger::reports->counter;
    world.run(2.5);
    EXPECT_EQ(Logger::reports->counter, checks + 2) << "errors are checked once a second";
    helper.DestroySelf();
    logWarning("nobody writes this");
    EXPECT_EQ(split(files::readText(helper.logFileName), '\n').size(), written);
}

TEST(SessionLog, ReportsCollectedErrorsTogetherAndOnce) {
    TestWorld world;
    httplib::Server server;
    server.set_keep_alive_max_count(1);
    std::vector<std::string> bodies;
    std::mutex mutex;
    server.Post("/errors", [&](auto& request, auto&) {
        std::lock_guard lock(mutex);
        bodies.push_back(request.body);
    });
    auto arrived = [&] {
        std::lock_guard lock(mutex);
        return bodies.size();
    };
    int port = server.bind_to_any_port("127.0.0.1");
    std::thread thread([&] { server.listen_after_bind(); });
    LoggerHelper::Instance();
    Logger::AddError("first");
    Logger::AddError("second");
    world.run(6);
    // The errors have waited for this address.
    URLSetting::REPORT_ERROR_URL = "http://127.0.0.1:" + std::to_string(port) + "/errors";
    for (int i = 0; i < 300 && Logger::reports->m_errorList.size() + arrived() != 1; ++i) {
        world.run(0.1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    for (int i = 0; i < 2000 && !Logger::reports->m_canTakeError; ++i) {
        world.frame(0);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    world.run(12);
    server.stop();
    thread.join();
    EXPECT_EQ(bodies, std::vector<std::string>{"first | \nsecond | \n"});
}

TEST(SessionLog, KeepsTheFilesOfTheLastSessions) {
    TestWorld world;
    auto ofDay = [&](int day) { return world.dataFolder / format("log_202001{0}_080000.txt", day); };
    for (int day = 10; day < 25; ++day) files::write(ofDay(day), std::string_view("what went wrong"));
    files::write(world.dataFolder / "notes.txt", std::string_view("the player's"));
    LoggerHelper::Instance();
    logWarning("a new session");
    EXPECT_FALSE(std::filesystem::exists(ofDay(15)));
    EXPECT_TRUE(std::filesystem::exists(ofDay(16)));
    EXPECT_EQ(files::list(world.dataFolder, ".txt", false).size(), 11u);
}

TEST(SessionLog, KeepsTheNewestErrorsUntilThereIsAnAddress) {
    TestWorld world;
    LoggerHelper::Instance();
    for (int i = 0; i < 1000; ++i) Logger::AddError(std::to_string(i));
    world.run(6);
    ASSERT_EQ(Logger::reports->m_errorList.size(), 100u);
    EXPECT_EQ(Logger::reports->m_errorList.back(), "999");
}

TEST(Versions, AreComparedNumberByNumber) {
    TestWorld world;
    for (auto [source, target, isNewer] : {std::tuple{"1.2.3", "1.2.4", true},
                                           {"1.2.3", "1.3.0", true},
                                           {"1.2.3", "1.2.3.9", false},
                                           {"1.10.0", "1.9.9", false},
                                           {"1.2", "1.2.5", false},
                                           {"1.2.x", "1.3.0", false}})
        EXPECT_EQ(BuildUtils::CheckIsNewVersion(source, target), isNewer) << source << " " << target;
    EXPECT_EQ(world.logged("parse version error. clientversion: 1.2.x serverversion: 1.3.0"), 1u);
}

TEST(URLSetting, AllowsContentOverHttpsOrFromThePlainHttpHost) {
    deployment().set("plainHttpHost", "10.0.0.2:8080");
    for (auto [url, isSafe] : {std::pair{"https://example.org/7/", true},
                               {"http://10.0.0.2:8080/7/", true},
                               {"HTTP://10.0.0.2:8080?7", true},
                               {"http://example.org/7/", false},
                               {"hTTp://example.org", false},
                               {"http:/example.org/7/", false},
                               {"http:///example.org/7/", false},
                               {"http://10.0.0.2:8080@example.org/", false}})
        EXPECT_EQ(URLSetting::isSafeForContent(url), isSafe) << url;
    deployment().set("plainHttpHost", "");
}
