#pragma once

#include "game/ads/ads_provider.h"
#include "game/base/mono_singleton.h"

namespace Varnholt::Framework {

// The newer ad layer: the scene defines the ad units, and scripts show them. Call `Initialize` first.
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
    // The value for Android if there is one, otherwise the general one. This also applies to the ids of ad units.
    const std::string& AppId() const { return _appIdAndroid.empty() ? _appId : _appIdAndroid; }
    const std::vector<std::string>& BannerAdUnitIds() const;
    const std::vector<std::string>& InterstitialAdUnitIds() const;
    const std::vector<std::string>& RewardedAdUnitIds() const;

private:
    DESCRIBED;
    bool isReady(const char* what) const;
    void RegisterProviderEvents();
    void UnregisterProviderEvents();
    void onProviderStarted(bool succeeded);
    void InitPrivacySettings();
    void PreloadAds();

    std::string _appId, _appIdAndroid;
    std::vector<std::string> _bannerAdUnitIds, _interstitialAdUnitIds, _rewardedAdUnitIds;
    std::vector<std::string> _bannerAdUnitIdsAndroid, _interstitialAdUnitIdsAndroid, _rewardedAdUnitIdsAndroid;
    bool _hasUserConsent = true, _isAgeRestrictedUser = false;
    bool _enableTestMode = false; // allows `ShowAdDebugView`
    // The following have no effect. Content may set them.
    bool _enableABTesting = false;
    std::string _abTestingVariant = "default";
    ABTestingConfig _abTestingConfig;
    std::vector<std::string> _testDeviceIds;

    engine::Keep<IAdsProvider2> provider;
    bool isStarting = false;
    std::vector<engine::ListenerKey> relays; // listeners that pass on the provider's events
};

}
