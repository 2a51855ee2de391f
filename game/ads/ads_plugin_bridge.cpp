/*
 * Lets callers set ad callbacks and request a start before the ad manager exists, and separately
 * runs queued functions in the frame loop. On creation the bridge waits for a manager and
 * subscribes to its events; `Initialize` waits in the same way and then starts the provider.
 * Callbacks are kept in one set and read at the moment of use, so setting or clearing them also
 * affects an ad that is already open. The dispatcher shares no state with the bridge: threads add
 * to a static queue under a lock, and `onFrame` empties it.
 */
#include "game/ads/ads_plugin_bridge.h"

using namespace engine;

namespace AdsPlugin {

static AdsManager* manager() { return AdsManager::Instance->get(); }

static void keepForAllScenes(SceneObject& object) {
    object.setParent(nullptr); // a child would be destroyed with its scene
    object.survivesScenes = true;
}

void AdsPluginBridge::onCreate() {
    // A second bridge leaves before it subscribes, so events aren't forwarded twice.
    if (*Instance && *Instance != this) return object().destroy();
    Instance = this;
    keepForAllScenes(object());
    // Subscribing doesn't depend on `Initialize`, so the bridge also hears of a start that other
    // code triggers.
    start(RegisterEventsEx());
}

Routine AdsPluginBridge::RegisterEventsEx() {
    co_await until([] { return manager() != nullptr; });
    RegisterEvents();
}

Routine AdsPluginBridge::InitializeAdsManager() {
    // An early call isn't lost: it takes effect once a manager appears.
    co_await until([] { return manager() != nullptr; });
    manager()->InitializeProvider();
}

// Looks up the callbacks only when an event is raised, because they may be set at any time.
void AdsPluginBridge::RegisterEvents() {
    AdsManager& ads = *manager();
    ads.OnInitialized.add(*this, [this](bool succeeded) {
        // Stored before the callback runs, so that a call of `SetInitializedCallback` from inside
        // it gets the result at once.
        initialized = succeeded;
        callbacks.onInitialized(succeeded);
    });
    auto relay = [this](Event<>& event, VoidCallback Callbacks::*to) {
        event.add(*this, [this, to] { (callbacks.*to)(); });
    };
    auto relayFailure = [this](Event<std::string>& event, StringCallback Callbacks::*to) {
        event.add(*this, [this, to](std::string why) { (callbacks.*to)(why); });
    };
    relay(ads.OnBannerLoaded, &Callbacks::onBannerLoaded);
    relayFailure(ads.OnBannerFailed, &Callbacks::onBannerFailed);
    relay(ads.OnInterstitialLoaded, &Callbacks::onInterstitialLoaded);
    relayFailure(ads.OnInterstitialFailed, &Callbacks::onInterstitialFailed);
    relay(ads.OnRewardedVideoLoaded, &Callbacks::onRewardedLoaded);
    relayFailure(ads.OnRewardedVideoFailed, &Callbacks::onRewardedFailed);
}

void AdsPluginBridge::SetInitializedCallback(BoolCallback callback) {
    // Tests whether there is a result, not whether it is true: after a failed start the callback
    // gets false at once. A callback called here isn't stored, so it doesn't hear the result of a
    // later start.
    if (initialized) callback(*initialized);
    else callbacks.onInitialized = std::move(callback);
}

void AdsPluginBridge::SetBannerCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks.onBannerLoaded = std::move(onLoaded);
    callbacks.onBannerFailed = std::move(onFailed);
}

void AdsPluginBridge::SetInterstitialCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks.onInterstitialLoaded = std::move(onLoaded);
    callbacks.onInterstitialFailed = std::move(onFailed);
}

void AdsPluginBridge::SetRewardedVideoCallbacks(VoidCallback onLoaded, StringCallback onFailed) {
    callbacks.onRewardedLoaded = std::move(onLoaded);
    callbacks.onRewardedFailed = std::move(onFailed);
}

// The subscriptions and `initialized` stay, so callbacks set afterwards work as before. Those of
// an ad that is still open are dropped too.
void AdsPluginBridge::ClearAllCallbacks() { callbacks = {}; }

void AdsPluginBridge::ShowInterstitial(VoidCallback onShown, VoidCallback onClosed, StringCallback onFailed) {
    // There is one slot for each callback, so a second call replaces those of the first, even
    // while its ad is open. They are stored before the manager is checked, because the failure is
    // reported through the stored one.
    callbacks.onInterstitialShown = std::move(onShown);
    callbacks.onInterstitialClosed = std::move(onClosed);
    callbacks.onInterstitialShowFailed = std::move(onFailed);
    if (!manager()) return callbacks.onInterstitialShowFailed("广告SDK未初始化");
    manager()->ShowInterstitial(
        [self = Ref(this)] {
            if (self) self->callbacks.onInterstitialShown();
        },
        [self = Ref(this)] {
            if (self) self->callbacks.onInterstitialClosed();
        },
        [self = Ref(this)](std::string why) {
            if (self) self->callbacks.onInterstitialShowFailed(why);
        });
}

void AdsPluginBridge::ShowRewardedVideo(BoolCallback onCompleted, VoidCallback onShown, VoidCallback onClosed,
                                        StringCallback onFailed) {
    // These slots are separate from the interstitial ones, so requesting one kind of ad doesn't
    // replace the callbacks of the other.
    callbacks.onRewardedCompleted = std::move(onCompleted);
    callbacks.onRewardedShown = std::move(onShown);
    callbacks.onRewardedClosed = std::move(onClosed);
    callbacks.onRewardedShowFailed = std::move(onFailed);
    if (!manager()) return callbacks.onRewardedShowFailed("广告SDK未初始化");
    manager()->ShowRewardedVideo(
        [self = Ref(this)](bool completed) {
            if (self) self->callbacks.onRewardedCompleted(completed);
        },
        [self = Ref(this)] {
            if (self) self->callbacks.onRewardedShown();
        },
        [self = Ref(this)] {
            if (self) self->callbacks.onRewardedClosed();
        },
        [self = Ref(this)](std::string why) {
            if (self) self->callbacks.onRewardedShowFailed(why);
        });
}

bool AdsPluginBridge::IsInterstitialReady() const { return manager() && manager()->IsInterstitialReady(); }
bool AdsPluginBridge::IsRewardedVideoReady() const { return manager() && manager()->IsRewardedVideoReady(); }
// The bridge doesn't keep the value, so the call has an effect only once there is a manager.
void AdsPluginBridge::SetUserConsent(bool hasConsent) {
    if (manager()) manager()->SetUserConsent(hasConsent);
}
void AdsPluginBridge::SetAgeRestrictedUser(bool isAgeRestricted) {
    if (manager()) manager()->SetAgeRestrictedUser(isAgeRestricted);
}

// --- the dispatcher

AdsMainThreadDispatcher& AdsMainThreadDispatcher::Instance() {
    // Only `onEnable` sets `instance`, so the return relies on `add` having led to it.
    if (!*instance) World::current().create("AdsMainThreadDispatcher").add<AdsMainThreadDispatcher>();
    return **instance;
}

void AdsMainThreadDispatcher::onEnable() {
    if (*instance && *instance != this) return object().destroyNow();
    // Enabling the same dispatcher again logs nothing, as `instance` already refers to it.
    if (!*instance) logInfo("AdsMainThreadDispatcher initialized.");
    instance = this;
    keepForAllScenes(object());
}

void AdsMainThreadDispatcher::Enqueue(std::function<void()> action) {
    // Doesn't create a dispatcher. The queue is static, so actions can be added before there is
    // one and wait for its first frame.
    std::lock_guard guard(lock);
    actions.push_back(std::move(action));
}

// Runs all enqueued actions. The lock isn't held while an action runs, so that the action can enqueue others, which run
// in the same frame.
void AdsMainThreadDispatcher::onFrame() {
    // Actions run in the order they were added: with A and B queued and A adding C, one call runs
    // A, B, C.
    while (true) {
        std::unique_lock guard(lock);
        if (actions.empty()) return;
        // Moved out first, because `pop_front` destroys the element in the queue.
        std::function<void()> action = std::move(actions.front());
        actions.pop_front();
        guard.unlock();
        action();
    }
}

}

using namespace AdsPlugin;
DESCRIBE(AdsPlugin::AdsPluginBridge, Component) {
    readOnly<&Self::Instance>("Instance");
    METHODS(Initialize, SetInitializedCallback, SetBannerCallbacks, SetInterstitialCallbacks, SetRewardedVideoCallbacks,
            ShowInterstitial, ShowRewardedVideo, IsInterstitialReady, IsRewardedVideoReady, SetUserConsent,
            SetAgeRestrictedUser, ClearAllCallbacks, ShowBanner, HideBanner);
}

DESCRIBE(AdsPlugin::AdsMainThreadDispatcher, Component) { METHODS(Instance, Exists, CheckDispatcher, Enqueue); }
