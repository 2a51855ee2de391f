#pragma once

#include "engine/reflect/class.h"

namespace AdsPlugin {

enum class BannerPosition { Top, Bottom, TopLeft, TopRight, BottomLeft, BottomRight };
struct ABTestParameter {
    std::string key, value;
};
struct ABTestingConfig : engine::Counted {
    float interstitialInterval = 30; // seconds
    AdsPlugin::BannerPosition bannerPosition = BannerPosition::Bottom;
    float rewardMultiplier = 1;
    std::vector<ABTestParameter> customParameters;
};
struct AndroidAdsConfig : engine::Counted {
    std::string AppId, BannerAdUnitId, InterstitialAdUnitId, RewardedVideoAdUnitId;
};

// Settings of the older ad layer. Values for Android take precedence over the general ones.
class AdsConfig : public engine::Asset {
public:
    std::string AppId, BannerAdUnitId, InterstitialAdUnitId, RewardedVideoAdUnitId;
    bool HasUserConsent = true, IsAgeRestrictedUser = false;
    bool EnableTestMode = false; // registers `TestDeviceIds` with the ad service
    std::vector<std::string> TestDeviceIds;
    bool EnableABTesting = false;
    std::string ABTestVariant = "default";
    engine::Keep<ABTestingConfig> abTestingConfig;
    engine::Keep<AndroidAdsConfig> androidConfig;

    std::string GetPlatformAppId() const { return forPlatform(&AndroidAdsConfig::AppId, AppId); }
    std::string GetPlatformBannerAdUnitId() const {
        return forPlatform(&AndroidAdsConfig::BannerAdUnitId, BannerAdUnitId);
    }
    std::string GetPlatformInterstitialAdUnitId() const {
        return forPlatform(&AndroidAdsConfig::InterstitialAdUnitId, InterstitialAdUnitId);
    }
    std::string GetPlatformRewardedVideoAdUnitId() const {
        return forPlatform(&AndroidAdsConfig::RewardedVideoAdUnitId, RewardedVideoAdUnitId);
    }
    void SetPlatformBannerAdUnitId(std::string adUnitId);
    void SetPlatformInterstitialAdUnitId(std::string adUnitId);
    void SetPlatformRewardedVideoAdUnitId(std::string adUnitId);

    engine::Keep<ABTestingConfig> GetABTestingConfig() const {
        return abTestingConfig ? abTestingConfig : engine::make<ABTestingConfig>();
    }
    BannerPosition GetBannerPosition() const { return GetABTestingConfig()->bannerPosition; }
    float GetInterstitialInterval() const { return GetABTestingConfig()->interstitialInterval; }
    float GetRewardMultiplier() const { return GetABTestingConfig()->rewardMultiplier; }
    // The setters also pass the value to the `AdsManager` that uses this config.
    void setHasUserConsent(bool consents);
    void setIsAgeRestrictedUser(bool isRestricted);
    std::string GetCustomParameter(const std::string& key) const; // empty if there is no such parameter

private:
    DESCRIBED;
    bool hasUserConsent() const { return HasUserConsent; }
    bool isAgeRestrictedUser() const { return IsAgeRestrictedUser; }
    std::string forPlatform(std::string AndroidAdsConfig::*android, const std::string& general) const {
        return !androidConfig || ((*androidConfig).*android).empty() ? general : (*androidConfig).*android;
    }
};

}
