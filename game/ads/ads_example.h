#pragma once

#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/ads/ads_manager.h"

namespace AdsPlugin::Examples {

// A panel that shows how the older ad layer is used: four buttons, what happens, and how often a video was seen to its
// end.
class AdsExample : public engine::Component {
public:
    engine::Ref<engine::Button> showBannerButton, hideBannerButton, showInterstitialButton, showRewardedVideoButton;
    engine::Ref<engine::Button> consentButton, ageRestrictedButton; // each turns its answer round
    engine::Ref<engine::Label> statusText, rewardText;

    void onStart() override;
    void onDestroy() override;

private:
    void OnShowBannerClicked() { say("Banner广告已显示"); }
    void OnHideBannerClicked() { say("Banner广告已隐藏"); }
    void OnShowInterstitialClicked();
    void OnShowRewardedVideoClicked();
    void OnConsentClicked();
    void OnAgeRestrictedClicked();
    void OnInitialized(bool succeeded);
    void OnInterstitialLoaded() { say("插屏广告加载成功"); }
    void OnInterstitialFailed(std::string error) { say("插屏广告加载失败: " + error); }
    void OnRewardedVideoLoaded() { say("激励视频广告加载成功"); }
    void OnRewardedVideoFailed(std::string error) { say("激励视频广告加载失败: " + error); }
    void say(const std::string& status);
    void countReward(bool completed);

    int rewards = 0;
};

}

// Marks a dog's way in the editor; in the game it does nothing.
class DogPointLine : public engine::Component {
public:
    float radius = 0.1f;
    bool drawLine = false;
};
