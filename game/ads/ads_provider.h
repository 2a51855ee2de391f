#pragma once

#include "engine/platform/ads.h"

namespace Varnholt::Framework {

// The events of an ad provider, which `AdsManager2` passes on. Events of an ad pass the id of its ad unit.
struct AdEvents {
    using Unit = engine::Event<std::string>;
    using Creative = engine::Event<std::string, std::string>; // the ids of the ad unit and of the ad itself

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

// The interface of `AdsManager2` to an ad service. All results are reported through events.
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

// Passes the player's consent to the ad service, for both ad layers. An age-restricted player counts as not consenting,
// whichever of the two values is set first.
class AdConsent {
public:
    void SetHasUserConsent(bool consents);
    void SetIsAgeRestrictedUser(bool isRestricted);

private:
    std::optional<bool> hasConsent; // null until it is set
    bool isRestricted = false;
};
