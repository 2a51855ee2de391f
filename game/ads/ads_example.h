#pragma once

#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/ads/ads_manager.h"

namespace AdsPlugin::Examples {

// An example of the older ad layer: a panel with buttons for ads, the last event, and the number of rewards.
class AdsExample : public engine::Component {
public:
    engine::Ref<engine::Button> showBannerButton, hideBannerButton, showInterstitialButton, showRewardedVideoButton;
    engine::Ref<engine::Button> consentButton, ageRestrictedButton; // each toggles its setting
    engine::Ref<engine::Label> statusText, rewardText;

    void onStart() override;
    void onDestroy() override;

private:
    void OnShowBannerClicked() { showStatus("Banner广告已显示"); }
    void OnHideBannerClicked() { showStatus("Banner广告已隐藏"); }
    void OnShowInterstitialClicked();
    void OnShowRewardedVideoClicked();
    void OnConsentClicked();
    void OnAgeRestrictedClicked();
    void OnInitialized(bool succeeded);
    void OnInterstitialLoaded() { showStatus("插屏广告加载成功"); }
    void OnInterstitialFailed(std::string error) { showStatus("插屏广告加载失败: " + error); }
    void OnRewardedVideoLoaded() { showStatus("激励视频广告加载成功"); }
    void OnRewardedVideoFailed(std::string error) { showStatus("激励视频广告加载失败: " + error); }
    void showStatus(const std::string& status);
    void countReward(bool completed);

    int rewards = 0;
};

}
