/*
 * Runs an ad provider for lists of ad units and repeats its events as the manager's own, so
 * listeners don't depend on the provider object, which can be replaced. `Initialize` makes the
 * provider, subscribes and starts it; the result travels through a relay to `onProviderStarted`,
 * which preloads the configured units. `relays` holds the keys of these subscriptions and is empty
 * before the first start and after `Dispose`. Show and hide calls go through only while the
 * provider is initialized.
 */
#include "game/ads/ads_manager2.h"

#include "game/ads/ads_provider_mediation.h"

using namespace engine;

namespace Varnholt::Framework {

void AdsManager2::Initialize() {
    bool isSubscribed = !relays.empty(); // false after `Dispose`
    // On the first call `relays` is empty, so the test stops before it reaches the null
    // `provider`. `Dispose` during a start removes the relay that would reset `isStarting`;
    // checking the subscriptions first keeps that leftover true from blocking a new start.
    if (isSubscribed && (isStarting || provider->IsInitialized()))
        return; // a second provider would raise every event twice
    logInfo("[AdsManager] Attempting initialize AdsManager...");
    if (provider) { // left by a failed start, or by `Dispose`
        UnregisterProviderEvents();
        provider->Dispose();
    }
    provider = make<AdsProviderMediation>();
    RegisterProviderEvents();
    // Removing first keeps a single registration however often this runs, and adding restores it
    // after `ClearAllProviderEvents`.
    OnProviderInitialized.remove(*this, &AdsManager2::onProviderStarted);
    OnProviderInitialized.add(*this, &AdsManager2::onProviderStarted);
    isStarting = true;
    provider->Initialize(AppId());
}

void AdsManager2::RegisterProviderEvents() {
    // Turns the provider's event into the manager's event of the same name, which
    // `onProviderStarted` listens to. `isStarting` is reset first, so listeners see the start as
    // finished.
    relays.push_back(provider->OnProviderInitialized.add(*this, [this](bool succeeded) {
        isStarting = false;
        if (succeeded) InitPrivacySettings(); // before the event, because its listeners may request an ad
        OnProviderInitialized.raise(succeeded);
    }));
    // An entry points to an event member that provider and manager both have, so one value picks
    // the source and the target. The lambda captures it by value, because the loop variable is
    // gone when the event arrives.
    for (auto event : units)
        relays.push_back(
            (provider->*event).add(*this, [this, event](std::string unit) { (this->*event).raise(unit); }));
    for (auto event : creatives)
        relays.push_back((provider->*event).add(*this, [this, event](std::string unit, std::string creative) {
            (this->*event).raise(unit, creative);
        }));
}

void AdsManager2::UnregisterProviderEvents() {
    // `relays` doesn't record which event a key came from, so each key is tried on all of them.
    // Callers make sure that there is a provider.
    for (const ListenerKey& relay : relays) {
        provider->OnProviderInitialized.removeKey(relay);
        for (auto event : units) (provider->*event).removeKey(relay);
        for (auto event : creatives) (provider->*event).removeKey(relay);
    }
    relays.clear();
}

void AdsManager2::onProviderStarted(bool succeeded) {
    if (succeeded) logInfo("[AdsManager] AdsProvider initialized.");
    else logError("[AdsManager] Failed to initialize AdsProvider.");
    PreloadAds();
    OnManagerInitialized.raise(succeeded);
}

// Also brings over values that were set before there was a provider, when the setters could only
// store them.
void AdsManager2::InitPrivacySettings() {
    provider->SetHasUserConsent(_hasUserConsent);
    provider->SetIsAgeRestrictedUser(_isAgeRestrictedUser);
}

void AdsManager2::PreloadAds() {
    auto each = [this](const std::vector<std::string>& ids, void (IAdsProvider2::*load)(const std::string&)) {
        // Loops over a copy, so a change to the list during a load call can't break the iteration.
        // An Android list with one empty id is chosen over the general list and then skipped here,
        // so that format requests nothing.
        for (const std::string& id : std::vector(ids))
            if (!id.empty()) (provider->*load)(id);
    };
    each(BannerAdUnitIds(), &IAdsProvider2::LoadBanner);
    each(InterstitialAdUnitIds(), &IAdsProvider2::LoadInterstitial);
    each(RewardedAdUnitIds(), &IAdsProvider2::LoadRewarded);
}

// A list for Android takes precedence even if it only contains an empty id, which disables the ad format on Android.
static const std::vector<std::string>& preferAndroid(const std::vector<std::string>& android,
                                                     const std::vector<std::string>& general) {
    // Picks one whole list and doesn't merge them: Android {"a"} with general {"b", "c"} gives
    // just "a".
    return android.empty() ? general : android;
}

const std::vector<std::string>& AdsManager2::BannerAdUnitIds() const {
    return preferAndroid(_bannerAdUnitIdsAndroid, _bannerAdUnitIds);
}
const std::vector<std::string>& AdsManager2::InterstitialAdUnitIds() const {
    return preferAndroid(_interstitialAdUnitIdsAndroid, _interstitialAdUnitIds);
}
const std::vector<std::string>& AdsManager2::RewardedAdUnitIds() const {
    return preferAndroid(_rewardedAdUnitIdsAndroid, _rewardedAdUnitIds);
}

bool AdsManager2::isReady(const char* what) const {
    // Tests whether the provider has started, not whether an ad is loaded. `what` completes the
    // message: "show banner" logs "Failed to show banner ad."
    if (provider && provider->IsInitialized()) return true;
    logWarning("[AdsManager] Failed to {0} ad. AdsProvider is not initialized.", what);
    return false;
}

void AdsManager2::ShowBanner(const std::string& id) {
    if (isReady("show banner")) provider->ShowBanner(id);
}
void AdsManager2::HideBanner(const std::string& id) {
    if (isReady("hide banner")) provider->HideBanner(id);
}
void AdsManager2::ShowInterstitial(const std::string& id) {
    if (isReady("show interstitial")) provider->ShowInterstitial(id);
}
void AdsManager2::ShowRewarded(const std::string& id) {
    if (isReady("show rewarded")) provider->ShowRewarded(id);
}
void AdsManager2::ShowAdDebugView() {
    // Opens the debugger through the world's `AdService`, not the provider. Without test mode the
    // call does nothing and logs nothing.
    if (_enableTestMode && provider && provider->IsInitialized()) world().part<AdService>().openDebugger();
}

void AdsManager2::SetUserConsent(bool hasUserConsent) {
    _hasUserConsent = hasUserConsent;
    if (provider) provider->SetHasUserConsent(hasUserConsent);
}

void AdsManager2::SetAgeRestrictedUser(bool isAgeRestrictedUser) {
    _isAgeRestrictedUser = isAgeRestrictedUser;
    if (provider) provider->SetIsAgeRestrictedUser(isAgeRestrictedUser);
}

// This also detaches `onProviderStarted`, which `Initialize` adds back when it makes a provider.
// `OnManagerInitialized` keeps its listeners, and the relays stay, so listeners added later still
// get events.
void AdsManager2::ClearAllProviderEvents() {
    OnProviderInitialized.clear();
    for (auto event : units) (this->*event).clear();
    for (auto event : creatives) (this->*event).clear();
}

void AdsManager2::Dispose() {
    ServiceBase::Dispose();
    // The provider is only disconnected here; the next `Initialize` still finds it and disposes of
    // it before making another.
    if (provider) UnregisterProviderEvents();
}

}

using namespace Varnholt::Framework;
DESCRIBE_ENUM(Varnholt::Framework::AdsManager2::BannerPosition, Top, Bottom, TopLeft, TopRight, BottomLeft,
              BottomRight);
DESCRIBE(Varnholt::Framework::AdsManager2::ABTestParameter, Record) { FIELDS(Key, Value); }

DESCRIBE(Varnholt::Framework::AdsManager2::ABTestingConfig, Record) {
    FIELDS(InterstitialInterval, BannerPosition, RewardMultiplier, CustomParameters);
}

DESCRIBE(Varnholt::Framework::AdsManager2, ServiceBase) {
    PROPERTIES(Instance);
    FIELDS(_appId, _bannerAdUnitIds, _interstitialAdUnitIds, _rewardedAdUnitIds, _hasUserConsent, _isAgeRestrictedUser,
           _enableABTesting, _abTestingVariant, _abTestingConfig, _enableTestMode, _testDeviceIds, _appIdAndroid,
           _bannerAdUnitIdsAndroid, _interstitialAdUnitIdsAndroid, _rewardedAdUnitIdsAndroid);
    EVENTS(OnManagerInitialized, OnProviderInitialized, OnBannerAdLoaded, OnBannerAdLoadFailed, OnBannerAdClicked,
           OnBannerAdRevenuePaid, OnBannerAdExpanded, OnBannerAdCollapsed, OnBannerAdReviewCreativeIdGenerated,
           OnInterstitialAdLoaded, OnInterstitialAdLoadFailed, OnInterstitialAdDisplayed, OnInterstitialAdDisplayFailed,
           OnInterstitialAdHidden, OnInterstitialAdClicked, OnInterstitialAdRevenuePaid,
           OnInterstitialExpiredAdReloaded, OnInterstitialAdReviewCreativeIdGenerated, OnRewardedAdLoaded,
           OnRewardedAdLoadFailed, OnRewardedAdDisplayed, OnRewardedAdDisplayFailed, OnRewardedAdHidden,
           OnRewardedAdClicked, OnRewardedAdRevenuePaid, OnRewardedAdReceivedReward);
    // The ids here are the resolved ones, after the choice between Android and general, while the
    // fields above hold both sets as entered.
    PROPERTIES(EnableTestMode, AppId, BannerAdUnitIds, InterstitialAdUnitIds, RewardedAdUnitIds);
    METHODS(Initialize, ShowBanner, HideBanner, ShowInterstitial, ShowRewarded, ShowAdDebugView, SetUserConsent,
            SetAgeRestrictedUser, ClearAllProviderEvents);
}
