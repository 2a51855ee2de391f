/*
 * Turns requests for ad units into calls of the shared ad service, and the service's news back
 * into the provider's events. Requests to load or show are refused until the service has reported
 * a successful start. After that, each unit gets a wrapper on its first load, and later calls find
 * the wrapper by the unit's id. News runs through a table that gives the log text and the event to
 * raise, and then through `followUp`, which shows ads that were waited for and reloads closed
 * ones. Rewards are matched to shows by the number that the service gives each show.
 */
#include "game/ads/ads_provider_mediation.h"

using namespace engine;

static AdService& service() { return World::current().part<AdService>(); }

namespace Varnholt::Framework {

// Creates the service's banner at once, so constructing a wrapper has an effect outside this
// object. Copying or moving one doesn't create another banner.
BannerWrapper::BannerWrapper(const std::string& adUnitId, Color background) : unit(adUnitId) {
    service().createBanner(adUnitId, background);
}
void BannerWrapper::Show() {
    // The exchange sets the flag and tests its old value in one step, so a second `Show` without a
    // `Hide` between them doesn't reach the service.
    if (!std::exchange(IsShowing, true)) service().showBanner(unit);
}
void BannerWrapper::Hide() {
    if (std::exchange(IsShowing, false)) service().hideBanner(unit);
}

void BannerWrapper::Destroy() {
    // Doesn't look at `IsShowing`, since a hidden banner exists in the service, too. Clearing the
    // flag makes a later `Hide` do nothing.
    service().destroyBanner(unit);
    IsShowing = false;
}

bool FullScreenWrapper::IsReady() const { return service().isReady(format, unit); }

void FullScreenWrapper::Load(bool showOnLoaded) {
    service().load(format, unit);
    // Overwrites the earlier wish: `Load(false)` cancels a show that an earlier `Load(true)` was
    // waiting for.
    showWhenLoaded = showOnLoaded;
}

int FullScreenWrapper::Show() {
    if (IsReady()) {
        // The wish to show is fulfilled now. If it stayed set, the next `Loaded` news of this unit
        // would show another ad that nobody asked for.
        showWhenLoaded = false;
        return service().show(format, unit);
    }
    const char* pattern =
        format == AdFormat::Rewarded
            ? "[MediationRewardedWrapper] Rewarded ad not ready for unit ID: {0}, trying to reload."
            : "[MediationInterstitialWrapper] Interstitial ad not ready for unit ID: {0}, trying to reload.";
    logWarning(pattern, unit);
    // The ad is shown later by `followUp`, when the news of its loading arrives. A failed load
    // leaves the wish in place, so it holds for the next successful one.
    Load(true);
    return 0;
}

// --- start and end

void AdsProviderMediation::Initialize(const std::string&) { // the ad service has its own application id
    if (isInitialized) {
        logWarning("[AdsProviderMediation] Already initialized.");
        // Listeners get an answer to each call, even if there is nothing left to start.
        return OnProviderInitialized.raise(true);
    }
    // Subscribes before the start, so that its result can't be missed. After a failed start the
    // flag is still set, and another `Initialize` only starts the service again.
    if (!std::exchange(isSubscribed, true)) {
        service().onStarted.add(*this, &AdsProviderMediation::OnSdkInitializedEvent);
        service().onNews.add(*this, &AdsProviderMediation::onNews);
    }
    service().start();
}

void AdsProviderMediation::Dispose() {
    service().onStarted.remove(*this, &AdsProviderMediation::OnSdkInitializedEvent);
    service().onNews.remove(*this, &AdsProviderMediation::onNews);
    // Both flags are cleared, so a later `Initialize` subscribes and starts again. The wrappers
    // are kept, and their units count as known after that.
    isSubscribed = isInitialized = false;
}

void AdsProviderMediation::OnSdkInitializedEvent(const AdStart& result) {
    if (isInitialized) return; // raised again, because the other ad layer has started the service, too
    // After a failure this stays false, so a later successful start, even one begun by the other
    // ad layer, is still accepted. Listeners may thus get false first and true afterwards.
    isInitialized = result.succeeded;
    if (isInitialized)
        logInfo("[AdsProviderMediation] SDK Initialized. Country Code: {0}, Consent: {1}, Test Mode: {2}",
                result.country, result.geography, result.isTest ? "True" : "False");
    else logError("[AdsProviderMediation] Failed to Initialize SDK.");
    OnProviderInitialized.raise(isInitialized);
}

void AdsProviderMediation::SetTestDeviceIds(const std::vector<std::string>& testDeviceIds) {
    service().setTestDevices(testDeviceIds);
}

// --- banners

void AdsProviderMediation::LoadBanner(const std::string& id) {
    if (!isInitialized) return logError("[AdsProviderMediation] SDK not initialized. Cannot load banner.");
    // This check must come before the wrapper is built. `emplace` gets a finished `BannerWrapper`,
    // whose constructor would already have created the banner a second time.
    if (banners.contains(id)) return logWarning("[AdsProviderMediation] Banner already loaded for unit ID: {0}", id);
    banners.emplace(id, BannerWrapper(id, Color(1, 1, 1, 1)));
}

void AdsProviderMediation::ShowBanner(const std::string& id) {
    if (!isInitialized) return logError("[AdsProviderMediation] SDK not initialized. Cannot show banner.");
    if (auto known = banners.find(id); known != banners.end()) return known->second.Show();
    logWarning("[AdsProviderMediation] No banner loaded for unit ID: {0}. Trying to load.", id);
    LoadBanner(id);
}

void AdsProviderMediation::HideBanner(const std::string& id) {
    // Needs no started service, unlike loading and showing, so a known banner can be hidden even
    // after `Dispose`.
    if (auto known = banners.find(id); known != banners.end()) return known->second.Hide();
    logWarning("[AdsProviderMediation] No banner loaded for unit ID: {0}. Cannot hide.", id);
}

// --- full-screen ads

struct Words {
    // The log texts that differ between the two full-screen formats, so that `load` and `show` can
    // be written once for both.
    const char *cannotLoad, *cannotShow, *isLoaded, *notLoaded;
};
static const Words& wordsOf(AdFormat format) {
    static constexpr Words interstitial{
        "[AdsProviderMediation] SDK not initialized. Cannot load interstitial.",
        "[AdsProviderMediation] SDK not initialized. Cannot show interstitial.",
        "[AdsProviderMediation] Interstitial already loaded for unit ID: {0}",
        "[AdsProviderMediation] No interstitial loaded for unit ID: {0}. Trying to load."};
    static constexpr Words rewarded{"[AdsProviderMediation] SDK not initialized. Cannot load rewarded ad.",
                                    "[AdsProviderMediation] SDK not initialized. Cannot show rewarded ad.",
                                    "[AdsProviderMediation] Rewarded ad already loaded for unit ID: {0}",
                                    "[AdsProviderMediation] No rewarded ad loaded for unit ID: {0}. Trying to load."};
    // Any format but `Rewarded` counts as interstitial, the same choice as in `wrappers`. The
    // texts are static, so the returned reference stays valid.
    return format == AdFormat::Rewarded ? rewarded : interstitial;
}

void AdsProviderMediation::load(AdFormat format, const std::string& id) {
    const Words& words = wordsOf(format);
    if (!isInitialized) return logError(words.cannotLoad);
    // `try_emplace` leaves an existing wrapper as it is, including its `showWhenLoaded`. A known
    // unit only gets the warning and isn't loaded again, whatever the state of its ad.
    auto [wrapper, isNew] = wrappers(format).try_emplace(id, FullScreenWrapper{format, id});
    if (isNew) wrapper->second.Load(false);
    else logWarning(words.isLoaded, id);
}

void AdsProviderMediation::show(AdFormat format, const std::string& id) {
    const Words& words = wordsOf(format);
    if (!isInitialized) return logError(words.cannotShow);
    // A known unit whose ad isn't ready is shown by itself once it has loaded. An unknown one is
    // only loaded below, with `showWhenLoaded` false, and needs another call to be shown.
    if (auto known = wrappers(format).find(id); known != wrappers(format).end()) return show(known->second);
    logWarning(words.notLoaded, id);
    load(format, id);
}

void AdsProviderMediation::show(FullScreenWrapper& wrapper) {
    // Number 0 means that nothing was shown, so no reward is expected. `followUp` comes through
    // here as well, so an ad that is shown after a delay has its reward registered, too.
    if (int number = wrapper.Show(); number && wrapper.format == AdFormat::Rewarded) pendingRewards.insert(number);
}

// --- events of the ad service

struct Line {
    // One kind of news about one format. Each row sets either `event` or `creative`, and `onNews`
    // relies on `creative` being set when `event` is null.
    AdFormat format;
    AdNews what;
    const char* text; // {0}: the ad unit; {1} and {2}: details
    AdEvents::Unit AdEvents::*event = nullptr;
    AdEvents::Creative AdEvents::*creative = nullptr;
};
// A pair of format and news may appear only once, because `onNews` doesn't stop at the first match
// and would log and raise a second row, too. News without a row is neither logged nor raised, but
// still reaches `followUp`.
static const Line lines[] = {
    {AdFormat::Banner, AdNews::Loaded, "Banner ad loaded: {0} {1}", &AdEvents::OnBannerAdLoaded},
    {AdFormat::Banner, AdNews::LoadFailed, "Failed to load banner ad: {0} {1}", &AdEvents::OnBannerAdLoadFailed},
    {AdFormat::Banner, AdNews::Clicked, "Banner ad clicked: {0} {1}", &AdEvents::OnBannerAdClicked},
    {AdFormat::Banner, AdNews::RevenuePaid, "Banner ad revenue paid: {0} {1}", &AdEvents::OnBannerAdRevenuePaid},
    {AdFormat::Banner, AdNews::Expanded, "Banner ad expanded: {0} {1}", &AdEvents::OnBannerAdExpanded},
    {AdFormat::Banner, AdNews::Collapsed, "Banner ad collapsed: {0} {1}", &AdEvents::OnBannerAdCollapsed},
    {AdFormat::Banner, AdNews::CreativeId, "Banner ad review creative ID generated: {0}, Creative ID: {1} {2}", nullptr,
     &AdEvents::OnBannerAdReviewCreativeIdGenerated},
    {AdFormat::Interstitial, AdNews::Loaded, "Interstitial ad loaded: {0} {1}", &AdEvents::OnInterstitialAdLoaded},
    {AdFormat::Interstitial, AdNews::LoadFailed, "Failed to load interstitial ad: {0} {1}",
     &AdEvents::OnInterstitialAdLoadFailed},
    {AdFormat::Interstitial, AdNews::Displayed, "Interstitial ad displayed: {0} {1}",
     &AdEvents::OnInterstitialAdDisplayed},
    {AdFormat::Interstitial, AdNews::DisplayFailed, "Failed to display interstitial ad: {0} {1} {2}",
     &AdEvents::OnInterstitialAdDisplayFailed},
    {AdFormat::Interstitial, AdNews::Hidden, "Interstitial ad hidden: {0} {1}", &AdEvents::OnInterstitialAdHidden},
    {AdFormat::Interstitial, AdNews::Clicked, "Interstitial ad clicked: {0} {1}", &AdEvents::OnInterstitialAdClicked},
    {AdFormat::Interstitial, AdNews::RevenuePaid, "Interstitial ad revenue paid: {0} {1}",
     &AdEvents::OnInterstitialAdRevenuePaid},
    {AdFormat::Interstitial, AdNews::ExpiredReloaded,
     "Interstitial ad expired and reloaded: {0} Old info: {1} New info: {2}",
     &AdEvents::OnInterstitialExpiredAdReloaded},
    {AdFormat::Interstitial, AdNews::CreativeId,
     "Interstitial ad review creative ID generated: {0}, Creative ID: {1} {2}", nullptr,
     &AdEvents::OnInterstitialAdReviewCreativeIdGenerated},
    {AdFormat::Rewarded, AdNews::Loaded, "Rewarded ad loaded: {0} {1}", &AdEvents::OnRewardedAdLoaded},
    {AdFormat::Rewarded, AdNews::LoadFailed, "Failed to load rewarded ad: {0} {1}", &AdEvents::OnRewardedAdLoadFailed},
    {AdFormat::Rewarded, AdNews::Displayed, "Rewarded ad displayed: {0} {1}", &AdEvents::OnRewardedAdDisplayed},
    {AdFormat::Rewarded, AdNews::DisplayFailed, "Failed to display rewarded ad: {0} {1} {2}",
     &AdEvents::OnRewardedAdDisplayFailed},
    {AdFormat::Rewarded, AdNews::Hidden, "Rewarded ad hidden: {0} {1}", &AdEvents::OnRewardedAdHidden},
    {AdFormat::Rewarded, AdNews::Clicked, "Rewarded ad clicked: {0} {1}", &AdEvents::OnRewardedAdClicked},
    {AdFormat::Rewarded, AdNews::RevenuePaid, "Rewarded ad revenue paid: {0} {1}", &AdEvents::OnRewardedAdRevenuePaid},
    {AdFormat::Rewarded, AdNews::Rewarded, "Rewarded ad received reward: {0}, {1} {2}",
     &AdEvents::OnRewardedAdReceivedReward},
};

// Picks what goes into {1} and {2} of the row's text. A failed load has only an error, while a
// failed display also has the ad's info; a text without {2} goes with an empty second detail.
static std::pair<std::string, std::string> detailsOf(const AdEvent& news) {
    switch (news.what) {
    case AdNews::LoadFailed: return {news.error, ""};
    case AdNews::DisplayFailed: return {news.error, news.info.text()};
    case AdNews::ExpiredReloaded: return {news.formerInfo.text(), news.info.text()};
    case AdNews::CreativeId: return {news.creativeId, news.info.text()};
    case AdNews::Rewarded: return {news.reward, news.info.text()};
    default: return {news.info.text(), ""};
    }
}

void AdsProviderMediation::onNews(const AdEvent& news) {
    for (const Line& line : lines) {
        if (line.format != news.format || line.what != news.what) continue;
        auto [first, second] = detailsOf(news);
        bool isFailure = news.what == AdNews::LoadFailed || news.what == AdNews::DisplayFailed;
        (isFailure ? logError<std::string, std::string, std::string>
                   : logInfo<std::string, std::string, std::string>)(std::string("[AdsProviderMediation] ") + line.text,
                                                                     news.unit, first, second);
        // A reward counts once, and only for the ad layer that showed the ad.
        if (news.what == AdNews::Rewarded && !pendingRewards.erase(news.show)) return;
        if (line.event) (this->*line.event).raise(news.unit);
        else (this->*line.creative).raise(news.unit, news.creativeId);
    }
    followUp(news);
}

void AdsProviderMediation::followUp(const AdEvent& news) {
    if (news.format == AdFormat::Banner) return;
    auto& known = wrappers(news.format);
    auto wrapper = known.find(news.unit);
    // An ad that couldn't be displayed earns no reward, so its number is no longer waited for. For
    // an interstitial nothing is found, as only rewarded shows are entered.
    if (news.what == AdNews::DisplayFailed) pendingRewards.erase(news.show);
    if (news.what == AdNews::Loaded && wrapper != known.end() && wrapper->second.showWhenLoaded) show(wrapper->second);
    if (news.what != AdNews::Hidden) return;
    // A closed ad is used up, so the next one is loaded in advance, without showing it. A unit
    // that has no wrapper yet gets one through `load`.
    if (wrapper != known.end()) wrapper->second.Load(false);
    else load(news.format, news.unit);
}

}
