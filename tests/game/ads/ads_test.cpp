#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/reflect/json.h"
#include "engine/script/vm.h"
#include "game/ads/ads_manager2.h"
#include "game/ads/ads_plugin_bridge.h"
#include "game/scripts/game_utility.h"
#include "game/ui/ui_pause_panel.h"
#include "tests/support/test_world.h"

#include <thread>

using namespace engine;
using AdsPlugin::AdsPluginBridge, AdsPlugin::AdsMainThreadDispatcher, AdsPlugin::AdsConfig;
using Varnholt::Framework::AdsManager2;
using Strings = std::vector<std::string>;

// Creates the two ad layers on one scripted ad service.
class Ads : public testing::Test {
protected:
    TestWorld world;
    AdService& service = world.part<AdService>();

    AdsManager2& facade(Json fields) {
        auto& ads = world.create("Ads").add<AdsManager2>();
        set(ads, fields);
        return ads;
    }
    AdsPlugin::AdsManager& olderLayer(Json fields) {
        auto config = make<AdsConfig>();
        set(*config, fields);
        auto& ads = world.create("OldAds").add<AdsPlugin::AdsManager>();
        ads._adsConfig = config;
        return ads;
    }
    template <class T> static void set(T& object, const Json& fields) {
        JsonReader().readFields(classOf<T>(), &object, fields);
    }
    size_t timesAsked(const std::string& what) const {
        return size_t(std::count(service.requests.begin(), service.requests.end(), what));
    }
    size_t firstAsked(const std::string& what) const {
        return size_t(std::find(service.requests.begin(), service.requests.end(), what) - service.requests.begin());
    }
};

TEST_F(Ads, SendConsentBeforeLoadingTheAndroidUnits) {
    auto& ads = facade({{"_interstitialAdUnitIds", {"general"}},
                        {"_interstitialAdUnitIdsAndroid", {"", "break", "break"}},
                        {"_rewardedAdUnitIds", {"coins"}},
                        {"_isAgeRestrictedUser", true}});
    Strings heard;
    ads.OnProviderInitialized.add([&](bool) {
        heard.push_back("provider");
        ads.ShowRewarded("first"); // the earliest moment at which a listener can ask for an ad
    });
    ads.OnManagerInitialized.add([&](bool succeeded) { heard.push_back(succeeded ? "manager" : "failure"); });
    ads.OnInterstitialAdLoaded.add([&](std::string unit) { heard.push_back(unit); });
    ads.OnRewardedAdLoaded.add([&](std::string unit) { heard.push_back(unit); });
    ads.ShowRewarded("coins");
    EXPECT_EQ(world.logged("[AdsManager] Failed to show rewarded ad. AdsProvider is not initialized."), 1u);

    ads.Initialize();
    ads.Initialize(); // has no effect
    world.run(1);
    EXPECT_EQ(heard, (Strings{"provider", "manager", "first", "break", "coins"}));
    EXPECT_EQ(service.requests, (Strings{"start", "consent", "do not sell", "no consent", "load Rewarded first",
                                         "load Interstitial break", "load Rewarded coins"}));

    service.requests.clear();
    ads.SetUserConsent(true); // an age-restricted user can't consent, whichever is set first
    EXPECT_EQ(service.requests, Strings{"no consent"});
    ads.SetAgeRestrictedUser(false);
    EXPECT_EQ(service.requests, (Strings{"no consent", "may sell", "consent"}));
}

// Shows an ad, gives consent and opens the ad debugger in each state.
TEST_F(Ads, ForwardOnlyRequestsThatTheStateAllows) {
    auto& ads = facade({{"_enableTestMode", true}});
    const Strings everything{"load Interstitial A", "consent", "debugger"};
    struct {
        const char* name;
        std::function<void()> enter;
        Strings requests;
    } states[] = {{"no provider", [] {}, {}},
                  {"starting", [&] { ads.Initialize(); }, {"consent"}},
                  {"ready", [&] { world.run(1); }, everything},
                  {"detached", [&] { ads.Dispose(); }, everything},
                  {"failed", [&] { service.startSucceeds = false, ads.Initialize(), world.run(1); }, {"consent"}}};
    for (auto& state : states) {
        state.enter();
        service.requests.clear();
        ads.ShowInterstitial("A");
        ads.SetUserConsent(true);
        ads.ShowAdDebugView();
        EXPECT_EQ(service.requests, state.requests) << state.name;
    }
    EXPECT_EQ(world.logged("[AdsManager] Failed to show interstitial ad. AdsProvider is not initialized."), 3u);
}

// Buttons for ads that are not loaded are disabled, so a failed load has to be repeated automatically.
TEST_F(Ads, RepeatFailedLoads) {
    auto& ads = facade({{"_rewardedAdUnitIds", {"coins"}}});
    Strings heard;
    ads.OnRewardedAdLoadFailed.add([&](std::string) { heard.push_back("failed"); });
    ads.OnRewardedAdLoaded.add([&](std::string) { heard.push_back("loaded"); });
    service.loadError = [](AdFormat, const std::string&) { return "no ads today"; };
    ads.Initialize();
    world.run(50);
    EXPECT_EQ(heard, Strings{"failed"});
    service.loadError = nullptr;
    world.run(100);
    EXPECT_EQ(heard, (Strings{"failed", "loaded"}));
    EXPECT_EQ(timesAsked("load Rewarded coins"), 1u);
}

TEST_F(Ads, SurviveServicesThatFailOrNeverAnswer) {
    auto& ads = facade({{"_rewardedAdUnitIds", {"coins"}}});
    std::vector<bool> heard;
    ads.OnManagerInitialized.add([&](bool succeeded) { heard.push_back(succeeded); });
    service.startSucceeds = false;
    ads.Initialize();
    world.run(1);
    EXPECT_EQ(heard, std::vector<bool>{false});
    EXPECT_EQ(world.logged("SDK not initialized. Cannot load rewarded ad."), 1u);

    service.startSucceeds = true;
    ads.Initialize(); // second attempt
    world.run(1);
    EXPECT_EQ(heard, (std::vector<bool>{false, true}));

    service.answers = false;
    ads.ShowRewarded("coins");
    world.run(10);
    EXPECT_TRUE(ads.isAlive());
    ads.Dispose();
    ads.Dispose();
}

// Inputs to a new facade, and the requests that the service receives for them.
struct Sequence {
    const char* name;
    std::vector<std::string> inputs;
    Strings requests;
    size_t warnings = 0;
};
class Sequences : public Ads, public testing::WithParamInterface<Sequence> {};
TEST_P(Sequences, SendTheExpectedRequests) {
    auto& ads = facade({});
    ads.Initialize();
    world.run(1);
    service.requests.clear();
    service.length = 0.5f;
    for (const std::string& input : GetParam().inputs) {
        if (input == "show") ads.ShowInterstitial("A");
        if (input == "show rewarded") ads.ShowRewarded("A");
        if (input == "banner") ads.ShowBanner("B");
        if (input == "hide") ads.HideBanner("B");
        if (input == "wait") world.run(2);
        if (input == "faulty") service.loadError = [](AdFormat, const std::string&) { return "no ads today"; };
        if (input == "sound") service.loadError = nullptr;
    }
    EXPECT_EQ(service.requests, GetParam().requests);
    EXPECT_EQ(world.logged("No interstitial loaded") + world.logged("not ready for unit ID") +
                  world.logged("No banner loaded"),
              GetParam().warnings);
}
INSTANTIATE_TEST_SUITE_P(
    All, Sequences,
    testing::Values(Sequence{"LoadsAnUnknownUnitWithoutShowingIt", {"show", "wait"}, {"load Interstitial A"}, 1},
                    Sequence{"LoadsTheNextAdAfterShowingOne",
                             {"show", "wait", "show", "wait"},
                             {"load Interstitial A", "show Interstitial A", "load Interstitial A"},
                             1},
                    Sequence{"ShowsARewardedAdOnceItIsLoaded",
                             {"show rewarded", "show rewarded", "wait"},
                             {"load Rewarded A", "load Rewarded A", "show Rewarded A", "load Rewarded A"},
                             1},
                    Sequence{"ShowsAnAdOnceALoadSucceedsAfterFailures",
                             {"faulty", "show", "wait", "show", "wait", "sound", "show", "wait"},
                             {"load Interstitial A", "load Interstitial A", "load Interstitial A",
                              "show Interstitial A", "load Interstitial A"},
                             3},
                    Sequence{"CreatesBannersHidden",
                             {"hide", "banner", "wait", "banner", "banner", "hide", "hide"},
                             {"create Banner B", "show Banner B", "hide Banner B"},
                             2}),
    [](auto& sequence) { return sequence.param.name; });

// Both layers show the same unit; an ad that one of them shows doesn't reward the other.
TEST_F(Ads, RewardOnceAndOnlyTheLayerThatShowedTheAd) {
    auto& ads = facade({{"_rewardedAdUnitIds", {"coins"}}});
    auto& older =
        olderLayer({{"RewardedVideoAdUnitId", "general"}, {"androidConfig", {{"RewardedVideoAdUnitId", "coins"}}}});
    int paid = 0, completed = 0, closed = 0;
    Strings failures;
    ads.OnRewardedAdReceivedReward.add([&](std::string) { ++paid; });
    ads.Initialize();
    older.Initialize();
    world.run(1);
    EXPECT_EQ(timesAsked("load Rewarded general"), 0u);
    auto showOlder = [&] {
        older.ShowRewardedVideo([&](bool seen) { completed += seen; }, nullptr, [&] { ++closed; },
                                [&](std::string why) { failures.push_back(why); });
    };

    ads.ShowRewarded("coins");
    showOlder(); // in the same frame, so the other ad is already shown
    world.run(8);
    EXPECT_EQ(std::tuple(paid, completed, closed), std::tuple(1, 0, 0));
    EXPECT_EQ(failures, Strings{"Rewarded video display failed: another ad is shown"});

    showOlder();
    world.run(8);
    EXPECT_EQ(std::tuple(paid, completed, closed), std::tuple(1, 1, 1));

    // The service reports the reward after the ad was closed, and twice.
    int number = 0;
    service.onNews.add([&](const AdEvent& news) { number = news.show; });
    ads.ShowRewarded("coins");
    world.run(1);
    service.close(); // before the ad's end
    EXPECT_EQ(paid, 1);
    for (int i = 0; i < 2; ++i)
        service.onNews.raise({.format = AdFormat::Rewarded, .what = AdNews::Rewarded, .unit = "coins", .show = number});
    EXPECT_EQ(paid, 2);
    EXPECT_EQ(completed, 1);
}

TEST_F(Ads, TheOlderLayerReportsWhyThereIsNoAd) {
    auto& older = olderLayer({{"InterstitialAdUnitId", "A"},
                              {"androidConfig", {{"InterstitialAdUnitId", "B"}}},
                              {"HasUserConsent", false},
                              {"RewardedVideoAdUnitId", "C"},
                              {"IsAgeRestrictedUser", true}});
    Strings told;
    auto show = [&] { older.ShowInterstitial(nullptr, nullptr, [&](std::string why) { told.push_back(why); }); };
    show();
    older.Initialize();
    world.run(0.3);
    EXPECT_LT(firstAsked("no consent"), firstAsked("load Interstitial B"));
    EXPECT_LT(firstAsked("do not sell"), firstAsked("load Interstitial B"));
    show();
    EXPECT_EQ(told, (Strings{"广告SDK未初始化", "插屏广告未准备好"}));
    EXPECT_EQ(timesAsked("load Interstitial A"), 0u); // the Android unit replaces the general one
    size_t loads = timesAsked("load Rewarded C");
    older.ShowRewardedVideo(nullptr, nullptr, nullptr, [&](std::string why) { told.push_back(why); });
    EXPECT_EQ(told.back(), "激励视频广告未准备好");
    EXPECT_EQ(timesAsked("load Rewarded C"), loads + 1) << "otherwise there is never an ad after a failed load";
    Ref<AdsPlugin::AdsManager> second = world.create("Second").add<AdsPlugin::AdsManager>();
    world.frames(1);
    EXPECT_FALSE(second);
    EXPECT_EQ(AdsPlugin::AdsManager::Instance->get(), &older);
}

TEST_F(Ads, TheBridgeReportsThePastResultToALateCallback) {
    SceneObject& room = world.create("Room");
    Ref<AdsPluginBridge> bridge = world.create("Bridge", &room).add<AdsPluginBridge>();
    bridge->Initialize();
    world.run(0.1);
    world.removeScene(room.sceneName); // the player goes to another room
    ASSERT_TRUE(bridge);
    service.startSucceeds = false;
    olderLayer({{"InterstitialAdUnitId", "A"}});
    world.run(1);
    std::vector<bool> told;
    bridge->SetInitializedCallback([&](bool succeeded) { told.push_back(succeeded); });
    EXPECT_EQ(told, std::vector<bool>{false});
}

TEST_F(Ads, TheDispatcherRunsActionsOfOtherThreadsOnTheMainThread) {
    AdsMainThreadDispatcher::CheckDispatcher();
    auto main = std::this_thread::get_id();
    int ran = 0;
    auto count = [&] { ran += std::this_thread::get_id() == main; };
    AdsMainThreadDispatcher::Enqueue([&] {
        AdsMainThreadDispatcher::Enqueue(count);
        // An action may wait for a thread that enqueues another one.
        std::jthread([&] { AdsMainThreadDispatcher::Enqueue(count); });
    });
    world.frames(1);
    EXPECT_EQ(ran, 2);
}

TEST_F(Ads, TheQuitPanelPausesTheGameOnlyWhileItIsShown) {
    world.clock.scale = 0.5f;
    SceneObject& panel = world.create("Quit");
    panel.add<UIQuitPanel>();
    world.frames(1);
    EXPECT_EQ(world.clock.scale, 0);
    panel.setActive(false);
    EXPECT_EQ(world.clock.scale, 0.5f);
    panel.setActive(true);
    EXPECT_EQ(world.clock.scale, 0);
    panel.get<UIQuitPanel>()->OnQuitClick();
    EXPECT_TRUE(world.isOver());
    panel.destroy();
    world.frames(1);
    EXPECT_EQ(world.clock.scale, 0.5f);
}

// The pause menu, an ad and a question can overlap in any order.
TEST_F(Ads, TimeRunsAgainOnceNothingPausesIt) {
    world.clock.scale = 0.5f;
    std::optional<TimeStop> ad(world), question(world);
    ad.reset();
    EXPECT_EQ(world.clock.scale, 0);
    question.reset();
    EXPECT_EQ(world.clock.scale, 0.5f);

    ad.emplace(world);
    GameUtility::PauseGame();
    GameUtility::PauseGame();
    GameUtility::ResumeGame();
    EXPECT_EQ(world.clock.scale, 0);
    GameUtility::PauseGame();
    ad.reset();
    EXPECT_EQ(world.clock.scale, 0);
    GameUtility::ResumeGame();
    EXPECT_EQ(world.clock.scale, 1);

    GameUtility::PauseGame();
    world.clock.scale = 1; // a script resumes the game through the time scale
    ad.emplace(world);
    ad.reset();
    EXPECT_EQ(world.clock.scale, 1);

    ad.emplace(world);
    Vm vm;
    vm.run("engine.Time.scale = 0.25"); // a script starts slow motion while the ad is shown
    EXPECT_EQ(world.clock.scale, 0);
    ad.reset();
    EXPECT_EQ(world.clock.scale, 0.25f);
}

TEST_F(Ads, AnAdFollowsThePlayerAndEndsWhenItsPanelIsHidden) {
    content().addFolder(SOURCE_FOLDER "/content");
    SceneObject& eyes = world.create("Eyes");
    eyes.setTag("MainCamera");
    eyes.add<Camera>();
    service.adTemplate = "ui/ad";
    service.bannerTemplate = "ui/banner";
    for (bool isShown : {true, false}) {
        isShown ? service.showBanner("edge") : service.hideBanner("edge");
        world.frames(1);
        EXPECT_EQ(eyes.descendant("Banner(Clone)") != nullptr, isShown);
    }
    service.load(AdFormat::Rewarded, "coins");
    world.run(1);
    std::vector<AdNews> heard;
    service.onNews.add([&](const AdEvent& news) { heard.push_back(news.what); });
    service.show(AdFormat::Rewarded, "coins");
    world.run(1);
    auto* panel = world.first<AdPanel>();
    ASSERT_TRUE(panel);
    EXPECT_EQ(world.clock.scale, 0);
    eyes.setPose({{20, 0, 5}, euler({60, 0, 0})}); // the player enters another scene and looks at the floor
    world.frames(2);
    Vector3 corner = Camera::main()->worldToViewportPoint(panel->object().toWorld({450, 280, 0}));
    EXPECT_TRUE(corner.x > 0.5f && corner.x < 1 && corner.y > 0.5f && corner.y < 1 &&
                std::max(corner.x, corner.y) > 0.9f)
        << format("{0}", corner);
    world.part<Input>().connect(InputDevice::Head, "headset"); // the player puts on a headset
    world.frames(2);
    EXPECT_NEAR(distance(panel->object().position(), eyes.position()), panel->distance, 0.01f);

    world.run(5); // watched to the end: the reward is due even if the player quits instead of closing the ad
    EXPECT_EQ(heard, (std::vector{AdNews::Displayed, AdNews::RevenuePaid, AdNews::Rewarded}));
    panel->object().setActive(false); // as a script that hides all panels does
    EXPECT_EQ(world.clock.scale, 1);
    world.frames(2);
    EXPECT_FALSE(service.currentAd());
    EXPECT_FALSE(world.first<AdPanel>());
    EXPECT_EQ(heard, (std::vector{AdNews::Displayed, AdNews::RevenuePaid, AdNews::Rewarded, AdNews::Hidden}));
}

TEST_F(Ads, BothLayersCanBeInitializedAgain) {
    auto& ads = facade({{"_rewardedAdUnitIds", {"coins"}}});
    Strings loaded;
    ads.OnRewardedAdLoaded.add([&](std::string unit) { loaded.push_back(unit); });
    for (size_t times : {1, 2}) {
        ads.Initialize();
        world.run(1);
        EXPECT_EQ(loaded.size(), times);
        ads.Dispose();
    }

    auto older = make<AdsPlugin::Providers::MediationAdsProvider>();
    std::vector<bool> told;
    for (bool startSucceeds : {false, true}) {
        service.startSucceeds = startSucceeds;
        older->Initialize("", [&](bool succeeded) { told.push_back(succeeded); });
        world.run(1);
    }
    EXPECT_EQ(told, (std::vector{false, true}));
}

TEST_F(Ads, ThePauseMenuHasADebugButtonInTestMode) {
    for (bool isTest : {false, true}) {
        auto& ads = facade({{"_enableTestMode", isTest}});
        SceneObject &panel = world.create("Pause"), &button = world.create("Debug", &panel);
        panel.setActive(false);
        auto& menu = panel.add<UIPausePanel>();
        menu._debugButtonGo = button;
        panel.setActive(true);
        world.frames(1);
        EXPECT_EQ(button.isActive(), isTest);
        ads.Initialize();
        world.run(1);
        menu.OnDebugClick();
        EXPECT_EQ(timesAsked("debugger"), size_t(isTest));
        menu.InitCallBack([&] { menu.RemoveCallBack(); }, {});
        menu.OnResumeClick();
        menu.OnResumeClick();
        panel.destroyNow();
        ads.object().destroyNow();
    }
}
