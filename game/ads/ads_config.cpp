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
DESCRIBE(AdsPlugin::ABTestParameter, Record) {
    field<&Self::key>("key");
    field<&Self::value>("value");
}

DESCRIBE(AdsPlugin::ABTestingConfig, Object) {
    field<&Self::interstitialInterval>("interstitialInterval");
    field<&Self::bannerPosition>("bannerPosition");
    field<&Self::rewardMultiplier>("rewardMultiplier");
    field<&Self::customParameters>("customParameters");
}

DESCRIBE(AdsPlugin::AndroidAdsConfig, Object) {
    field<&Self::AppId>("AppId");
    field<&Self::BannerAdUnitId>("BannerAdUnitId");
    field<&Self::InterstitialAdUnitId>("InterstitialAdUnitId");
    field<&Self::RewardedVideoAdUnitId>("RewardedVideoAdUnitId");
}

DESCRIBE(AdsPlugin::AdsConfig, Asset) {
    field<&Self::AppId>("AppId");
    field<&Self::BannerAdUnitId>("BannerAdUnitId");
    field<&Self::InterstitialAdUnitId>("InterstitialAdUnitId");
    field<&Self::RewardedVideoAdUnitId>("RewardedVideoAdUnitId");
    property<&Self::hasUserConsent, &Self::setHasUserConsent>("HasUserConsent").isStored = true;
    property<&Self::isAgeRestrictedUser, &Self::setIsAgeRestrictedUser>("IsAgeRestrictedUser").isStored = true;
    field<&Self::EnableTestMode>("EnableTestMode");
    field<&Self::TestDeviceIds>("TestDeviceIds");
    field<&Self::EnableABTesting>("EnableABTesting");
    field<&Self::ABTestVariant>("ABTestVariant");
    field<&Self::abTestingConfig>("abTestingConfig");
    field<&Self::androidConfig>("androidConfig");
    method<&Self::GetPlatformAppId>("GetPlatformAppId");
    method<&Self::GetPlatformBannerAdUnitId>("GetPlatformBannerAdUnitId");
    method<&Self::GetPlatformInterstitialAdUnitId>("GetPlatformInterstitialAdUnitId");
    method<&Self::GetPlatformRewardedVideoAdUnitId>("GetPlatformRewardedVideoAdUnitId");
    method<&Self::SetPlatformBannerAdUnitId>("SetPlatformBannerAdUnitId");
    method<&Self::SetPlatformInterstitialAdUnitId>("SetPlatformInterstitialAdUnitId");
    method<&Self::SetPlatformRewardedVideoAdUnitId>("SetPlatformRewardedVideoAdUnitId");
    method<&Self::GetABTestingConfig>("GetABTestingConfig");
    method<&Self::GetBannerPosition>("GetBannerPosition");
    method<&Self::GetInterstitialInterval>("GetInterstitialInterval");
    method<&Self::GetRewardMultiplier>("GetRewardMultiplier");
    method<&Self::GetCustomParameter>("GetCustomParameter");
}
