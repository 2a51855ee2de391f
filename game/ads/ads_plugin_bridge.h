#pragma once

#include "game/ads/ads_manager.h"

#include <deque>
#include <mutex>

namespace AdsPlugin {

// Forwards calls to the `AdsManager`, and its events to callbacks. The callbacks can be set before the manager exists.
class AdsPluginBridge : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AdsPluginBridge>> Instance;

    void Initialize() { start(InitializeAdsManager()); }
    void SetInitializedCallback(BoolCallback callback);
    void SetBannerCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void SetInterstitialCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void SetRewardedVideoCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void ShowInterstitial(VoidCallback onShown, VoidCallback onClosed, StringCallback onFailed);
    void ShowRewardedVideo(BoolCallback onCompleted, VoidCallback onShown, VoidCallback onClosed,
                           StringCallback onFailed);
    bool IsInterstitialReady() const;
    bool IsRewardedVideoReady() const;
    void SetUserConsent(bool hasConsent);
    void SetAgeRestrictedUser(bool isAgeRestricted);
    void ClearAllCallbacks();
    void ShowBanner() {}
    void HideBanner() {}

    void onCreate() override;

private:
    engine::Routine RegisterEventsEx();
    engine::Routine InitializeAdsManager();
    void RegisterEvents();

    struct Callbacks {
        BoolCallback onInitialized;
        VoidCallback onBannerLoaded, onInterstitialLoaded, onRewardedLoaded;
        StringCallback onBannerFailed, onInterstitialFailed, onRewardedFailed;
        VoidCallback onInterstitialShown, onInterstitialClosed;
        StringCallback onInterstitialShowFailed;
        BoolCallback onRewardedCompleted;
        VoidCallback onRewardedShown, onRewardedClosed;
        StringCallback onRewardedShowFailed;
    } callbacks;
    std::optional<bool> initialized; // the result that the manager reported; null before that
};

// Runs functions from other threads on the main thread, once per frame.
class AdsMainThreadDispatcher : public engine::Component {
public:
    static AdsMainThreadDispatcher& Instance();
    static bool Exists() { return bool(*instance); }
    static void CheckDispatcher() { Instance(); }
    static void Enqueue(std::function<void()> action); // can be called from any thread

    void onEnable() override;
    void onFrame() override;

private:
    static inline engine::PerWorld<engine::Ref<AdsMainThreadDispatcher>> instance;
    static inline std::mutex lock;
    static inline std::deque<std::function<void()>> actions;
};

}
