/*
 * Tests the login component and the store review against a simulated platform. The first test runs
 * a script that clears saved data and reads the account, then checks the settings file, the log
 * and an update function replaced from Lua. The second one follows a request for a review through
 * its delay, the choice of a store and a failure.
 */
#include "engine/script/vm.h"
#include "game/app/app_store_review_manager.h"
#include "game/app/third_party_login.h"
#include "game/base/logger.h"
#include "game/save/data_manager.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(PlatformLogin, ClearedDataStaysClearedAfterARestart) {
    TestWorld world;
    auto file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    world.settings->set("CacheLogin", int64_t(1));
    Varnholt::Logger::isEnabled = true;
    Vm vm;
    vm.run(R"(
        DataManager.SaveNpcAttachItemDataAsync(dao.NpcAttachItem{ItemId = 4}, 3)
        local login = ThirdPartyLoginMono.Instance
        login:ClearLoginCache()
        login:ClearNpcAttachData()
        DataManager.GetNpcAttachItemDataAsync(function(list) left = #list end)

        local headset = HeadsetPlatformAuth.Instance
        headset.userName, headset.accessToken = "Ada", "token-8151"
        login.thirdParty = ThirdPartyLoginMono.ThirdParty.Steam
        assert(login:GetPlatform() == 1 and login:GetUserName() == "")
        login.thirdParty = ThirdPartyLoginMono.ThirdParty.HeadsetPlatform
        assert(login:GetPlatform() == 2 and login:GetUserName() == "Ada" and login:GetAccessToken() == "")
        assert(ThirdPartyLoginMono.TransferLanguage("latam") == "es-419" and ThirdPartyLoginMono.TransferLanguage("English") == "")
        hotfix(ThirdPartyLoginMono, "Update", function() updates = (updates or 0) + 1 end)
    )");
    EXPECT_EQ(StoredSettings(file).whole("CacheLogin", 7), 0);
    // The list arrives asynchronously, so frames alternate with short real pauses until the
    // callback has set "left". After 4000 rounds the check below fails and the test doesn't hang.
    for (int i = 0; i < 4000 && vm.global("left").isNone(); ++i) {
        world.frames(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(vm.global("left").whole(), 0);
    EXPECT_GT(vm.global("updates").whole(), 0);
    // The token may appear neither in the log nor, as the script asserts, in GetAccessToken.
    EXPECT_EQ(world.logged("token-8151"), 0u);
    vm.close();
    // The replaced Update would otherwise stay in force for later tests.
    clearHotfixes();
}

TEST(StoreReview, OpensTheStoreThatIsInstalled) {
    TestWorld world;
    auto& platform = world.part<Platform>();
    auto device = std::make_shared<ScriptedAndroid>();
    platform.android = device;
    auto& review = AppStoreReviewManager::Instance();
    review.androidPackageName = "org.example.clinic";
    review.googlePlayPackageName = "org.example.store";
    review.RequestDelayedStoreReview(0.5f);
    // The two runs lie on either side of the delay: nothing at 0.3 seconds, the link by 0.6.
    world.run(0.3);
    EXPECT_TRUE(platform.openedLinks.empty());
    world.run(0.3);
    EXPECT_EQ(platform.openedLinks, std::vector<std::string>({"market://details?id=org.example.clinic"}));
    // With the store installed, the page is opened in that package, so no further link is recorded
    // until the failure below.
    device->installed = {"org.example.store"};
    review.RequestStoreReview();
    EXPECT_EQ(device->calls, std::vector<ScriptedAndroid::Call>(
                                 {{"view", {"market://details?id=org.example.clinic", "org.example.store"}}}));
    // If the device refuses, the error is logged and the plain link is opened instead, which makes
    // the second entry in openedLinks.
    device->answer = [](auto&) { throw Error("busy"); };
    review.RequestStoreReview();
    EXPECT_EQ(world.logged("跳转到指定市场失败: busy"), 1u);
    EXPECT_EQ(platform.openedLinks.size(), 2u);
    SceneObject& second = world.create("Second");
    // There may be one manager only, so a second one has its own object destroyed.
    second.add<AppStoreReviewManager>();
    EXPECT_TRUE(second.isBeingDestroyed());
}
