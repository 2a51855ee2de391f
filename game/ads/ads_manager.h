#pragma once

#include "game/ads/ads_config.h"
#include "game/ads/network_providers.h"

namespace AdsPlugin {

using Core::BoolCallback, Core::StringCallback, Core::VoidCallback;

// The older of the two ad layers: one unit of each kind, and callbacks for each show. There is one, placed by the
// scene.
class AdsManager : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AdsManager>> Instance;

    engine::Keep<AdsConfig> _adsConfig;
    engine::Event<bool> OnInitialized;
    engine::Event<> OnBannerLoaded, OnInterstitialLoaded, OnRewardedVideoLoaded;
    engine::Event<std::string> OnBannerFailed, OnInterstitialFailed, OnRewardedVideoFailed; // why

    void Initialize() { InitializeProvider(); }
    void InitializeProvider();
    void LoadInterstitial();
    void LoadRewardedVideo();
    void ShowInterstitial(VoidCallback onAdShown, VoidCallback onAdClosed, StringCallback onAdFailed);
    void ShowRewardedVideo(BoolCallback onAdCompleted, VoidCallback onAdShown, VoidCallback onAdClosed,
                           StringCallback onAdFailed);
    bool IsInterstitialReady() const { return _adsProvider && _adsProvider->IsInterstitialReady(); }
    bool IsRewardedVideoReady() const { return _adsProvider && _adsProvider->IsRewardedVideoReady(); }
    void SetUserConsent(bool hasConsent);
    void SetAgeRestrictedUser(bool isAgeRestricted);
    void LoadBanner() {} // this layer has no banners of its own
    void ShowBanner() {}
    void HideBanner() {}

    void onCreate() override;

private:
    bool isReady() const { return _adsProvider && _adsProvider->IsInitialized(); }
    void begin(bool succeeded);
    void PreloadAds();

    engine::Keep<Core::IAdsProvider> _adsProvider;
    bool isStarting = false;
};

}
