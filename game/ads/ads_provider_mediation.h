#pragma once

#include "game/ads/ads_provider.h"

#include <set>

namespace Varnholt::Framework {

// A banner of one unit; made hidden.
struct BannerWrapper {
    BannerWrapper(const std::string& adUnitId, engine::Color background);
    void Show();
    void Hide();
    void Destroy();

    std::string _adUnitId;
    bool IsShowing = false;
};

// An ad that fills the view: one unit, interstitial or rewarded.
struct FullScreenWrapper {
    engine::AdFormat format;
    std::string _adUnitId;
    bool ReadyToShow = false; // is shown as soon as it is here

    bool IsReady() const;
    void Load(bool showOnLoaded);
    int Show(); // the number of the show; 0 while it is still to come
};

// The provider over the ad service: a wrapper a unit, which stays; what was closed is loaded anew.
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
        return format == engine::AdFormat::Rewarded ? _rewardedAds : _interstitials;
    }
    void load(engine::AdFormat format, const std::string& unit);
    void show(engine::AdFormat format, const std::string& unit);
    void show(FullScreenWrapper& wrapper);
    void OnSdkInitializedEvent(const engine::AdStart& result);
    void onNews(const engine::AdEvent& news);
    void followUp(const engine::AdEvent& news);

    bool isInitialized = false, isHearing = false;
    std::map<std::string, BannerWrapper> _banners;
    Wrappers _interstitials, _rewardedAds;
    std::set<int> owed; // shows whose reward has not come yet
    AdConsent consent;
};

}
