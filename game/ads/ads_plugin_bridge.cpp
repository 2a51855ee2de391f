#include "game/ads/ads_plugin_bridge.h"

using namespace engine;

namespace AdsPlugin {

static AdsManager* manager() { return AdsManager::Instance->get(); }

void AdsPluginBridge::onCreate() {
    if (*Instance && *Instance != this) return object().destroy();
    Instance = this;
    object().survivesScenes = true;
    start(RegisterEventsEx());
}
Routine AdsPluginBridge::RegisterEventsEx() {
    co_await until([] { return manager() != nullptr; });
    RegisterEvents();
}
Routine AdsPluginBridge::InitializeAdsManager() {
    co_await until([] { return manager() != nullptr; });
    manager()->InitializeProvider();
}

// The callbacks are looked up when something happens: they may be set at any time.
void AdsPluginBridge::RegisterEvents() {
    AdsManager& ads = *manager();
    ads.OnInitialized.add(*this, [this](bool succeeded) {
        _bInitialized = succeeded;
        callbacks._onInitialized(succeeded);
    });
    auto relay = [this](Event<>& event, VoidCallback Callbacks::*to) {
        event.add(*this, [this, to] { (callbacks.*to)(); });
    };
    auto relayFailure = [this](Event<std::string>& event, StringCallback Callbacks::*to) {
        event.add(*this, [this, to](std::string why) { (callbacks.*to)(why); });
    };
    relay(ads.OnBannerLoaded, &Callbacks::_onBannerLoaded);
    relayFailure(ads.OnBannerFailed, &Callbacks::_onBannerFailed);
    relay(ads.OnInterstitialLoaded, &Callbacks::_onInterstitialLoaded);
    relayFailure(ads.OnInterstitialFailed, &Callbacks::_onInterstitialFailed);
    relay(ads.OnRewardedVideoLoaded, &Callbacks::_onRewardedLoaded);
    relayFailure(ads.OnRewardedVideoFailed, &Callbacks::_onRewardedFailed);
}

void AdsPluginBridge::SetInitializedCallback(BoolCallback callback) {
    if (_bInitialized) callback(*_bInitialized);
    else callbacks._onInitialized = std::move(callback);
}
void AdsPluginBridge::SetBannerCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks._onBannerLoaded = std::move(onLoaded);
    callbacks._onBannerFailed = std::move(onFailed);
}
void AdsPluginBridge::SetInterstitialCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks._onInterstitialLoaded = std::move(onLoaded);
    callbacks._onInterstitialFailed = std::move(onFailed);
}
void AdsPluginBridge::SetRewardedVideoCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks._onRewardedLoaded = std::move(onLoaded);
    callbacks._onRewardedFailed = std::move(onFailed);
}
void AdsPluginBridge::ClearAllCallbacks() { callbacks = {}; }

void AdsPluginBridge::ShowInterstitial(VoidCallback onShown, VoidCallback onClosed, StringCallback onFailed) {
    callbacks._onInterstitialShown = std::move(onShown);
    callbacks._onInterstitialClosed = std::move(onClosed);
    callbacks._onInterstitialShowFailed = std::move(onFailed);
    if (!manager()) return callbacks._onInterstitialShowFailed("广告SDK未初始化");
    manager()->ShowInterstitial(
        [self = Ref(this)] {
            if (self) self->callbacks._onInterstitialShown();
        },
        [self = Ref(this)] {
            if (self) self->callbacks._onInterstitialClosed();
        },
        [self = Ref(this)](std::string why) {
            if (self) self->callbacks._onInterstitialShowFailed(why);
        });
}
void AdsPluginBridge::ShowRewardedVideo(BoolCallback onCompleted, VoidCallback onShown, VoidCallback onClosed,
                                        StringCallback onFailed) {
    callbacks._onRewardedCompleted = std::move(onCompleted);
    callbacks._onRewardedShown = std::move(onShown);
    callbacks._onRewardedClosed = std::move(onClosed);
    callbacks._onRewardedShowFailed = std::move(onFailed);
    if (!manager()) return callbacks._onRewardedShowFailed("广告SDK未初始化");
    manager()->ShowRewardedVideo(
        [self = Ref(this)](bool completed) {
            if (self) self->callbacks._onRewardedCompleted(completed);
        },
        [self = Ref(this)] {
            if (self) self->callbacks._onRewardedShown();
        },
        [self = Ref(this)] {
            if (self) self->callbacks._onRewardedClosed();
        },
        [self = Ref(this)](std::string why) {
            if (self) self->callbacks._onRewardedShowFailed(why);
        });
}
bool AdsPluginBridge::IsInterstitialReady() const { return manager() && manager()->IsInterstitialReady(); }
bool AdsPluginBridge::IsRewardedVideoReady() const { return manager() && manager()->IsRewardedVideoReady(); }
void AdsPluginBridge::SetUserConsent(bool hasConsent) {
    if (manager()) manager()->SetUserConsent(hasConsent);
}
void AdsPluginBridge::SetAgeRestrictedUser(bool isAgeRestricted) {
    if (manager()) manager()->SetAgeRestrictedUser(isAgeRestricted);
}

// --- the dispatcher

AdsMainThreadDispatcher& AdsMainThreadDispatcher::Instance() {
    if (!*_instance) World::current().create("AdsMainThreadDispatcher").add<AdsMainThreadDispatcher>();
    return **_instance;
}
void AdsMainThreadDispatcher::onEnable() {
    if (*_instance && *_instance != this) return object().destroyNow();
    if (!*_instance) logInfo("AdsMainThreadDispatcher initialized.");
    _instance = this;
    object().survivesScenes = true;
}
void AdsMainThreadDispatcher::Enqueue(std::function<void()> action) {
    std::lock_guard guard(lock);
    _executionQueue.push_back(std::move(action));
}
// What an action hands over is run in the same frame. The lock is not held meanwhile: others may hand over at any time.
void AdsMainThreadDispatcher::onFrame() {
    while (true) {
        std::unique_lock guard(lock);
        if (_executionQueue.empty()) return;
        std::function<void()> action = std::move(_executionQueue.front());
        _executionQueue.pop_front();
        guard.unlock();
        action();
    }
}

}

using namespace AdsPlugin;
DESCRIBE(AdsPlugin::AdsPluginBridge, Component) {
    readOnly<&Self::Instance>("Instance");
    method<&Self::Initialize>("Initialize");
    method<&Self::SetInitializedCallback>("SetInitializedCallback");
    method<&Self::SetBannerCallbacks>("SetBannerCallbacks");
    method<&Self::SetInterstitialCallbacks>("SetInterstitialCallbacks");
    method<&Self::SetRewardedVideoCallbacks>("SetRewardedVideoCallbacks");
    method<&Self::ShowInterstitial>("ShowInterstitial");
    method<&Self::ShowRewardedVideo>("ShowRewardedVideo");
    method<&Self::IsInterstitialReady>("IsInterstitialReady");
    method<&Self::IsRewardedVideoReady>("IsRewardedVideoReady");
    method<&Self::SetUserConsent>("SetUserConsent");
    method<&Self::SetAgeRestrictedUser>("SetAgeRestrictedUser");
    method<&Self::ClearAllCallbacks>("ClearAllCallbacks");
    method<&Self::ShowBanner>("ShowBanner");
    method<&Self::HideBanner>("HideBanner");
}
DESCRIBE(AdsPlugin::AdsMainThreadDispatcher, Component) {
    method<&Self::Instance>("Instance");
    method<&Self::Exists>("Exists");
    method<&Self::CheckDispatcher>("CheckDispatcher");
    method<&Self::Enqueue>("Enqueue");
}
