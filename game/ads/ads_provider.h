#pragma once

#include "engine/platform/ads.h"

namespace Varnholt::Framework {

// What a provider tells of its ads, and the facade hands on: each event says which unit it is about.
struct AdEvents {
    using Unit = engine::Event<std::string>;
    using Creative = engine::Event<std::string, std::string>; // the unit, and which ad of it was shown

    engine::Event<bool> OnProviderInitialized;
    Unit OnBannerAdLoaded, OnBannerAdLoadFailed, OnBannerAdClicked, OnBannerAdRevenuePaid, OnBannerAdExpanded,
        OnBannerAdCollapsed;
    Creative OnBannerAdReviewCreativeIdGenerated;
    Unit OnInterstitialAdLoaded, OnInterstitialAdLoadFailed, OnInterstitialAdDisplayed, OnInterstitialAdDisplayFailed,
        OnInterstitialAdHidden, OnInterstitialAdClicked, OnInterstitialAdRevenuePaid, OnInterstitialExpiredAdReloaded;
    Creative OnInterstitialAdReviewCreativeIdGenerated;
    Unit OnRewardedAdLoaded, OnRewardedAdLoadFailed, OnRewardedAdDisplayed, OnRewardedAdDisplayFailed,
        OnRewardedAdHidden, OnRewardedAdClicked, OnRewardedAdRevenuePaid, OnRewardedAdReceivedReward;

    static const std::vector<Unit AdEvents::*> units;
    static const std::vector<Creative AdEvents::*> creatives;
};

// Brings ads from one service. All it answers comes as events.
class IAdsProvider2 : public engine::Counted, public AdEvents {
public:
    virtual bool IsInitialized() = 0;
    virtual void Initialize(const std::string& appId) = 0;
    virtual void Dispose() = 0;
    virtual void LoadBanner(const std::string& adUnitId) = 0;
    virtual void ShowBanner(const std::string& adUnitId) = 0;
    virtual void HideBanner(const std::string& adUnitId) = 0;
    virtual void LoadInterstitial(const std::string& adUnitId) = 0;
    virtual void ShowInterstitial(const std::string& adUnitId) = 0;
    virtual void LoadRewarded(const std::string& adUnitId) = 0;
    virtual void ShowRewarded(const std::string& adUnitId) = 0;
    virtual void SetHasUserConsent(bool hasUserConsent) = 0;
    virtual void SetIsAgeRestrictedUser(bool isAgeRestrictedUser) = 0;
    virtual void SetTestDeviceIds(const std::vector<std::string>& testDeviceIds) = 0;
};

}

// Both ad layers tell the service of consent alike: who is age-restricted consents to nothing, in whatever order the
// two are told.
class AdConsent {
public:
    void SetHasUserConsent(bool consents);
    void SetIsAgeRestrictedUser(bool isRestricted);

private:
    std::optional<bool> hasConsent; // none: nobody has said so far
    bool isRestricted = false;
};
