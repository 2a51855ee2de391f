#include "engine/core/settings.h"
#include "engine/script/vm.h"
#include "game/arrival/assetbundle_updater.h"
#include "game/arrival/channel_manager.h"
#include "game/arrival/http_client_wrapper.h"
#include "game/arrival/simple_http.h"
#include "game/base/data_utils.h"
#include "game/base/url_setting.h"
#include "tests/support/test_world.h"

#include <httplib.h>

using namespace engine;

namespace {

struct Requests : testing::Test {
    TestWorld world;
    httplib::Server server;
    std::string host = "http://127.0.0.1:" + std::to_string(server.bind_to_any_port("127.0.0.1"));
    std::thread thread;
    Requests() {
        server.set_keep_alive_timeout(1);
        server.Post("/echo", [](auto& request, auto& response) {
            response.set_content(request.get_header_value("Content-Type") + "|" + request.get_header_value("X-Key") +
                                     "|" + request.body,
                                 "text/plain");
        });
        server.Post("/slow", [](auto&, auto& response) {
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            response.set_content("late", "text/plain");
        });
        server.Get("/address", [](auto&, auto& response) { response.set_content("203.0.113.7\r\n", "text/plain"); });
        thread = std::thread([this] { server.listen_after_bind(); });
    }
    ~Requests() override {
        server.stop();
        thread.join();
    }
    template <class Condition> bool wait(Condition condition, float frame = 0.001f) {
        for (int i = 0; i < 5000 && !condition(); ++i) {
            world.frame(frame);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return condition();
    }
};

}

TEST_F(Requests, CallBackOnceAndLeaveNoObjectBehind) {
    std::vector<std::string> heard;
    auto hear = [&](const HttpResponse* answer) {
        heard.push_back(answer ? answer->isGood() ? answer->text() : "failed" : "none");
    };
    SimpleHttp::HttpPost(host + "/echo", {{"X-Key", "7"}}, DataUtils::StringToBytes("a=1"), hear);
    ASSERT_TRUE(wait([&] { return heard.size() == 1; }));
    EXPECT_EQ(heard[0].substr(heard[0].find('|')), "|7|a=1");
    SimpleHttp::HttpGet(host + "/address", {}, {}, hear);
    ASSERT_TRUE(wait([&] { return heard.size() == 2; }));
    SimpleHttp::HttpGet("no address", {}, {}, hear);
    EXPECT_EQ(heard.size(), 3u);
    EXPECT_EQ(heard.back(), "failed");

    world.clock.scale = 0; // the timeout also runs while the game is paused
    SimpleHttp::HttpPost(host + "/slow", {}, {}, hear, 0.05f);
    ASSERT_TRUE(wait([&] { return heard.size() == 4; }));
    EXPECT_EQ(heard.back(), "none");
    std::this_thread::sleep_for(std::chrono::milliseconds(400));
    world.frames(3);
    EXPECT_EQ(heard.size(), 4u);
    EXPECT_EQ(world.find("SimpleHttp"), nullptr);
}

TEST_F(Requests, CanBeSentByScripts) {
    Vm vm;
    vm.setGlobal("host", host);
    vm.run(R"(
        http = Varnholt.HttpClientWrapper.Instance
        local function hear(request, response) heard = request.url .. " " .. response.status .. " " .. response.text end
        sent = http:PostRequest(host .. "/echo", '{"你":1}', hear)
    )");
    ASSERT_TRUE(wait([&] { return bool(vm.global("heard")); }));
    EXPECT_EQ(vm.global("heard").text(), host + "/echo 200 application/json||{\"你\":1}");
    vm.run(R"(heard = nil
        http:PostProtobufRequest(host .. "/echo", "\0\255", function(_, response) heard = response.text end))");
    ASSERT_TRUE(wait([&] { return bool(vm.global("heard")); }));
    EXPECT_EQ(vm.global("heard").text(), std::string("application/x-protobuf||\0\377", 26));
    EXPECT_EQ(vm.run("return http:PostRequest('not an address', '', function() error('never') end)"), Value());
    EXPECT_EQ(world.logged("PostRequest error: "), 1u);

    deployment().set("ownAddressUrl", host + "/address");
    EXPECT_EQ(vm.run("return http:GetExtranetIp()").text(), "203.0.113.7");
    deployment().set("ownAddressUrl", "");
    EXPECT_EQ(vm.run("return http:GetExtranetIp()").text(), "");
    EXPECT_EQ(vm.run("return http:GetSystemLanguage()").text(), "English");
    deployment().set("ownAddressUrl2", host + "/address");
    world.create("Runner").add<SimpleHttp>();
    vm.run(R"(heard = nil
        engine.Find("Runner"):GetComponent("SimpleHttp"):StartRoutine(http:GetLocalIPAddress(function(text) heard = text end)))");
    ASSERT_TRUE(wait([&] { return bool(vm.global("heard")); }));
    EXPECT_EQ(vm.global("heard").text(), "203.0.113.7\r\n");
    deployment().set("ownAddressUrl2", "");
}

TEST(DataUtils, SplitsQueries) {
    using Found = std::map<std::string, std::string>;
    EXPECT_EQ(DataUtils::HttpGetInfo("a=1&b=2&a=3"), (Found{{"a", "1"}, {"b", "2"}}));
    EXPECT_EQ(DataUtils::HttpGetInfo("a&b=2=5"), (Found{{"b", "2"}}));
    EXPECT_FALSE(DataUtils::HttpGetInfo(""));
    EXPECT_EQ(DataUtils::BytesToString(DataUtils::StringToBytes("  你好 \r\n")), "你好");
}

TEST_F(Requests, TheStartUpServiceReturnsServersAndVersions) {
    std::vector<std::string> asked;
    server.Post("/startup", [&](auto& request, auto& response) {
        asked.push_back(request.body);
        if (asked.size() == 1) response.status = 500;
        else if (asked.size() == 2) response.set_content("[1]", "application/json");
        else if (asked.size() == 4) response.set_content(R"({"app_version": "9/../../game"})", "application/json");
        else
            response.set_content(
                R"({"serverlist": "", "verifying": "https://login", "app_version": "2.0.0", "res_version": "1.0.0",
                                      "app": "https://app", "res": "https://res"})",
                "application/json");
    });
    struct Outer : GameChannel::TestChannel {
        bool IsInternalChannel() override { return false; }
    };
    auto& channel = GameChannel::ChannelManager::instance();
    channel.channel = make<Outer>();
    channel.channelName = "Test";
    channel.appVersion = "1.9.9";
    Varnholt::URLSetting::SERVER_LIST_URL = std::string("https://former");
    deployment().set("startUpUrl", host + "/startup");
    Vm vm;
    vm.run("hotfix(AssetbundleUpdater, 'StartUpdate', function() updated = true end)"
           "hotfix(AssetbundleUpdater, 'UpdateFinish', function() finished = true end)");
    auto& updater = world.create("Updater").add<AssetbundleUpdater>();
    updater.clientResVersion = "1.0.0";
    updater.StartCheckUpdate();
    ASSERT_TRUE(wait([&] { return updater.needDownloadGame; }, 0.02f));
    EXPECT_EQ(asked.size(), 3u);
    EXPECT_EQ(asked[0], "package=Test&app_version=1.9.9&res_version=1.0.0&notice_version=");
    EXPECT_FALSE(updater.needUpdateGame);
    EXPECT_EQ(*Varnholt::URLSetting::SERVER_LIST_URL, "");
    EXPECT_EQ(vm.run("return Varnholt.URLSetting.LOGIN_URL").text(), "https://login");
    EXPECT_EQ(*Varnholt::URLSetting::APP_DOWNLOAD_URL, "https://app");
    EXPECT_EQ(*Varnholt::URLSetting::SERVER_RESOURCE_URL, "");
    updater.start(updater.CheckGameUpdate(false));
    world.frames(3);
    EXPECT_TRUE(vm.global("updated").flag());
    EXPECT_TRUE(vm.global("finished").flag()); // a hotfix that returns no routine counts as finished
    EXPECT_EQ(updater.KBSizeToString(1023) + updater.KBSizeToString(1536), "1023K1.5M");
    EXPECT_TRUE(updater.ShowUpdatePrompt(5242880));
    EXPECT_FALSE(updater.ShowUpdatePrompt(5242879));

    updater.StartCheckUpdate(); // the version becomes part of a file's name
    EXPECT_TRUE(wait([&] { return world.logged("The server's \"app_version\" is invalid") > 0; }, 0.02f));
    world.frames(3);
    EXPECT_EQ(updater.serverAppVersion, "1.9.9");
    deployment().set("startUpUrl", "");
}
