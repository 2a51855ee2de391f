/*
 * Declares what the older ad layer expects of an ad network, and the networks that fulfil it. The
 * base class does nothing by default, so a network overrides just what it supports.
 * `MediationAdsProvider` does the real work: it subscribes to the shared ad service, and keeps the
 * callbacks of running shows until the service's news calls for them. The other networks only
 * report that they are unavailable.
 */
#pragma once

#include "game/ads/ads_provider.h"

namespace AdsPlugin::Core {

using VoidCallback = engine::Callback<void()>;
using BoolCallback = engine::Callback<void(bool)>;
using StringCallback = engine::Callback<void(std::string)>;

// The interface of `AdsManager`, the older ad layer, to an ad network.
class IAdsProvider : public engine::Counted {
public:
    // The argument is the ad unit, or the reason after a failure.
    engine::Event<std::string> OnBannerLoaded, OnBannerFailed, OnInterstitialLoaded, OnInterstitialFailed,
        OnRewardedVideoLoaded, OnRewardedVideoFailed;

    virtual void SetTestDiveceIds(const std::vector<std::string>&) {}
    // The one method that each network has to provide. The callback gets true if the network can
    // be used.
    virtual void Initialize(const std::string& appId, BoolCallback callback) = 0;
    // Together with the two readiness methods below, this makes a network count as unusable until
    // it overrides them.
    virtual bool IsInitialized() const { return false; }
    virtual void SetHasUserConsent(bool) {}
    virtual void SetIsAgeRestrictedUser(bool) {}
    virtual void LoadBanner(const std::string&) {}
    // Banner calls after loading name no unit, so a network has to remember which banner is meant.
    virtual void ShowBanner() {}
    virtual void HideBanner() {}
    virtual void DestroyBanner() {}
    virtual void LoadInterstitial(const std::string&) {}
    // The default calls none of its callbacks, not even the one for failure. A network whose
    // callers wait for an answer has to override it. The same holds for `ShowRewardedVideo`.
    virtual void ShowInterstitial(VoidCallback, VoidCallback, StringCallback) {}
    virtual bool IsInterstitialReady() const { return false; }
    virtual void LoadRewardedVideo(const std::string&) {}
    virtual void ShowRewardedVideo(BoolCallback, VoidCallback, VoidCallback, StringCallback) {}
    virtual bool IsRewardedVideoReady() const { return false; }
};

}

namespace AdsPlugin::Providers {

using Core::BoolCallback, Core::StringCallback, Core::VoidCallback;

// Connects `AdsManager` to `engine::AdService`, which both ad layers share.
class MediationAdsProvider : public Core::IAdsProvider {
public:
    void SetTestDiveceIds(const std::vector<std::string>& ids) override;
    void Initialize(const std::string& appId, BoolCallback callback) override;
    bool IsInitialized() const override { return isInitialized; }
    // Both setters go through the same `AdConsent`, because the value for the service depends on
    // the two together.
    void SetHasUserConsent(bool hasConsent) override { consent.SetHasUserConsent(hasConsent); }
    void SetIsAgeRestrictedUser(bool isRestricted) override { consent.SetIsAgeRestrictedUser(isRestricted); }
    void LoadInterstitial(const std::string& adUnitId) override { load(engine::AdFormat::Interstitial, adUnitId); }
    void ShowInterstitial(VoidCallback onAdShown, VoidCallback onAdClosed, StringCallback onAdFailed) override;
    bool IsInterstitialReady() const override { return isReady(engine::AdFormat::Interstitial); }
    void LoadRewardedVideo(const std::string& adUnitId) override { load(engine::AdFormat::Rewarded, adUnitId); }
    void ShowRewardedVideo(BoolCallback onAdCompleted, VoidCallback onAdShown, VoidCallback onAdClosed,
                           StringCallback onAdFailed) override;
    bool IsRewardedVideoReady() const override { return isReady(engine::AdFormat::Rewarded); }

private:
    // Each callback is emptied when it is used. `completed` is set for rewarded ads only, and is
    // called with true when the reward arrives; closing the ad without a reward leads to `closed`
    // alone.
    struct Show { // the callbacks for one show
        BoolCallback completed;
        VoidCallback shown, closed;
        StringCallback failed;
    };
    const std::string& unitOf(engine::AdFormat format) const {
        // Meant for the full-screen formats; a banner would get the interstitial's unit. The
        // result refers to the member, so it changes with the next `load`.
        return format == engine::AdFormat::Rewarded ? rewardedUnit : interstitialUnit;
    }
    void load(engine::AdFormat format, const std::string& unit);
    bool isReady(engine::AdFormat format) const;
    void show(engine::AdFormat format, const char* notReady, Show callbacks);
    void onStarted(const engine::AdStart& result);
    void onNews(const engine::AdEvent& news);
    // Handles the news that belongs to one show. News with a number that isn't in `shows` is
    // ignored.
    void onShowNews(const engine::AdEvent& news);

    // `isSubscribed` stays true after a failed start, so that another try doesn't subscribe again,
    // while `isInitialized` is true only after a success.
    bool isInitialized = false, isSubscribed = false;
    // Empty until the first load of their format, which `isReady` takes as not ready.
    std::string interstitialUnit, rewardedUnit; // the ad units that were loaded last
    // Also tells whether a start is running: it is filled by `Initialize` and emptied when the
    // result arrives.
    std::vector<BoolCallback> waiting;          // callbacks for the service's start
    // An interstitial's entry goes when the ad is closed or fails to display. A rewarded ad's
    // entry outlives the closing, for a late reward.
    std::map<int, Show> shows;                  // by the ad service's number for the show
    AdConsent consent;
};

// Networks whose SDKs are not part of this build. They log a warning and never have ads.
class NetworkTwoAdsProvider : public Core::IAdsProvider {
public:
    void Initialize(const std::string& appId, BoolCallback callback) override;
    void ShowInterstitial(VoidCallback onAdShown, VoidCallback onAdClosed, StringCallback onAdFailed) override;
    void ShowRewardedVideo(BoolCallback onAdCompleted, VoidCallback onAdShown, VoidCallback onAdClosed,
                           StringCallback onAdFailed) override;
};
// Keeps settings for placements, rewards and privacy, which can be set before or after
// `Initialize`, as storing them needs no started network.
class NetworkThreeAdsProvider : public Core::IAdsProvider {
public:
    std::string BannerPlacementId = "banner-placement", InterstitialPlacementId = "interstitial-placement",
                RewardedVideoPlacementId = "reward-placement", UserName = "user123", RewardName = "金币";
    int RewardAmount = 10;

    void ConfigurePrivacySettings(bool hasConsent, bool isAgeRestrictedUser);
    void SetRewardInfo(const std::string& userName, const std::string& rewardName, int rewardAmount);
    void Initialize(const std::string& appId, BoolCallback callback) override;
    void ShowInterstitial(VoidCallback onAdShown, VoidCallback onAdClosed, StringCallback onAdFailed) override;
    void ShowRewardedVideo(BoolCallback onAdCompleted, VoidCallback onAdShown, VoidCallback onAdClosed,
                           StringCallback onAdFailed) override;

private:
    bool _hasUserConsent = true, _isAgeRestrictedUser = false;
};
// Overrides `Initialize` alone, and takes the rest from the defaults of `IAdsProvider`: it is
// never ready, and its show methods call nothing back.
class NetworkFourAdsProvider : public Core::IAdsProvider {
public:
    void Initialize(const std::string& appId, BoolCallback callback) override;
};

}
