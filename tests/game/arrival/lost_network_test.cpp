#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/arrival/update_tip.h"
#include "game/base/version_extends.h"
#include "tests/support/test_world.h"

using namespace engine;

// The network is lost and restored while the game checks for updates on a server that never answers.
struct LostNetwork : testing::Test {
    LostNetwork() {
        content().clear();
        world.packagedFolder = world.dataFolder / "shipped";
        files::write(world.packagedFolder / "version.bytes",
                     std::string_view(R"({"appversion": "1.0.0", "resversion": "1"})"));
        files::write(world.packagedFolder / "catalog.json", std::string_view(R"({
            "remote": "https://127.0.0.1:9/catalog", "assets": [{"key": "pens/pen.json", "bundles": [0]}],
            "bundles": [{"key": "pens.bundle", "address": "https://127.0.0.1:9/pens.bundle", "hash": "00112233445566778899aabbccddeeff", "crc": 0, "size": 5}]})"));
        content().addFolder(world.packagedFolder);
        world.part<Platform>().reachability = [this] { return online ? Reachability::Local : Reachability::None; };
        tip = world.create("Tip").add<UpdateTip>();
        tip->tipobj = world.create("Panel");
        tip->retryBtn = world.create("Retry").add<Button>();
        world.frames(2);
        UncomporessResource::Instance().versionInfo = {"1.0.0", "2", "https://127.0.0.1:9/cdn"};
    }
    ~LostNetwork() override { content().clear(); }
    void setOnline(bool isOnline) {
        online = isOnline;
        Updater::Instance().CheckNetworkStatus();
        world.frames(2);
    }
    bool failsToCheck() {
        size_t before = world.logged("Check for updates failed");
        for (int i = 0; i < 3000 && world.logged("Check for updates failed") == before; ++i) {
            world.frame(0.001f);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return world.logged("Check for updates failed") > before;
    }
    TestWorld world;
    bool online = true;
    Ref<UpdateTip> tip;
};

TEST_F(LostNetwork, ARetryWhileOfflineNeverCountsAsAnUpdate) {
    Updater::Instance().SetAddress();
    ASSERT_TRUE(failsToCheck());
    setOnline(false);
    tip->OnRetry();
    world.frames(3);
    setOnline(true);
    world.frames(100);
    EXPECT_FALSE(Updater::Instance().IsInitialized());
    EXPECT_EQ(VersionExtends::member(VersionExtends::GetVersionInfo(), "resversion"), "1");
}

TEST_F(LostNetwork, ThePlayerCanRetryOnceTheNetworkIsBack) {
    Updater::Instance().SetAddress();
    ASSERT_TRUE(failsToCheck());
    setOnline(false);
    setOnline(true);
    EXPECT_TRUE(tip->retryBtn->object().isActiveSelf());
    tip->OnRetry();
    EXPECT_TRUE(failsToCheck()) << "the retry doesn't check for updates";
}

TEST_F(LostNetwork, ShowsNoMessageWhenTheGameIsUpToDate) {
    UncomporessResource::Instance().versionInfo.resversion = "1";
    files::write(world.packagedFolder / "ab/pens", std::string_view("x"));
    Updater::Instance().SetAddress();
    ASSERT_TRUE(Updater::Instance().IsInitialized());
    for (bool isOnline : {false, true}) {
        setOnline(isOnline);
        EXPECT_FALSE(tip->tipobj->isActiveSelf());
    }
}
