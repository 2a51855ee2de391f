#pragma once

#include "game/ads/ads_config.h"
#include "game/ads/network_providers.h"

namespace AdsPlugin {

using Core::BoolCallback, Core::StringCallback, Core::VoidCallback;

// The older of the two ad layers: one ad unit of each format, and callbacks for each ad that is shown. The scene
// contains its only instance.
class AdsManager : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AdsManager>> Instance;

    engine::Keep<AdsConfig> _adsConfig;
    engine::Event<bool> OnInitialized;
    engine::Event<> OnBannerLoaded, OnInterstitialLoaded, OnRewardedVideoLoaded;
    engine::Event<std::string> OnBannerFailed, OnInterstitialFailed, OnRewardedVideoFailed; // passes the reason

    void Initialize() { InitializeProvider(); }
    void InitializeProvider();
    void LoadInterstitial();
    void LoadRewardedVideo();
    void ShowInterstitial(VoidCallback onAdShown, VoidCallback onAdClosed, StringCallback onAdFailed);
    void ShowRewardedVideo(BoolCallback onAdCompleted, VoidCallback onAdShown, VoidCallback onAdClosed,
                           StringCallback onAdFailed);
    bool IsInterstitialReady() const { return provider && provider->IsInterstitialReady(); }
    bool IsRewardedVideoReady() const { return provider && provider->IsRewardedVideoReady(); }
    void SetUserConsent(bool hasConsent);
    void SetAgeRestrictedUser(bool isAgeRestricted);
    void LoadBanner() {} // no effect: this layer has no banners
    void ShowBanner() {} // no effect: this layer has no banners
    void HideBanner() {} // no effect: this layer has no banners

    void onCreate() override;

private:
    bool isReady() const { return provider && provider->IsInitialized(); }
    void onProviderStarted(bool succeeded);
    void PreloadAds();

    engine::Keep<Core::IAdsProvider> provider;
    bool isStarting = false;
};

}
