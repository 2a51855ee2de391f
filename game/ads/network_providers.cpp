/*
 * Serves the older ad layer from the shared ad service, with callbacks for each show instead of
 * events alone. `Initialize` collects callbacks until the service reports its start. `load`
 * remembers one unit per full-screen format, and showing uses that unit. `show` stores its
 * callbacks under the service's number for the show, and `onShowNews` finds them by that number
 * and later loads the next ad. The other networks answer at once that they aren't available.
 */
#include "game/ads/network_providers.h"

using namespace engine;

namespace AdsPlugin::Providers {

static AdService& service() { return World::current().part<AdService>(); }

void MediationAdsProvider::SetTestDiveceIds(const std::vector<std::string>& ids) { service().setTestDevices(ids); }

// The application id is ignored, because the ad service has its own.
void MediationAdsProvider::Initialize(const std::string&, BoolCallback callback) {
    if (isInitialized) return callback(true);
    // Waiting callbacks mean that a start is under way. Two calls before the result thus cause one
    // start, and both callbacks get its result.
    bool isStarting = !waiting.empty();
    waiting.push_back(std::move(callback));
    if (isStarting) return;
    if (!std::exchange(isSubscribed, true)) {
        service().onStarted.add(*this, &MediationAdsProvider::onStarted);
        service().onNews.add(*this, &MediationAdsProvider::onNews);
    }
    service().start();
}

void MediationAdsProvider::onStarted(const AdStart& result) {
    if (isInitialized) return; // called again, because the other ad layer has started the service, too
    isInitialized = result.succeeded;
    if (isInitialized) logInfo("[AdsPlugin] Mediation SDK初始化成功");
    // The list is emptied before the first callback runs. A callback that calls `Initialize` again
    // after a failure therefore begins a new start with a fresh list, and doesn't change the one
    // being looped over.
    for (BoolCallback& callback : std::exchange(waiting, {}))
        guarded("an ad layer's start", [&] { callback(isInitialized); });
}

void MediationAdsProvider::load(AdFormat format, const std::string& unit) {
    (format == AdFormat::Rewarded ? rewardedUnit : interstitialUnit) = unit;
    service().load(format, unit);
}

bool MediationAdsProvider::isReady(AdFormat format) const {
    // Without a loaded unit the answer is false, and the service isn't asked about an empty id.
    return !unitOf(format).empty() && service().isReady(format, unitOf(format));
}

void MediationAdsProvider::ShowInterstitial(VoidCallback shown, VoidCallback closed, StringCallback failed) {
    // The first callback is empty, because an interstitial has no reward to report.
    show(AdFormat::Interstitial, "Interstitial not ready",
         {{}, std::move(shown), std::move(closed), std::move(failed)});
}

void MediationAdsProvider::ShowRewardedVideo(BoolCallback completed, VoidCallback shown, VoidCallback closed,
                                             StringCallback failed) {
    show(AdFormat::Rewarded, "Rewarded video not ready",
         {std::move(completed), std::move(shown), std::move(closed), std::move(failed)});
}

void MediationAdsProvider::show(AdFormat format, const char* notReady, Show callbacks) {
    // If no ad is ready, `failed` is the only callback that is called, before this method returns.
    // Nothing is stored, and no load is started.
    if (!isReady(format)) return callbacks.failed(notReady);
    int number = service().show(format, unitOf(format));
    shows[number] = std::move(callbacks);
}

void MediationAdsProvider::onNews(const AdEvent& news) {
    struct Line {
        AdFormat format;
        Event<std::string> IAdsProvider::*loaded, IAdsProvider::*failed;
        const char *why, *shown;
    };
    static const Line lines[] = {
        {AdFormat::Banner, &IAdsProvider::OnBannerLoaded, &IAdsProvider::OnBannerFailed, "Banner load failed: ",
         "[MediationAdsProvider] Banner广告显示, 广告来源: {0}, 广告位: {1}, 广告单元ID: {2}, 预估出价: {3}"},
        {AdFormat::Interstitial, &IAdsProvider::OnInterstitialLoaded, &IAdsProvider::OnInterstitialFailed,
         "Interstitial load failed: ",
         "[MediationAdsProvider] 插屏广告显示, 广告来源: {0}, 广告位: {1}, 广告单元ID: {2}, 预估出价: {3}"},
        {AdFormat::Rewarded, &IAdsProvider::OnRewardedVideoLoaded, &IAdsProvider::OnRewardedVideoFailed,
         "Rewarded video load failed: ",
         "[MediationAdsProvider] 激励广告显示, 广告来源: {0}, 广告位: {1}, 广告单元ID: {2}, 预估出价: {3}"}};
    // The format is used as an index, so the rows must stand in the order of the values of
    // `AdFormat`. The row's own `format` isn't compared.
    const Line& line = lines[int(news.format)];
    // Banners are shown as soon as they have loaded, other ads later.
    if (news.what == (news.format == AdFormat::Banner ? AdNews::Loaded : AdNews::Displayed))
        logInfo(line.shown, news.info.network, news.info.placement, news.info.unit, news.info.revenue);
    // Load results aren't tied to a show, so they are passed on whichever ad layer asked for the
    // ad.
    if (news.what == AdNews::Loaded) (this->*line.loaded).raise(news.unit);
    if (news.what == AdNews::LoadFailed) (this->*line.failed).raise(line.why + news.error);
    if (news.format != AdFormat::Banner) onShowNews(news);
}

void MediationAdsProvider::onShowNews(const AdEvent& news) {
    auto found = shows.find(news.show);
    if (found == shows.end()) return; // shown by the other ad layer
    // Each callback is called once per show. It may show the next ad.
    auto callOnce = [](auto& callback, auto... what) {
        // The callback is taken out of the entry before it runs, so it stays alive whatever it
        // does to `shows`, and a second news of the same kind can't call it again.
        guarded("the callback of an ad", [&, once = std::exchange(callback, {})] { once(what...); });
    };
    bool isRewarded = news.format == AdFormat::Rewarded;
    // Stays valid if a callback shows another ad, because inserting into a `std::map` doesn't move
    // its entries.
    Show& show = found->second;
    if (news.what == AdNews::Displayed) callOnce(show.shown);
    if (news.what == AdNews::Rewarded) callOnce(show.completed, true); // may arrive before or after the ad is closed
    if (news.what == AdNews::Hidden) callOnce(show.closed);
    if (news.what == AdNews::DisplayFailed)
        callOnce(show.failed,
                 (isRewarded ? "Rewarded video display failed: " : "Interstitial display failed: ") + news.error);
    if (news.what == AdNews::Hidden || news.what == AdNews::DisplayFailed) {
        // A rewarded show is kept after closing, because its reward may still come. With the order
        // displayed, hidden, rewarded, the calls are `shown`, `closed` and then `completed(true)`.
        // An interstitial, or an ad that failed to display, has nothing left to wait for.
        if (news.what == AdNews::DisplayFailed || !isRewarded) shows.erase(news.show);
        // Also makes the unit of this show the remembered one again, if another was loaded in the
        // meantime.
        load(news.format, news.unit);
    }
}

// --- networks whose SDKs are not part of this build

void NetworkTwoAdsProvider::Initialize(const std::string&, BoolCallback callback) {
    logWarning("[AdsPlugin] NetworkTwo SDK未定义，请添加 NETWORK_TWO 宏定义");
    // Answers before returning, so the caller isn't left waiting for a start that won't come.
    callback(false);
}

void NetworkTwoAdsProvider::ShowInterstitial(VoidCallback, VoidCallback, StringCallback failed) {
    // `failed` is the only callback used; `shown` and `closed` would claim that there was an ad.
    failed("NetworkTwo not available");
}
void NetworkTwoAdsProvider::ShowRewardedVideo(BoolCallback, VoidCallback, VoidCallback, StringCallback failed) {
    failed("NetworkTwo not available");
}

void NetworkThreeAdsProvider::Initialize(const std::string&, BoolCallback callback) {
    logWarning("[AdsPlugin] NetworkThree SDK未定义，请添加 NETWORK_THREE 宏定义");
    callback(false);
}

void NetworkThreeAdsProvider::ShowInterstitial(VoidCallback, VoidCallback, StringCallback failed) {
    failed("NetworkThree SDK not available");
}
void NetworkThreeAdsProvider::ShowRewardedVideo(BoolCallback, VoidCallback, VoidCallback, StringCallback failed) {
    failed("NetworkThree SDK not available");
}

void NetworkThreeAdsProvider::ConfigurePrivacySettings(bool hasConsent, bool isAgeRestrictedUser) {
    _hasUserConsent = hasConsent;
    _isAgeRestrictedUser = isAgeRestrictedUser;
}

void NetworkThreeAdsProvider::SetRewardInfo(const std::string& userName, const std::string& rewardName,
                                            int rewardAmount) {
    UserName = userName;
    RewardName = rewardName;
    RewardAmount = rewardAmount;
}

void NetworkFourAdsProvider::Initialize(const std::string&, BoolCallback callback) {
    logWarning("[AdsPlugin] NetworkFour SDK未定义，请添加 NETWORK_FOUR 宏定义");
    callback(false);
}

}
