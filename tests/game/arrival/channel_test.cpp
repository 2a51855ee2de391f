#include "engine/platform/platform.h"
#include "engine/script/vm.h"
#include "game/arrival/channel_manager.h"
#include "game/base/logger.h"
#include "tests/support/test_world.h"

using namespace engine;
using GameChannel::ChannelManager;

TEST(Channel, DownloadsANewVersionThenInstallsIt) {
    TestWorld world;
    Varnholt::Logger::isEnabled = true;
    auto device = std::make_shared<ScriptedAndroid>();
    world.part<Platform>().android = device;
    auto say = [&](const char* operation, const char* text) {
        AndroidBridge::deliver("AndroidSDKListener", operation, text);
        world.frames(1);
    };
    Vm vm;
    vm.run(R"(
        heard = ""
        local function tell(word) return function(n) heard = heard .. word .. (n or "") .. " " end end
        local channel = GameChannel.ChannelManager.instance
        assert(channel:IsInternalVersion() and not channel:IsGooglePlay())
        assert(not pcall(channel.Init, channel, "Nowhere"))
        channel:Init("0")
        assert(channel:CreateChannel("Test"):IsInternalChannel())
        channel:Init("Test")
        channel:InitSDK(tell("ready"))
        function fetch()
            channel:StartDownloadGame("https://example.org/game.apk", function()
                heard = heard .. "fetched "
                channel:InstallGame(tell("installed"), tell("not installed"))
            end, tell("failed"), tell("at"), "game.apk")
        end
        hotfix(GameChannel.ChannelManager, "OnLogin", function(self, answer) heard = heard .. answer end)
    )");
    auto heard = [&] { return vm.run("local all = heard; heard = ''; return all").text(); };
    EXPECT_EQ(heard(), "");
    say("InitCallback", "fine");
    say("InitCallback", "fine");
    EXPECT_EQ(heard(), "ready ");
    EXPECT_EQ(Varnholt::Logger::platChannel, "Test");

    vm.run("fetch()");
    EXPECT_EQ(device->calls.back(),
              (ScriptedAndroid::Call{"DownloadGame", {"https://example.org/game.apk", "game.apk"}}));
    say("DownloadGameProgressValueChangeCallback", "42");
    say("DownloadGameProgressValueChangeCallback", "x");
    say("DownloadGameCallback", "0");
    EXPECT_EQ(device->calls.back().method, "InstallApk");
    say("InstallApkCallback", "0");
    say("InstallApkCallback", "0");
    EXPECT_EQ(heard(), "at42 at0 fetched installed ");
    for (const char* answer : {"3", "abc"}) {
        vm.run("fetch()");
        say("DownloadGameCallback", answer);
        EXPECT_EQ(heard(), "failed ") << answer;
    }

    say("LoginCallback", "token-8151");
    EXPECT_EQ(heard(), "token-8151");
    EXPECT_EQ(world.logged("token-8151"), 0u);

    // When the device fails or is missing, the callback is called immediately.
    device->answer = [](auto&) { throw Error("no such method"); };
    vm.run("fetch()");
    EXPECT_EQ(world.logged("call sdk get exception methodName:DownloadGame message: no such method"), 1u);
    world.part<Platform>().android = nullptr;
    vm.run("fetch() GameChannel.ChannelManager.instance:InitSDK(function() heard = heard .. 'ready' end)");
    EXPECT_EQ(heard(), "failed failed ready");
    vm.close();
    clearHotfixes();
}
