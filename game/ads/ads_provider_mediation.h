#pragma once

#include "game/ads/ads_provider.h"

#include <set>

namespace Varnholt::Framework {

// The banner of an ad unit. It is hidden at first.
struct BannerWrapper {
    BannerWrapper(const std::string& adUnitId, engine::Color background);
    void Show();
    void Hide();
    void Destroy();

    std::string unit;
    bool IsShowing = false;
};

// The full-screen ad of an ad unit, interstitial or rewarded.
struct FullScreenWrapper {
    engine::AdFormat format;
    std::string unit;
    bool showWhenLoaded = false;

    bool IsReady() const;
    void Load(bool showOnLoaded);
    int Show(); // returns the ad service's number for this show; 0 if the ad has to load first
};

// Connects `AdsManager2` to `engine::AdService`. Keeps a wrapper for each ad unit, and reloads ads after they were
// closed.
class AdsProviderMediation : public IAdsProvider2 {
public:
    bool IsInitialized() override { return isInitialized; }
    void Initialize(const std::string& appId) override;
    void Dispose() override;
    void LoadBanner(const std::string& adUnitId) override;
    void ShowBanner(const std::string& adUnitId) override;
    void HideBanner(const std::string& adUnitId) override;
    void LoadInterstitial(const std::string& adUnitId) override { load(engine::AdFormat::Interstitial, adUnitId); }
    void ShowInterstitial(const std::string& adUnitId) override { show(engine::AdFormat::Interstitial, adUnitId); }
    void LoadRewarded(const std::string& adUnitId) override { load(engine::AdFormat::Rewarded, adUnitId); }
    void ShowRewarded(const std::string& adUnitId) override { show(engine::AdFormat::Rewarded, adUnitId); }
    void SetHasUserConsent(bool hasUserConsent) override { consent.SetHasUserConsent(hasUserConsent); }
    void SetIsAgeRestrictedUser(bool isAgeRestrictedUser) override {
        consent.SetIsAgeRestrictedUser(isAgeRestrictedUser);
    }
    void SetTestDeviceIds(const std::vector<std::string>& testDeviceIds) override;

private:
    using Wrappers = std::map<std::string, FullScreenWrapper>;
    Wrappers& wrappers(engine::AdFormat format) {
        return format == engine::AdFormat::Rewarded ? rewardedAds : interstitials;
    }
    void load(engine::AdFormat format, const std::string& unit);
    void show(engine::AdFormat format, const std::string& unit);
    void show(FullScreenWrapper& wrapper);
    void OnSdkInitializedEvent(const engine::AdStart& result);
    void onNews(const engine::AdEvent& news);
    void followUp(const engine::AdEvent& news);

    bool isInitialized = false, isSubscribed = false;
    std::map<std::string, BannerWrapper> banners;
    Wrappers interstitials, rewardedAds;
    std::set<int> pendingRewards; // numbers of the shows whose reward has yet to arrive
    AdConsent consent;
};

}
