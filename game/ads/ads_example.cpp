/*
 * Connects a panel of buttons and two labels to the ad manager: clicks become requests, and the
 * outcome comes back as status text. `onStart` links the buttons and the manager's events,
 * `onDestroy` takes those events off again, and the handlers report through `showStatus`. The
 * manager is looked up anew at each use and may be null, so code that needs it checks first.
 * Callbacks given to a shown ad hold a `Ref` and test it, because the panel may be gone when they
 * run.
 */
#include "game/ads/ads_example.h"

using namespace engine;

namespace AdsPlugin::Examples {

static AdsManager* manager() { return AdsManager::Instance->get(); }

void AdsExample::onStart() {
    // Buttons left unassigned are skipped, so a panel with only some of them still works.
    auto bind = [this](Ref<Button>& button, void (AdsExample::*call)()) {
        if (button) button->onClick.add(*this, call);
    };
    bind(showBannerButton, &AdsExample::OnShowBannerClicked);
    bind(hideBannerButton, &AdsExample::OnHideBannerClicked);
    bind(showInterstitialButton, &AdsExample::OnShowInterstitialClicked);
    bind(showRewardedVideoButton, &AdsExample::OnShowRewardedVideoClicked);
    bind(consentButton, &AdsExample::OnConsentClicked);
    bind(ageRestrictedButton, &AdsExample::OnAgeRestrictedClicked);
    showStatus("广告SDK初始化中...");
    if (rewardText) rewardText->setText("奖励次数: 0");
    AdsManager* ads = manager();
    if (!ads) return;
    ads->OnInitialized.add(*this, &AdsExample::OnInitialized);
    ads->OnInterstitialLoaded.add(*this, &AdsExample::OnInterstitialLoaded);
    ads->OnInterstitialFailed.add(*this, &AdsExample::OnInterstitialFailed);
    ads->OnRewardedVideoLoaded.add(*this, &AdsExample::OnRewardedVideoLoaded);
    ads->OnRewardedVideoFailed.add(*this, &AdsExample::OnRewardedVideoFailed);
}

void AdsExample::onDestroy() {
    // Must mirror the list in `onStart`: a listener added there but not removed here would stay
    // registered with a manager that outlives the panel.
    AdsManager* ads = manager();
    if (!ads) return;
    ads->OnInitialized.remove(*this, &AdsExample::OnInitialized);
    ads->OnInterstitialLoaded.remove(*this, &AdsExample::OnInterstitialLoaded);
    ads->OnInterstitialFailed.remove(*this, &AdsExample::OnInterstitialFailed);
    ads->OnRewardedVideoLoaded.remove(*this, &AdsExample::OnRewardedVideoLoaded);
    ads->OnRewardedVideoFailed.remove(*this, &AdsExample::OnRewardedVideoFailed);
}

void AdsExample::showStatus(const std::string& status) {
    if (statusText) statusText->setText(status);
}

void AdsExample::OnInitialized(bool succeeded) {
    showStatus(succeeded ? "广告SDK初始化成功" : "广告SDK初始化失败");
    // Only these four follow the result. The consent and age buttons are left as they are, because
    // the manager stores those settings even without a started provider.
    for (auto* button : {&showBannerButton, &hideBannerButton, &showInterstitialButton, &showRewardedVideoButton})
        if (*button) (*button)->setInteractable(succeeded);
}

void AdsExample::OnShowInterstitialClicked() {
    if (!manager() || !manager()->IsInterstitialReady()) return showStatus("插屏广告未准备好");
    // Makes callbacks without arguments that show a fixed text. Keeping the bare pointer is
    // enough, since only string literals are passed, which live as long as the program.
    auto statusSetter = [self = Ref(this)](const char* status) {
        return [self, status] {
            if (self) self->showStatus(status);
        };
    };
    manager()->ShowInterstitial(statusSetter("插屏广告已显示"), statusSetter("插屏广告已关闭"),
                                [self = Ref(this)](std::string error) {
                                    if (self) self->showStatus("插屏广告显示失败: " + error);
                                });
}

void AdsExample::OnShowRewardedVideoClicked() {
    if (!manager() || !manager()->IsRewardedVideoReady()) return showStatus("激励视频广告未准备好");
    auto statusSetter = [self = Ref(this)](const char* status) {
        return [self, status] {
            if (self) self->showStatus(status);
        };
    };
    auto completed = [self = Ref(this)](bool isCompleted) {
        if (self) self->countReward(isCompleted);
    };
    manager()->ShowRewardedVideo(completed, statusSetter("激励视频广告已显示"), statusSetter("激励视频广告已关闭"),
                                 [self = Ref(this)](std::string error) {
                                     if (self) self->showStatus("激励视频广告显示失败: " + error);
                                 });
}

void AdsExample::countReward(bool completed) {
    // `++rewards` runs only for a completed video and only if there is a label. The first one
    // shows 1, the next 2; a false leaves count and text alone.
    if (completed && rewardText) rewardText->setText(format("奖励次数: {0}", ++rewards));
}

void AdsExample::OnConsentClicked() {
    if (!manager() || !manager()->_adsConfig) return;
    // The current value is read from the config and `SetUserConsent` writes the new one there, so
    // clicks alternate: true becomes false and shows "用户未同意", and the next click shows "用户已同意".
    bool consents = !manager()->_adsConfig->HasUserConsent;
    manager()->SetUserConsent(consents);
    showStatus(consents ? "用户已同意" : "用户未同意");
}

void AdsExample::OnAgeRestrictedClicked() {
    if (!manager() || !manager()->_adsConfig) return;
    bool isRestricted = !manager()->_adsConfig->IsAgeRestrictedUser;
    manager()->SetAgeRestrictedUser(isRestricted);
    showStatus(isRestricted ? "年龄受限用户" : "非年龄受限用户");
}

}

using namespace AdsPlugin::Examples;
DESCRIBE(AdsPlugin::Examples::AdsExample, Component) {
    FIELDS(showBannerButton, hideBannerButton, showInterstitialButton, showRewardedVideoButton, consentButton,
           ageRestrictedButton, statusText, rewardText);
}
