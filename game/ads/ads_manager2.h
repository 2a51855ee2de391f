#pragma once

#include "game/ads/ads_provider.h"
#include "game/base/mono_singleton.h"

namespace Varnholt::Framework {

// The game's one place for ads: scene content says which, scripts say when. Nothing comes before `Initialize`.
class AdsManager2 : public MonoSingleton<AdsManager2>, public AdEvents {
public:
    enum class BannerPosition { Top, Bottom, TopLeft, TopRight, BottomLeft, BottomRight };
    struct ABTestParameter {
        std::string Key, Value;
    };
    struct ABTestingConfig {
        float InterstitialInterval = 30; // seconds
        AdsManager2::BannerPosition BannerPosition = BannerPosition::Bottom;
        float RewardMultiplier = 1;
        std::vector<ABTestParameter> CustomParameters;
    };

    engine::Event<bool> OnManagerInitialized;

    void Initialize();
    void ShowBanner(const std::string& adUnitId);
    void HideBanner(const std::string& adUnitId);
    void ShowInterstitial(const std::string& adUnitId);
    void ShowRewarded(const std::string& adUnitId);
    void ShowAdDebugView();
    void SetUserConsent(bool hasUserConsent);
    void SetAgeRestrictedUser(bool isAgeRestrictedUser);
    void ClearAllProviderEvents();
    void Dispose() override;

    bool EnableTestMode() const { return _enableTestMode; }
    // Those for Android, where there are any.
    const std::string& AppId() const { return _appIdAndroid.empty() ? _appId : _appIdAndroid; }
    const std::vector<std::string>& BannerAdUnitIds() const;
    const std::vector<std::string>& InterstitialAdUnitIds() const;
    const std::vector<std::string>& RewardedAdUnitIds() const;

private:
    DESCRIBED;
    bool isReady(const char* what) const;
    void RegisterProviderEvents();
    void UnregisterProviderEvents();
    void begin(bool succeeded);
    void InitPrivacySettings();
    void PreloadAds();

    std::string _appId, _appIdAndroid;
    std::vector<std::string> _bannerAdUnitIds, _interstitialAdUnitIds, _rewardedAdUnitIds;
    std::vector<std::string> _bannerAdUnitIdsAndroid, _interstitialAdUnitIdsAndroid, _rewardedAdUnitIdsAndroid;
    bool _hasUserConsent = true, _isAgeRestrictedUser = false;
    bool _enableABTesting = false; // this and the next two are for scripts
    std::string _abTestingVariant = "default";
    ABTestingConfig _abTestingConfig;
    bool _enableTestMode = false; // opens the service's debugger
    std::vector<std::string> _testDeviceIds;
    engine::Keep<IAdsProvider2> _adsProvider;
    bool isStarting = false;
    std::vector<engine::ListenerKey> relays;
};

}
