/*
 * Starts one ad provider from the config, passes its events on, and shows or loads interstitial
 * and rewarded ads. `InitializeProvider` must come first: it subscribes to the provider and starts
 * it, and `onProviderStarted` then applies the privacy settings, preloads and raises
 * `OnInitialized`. Until the provider is initialized, load calls only log a warning and show calls
 * report a failure. The consent and age settings live in the config, so they can be set before the
 * start.
 */
#include "game/ads/ads_manager.h"

using namespace engine;

namespace AdsPlugin {

void AdsManager::onCreate() {
    // A second manager removes itself and leaves the first in place.
    if (*Instance && *Instance != this) return object().destroy();
    Instance = this;
    if (!object().parent()) object().survivesScenes = true;
}

void AdsManager::InitializeProvider() {
    if (!_adsConfig) return logError("[AdsPlugin] AdsConfig未设置！");
    if (isStarting || isReady()) return; // a second provider would raise every event twice
    provider = make<Providers::MediationAdsProvider>();
    logInfo("[AdsPlugin] 使用 Mediation 广告提供商");
    // Drops the string that the provider passes, as the manager's loaded events take no argument.
    // Capturing `to` by reference works because the targets are members of this manager, not
    // locals.
    auto relay = [this](Event<std::string>& from, Event<>& to) { from.add(*this, [&to](std::string) { to.raise(); }); };
    auto relayFailure = [this](Event<std::string>& from, Event<std::string>& to) {
        from.add(*this, [&to](std::string why) { to.raise(why); });
    };
    relay(provider->OnBannerLoaded, OnBannerLoaded);
    relayFailure(provider->OnBannerFailed, OnBannerFailed);
    relay(provider->OnInterstitialLoaded, OnInterstitialLoaded);
    relayFailure(provider->OnInterstitialFailed, OnInterstitialFailed);
    relay(provider->OnRewardedVideoLoaded, OnRewardedVideoLoaded);
    relayFailure(provider->OnRewardedVideoFailed, OnRewardedVideoFailed);
    if (_adsConfig->EnableTestMode) provider->SetTestDiveceIds(_adsConfig->TestDeviceIds);
    // Set before the call, so that a result arriving during `Initialize` can reset it. Set
    // afterwards, it would stay true and block another attempt after a failure.
    isStarting = true;
    provider->Initialize(_adsConfig->GetPlatformAppId(), [self = Ref(this)](bool succeeded) {
        if (self) self->onProviderStarted(succeeded);
    });
}

void AdsManager::onProviderStarted(bool succeeded) {
    isStarting = false;
    if (succeeded) {
        logInfo("[AdsPlugin] 广告SDK初始化成功");
        // Passed on before `PreloadAds`, so that the first ad requests already follow these
        // settings.
        provider->SetHasUserConsent(_adsConfig->HasUserConsent);
        provider->SetIsAgeRestrictedUser(_adsConfig->IsAgeRestrictedUser);
        PreloadAds();
    } else {
        logError("[AdsPlugin] 广告SDK初始化失败");
    }
    // Raised last, so that after a success the listeners find the settings applied and the first
    // loads requested.
    OnInitialized.raise(succeeded);
}

void AdsManager::PreloadAds() {
    // A format without an id is skipped: with only a rewarded id set, a single load is requested.
    if (auto id = _adsConfig->GetPlatformBannerAdUnitId(); !id.empty()) provider->LoadBanner(id);
    if (auto id = _adsConfig->GetPlatformInterstitialAdUnitId(); !id.empty()) provider->LoadInterstitial(id);
    if (auto id = _adsConfig->GetPlatformRewardedVideoAdUnitId(); !id.empty()) provider->LoadRewardedVideo(id);
}

void AdsManager::LoadInterstitial() {
    if (!isReady()) return logWarning("[AdsPlugin] 广告SDK未初始化");
    provider->LoadInterstitial(_adsConfig->GetPlatformInterstitialAdUnitId());
}

void AdsManager::LoadRewardedVideo() {
    if (!isReady()) return logWarning("[AdsPlugin] 广告SDK未初始化");
    provider->LoadRewardedVideo(_adsConfig->GetPlatformRewardedVideoAdUnitId());
}

void AdsManager::ShowInterstitial(VoidCallback shown, VoidCallback closed, StringCallback failed) {
    if (!isReady()) return failed("广告SDK未初始化");
    if (provider->IsInterstitialReady()) return provider->ShowInterstitial(shown, closed, failed);
    // The request isn't kept: the caller hears of the failure, a load starts for a later attempt,
    // and the caller has to ask again.
    failed("插屏广告未准备好");
    LoadInterstitial();
}

void AdsManager::ShowRewardedVideo(BoolCallback completed, VoidCallback shown, VoidCallback closed,
                                   StringCallback failed) {
    if (!isReady()) return failed("广告SDK未初始化");
    if (provider->IsRewardedVideoReady()) return provider->ShowRewardedVideo(completed, shown, closed, failed);
    failed("激励视频广告未准备好");
    LoadRewardedVideo();
}

void AdsManager::SetUserConsent(bool hasConsent) {
    if (!_adsConfig) return;
    _adsConfig->HasUserConsent = hasConsent;
    // Without a provider the value just waits in the config until `onProviderStarted` passes it
    // on.
    if (provider) provider->SetHasUserConsent(hasConsent);
}

void AdsManager::SetAgeRestrictedUser(bool isAgeRestricted) {
    if (!_adsConfig) return;
    _adsConfig->IsAgeRestrictedUser = isAgeRestricted;
    if (provider) provider->SetIsAgeRestrictedUser(isAgeRestricted);
}

}

using namespace AdsPlugin;
DESCRIBE(AdsPlugin::AdsManager, Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(_adsConfig);
    EVENTS(OnInitialized, OnBannerLoaded, OnBannerFailed, OnInterstitialLoaded, OnInterstitialFailed,
           OnRewardedVideoLoaded, OnRewardedVideoFailed);
    METHODS(Initialize, InitializeProvider, LoadInterstitial, LoadRewardedVideo, ShowInterstitial, ShowRewardedVideo,
            IsInterstitialReady, IsRewardedVideoReady, SetUserConsent, SetAgeRestrictedUser, LoadBanner, ShowBanner,
            HideBanner);
}
