#include "game/ads/ads_config.h"

#include "game/ads/ads_manager.h"

using namespace engine;

namespace AdsPlugin {

void AdsConfig::SetPlatformBannerAdUnitId(std::string id) {
    (androidConfig ? androidConfig->BannerAdUnitId : BannerAdUnitId) = id;
}
void AdsConfig::SetPlatformInterstitialAdUnitId(std::string id) {
    (androidConfig ? androidConfig->InterstitialAdUnitId : InterstitialAdUnitId) = id;
}
void AdsConfig::SetPlatformRewardedVideoAdUnitId(std::string id) {
    (androidConfig ? androidConfig->RewardedVideoAdUnitId : RewardedVideoAdUnitId) = id;
}

std::string AdsConfig::GetCustomParameter(const std::string& key) const {
    Keep<ABTestingConfig> testing = GetABTestingConfig();
    for (const ABTestParameter& parameter : testing->customParameters)
        if (parameter.key == key) return parameter.value;
    return "";
}

static AdsManager* managerOf(const AdsConfig& config) {
    AdsManager* manager = World::exists() ? AdsManager::Instance->get() : nullptr;
    return manager && manager->_adsConfig == &config ? manager : nullptr;
}

void AdsConfig::setHasUserConsent(bool consents) {
    HasUserConsent = consents;
    if (AdsManager* manager = managerOf(*this)) manager->SetUserConsent(consents);
}

void AdsConfig::setIsAgeRestrictedUser(bool isRestricted) {
    IsAgeRestrictedUser = isRestricted;
    if (AdsManager* manager = managerOf(*this)) manager->SetAgeRestrictedUser(isRestricted);
}

}

using namespace AdsPlugin;
DESCRIBE_ENUM(AdsPlugin::BannerPosition, Top, Bottom, TopLeft, TopRight, BottomLeft, BottomRight);
DESCRIBE(AdsPlugin::ABTestParameter, Record) { FIELDS(key, value); }

DESCRIBE(AdsPlugin::ABTestingConfig, Object) {
    FIELDS(interstitialInterval, bannerPosition, rewardMultiplier, customParameters);
}

DESCRIBE(AdsPlugin::AndroidAdsConfig, Object) {
    FIELDS(AppId, BannerAdUnitId, InterstitialAdUnitId, RewardedVideoAdUnitId);
}

DESCRIBE(AdsPlugin::AdsConfig, Asset) {
    FIELDS(AppId, BannerAdUnitId, InterstitialAdUnitId, RewardedVideoAdUnitId);
    property<&Self::hasUserConsent, &Self::setHasUserConsent>("HasUserConsent").isStored = true;
    property<&Self::isAgeRestrictedUser, &Self::setIsAgeRestrictedUser>("IsAgeRestrictedUser").isStored = true;
    FIELDS(EnableTestMode, TestDeviceIds, EnableABTesting, ABTestVariant, abTestingConfig, androidConfig);
    METHODS(GetPlatformAppId, GetPlatformBannerAdUnitId, GetPlatformInterstitialAdUnitId,
            GetPlatformRewardedVideoAdUnitId, SetPlatformBannerAdUnitId, SetPlatformInterstitialAdUnitId,
            SetPlatformRewardedVideoAdUnitId, GetABTestingConfig, GetBannerPosition, GetInterstitialInterval,
            GetRewardMultiplier, GetCustomParameter);
}
